// Cuts the lines of a finished dialogue out of its sound again, so that nobody has to speak them a second time.
import { failure } from '../../../config/contracts/failure.ts';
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
import { setWaveLength, WAVE_HEADER_BYTES } from './plain-wave.ts';

const BYTES_PER_FRAME = 2;

export async function readDialogueMixTakes(
  scope: CanvasScope,
  assetId: string,
  receipt: AudioDialogueMixReceipt,
): Promise<Map<string, DialogueTake>> {
  if (!getLocalBackend(scope).offers('projectReadAssetBytes') || receipt.assetId !== assetId)
    throw failure('dialogue_mix_missing');
  // Where lines lie over each other in the sound itself, a second one holds them one after another.
  const apart = receipt.source ?? { assetId, takes: receipt.takes };
  const file = await readProjectAssetBlob({ projectId: scope.projectId, assetKey: apart.assetId });
  if (file.size > AUDIO_DIALOGUE_MAX_WAV_BYTES) throw failure('dialogue_mix_too_large');
  const bytes = new Uint8Array(await file.arrayBuffer());
  const { takes } = validateAudioDialogueMix(apart, bytes);
  return new Map(
    takes.map(({ id, signature, start, frames }) => {
      const from = WAVE_HEADER_BYTES + BYTES_PER_FRAME * start;
      const pcm = bytes.slice(from, from + BYTES_PER_FRAME * frames);
      const durationMs = Math.round((frames * 1000) / AUDIO_DIALOGUE_SAMPLE_RATE);
      const wave = new Uint8Array(WAVE_HEADER_BYTES + pcm.length);
      wave.set(bytes.subarray(0, WAVE_HEADER_BYTES));
      wave.set(pcm, WAVE_HEADER_BYTES);
      setWaveLength(wave);
      return [id, { key: signature, blob: new Blob([wave], { type: 'audio/wav' }), durationMs, pcm }];
    }),
  );
}
