/*
 * Decides whether one node takes part in an operation on the selection, by its type, its media and
 * the groups around it.
 */
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { objectOf } from '../../contracts/json-values.ts';
import { ancestorsOf, nodesById } from '../document/document-index.ts';
import { isOrdinaryCardType } from '../kinds/ordinary-cards.ts';

export type SelectionOperation = 'align' | 'run' | 'download';

/**
 * Typed as a full record, so a new operation doesn't compile until it has a rule here.
 */
const TAKES_PART: Record<SelectionOperation, (node: CanvasNode) => boolean> = {
  align: () => true,
  run: ({ type }) => isOrdinaryCardType(type),
  download: ({ type }) => type !== 'story_timeline' && type !== 'story_tension',
};

/** A selected group stands for its members, which then don't count on their own. */
export function isSelectionMember(
  document: CanvasDocument,
  nodeId: string,
  selected: ReadonlySet<string>,
  operation: SelectionOperation,
): boolean {
  const nodes = nodesById(document);
  const node = nodes.get(nodeId);
  if (!node || !TAKES_PART[operation](node)) return false;
  // An unselected group never takes part, while other nodes are not tested for being selected
  // themselves.
  if (node.type === 'group' && !selected.has(nodeId)) return false;
  if (objectOf(node.data).assetMissing) return false;
  return !ancestorsOf(node, nodes).some(({ id }) => selected.has(id));
}
