/*
 * What a generation was based on, and whether its late result still fits. People go on editing while a model works: a result
 * may land only where nothing changed that matters to it. The proof of a basis is a token that holds no data and counts by
 * its identity alone.
 */

import { audioGenerationRecipeMatches } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { isModelFileNode } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDigest, isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { readAssetRow } from '../assets/asset-rows.ts';
import { readSnapshot, requireSnapshot } from '../canvases/snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { readEpoch, sourceNodeProjection } from '../writes/generated-output-epochs.ts';
import { GENERATED_OUTPUT_RUN_GUARD } from '../writes/host-write-guards.ts';
import {
  assetHashOf,
  canvasIdOf,
  digestOf,
  edgesHashOf,
  geometryHashOf,
  nodeHashOf,
  type SourceOptions,
  type SourceState,
  settingsHashOf,
  sourceState,
  sourceStateValid,
} from './source-state.ts';
import {
  auditOnlySince,
  everyWriteSince,
  isElsewhere,
  isProgress,
  MAX_TICK_BYTES,
  MAX_WRITES,
  patchOf,
} from './writes-since.ts';

/**
 * The type has no members, so callers can only pass a basis on. Whatever it stands for has to be
 * looked up through basisRecord.
 */
export type GeneratedOutputBasis = Readonly<Record<never, never>>;

/**
 * The inherited options are used only when sourceScoped is set; otherwise the capture covers the
 * whole document and ignores them.
 */
export interface BasisOptions extends SourceOptions {
  /** Only the sources of the generation must stay as they are, not the whole canvas. */
  readonly sourceScoped?: boolean;
}

/** Which run a stored state belongs to. */
export interface RunIdentity {
  readonly runId: string;
  readonly operation: 'generate';
  readonly outputBinding: 'replace-source';
}

/** A basis that outlives the process, for runs that do. */
export interface GeneratedOutputState extends RunIdentity, SourceState {
  readonly schema: typeof STATE_SCHEMA;
}

/**
 * What a token stands for. If sourceState is there, basisHolds judges by it; if not, by
 * documentHash together with the ledger.
 */
export interface BasisRecord {
  readonly store: ProjectStore;
  readonly canvasId: string;
  /**
   * The revision that was current at capture, even if the caller asked for an older one; a
   * restored basis takes it from its stored state.
   */
  readonly revision: number;
  readonly sourceNodeId: string;
  /**
   * Missing in a restored basis, which is judged by its sourceState.
   */
  readonly documentHash?: string;
  /** Of a source that shows media: how far the work on it has come may be written there meanwhile. */
  readonly execution?: { readonly hash: string; readonly sourceIndex: number };
  readonly sourceState?: SourceState;
  /** Only while an import replaces the source node's sound. */
  replaced?: { readonly nodeId: string; readonly hash: string };
}

interface StateContext extends Partial<RunIdentity> {
  readonly sourceNodeId?: string;
}

export interface SettledContext extends StateContext {
  readonly sourceNodeIds?: readonly string[];
  readonly generationRecipe?: unknown;
  readonly promptId?: string;
  readonly workflowId?: string;
  readonly settledOutputs: readonly unknown[];
}

const STATE_SCHEMA = 'fabrio.generated-audio-basis.v1';
/**
 * One to 120 characters, so an empty id never passes.
 */
const RUN_ID = /^[a-zA-Z0-9_-]{1,120}$/;
const OUTPUT_EDGE = /^edge_comfy_[a-f0-9]{24}$/;
const MEDIA_TYPES = ['image', 'image_edit', 'video', 'audio', 'audio_edit', 'voice_change'];

/**
 * Keyed by the token object itself: an equal-looking copy finds nothing, and a record can be
 * collected once its token is no longer held.
 */
const records = new WeakMap<GeneratedOutputBasis, BasisRecord>();

export const basisRecord = (basis: unknown): BasisRecord | undefined =>
  isObject(basis) ? records.get(basis) : undefined;
/**
 * True only for the first call on a basis, since the record is gone afterwards. This is what
 * limits a basis to one use.
 */
export const spendBasis = (basis: GeneratedOutputBasis): boolean => records.delete(basis);
export const generatedOutputCanvasId = (basis: unknown): string | undefined => basisRecord(basis)?.canvasId;

function issue(record: BasisRecord): GeneratedOutputBasis {
  // A new object for each record, so two captures of the same canvas are still two separate
  // tokens. Freezing keeps anyone from hanging data on it.
  const basis = Object.freeze({});
  records.set(basis, record);
  return basis;
}

