import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';

/** True for a node that its own lock, or that of the group around it, holds in place. */
export function nodeInteractionPolicy(node: CanvasNode, parent?: CanvasNode): boolean {
  return dataOf(node).locked === true || dataOf(parent).locked === true;
}
