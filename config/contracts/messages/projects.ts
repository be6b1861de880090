/*
 * Puts words to the codes that concern projects, groups, archives and canvases. Each entry is a
 * pair with the Chinese text first and the English second, and the code is its key. Codes that
 * call for the same advice share one constant, so the table can tell many causes apart while the
 * user reads a single sentence. The constants have to stand above the table, because its entries
 * read them while the module loads. Texts with a placeholder, such as {path} or {time}, carry the
 * same one in both languages.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Stands for three codes: local_backend_unreachable and the two for renaming and grouping that end
 * in _UNAVAILABLE. The words name no action, so they fit whichever step failed, and they say
 * nothing about whether anything was saved. Where that matters the table has its own text:
 * canvas_rename_unavailable says that the name was not saved. A code belongs here only if waiting
 * and trying again is sound advice for it. The entries point to one array, so a new wording here
 * reaches all three at once.
 */
const UNAVAILABLE: Sentence = [
  '项目服务暂不可用，请稍后重试。',
  'Projects can’t be reached now. Try again in a moment.',
];
/**
 * For an edit that met a newer state: PROJECT_RENAME_CONFLICT, PROJECT_GROUP_CONFLICT and
 * canvas_directory_conflict lead here. The words ask for one more try and blame neither the name
 * nor the group that was entered. Not each conflict fits. PROJECT_DELETE_CONFLICT tells the user
 * that the project is still being saved, and canvas_id_conflicts_with_project asks for another id,
 * since repeating the same id would meet the same canvas again. Check which remedy holds before
 * pointing a new conflict code at this sentence.
 */
const CHANGED_MEANWHILE: Sentence = [
  '项目刚刚有新的改动，请再试一次。',
  'The project has just changed. Try once more.',
];
/**
 * Six codes end here, from project_database_corrupt to project_not_bootstrapped, and the user gets
 * the same way out for each: move the project out of the list and keep its files. That promise
 * ties the sentence to the project_quarantine_ entries further down, which answer when the move is
 * refused, for example because the project can be read after all. Two neighbours stay apart
 * because their remedy differs: project_database_identity_mismatch asks for the old folder name,
 * and project_schema_version_unsupported asks for an update of Fabrio.
 */
const DAMAGED: Sentence = [
  '该项目的本地数据已损坏，暂时无法打开；可以把它移出项目库并保留磁盘文件。',
  'The data of this project is damaged, and it can’t be opened now. You can move it out of the list and keep its files.',
];

/**
 * The table builds the keys for this sentence from five endings: 'path_invalid' becomes
 * project_archive_path_invalid, and 'integrity_failed' becomes project_archive_integrity_failed. A
 * search for the whole code therefore finds nothing here; look for the ending. The spread would
 * replace an entry of the same key written above it, so an ending that needs words of its own has
 * to leave the list. The text promises that nothing was restored, so it suits only failures that
 * leave nothing behind. PROJECT_RESTORE_RESULT_INVALID, where the outcome is unknown, has other
 * words.
 */
const ARCHIVE_DAMAGED: Sentence = [
  '归档文件已损坏或内容不完整，没有恢复任何内容。',
  'The archive is damaged. Nothing was restored.',
];

