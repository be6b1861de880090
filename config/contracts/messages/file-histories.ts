import type { MessageTable } from './message-table.ts';

/** Why an earlier content of a text file doesn't come back. */
export const FILE_HISTORY_MESSAGES: MessageTable = {
  file_history_invalid: [
    '文件历史身份无效，已保留当前内容。',
    'The earlier content of the file can’t be found. The file stays as it is.',
  ],
  file_history_repeated: [
    '文件历史身份重复，已保留当前内容。',
    'The history names the same file twice. The file stays as it is.',
  ],
  file_history_of_deleted: [
    '文件已删除，请先恢复文件再撤销文字修改。',
    'The file was deleted. Restore it first, then undo the changes to its text.',
  ],
  file_history_altered: [
    '文件历史校验失败，已保留当前内容。',
    'The earlier content of the file is damaged. The file stays as it is.',
  ],
};
