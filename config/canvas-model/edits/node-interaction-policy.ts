import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { objectOf } from '../../contracts/json-values.ts';

/** True for a node that its own lock, or that of the group around it, holds in place. */
export function nodeInteractionPolicy(node: CanvasNode, parent?: CanvasNode): boolean {
  return objectOf(node.data).locked === true || objectOf(parent?.data).locked === true;
}
