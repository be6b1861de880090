// A short WAV that is answered in place of being saved.
import { isWave } from '../wave-header.ts';

export interface SpeechPreview {
  ok: true;
  preview: { base64: string; mimeType: 'audio/wav' };
}

/**
 * Counted in bytes of the WAV. As base64 it is a third longer: 4 MiB become about 5.6 million
 * characters.
 */
export const SPEECH_PREVIEW_MAX_BYTES = 4 * 1024 ** 2;
export const SOUND_EFFECT_PREVIEW_MAX_BYTES = 8 * 1024 ** 2;

export function speechPreviewBytes(bytes: Buffer, maximumBytes = SPEECH_PREVIEW_MAX_BYTES): SpeechPreview {
  requirePreviewWav(bytes, maximumBytes);
  return { ok: true, preview: { base64: bytes.toString('base64'), mimeType: 'audio/wav' } };
}

/**
 * A length equal to the limit passes. Too long and not a WAV end in the same error.
 */
export function requirePreviewWav(bytes: Buffer, maximumBytes = SPEECH_PREVIEW_MAX_BYTES): void {
  if (bytes.length > maximumBytes || !isWave(bytes)) throw new Error('AUDIO_VOICE_PREVIEW_WAV_INVALID');
}
