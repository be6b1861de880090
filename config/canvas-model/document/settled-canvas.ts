// The last touch that every canvas gets before it is stored: what its writer left open is filled in, so that any
// window can show and edit it.
import type { CanvasDocument, CanvasEdge, CanvasNode, Point } from '../../contracts/canvas-document.ts';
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
  if (!isObject(document) || !isListOfObjects(document.nodes) || !isListOfObjects(document.edges)) {
    return document;
  }
  const edges = changedItems<CanvasEdge>(document.edges, withGenericPorts);
  const stepped = before ? inStepWith(before, document) : document.nodes;
  const linked = { ...document, nodes: stepped, edges };
  const nodes = stepped.every(hasPlace) ? stepped : withPlaces(linked);
  return edges === document.edges && nodes === document.nodes ? document : { ...linked, nodes };
}

function inStepWith(before: CanvasDocument, { nodes, canvasMode }: CanvasDocument): CanvasNode[] {
  const mode = canvasModeOf({ canvasMode });
  return changedItems(nodes, (node, index) => {
    const there = before.nodes[index];
    if (there === node) return node;
    const old = there?.id === node.id ? there : nodesById(before).get(node.id);
    return old ? withPlaceInStep(node, old, mode) : node;
  });
}

const hasPlace = ({ position, positionsByMode }: CanvasNode): boolean =>
  isPoint(position) && isObject(positionsByMode);

/** One after the other, so that each finds the ones before it in their places. */
function withPlaces(document: CanvasDocument): CanvasNode[] {
  const nodes = [...document.nodes];
  for (const [index, node] of nodes.entries()) {
    if (hasPlace(node)) continue;
    const { positionsByMode = {} } = node;
    nodes[index] = { ...node, position: placeOf(node, { ...document, nodes }), positionsByMode };
  }
  return nodes;
}

function placeOf(node: CanvasNode, document: CanvasDocument): Point {
  if (isPoint(node.position)) return node.position;
  const shown = node.positionsByMode?.[canvasModeOf(document)];
  return isPoint(shown) ? { ...shown } : besideAllNodes(document, node.size ?? defaultNodeSize(node.type));
}

const isListOfObjects = (value: unknown): boolean => Array.isArray(value) && value.every(isObject);

function changedItems<Item>(list: Item[], change: (item: Item, index: number) => Item): Item[] {
  const changed = list.map(change);
  return changed.every((item, index) => item === list[index]) ? list : changed;
}
