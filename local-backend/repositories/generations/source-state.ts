// What a generation was made from, as digests and counters: the source node, the nodes and groups that feed it, their
// connections and files. Edits elsewhere on the canvas don't count, and a change that was taken back still does.
import { hash } from 'node:crypto';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { readAssetRow } from '../assets/asset-rows.ts';
import { currentCanvasId } from '../canvases/canvas-snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  LAYOUT_FIELDS,
  readEpoch,
  registerEpochs,
  sourceNodeProjection,
} from '../writes/generated-output-epochs.ts';
import {
  everyWriteSince,
  isElsewhere,
  isProgress,
  type LedgerWrite,
  MAX_TICK_BYTES,
  MAX_WRITES,
  type PatchStep,
  patchOf,
} from './writes-since.ts';

/**
 * Choices of the caller that decide what sourceState notes besides the source node.
 */
export interface SourceOptions {
  /** The other nodes whose content goes into the generation. */
  readonly sourceNodeIds?: readonly string[];
  /**
   * These join the assets that the nodes name themselves. Duplicates and empty ids drop out.
   */
  readonly sourceAssetIds?: readonly string[];
  readonly membershipGroupIds?: readonly string[];
  /** Nodes may be moved meanwhile. */
  readonly allowLayoutChanges?: boolean;
  /** The texts connected to the source node count as well. */
  readonly includeContextTextSources?: boolean;
}

/**
 * For nodes and assets the hash tells whether the content is equal now, and the epoch tells
 * whether it changed in between. An edit that was undone leaves the hash equal, so without the
 * epoch it would go unnoticed.
 */
export interface SourceState {
  sourceGeometryHash: string;
  edgeIds: string[];
  contextResolutionVersion: 0 | 1;
  revision: number;
  projectId: string;
  canvasId: string;
  sourceNodeId: string;
  allowLayoutChanges?: true;
  /** The source node first. */
  nodes: { id: string; hash: string; epoch: number }[];
  /**
   * All nodes of the document in their order, not just the sources: patches name a node by its
   * index, and sparesSources looks that index up here.
   */
  nodeIds: string[];
  memberships: { id: string; epoch: number }[];
  settingsHash: string;
  edgesHash: string;
  assets: { id: string; hash: string; epoch: number }[];
  /** It stands for an older revision than the one at which it was taken. */
  historical?: true;
}

/**
 * The first limit holds for a single write, the second for all writes read in one check, the third
 * for the steps of one patch. Going over any of them makes the state invalid.
 */
const MAX_WRITE_BYTES = 4 * 1024 ** 2;
const MAX_BYTES_READ = 32 * 1024 ** 2;
const MAX_STEPS = 10_000;
/**
 * The fixed order of names makes the digest independent of the order of the node's own fields.
 * Fields that are missing drop out of the JSON.
 */
const GEOMETRY = [
  'id',
  'type',
  'position',
  'size',
  'positionsByMode',
  'sizesByMode',
  'parentId',
  'zIndex',
  'rotation',
];
const PRESENTATION = /^\/(lastModified|title|viewport(\/.*)?)$/s;
/**
 * Asks for a path within a node: "/nodes/4/data/status" matches, "/nodes/4" doesn't.
 */
const NODE_STEP = /^\/nodes\/(\d+|-)(\/.+)$/s;

/**
 * JSON keeps the order of keys and lists, so equal objects with their keys in another order get
 * different digests. A value without JSON, such as undefined, counts as empty text.
 */
export const digestOf = (value: unknown): string => hash('sha256', JSON.stringify(value) ?? '');
export const canvasIdOf = (store: ProjectStore): string => store.canvasScopeId ?? currentCanvasId(store);

export const nodeHashOf = (node: CanvasNode, ignoreLayout?: boolean): string =>
  digestOf(sourceNodeProjection(node, ignoreLayout));

export const geometryHashOf = (node: CanvasNode): string =>
  digestOf(Object.fromEntries(GEOMETRY.map((name) => [name, (node as unknown as never)[name]])));

export const settingsHashOf = ({ settings, mediaRoutes }: CanvasDocument): string =>
  digestOf({ settings, mediaRoutes });

/**
 * An edge counts when at least one of its ends is among the nodes. The order of the edges counts
 * too.
 */
