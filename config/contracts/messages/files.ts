/*
 * Pairs codes for trouble with files and folders with a Chinese and an English sentence. The
 * upper-case keys are the system’s own error names, which must be spelt exactly so.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Stands for refused access, a forbidden operation and a read-only file system (EROFS) alike.
 */
const NO_RIGHT: Sentence = [
  '没有访问该文件的权限，请检查后重试。',
  'This file may not be opened. Check its rights and try again.',
];

/**
 * EDQUOT means a used-up quota, so the disk itself may still have room.
 */
const DISK_FULL: Sentence = [
  '磁盘空间不足，请释放空间后重试。',
  'The disk is full. Make room and try again.',
];

/** Files, folders and the disk. */
export const FILE_MESSAGES: MessageTable = {
  EACCES: NO_RIGHT,
  EPERM: NO_RIGHT,
  EROFS: NO_RIGHT,
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  file_reader_unavailable: ['文件读取服务不可用', 'Files can’t be read now'],
  file_project_required: ['请先打开文件所在的工程', 'Open the project of this file first'],
  file_of_other_project: ['文件不属于当前工程', 'This file belongs to another project'],
  file_id_invalid: ['文件标识无效', 'This file is not known'],
  file_stream_invalid: ['文件播放地址无效', 'This file can’t be played'],
  resource_outside: [
    '此链接不在当前项目中，请在浏览器中打开。',
    'This link leads out of the project. Open it in a browser.',
  ],
  folder_opening_unsupported: ['当前环境不支持打开文件夹', 'Folders can’t be opened from here'],
  folder_opening_failed: ['无法打开文件夹', 'The folder can’t be opened'],
};
