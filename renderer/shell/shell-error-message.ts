// What the user is told when an operation on a project or a canvas failed.
import { errorText } from '../../config/contracts/human-message.ts';
import { humanizeErrorMessage } from '../messages/error-messages.ts';

const CHANGED_MEANWHILE = '项目刚刚有新的改动，请再试一次。';
const UNAVAILABLE = '项目服务暂不可用，请稍后重试。';

const NO_RIGHT = '没有读写项目文件的权限，请检查后重试。';
const DAMAGED = '项目数据已损坏，无法打开。';
const SESSION_OVER = '本页的会话已过期，内容仍保留。请从 Fabrio 启动入口再次打开本页。';

const MESSAGES: ReadonlyMap<string, string> = new Map([
  ['PROJECT_CREATE_AUTHORITY_UNAVAILABLE', UNAVAILABLE],
  ['PROJECT_CREATE_RESULT_INVALID', '项目没有新建，请重试。'],
  ['PROJECT_RENAME_UNAVAILABLE', UNAVAILABLE],
  ['PROJECT_RENAME_CONFLICT', CHANGED_MEANWHILE],
  ['PROJECT_GROUP_UNAVAILABLE', UNAVAILABLE],
  ['PROJECT_GROUP_CONFLICT', CHANGED_MEANWHILE],
  ['project_name_invalid', '名称不能为空，最多 120 个字符。'],
  ['project_group_invalid', '分组名称最多 80 个字符。'],
  ['project_not_found', '项目已不存在。'],
  ['project_database_corrupt', DAMAGED],
  ['project_database_integrity_failed', DAMAGED],
  ['project_schema_version_unsupported', '此项目由更新版本的 Fabrio 保存，请更新后打开。'],
  ['ENOSPC', '磁盘空间不足，请释放空间后重试。'],
  ['EACCES', NO_RIGHT],
  ['EPERM', NO_RIGHT],
  ['EROFS', NO_RIGHT],
  ['project_maintenance_in_progress', '项目正在整理，请稍后重试。'],
  ['canvas_id_invalid', '项目标识过长，无法在其中新建创作页。'],
  ['canvas_not_found', '创作页已不存在。'],
  ['canvas_default_delete_unsupported', '项目的第一张创作页不能删除。'],
  ['local_backend_token_missing', SESSION_OVER],
  ['会话令牌无效', SESSION_OVER],
  ['Failed to fetch', UNAVAILABLE],
]);

export const shellErrorMessage = (error: unknown): string =>
  knownMessage(error) ?? humanizeErrorMessage(error);

/** Nothing for a failure that the shell has no words for. */
export function knownMessage(error: unknown): string | undefined {
  const text = errorText(error);
  return [...MESSAGES].find(([code]) => text.includes(code))?.[1];
}

/** Why a project does not open, where there is more to say than that its service can't be reached. */
export function openingTrouble(error: unknown): string | undefined {
  const known = knownMessage(error);
  return known === UNAVAILABLE ? undefined : known;
}

/** The user said no to a question; that needs no message. */
export const isCancelled = (error: unknown): boolean => /^PROJECT_[A-Z]+_CANCELLED$/.test(errorText(error));
