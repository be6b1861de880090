import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { nodeKind } from './kinds.ts';
import type { TableLlmContent } from './table-llm-content.ts';

export type CanvasNodeDetail = CanvasNode & {
  tableContent?: TableLlmContent;
  childIds?: string[];
  /** How many there are, when not all are listed. */
  childIdsTotal?: number;
};

/** What language models and agent tools are told of a canvas node. */
export function projectCanvasNodeDetail(
  node: CanvasNode | undefined,
  nodes: readonly CanvasNode[],
): CanvasNodeDetail | undefined {
  const detail = node && nodeKind(node.type)?.detail?.(node, nodes);
  return detail ? { ...node, ...detail } : node;
}
