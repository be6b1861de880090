// What a node shows of a stored file, by the kind of its media.

import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { mediaAspectRatio, UNMEASURED_RATIO } from '../../../config/contracts/values/aspect-ratio.ts';

export interface ShownMedia {
  assetId: string;
  url: string;
  width?: unknown;
  height?: unknown;
  duration?: unknown;
}

/** `before` is the data of the node that the media goes into: what a person set there stays. */
export function mediaNodeData(kind: string, media: ShownMedia, before: JsonObject = {}): JsonObject {
  const { assetId, url } = media;
  const ready = { status: 'ready', progress: 100 };
  switch (kind) {
    case 'image':
      return {
        ...ready,
        currentSlotIndex: 0,
        slots: [{ id: `${assetId}:slot:0`, round: 0, status: 'ready', url, assetId }],
        prompt: before.prompt ?? '',
        negativePrompt: before.negativePrompt ?? '',
        aspectRatio: mediaAspectRatio(media.width, media.height) ?? before.aspectRatio ?? UNMEASURED_RATIO,
        ipAdapterWeight: before.ipAdapterWeight ?? 0,
      };
    case 'audio':
      return { ...ready, duration: media.duration ?? 0, audioUrl: url };
    case 'video':
      return { ...ready, videoUrl: url };
    case 'text':
      return {};
    default:
      return { status: 'ready', fileUrl: url };
  }
}
