// Has a recording listened to, unless its words are known already.
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { equalJson, isObject, textOf } from '../../../../config/contracts/json-values.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { smallJsonOf, stampOf } from '../../../files/path-facts.ts';
import { PayloadFiles } from '../../../repositories/database/payload-files.ts';
import { speechAudioArgs } from '../../recipes/speech-audio.ts';
import {
  GENERAL_RECOGNISER,
  MAX_TRANSCRIPT_BYTES,
  type RecognizedTranscript,
  TRANSCRIPT_FILE,
} from '../../runtimes/recognition.ts';
import type { AudioTranscriber } from '../../runtimes/speech/bundled-transcriber.ts';
import { type Transcript, transcriptSrt } from '../../runtimes/transcript.ts';
import type { ActionRun } from '../../transform/media-action.ts';
import type { Binding } from './binding.ts';
import {
  hasMarker,
  hasResult,
  holdsJson,
  MARKER,
  RESULT,
  recordListeners,
  recordOnce,
  SPEECH,
} from './work-files.ts';

export interface Recording {
  readonly file: string;
  readonly sha256: string;
  /** In seconds. */
  readonly duration: number;
}

/**
 * The recognized part is the transcriber's answer, validated holds its cues checked against the
 * recording's duration, and text is those cues' words with one cue on each line.
 */
export interface Recognition {
  readonly recognized: RecognizedTranscript;
  readonly validated: Transcript;
  readonly text: string;
}

export type ListeningRun = Pick<ActionRun, 'signal' | 'transcode' | 'progress' | 'tell'> & {
  readonly transcriber: AudioTranscriber;
};

const NAMESPACE = 'transcriptions';
const IDENTITY_INVALID = 'AUDIO_TRANSCRIPTION_RECOVERY_IDENTITY_INVALID';

/**
 * Words come from one of three places, in this order: the recorded result, what an interrupted
 * call left behind, or listening now. The last two are recorded as the result, so the next call
 * takes the first way. Whichever way is taken, the identity, cues and recording are checked before
 * anything is returned.
 */
export async function recognizeAudioFile(
  binding: Binding,
  recording: Recording,
  run: ListeningRun,
): Promise<Recognition> {
  const { root, workDir, identity, model } = binding;
  const payloads = new PayloadFiles(root, { namespaces: [NAMESPACE] });
  try {
    await mkdir(workDir, { recursive: true });
    let recognized: RecognizedTranscript;
    if (hasResult(workDir)) {
      // RESULT holds only a reference. The transcript itself lies among the payload files.
      recognized = payloads.read(await readFile(join(workDir, RESULT), 'utf8')) as RecognizedTranscript;
    } else {
      recognized = hasMarker(workDir)
        ? await leftBehind(binding, recording)
        : await listen(binding, recording, run);
      const stored = { ...recognized, source: identity };
      const reference = payloads.put(stored, `${NAMESPACE}/objects`, identity);
      // The payload is flushed before RESULT refers to it. An interruption in between leaves no
      // result, and the next call starts from the marker instead of following a reference to
      // nothing.
      payloads.flush();
      await recordOnce(join(workDir, RESULT), reference);
    }
    // Words that were just obtained may carry no source yet, since the identity is added only to
    // the stored copy. A source that is there must equal the identity, and the model and engine
    // must match in either case.
    const isOurs =
      (recognized.source === undefined || equalJson(recognized.source, identity)) &&
      recognized.modelSha256 === model.sha256 &&
      recognized.engine === model.engine;
    if (!isOurs) throw new Error(IDENTITY_INVALID);
    const validated = transcriptSrt({ segments: recognized.cues }, recording.duration);
    requireRunning(run);
    // Listening may take long. If the recording was replaced meanwhile, the words can't be
    // attributed to this hash.
    if ((await hashInBlocks(recording.file)).sha256 !== recording.sha256) {
      throw new Error('AUDIO_TRANSCRIPTION_SOURCE_HASH_CHANGED');
    }
    return { recognized, validated, text: validated.cues.map(({ text }) => text).join('\n') };
  } finally {
    // The converted sound is needed only while listening, so it goes on success and on failure.
    // Failing to delete it must not hide the real outcome.
    await rm(join(workDir, SPEECH), { force: true }).catch(() => {});
  }
}

/** The words that an earlier call has not seen. */
async function leftBehind(
  { workDir, identity, model, recipe }: Binding,
  { duration }: Recording,
): Promise<RecognizedTranscript> {
  // The marker holds the full identity, whereas the folder's name has only a shortened digest of
  // it.
  if (!(await holdsJson(join(workDir, MARKER), identity))) throw new Error(IDENTITY_INVALID);
  const file = join(workDir, TRANSCRIPT_FILE);
  // Checked apart from the reading below, so that a transcript that is too large gets its own
  // error. A missing file counts as 0 and fails in the next check.
  if ((stampOf(file)?.[0] ?? 0) > MAX_TRANSCRIPT_BYTES) throw new Error('AUDIO_TRANSCRIPTION_OUTPUT_INVALID');
  const transcript = smallJsonOf(file, MAX_TRANSCRIPT_BYTES);
  // The marker shows that listening began, but there is no usable transcript. The call fails here
  // instead of listening a second time.
  if (!isObject(transcript)) {
    throw failure('AUDIO_TRANSCRIPTION_OUTCOME_UNKNOWN');
  }
  const { engine, sha256 } = model;
  // With the general recogniser the file need not name its engine and model. Any other engine must
  // have written both, and they must match.
  const isOurs =
    engine === GENERAL_RECOGNISER || (transcript.engine === engine && transcript.modelSha256 === sha256);
  if (!isOurs) throw new Error(IDENTITY_INVALID);
  const language = textOf(transcript.language) || recipe.language;
  // Later members win: the checked cues replace the raw ones, and engine and model come from the
  // binding, so the check in recognizeAudioFile holds.
  return { ...transcript, ...transcriptSrt(transcript, duration), language, engine, modelSha256: sha256 };
}

async function listen(
  { workDir, identity, recipe, model }: Binding,
  { file, duration }: Recording,
  run: ListeningRun,
): Promise<RecognizedTranscript> {
  const { transcriber, signal, progress, tell } = run;
  // The runtime and the converted sound come before the marker. If either fails, no marker is left
  // and the next call can simply start again.
  await transcriber.resolveRuntime(recipe, model);
  progress('preparing', 10);
  const audio = join(workDir, SPEECH);
  await run.transcode(speechAudioArgs(file, audio));
  requireRunning(run);
  // This process is noted as a listener before the marker exists, so a marker is not found without
  // a record of who was listening.
  await recordListeners(workDir, [process.pid]);
  // From here on a later call no longer listens by itself: it finds the marker and goes through
  // leftBehind.
  await recordOnce(join(workDir, MARKER), JSON.stringify(identity));
  progress('transcribing', 20);
  return transcriber.transcribe({
    audio,
    workDir,
    settings: recipe,
    model,
    language: recipe.language,
    duration,
    signal,
    onExecutionTelemetry: tell,
    // The worker's process id is known only once it runs, so the list is written again with both.
    // A failure to write it does not stop the recognition.
    onWorker: (pid) => void recordListeners(workDir, [process.pid, pid]).catch(() => {}),
  });
}

export function requireRunning({ signal }: { signal?: AbortSignal }): void {
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
}
