// Follows things through a video of the project: a film with the effects on them, and where they were in every frame.
import { mkdir, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { MAX_LAYER_PICTURE_BYTES } from '../../../../config/contracts/limits.ts';
import type {
  VideoTrackingRecipe,
  VideoTrackingSettings,
} from '../../../../config/contracts/media/video-tracking-recipe.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { ActionRun, MediaTransformPlan } from '../../transform/media-action.ts';
import { readSavedRecipe } from './recipe-asset.ts';

/**
 * Recipes and results are bound to the video that is stored. When its subtitles stand in the picture that is worked on, they
 * are only in its pixels.
 */
export async function trackingPlans(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { source, runtimes, signal, progress } = run;
  const settings = run.settings as unknown as VideoTrackingSettings;
  // The recipe is either read from a saved asset, which may bring provenance of its own, or taken
  // straight from the settings, and then there is none to add.
  const saved =
    'trackingRecipeAssetId' in settings
      ? await readSavedRecipe(settings.trackingRecipeAssetId, run)
      : { recipe: settings.trackingRecipe, provenance: {} };
  const { videoTracker } = runtimes;
  if (!videoTracker) throw failure('tracking_program_missing');

  // The hash is taken from the asset's stored file, while the tracker below works on source.file,
  // and the two can differ. When readAsset finds nothing, source.file is hashed instead.
  const stored = (await run.readAsset(source.asset.assetId))?.file ?? source.file;
  const sourceSha256 = (await hashInBlocks(stored)).sha256;
  // A recipe that names no hash fits whatever video it is used on. One that names a hash is
  // refused for other bytes, because its positions were made for that picture.
  if (saved.recipe.sourceSha256 && saved.recipe.sourceSha256 !== sourceSha256) {
    throw failure('tracking_film_changed');
  }
  // The hash goes in before the recipe is digested, so recipeSha256 differs between two videos
  // even when their settings are equal.
  const recipe: VideoTrackingRecipe = { ...saved.recipe, sourceSha256 };
  const images = await picturesOf(recipe, run);
  const recipeSha256 = sha256(JSON.stringify(recipe));
  const [output, trace] = [run.place('video.mp4'), run.place('tracking.json')];
  const workDir = dirname(trace);
  await mkdir(workDir, { recursive: true });
  await videoTracker.process(
    { source: source.file, output, trace, workDir, recipe, images, sourceSha256, recipeSha256 },
    { signal, onProgress: (percent) => progress('processing', percent) },
  );
  // The tracker may come back normally although the run was cancelled meanwhile. In that case no
  // plans are returned.
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
  // Tracking takes time, so the stored file is hashed a second time. Without this, the provenance
  // could name bytes that are no longer there.
  if ((await hashInBlocks(stored)).sha256 !== sourceSha256) {
    throw failure('tracking_film_changed_meanwhile');
  }
  // The saved recipe's provenance is spread last, so its members win over those of the same name.
  const provenance = { sourceSha256, recipeSha256, engine: 'opencv-cpu', ...saved.provenance };
  const made = { prepared: true, provenance } as const;
  return [
    {
      kind: 'video',
      mimeType: 'video/mp4',
      extension: '.mp4',
      output,
      suffix: 'tracking-composite',
      ...made,
    },
    {
      kind: 'file',
      mimeType: 'application/json',
      extension: '.json',
      output: trace,
      suffix: 'tracking-data',
      ...made,
    },
  ];
}

/**
 * Maps the asset id of each image layer to its file, over all targets. A missing asset, another
 * kind of asset or a picture that is too large ends the run before the tracker starts.
 */
async function picturesOf(
  { targets }: VideoTrackingRecipe,
  { readAsset }: ActionRun,
): Promise<Record<string, string>> {
  const images: Record<string, string> = {};
  for (const { type, assetId } of targets.flatMap(({ layers }) => layers)) {
    // A picture used by several layers is looked up once. Object.hasOwn keeps an id such as
    // "constructor" from counting as already present.
    if (type !== 'image' || assetId === undefined || Object.hasOwn(images, assetId)) continue;
    const found = await readAsset(assetId);
    if (found?.asset.kind !== 'image') throw failure('tracking_picture_missing');
    if ((await stat(found.file)).size > MAX_LAYER_PICTURE_BYTES) throw failure('tracking_picture_too_large');
    images[assetId] = found.file;
  }
  return images;
}