/**
 * Checks first that nothing relevant happened since the expected revision, then records the canvas
 * as it is now. Later checks therefore start from the current revision, not from the expected one.
 */
export function captureGeneratedOutputBasis(
  store: ProjectStore,
  expectedRevision?: unknown,
  sourceNodeId = '',
  options: BasisOptions = {},
): GeneratedOutputBasis {
  const snapshot = requireSnapshot(store);
  const { revision, stored } = snapshot;
  // Null or undefined means the current revision.
  const wanted = (expectedRevision ?? revision) as number;
  let state: SourceState | undefined;
  if (options.sourceScoped) {
    // The state is built from the present document but carries the wanted revision, so the
    // validity check has to account for the writes in between. The historical mark must be set
    // before that check, which receives it.
    state = sourceState(store, { ...snapshot, revision: wanted, stored }, sourceNodeId, options);
    if (wanted !== revision) state.historical = true;
    if (!sourceStateValid(store, snapshot, state)) throw new Error('revision_conflict');
  } else if (!auditOnlySince(store, wanted, revision)) throw new Error('revision_conflict');
  const { nodes } = stored.document;
  // An empty id means a generation without a source: the index is -1 and source stays undefined.
  // An id that is given but not found is an error instead.
  const sourceIndex = sourceNodeId === '' ? -1 : nodes.findIndex(({ id }) => id === sourceNodeId);
  const source = nodes[sourceIndex];
  if (sourceNodeId !== '' && !source) throw new Error('generated_output_source_node_missing');
  return issue({
    store,
    canvasId: canvasIdOf(store),
    revision,
    sourceNodeId,
    ...(state && { sourceState: state }),
    documentHash: digestOf(stored.document),
    ...(source &&
      showsMedia(source) && {
        execution: { hash: executionHash(snapshot, sourceNodeId), sourceIndex },
      }),
  });
}

/**
 * Only for such nodes does a capture keep an execution hash, so only they can have progress
 * written to them without losing the basis.
 */
const showsMedia = (node: CanvasNode) => MEDIA_TYPES.includes(node.type) || isModelFileNode(node);

/** Of the canvas without what a running generation writes to it. */
function executionHash({ stored: { document } }: StoredSnapshot, sourceNodeId: string): string {
  // Left out because it may differ between two canvases that are otherwise the same.
  const { lastModified: _, ...rest } = document;
  // Only the source is reduced to its projection. The other nodes are hashed whole, so moving one
  // of them changes the hash.
  const nodes = document.nodes.map((node) => (node.id === sourceNodeId ? sourceNodeProjection(node) : node));
  return digestOf({ ...rest, nodes });
}

/** Whether the result of a generation may still land. */
export function basisHolds(store: ProjectStore, record: BasisRecord, snapshot: StoredSnapshot): boolean {
  const { sourceState: state, documentHash } = record;
  // For a whole canvas both tests are needed: the hash shows that the contents are the same, the
  // ledger that nobody changed them and put them back.
  const isUntouched = state
    ? sourceStateValid(store, snapshot, state)
    : digestOf(snapshot.stored.document) === documentHash && onlyElsewhereSince(store, record, snapshot);
  return isUntouched || onlyProgressSince(store, record, snapshot);
}

function onlyElsewhereSince(store: ProjectStore, record: BasisRecord, { revision }: StoredSnapshot): boolean {
  // The limit on writes applies only to the second way, where they are looked at one by one.
  return (
    auditOnlySince(store, record.revision, revision) ||
    (revision - record.revision <= MAX_WRITES &&
      everyWriteSince(store, record.revision, revision, (write) => isElsewhere(write, record.canvasId)))
  );
}

/**
 * Goes from cheap to costly: the number of writes, then the hash of the present canvas, then each
 * write since the capture. The hash alone would accept an edit that was undone, and the ledger
 * shows that one.
 */
