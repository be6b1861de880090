import { useContext, useLayoutEffect, useRef } from 'react';
import type { MaskStroke } from '../../../../config/contracts/media/image-processing/strokes.ts';
import { NOTHING_PAINTED, paintStrokes } from '../../../media-actions/edits/stroke-painting.ts';
import { PreviewScaleContext } from './preview-scale.ts';

export interface StrokeCanvasProps {
  strokes: readonly MaskStroke[];
  /** Both kinds of stroke are shown, in colours of their own. */
  areHints?: boolean;
}

/** Enough for a picture that is looked at closely, whatever its size. */
const LONGEST_SIDE = 2048;

export function StrokeCanvas({ strokes, areHints = false }: StrokeCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const painted = useRef(NOTHING_PAINTED);
  const zoom = useContext(PreviewScaleContext);
  // In steps, so that not each turn of the wheel paints all strokes again.
  const sharpness = devicePixelRatio * 2 ** Math.ceil(Math.log2(zoom));
  useLayoutEffect(() => {
    const element = canvas.current!;
    const { clientWidth, clientHeight } = element;
    if (clientWidth === 0 || clientHeight === 0) return;
    const scale = Math.min(sharpness, LONGEST_SIDE / Math.max(clientWidth, clientHeight));
    const [width, height] = [Math.round(clientWidth * scale), Math.round(clientHeight * scale)];
    if (element.width !== width || element.height !== height) {
      Object.assign(element, { width, height });
      painted.current = NOTHING_PAINTED;
    }
    const style = getComputedStyle(element);
    const keep = areHints ? style.getPropertyValue('--stroke-keep') : undefined;
    const colors = { erase: style.getPropertyValue('--stroke-erase'), keep };
    painted.current = paintStrokes(element, strokes, painted.current, colors);
  }, [strokes, areHints, sharpness]);
  return <canvas ref={canvas} className="image-tool-strokes" />;
}
