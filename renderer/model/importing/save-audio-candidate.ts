// Keeps a sound that was tried out: in its empty audio node, or in a node of its own beside the one it was made at.
import type { AssetsImported } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf, refusal } from '../../../config/contracts/failure.ts';
import { equalJson, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { isOvertaken, onNewest } from '../../../config/contracts/on-newest.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  SOUND_EFFECT_MODEL_WORKFLOW,
  soundEffectProvider,
} from '../../media/sounds/generate-sound-effect.ts';
import { encodeSoundEffectSample, type SoundEffectSample } from '../../media/sounds/sound-effect.ts';
import { renderSoundEffectEdit, type SoundEffectEdit } from '../../media/sounds/sound-effect-edit.ts';
import { betweenGestures } from '../../persistence/between-gestures.ts';
import { flushPersistenceScope, withExitGuard } from '../../persistence/persistence-registry.ts';
import { type ImportedFile, sendFiles } from './imported-files.ts';

export interface AudioCandidate {
  /**
   * Names the sound in the store, without its hyphens; a repeated save is recognized by it.
   */
  readonly id: string;
  /** A WAV. */
  readonly blob: Blob;
  readonly label: string;
  /** In seconds. */
  readonly duration: number;
  /**
   * How the sound was made. Two candidates with one id but different provenance are two versions.
   */
  readonly provenance: Record<string, unknown>;
  /** Where a phone has sent it, with its words. */
  readonly changedOnPhoneAt?: number;
}

type Saved = AssetsImported;

const GAP = 80;
const SAVING = '正在写入音频。';
const NODE_CHANGED = '当前音频节点已变化，请重新打开工具。';

const assetOf = ({ data }: CanvasNode): string => textOf(data.assetId);
const plain = (id: string): string => id.replaceAll('-', '');

/**
 * A backend that offers the remote action gets the whole candidate and does the saving; otherwise
 * it is saved from here, under the exit guard.
 */
export async function saveAudioCandidate(
  context: CanvasScope & { projectId: string },
  node: CanvasNode,
  candidate: AudioCandidate,
): Promise<Saved> {
  const backend = getLocalBackend(context);
  const basisAssetId = assetOf(node) || null;
  if (backend.offers('remoteDesktopNodeAction')) {
    const { blob, ...described } = candidate;
    const payload = { candidate: described, base64: await toBase64(blob), basisAssetId };
    const action = { ...context, nodeId: node.id, action: 'audio-candidate-save', payload };
    return (await backend.remoteDesktopNodeAction(action)) as Saved;
  }
  // Opening is needed as well as importing, because save compares the node with the project's
  // newest document.
  const canImport = backend.offers('projectImportAssetsBytes') || backend.offers('projectImportWebFiles');
  if (!canImport || !backend.offers('projectOpen')) throw failure('sound_storage_unavailable');
  return withExitGuard(save, SAVING)(backend, context, node, candidate);
}

async function save(
  backend: LocalBackend,
  context: CanvasScope & { projectId: string },
  basis: CanvasNode,
  candidate: AudioCandidate,
): Promise<Saved> {
  const { projectId } = context;
  // Comes before the project is opened: the checks below go by the document that projectOpen
  // gives, not by the node in hand.
  await betweenGestures(() => flushPersistenceScope({ projectId, resource: 'canvas' }));
  // Each version of a sound is one of its own; the same version is not saved twice.
  const ids = [plain(candidate.id), versionId(candidate)];
  // The second function may run again after a revision conflict, so everything that depends on the
  // document is worked out inside it.
  const answer = await onNewest(
    () => backend.projectOpen(context),
    async ({ document, revision }) => {
      const source = document.nodes.find(({ id }) => id === basis.id);
      // Keeps the order of ids; undefined marks an id that no node on the canvas uses.
      const stored = ids.map((id) => document.nodes.find((each) => assetOf(each) === `asset:sound_${id}`));
      // Must come before the check of the source. A first save into an empty node gives that node
      // an asset, so a repeated save would otherwise fail as a changed node.
      const own = stored.find((each) => each && isVersion(each, candidate));
      if (own) return alreadySaved(own, revision, context);
      // Also stops when the node is gone, as its type is then undefined.
      if (source?.type !== basis.type || assetOf(source) !== assetOf(basis)) throw new Error(NODE_CHANGED);
      const place = { ...context, canvasId: context.canvasId!, expectedRevision: revision };
      // A rejected sending becomes an answer here, so that its code can be read below.
      const send = (id = plain(randomUUID())) =>
        sendFiles(backend, place, [importedSound(source, candidate, id)]).catch(refusal);
      // With nothing stored this is the plain id; if another version has that, the hashed one. If
      // both are taken, indexOf gives -1, free is undefined, and send falls back to a random id.
      const free = ids[stored.indexOf(undefined)];
      const sent = await send(free);
      // The node of an earlier save was deleted; its sound is still in the project.
      const isKept =
        free !== undefined && !sent.ok && failureOf(sent).code === 'asset_import_identity_exists';
      // Sent once more under a random id; whatever comes back then is the answer.
      return isKept ? send() : sent;
    },
  );
  if (answer.ok) return answer;
  throw isOvertaken(answer)
    ? failure('sound_canvas_changing')
    : failure('sound_not_saved', { reason: failureOf(answer) });
}

