import { isOrdinaryCardType } from '../../../renderer/canvas-engine/cards/card-entries.ts';
import type { CanvasScene } from '../../../renderer/canvas-engine/scene.ts';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { objectOf } from '../../contracts/json-values.ts';
import { ancestorsOf, nodesById } from '../document/document-index.ts';

export type SelectionOperation = 'align' | 'run' | 'download';

const TAKES_PART: Record<SelectionOperation, (node: CanvasNode) => boolean> = {
  align: () => true,
  run: ({ type }) => isOrdinaryCardType(type),
  download: ({ type }) => type !== 'story_timeline' && type !== 'story_tension',
};

/** A selected group stands for its members, which then don't count on their own. */
export function isSelectionMember(
  scene: CanvasScene,
  nodeId: string,
  selected: ReadonlySet<string>,
  operation: SelectionOperation,
): boolean {
  const node = scene.byId.get(nodeId)?.node;
  if (!node || !TAKES_PART[operation](node)) return false;
  if (node.type === 'group' && !selected.has(nodeId)) return false;
  if (objectOf(node.data).assetMissing) return false;
  return !ancestorsOf(node, nodesById(scene.document)).some(({ id }) => selected.has(id));
}
