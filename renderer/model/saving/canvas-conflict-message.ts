/*
 * Builds the Chinese sentence shown for a merge conflict. The conflict's collection and id give
 * the subject, its field path gives the label, and the document is read only to find what the node
 * is called now. Without a conflict the sentence just says that the basis of the write has
 * changed.
 */
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasMergeConflict } from '../../../config/canvas-model/merge/document-merge.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';

const FIELD_LABELS: ReadonlyMap<string, string> = new Map([
  ['title', '标题'],
  ['canvasMode', '画布模式'],
  ['canvasLocked', '锁定状态'],
  ['hiddenAssetIds', '隐藏素材'],
  ['stickers', '贴纸'],
  ['storyReview', '故事审阅'],
  ['assetFolders', '素材文件夹'],
  ['assetFolderAssignments', '素材归类'],
  ['parentId', '所属分组'],
  ['zIndex', '层级'],
  ['rotation', '旋转角度'],
  ['assetId', '素材'],
  ['data.title', '标题'],
  ['data.name', '名称'],
  ['data.text', '文本'],
  ['data.prompt', '提示词'],
  ['data.status', '状态'],
  ['data.color', '颜色'],
  ['data.collapsed', '折叠状态'],
  ['data.locked', '锁定状态'],
  ['data.assetId', '素材'],
  ['data.slots', '生成结果'],
  ['data.currentSlotIndex', '当前结果'],
  ['data.annotations', '批注'],
  ['data.columns', '表格列'],
  ['data.rows', '表格内容'],
  ['data.popoverDraft', '生成设置'],
]);

/** Says which change two writers made differently, and that nothing of it is lost. */
export function canvasConflictMessage(
  conflict: CanvasMergeConflict | undefined,
  document: CanvasDocument,
): string {
  if (!conflict) return '画布写入基线已变化，当前修改仍保留。';
  const subject = subjectOf(conflict, document);
  const { field } = conflict;
  return field
    ? `${subject}的${labelOf(field)}有两份不同修改。当前修改仍保留。`
    : `${subject}的变更有冲突。当前修改仍保留。`;
}

function subjectOf({ collection, id = '' }: CanvasMergeConflict, document: CanvasDocument): string {
  if (collection === 'edges') return `连线「${id}」`;
  if (collection !== 'nodes') return '画布';
  const data = nodesById(document).get(id)?.data;
  // An empty title or name is skipped like a missing one, and a node that the document no longer
  // holds is called by its id.
  return `节点「${data?.title || data?.name || id}」`;
}

function labelOf(field: string): string {
  const known = FIELD_LABELS.get(field);
  if (known) return known;
  // Tests the start of the path, so position.x also becomes 位置. A path that is neither listed nor
  // matched here appears in the sentence as it is.
  if (field.startsWith('position')) return '位置';
  return field.startsWith('size') ? '尺寸' : field;
}
