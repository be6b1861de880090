// Copies nodes on their canvas, with the edges among them and what their plug-ins keep.
import { clonedData, clonedMeta } from '../../../config/canvas-model/edits/duplicate-nodes.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { COPY_GAP, LEAST_COPY_SHIFT } from '../../../config/canvas-model/geometry/node-placement.ts';
import { cloneProjectMediaAssetSourceId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasWriteAnswer } from '../../../config/contracts/asset-operations.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasMode,
  CanvasNode,
  Point,
} from '../../../config/contracts/canvas-document.ts';
import type { NodeClone } from '../../../config/contracts/canvas-requests.ts';
import { isNodeId } from '../../../config/contracts/identifiers.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { MAX_CLONES } from '../../../config/contracts/limits.ts';
import { nodeAssetId } from '../assets/asset-rows.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { revisionConflict } from '../writes/revisioned-write.ts';
import { transact } from '../writes/transact.ts';
import { requireSnapshot } from './snapshots.ts';

/**
 * Stands between the name of the first edge and the part that each cloning adds; `clonedEdges`
 * cuts an edge's name here before it builds the next one.
 */
const CLONE_MARK = '::clone:';

/**
 * A batch of one. It passes no shift, so the clone is placed by the default distance of
 * `clonedNode`.
 */
export function cloneCanvasNode(
  store: ProjectStore,
  { sourceNodeId, cloneNodeId, expectedRevision }: NodeClone & { expectedRevision: number },
): CanvasWriteAnswer {
  return cloneCanvasNodes(store, { clones: [{ sourceNodeId, cloneNodeId }], expectedRevision });
}

/**
 * Checks the whole batch and builds the new document in memory before the single write at the end,
 * so a refused clone leaves the canvas as it was. An outdated revision is returned as a conflict;
 * invalid clones throw.
 */
export function cloneCanvasNodes(
  store: ProjectStore,
  {
    clones,
    shift,
    expectedRevision,
  }: { clones: readonly NodeClone[]; shift?: Point; expectedRevision: number },
): CanvasWriteAnswer {
  const current = requireSnapshot(store);
  // Comes before the clones are checked: their sources may be missing just because the canvas has
  // changed since.
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const before = current.stored.document;
  const sources = new Map(before.nodes.map((node) => [node.id, node]));
  const requested = requireClones(clones, sources);
  // Leads from each source to its clone, for edges, parents and references in the data. If a
  // source is named twice, the later clone is the one found here.
  const cloneIds = new Map(requested.map(({ sourceNodeId, cloneNodeId }) => [sourceNodeId, cloneNodeId]));
  const mode = canvasModeOf(before);
  const nodes = requested.map(({ sourceNodeId, cloneNodeId }) =>
    clonedNode(sources.get(sourceNodeId)!, cloneNodeId, cloneIds, mode, shift),
  );
  // The old nodes and edges keep their objects and their order; the clones follow behind them.
  const document: CanvasDocument = {
    ...before,
    nodes: [...before.nodes, ...nodes],
    edges: [...before.edges, ...clonedEdges(before.edges, cloneIds)],
    lastModified: Date.now(),
  };
  return transact(store, {
    expectedRevision,
    document,
    action: 'canvas.clone.batch',
    summary: `批量克隆 ${requested.length} 个节点`,
    payload: { clones: requested },
    pluginStorageCopies: requested.flatMap((clone) => {
      const { type, data } = sources.get(clone.sourceNodeId)!;
      // Only file nodes that run a plug-in have storage to copy. For others the empty list makes
      // `flatMap` leave the clone out.
      const hasStorage = type === 'file' && data.model === 'plugin' && typeof data.pluginId === 'string';
      return hasStorage ? { ...clone, pluginId: data.pluginId as string } : [];
    }),
  });
}

function requireClones(clones: unknown, sources: ReadonlyMap<string, CanvasNode>): NodeClone[] {
  if (!Array.isArray(clones) || clones.length < 1 || clones.length > MAX_CLONES) {
    throw new Error('clone_batch_invalid');
  }
  // Starts with the nodes of the canvas and grows with each clone. For a to x and b to x, the
  // second is refused because x is taken by then.
  const taken = new Set<unknown>(sources.keys());
  return clones.map((item: unknown) => {
    const { sourceNodeId, cloneNodeId } = objectOf(item);
    if (
      !isNodeId(sourceNodeId) ||
      !isNodeId(cloneNodeId) ||
      sourceNodeId === cloneNodeId ||
      sources.has(cloneNodeId)
    ) {
      throw new Error('clone_identity_invalid');
    }
    // Asked only once both names are well formed, so that a bad name and an absent node give
    // different errors.
    if (!sources.has(sourceNodeId)) throw new Error('node_not_found');
    if (taken.has(cloneNodeId)) throw new Error('clone_identity_invalid');
    taken.add(cloneNodeId);
    return { sourceNodeId, cloneNodeId };
  });
}

