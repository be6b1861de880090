// Crops, turns and mirrors a picture.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { imageCropRectangle } from '../../../config/contracts/media/image-crop.ts';
import type { ActionRun, MediaTransformPlan, SourceMedia } from '../transform/media-action.ts';
import { fixed, numberWithin } from './filter-text.ts';
import { picturePlan } from './picture.ts';

/**
 * Turns the settings of a crop, a turn or a mirroring into the text of an ffmpeg filter, which
 * picturePlan makes into a plan with a suffix for the result. The filter functions only build
 * text, so other recipes can use them without a run.
 */
export const planImageCrop = (run: ActionRun): MediaTransformPlan[] => [
  picturePlan(run, ['-vf', imageCropFilter(run.settings, run.source)], 'crop'),
];

export const planImageRotate = (run: ActionRun): MediaTransformPlan[] => [
  picturePlan(run, ['-vf', imageRotateFilter(run.settings)], 'rotate'),
];

export const planImageFlip = (run: ActionRun): MediaTransformPlan[] => [
  picturePlan(run, ['-vf', imageFlipFilter(run.settings)], 'flip'),
];

/** The same pixels that the editor of the crop shows. */
export function imageCropFilter(
  settings: JsonObject,
  { width = 0, height = 0 }: Pick<SourceMedia, 'width' | 'height'>,
): string {
  const pixels = imageCropRectangle(width, height, settings);
  // `exact=1` keeps ffmpeg from rounding the rectangle to the chroma grid.
  return `crop=w=${pixels.width}:h=${pixels.height}:x=${pixels.x}:y=${pixels.y}:exact=1`;
}

/** Other than by right angles, the picture grows, and its corners are transparent. */
export function imageRotateFilter({ rotateAngle = 90 }: JsonObject): string {
  // Angles are cut off, not wrapped: 200 becomes 180. Text that is no number becomes 0 and leaves
  // the picture as it is, while a missing angle means 90.
  const angle = numberWithin(rotateAngle, -180, 180);
  if (angle === 0) return 'null';
  if (angle === 90) return 'transpose=1';
  if (angle === -90) return 'transpose=2';
  if (Math.abs(angle) === 180) return 'hflip,vflip';
  const radians = `${fixed(angle, 3)}*PI/180`;
  // The alpha channel has to exist before turning, or the corners couldn't be transparent. At 45
  // degrees, 100 by 100 needs 141.42 and is rounded up to 142.
  return `format=rgba,rotate=${radians}:ow='ceil(rotw(${radians}))':oh='ceil(roth(${radians}))':c=none`;
}

export function imageFlipFilter({ flipAxis = 'horizontal' }: JsonObject): string {
  if (flipAxis === 'vertical') return 'vflip';
  if (flipAxis === 'horizontal') return 'hflip';
  throw new Error('MEDIA_TRANSFORM_IMAGE_FLIP_AXIS_INVALID');
}
