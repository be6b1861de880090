import type { MessageTable } from './message-table.ts';

/** Projects as files: backups, and what users bring in and take out. */
export const PROJECT_FILE_MESSAGES: MessageTable = {
  project_backup_canvas_changing: [
    '画布切换尚未完成，请稍后重新保存。',
    'Another canvas is being opened. Save again in a moment.',
  ],
  project_backup_directory_incomplete: [
    '保存目录无效，请使用完整的文件夹路径。',
    'The folder needs its full path.',
  ],
  project_backup_directory_invalid: ['保存目录无效，请选择文件夹。', 'Choose a folder.'],
  project_backup_directory_missing: [
    '保存目录不存在，请重新选择已存在的文件夹。',
    'The folder is gone. Choose one that exists.',
  ],
  project_backup_directory_not_plain: [
    '保存地址不是普通文件夹，请重新选择保存目录。',
    'This is no ordinary folder. Choose another one.',
  ],
  project_backup_directory_read_only: [
    '保存目录不可写，请选择有写入权限的文件夹。',
    'The folder may not be written to. Choose another one.',
  ],
  project_backup_disk_full: [
    '保存失败：磁盘空间不足，请清理空间或更换保存目录。',
    'The disk is full. Make room, or choose another folder.',
  ],
  project_backup_failed: ['工程备份写入失败：{reason}', 'The backup was not written: {reason}'],
  project_backup_name_taken: [
    '备份文件地址被占用，请选择其他保存目录。',
    'Something else has the name of the backup. Choose another folder.',
  ],
  project_backup_outdated: [
    '工程已更新，本次备份未覆盖旧文件，请重新保存。',
    'The project changed meanwhile, and the old backup stays. Save again.',
  ],
  project_backup_not_saved: ['工程备份保存失败：{reason}', 'No backup was saved: {reason}'],
  project_backup_saved: ['工程备份已保存', 'Backup saved'],
  project_backup_saved_in_time: ['工程备份已自动保存', 'Backup saved automatically'],
  project_backup_unavailable: [
    '工程备份服务不可用，请更新或启动项目服务后重试。',
    'Backups can’t be written now. Start Fabrio again.',
  ],
  project_backup_unwritten: [
    '工程备份未写入，请检查保存目录后重试。',
    'The backup was not written. Look at its folder and try again.',
  ],
  project_backup_without_media: [
    '；备份未包含 {count} 项素材文件，请另行保留。',
    '. Its pictures, videos and sounds ({count}) stay in the project.',
  ],
  project_chats_unsaved: [
    '对话内容尚未保存成功，请稍后重试。',
    'The chats are not saved yet. Try again in a moment.',
  ],
  project_not_ready: [
    '项目尚未准备好，请加载完成后再保存。',
    'The project is still being opened. Save again in a moment.',
  ],

  project_changed_while_exporting: [
    '当前工程已切换，请在目标工程中重新导出。',
    'Another project is open now. Export again from there.',
  ],
  project_changed_while_importing: [
    '当前工程已切换，请重新导入。',
    'Another project is open now. Import once more.',
  ],
  project_file_malformed: [
    '工程文件格式不正确或内容不完整，请检查文件。',
    'This is no project file, or it is damaged.',
  ],
  project_file_nesting_limit: [
    '项目中有内容嵌套过深，无法写入工程文件。',
    'Something in the project is nested too deeply for a project file.',
  ],
  project_file_notice: ['{done}{chats}{damaged}{media}', '{done}{chats}{damaged}{media}'],
  project_file_of_other_version: [
    '此工程文件版本暂不支持，请使用兼容版本。',
    'This file is of another version of Fabrio.',
  ],
  project_file_service_unavailable: [
    '工程服务暂不可用，请稍后重试。',
    'Projects can’t be reached now. Try again in a moment.',
  ],
  project_file_too_large: [
    '工程文件超过 32 MB，请减少文字内容后重试。',
    'The project file is larger than 32 MB. Shorten its texts and try again.',
  ],
  project_file_without_damaged_chats: ['；{count} 个对话已损坏，未包含', '. Damaged chats left out: {count}'],
  project_file_without_older_chats: [
    '；仅包含最近的对话，另有 {count} 个较早的对话未包含',
    '. Older chats left out: {count}',
  ],
  project_files_busy: [
    '工程导入或导出仍在进行，请完成后重试退出。',
    'A project is still being imported or exported.',
  ],
  file_not_saved: [
    '没有保存到下载文件夹：{name}。请检查磁盘空间后重试。',
    'Not in your downloads: {name}. See whether the disk has room, and try again.',
  ],
  project_exported: ['已导出到下载文件夹：{name}', 'In your downloads now: {name}'],
  project_exported_with_chats: [
    '已导出到下载文件夹，其中也有你在对话中写的内容：{name}',
    'In your downloads now, with what you wrote in its chats: {name}',
  ],
  project_exported_with_texts: [
    '{written}。其中也有画布上已不显示的文本文件：{files}',
    '{written}. Text files that no canvas shows any more are in it, too: {files}',
  ],
  project_exported_without_media: [
    '。其中未包含 {count} 项素材文件，请另行保留。',
    '. Media files not in it: {count}. Keep them elsewhere too.',
  ],
  project_not_exported: ['工程导出失败：{reason}', 'The project was not exported: {reason}'],
  project_not_imported: ['工程导入失败：{reason}', 'The project was not imported: {reason}'],

  clip_timeline_removed: ['此剪辑时间线已移除，请重新选择。', 'This timeline is gone. Choose another one.'],
  clip_timeline_unreadable: ['当前无法读取剪辑时间线。', 'The timeline can’t be read now.'],
  project_draft_exported: ['剪映草稿已保存。\n{path}', 'The draft was saved.\n{path}'],
  project_draft_not_exported: ['剪映草稿导出失败。\n{reason}', 'No draft was exported.\n{reason}'],
  project_service_unavailable: [
    '当前环境不能打开工程文件，请使用桌面应用。',
    'Project files can’t be opened here. Use the desktop application.',
  ],
  project_file_invalid: [
    '这个文件是空的，不是工程文件。请选择另一个。',
    'This file is empty and holds no project. Choose another one.',
  ],
  project_export_result_invalid: ['工程没有导出，请重试。', 'The project was not exported. Try again.'],
  project_import_result_invalid: [
    '工程没有导入。请检查文件后重试。',
    'The project was not imported. Check the file and try again.',
  ],
  project_export_uncontrolled_asset: [
    '工程引用了项目以外的文件。请重新导入这些文件后再导出。',
    'The project uses files from outside it. Import them again, then export.',
  ],
  clip_draft_zip_write_failed: [
    '草稿压缩包写入失败。请检查磁盘空间后重试。',
    'The draft could not be written. Check that there is room on the disk, then try again.',
  ],
};
