// Makes a film of a drawing, and saves it beside the drawing together with the scene that it shows.
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  type DrawingScene,
  drawingAnimationExportFormat,
  isDrawingAnimationNode,
  normalizeDrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { MAX_LAYER_PICTURE_BYTES } from '../../../../config/contracts/limits.ts';
import type { MediaTransformResult } from '../../../../config/contracts/media/media-transform.ts';
import type { MediaProbeService } from '../../../assets/media-probe-service.ts';
import { streamKinds } from '../../../assets/probe-report.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { DrawingRenderer } from '../../runtimes/films/drawing-animation.ts';
import { type PreparedMediaBatch, settlePreparedMediaBatch } from '../../settlement/settle-batch.ts';
import type { ActionRun, MediaTransformPlan, NodeAction, NodeRun } from '../../transform/media-action.ts';
import { runPlans } from '../../transform/run-plans.ts';
import { type AssetFiles, readStoredAsset } from '../../transform/transform-source.ts';
import {
  type DrawingExportEntry,
  isComplete,
  markComplete,
  releaseExportEntry,
  removeExportEntry,
  takeExportEntry,
} from './export-cache.ts';

/**
 * Turns a drawn scene into a film, with a cache entry that is locked while it is in use. Assets
 * are looked up and hashed first, because their hashes are part of the key that chooses the entry;
 * a complete entry is reused, any other is rendered. Film and scene then go out as two prepared
 * plans, and the lock travels with the film's plan. Whoever takes the plans has to remove or
 * release the entry afterwards, as `performOnNode` does; if drawing fails, it is released here.
 */
export interface DrawingExport extends AssetFiles {
  readonly mediaProbe: Pick<MediaProbeService, 'probe'>;
  readonly settings: JsonObject;
  readonly projectId: string;
  readonly sourceNodeId: string;
  /** Films that wait to be saved lie beside it. */
  readonly workDir: string;
  readonly renderer?: DrawingRenderer;
  readonly signal?: AbortSignal;
  progress: ActionRun['progress'];
}

type FilmPlan = MediaTransformPlan & Pick<DrawingExportEntry, 'cacheRoot' | 'lock'>;

/**
 * For the sum of the layers, not for each: four of 2048 × 2048 fill it exactly.
 */
const MOST_LAYER_PIXELS = 16 * 1024 * 1024;
const ENGINE = 'pillow-cpu';
const ACTION = 'video.draw-animation';

export const DRAWING_EXPORT: NodeAction = {
  shows: isDrawingAnimationNode,
  settings: (given) => ({ ...(given as JsonObject) }),
  async performOnNode(run) {
    const plans = await drawingAnimationPlans({ ...run, renderer: run.runtimes.drawingRenderer });
    const [film] = plans;
    // Stays undefined if a step below throws, and the `finally` block goes by that. A saved film's
    // entry is removed; an unsaved one is only released, so that the next try with the same key
    // can find it complete and need not draw again.
    let result: MediaTransformResult | undefined;
    try {
      await runPlans(plans, { ...run, onDone() {} });
      run.progress('committing', 80);
      result = await settleDrawingAnimation({ ...run, plans });
      return result;
    } finally {
      // With its lock, so that nobody takes a folder that is about to go.
      await (result ? removeExportEntry(film) : releaseExportEntry(film));
    }
  },
};

export const settleDrawingAnimation = (
  batch: Omit<PreparedMediaBatch, 'actionId' | 'label' | 'unsaved'> & Pick<NodeRun, 'stem'>,
): Promise<MediaTransformResult> =>
  settlePreparedMediaBatch({
    ...batch,
    actionId: ACTION,
    label: '绘图动画',
    unsaved: 'drawing_film_unsaved',
  });

