/*
 * Describes the group node: its first data, the rule for stored data and the detail that lists its
 * members. A group holds no list of children; members finds them among all nodes by their parentId
 * each time it is asked.
 */
import type { CanvasNode, Size } from '../../contracts/canvas-document.ts';
import { isText, isTextUpTo, type JsonObject } from '../../contracts/json-values.ts';
import { MAX_TITLE_LENGTH } from './data-rules.ts';
import { NODE_WIDTH, type NodeKind } from './node-kind.ts';

export const DEFAULT_GROUP_SIZE: Size = { width: 700, height: 420 };
export const EMPTY_GROUP_SIZE: Size = { width: NODE_WIDTH, height: 200 };
export const COLLAPSED_GROUP_HEIGHT = 48;

export const NODE_DETAIL_CHILD_IDS_LIMIT = 50;

export const groupKind: NodeKind = {
  id: 'group',
  catalog: { label: '分组', category: 'structure', continuesLinks: false },
  newData: () => ({ title: '分组', color: 'ivory', collapsed: false }),
  isValidData: ({ title, color, collapsed }) =>
    isTextUpTo(title, MAX_TITLE_LENGTH) &&
    isText(color) &&
    (collapsed === undefined || typeof collapsed === 'boolean'),
  size: DEFAULT_GROUP_SIZE,
  detail: members,
};

function members(group: CanvasNode, nodes: readonly CanvasNode[]): JsonObject {
  // Direct children only, not those of a group within. The filter makes a new array, so sorting
  // leaves `nodes` as it was, and the cut below doesn't depend on their order.
  const childIds = nodes
    .filter((child) => child.parentId === group.id)
    .map(({ id }) => id)
    .sort();
  // With 50 children all ids are given and no total; with 51, the first 50 and a total of 51.
  if (childIds.length <= NODE_DETAIL_CHILD_IDS_LIMIT) return { childIds };
  return { childIds: childIds.slice(0, NODE_DETAIL_CHILD_IDS_LIMIT), childIdsTotal: childIds.length };
}
