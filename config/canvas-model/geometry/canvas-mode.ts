/*
 * Switches a document between canvas modes. Position, size and size mode on the node itself mirror
 * the active mode, while the maps by mode remember the others, so each node is rewritten on a
 * switch.
 */
import type { CanvasDocument, CanvasMode, CanvasNode } from '../../contracts/canvas-document.ts';
import { canvasModeOf } from './node-geometry.ts';

/** Each mode keeps its own places and sizes; what a node lacks in the new mode it takes over from the old one. */
export function switchCanvasMode(document: CanvasDocument, mode: CanvasMode): CanvasDocument {
  const from = canvasModeOf(document);
  if (from === mode) return document;
  return {
    ...document,
    canvasMode: mode,
    nodes: document.nodes.map((node) => inMode(node, from, mode)),
    lastModified: Date.now(),
  };
}

function inMode(node: CanvasNode, from: CanvasMode, mode: CanvasMode): CanvasNode {
  // The stored entry of the old mode wins over the plain field, which only fills in where no entry
  // exists.
  const oldPosition = node.positionsByMode?.[from] ?? node.position;
  const oldSize = node.sizesByMode?.[from] ?? node.size;
  const oldSizeMode = node.sizeModesByMode?.[from] ?? node.sizeMode;
  const position = node.positionsByMode?.[mode] ?? oldPosition;
  const size = node.sizesByMode?.[mode] ?? oldSize;
  const sizeMode = node.sizeModesByMode?.[mode] ?? node.sizeMode;
  // Both modes are written down, so switching back finds the old place: a node at 10, 20 without
  // entries ends up with 10, 20 under both, and from then on they can differ.
  return {
    ...node,
    position,
    size,
    positionsByMode: { ...node.positionsByMode, [from]: oldPosition, [mode]: position },
    sizesByMode: { ...node.sizesByMode, [from]: oldSize, [mode]: size },
    ...(sizeMode && { sizeMode }),
    ...((oldSizeMode || sizeMode) && {
      sizeModesByMode: {
        ...node.sizeModesByMode,
        ...(oldSizeMode && { [from]: oldSizeMode }),
        ...(sizeMode && { [mode]: sizeMode }),
      },
    }),
  };
}
