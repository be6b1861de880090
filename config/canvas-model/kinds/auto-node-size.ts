// The size that a node takes from its content.
import type { CanvasMode, CanvasNode, Size, SizeMode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { defaultNodeSize, nodeKind } from './kinds.ts';
import type { AutoSizeOptions } from './node-kind.ts';

export function sizeModeOf(node: CanvasNode, mode: CanvasMode = 'freeform'): SizeMode | undefined {
  return node.sizeModesByMode?.[mode] ?? node.sizeMode;
}

/** Nothing for a node that has its size from a person or from its members. */
export function autoNodeSize(node: CanvasNode, options: AutoSizeOptions = {}): Size | undefined {
  if (sizeModeOf(node, options.mode) === 'manual' || node.type === 'group') return undefined;
  const kind = nodeKind(node.type);
  const data = dataOf(node);
  return (
    kind?.sizeByData?.(data) ??
    kind?.autoSize?.(data, options, node) ??
    node.size ??
    defaultNodeSize(node.type)
  );
}

export function sameSize(one: Size | undefined, other: Size | undefined): boolean {
  return one === other || (one?.width === other?.width && one?.height === other?.height);
}
