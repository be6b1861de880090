// What the shell says about the state in which the open project is stored.
import type { CanvasPersistenceStatus } from '../../model/canvas-state.ts';

export interface AuthorityPresentation {
  kind: 'loading' | 'unavailable' | 'conflict' | 'error' | 'empty' | 'content';
  titleStatus: string;
  message: string;
  /**
   * False only while booting; with trouble in storage the canvas can still be seen.
   */
  showCanvas: boolean;
}

/**
 * Leaves out 'ready', which needs the node count as well. As the record below is keyed by this
 * type, a new status doesn't compile until it has its texts here.
 */
type Trouble = Exclude<CanvasPersistenceStatus, 'ready'>;

const TROUBLES: Readonly<Record<Trouble, AuthorityPresentation>> = {
  booting: {
    kind: 'loading',
    titleStatus: '正在加载',
    message: '正在加载项目工作区…',
    showCanvas: false,
  },
  unavailable: {
    kind: 'unavailable',
    titleStatus: '本地预览，不会保存',
    message: '暂时无法连接项目存储；可以继续预览，但本次更改不会保存。',
    showCanvas: true,
  },
  conflict: {
    kind: 'conflict',
    titleStatus: '未保存：画布内容待合并',
    message: '同一处内容有并发修改。请通过「文件 → 保存当前工程」处理。',
    showCanvas: true,
  },
  error: {
    kind: 'error',
    titleStatus: '未保存：存储出错',
    message: '保存项目时遇到问题；可以继续预览，但本次更改不会保存。',
    showCanvas: true,
  },
};
/**
 * Shared by both ready cases, which differ only in kind and message.
 */
const SAVED = { titleStatus: '已保存', showCanvas: true };
const EMPTY: AuthorityPresentation = {
  ...SAVED,
  kind: 'empty',
  message: '当前项目画布为空。可从下方开始添加内容。',
};
const CONTENT: AuthorityPresentation = { ...SAVED, kind: 'content', message: '' };

export function projectAuthorityPresentation(
  status: CanvasPersistenceStatus,
  nodeCount: number,
): AuthorityPresentation {
  // Trouble goes before the count: a booting project with 0 nodes is 'loading', not 'empty', since
  // its nodes may not have arrived yet.
  if (status !== 'ready') return TROUBLES[status];
  return nodeCount === 0 ? EMPTY : CONTENT;
}
