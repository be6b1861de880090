// An edit works on what the node itself shows, which needs no edge: a picture or a film, often with a region marked in it.

import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { ImageRegionMask } from '../../../../config/contracts/comfy/compiler/image-region-mask.ts';
import type { VideoRegionMask } from '../../../../config/contracts/comfy/compiler/video-region.ts';
import type { CompiledRequest } from '../../../../config/contracts/comfy/product-execution.ts';
import type { ComfySourceBinding } from '../../../../config/contracts/comfy/source-binding.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isObject, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { IMAGE_REGION_EDITS } from '../../../../config/contracts/media/media-actions.ts';
import type { SourceToStage } from './source-staging.ts';

/**
 * The work is split in two. Whether the node's own medium takes part, and as what kind, is settled
 * first; annotate then answers for the asset that is actually used and throws if the marks belong
 * to another one.
 */
export interface OwnMedia {
  /** What its input must take; the mask of a film is a picture. */
  uploadKind: string;
  /** How the asset is changed before the model sees it. */
  annotate(assetId: string): Pick<SourceToStage, 'imageAnnotation' | 'videoAnnotation' | 'sourceMask'> & {
    /** Tells uploads of one asset apart. */
    variant?: string;
  };
}

/** Nothing when the node's own medium is no source of this run. */
export function ownMedia(
  request: CompiledRequest,
  target: CanvasNode,
  binding: ComfySourceBinding,
): OwnMedia | undefined {
  const { operation, nodeKind, imageRegionMask, videoRegionMask } = request.productExecution?.snapshot ?? {};
  // A request without a product snapshot has no operation and ends here too. The kinds must match,
  // so a picture bound in an edit of a film isn't the node's own medium.
  if (operation !== 'edit' || nodeKind !== binding.kind) return undefined;
  if (binding.kind === 'image' && target.type === 'image') return ownImage(request, imageRegionMask, binding);
  const isFilm = binding.kind === 'video' && ['video', 'clip'].includes(target.type);
  // A film counts only with a region mask. A picture is taken above even without one, because a
  // whole picture can be edited.
  return isFilm && videoRegionMask ? ownVideo(request, videoRegionMask, binding) : undefined;
}

function ownImage(
  { imageAnnotation, mediaActionId }: JsonObject,
  mask: ImageRegionMask | undefined,
  { node_id }: ComfySourceBinding,
): OwnMedia {
  // This input keeps the picture as it was, to put the edited region back into. It must go in
  // without marks, though the checks in annotate still apply to it.
  const isPreserved =
    mask?.strategy === 'reference-canvas-composite' && mask.preservedReferenceNodeId === node_id;
  return {
    uploadKind: 'image',
    annotate(assetId) {
      const annotation = isObject(imageAnnotation) ? imageAnnotation : undefined;
      // The marks were drawn on one certain picture. On another asset they would point at the
      // wrong places.
      if (annotation && annotation.sourceAssetId !== assetId) {
        throw failure('marked_picture_changed');
      }
      // Marks that name no action count as image.annotate. Without any marks the action stays
      // undefined, so an edit that needs a region fails in the next check instead of running on
      // the whole picture.
      const actionId = annotation && (annotation.actionId ?? 'image.annotate');
      if (IMAGE_REGION_EDITS.includes(mediaActionId) && actionId !== mediaActionId) {
        throw failure('marks_of_another_tool');
      }
      if (!annotation || isPreserved) return {};
      return { imageAnnotation: annotation, sourceMask: mask, variant: 'annotation-reference' };
    },
  };
}

function ownVideo(request: JsonObject, mask: VideoRegionMask, { node_id }: ComfySourceBinding): OwnMedia {
  const annotation = isObject(request.videoAnnotation) ? request.videoAnnotation : undefined;
  // Checked at once and not in annotate, so a film with a mask but without marks, or with another
  // action, fails before any asset is looked at.
  if (!annotation || request.mediaActionId !== 'video.erase-subtitle') {
    throw new Error('VIDEO_REPAIR_MASK_SOURCE_INVALID');
  }
  // The same film can feed two inputs. The one for the mask takes a picture made from the marks,
  // so it is uploaded as an image although its source is a video.
  const isMask = node_id === mask.maskSourceNodeId;
  const isCropped = mask.strategy === 'cropped-reference';
  return {
    uploadKind: isMask ? 'image' : 'video',
    annotate(assetId) {
      // An input that takes the whole film gets it unchanged and needs no marks. The mask input,
      // and each input of the cropped strategy, depends on them.
      if (!isMask && !isCropped) return {};
      if (annotation.sourceAssetId !== assetId) throw new Error('VIDEO_REPAIR_CURRENT_SOURCE_CHANGED');
      return {
        videoAnnotation: annotation,
        sourceMask: mask,
        variant: isCropped ? 'cropped-video-region' : 'video-annotation-mask',
      };
    },
  };
}