/** The film is drawn when the plans are there. Its folder stays locked until the caller has saved it. */
export async function drawingAnimationPlans(
  given: DrawingExport,
): Promise<[film: FilmPlan, scene: MediaTransformPlan]> {
  const { settings, projectId, sourceNodeId, workDir, renderer, signal, progress } = given;
  const scene = normalizeDrawingScene(settings.scene);
  const format = drawingAnimationExportFormat(settings.format);
  const alpha = format === 'mov-alpha';
  // Broken sides are rounded up: a layer of 100.2 × 50 counts as 101 × 50, which is 5050 pixels.
  const layerPixels = scene.layers.map(({ width, height }) => Math.ceil(width) * Math.ceil(height));
  if (layerPixels.reduce((sum, pixels) => sum + pixels, 0) > MOST_LAYER_PIXELS) {
    throw failure('drawing_film_layers_too_large');
  }
  if (!renderer) throw failure('drawing_film_program_missing');
  // Looked up before the entry is taken, so a missing or oversized asset fails while no lock is
  // held yet.
  const pictures = await picturesOf(scene, given);
  const sounds = await soundsOf(scene, given);
  const under = await filmUnder(given);
  await mkdir(workDir, { recursive: true });

  const sceneText = JSON.stringify(scene);
  const sceneSha256 = sha256(sceneText);
  // A change in any of these leads to another entry. Sounds and format are named only where they
  // apply, and `JSON.stringify` drops `under` when it is undefined, so a plain drawing has a key
  // without them.
  const key = JSON.stringify({
    projectId,
    sourceNodeId,
    scene,
    imageHashes: pictures.hashes,
    ...(scene.sounds && { soundHashes: sounds.hashes }),
    ...(alpha && { format }),
    under,
  });
  const extension = alpha ? '.mov' : '.mp4';
  // From here on the lock is held, so whatever can fail below stands inside the `try`.
  const entry = await takeExportEntry(dirname(workDir), sha256(key), extension);
  const provenance = { sceneSha256, engine: ENGINE };
  try {
    // An entry that was finished for this very scene is taken as it is, without calling the
    // renderer.
    if (!(await isComplete(entry, sceneText, sceneSha256))) {
      await writeFile(entry.sceneFile, sceneText);
      await renderer.render(
        { scene, images: pictures.files, sounds: sounds.files, output: entry.video, workDir, alpha, under },
        { signal, onProgress: (percent) => progress('processing', percent) },
      );
      // A renderer may return early when it is cancelled; without this check its partial film
      // would be marked complete and reused.
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      // Comes last, after scene and film are written, so that an interrupted drawing is not taken
      // for a finished one.
      await markComplete(entry, provenance);
    }
    // Asked again for the case of a reused entry, which skips the check above.
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    // The hashes in the key were taken before drawing. A picture or sound exchanged since then
    // would leave a film that doesn't belong to its key, so each file is hashed once more, also
    // for a reused entry.
    for (const [{ files, hashes }, changed] of [
      [pictures, 'drawing_film_picture_changed'],
      [sounds, 'drawing_film_sound_changed'],
    ] as const) {
      for (const [assetId, file] of Object.entries(files)) {
        if ((await hashInBlocks(file)).sha256 !== hashes[assetId]) {
          throw failure(changed);
        }
      }
    }
  } catch (error) {
    // Only on failure; otherwise the lock goes on to the caller in the film's plan.
    await releaseExportEntry(entry);
    throw error;
  }
  const { cacheRoot, lock, video, sceneFile } = entry;
  const mimeType = alpha ? 'video/quicktime' : 'video/mp4';
  const drawn = { prepared: true, provenance } as const;
  // The order matters: `performOnNode` takes the first plan as the film and frees its entry.
  return [
    {
      kind: 'video',
      mimeType,
      extension,
      output: video,
      suffix: 'drawing-animation',
      ...drawn,
      cacheRoot,
      lock,
    },
    {
      kind: 'file',
      mimeType: 'application/json',
      extension: '.json',
      output: sceneFile,
      suffix: 'drawing-scene',
      // For who wants the drawing back, not to be looked at.
      attachOnly: true,
      ...drawn,
    },
  ];
}

/** What the drawing was made over; nothing for one that stands alone. */
async function filmUnder({ settings, projectId, mediaProbe, ...files }: DrawingExport) {
  const { videoAssetId, start } = objectOf(settings.over);
  // A start of 0 is valid. An incomplete note counts as no film at all, whereas one that names a
  // film which cannot be found, or an asset of another kind, is an error.
  if (typeof videoAssetId !== 'string' || !isFiniteNumber(start) || start < 0) return undefined;
  const found = await readStoredAsset(files, projectId, videoAssetId);
  if (found?.asset.kind !== 'video') throw new Error('MEDIA_TRANSFORM_SOURCE_UNAVAILABLE');
  const hasSound = streamKinds(await mediaProbe.probe(found.file)).includes('audio');
  return { file: found.file, start, hasSound };
}

/** Each once, however often the drawing shows or plays it. */
interface UsedAssets {
  /**
   * By asset id, with the same ids as in `hashes`; the second hashing looks up each file's hash
   * through them.
   */
  readonly files: Record<string, string>;
  readonly hashes: Record<string, string>;
}

async function picturesOf({ layers }: DrawingScene, given: DrawingExport): Promise<UsedAssets> {
  const shown = layers.flatMap((layer) => (layer.type === 'image' ? [layer.assetId] : []));
  return usedAssets(shown, given, async (found) => {
    if (found?.asset.kind !== 'image') throw failure('drawing_film_picture_missing');
    // Checked before the file is hashed; a picture of exactly the limit passes.
    if ((await stat(found.file)).size > MAX_LAYER_PICTURE_BYTES) {
      throw failure('drawing_film_picture_too_large');
    }
  });
}

const soundsOf = ({ sounds = [] }: DrawingScene, given: DrawingExport): Promise<UsedAssets> =>
  usedAssets(
    sounds.map(({ assetId }) => assetId),
    given,
    (found) => {
      if (found?.asset.kind !== 'audio') throw failure('drawing_film_sound_missing');
    },
  );

async function usedAssets(
  assetIds: readonly string[],
  { projectId, ...stores }: DrawingExport,
  check: (found: Awaited<ReturnType<typeof readStoredAsset>>) => void | Promise<void>,
): Promise<UsedAssets> {
  const used: UsedAssets = { files: {}, hashes: {} };
  // The set drops repeats: a picture on three layers is read, checked and hashed once.
  for (const assetId of new Set(assetIds)) {
    const found = await readStoredAsset(stores, projectId, assetId);
    // Has to throw for an asset that isn't there, since the next line relies on `found`. Both
    // checks do, because the kind of a missing asset is undefined and equals neither 'image' nor
    // 'audio'.
    await check(found);
    const { file } = found!;
    used.files[assetId] = file;
    used.hashes[assetId] = (await hashInBlocks(file)).sha256;
  }
  return used;
}
