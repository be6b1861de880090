// How large the box of a text must be: what goes beyond it is not drawn.
import { DRAWING_SCENE_LIMITS, type DrawingTextLayer } from '../../../config/contracts/drawingAnimation.ts';
import { drawingFont } from '../preview/draw-scene-frame.ts';

const LINE = 1.4;

/** The box grows with its text and never shrinks by itself. */
export function roomForText({ text, fontSize, width, height }: DrawingTextLayer) {
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  pen.font = drawingFont(fontSize);
  const needed = Math.ceil(pen.measureText(text).width + fontSize / 2);
  return {
    width: Math.min(DRAWING_SCENE_LIMITS.layerWidth[1], Math.max(width, needed)),
    height: Math.min(DRAWING_SCENE_LIMITS.layerHeight[1], Math.max(height, Math.ceil(LINE * fontSize))),
  };
}
