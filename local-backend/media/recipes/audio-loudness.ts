// Brings a recording to a usual loudness by one constant gain: pitch, timing and dynamics stay as they are.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ActionRun, MediaTransformPlan, RunTranscoder } from '../transform/media-action.ts';
import { fixed } from './filter-text.ts';

export interface LoudnessRecord extends JsonObject {
  inputLufs: number;
  inputTruePeakDb: number;
  /**
   * The gain that is applied, in decibels; negative where the recording is louder than the target.
   */
  gainDb: number;
  targetLufs: number;
  truePeakCeilingDb: number;
  /** Whether it stays below the target. */
  gainLimited: boolean;
  method: 'measured-constant-gain';
  maxGainDb: number;
}

export interface LoudnessRequest {
  source: string;
  output: string;
  executeFfmpeg: RunTranscoder;
  signal?: AbortSignal;
  /** Short clips of speech, which may be lifted further. */
  dialogue?: boolean;
}

const TARGET_LUFS = -18;
const CEILING_DB = -1;
/**
 * Kept free below the ceiling, so that rounding in the written file doesn't lift a peak over it.
 */
const MARGIN_DB = 0.05;
const USUAL_MAX_GAIN_DB = 18;
const DIALOGUE_MAX_GAIN_DB = 30;
const ONE_THREAD = ['-nostdin', '-threads', '1'];
const MEASURE = `loudnorm=I=${TARGET_LUFS}:TP=${CEILING_DB}:LRA=11:print_format=json`;

export const planAudioNormalize = ({ source, place, transcode, signal }: ActionRun) =>
  audioLoudnessPlans({
    source: source.file,
    output: place('normalized.wav'),
    executeFfmpeg: transcode,
    signal,
  });

/**
 * Runs ffmpeg once to measure and returns the plan for a second run that applies the gain. The
 * measuring run writes no file; its result is read from what it prints. Cancelling is checked
 * before and after it.
 */
export async function audioLoudnessPlans({
  source,
  output,
  executeFfmpeg,
  signal,
  dialogue = false,
}: LoudnessRequest): Promise<
  [MediaTransformPlan & { args: string[]; provenance: { loudness: LoudnessRecord } }]
> {
  requireWanted(signal);
  // Loudness is measured in blocks of 0.4 seconds, so a shorter clip is filled up with silence to
  // have one. This is for measuring alone: the second run uses the gain without the padding, and
  // the clip keeps its length.
  const filters = dialogue ? `apad=whole_dur=0.4,${MEASURE}` : MEASURE;
  const input = ['-i', source, '-map', '0:a:0', '-af'];
  const { stderr } = await executeFfmpeg([
    '-hide_banner',
    ...ONE_THREAD,
    ...input,
    filters,
    '-f',
    'null',
    '-',
  ]);
  requireWanted(signal);
  const loudness = gainFromMeasurement(stderr, dialogue ? DIALOGUE_MAX_GAIN_DB : USUAL_MAX_GAIN_DB);
  // For dialogue the tags of the encoder and the metadata of the source are kept out of the file.
  const encoder = dialogue ? ['pcm_s16le', '-fflags', '+bitexact', '-map_metadata', '-1'] : ['pcm_s24le'];
  const gain = `volume=${fixed(loudness.gainDb, 6)}dB:precision=double`;
  const args = [
    ...['-hide_banner', '-loglevel', 'error', ...ONE_THREAD, '-y', ...input, gain],
    ...['-c:a', ...encoder, output],
  ];
  const suffix = '音量标准化';
  return [
    {
      kind: 'audio',
      mimeType: 'audio/wav',
      extension: '.wav',
      output,
      suffix,
      provenance: { loudness },
      args,
    },
  ];
}

/**
 * Of three gains the smallest wins: the allowed one, the one that reaches the target, and the one
 * that brings the peak just under the ceiling. At -30 LUFS with a peak of -10 dB, 12 dB are
 * wanted, but the peak allows -1 + 10 - 0.05 = 8.95 dB, so the gain is 8.95 and counts as limited.
 */
export function gainFromMeasurement(stderr: string, maxGainDb = USUAL_MAX_GAIN_DB): LoudnessRecord {
  // ffmpeg prints other lines around the report; the last match is taken.
  const report = stderr.match(/\{\s*"input_i"[^}]*\}/g)?.at(-1);
  if (!report) throw new Error('AUDIO_NORMALIZE_MEASUREMENT_MISSING');
  const { input_i, input_tp } = JSON.parse(report) as Record<string, unknown>;
  const [inputLufs, inputTruePeakDb] = [Number(input_i), Number(input_tp)];
  // Silence is reported as "-inf", which Number turns into NaN, so it ends here and not in an
  // endless gain.
  if (!Number.isFinite(inputLufs) || !Number.isFinite(inputTruePeakDb)) {
    throw new Error('AUDIO_NORMALIZE_NO_MEASURABLE_AUDIO');
  }
  const wanted = TARGET_LUFS - inputLufs;
  const gainDb = Math.min(maxGainDb, wanted, CEILING_DB - inputTruePeakDb - MARGIN_DB);
  return {
    inputLufs,
    inputTruePeakDb,
    gainDb,
    targetLufs: TARGET_LUFS,
    truePeakCeilingDb: CEILING_DB,
    gainLimited: gainDb < wanted - 0.01,
    method: 'measured-constant-gain',
    maxGainDb,
  };
}

function requireWanted(signal?: AbortSignal): void {
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
}
