// A short WAV that is answered in place of being saved.

export interface SpeechPreview {
  ok: true;
  preview: { base64: string; mimeType: 'audio/wav' };
}

export const SPEECH_PREVIEW_MAX_BYTES = 4 * 1024 ** 2;
export const SOUND_EFFECT_PREVIEW_MAX_BYTES = 8 * 1024 ** 2;

const SMALLEST_WAV = 44;

export function speechPreviewBytes(bytes: Buffer, maximumBytes = SPEECH_PREVIEW_MAX_BYTES): SpeechPreview {
  requirePreviewWav(bytes, maximumBytes);
  return { ok: true, preview: { base64: bytes.toString('base64'), mimeType: 'audio/wav' } };
}

export function requirePreviewWav(bytes: Buffer, maximumBytes = SPEECH_PREVIEW_MAX_BYTES): void {
  const isWav =
    bytes.length >= SMALLEST_WAV &&
    bytes.length <= maximumBytes &&
    bytes.toString('latin1', 0, 4) === 'RIFF' &&
    bytes.toString('latin1', 8, 12) === 'WAVE';
  if (!isWav) throw new Error('AUDIO_VOICE_PREVIEW_WAV_INVALID');
}
