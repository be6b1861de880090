// Cuts the lines of a finished dialogue out of its sound again, so that nobody has to speak them a second time.
import {
  AUDIO_DIALOGUE_MAX_WAV_BYTES,
  AUDIO_DIALOGUE_SAMPLE_RATE,
  type AudioDialogueMixReceipt,
  validateAudioDialogueMix,
} from '../../../config/contracts/media/audio-dialogue.ts';
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import { WAVE_HEADER_BYTES } from './plain-wave.ts';

const BYTES_PER_FRAME = 2;

export async function readDialogueMixTakes(
  scope: CanvasScope,
  assetId: string,
  receipt: AudioDialogueMixReceipt,
): Promise<Map<string, DialogueTake>> {
  if (!getLocalBackend(scope)?.projectReadAssetBytes || receipt.assetId !== assetId) {
    throw new Error('找不到可回读的配音素材。');
  }
  // Where lines lie over each other in the sound itself, a second one holds them one after another.
  const apart = receipt.source ?? { assetId, takes: receipt.takes };
  const file = await readProjectAssetBlob({ projectId: scope.projectId, assetKey: apart.assetId });
  if (file.size > AUDIO_DIALOGUE_MAX_WAV_BYTES) throw new Error('配音成品超出可回读范围。');
  const bytes = new Uint8Array(await file.arrayBuffer());
  const { takes } = validateAudioDialogueMix(apart, bytes);
  return new Map(
    takes.map(({ id, signature, start, frames }) => {
      const from = WAVE_HEADER_BYTES + BYTES_PER_FRAME * start;
      const pcm = bytes.slice(from, from + BYTES_PER_FRAME * frames);
      const durationMs = Math.round((frames * 1000) / AUDIO_DIALOGUE_SAMPLE_RATE);
      const blob = new Blob([headerFor(bytes, pcm.length), pcm], { type: 'audio/wav' });
      return [id, { key: signature, blob, durationMs, pcm }];
    }),
  );
}

function headerFor(file: Uint8Array<ArrayBuffer>, dataBytes: number): Uint8Array<ArrayBuffer> {
  const header = file.slice(0, WAVE_HEADER_BYTES);
  const view = new DataView(header.buffer);
  view.setUint32(4, WAVE_HEADER_BYTES - 8 + dataBytes, true);
  view.setUint32(40, dataBytes, true);
  return header;
}
