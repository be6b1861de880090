// Makes whole nodes of any kind, with the data that the store asks of them.

import { autoNodeSize } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import { defaultNodeSize, nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import type { AutoSizeOptions } from '../../../config/canvas-model/kinds/node-kind.ts';
import type { CanvasNode, Point, Size } from '../../../config/contracts/canvas-document.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

type Data = Record<string, unknown>;

export interface NewNodeOptions extends AutoSizeOptions {
  id?: string;
}

export function newNodeId(): string {
  return randomUUID();
}

export function createCanvasNode(
  type: string,
  position: Point = { x: 0, y: 0 },
  data: Data = {},
  { id = newNodeId() }: NewNodeOptions = {},
): CanvasNode {
  const size: Size = { ...defaultNodeSize(type) };
  return { id, type, position: { ...position }, size, data: { ...nodeKind(type)?.newData?.(), ...data } };
}

/** The node as it is put on a canvas: as large as its content asks. */
export function newNodeGeometry(
  type: string,
  position?: Point,
  data?: Data,
  options: NewNodeOptions = {},
): CanvasNode {
  const node: CanvasNode = { ...createCanvasNode(type, position, data, options), sizeMode: 'auto' };
  const size = autoNodeSize(node, options) ?? node.size;
  return { ...node, size: { ...size } };
}
