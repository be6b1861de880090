// The one sound of a dialogue takes the place of what its node held only when it is that dialogue: each line once, in order,
// made from media that are still there. All of it is checked before a byte is written.
import { readFile, stat } from 'node:fs/promises';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isCount,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  AUDIO_DIALOGUE_MAX_WAV_BYTES,
  type AudioDialogueTake,
  validateAudioDialogueMix,
} from '../../../config/contracts/media/audio-dialogue.ts';
import { isHeardLine, validAudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import type { GeneratedBytes } from '../../../config/contracts/models/adapter-requests.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';

/**
 * The bytes are decoded already, and assetId is the one that the new mix will get. Both lookups
 * are passed in, so the check itself needs neither the store nor the whole storage.
 */
export interface DialogueMixRequest {
  readonly payload: GeneratedBytes & JsonObject;
  readonly bytes: Uint8Array;
  readonly assetId: string;
  readonly outputBinding: string | undefined;
  readonly taskId: string | undefined;
  getAsset(projectId: string, assetId: string): Promise<ProjectAsset | undefined>;
  readonly resolveAsset: ProjectFileStorage['resolveAsset'];
}

const SOURCE = 'asset:dialogue-source_';
const TITLE = '多人配音';

/**
 * Only an explicit false makes a sound unavailable; a record without the field counts as
 * available.
 */
const isUsableSound = (asset: ProjectAsset | undefined): asset is ProjectAsset =>
  asset?.kind === 'audio' && asset.available !== false && !asset.tombstoned;

/** Answers what the asset says of itself. */
export async function dialogueMixMetadata(request: DialogueMixRequest): Promise<JsonObject> {
  const { payload, bytes, assetId, getAsset } = request;
  const { projectId, audioDialogueMix: given } = payload;
  // The checks go from cheap to costly: first the fields of the request, then the bytes in hand,
  // then the store, and at last the source's file on disk.
  const draft = requireTarget(request);
  const mix = objectOf(given);
  const { takes } = validateAudioDialogueMix(mix, bytes, mix.source !== undefined);

  // Lines that aren't heard drop out before the comparison. A draft of three lines with one
  // unheard needs exactly two takes, in the order of the draft.
  const lines = listOf(draft.lines).map(objectOf).filter(isHeardLine);
  const isWhole = lines.length === takes.length && lines.every(({ id }, index) => id === takes[index]!.id);
  if (!isWhole) throw failure('AUDIO_DIALOGUE_MIX_SCRIPT_MISMATCH');
  // The set asks for a recording once, even if several lines use it. Lines without one give an
  // empty text and are filtered out.
  for (const used of new Set(lines.map(({ audioAssetId }) => textOf(audioAssetId)).filter(Boolean))) {
    if (!isUsableSound(await getAsset(projectId, used))) {
      throw failure('AUDIO_DIALOGUE_PROJECT_AUDIO_UNAVAILABLE');
    }
  }
  const source = mix.source === undefined ? undefined : await checkedSource(mix.source, takes, request);
  // Built from the checked takes instead of passing on what was given, so unknown fields of the
  // request don't get into the record. The source key is there only when a source came along.
  const audioDialogueMix = { takes, ...(source && { source }), assetId };
  return { audioDialogueMix, title: TITLE, label: TITLE };
}

/**
 * A mix may only replace the sound of an existing node, made locally and without a provider task,
 * and its draft must name the same model as the request. All violations share one code.
 */
function requireTarget({ payload, outputBinding, taskId }: DialogueMixRequest): JsonObject {
  const { kind, sourceNodeId, providerId, modelId, expectedRevision, generationRecipe } = payload;
  const draft = objectOf(objectOf(generationRecipe).data).audioDialogueDraft;
  const isTarget =
    kind === 'audio' &&
    textOf(sourceNodeId) !== '' &&
    outputBinding === 'replace-source' &&
    providerId === 'local-adapter' &&
    taskId === undefined &&
    isCount(expectedRevision) &&
    isObject(draft) &&
    validAudioDialogueDraft(draft) &&
    draft.modelId === modelId;
  if (!isTarget) throw failure('AUDIO_DIALOGUE_MIX_TARGET_INVALID');
  return draft;
}

/** The mix as it was before its lines were laid over each other. */
async function checkedSource(
  given: unknown,
  takes: readonly AudioDialogueTake[],
  { payload, getAsset, resolveAsset }: DialogueMixRequest,
) {
  const { assetId } = objectOf(given);
  // A function, so that each refusal gets an error of its own where it happens.
  const refuse = () => failure('AUDIO_DIALOGUE_SOURCE_INVALID');
  if (!textOf(assetId).startsWith(SOURCE)) throw refuse();
  const asset = await getAsset(payload.projectId, textOf(assetId));
  if (!isUsableSound(asset)) throw refuse();
  let path: string;
  try {
    // Throws when the path can't be resolved within the project. The error is turned into the
    // common code and kept as its cause.
    path = resolveAsset(payload.projectId, textOf(asset.artifactPath));
  } catch (error) {
    throw failure('AUDIO_DIALOGUE_SOURCE_INVALID', {}, { cause: error });
  }
  // The size is asked first, so that a file over the limit isn't loaded into memory.
  if ((await stat(path)).size > AUDIO_DIALOGUE_MAX_WAV_BYTES) throw refuse();
  const source = validateAudioDialogueMix(given, await readFile(path));
  // Start and frames aren't compared, because laying lines over each other moves them. A line at
  // frame 4800 in the source may start at 2400 in the mix, as long as id, signature and order
  // agree.
  const isSame =
    source.takes.length === takes.length &&
    source.takes.every(({ id, signature }, at) => id === takes[at]!.id && signature === takes[at]!.signature);
  if (!isSame) throw failure('AUDIO_DIALOGUE_SOURCE_MISMATCH');
  return { assetId, takes: source.takes };
}