/** Projects, their groups and the list of their canvases. */
export const PROJECT_MESSAGES: MessageTable = {
  local_backend_unreachable: UNAVAILABLE,
  PROJECT_RENAME_UNAVAILABLE: UNAVAILABLE,
  PROJECT_GROUP_UNAVAILABLE: UNAVAILABLE,
  PROJECT_RENAME_CONFLICT: CHANGED_MEANWHILE,
  PROJECT_GROUP_CONFLICT: CHANGED_MEANWHILE,
  PROJECT_CREATE_RESULT_INVALID: ['项目没有新建，请重试。', 'No project was created. Try again.'],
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
  path_reveal_unavailable: ['文件或文件夹已不存在。', 'The file or folder is gone.'],
  project_not_found: ['项目已不存在。', 'The project is gone.'],
  project_database_corrupt: DAMAGED,
  project_database_integrity_failed: DAMAGED,
  project_database_schema_missing: DAMAGED,
  project_schema_version_invalid: DAMAGED,
  project_document_graph_invalid: DAMAGED,
  project_not_bootstrapped: DAMAGED,
  project_database_identity_mismatch: [
    '此文件夹是另一个项目的副本，或被改了名。请恢复原来的名称。',
    'This folder is a copy of another project, or was renamed. Give it back its name.',
  ],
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

  project_target_exists: ['已有使用此标识的项目。', 'There is a project with this id already.'],
  project_id_was_deleted: [
    '此标识属于一个已删除的项目，请换一个。',
    'This id belongs to a deleted project. Choose another one.',
  ],
  project_id_invalid: [
    '项目标识只能包含字母、数字、“-”和“_”，最多 64 个字符。',
    'An id has up to 64 letters, digits, “-” and “_”.',
  ],
  canvas_id_conflicts_with_project: [
    '该标识与项目中的一张画布相同，请换一个。',
    'A canvas of the project has this id. Choose another one.',
  ],
  project_deleted_not_found: ['已删除的项目不存在。', 'The deleted project is gone.'],
  project_name_taken: ['该名称已被使用，请换一个名称', 'This name is taken. Choose another one'],
  project_not_created: ['项目没有创建，请重试。', 'The project was not made. Try again.'],
  project_created_unnamed: ['重命名项目失败，请重试', 'The new project could not be named. Try again'],
  project_quarantine_requires_unavailable: [
    '该项目当前可以正常读取，不能移出项目库。',
    'This project can be read. It stays in the list.',
  ],
  project_quarantine_rejected: [
    '该项目暂时无法移出项目库，请稍后重试。',
    'The project can’t be moved out of the list just now. Try again later.',
  ],
  project_quarantine_unavailable: [
    '当前运行环境不支持移出项目库。',
    'Projects can’t be moved out of the list here.',
  ],

  project_archived: [
    '项目的完整副本已存入归档文件，其中也有对话、以前删除的内容，以及卡片上填写的密钥。项目本身保留不变。在这台或其他电脑上，用“文件”菜单里的“恢复归档…”打开此文件即可恢复：\n{path}',
    'A whole copy of the project is in an archive, with its chats, what was deleted before, and any keys on its cards. The project itself stays. Here or on another computer, “Restore archive…” in the File menu opens this file:\n{path}',
  ],
  project_archive_limit_exceeded: [
    '项目文件超过 256 MB，无法归档。要保留全部内容，请关闭 Fabrio，再复制“设置 > 存储”里的项目文件夹。',
    'The files of this project take more than 256 MB: too much for an archive. To keep everything, close Fabrio and copy the folder of the projects, which stands in Settings under Storage.',
  ],
  project_archive_symlink_forbidden: [
    '项目中有指向其他位置的链接，无法归档。',
    'The project holds a link to another place. It can’t be archived.',
  ],
  project_archive_gone: ['没有找到这个归档文件。', 'There is no such archive.'],
  project_archive_location_uncontrolled: [
    '只能恢复项目库“_archives”文件夹中的归档。',
    'Archives are restored from the folder “_archives” beside the projects.',
  ],
  ...Object.fromEntries(
    ['invalid', 'path_invalid', 'path_duplicate', 'database_missing', 'integrity_failed'].map((reason) => [
      `project_archive_${reason}`,
      ARCHIVE_DAMAGED,
    ]),
  ),

  canvas_rename_unavailable: [
    '画布名称未保存：项目服务不可用',
    'The name was not saved: projects can’t be reached',
  ],
  canvas_rename_unanswered: ['画布名称未保存，请重试', 'The name was not saved. Try again.'],
  canvas_has_active_tasks: [
    '这张画布仍有任务进行中，请完成或取消后再删除。',
    'Something still runs on this canvas. Finish or cancel it first.',
  ],
  project_has_active_tasks: [
    '项目中仍有内容正在生成，请完成或取消后再更改标识。',
    'Something is still being made in this project. Finish or cancel it first.',
  ],
  canvas_already_exists: ['目标项目中已有这张画布。', 'The other project has this canvas already.'],
  canvas_directory_conflict: CHANGED_MEANWHILE,
  canvas_move_same_project: ['画布已在该项目中。', 'The canvas is in this project already.'],
  canvas_default_move_unsupported: [
    '项目的第一张创作页不能移动。',
    'The first canvas of a project can’t be moved.',
  ],
  canvas_target_project_missing: ['目标项目已不存在。', 'The other project is gone.'],
  canvas_move_asset_missing: [
    '画布中有素材文件缺失，请先重新关联或移除。',
    'A file of this canvas is missing. Find it or remove it first.',
  ],
  canvas_move_asset_identity_invalid: [
    '画布中有素材文件被更改，未移动画布。',
    'A file of this canvas was changed outside Fabrio. The canvas was not moved.',
  ],
  canvas_move_asset_identity_conflict: [
    '目标项目中有同名但内容不同的素材，未移动画布。',
    'The other project has a different file in place of one of these. The canvas was not moved.',
  ],
  canvas_move_file_history_identity_invalid: [
    '画布中有文件的旧版本被更改，未移动画布。',
    'An earlier version of a file was changed outside Fabrio. The canvas was not moved.',
  ],
  canvas_move_plugin_identity_conflict: [
    '目标项目中已有同一插件节点的数据，未移动画布。',
    'The other project has data of the same plug-in card. The canvas was not moved.',
  ],
  canvas_move_target_asset_unavailable: [
    '目标项目中同一素材的文件缺失，未移动画布。',
    'The other project has lost its own file of one of these. The canvas was not moved.',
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
  PROJECT_AUTHORITY_UNAVAILABLE: [
    '当前无法读取工程。请重新打开工程后重试。',
    'The project can’t be read now. Open it again and retry.',
  ],
  PROJECT_CREATE_CANCELLED: ['没有新建工程。', 'No project was created.'],
  PROJECT_MOVE_CANCELLED: [
    '没有移动：当前工程仍有未保存的内容。',
    'Nothing was moved: this project has changes that are not saved yet.',
  ],
  PROJECT_DELETE_CANCELLED: [
    '没有删除：当前工程仍有未保存的内容。',
    'Nothing was deleted: this project has changes that are not saved yet.',
  ],
  PROJECT_ARCHIVE_RESULT_INVALID: [
    '无法确认工程是否已归档。请刷新工程列表后查看。',
    'Nobody can tell whether the project was archived. Look at the list of projects again.',
  ],
  PROJECT_RESTORE_RESULT_INVALID: [
    '无法确认工程是否已恢复。请刷新工程列表后查看。',
    'Nobody can tell whether the project was restored. Look at the list of projects again.',
  ],
  PROJECT_MOVE_RESULT_INVALID: [
    '无法确认工程是否已移动。请刷新工程列表后查看。',
    'Nobody can tell whether the project was moved. Look at the list of projects again.',
  ],
  CANVAS_SCOPE_MISMATCH: [
    '内容属于另一张画布。请回到原画布后重试。',
    'This belongs to another canvas. Go back to that one and try again.',
  ],
  canvas_unreadable: ['画布无法读取，请返回后重试。', 'The canvas can’t be read. Go back and try again.'],
  canvas_execution_cycle_detected: [
    '节点之间的连线形成了循环。请删除其中一条后重试。',
    'The links between these cards lead in a circle. Remove one and try again.',
  ],
  canvas_execution_no_comfy_task: [
    '所选节点中没有可以用 ComfyUI 执行的任务。',
    'None of these cards is made with ComfyUI.',
  ],
};
