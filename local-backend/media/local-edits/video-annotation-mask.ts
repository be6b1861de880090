// What a model is shown of the region that it repairs in a film: the mask of the selection, or a clip of it alone.
import { readFile } from 'node:fs/promises';
import type { VideoRegionMask } from '../../../config/contracts/comfy/compiler/video-region.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { normalizeImageAnnotationSelection } from '../../../config/contracts/media/image-processing/annotation-selection.ts';
import { normalizeNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { MediaInspectionService } from '../inspection/media-inspection-service.ts';
import type { StagedImage, VideoRegionSource } from './local-edit.ts';
import { stageCrop } from './video-cropped-reference.ts';

/**
 * Prepares what a repair model gets beside or in place of the film, and records how it was made.
 * The settings are first reduced to one selection, the inspector draws that selection's mask at a
 * moment of the film, and the region's strategy then decides whether the mask itself or a cut-out
 * clip is staged. Both ways write the same kind of preparation record, which the settlement of the
 * run later reads to draw the mask again and compare it.
 */
export type MaskInspector = Pick<MediaInspectionService, 'withAnnotationMask'>;

const ACTION = 'video.erase-subtitle';

/** The selection itself, or the rectangle that older settings name in its place. */
export function videoAnnotationMaskSettings(raw: unknown): JsonObject {
  const settings = normalizeNativeVideoActionSettings(ACTION, raw);
  // Both settings have to fit; with any other engine or mode it ends here, before a mask is drawn.
  if (settings.repairEngine !== 'model' || settings.eraseMode !== 'inpaint') {
    throw new Error('VIDEO_REPAIR_MODEL_REQUIRED');
  }
  // A stored selection wins over the four separate region fields and is handed on as the
  // normalizer left it.
  if (isObject(settings.annotationSelection)) return settings.annotationSelection;
  return normalizeImageAnnotationSelection({
    annotationSelectionMode: 'rectangle',
    cropX: settings.eraseRegionX,
    cropY: settings.eraseRegionY,
    cropWidth: settings.eraseRegionWidth,
    cropHeight: settings.eraseRegionHeight,
  });
}

export async function prepareVideoAnnotationMask({
  projectId,
  assetId,
  annotation,
  region,
  source,
  inspector,
  fileStorage,
}: VideoRegionSource & {
  inspector: MaskInspector | undefined;
  fileStorage: Pick<ProjectFileStorage, 'MAX_UPLOAD_BYTES'>;
}): Promise<StagedImage> {
  // A selection belongs to the film it was drawn on; laid over another asset it would mark the
  // wrong pixels.
  if (!inspector || !region || annotation.sourceAssetId !== assetId) {
    throw new Error('VIDEO_REPAIR_MASK_SOURCE_INVALID');
  }
  const { start, duration, strategy } = region as VideoRegionMask;
  const recipe = videoAnnotationMaskSettings(annotation.settings);
  // Only a missing or null time falls back to the start of the region; a time of 0 is kept.
  const annotationAtSec = Number(objectOf(annotation.settings).annotationAtSec ?? start);
  const request = { projectId, assetId, annotationSettings: recipe, annotationAtSec };
  // The mask's file is used inside the callback alone. What leaves it is bytes and plain values,
  // never the path.
  const staged = await inspector.withAnnotationMask(request, async (mask): Promise<StagedImage> => {
    const { atSec, path, provenance } = mask;
    if (strategy === 'cropped-reference') {
      return stageCrop({ source, mask, recipe, atSec, region: { start, duration }, fileStorage });
    }
    const bytes = await readFile(path);
    // A mask of exactly the limit still passes.
    if (bytes.length > fileStorage.MAX_UPLOAD_BYTES) throw new Error('comfy_source_asset_too_large');
    const { selectionMaskSha256, selectedPixels, sourceDimensions } = provenance;
    // `settleVideoAnnotation` finds its reference by this `method` and compares `start` and
    // `duration` exactly, so these values have to stay as the region gives them.
    return {
      bytes,
      extension: '.png',
      identity: { sha256: sha256(bytes), size: bytes.length },
      preparation: {
        method: 'source-video-with-region-mask',
        recipe,
        atSec,
        selectionMaskSha256,
        selectedPixels,
        sourceDimensions,
        start,
        duration,
      },
    };
  });
  return staged as StagedImage;
}
