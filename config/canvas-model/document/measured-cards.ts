// A card takes the size of its content, and notes how large its picture or film is. Nobody did that by hand.
import type { CanvasDocument, CanvasMode, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson, isObject, listOf, objectOf } from '../../contracts/json-values.ts';
import { nodePosition } from '../geometry/node-geometry.ts';
import type { CanvasDelta } from './canvas-delta.ts';
import { nodesById } from './document-index.ts';

/** Whether nothing else has changed since `before`. */
export function onlyMeasuresCards(delta: CanvasDelta, before: CanvasDocument): boolean {
  const { updatedNodes, addedNodes, removedNodeIds, addedEdges, removedEdgeIds } = delta;
  const others = [addedNodes, removedNodeIds, addedEdges, removedEdgeIds];
  if (others.some(({ length }) => length > 0)) return false;
  const earlier = nodesById(before);
  const isMeasured = (node: CanvasNode) => isMeasurement(earlier.get(node.id)!, node);
  return updatedNodes.some(({ type }) => type !== 'group') && updatedNodes.every(isMeasured);
}

const MODES: readonly CanvasMode[] = ['freeform', 'workflow'];

/** Whether a card only took the size of its content since, or a group only followed its members. */
export const isMeasurement = (before: CanvasNode, after: CanvasNode): boolean =>
  (after.type === 'group' ? isFitted : isSized)(before, after);

function isSized(before: CanvasNode, after: CanvasNode): boolean {
  return (
    (after.sizeMode === 'auto' || isObject(after.data.mediaDimensions)) &&
    before.sizeMode !== 'manual' &&
    after.sizeMode !== 'manual' &&
    MODES.every((mode) => equalJson(nodePosition(before, mode), nodePosition(after, mode))) &&
    equalJson(withoutMeasures(before), withoutMeasures(after))
  );
}

function isFitted(before: CanvasNode, after: CanvasNode): boolean {
  const withoutPlace = (group: CanvasNode) => ({ ...withoutMeasures(group), position: null });
  return after.sizeMode === 'auto' && equalJson(withoutPlace(before), withoutPlace(after));
}

function withoutMeasures(node: CanvasNode): object {
  const { size, sizeMode, sizesByMode, sizeModesByMode, positionsByMode, ...rest } = node;
  const { mediaDimensions, slots, ...data } = rest.data;
  const unmeasured = listOf(slots).map((slot) => ({ ...objectOf(slot), width: 0, height: 0 }));
  return { ...rest, data: { ...data, slots: unmeasured } };
}
