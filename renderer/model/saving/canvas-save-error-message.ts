/*
 * Turns whatever a failed save threw into a Chinese sentence, by matching the error's text against
 * known patterns.
 */
import { errorText } from '../../../config/contracts/human-message.ts';

const MAX_REASON_LENGTH = 220;

const KNOWN: readonly [RegExp, string][] = [
  [
    /ENOSPC|disk-full|disk is full|磁盘空间不足/i,
    '当前磁盘空间不足，画布修改仍保留。释放空间后可保存当前工程。',
  ],
  [
    /EACCES|EPERM|SQLITE_READONLY|permission denied/i,
    '项目目录无法写入，画布修改仍保留。恢复写入权限后可再次保存。',
  ],
  [/canvas_not_found|canvas_scope_mismatch/i, '项目服务未能写入当前画布，画布修改仍保留。'],
];

/** What a person is told when the canvas could not be stored. */
export function canvasSaveErrorMessage(error: unknown): string {
  const message = errorText(error);
  const known = KNOWN.find(([pattern]) => pattern.test(message));
  if (known) return known[1];
  // An empty message stays empty here, so the sentence then ends without a reason; a long one is
  // cut to 220 characters.
  const reason = message && `原因：${message.slice(0, MAX_REASON_LENGTH)}`;
  return `当前画布写入失败，修改仍保留。${reason}`;
}
