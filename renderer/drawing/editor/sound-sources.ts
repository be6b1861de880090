// The sounds on the canvas that a drawing can play.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { nodeMediaReference } from '../../media/connected-media-inputs.ts';

export interface SoundSourceOption {
  assetId: string;
  label: string;
  /** Seconds, where they are known. */
  length?: number;
}

/** Of a sound whose card has gone. */
export const UNNAMED_SOUND = '声音';

export function soundSources({ nodes }: CanvasDocument): SoundSourceOption[] {
  const found = new Map<string, SoundSourceOption>();
  for (const node of nodes) {
    const media = nodeMediaReference(node);
    if (media?.kind !== 'audio' || found.has(media.assetId)) continue;
    const { duration } = dataOf(node);
    found.set(media.assetId, {
      assetId: media.assetId,
      label: media.title || UNNAMED_SOUND,
      ...(isFiniteNumber(duration) && { length: duration }),
    });
  }
  return [...found.values()];
}
