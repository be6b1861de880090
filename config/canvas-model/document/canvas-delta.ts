// Judges a canvas write by the document before it and the document after it: what changed, whether only a tool
// panel was switched, and whether it would wipe out most of the canvas.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { clone, equalJson, isObject, isSameText, type JsonObject } from '../../contracts/json-values.ts';
import { sameCanvasDocument, sameCanvasValue } from './canvas-values.ts';

export interface CanvasDelta {
  readonly addedNodes: CanvasNode[];
  readonly updatedNodes: CanvasNode[];
  readonly removedNodeIds: string[];
  readonly addedEdges: CanvasEdge[];
  readonly removedEdgeIds: string[];
}

export interface DestructiveSaveEvidence {
  previousNodeCount: number;
  nextNodeCount: number;
  removedNodeCount: number;
  removedRatio: number;
  dangerous: boolean;
  authorized?: true;
}

/** Given by a writer that means to remove most nodes; it must name exactly the ones that vanish. */
export interface DestructiveSaveAuthorization {
  confirmDestructiveSave?: unknown;
  removedNodeIds?: unknown;
}

export class CanvasDestructiveSaveRejectedError extends Error {
  override readonly name = 'CanvasDestructiveSaveRejectedError';
  readonly code = 'canvas_destructive_save_rejected';
  readonly evidence: DestructiveSaveEvidence;

  constructor(evidence: DestructiveSaveEvidence) {
    super('canvas_destructive_save_rejected');
    this.evidence = evidence;
  }
}

type Graph = Partial<Pick<CanvasDocument, 'nodes' | 'edges'>>;

/** The members of a node's data that only say which tool panel is open. */
export const EDITOR_PRESENTATION_FIELDS = ['editorTool', 'editorRecipeActionId'] as const;

/** A copy of its own, for who hands it on. */
export const buildCanvasDelta = (before: Graph, after: Graph): CanvasDelta =>
  Object.freeze(clone(canvasChanges(before, after)));

/** With the cards and edges of the documents themselves. Edges are matched by id alone: one that keeps its id is none of the changes. */
export function canvasChanges(before: Graph, after: Graph): CanvasDelta {
  const [oldNodes, newNodes] = withoutSharedEnds(before.nodes ?? [], after.nodes ?? []);
  const [nodesBefore, nodesAfter] = [byId(oldNodes), byId(newNodes)];
  const isSameGraph = before.edges === after.edges;
  const [edgesBefore, edgesAfter] = isSameGraph ? [NONE, NONE] : [byId(before.edges), byId(after.edges)];
  const updated = [...nodesAfter.values()].filter((node) => {
    const old = nodesBefore.get(node.id);
    return old !== undefined && !isSameText(old, node);
  });
  return {
    addedNodes: missingIn(nodesBefore, nodesAfter),
    updatedNodes: updated,
    removedNodeIds: missingIn(nodesAfter, nodesBefore).map(({ id }) => id),
    addedEdges: missingIn(edgesBefore, edgesAfter),
    removedEdgeIds: missingIn(edgesAfter, edgesBefore).map(({ id }) => id),
  };
}

function hasPresentationFieldChange(
  beforeNode: CanvasNode | undefined,
  afterNode: CanvasNode | undefined,
): boolean {
  if (!beforeNode || !afterNode) return false;
  const before: JsonObject = beforeNode.data ?? {};
  const after: JsonObject = afterNode.data ?? {};
  return EDITOR_PRESENTATION_FIELDS.some((field) => !isSameText(before[field] ?? null, after[field] ?? null));
}

export function isPresentationOnlyNodeUpdate(
  delta: Partial<CanvasDelta> | undefined,
  beforeNode: CanvasNode | undefined,
  afterNode: CanvasNode | undefined,
): boolean {
  const updated = delta?.updatedNodes;
  if (!Array.isArray(updated) || updated.length !== 1) return false;
  const others = [delta?.addedNodes, delta?.removedNodeIds, delta?.addedEdges, delta?.removedEdgeIds];
  if (others.some((list) => list && list.length > 0)) return false;
  if (!beforeNode || !afterNode || beforeNode.id !== afterNode.id || afterNode.id !== updated[0]?.id) {
    return false;
  }
  return (
    isSameText({ ...beforeNode, data: undefined }, { ...afterNode, data: undefined }) &&
    hasPresentationFieldChange(beforeNode, afterNode) &&
    isSameText(withoutPresentation(beforeNode.data), withoutPresentation(afterNode.data))
  );
}

