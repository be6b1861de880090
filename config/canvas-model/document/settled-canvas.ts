// The last touch that every canvas gets before it is stored: what its writer left open is filled in, so that any
// window can show and edit it.
import type { CanvasDocument, CanvasMode, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { isObject } from '../../contracts/json-values.ts';
import { canvasModeOf } from '../geometry/node-geometry.ts';
import { withPlaceInStep } from '../geometry/node-place.ts';
import { besideAllNodes, isPoint } from '../geometry/node-placement.ts';
import { defaultNodeSize } from '../kinds/kinds.ts';
import { withGenericPorts } from '../links/node-ports.ts';
import { nodesById } from './document-index.ts';

/**
 * The very document when there is nothing to do. `before` is the stored one that it follows: where an edit moved a
 * node in one of the two ways only, the other one follows. Entries that are no nodes or edges are left to the validator.
 */
export function settledCanvas(document: CanvasDocument, before?: CanvasDocument): CanvasDocument {
  if (!isObject(document) || !Array.isArray(document.nodes) || !Array.isArray(document.edges))
    return document;
  const edges = changedEntries(document.edges, before?.edges, withGenericPorts);
  const nodes = settledNodes(document, before);
  return edges === document.edges && nodes === document.nodes ? document : { ...document, nodes, edges };
}

function settledNodes(document: CanvasDocument, before: CanvasDocument | undefined): CanvasNode[] {
  const mode = canvasModeOf(document);
  const placeless: number[] = [];
  const nodes = changedEntries(document.nodes, before?.nodes, (node, index) => {
    const there = before?.nodes[index];
    const old = there?.id === node.id ? there : before && nodesById(before).get(node.id);
    const stepped = old ? withPlaceInStep(node, old, mode) : node;
    if (!isPoint(stepped.position)) placeless.push(index);
    return isObject(stepped.positionsByMode) ? stepped : { ...stepped, positionsByMode: {} };
  });
  if (placeless.length === 0) return nodes;
  // One after the other, so that each finds the ones before it in their places.
  const placed = [...nodes];
  for (const index of placeless) {
    const node = placed[index]!;
    placed[index] = { ...node, position: placeOf(node, { ...document, nodes: placed }, mode) };
  }
  return placed;
}

function placeOf(node: CanvasNode, document: CanvasDocument, mode: CanvasMode): Point {
  const shown = node.positionsByMode?.[mode];
  return isPoint(shown) ? { ...shown } : besideAllNodes(document, node.size ?? defaultNodeSize(node.type));
}

/** Looks only at what is new: most edits change a few of thousands of entries. */
function changedEntries<Entry>(
  entries: Entry[],
  before: readonly Entry[] | undefined,
  change: (entry: Entry, index: number) => Entry,
): Entry[] {
  if (entries === before) return entries;
  let changed = entries;
  for (let index = 0; index < entries.length; index += 1) {
    const entry = entries[index]!;
    if (entry === before?.[index] || !isObject(entry)) continue;
    const next = change(entry, index);
    if (next === entry) continue;
    if (changed === entries) changed = [...entries];
    changed[index] = next;
  }
  return changed;
}
