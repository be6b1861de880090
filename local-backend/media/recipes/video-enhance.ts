// Makes a video smoother and its longer side at least so long, on this machine and without a model.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { numberWithin, plain } from './filter-text.ts';
import { filteredPicture, h264Plan } from './h264-video.ts';

export function planVideoEnhance(run: ActionRun): MediaTransformPlan[] {
  const filters = localEnhanceFilter(run.settings, run.source.duration);
  return [h264Plan(run, filteredPicture(run.source, filters), 'enhance')];
}

/** The last frame stands still for a moment, so that frames can be made up to the end; what is over is cut off. */
export function localEnhanceFilter({ resolution, fps }: JsonObject, duration = 0): string {
  if (!(Number.isFinite(duration) && duration > 0)) {
    throw new Error('MEDIA_TRANSFORM_LOCAL_ENHANCE_DURATION_INVALID');
  }
  const wanted = String(resolution ?? '2K').toUpperCase();
  if (wanted === '4K') throw new Error('MEDIA_TRANSFORM_LOCAL_ENHANCE_LIMIT:4K');
  const longEdge = wanted === '1080P' ? 1920 : 2560;
  const rate = Math.round(numberWithin(fps || 60, 24, 60));
  return [
    'tpad=stop_mode=clone:stop=3',
    `minterpolate=fps=${rate}:mi_mode=mci:mc_mode=aobmc:me_mode=bidir:vsbmc=1`,
    `trim=duration=${plain(duration)}`,
    `scale=w='if(gte(iw,ih),max(iw,${longEdge}),-2)':h='if(gte(iw,ih),-2,max(ih,${longEdge}))':flags=lanczos`,
  ].join(',');
}