function onlyProgressSince(store: ProjectStore, record: BasisRecord, snapshot: StoredSnapshot): boolean {
  const { revision, canvasId, execution, sourceNodeId } = record;
  if (!execution || snapshot.revision - revision > MAX_WRITES) return false;
  if (executionHash(snapshot, sourceNodeId) !== execution.hash) return false;
  // Patches address nodes by position. The position from the capture stays right, because a write
  // that reorders nodes is not progress and ends the check with false.
  const source = `/nodes/${execution.sourceIndex}`;
  return everyWriteSince(store, revision, snapshot.revision, (write) => {
    if (isElsewhere(write, canvasId)) return true;
    // Tested before the patch is read, so a large write is refused without being loaded. Both the
    // column's own length and the size reported by the payload store must stay within the limit.
    const isSmall =
      write.column.length <= MAX_TICK_BYTES && store.payloadFiles.sizeOf(write.column) <= MAX_TICK_BYTES;
    const patch = write.action === 'canvas.node.update' && isSmall ? patchOf(store, write, 2) : undefined;
    // A write of another action or size has no patch here, and undefined equals no node id, so it
    // is refused. For a source at index 1, the path /nodes/1/data/progress reaches isProgress as
    // /data/progress. One step elsewhere in the patch refuses the whole write.
    return (
      patch?.payload.nodeId === sourceNodeId &&
      patch.steps.every(
        (step) => step.path.startsWith(source) && isProgress(step, step.path.slice(source.length)),
      )
    );
  });
}

/** Whether an import may write over this occupied node: only the guarded import makes it so, for one moment. */
export function isGeneratedAudioReplacement(
  store: ProjectStore,
  basis: unknown,
  target: CanvasNode,
): boolean {
  // The hash is compared with the node as it is at this moment, so permission given for one
  // content does not cover the node once it has changed.
  const record = basisRecord(basis);
  return (
    record?.store === store &&
    target.type === 'audio' &&
    target.id === record.sourceNodeId &&
    record.replaced?.nodeId === target.id &&
    record.replaced.hash === digestOf(target)
  );
}

export function captureGeneratedOutputState(
  store: ProjectStore,
  expectedRevision: unknown,
  sourceNodeId: string,
  { runId, operation, outputBinding, ...options }: SourceOptions & Partial<RunIdentity> = {},
): GeneratedOutputState {
  // Checked before the canvas is read. All three values go into the state, where isOfRun later
  // compares them with the run that wants it back.
  if (outputBinding !== 'replace-source' || operation !== 'generate' || !RUN_ID.test(textOf(runId))) {
    throw new Error('generated_output_run_identity_invalid');
  }
  const snapshot = readSnapshot(store);
  // Unlike a basis, a state is never captured for an older revision; a project without a snapshot
  // gets the same error.
  if (!snapshot || (expectedRevision ?? snapshot.revision) !== snapshot.revision) {
    throw new Error('revision_conflict');
  }
  const identity = { schema: STATE_SCHEMA, runId: runId!, operation, outputBinding } as const;
  return { ...identity, ...sourceState(store, snapshot, sourceNodeId, options) };
}

export function assertGeneratedOutputState(
  store: ProjectStore,
  state: GeneratedOutputState,
  context: StateContext,
  guard: unknown,
): void {
  // The order matters: the guard comes first, and the state must be an object before its members
  // are read. One error covers every failure, so callers cannot tell them apart.
  const isValid =
    guard === GENERATED_OUTPUT_RUN_GUARD &&
    isObject(state) &&
    isOfRun(state, context) &&
    state.operation === 'generate' &&
    state.outputBinding === 'replace-source' &&
    sourceStateValid(store, readSnapshot(store), state);
  if (!isValid) throw new Error('generated_output_basis_invalid');
}

/**
 * Compares the state with what the caller says about its run. That both name the supported
 * operation and binding is for the caller of this function to check.
 */
const isOfRun = (state: GeneratedOutputState, context: StateContext): boolean =>
  state.schema === STATE_SCHEMA &&
  isObject(context) &&
  context.runId === state.runId &&
  context.operation === state.operation &&
  context.outputBinding === state.outputBinding &&
  context.sourceNodeId === state.sourceNodeId;

export function restoreGeneratedOutputBasis(
  store: ProjectStore,
  state: GeneratedOutputState,
  context: StateContext,
  guard: unknown,
): GeneratedOutputBasis {
  assertGeneratedOutputState(store, state, context, guard);
  const { canvasId, revision, sourceNodeId } = state;
  // The record has no execution hash, so onlyProgressSince returns false for it and the stored
  // source state alone decides.
  return issue({ store, canvasId, revision, sourceNodeId, sourceState: state });
}

