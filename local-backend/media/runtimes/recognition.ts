// What all recognisers of speech take and answer.
import type {
  AsrModel,
  AudioTranscriptionSettings,
} from '../../../config/contracts/media/audio-transcription.ts';
import type { ActivityTelemetry } from '../../../config/contracts/models/inference-activity.ts';
import type { Transcript } from './transcript.ts';

/** The general recogniser is known by its weights alone. */
export type Recogniser = AsrModel | Pick<AsrModel, 'engine' | 'sha256'>;

export const GENERAL_RECOGNISER = 'whisper-cpu';

export interface RecognitionJob {
  /** A WAV file of one channel with 16,000 samples a second. */
  readonly audio: string;
  readonly workDir: string;
  readonly language?: string;
  readonly settings?: AudioTranscriptionSettings;
  readonly model?: Recogniser;
  /** Of the medium, in seconds. */
  readonly duration: number;
  readonly signal?: AbortSignal;
  onExecutionTelemetry?(patch: RecognitionTelemetry): void;
  /** Is told which process listens. */
  onWorker?(pid: number): void;
}

export type RecognitionTelemetry = Partial<ActivityTelemetry> & { timingsMs?: unknown };

export interface RecognizedTranscript extends Transcript {
  engine: string;
  modelSha256: string;
  language?: string;
  backend?: string;
  [more: string]: unknown;
}

export const TRANSCRIPT_FILE = 'transcript.json';
export const MAX_TRANSCRIPT_BYTES = 8 * 1024 ** 2;
