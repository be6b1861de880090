// Writes down what a recording of the voice library says, so that a model can imitate the voice. Who wrote it, and of which
// recording, is kept with the text.
import { isDigest, isNonBlank } from '../../../../config/contracts/json-values.ts';
import { audioTranscriptionSettings } from '../../../../config/contracts/media/audio-transcription.ts';
import type { MediaTransformRequest } from '../../../../config/contracts/media/media-transform.ts';
import type {
  VoiceLibraryEntry,
  VoiceLibrarySnapshot,
  VoiceReferenceTranscriptionProof,
} from '../../../../config/contracts/media/voice-library.ts';
import type { MediaProbeService } from '../../../assets/media-probe-service.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { errorCode } from '../../../files/error-code.ts';
import type { VoiceLibraryRepository } from '../../../repositories/voices/voice-library-repository.ts';
import type { MediaRuntimes } from '../../runtimes/media-runtimes.ts';
import { REPORTED_FAILURE } from '../../runtimes/speech/recognition-worker.ts';
import type { ActionRun } from '../../transform/media-action.ts';
import { bindTranscription } from './binding.ts';
import { soundDuration } from './measured-recording.ts';
import { recognizeAudioFile, requireRunning } from './recognize-once.ts';
import { hasMarker, hasTranscript, removeMarker, voiceStaging } from './work-files.ts';

/**
 * The library and the transcriber may both be missing. Without a library nothing can be answered,
 * while a missing transcriber matters only when no proven text is found.
 */
export interface VoiceReferenceRequest extends Pick<ActionRun, 'signal' | 'progress' | 'transcode' | 'tell'> {
  readonly voiceLibrary?: VoiceLibraryRepository;
  readonly audioTranscriber?: MediaRuntimes['audioTranscriber'];
  readonly mediaProbe: MediaProbeService;
  readonly voiceId: string;
  /** Only what is written down already. */
  readonly verifyOnly: boolean;
  /**
   * Read only once a recognition is needed, so they have no bearing on text that is proven
   * already.
   */
  readonly settings?: unknown;
}

export interface VoiceReferenceReceipt {
  ok: true;
  backend: 'native-runtime';
  actionId: 'audio.transcribe';
  voiceId: string;
  entry: VoiceLibraryEntry;
  library: VoiceLibrarySnapshot;
  transcription: VoiceReferenceTranscriptionProof & { text: string };
  reused: boolean;
}

const UNAVAILABLE = 'VOICE_REFERENCE_TRANSCRIPTION_UNAVAILABLE';

/**
 * Holds the lock from the look at the stored text until the save, so that a call which waited for
 * it can find the text of the one before and reuse it.
 */
export async function transcribeVoiceReference(run: VoiceReferenceRequest): Promise<VoiceReferenceReceipt> {
  const { voiceLibrary, voiceId } = run;
  if (!voiceLibrary) throw new Error(UNAVAILABLE);
  const release = await (await voiceLibrary.referenceContext(voiceId)).acquire();
  try {
    // Waiting for the lock may take as long as another recognition. A call cancelled meanwhile
    // ends here, inside the try, so that the lock is still released.
    requireRunning(run);
    return await transcribeUnderLock(run, voiceLibrary);
  } finally {
    release();
  }
}

