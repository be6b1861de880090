import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { nodeKind } from './kinds.ts';

/** Of a node whose medium is there. */
export const readyStatus = ({ type }: CanvasNode): string => nodeKind(type)?.media?.readyStatus ?? 'ready';

/** As a node is while nothing is made for it. */
export const restingStatus = (node: CanvasNode): string =>
  dataOf(node).assetId ? readyStatus(node) : 'idle';
