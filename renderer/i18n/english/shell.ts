/** The frame around every screen. */
export const SHELL_ENGLISH: Readonly<Record<string, string>> = {
  搜索: 'Search',
  '搜索 (Ctrl+K)': 'Search (Ctrl+K)',
  搜索结果: 'Results',
  '项目、创作页或节点内容': 'Projects, canvases, or what is written here',
  没有找到相符的内容: 'Nothing found',
  工作区布局: 'Workspace layout',
  切换工作区布局: 'Change workspace layout',
  '聊天在左，画布在右': 'Chat left, canvas right',
  '画布在左，聊天在右': 'Canvas left, chat right',
  仅显示画布: 'Canvas only',
  仅显示聊天: 'Chat only',
  画布: 'Canvas',
  聊天: 'Chat',
  收起: 'Hide ',
  展开: 'Show ',
  开始创作: 'Start creating',
};