/** Whether people see the same canvas: what a closed tool keeps shows nowhere. */
export function looksTheSame(one: CanvasDocument, other: CanvasDocument): boolean {
  const isSeenAlike = (node: CanvasNode, index: number) =>
    node === other.nodes[index] || sameCanvasValue(asSeen(node), asSeen(other.nodes[index]!));
  return (
    one.nodes.length === other.nodes.length &&
    one.nodes.every(isSeenAlike) &&
    sameCanvasDocument({ ...one, nodes: [] }, { ...other, nodes: [] })
  );
}

/** A card that edits by itself shows its settings always. */
function asSeen(node: CanvasNode): CanvasNode {
  const { editorSettings, ...data } = node.data;
  if (data.editorTool || data.mediaActionId || !(editorSettings || data.editorRecipeActionId)) return node;
  return { ...node, data: withoutPresentation(data) as JsonObject };
}

/** Compares in place: documents may be large, and this runs for many writes. */
export function sameDocumentOutsideNodes(before: unknown, after: unknown): boolean {
  if (!isObject(before) || !isObject(after)) return equalJson(before, after);
  return equalJson(withoutNodes(before), withoutNodes(after));
}

export function destructiveSaveEvidence(before: Graph, after: Graph): DestructiveSaveEvidence {
  const previousNodeCount = before.nodes?.length ?? 0;
  const nextNodeCount = after.nodes?.length ?? 0;
  const removedNodeCount = Math.max(0, previousNodeCount - nextNodeCount);
  return {
    previousNodeCount,
    nextNodeCount,
    removedNodeCount,
    removedRatio: previousNodeCount === 0 ? 0 : removedNodeCount / previousNodeCount,
    dangerous:
      previousNodeCount >= 4 &&
      removedNodeCount >= 3 &&
      (nextNodeCount === 0 || removedNodeCount * 5 >= previousNodeCount * 3),
  };
}

export function assertNonDestructiveSave(
  before: Graph,
  after: Graph,
  authorization: DestructiveSaveAuthorization = {},
): DestructiveSaveEvidence {
  const evidence = destructiveSaveEvidence(before, after);
  if (!evidence.dangerous) return evidence;
  const removed = new Set(missingIn(byId(after.nodes), byId(before.nodes)).map(({ id }) => id));
  const declared = Array.isArray(authorization?.removedNodeIds) ? authorization.removedNodeIds : [];
  const isAuthorized =
    authorization?.confirmDestructiveSave === true &&
    declared.length === removed.size &&
    new Set(declared).size === removed.size &&
    declared.every((id) => removed.has(id));
  if (!isAuthorized) throw new CanvasDestructiveSaveRejectedError(evidence);
  return { ...evidence, authorized: true };
}

const NONE: Map<string, CanvasEdge> = new Map();

/** Two lists without the same objects at the front and the back of both. Most edits leave thousands of nodes there. */
export function withoutSharedEnds<Entry>(
  before: readonly Entry[],
  after: readonly Entry[],
): [Entry[], Entry[]] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return [before.slice(start, before.length - end), after.slice(start, after.length - end)];
}

function byId<T extends { id: string }>(list: T[] | undefined): Map<string, T> {
  return new Map(Array.isArray(list) ? list.map((entry) => [entry.id, entry]) : []);
}

function missingIn<T extends { id: string }>(there: Map<string, unknown>, here: Map<string, T>): T[] {
  return [...here.values()].filter(({ id }) => !there.has(id));
}

function withoutPresentation(data: unknown): unknown {
  if (!isObject(data)) return data;
  const { editorTool: _tool, editorRecipeActionId: _recipe, ...rest } = data;
  return rest;
}

function withoutNodes(document: JsonObject): JsonObject {
  const { nodes: _nodes, lastModified: _time, ...rest } = document;
  return rest;
}
