// What a batch of edits changes, in a few words.
import { isObject, textOf } from '../../../config/contracts/json-values.ts';

const LABELS: Readonly<Record<string, string>> = {
  addNode: '新增节点',
  updateNode: '更新节点',
  moveNode: '移动节点',
  removeNode: '删除节点',
  addEdge: '新增连线',
  removeEdge: '删除连线',
  addTrackItem: '新增片段',
  updateTrackItem: '调整片段',
  removeTrackItem: '删除片段',
  setCamera: '调整镜头',
  updateDirector: '调整场景',
};

/**
 * The member op goes before type; whatever is no object has no name and gets the general label.
 */
const nameOf = (operation: unknown): string =>
  isObject(operation) ? textOf(operation.op) || textOf(operation.type) : '';

export function summarizeOperationLabels(operations: readonly unknown[]): string {
  const labels = operations.map((operation) => {
    const name = nameOf(operation);
    // Asking for own keys keeps a name such as "toString" from finding an inherited member.
    return Object.hasOwn(LABELS, name) ? LABELS[name]! : '更新工程内容';
  });
  // Each label is told once, in order of first appearance: addNode, addNode, moveNode gives
  // 新增节点、移动节点.
  return [...new Set(labels)].join('、');
}
