/*
 * Draws a scene on a canvas, looping while playing and otherwise holding one still frame.
 */
import { useEffect, useRef } from 'react';
import type { DrawingScene } from '../../../../../config/contracts/drawingAnimation.ts';
import {
  drawDrawingSceneFrame,
  useDrawingScenePlayback,
} from '../../../../drawing/preview/drawingAnimationPreview.ts';
import { useTranslate } from '../../../../i18n/language.tsx';

/** Of a whole scene, the moment that tells most. */
const STILL = 0.36;
/**
 * One shared empty map, as these previews pass no pictures to the drawing function.
 */
const NO_PICTURES = new Map();

export function MotionResourcePreviewCanvas({ scene, playing }: { scene: DrawingScene; playing: boolean }) {
  const t = useTranslate();
  const surface = useRef<HTMLCanvasElement>(null);
  useDrawingScenePlayback(scene, playing, 0, true);
  useEffect(() => {
    const draw = (time: number) =>
      surface.current && drawDrawingSceneFrame(surface.current, scene, time, NO_PICTURES);
    if (!playing) {
      // A scene of 5 seconds is shown at 0.36 * 5 = 1.8 seconds.
      draw(STILL * scene.duration);
      return undefined;
    }
    const begun = performance.now();
    let frame = 0;
    const next = () => {
      // Elapsed seconds wrap at the length: 9.5 seconds into a 4 second scene draws 1.5.
      draw(((performance.now() - begun) / 1000) % scene.duration);
      frame = requestAnimationFrame(next);
    };
    next();
    // Without this, each change of scene or playing would leave another loop drawing on the same
    // canvas.
    return () => cancelAnimationFrame(frame);
  }, [scene, playing]);
  return <canvas ref={surface} className="motion-preview" role="img" aria-label={t('动效预览画面')} />;
}