async function transcribeUnderLock(
  run: VoiceReferenceRequest,
  voiceLibrary: VoiceLibraryRepository,
): Promise<VoiceReferenceReceipt> {
  const { voiceId, verifyOnly, audioTranscriber: transcriber, mediaProbe } = run;
  // Asked for again under the lock, because the entry or its recording may have changed since the
  // first context was fetched.
  const { entry, root, source, sourceSha256 } = await voiceLibrary.referenceContext(voiceId);
  const answer = { ok: true, backend: 'native-runtime', actionId: 'audio.transcribe', voiceId } as const;
  // Comes before the checks of verifyOnly and of the transcriber: proven text is answered even
  // where no recognition could run.
  const known = provenText(entry, sourceSha256);
  if (known) {
    const library = await voiceLibrary.list();
    return { ...answer, entry, library, transcription: known, reused: true };
  }
  if (verifyOnly) throw new Error('VOICE_REFERENCE_TRANSCRIPTION_NOT_PREPARED');
  if (!transcriber) throw new Error(UNAVAILABLE);
  const recipe = audioTranscriptionSettings(run.settings);
  const model = await transcriber.modelFor(recipe);
  const duration = await soundDuration(mediaProbe, source);
  // The work folder lies in the staging folder of the voice library, where clearLostRecognitions
  // also looks for markers left behind.
  const binding = bindTranscription({ voiceId, sourceSha256 }, recipe, model, {
    root,
    staging: voiceStaging(root),
  });
  const { workDir } = binding;
  try {
    const recording = { file: source, sha256: sourceSha256, duration };
    // With the marker still there, later calls would not begin again. It goes only when the
    // failure was reported by the recognition itself and no whole transcript exists; after any
    // other error it stays, since words may still come.
    const { recognized, text } = await recognizeAudioFile(binding, recording, { ...run, transcriber }).catch(
      async (error) => {
        // It said itself that there are no words: the voice may be listened to again.
        if (errorCode(error) === REPORTED_FAILURE && !hasTranscript(workDir)) await removeMarker(workDir);
        throw error;
      },
    );
    if (!isNonBlank(text)) throw new Error('VOICE_REFERENCE_TRANSCRIPTION_EMPTY');
    // The last look at the signal before the library is changed, as the recognition may have run
    // for long.
    requireRunning(run);
    run.progress('committing', 85);
    const { engine, modelSha256, language } = recognized;
    // Ties the text to the recording and to the model that heard it, which is what provenText
    // checks on the next call. An empty recognized language falls back to the one in the settings.
    const proof: VoiceReferenceTranscriptionProof = {
      source: 'local-audio-transcription',
      sourceSha256,
      textSha256: sha256(text),
      engine,
      modelSha256,
      language: language || recipe.language,
    };
    // Hands over the recording's digest and the text the entry had at the start, beside the new
    // text, so that the save names the state it builds on.
    const library = await voiceLibrary.saveReferenceTranscription({
      id: voiceId,
      sourceSha256,
      expectedReferenceText: entry.referenceText,
      referenceText: text,
      referenceTranscription: proof,
    });
    // Success is told only if the returned library holds this text and its digest. A voice that is
    // no longer listed leaves saved undefined and fails the same check.
    const saved = library.entries.find(({ id }) => id === voiceId);
    const isSaved =
      saved?.referenceText === text && saved.referenceTranscription?.textSha256 === proof.textSha256;
    if (!isSaved) throw new Error('VOICE_REFERENCE_TRANSCRIPTION_SAVE_UNCONFIRMED');
    run.progress('completed', 100);
    return { ...answer, entry: saved, library, transcription: { ...proof, text }, reused: false };
  } catch (error) {
    // Added to the same error, so its code and message stay as they were. It is left out when no
    // marker remains, as after a reported failure, and errors from before this try never carry it.
    const recovery = { retryGeneration: false, voiceId, actionId: answer.actionId, workDir, outputs: [] };
    if (hasMarker(workDir)) Object.assign(error as Error, { recovery });
    throw error;
  }
}

/** Whichever model has heard it. */
function provenText(
  { referenceText, referenceTranscription: proof }: VoiceLibraryEntry,
  sourceSha256: string,
): VoiceReferenceReceipt['transcription'] | undefined {
  // A replaced recording changes the first digest and an edited text the second; either way the
  // proof no longer holds and the voice is heard anew. The model's digest must be well formed but
  // isn't compared with the present model.
  const isProven =
    isNonBlank(referenceText) &&
    proof?.source === 'local-audio-transcription' &&
    proof.sourceSha256 === sourceSha256 &&
    proof.textSha256 === sha256(referenceText) &&
    isDigest(proof.modelSha256);
  return isProven ? { ...proof, text: referenceText } : undefined;
}

/** Throws unless the request names a voice, and nothing of a project beside it. */
export function requireVoiceScope({
  voiceId,
  actionId,
  sourceNodeId,
  assetId,
  canvasId,
}: MediaTransformRequest): string {
  // Only undefined counts as not named: a canvasId of null or '' is refused as well.
  const namesOthers = [sourceNodeId, assetId, canvasId].some((named) => named !== undefined);
  if (typeof voiceId !== 'string' || voiceId === '' || actionId !== 'audio.transcribe' || namesOthers) {
    throw new Error('VOICE_REFERENCE_TRANSCRIPTION_SCOPE_INVALID');
  }
  return voiceId;
}
