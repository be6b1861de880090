// Brings the longer side of a video to a length; the other one follows.
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { filteredPicture, h264Plan } from './h264-video.ts';

const USUAL_LONG_EDGE = 2560;

export function planVideoResize(run: ActionRun): MediaTransformPlan[] {
  const picture = filteredPicture(run.source, videoResizeFilter(run.settings.longEdge));
  // Frames keep their own times, so a variable frame rate is neither padded nor thinned.
  return [h264Plan(run, [...picture, '-fps_mode', 'passthrough'], 'resize')];
}

/**
 * The default stands in for undefined alone; null is refused. -2 keeps the proportions and an even
 * side: with 1280, a film of 1080x1920 becomes 720x1280.
 */
export function videoResizeFilter(longEdge: unknown = USUAL_LONG_EDGE): string {
  const isValid = typeof longEdge === 'number' && longEdge % 2 === 0 && longEdge >= 64 && longEdge <= 8192;
  if (!isValid) throw new Error('MEDIA_TRANSFORM_RESIZE_LONG_EDGE_INVALID');
  return `scale=w='if(gte(iw,ih),${longEdge},-2)':h='if(gte(iw,ih),-2,${longEdge})':flags=lanczos`;
}
