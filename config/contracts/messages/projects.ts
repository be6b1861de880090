import type { MessageTable, Sentence } from './message-table.ts';

const UNAVAILABLE: Sentence = [
  '项目服务暂不可用，请稍后重试。',
  'Projects can’t be reached now. Try again in a moment.',
];
const CHANGED_MEANWHILE: Sentence = [
  '项目刚刚有新的改动，请再试一次。',
  'The project has just changed. Try once more.',
];
const DAMAGED: Sentence = [
  '项目数据已损坏，无法打开。',
  'The data of this project is damaged. It can’t be opened.',
];

/** Projects, their groups and the list of their canvases. */
export const PROJECT_MESSAGES: MessageTable = {
  local_backend_unreachable: UNAVAILABLE,
  PROJECT_CREATE_AUTHORITY_UNAVAILABLE: UNAVAILABLE,
  PROJECT_RENAME_UNAVAILABLE: UNAVAILABLE,
  PROJECT_GROUP_UNAVAILABLE: UNAVAILABLE,
  PROJECT_RENAME_CONFLICT: CHANGED_MEANWHILE,
  PROJECT_GROUP_CONFLICT: CHANGED_MEANWHILE,
  PROJECT_CREATE_RESULT_INVALID: ['项目没有新建，请重试。', 'No project was created. Try again.'],
  PROJECT_DELETE_UNAVAILABLE: ['项目删除服务不可用，请重试。', 'Projects can’t be deleted now. Try again.'],
  PROJECT_DELETE_CONFLICT: [
    '项目仍在保存，请稍后重试删除。',
    'The project is still being saved. Delete it in a moment.',
  ],
  PROJECT_DELETE_FAILED: ['项目没有删除，请重试。', 'The project was not deleted. Try again.'],
  project_name_invalid: ['名称不能为空，最多 120 个字符。', 'A name has 1 to 120 characters.'],
  project_name_blocked: ['名称不能包含换行或控制字符。', 'A name has no line breaks or control characters.'],
  project_group_invalid: ['分组名称最多 80 个字符。', 'The name of a group has at most 80 characters.'],
  project_group_unanswered: ['分组变更未返回结果', 'The group was not changed'],
  project_group_refused: ['后端拒绝分组变更', 'The group was not changed'],
  project_folder_unknown: ['后端未返回项目目录', 'The folder is not known'],
  project_not_found: ['项目已不存在。', 'The project is gone.'],
  project_database_corrupt: DAMAGED,
  project_database_integrity_failed: DAMAGED,
  project_schema_version_unsupported: [
    '此项目由更新版本的 Fabrio 保存，请更新后打开。',
    'A newer Fabrio has saved this project. Update to open it.',
  ],
  project_maintenance_in_progress: [
    '项目正在整理，请稍后重试。',
    'The project is being tidied. Try again in a moment.',
  ],
  project_files_denied: [
    '没有读写项目文件的权限，请检查后重试。',
    'The files of the project may not be read or written. Check their rights and try again.',
  ],
  revision_conflict: ['项目刚刚发生变化，请重试。', 'The project has just changed. Try again.'],

  canvas_list_unavailable: ['画布列表不可用，请重试。', 'The canvases can’t be listed now. Try again.'],
  canvas_create_unavailable: [
    '画布未新建：项目服务不可用',
    'No canvas was created: projects can’t be reached',
  ],
  canvas_rename_unavailable: [
    '画布名称未保存：项目服务不可用',
    'The name was not saved: projects can’t be reached',
  ],
  canvas_rename_unanswered: ['画布名称未保存，请重试', 'The name was not saved. Try again.'],
  canvas_delete_unavailable: [
    '画布未删除：项目服务不可用',
    'The canvas was not deleted: projects can’t be reached',
  ],
  canvas_has_active_tasks: [
    '这张画布仍有任务进行中，请完成或取消后再删除。',
    'Something still runs on this canvas. Finish or cancel it first.',
  ],
  canvas_id_invalid: [
    '项目标识过长，无法在其中新建创作页。',
    'The id of this project is too long for another canvas.',
  ],
  canvas_restored_older: [
    '这张画布的最新内容已损坏，现显示 {time} 保存的内容。',
    'The latest state of this canvas was damaged. You see it as it was at {time}.',
  ],
  canvas_restored_empty: [
    '这张画布的内容已损坏，没有可恢复的版本，现为空白画布。',
    'This canvas was damaged, and no earlier state of it could be read. It is empty now.',
  ],
  canvas_not_found: ['创作页已不存在。', 'The canvas is gone.'],
  canvas_default_delete_unsupported: [
    '项目的第一张创作页不能删除。',
    'The first canvas of a project can’t be deleted.',
  ],
};