/**
 * Cut to 32 hex digits, as long as a UUID without hyphens. The text of the provenance counts, so
 * the same entries in another order give another id.
 */
const versionId = ({ id, provenance }: AudioCandidate): string =>
  sha256Hex(id + JSON.stringify(provenance)).slice(0, 32);

/**
 * Looks at the candidate's own entries; more in the stored provenance does no harm, and an empty
 * one matches any node found by id.
 */
const isVersion = ({ data }: CanvasNode, { provenance }: AudioCandidate): boolean => {
  const stored = objectOf(data.provenance);
  return Object.entries(provenance).every(([name, value]) => equalJson(stored[name], value));
};

/**
 * A node at x 0 that is 350 wide gets its neighbour at x 430, on the same height.
 */
function importedSound(node: CanvasNode, candidate: AudioCandidate, id: string): ImportedFile {
  const { blob, label, duration, provenance, changedOnPhoneAt } = candidate;
  const title = textOf(node.data.title);
  const common: Omit<ImportedFile, 'nodeId'> = {
    file: new File([blob], `sound-${id}.wav`, { type: 'audio/wav' }),
    kind: 'audio',
    assetId: `asset:sound_${id}`,
    position: { x: node.position.x + node.size.width + GAP, y: node.position.y },
    metadata: { duration, provenance, ...(changedOnPhoneAt && { changedOnPhoneAt }) },
    sourceNodeId: node.id,
    forceCopy: true,
  };
  // A node that has a sound keeps it, and the new one gets its own node with both names in its
  // label. An empty node takes the sound in and keeps its title if it has one.
  return assetOf(node)
    ? { ...common, nodeId: `sound_${id}`, label: `${title || '音频'} · ${label}` }
    : { ...common, nodeId: node.id, replaceEmptyNode: true, label: title || label };
}

/**
 * Takes the form of an import's answer although nothing was written: no asset created, one reused,
 * at the revision just read.
 */
const alreadySaved = (node: CanvasNode, revision: number, { projectId }: { projectId: string }): Saved =>
  ({
    ok: true,
    projectId,
    revision,
    batch: true,
    count: 0,
    assetsCreated: 0,
    assetsReused: 1,
    placements: [{ assetId: assetOf(node), nodeId: node.id, reused: true }],
  }) as unknown as Saved;

/**
 * The remote action gets the sample and the edit unrendered. Otherwise the edit is rendered here
 * and saved as a candidate.
 */
export async function saveSoundEffectSample(
  context: CanvasScope & { projectId: string },
  node: CanvasNode,
  sample: SoundEffectSample,
  edit: SoundEffectEdit,
  changedOnPhoneAt?: number,
): Promise<Saved> {
  const backend = getLocalBackend(context);
  if (backend.offers('remoteDesktopNodeAction')) {
    const payload = { sample: encodeSoundEffectSample(sample), edit, basisAssetId: assetOf(node) || null };
    const action = { ...context, nodeId: node.id, action: 'sound-effect-save', payload };
    return (await backend.remoteDesktopNodeAction(action)) as Saved;
  }
  const { blob, seconds: duration } = renderSoundEffectEdit(sample, edit);
  // The edit is part of it, so another edit of the same sample, which keeps the sample's id, is
  // saved as another version.
  const provenance = { source: 'sound-effect', generation: sample.request, edit, ...makerOf(sample) };
  const sound = { id: sample.id, blob, label: '音效', duration, provenance };
  return saveAudioCandidate(context, node, { ...sound, ...(changedOnPhoneAt && { changedOnPhoneAt }) });
}

/**
 * A local sound names no maker; any mode besides local and cloud counts as ComfyUI.
 */
function makerOf({ request }: SoundEffectSample): Record<string, string> {
  if (request.mode === 'local') return {};
  return request.mode === 'cloud'
    ? { providerId: soundEffectProvider.id, modelId: soundEffectProvider.models[0]! }
    : { providerId: 'comfyui', modelId: SOUND_EFFECT_MODEL_WORKFLOW.workflowId };
}
