// What runs on ComfyUI need of this machine to change a part of a picture or a film: before a run, and after it.
import type { MediaRuntimes } from '../runtimes/media-runtimes.ts';
import { type ImageAnnotationCollaborators, settleImageAnnotation } from './image-annotation.ts';
import type { LocalEditRequest, VideoRegionSource } from './local-edit.ts';
import { settleVideoAnnotation, type VideoAnnotationCollaborators } from './video-annotation.ts';
import { type MaskInspector, prepareVideoAnnotationMask } from './video-annotation-mask.ts';

/**
 * Gathers what the three functions need, so that a caller supplies it once.
 */
export interface LocalEditCollaborators
  extends Pick<ImageAnnotationCollaborators, 'projectRepository'>,
    Pick<VideoAnnotationCollaborators, 'mediaProbe'> {
  /**
   * The upload limit is asked for on top of what settling uses, and the mask preparation receives
   * this same storage.
   */
  readonly fileStorage: ImageAnnotationCollaborators['fileStorage'] & { readonly MAX_UPLOAD_BYTES: number };
  readonly mediaInspectionService: MaskInspector;
  readonly runtimes: Pick<MediaRuntimes, 'imageProcessor' | 'videoTracker'>;
}

/**
 * Takes the runtimes apart from the rest, so only the needed processors are handed on, the video
 * tracker under the name videoProcessor.
 */
export function createLocalEdits({ runtimes, ...shared }: LocalEditCollaborators) {
  const { imageProcessor, videoTracker: videoProcessor } = runtimes;
  const { fileStorage, mediaInspectionService: inspector } = shared;
  // The imageProcessor key exists only if there is one. A caller who spreads this object into
  // other collaborators then overwrites nothing with undefined.
  return {
    ...(imageProcessor && { imageProcessor }),
    prepareVideoAnnotationMask: (source: VideoRegionSource) =>
      prepareVideoAnnotationMask({ ...source, inspector, fileStorage }),
    // A missing processor is passed on as undefined and fails only when a run needs it. The
    // request is spread last, so its fields win.
    settleImageAnnotation: (request: LocalEditRequest) =>
      settleImageAnnotation({ ...shared, imageProcessor, ...request }),
    settleVideoAnnotation: (request: LocalEditRequest) =>
      settleVideoAnnotation({ ...shared, videoProcessor, ...request }),
  };
}
