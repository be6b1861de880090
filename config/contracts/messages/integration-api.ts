import type { MessageTable } from './message-table.ts';

/** What other programs of this machine hear. */
export const INTEGRATION_WORDS: MessageTable = {
  integration_scope_missing: ['外部集成令牌缺少 {scope} 权限', 'The token doesn’t allow {scope}'],
  integration_session_required: [
    '创建作用域令牌需要主会话令牌',
    'Only the token of the session makes others',
  ],
  integration_scopes_empty: ['至少需要一个有效 scope', 'Name at least one scope'],
  integration_tokens_full: ['外部集成令牌已达上限', 'There are too many tokens'],
  integration_operations_count: ['operations 必须包含 1-100 项', 'Send 1 to 100 operations'],
  integration_prompt_missing: ['prompt 不能为空', 'The prompt is empty'],
  integration_key_too_long: ['idempotencyKey 过长', 'The idempotencyKey is too long'],
  integration_tasks_full: ['外部集成任务已达保留上限', 'There are too many tasks'],
  integration_task_unknown: ['任务不存在', 'There is no such task'],
};
