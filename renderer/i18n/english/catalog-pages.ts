/** The pages of what lies outside the canvas. */
export const CATALOG_PAGES_ENGLISH: Readonly<Record<string, string>> = {
  搜索项目: 'Search projects',
  项目组: 'Group',
  最近修改: 'Last changed',
  按名称: 'By name',
  排序: 'Order',
  '正在读取项目…': 'Reading the projects…',
  没有符合条件的项目: 'No project like this',
  还没有项目: 'No projects yet',
  '打开“{name}”': 'Open “{name}”',
  重命名项目: 'Rename the project',
  移动: 'Move',
  新建: 'Make',
  '留空则移出项目组。': 'Left empty, the project leaves its group.',
  项目名称已更新: 'The project has its new name',
  '已移动到“{group}”': 'Moved to “{group}”',
  已移到未分组: 'It is in no group now',
  '项目已移出项目库，本地文件保留在隔离目录':
    'Moved out of the projects. Its files stay in the quarantine folder',
  '处理中…': 'Working…',
};