/**
 * Without a given shift the clone lands to the right of its source by the width plus a gap, but at
 * least by `LEAST_COPY_SHIFT`. A source without a size counts as 0 wide.
 */
function clonedNode(
  source: CanvasNode,
  cloneNodeId: string,
  cloneIds: ReadonlyMap<string, string>,
  mode: CanvasMode,
  shift: Point = {
    x: Math.max(LEAST_COPY_SHIFT, (source.size?.width ?? 0) + COPY_GAP),
    y: COPY_GAP,
  },
): CanvasNode {
  // A deep copy: a later change to nested values of the clone must not reach the source.
  const node = { ...structuredClone(source), data: clonedData(source.data, cloneIds) };
  const moved = ({ x, y }: Point): Point => ({ x: x + shift.x, y: y + shift.y });
  // Both modes are moved, so the clone doesn't cover its source after a switch. A mode without a
  // place of its own starts from `position`: with (10, 20) and a shift of (100, 40), both become
  // (110, 60).
  const places = {
    ...node.positionsByMode,
    freeform: moved(node.positionsByMode?.freeform ?? node.position),
    workflow: moved(node.positionsByMode?.workflow ?? node.position),
  };
  const assetId = nodeAssetId(source);
  const assetSourceId = cloneProjectMediaAssetSourceId(source, assetId);
  // A parent cloned in the same batch is replaced by its clone. Otherwise the clone stays under
  // the parent of its source.
  const parentId = source.parentId && (cloneIds.get(source.parentId) ?? source.parentId);
  // Later fields win, so the name, places and `cloneOf` replace what was copied. `cloneOf` names
  // the direct source, even if that is a clone itself.
  return {
    ...node,
    id: cloneNodeId,
    ...(assetId !== null && { assetId }),
    ...(parentId && { parentId }),
    position: places[mode],
    positionsByMode: places,
    data: { ...node.data, ...(assetSourceId !== undefined && { assetSourceId }) },
    meta: { ...clonedMeta(node.meta), cloneOf: source.id },
  };
}

/** Those with both ends among the clones. The name of a clone's clone doesn't grow with each generation. */
function clonedEdges(edges: readonly CanvasEdge[], cloneIds: ReadonlyMap<string, string>): CanvasEdge[] {
  // Holds the names of existing edges and of the copies made so far, as a copy may clash with
  // either.
  const taken = new Set(edges.map(({ id }) => id));
  const copies: CanvasEdge[] = [];
  for (const edge of edges) {
    const sourceNodeId = cloneIds.get(edge.sourceNodeId);
    const targetNodeId = cloneIds.get(edge.targetNodeId);
    if (sourceNodeId === undefined || targetNodeId === undefined) continue;
    // `e1` between clones a2 and b2 becomes `e1::clone:a2:b2:0`. Cloned again to a3 and b3, that
    // is cut back to `e1` and becomes `e1::clone:a3:b3:0`. The last number tells apart copies of
    // parallel edges, which share both ends.
    const stem = edge.id.split(CLONE_MARK, 1)[0];
    const id = `${stem}${CLONE_MARK}${sourceNodeId}:${targetNodeId}:${copies.length}`;
    if (taken.has(id)) throw new Error('clone_edge_identity_conflict');
    taken.add(id);
    // The older end names come last, or the spread edge would still lead to the sources under
    // them.
    copies.push({ ...edge, id, sourceNodeId, targetNodeId, ...otherNames(edge, cloneIds) });
  }
  return copies;
}

/** Earlier versions named the ends `source` and `target`. */
function otherNames(edge: CanvasEdge, cloneIds: ReadonlyMap<string, string>): object {
  const named = edge as CanvasEdge & { source?: string; target?: string };
  // Adds only the names that the edge already has. An end that isn't among the clones keeps its
  // value.
  return {
    ...(named.source !== undefined && { source: cloneIds.get(named.source) ?? named.source }),
    ...(named.target !== undefined && { target: cloneIds.get(named.target) ?? named.target }),
  };
}
