// What a recording says that a model is to imitate. Nothing is asked of a model before its recording and these words are
// proven to belong together.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isDigest,
  isNonBlank,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { validateAudioVoiceCatalog } from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { loadAudioVoiceCatalog } from '../../model-routes/catalog/voice-catalogs.ts';
import { ensureVerifiedVoiceReference, refreshVoiceLibrary } from '../../voices/library/voice-library.ts';
import { isRecordingEntry } from '../../voices/library/voice-proof.ts';
import { isVoicePack, isVoiceWeight, type VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { voiceEntryOfPath } from '../../voices/voice-options.ts';
import { audioVoiceSelectionProblem, requireNoProblem } from '../../voices/voice-problems.ts';
import type { ConnectedInputs } from '../../voices/voice-selection.ts';

/** The node whose sound the model is to imitate. */
export interface ConnectedReference {
  readonly nodeId: string;
  readonly assetId: string;
}

/** A ComfyUI workflow takes a voice only in the form in which it was reviewed. */
export interface VoiceWorkflow {
  /**
   * Both fields must equal those in the catalog's binding; a workflow with the same id but a
   * different digest is refused.
   */
  readonly workflowId: string;
  readonly sourceSha256: string;
}

export interface CapabilityOptions {
  readonly verifySource?: boolean;
  readonly workflow?: VoiceWorkflow;
}

export interface ReferenceOptions extends CapabilityOptions {
  readonly connectedReference?: ConnectedReference;
  readonly canvasId?: string;
}

/**
 * What the later steps take from the words: the text itself, its proof, and the binding of the
 * workflow. `nodeFields` is what `writeBackReferenceTranscript` stores in the node.
 */
export interface ResolvedReference {
  readonly voiceText?: string;
  /** What the node doesn't say yet. */
  readonly nodeFields?: { readonly speakerVoiceText: string };
  readonly referenceTranscription?: unknown;
  readonly workflowBinding?: unknown;
}

export const NOT_A_RECORDING = '所选音色不是音色库中可用的参考录音。';
/**
 * Counted as the string's `length`: 12,000 still passes, 12,001 doesn't.
 */
export const MAX_VOICE_TEXT = 12_000;

/**
 * Returns the catalog only if the model takes a reference recording; every other outcome throws
 * with the most telling reason at hand.
 */
export async function readVoiceReferenceCapability(
  backend: LocalBackend,
  modelId: string,
  { verifySource = false, workflow }: CapabilityOptions = {},
): Promise<VoiceCatalogView> {
  if (!backend.offers('audioVoiceCatalog')) throw failure('voice_imitation_unavailable');
  // With `verifySource` the backend is asked directly and its answer validated; otherwise the
  // shared loader answers, which is enough for showing a choice.
  const catalog = verifySource
    ? validateAudioVoiceCatalog(await backend.audioVoiceCatalog({ modelId }), modelId)
    : await loadAudioVoiceCatalog(backend, modelId);
  // The binding is compared before the capability, so a workflow that doesn't match is refused
  // even if it takes recordings. Without a workflow there is nothing to compare.
  const binding = objectOf(catalog.workflowBinding);
  const isReviewed =
    !workflow ||
    (binding.workflowId === workflow.workflowId && binding.sourceSha256 === workflow.sourceSha256);
  if (!isReviewed) throw new Error('AUDIO_REFERENCE_WORKFLOW_MISMATCH');
  if (catalog.referenceAudio) return catalog;
  const { status, code, message } = catalog;
  // A catalog that is `manual` without a code gives no reason, and ends below as a model that
  // can't imitate. If a code is there, the failure keeps it along with the catalog's own message.
  if (status === 'unavailable' || (status === 'manual' && code)) {
    if (!message) throw failure('voice_imitation_unknown');
    throw code ? failure(code, { text: message }) : new Error(message);
  }
  throw failure('voice_imitation_unsupported');
}

/** Nothing for a choice that needs no words. */
export async function resolveVoiceReferenceText(
  backend: LocalBackend,
  projectId: string,
  modelId: string,
  data: NodeData,
  options: ReferenceOptions = {},
): Promise<ResolvedReference | undefined> {
  const { speakerVoicePath: path = '', speakerVoice: voice = '' } = data;
  // A voice chosen in the node, by path or by name, wins over the connected sound. With
  // `speakerVoice` set and no path, the connection is ignored and the next line returns nothing.
  const connected = path || voice ? undefined : options.connectedReference;
  if ((!path && !connected) || isVoicePack(path) || isVoiceWeight(path)) return undefined;
  const catalog = await readVoiceReferenceCapability(backend, modelId, options);
  // Gives the connected sound the shape that the check of a selection expects, so that it counts
  // as the chosen reference though the node names no path.
  const inputs: ConnectedInputs | undefined = connected && {
    references: [{ ...connected, kind: 'audio', title: '参考录音', role: 'reference' }],
    nodeIds: [connected.nodeId],
  };
  const check = (selection: NodeData) =>
    requireNoProblem(audioVoiceSelectionProblem(catalog, selection, false, inputs));
  const { workflowBinding } = catalog;
  // Neither the model nor its workflow wants words, so nothing is transcribed. The selection is
  // still checked before the binding is returned.
  if (!catalog.referenceTextRequired && !objectOf(workflowBinding).referenceText) {
    check({ speakerVoice: voice, speakerVoicePath: path });
    return withoutAbsent({ workflowBinding });
  }
  const found = connected
    ? await transcribeConnected(backend, projectId, connected, options.canvasId)
    : await transcribeRecording(path, options.verifySource);
  // A library recording returns the path of its verified entry, which is used from here on. A
  // connected sound returns none, and the path falls back to that of the node.
  const { voiceText, voicePath = path, referenceTranscription } = found;
  // Checked only now, because a check before the transcription would miss the words that this
  // model requires.
  check({ speakerVoice: voice, speakerVoicePath: voicePath, speakerVoiceText: voiceText });
  // If the node already says `Hello` and the recording says the same, `nodeFields` stays away and
  // nothing has to be written back. Any difference, or no text in the node, puts the new words
  // there.
  return {
    voiceText,
    ...(voiceText !== data.speakerVoiceText && { nodeFields: { speakerVoiceText: voiceText } }),
    ...withoutAbsent({ referenceTranscription, workflowBinding }),
  };
}

interface FoundText {
  readonly voiceText: string;
  readonly voicePath?: string;
  readonly referenceTranscription: unknown;
}

/**
 * Has the backend transcribe the sound of another node, and takes the words only with a proof that
 * they belong to exactly that node and asset.
 */
async function transcribeConnected(
  { mediaTransform }: LocalBackend,
  projectId: string,
  { nodeId, assetId }: ConnectedReference,
  canvasId: string | undefined,
): Promise<FoundText> {
  // Both ids are needed, as the answer is compared with them; blank ones are refused before the
  // transcription is asked for.
  if (!isNonBlank(nodeId) || !isNonBlank(assetId)) {
    throw new Error('AUDIO_REFERENCE_SOURCE_REQUIRED');
  }
  const request = {
    actionId: 'audio.transcribe',
    projectId,
    sourceNodeId: nodeId,
    assetId,
    referenceOnly: true as const,
    ...(canvasId && { canvasId }),
  };
  const answer = objectOf(await mediaTransform(request));
  const transcription = objectOf(answer.transcription);
  // The answer has to repeat the request: project, node, asset and the mark `referenceOnly`. Words
  // from another asset would otherwise be given to the model as those of this recording.
  const isOfSource =
    answer.ok === true &&
    answer.referenceOnly === true &&
    answer.projectId === projectId &&
    answer.sourceNodeId === nodeId &&
    answer.assetId === assetId;
  if (!isOfSource || !isProof(transcription, nodeId, assetId)) {
    throw new Error('AUDIO_REFERENCE_TRANSCRIPTION_INVALID');
  }
  // The cast holds because `isProof` has accepted the text just before.
  return { voiceText: transcription.text as string, referenceTranscription: transcription };
}

/**
 * The digest of the text is computed anew and compared, so words that were altered after the
 * transcription fail. The order matters: `isVoiceText` has to come before `sha256Hex`, which needs
 * a string.
 */
function isProof(proof: JsonObject, nodeId: string, assetId: string): boolean {
  const { source, sourceNodeId, sourceAssetId, text, sourceSha256, modelSha256, textSha256 } = proof;
  return (
    source === 'local-audio-transcription' &&
    sourceNodeId === nodeId &&
    sourceAssetId === assetId &&
    isVoiceText(text) &&
    isDigest(sourceSha256) &&
    isDigest(modelSha256) &&
    textSha256 === sha256Hex(text)
  );
}

/**
 * Also guards the text that is written back into a node, so both places share one limit.
 */
export const isVoiceText = (text: unknown): text is string =>
  isNonBlank(text) && text.length <= MAX_VOICE_TEXT;

/**
 * Goes from the path to the id, and then takes words, path and proof from the verified entry
 * rather than from the one first found, so that the three belong together.
 */
async function transcribeRecording(path: string, verifySource = false): Promise<FoundText> {
  const { id } = await recordingOfPath(path);
  const entry = await ensureVerifiedVoiceReference(id, { verifySource });
  const { referenceText: voiceText, filePath: voicePath, referenceTranscription } = entry;
  return { voiceText, voicePath, referenceTranscription };
}

/** Another window may have added it just now. */
export async function recordingOfPath(path: string): Promise<VoiceLibraryEntry> {
  let entry = voiceEntryOfPath(path);
  if (!entry) {
    // A failed refresh is passed over: the second look then finds nothing, and the caller gets the
    // message about an unusable recording.
    await refreshVoiceLibrary().catch(() => {});
    entry = voiceEntryOfPath(path);
  }
  // An entry that is found still has to be a recording, as the library can hold entries of other
  // kinds.
  if (!entry || !isRecordingEntry(entry)) throw new Error(NOT_A_RECORDING);
  return entry;
}
