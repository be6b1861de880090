// Brings the voice that a request is to imitate into the form in which a model takes it: a recording of the project.
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { failure, refusal, thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import {
  NATIVE_SPEECH,
  validateAudioVoiceCatalog,
} from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { isVoicePack } from '../../voices/voice-catalog-view.ts';
import { audioVoiceSelectionProblem, requireNoProblem } from '../../voices/voice-problems.ts';
import {
  type ConnectedReference,
  NOT_A_RECORDING,
  type ResolvedReference,
  recordingOfPath,
  resolveVoiceReferenceText,
  type VoiceWorkflow,
} from './voice-reference-text.ts';

/**
 * Carries either a `voicePath` or a `conditioning`, never both. The words and the binding of the
 * workflow come from the resolved reference.
 */
export interface VoiceConditioning extends ResolvedReference {
  /** Of a pack, which its program reads itself. */
  readonly voicePath?: string;
  readonly conditioning?: readonly { assetId: string; kind: 'audio'; role: 'reference' }[] | undefined;
}

export interface ConditioningOptions {
  readonly connectedReference?: ConnectedReference;
  readonly canvasId?: string;
}

/**
 * Raised when the project that answers isn't the one asked for, both on opening and after the
 * import.
 */
const OTHER_PROJECT = 'AUDIO_REFERENCE_PROJECT_MISMATCH';

const asReference = (assetId: string) => [{ assetId, kind: 'audio', role: 'reference' } as const];

/** Nothing for a voice that the model has itself. */
export async function prepareVoiceReferenceConditioning(
  backend: LocalBackend,
  projectId: string,
  modelId: string,
  data: NodeData,
  position: Point,
  workflow?: VoiceWorkflow,
  { connectedReference, canvasId }: ConditioningOptions = {},
): Promise<VoiceConditioning | undefined> {
  const { speakerVoicePath: path } = data;
  // Neither a path nor a connected sound means that there is nothing to imitate, and the backend
  // isn't asked at all.
  if (!path && !connectedReference) return undefined;
  // A pack isn't a recording: nothing is imported and no words are looked up. Its catalog is asked
  // from the backend directly, and the choice must fit it before the path is handed on.
  if (modelId === NATIVE_SPEECH && isVoicePack(path)) {
    if (workflow) {
      throw new Error('COSYVOICE_VOICE_PACK_AUTHORITY_UNAVAILABLE');
    }
    const answer = await backend.audioVoiceCatalog({ modelId, voicePath: path });
    requireNoProblem(audioVoiceSelectionProblem(validateAudioVoiceCatalog(answer, modelId), data));
    return { voicePath: path };
  }
  // Changing the voice of an existing sound with the native model takes the recording alone, so a
  // recording without known words will do here.
  const needsNoText = modelId === NATIVE_SPEECH && data.operation === 'voice-change';
  // `verifySource` has the capability read from the backend instead of through the shared catalog
  // loader, and is passed on to the check of the library's recording.
  const options = { connectedReference, canvasId, workflow, verifySource: true };
  const resolved = needsNoText
    ? {}
    : await resolveVoiceReferenceText(backend, projectId, modelId, data, options);
  // No result with a path means a voice weight, or a pack with another model, and neither can
  // serve as a recording. Without a path it means that a voice of the model is chosen, which takes
  // precedence over the connected sound.
  if (!resolved) {
    if (path) throw new Error(NOT_A_RECORDING);
    return undefined;
  }
  // The connected sound is an asset already, so nothing is imported. The assertion holds because
  // the first check has returned when both the path and the reference are missing.
  if (!path) return { ...resolved, conditioning: asReference(connectedReference!.assetId) };
  // The import comes last, so a recording whose words can't be resolved leaves no asset behind in
  // the project.
  const entry = await recordingOfPath(path);
  const assetId = await importRecording(backend, { projectId, canvasId }, entry, position);
  return { ...resolved, conditioning: asReference(assetId) };
}

/** As a sound of the project that has no node. */
async function importRecording(
  { offers, projectOpen, projectImportAssets }: LocalBackend,
  { projectId, canvasId }: { projectId: string; canvasId?: string },
  { filePath, name }: VoiceLibraryEntry,
  position: Point,
): Promise<string> {
  if (!offers('audioVoiceCatalog', 'projectOpen', 'projectImportAssets')) {
    throw failure('voice_import_unavailable');
  }
  const scope = { projectId, ...(canvasId && { canvasId }) };
  // A new id for each import, such as `voice_reference_` with 32 hex digits. The requested asset
  // id is built from it and later finds the matching placement in the answer.
  const nodeId = `voice_reference_${randomUUID().replaceAll('-', '')}`;
  const requestedAssetId = `asset:${nodeId}`;
  const item: AssetImportItem = {
    assetId: requestedAssetId,
    nodeId,
    sourcePath: filePath,
    label: name,
    position,
    kind: 'audio',
    forceCopy: true,
    attachOnly: true,
  };
  // Opening gives the revision on which the import is based. The project is compared each time, so
  // that no recording lands in another one.
  const open = async () => {
    const opened = await projectOpen(scope);
    if (opened.projectId !== projectId) throw new Error(OTHER_PROJECT);
    return opened;
  };
  // The import names the revision just read as the expected one. A rejected call is turned into an
  // answer by `refusal`, so that it is judged below like any other and its cause is kept in the
  // failure.
  const answer = await onNewest(open, ({ revision }) =>
    projectImportAssets({ ...scope, items: [item], expectedRevision: revision }).catch(refusal),
  );
  if (!answer.ok) throw failure('voice_reference_not_imported', {}, { cause: thrown(answer) });
  if (answer.projectId !== projectId) throw new Error(OTHER_PROJECT);
  const placed = answer.placements.find((each) => each.requestedAssetId === requestedAssetId);
  if (!placed) throw new Error('AUDIO_REFERENCE_ASSET_RECEIPT_MISSING');
  // The id comes from the receipt, not from the request, since that is where the import says under
  // which id the sound was placed.
  return placed.assetId;
}
