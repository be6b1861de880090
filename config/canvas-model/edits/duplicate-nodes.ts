// Copies of nodes.
import type { CanvasDocument, CanvasMode, CanvasNode } from '../../contracts/canvas-document.ts';
import { isObject, type JsonObject, objectOf } from '../../contracts/json-values.ts';
import { randomUUID } from '../../contracts/values/random-uuid.ts';
import { movedInAllModes } from '../geometry/node-place.ts';
import { cloneProjectMediaAssetSourceId } from '../kinds/media-references.ts';
import { withoutParent } from './loose-ends.ts';

/** What a clip says of the run that it waits for. */
const OF_RUN = ['generationStatus', 'generationFailure', 'errorMessage', 'errorReason'];

export function duplicateCanvasNode(node: CanvasNode, mode: CanvasMode, newId: string): CanvasNode {
  const data = clonedData(node.data);
  const declared = (node.data.assetSourceId || node.data.assetId || node.assetId) as string | undefined;
  const assetSourceId = cloneProjectMediaAssetSourceId(node, declared);
  return {
    ...movedInAllModes(node, 40, mode),
    id: newId,
    meta: { ...clonedMeta(node.meta), cloneOf: node.id },
    data: assetSourceId ? { ...data, assetSourceId } : data,
    zIndex: (node.zIndex ?? 10) + 1,
  };
}

/** Copies the nodes with the edges among them, a little below and to the right. */
export function duplicateCanvasSubgraph(
  { nodes, edges }: Pick<CanvasDocument, 'nodes' | 'edges'>,
  mode: CanvasMode,
): Pick<CanvasDocument, 'nodes' | 'edges'> {
  const ids = new Map(nodes.map(({ id }) => [id, randomUUID()]));
  return {
    nodes: nodes.map((node) => {
      const parentId = ids.get(node.parentId ?? '');
      return {
        ...movedInAllModes(withoutParent(node), 60, mode),
        id: ids.get(node.id)!,
        ...(node.meta && { meta: clonedMeta(node.meta) }),
        ...(parentId && { parentId }),
        data: clonedData(node.data, ids),
        zIndex: (node.zIndex ?? 10) + 2,
      };
    }),
    edges: edges.flatMap((edge) => {
      const source = ids.get(edge.sourceNodeId);
      const target = ids.get(edge.targetNodeId);
      return source && target
        ? [{ ...edge, id: `edge_${randomUUID()}`, sourceNodeId: source, targetNodeId: target }]
        : [];
    }),
  };
}

/**
 * A copy starts a text document of its own, and runs nothing that its original runs. What it says of nodes that were copied
 * with it is said of their copies.
 */
export function clonedData(
  data: Record<string, unknown>,
  copies: ReadonlyMap<unknown, string> = new Map(),
): Record<string, unknown> {
  const { backingDocumentId: _, runId: __, pendingClipRun, ...copy } = structuredClone(data);
  if (Array.isArray(objectOf(copy.mediaProductSelection).inputs)) {
    copy.mediaProductSelection = withCopiedInputs(objectOf(copy.mediaProductSelection), copies);
  }
  if (!pendingClipRun) return copy;
  for (const key of OF_RUN) delete copy[key];
  return { ...copy, status: copy.assetId ? 'completed' : 'idle' };
}

/** A copied shot is one of its own: its original stays the one that the story and the clip editor know. */
export function clonedMeta(meta: CanvasNode['meta']): CanvasNode['meta'] {
  const { storyShotId: _, timelineClipId: __, ...copy } = meta ?? {};
  return copy;
}

function withCopiedInputs(selection: JsonObject, copies: ReadonlyMap<unknown, string>): JsonObject {
  const inputs = (selection.inputs as unknown[]).map((input) => {
    const sourceNodeId = isObject(input) && copies.get(input.sourceNodeId);
    return sourceNodeId ? { ...objectOf(input), sourceNodeId } : input;
  });
  return { ...selection, inputs };
}