export const edgesHashOf = (edges: CanvasDocument['edges'], nodeIds: ReadonlySet<string>): string =>
  digestOf(
    edges.filter(({ sourceNodeId, targetNodeId }) => nodeIds.has(sourceNodeId) || nodeIds.has(targetNodeId)),
  );

/**
 * Undefined when the asset has no row, so a deleted asset equals no noted hash.
 */
export function assetHashOf(store: ProjectStore, assetId: string): string | undefined {
  const asset = readAssetRow(store.image.db, assetId);
  return asset && digestOf(asset);
}

/** Starts to count the changes of everything that it names. */
export function sourceState(
  store: ProjectStore,
  { revision, stored: { document } }: StoredSnapshot,
  sourceNodeId: string,
  options: SourceOptions = {},
): SourceState {
  const { allowLayoutChanges = false, includeContextTextSources } = options;
  const groupIds = [...new Set(options.membershipGroupIds)];
  const byId = new Map(document.nodes.map((node) => [node.id, node]));
  // A set keeps the first place of a repeated id, so the source node stays first even when the
  // options name it again: source "a" with ["b", "a"] gives ["a", "b"].
  const nodes = [...new Set([sourceNodeId, ...(options.sourceNodeIds ?? [])])].map((id) => {
    const node = byId.get(id);
    // Every node must exist, and the source node must be of type audio. This throws before a
    // counter is registered.
    if (!node || (id === sourceNodeId && node.type !== 'audio')) {
      throw new Error('generated_output_audio_source_invalid');
    }
    return node;
  });
  const assetIds = [...new Set([...nodes.flatMap(assetsOf), ...(options.sourceAssetIds ?? [])])].filter(
    Boolean,
  );
  // Has to come before the epochs are read below, so that each number noted belongs to a counter
  // that is already registered. The layout flag must be the same here, in the reads below and in
  // sourceStateValid.
  registerEpochs(store, {
    nodes: nodes.map(({ id }) => ({ nodeId: id, ignoreLayout: allowLayoutChanges })),
    assetIds,
    groupIds,
  });
  const nodeIds = new Set(nodes.map(({ id }) => id));
  return {
    sourceGeometryHash: geometryHashOf(nodes[0]!),
    edgeIds: document.edges.map(({ id }) => id),
    contextResolutionVersion: includeContextTextSources ? 1 : 0,
    revision,
    projectId: store.projectId,
    canvasId: canvasIdOf(store),
    sourceNodeId,
    ...(allowLayoutChanges && { allowLayoutChanges }),
    nodes: nodes.map((node) => ({
      id: node.id,
      hash: nodeHashOf(node, allowLayoutChanges),
      epoch: readEpoch(store, { nodeId: node.id, ignoreLayout: allowLayoutChanges }),
    })),
    nodeIds: document.nodes.map(({ id }) => id),
    memberships: groupIds.map((id) => ({ id, epoch: readEpoch(store, { groupId: id }) })),
    settingsHash: settingsHashOf(document),
    edgesHash: edgesHashOf(document.edges, nodeIds),
    assets: assetIds.map((id) => {
      const found = assetHashOf(store, id);
      // An asset that is named but has no row can't be noted, so no state comes about.
      if (found === undefined) throw new Error('generated_output_source_asset_missing');
      return { id, hash: found, epoch: readEpoch(store, { assetId: id }) };
    }),
  };
}

/** An empty node names itself where its asset would be. */
function assetsOf({ id, assetId, isEmpty, data }: CanvasNode): string[] {
  const { assetId: shown, assetSourceId } = objectOf(data);
  // For an empty node "n1" whose assetId is "n1" the list has no such entry. Otherwise sourceState
  // would look for an asset of that id and throw if there is none.
  return [assetId, shown, assetSourceId].filter(
    (each): each is string => typeof each === 'string' && !(isEmpty === true && each === id),
  );
}

/**
 * Everything noted must still hold; a snapshot or state that is absent counts as invalid. The
 * ledger comes last because it may mean reading many payloads, and is consulted just for
 * historical states.
 */
