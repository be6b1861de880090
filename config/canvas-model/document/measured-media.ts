// A card that has loaded its picture or film notes how large that is, and takes its form. Nobody did that by hand.
import type { CanvasDocument, CanvasMode, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson, isObject, listOf, objectOf } from '../../contracts/json-values.ts';
import { nodePosition } from '../geometry/node-geometry.ts';
import type { CanvasDelta } from './canvas-delta.ts';
import { nodesById } from './document-index.ts';

/** Whether nothing else has changed since `before`. */
export function onlyMeasuresMedia(delta: CanvasDelta, before: CanvasDocument): boolean {
  const { updatedNodes, addedNodes, removedNodeIds, addedEdges, removedEdgeIds } = delta;
  const others = [addedNodes, removedNodeIds, addedEdges, removedEdgeIds];
  // A delta without updated nodes is no measurement, so an empty one answers false.
  if (updatedNodes.length === 0 || others.some(({ length }) => length > 0)) return false;
  const earlier = nodesById(before);
  // The delta must have been made against this same `before`; otherwise an updated node may be
  // missing from the index.
  return updatedNodes.every((node) => isMediaMeasurement(earlier.get(node.id)!, node));
}

const MODES: readonly CanvasMode[] = ['freeform', 'workflow'];

/**
 * Positions are compared here for both modes because withoutMeasures drops `positionsByMode`. A
 * manual size on either side rules the change out, as a person set it.
 */
function isMediaMeasurement(before: CanvasNode, after: CanvasNode): boolean {
  return (
    isObject(after.data.mediaDimensions) &&
    before.sizeMode !== 'manual' &&
    after.sizeMode !== 'manual' &&
    MODES.every((mode) => equalJson(nodePosition(before, mode), nodePosition(after, mode))) &&
    equalJson(withoutMeasures(before), withoutMeasures(after))
  );
}

/**
 * Slots lose only their measures: `{ id: 'a', width: 300, height: 200 }` becomes `{ id: 'a',
 * width: 0, height: 0 }`, so a changed slot id still counts as a difference.
 */
function withoutMeasures(node: CanvasNode): object {
  const { size, sizeMode, sizesByMode, sizeModesByMode, positionsByMode, ...rest } = node;
  const { mediaDimensions, slots, ...data } = rest.data;
  const unmeasured = listOf(slots).map((slot) => ({ ...objectOf(slot), width: 0, height: 0 }));
  return { ...rest, data: { ...data, slots: unmeasured } };
}
