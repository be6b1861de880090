// A card takes the size of its content, and notes how large its picture or film is. Nobody did that by hand.
import type { CanvasMode, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson, isObject, listOf, objectOf } from '../../contracts/json-values.ts';
import { nodePosition } from '../geometry/node-geometry.ts';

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
    equalJson(withoutLength(before, after), withoutLength(after, before))
  );
}

/** How long a film is, its card finds out with how large it is. */
function withoutLength(node: CanvasNode, other: CanvasNode): object {
  const isSameFilm = equalJson(node.data.mediaDimensions, other.data.mediaDimensions);
  return withoutMeasures(isSameFilm ? node : { ...node, data: { ...node.data, duration: null } });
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
