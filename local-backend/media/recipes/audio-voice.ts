// Changes the speed, pitch and colour of a voice.
import { readFile } from 'node:fs/promises';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { audioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { plain } from './filter-text.ts';
import { QUIET } from './picture.ts';
import { type SpeechPreview, speechPreviewBytes } from './speech-preview.ts';

const PREVIEW_SECONDS = '8';

/**
 * The settings are read twice by the same function, once for the filters and once for the record,
 * so the provenance names the values that were really used.
 */
export function planVoiceAdjustment({ settings, source, place }: ActionRun): MediaTransformPlan[] {
  const output = place('voice.wav');
  const args = voiceAdjustmentArgs(settings, source.file, output);
  const provenance: JsonObject = { voiceAdjustment: audioVoiceAdjustment(settings) };
  const suffix = 'voice-adjust';
  return [{ kind: 'audio', mimeType: 'audio/wav', extension: '.wav', output, suffix, provenance, args }];
}

/** Its first seconds. */
export async function previewVoiceAdjustment({
  settings,
  source,
  place,
  transcode,
}: ActionRun): Promise<SpeechPreview> {
  const output = place('voice-preview.wav');
  const args = voiceAdjustmentArgs(settings, source.file, output);
  // The output has to stay the last argument, as ffmpeg applies options to the file that follows
  // them. Placed after the input, "-t" limits the adjusted sound, so a changed speed still gives
  // up to eight seconds.
  await transcode([...args.slice(0, -1), '-t', PREVIEW_SECONDS, output]);
  return speechPreviewBytes(await readFile(output));
}

/** Without an adjustment this only converts. The output may not exist yet. */
export function voiceAdjustmentArgs(value: unknown, source: string, output: string): string[] {
  const { speed, pitch, brightness, roughness } = audioVoiceAdjustment(value);
  const filters: string[] = [];
  // Speed and pitch share one filter, which changes each without the other. Pitch is in semitones:
  // 12 gives a factor of 2, and -12 gives 0.5.
  if (speed !== 1 || pitch !== 0) {
    filters.push(`rubberband=tempo=${plain(speed)}:pitch=${plain(2 ** (pitch / 12))}:formant=preserved`);
  }
  if (brightness !== 0) {
    // Lows and highs move against each other: a brightness of 50 takes 2.75 dB from the bass and
    // adds 4 dB to the treble, and a negative one does the reverse.
    filters.push(`bass=f=220:g=${plain(-brightness * 0.055)}`, `treble=f=2800:g=${plain(brightness * 0.08)}`);
  }
  // The crushed sound is mixed under the voice: a roughness of 100 gives a share of 0.3.
  if (roughness !== 0) filters.push(`acrusher=bits=5:samples=1:mix=${plain(roughness * 0.003)}`);
  const adjusted = filters.length > 0 ? ['-af', filters.join(',')] : [];
  const input = [...QUIET, '-nostdin', '-i', source, '-map', '0:a:0'];
  return [...input, ...adjusted, '-c:a', 'pcm_s16le', output];
}
