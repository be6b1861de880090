import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { nodeKind } from './kinds.ts';

/** Of a node whose medium is there. */
export const readyStatus = ({ type }: CanvasNode): string => nodeKind(type)?.media?.readyStatus ?? 'ready';

/** As a node is while nothing is made for it. */
export function restingStatus(node: CanvasNode): string {
  if (dataOf(node).assetId) return readyStatus(node);
  // A drawing is a file without one.
  return node.type === 'file' ? 'missing' : 'idle';
}