/** Whether the results that a run has brought in already are still what its source shows. */
export function settledGeneratedOutputCurrent(
  store: ProjectStore,
  state: GeneratedOutputState,
  context: SettledContext,
  guard: unknown,
): boolean {
  // A missing guard throws, while a state that does not fit merely gives false.
  if (guard !== GENERATED_OUTPUT_RUN_GUARD) throw new Error('generated_output_basis_invalid');
  const snapshot = readSnapshot(store);
  // Settles the shape first, since the code below maps and iterates over these lists.
  const isComparable =
    snapshot &&
    isObject(state) &&
    state.projectId === store.projectId &&
    state.canvasId === canvasIdOf(store) &&
    isOfRun(state, context) &&
    textOf(state.sourceGeometryHash) !== '' &&
    [state.edgeIds, state.nodes, state.assets].every(Array.isArray);
  if (!isComparable) return false;
  const { document } = snapshot.stored;
  const byId = new Map(document.nodes.map((node) => [node.id, node]));
  const source = byId.get(state.sourceNodeId);
  if (!source || !showsSettledSound(store, source, state, context)) return false;

  // The source node counts among the sources too, so an edge from it to a result can be one of the
  // run's own.
  const sources = new Set([state.sourceNodeId, ...(context.sourceNodeIds ?? [])]);
  const outputs = new Set(context.settledOutputs.map((output) => objectOf(output).nodeId));
  const before = new Set(state.edgeIds);
  /** Drawn by the run itself, from its sources to its results. */
  const ownEdges = document.edges.filter(
    (edge) =>
      !before.has(edge.id) &&
      OUTPUT_EDGE.test(edge.id) &&
      sources.has(edge.sourceNodeId) &&
      outputs.has(edge.targetNodeId) &&
      edge.sourcePortId === 'canvas-source' &&
      edge.targetPortId === 'canvas-target' &&
      edge.semanticType === 'derivation' &&
      edge.purpose === 'provenance',
  );
  // Edges that the run drew must not count as a change, so they are taken out before the rest is
  // compared with the stored hash.
  const others = document.edges.filter((edge) => !ownEdges.includes(edge));
  return (
    settingsHashOf(document) === state.settingsHash &&
    edgesHashOf(others, new Set(state.nodes.map(({ id }) => id))) === state.edgesHash &&
    listOf(state.memberships).every(
      (each) => readEpoch(store, { groupId: String(objectOf(each).id) }) === objectOf(each).epoch,
    ) &&
    state.nodes.every(({ id, hash, epoch }) => {
      const node = byId.get(id);
      const isSource = id === state.sourceNodeId;
      // An edge that both starts and ends at the node counts once.
      const own = ownEdges.filter((edge) => edge.sourceNodeId === id || edge.targetNodeId === id).length;
      // Each of the run's own edges accounts for one step of a node's epoch, and the replaced
      // sound for one more at the source. From a stored epoch of 4 with two own edges, another
      // node must now be at 6 and the source at 7; a higher number means a further write. The
      // source's hash is skipped because its content was meant to change, and showsSettledSound
      // has judged it already.
      return (
        node &&
        readEpoch(store, { nodeId: id }) === epoch + own + (isSource ? 1 : 0) &&
        (isSource || nodeHashOf(node) === hash)
      );
    }) &&
    state.assets.every(
      ({ id, hash, epoch }) => assetHashOf(store, id) === hash && readEpoch(store, { assetId: id }) === epoch,
    )
  );
}

/** The one sound among the results that replaced the source's. */
function showsSettledSound(
  store: ProjectStore,
  source: CanvasNode,
  state: GeneratedOutputState,
  { settledOutputs, generationRecipe, runId, promptId, workflowId }: SettledContext,
): boolean {
  const sounds = settledOutputs
    .map(objectOf)
    .filter(({ mediaType, nodeId }) => mediaType === 'audio' && nodeId === source.id);
  // Two sounds for the same node are as bad as none, since it would be unclear which one it should
  // show.
  const [output] = sounds;
  if (!output || sounds.length !== 1 || geometryHashOf(source) !== state.sourceGeometryHash) return false;
  const asset = readAssetRow(store.image.db, textOf(output.assetId));
  // A sound that the project has already keeps the asset of its first run.
  const isOfRun = [asset?.provenance, source.data.provenance]
    .map(objectOf)
    .some((from) => from.runId === runId && from.promptId === promptId && from.workflowId === workflowId);
  // The node names its asset in two places and both must agree with the output. The catalogue must
  // hold the same bytes by hash and size. An asset without an availability entry passes; only an
  // explicit false fails.
  return (
    asset?.kind === 'audio' &&
    isDigest(asset.sha256) &&
    asset.sha256 === output.sha256 &&
    asset.size === output.size &&
    asset.available !== false &&
    !asset.tombstoned &&
    source.type === 'audio' &&
    source.assetId === output.assetId &&
    source.data.assetId === output.assetId &&
    isOfRun &&
    audioGenerationRecipeMatches(generationRecipe, source)
  );
}
