// A node notes how far its generation has come, and what went wrong, and the agent learns beside the work. Nobody did that by
// hand: it is no step to take back, and no step back makes a finished generation run again or something learned forgotten.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson, type JsonObject, objectOf } from '../../contracts/json-values.ts';
import { dataOf, type NodeData } from '../../contracts/node-data/node-data.ts';
import { nodeKind } from '../kinds/kinds.ts';
import { restingStatus } from '../kinds/resting-status.ts';
import { type CanvasDelta, sameDocumentOutsideNodes } from './canvas-delta.ts';
import { sameOrder } from './canvas-values.ts';
import { nodesById } from './document-index.ts';
import { isMeasurement } from './measured-cards.ts';

const NOTES = [
  ...(['status', 'generationStatus', 'progress', 'errorMessage', 'errorReason'] as const),
  ...(['generationFailure', 'pendingClipRun'] as const),
] satisfies (keyof NodeData)[];
const UNDER_WAY: readonly unknown[] = ['queued', 'pending', 'generating', 'rendering', 'running', 'loading'];

/**
 * Whether cards did no more since `before` than note the state of their work or from what it was made, or take the size of their
 * content.
 */
export function onlyNotesWork(before: CanvasDocument, after: CanvasDocument, delta: CanvasDelta): boolean {
  const { updatedNodes, addedEdges, removedEdgeIds } = delta;
  const isLinked = removedEdgeIds.length > 0 || addedEdges.some(({ purpose }) => purpose !== 'provenance');
  if (isLinked || !sameOrder(before.nodes, after.nodes)) return false;
  // Groups alone are moved by hand.
  if (updatedNodes.length > 0 && updatedNodes.every(({ type }) => type === 'group')) return false;
  const earlier = nodesById(before);
  const isNoted = (node: CanvasNode) => {
    const [old, now] = [withoutNotes(earlier.get(node.id)!), withoutNotes(node)];
    return equalJson(old, now) || isMeasurement(old, now);
  };
  if (!updatedNodes.every(isNoted)) return false;
  const added = new Set(addedEdges.map(({ id }) => id));
  const edges = added.size > 0 ? after.edges.filter(({ id }) => !added.has(id)) : after.edges;
  return sameDocumentOutsideNodes(withoutMemory(before), withoutMemory({ ...after, edges }));
}

const withoutMemory = (document: CanvasDocument) => {
  const { memoryEntries: _, ...settings } = objectOf(document.settings);
  return { ...document, settings };
};

/** What was learned by now. */
function withMemoryAsShown(document: CanvasDocument, shown: CanvasDocument): CanvasDocument {
  const { memoryEntries, ...settings } = objectOf(document.settings);
  const { memoryEntries: known } = objectOf(shown.settings);
  if (equalJson(memoryEntries, known)) return document;
  return { ...document, settings: { ...settings, ...(known !== undefined && { memoryEntries: known }) } };
}

/**
 * An earlier or later document as the next one after `shown`. A node with another medium than now rests; what is under way for
 * it, and what is left of the last attempt, stays.
 */
export function withWorkAsShown(document: CanvasDocument, shown: CanvasDocument): CanvasDocument {
  const nodes = document.nodes.map((node, index) => {
    const there = shown.nodes[index];
    const current = there?.id === node.id ? there : nodesById(shown).get(node.id);
    if (current === node) return node;
    const notes = current ? notesBeside(node, current) : isUnderWay(node) && canRest(node) && atRest(node);
    if (!notes || equalJson(notes, notesOf(node))) return node;
    return { ...node, data: { ...withoutNotes(node).data, ...notes } };
  });
  const isSame = nodes.every((node, index) => node === document.nodes[index]);
  return withMemoryAsShown(isSame ? document : { ...document, nodes }, shown);
}

function notesBeside(node: CanvasNode, current: CanvasNode): JsonObject | undefined {
  if (![node, current].some((each) => isUnderWay(each) || hasFailed(each))) return undefined;
  if (isUnderWay(current) || mediumOf(node) === mediumOf(current)) return notesOf(current);
  return canRest(node) ? { status: restingStatus(node) } : undefined;
}

/** The run of a node that was deleted meanwhile may still end well. */
function atRest(node: CanvasNode): JsonObject {
  const { generationStatus: _, progress: __, ...notes } = notesOf(node);
  return { ...notes, status: restingStatus(node) };
}

/** A place that an agent keeps for something to come is nothing without it. */
const canRest = ({ type }: CanvasNode): boolean => nodeKind(type)?.media !== undefined;

export const mediumOf = (node: CanvasNode): unknown => node.assetId ?? dataOf(node).assetId;

function isUnderWay(node: CanvasNode): boolean {
  const { status, generationStatus, pendingClipRun } = dataOf(node);
  return (
    [status, generationStatus].some((each) => UNDER_WAY.includes(each)) || Boolean(pendingClipRun?.runId)
  );
}

function hasFailed(node: CanvasNode): boolean {
  const { errorMessage, generationFailure } = dataOf(node);
  return Boolean(errorMessage || generationFailure);
}

const isNote = (name: string): boolean => (NOTES as readonly string[]).includes(name);

const notesOf = ({ data }: CanvasNode): JsonObject =>
  Object.fromEntries(Object.entries(objectOf(data)).filter(([name]) => isNote(name)));

export const withoutNotes = (node: CanvasNode): CanvasNode => ({
  ...node,
  data: Object.fromEntries(Object.entries(objectOf(node.data)).filter(([name]) => !isNote(name))),
});
