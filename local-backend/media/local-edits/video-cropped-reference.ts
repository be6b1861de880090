// The way of repairing a film in which a model sees nothing but the selected rectangle: it is cut out before the run and put
// back into the whole film afterwards.
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { VideoRegionMask } from '../../../config/contracts/comfy/compiler/video-region.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, isPositiveWhole, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { FilmReport } from '../../assets/film-colors.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import type { AnnotationMaskHandoff } from '../inspection/selection-preview.ts';
import { executeMediaTransform } from '../tools/transcoder.ts';
import type { StagedImage } from './local-edit.ts';
import { type Execute, pasteIntoFilm, secondsText } from './paste-into-film.ts';

/**
 * Cuts the selected rectangle out of a film as a clip for the model, and later lays the model's
 * answer back on the same spot. The percentages of the selection become pixels once, when the clip
 * is staged; that rectangle goes into the preparation record, and the composing step takes it from
 * there. Start and duration are shared in the same way, so the patch meets the frames it was cut
 * from.
 */
export interface PixelRectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

const SMALLEST_SIDE = 2;

/** On even pixels, where colour is sampled, and never beyond the selection. */
export function cropRectangle(recipe: JsonObject, [width, height]: readonly number[]): PixelRectangle {
  const { annotationSelectionMode = 'rectangle', maskStrokes } = recipe;
  // A missing mode counts as a rectangle. Painted strokes are refused even then, since a cut has
  // four straight sides.
  if (annotationSelectionMode !== 'rectangle' || maskStrokes) throw failure('film_crop_needs_rectangle');
  const sides = [recipe.cropX, recipe.cropY, recipe.cropWidth, recipe.cropHeight];
  if (!isPositiveWhole(width) || !isPositiveWhole(height) || !sides.every(isFiniteNumber)) {
    throw new Error('VIDEO_CROP_GEOMETRY_INVALID');
  }
  const [cropX, cropY, cropWidth, cropHeight] = sides as [number, number, number, number];
  // Dividing by 200 counts pairs of pixels, and both edges round inwards. On a side of 1280, a
  // selection from 33% to 53% spans 422.4 to 678.4; this gives 424 and `to` gives 678, so 254
  // pixels are cut.
  const from = (percent: number, side: number) => 2 * Math.ceil((percent * side) / 200);
  const to = (percent: number, side: number) => 2 * Math.floor((percent * side) / 200);
  const [left, top] = [from(cropX, width), from(cropY, height)];
  // The far edge is rounded from the sum, not from a rounded width, which added to a shifted left
  // edge could reach past the selection.
  const [right, bottom] = [to(cropX + cropWidth, width), to(cropY + cropHeight, height)];
  const isInside = left >= 0 && top >= 0 && right <= width && bottom <= height;
  // Rounding inwards can leave nothing: on 100 pixels, 51% to 52% gives 52 for both edges and a
  // width of 0.
  if (!isInside || right - left < SMALLEST_SIDE || bottom - top < SMALLEST_SIDE) {
    throw failure('film_crop_too_small');
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

export interface CropToStage extends Pick<AnnotationMaskHandoff, 'atSec'> {
  /** The film's file. */
  readonly source: string;
  readonly mask: Pick<AnnotationMaskHandoff, 'provenance'>;
  readonly recipe: JsonObject;
  readonly region: Pick<VideoRegionMask, 'start' | 'duration'>;
  readonly fileStorage: Pick<ProjectFileStorage, 'MAX_UPLOAD_BYTES'>;
}

export async function stageCrop({
  source,
  mask,
  recipe,
  atSec,
  region,
  fileStorage,
}: CropToStage): Promise<StagedImage> {
  const { sourceDimensions, selectionMaskSha256 } = mask.provenance;
  const crop = cropRectangle(recipe, sourceDimensions);
  const { start, duration } = region;
  return inTemporaryFolder('fbo-clip-region-', async (folder) => {
    const file = join(folder, 'region.mp4');
    // The silence has no end of its own. `-t` limits the clip to the region, and `-shortest` ends
    // it earlier where the film's picture runs out. The sides of the crop have to be even for
    // yuv420p.
    await executeMediaTransform([
      ...['-v', 'error', '-ss', secondsText(start), '-i', source],
      // The loaders of workflows read a sound, also where only the pixels are used.
      ...['-f', 'lavfi', '-i', 'anullsrc=r=32000:cl=stereo', '-t', secondsText(duration)],
      ...['-map', '0:v:0', '-map', '1:a:0'],
      ...['-vf', `crop=${crop.width}:${crop.height}:${crop.x}:${crop.y},setsar=1`],
      ...['-c:v', 'libx264', '-crf', '12', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-shortest', '-y', file],
    ]);
    const { size } = await stat(file);
    // Asked of the file's status first, so that a clip over the limit is never read into memory.
    if (size < 1 || size > fileStorage.MAX_UPLOAD_BYTES) throw failure('VIDEO_CROP_UPLOAD_SIZE_INVALID');
    const bytes = await readFile(file);
    return {
      bytes,
      extension: '.mp4',
      identity: { sha256: sha256(bytes), size },
      preparation: {
        method: 'source-video-with-region-mask',
        recipe,
        atSec,
        crop,
        selectionMaskSha256,
        sourceDimensions,
        start,
        duration,
      },
    };
  });
}

export interface CropToCompose {
  readonly source: string;
  readonly report: FilmReport;
  readonly edited: string;
  readonly output: string;
  readonly region: Pick<VideoRegionMask, 'start' | 'duration'>;
  /**
   * In pixels of the whole film.
   */
  readonly rectangle: PixelRectangle;
  readonly execute?: Execute;
}

/** Answers how the sound came along. */
export async function composeCrop({
  source,
  report,
  edited,
  output,
  region,
  rectangle,
  execute = executeMediaTransform,
}: CropToCompose): Promise<'copied' | 'aac'> {
  const { x, y, width, height } = rectangle;
  // Zero is a valid place at the left or top edge, but not a valid side, which is why the sides
  // are tested once more below.
  const isWhole = (place: unknown): boolean => Number.isSafeInteger(place) && Number(place) >= 0;
  if (![x, y, width, height].every(isWhole) || width === 0 || height === 0) {
    throw new Error('VIDEO_CROP_FROZEN_GEOMETRY_INVALID');
  }
  // The model may answer in another size, so its frames are scaled back to that of the cut. Their
  // times are set to begin at zero and then moved: for a region that starts at 3 s, the first
  // frame lies at 3 s of the film.
  const patch = `[1:v]scale=${width}:${height},setsar=1,settb=AVTB,setpts=PTS-STARTPTS+${secondsText(region.start)}/TB[p]`;
  return pasteIntoFilm({ inputs: [source, edited], report, patch, place: { x, y }, region, output, execute });
}