export function sourceStateValid(
  store: ProjectStore,
  snapshot: StoredSnapshot | undefined,
  state: SourceState | undefined,
): boolean {
  if (!snapshot || !state || !isOfCanvas(store, snapshot, state)) return false;
  const { document } = snapshot.stored;
  const byId = new Map(document.nodes.map((node) => [node.id, node]));
  const ignoreLayout = state.allowLayoutChanges === true;
  return (
    listOf(state.memberships).every(
      (each) => readEpoch(store, { groupId: String(objectOf(each).id) }) === objectOf(each).epoch,
    ) &&
    settingsHashOf(document) === state.settingsHash &&
    edgesHashOf(document.edges, new Set(state.nodes.map(({ id }) => id))) === state.edgesHash &&
    state.nodes.every(({ id, hash: known, epoch }) => {
      // A source node that was deleted is undefined here, which ends the check with false.
      const node = byId.get(id);
      return (
        node &&
        nodeHashOf(node, ignoreLayout) === known &&
        readEpoch(store, { nodeId: id, ignoreLayout }) === epoch
      );
    }) &&
    state.assets.every(
      ({ id, hash: known, epoch }) =>
        assetHashOf(store, id) === known && readEpoch(store, { assetId: id }) === epoch,
    ) &&
    (!state.historical || leftSourcesAlone(store, state, snapshot.revision))
  );
}

/**
 * Checks the shape as well as the ids, since the code after it goes through these lists unguarded.
 * No nodes at all is refused, because every() would hold for an empty list. A historical state may
 * lie at most MAX_WRITES revisions back.
 */
function isOfCanvas(store: ProjectStore, { revision }: StoredSnapshot, state: SourceState): boolean {
  return (
    state.projectId === store.projectId &&
    state.canvasId === canvasIdOf(store) &&
    Array.isArray(state.nodes) &&
    state.nodes.length > 0 &&
    Array.isArray(state.nodeIds) &&
    Array.isArray(state.assets) &&
    Number.isSafeInteger(state.revision) &&
    state.revision >= 1 &&
    state.revision <= revision &&
    !(state.historical && revision - state.revision > MAX_WRITES)
  );
}

/** The counters began only when the state was taken: what was written before that is read in the ledger. */
function leftSourcesAlone(store: ProjectStore, state: SourceState, revision: number): boolean {
  // Shared by all calls of isHarmless below, so that it adds up over the whole walk through the
  // ledger.
  let bytesRead = 0;
  const isHarmless = (write: LedgerWrite): boolean => {
    // Such writes are passed before their size is added, so they use up nothing of the limit.
    if (isElsewhere(write, state.canvasId)) return true;
    const size = store.payloadFiles.sizeOf(write.column);
    bytesRead += size;
    // The sizes are looked at before patchOf reads the payload, so a write that is too large is
    // refused unread.
    if (write.column.length > MAX_TICK_BYTES || size > MAX_WRITE_BYTES || bytesRead > MAX_BYTES_READ)
      return false;
    const patch = write.action.startsWith('canvas.') ? patchOf(store, write, MAX_STEPS) : undefined;
    // A write that isn't a canvas patch, or has too many steps, yields no patch and counts as
    // harmful: what can't be judged may have touched a source.
    return patch?.steps.every((step) => sparesSources(step, state)) ?? false;
  };
  return everyWriteSince(store, state.revision, revision, isHarmless);
}

/**
 * Steps that add, remove or replace whole nodes don't match NODE_STEP and are refused. That also
 * keeps the indexes in state.nodeIds true from one write to the next.
 */
function sparesSources(step: PatchStep, state: SourceState): boolean {
  if (PRESENTATION.test(step.path)) return true;
  // "/nodes/4/position/x" gives index "4" and rest "/position/x", whose first name, "position", is
  // compared with the layout fields below.
  const [, index, rest = ''] = NODE_STEP.exec(step.path) ?? [];
  const nodeId = index === undefined || index === '-' ? undefined : state.nodeIds[Number(index)];
  if (nodeId === undefined) return false;
  // Steps on other nodes pass. On a source, layout passes if the state allows it, and progress
  // passes on the source node itself but not on the other sources.
  return (
    !state.nodes.some(({ id }) => id === nodeId) ||
    (state.allowLayoutChanges === true && LAYOUT_FIELDS.includes(rest.split('/')[1]!)) ||
    (nodeId === state.sourceNodeId && isProgress(step, rest))
  );
}
