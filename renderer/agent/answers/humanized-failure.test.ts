/*
 * Gives humanizeAgentFailureText raw codes, mixed texts and sentences it has made itself, and
 * checks the start or the core of what comes back. Several cases fit more than one pattern, so
 * they also hold the order in which the patterns are tried.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { humanizeAgentFailureText } from './humanized-failure.ts';

test('of whatever keeps a message from being sent, its writer reads what he can do', () => {
  const waits = humanizeAgentFailureText('HOME_REFERENCE_IMPORT_FAILED');
  // A text that has been through once comes out unchanged, so it does no harm to call it again on
  // what is already told.
  assert.equal(humanizeAgentFailureText(waits), waits);
  const cases: [given: string, told: RegExp][] = [
    ['HOME_REFERENCE_IMPORT_FAILED:ENOENT: no such file', /^参考文件无法读取/],
    ['HOME_REFERENCE_IMPORT_FAILED:revision_conflict', /^项目正在同步/],
    ['HOME_REFERENCE_IMPORT_FAILED:CHAT_ATTACHMENT_IMPORT_UNAVAILABLE', /素材导入服务暂时不可用/],
    ['HOME_REFERENCE_IMPORT_FAILED:something else', /^参考素材导入失败/],
    ['AGENT_STEER_REFERENCE_INVALID', /^补充消息仍保留。附件暂不可用/],
    // Only the code by itself: with more behind it, it is something else.
    ['AGENT_STEER_REFERENCE_INVALID: x', /^本次操作未能完成/],
    // It isn't about a stage, though its code could be read so.
    ['OUTCOME_RECONCILIATION_STAGE_RETRY', /^本次操作尚未完成确认/],
    ['CONVERSATION_CONTEXT_BLOCKED', /请重试加载当前工程/],
    ['CONVERSATION_CONTEXT_STALE', /仍在准备中/],
    ['已移除 12 个失效项目引用 (a, b)', /^已移除 12 个失效项目引用；/],
    ['画布操作的检查未通过', /^画布操作未通过校验/],
    ['尚未配置视频模型，去设置→生成模型', /^尚未配置视频模型，暂时无法/],
    ['需要 WORKSPACE_FULL_ACCESS_REQUIRED 权限', /允许完整操作/],
    ['对话记录暂时无法读取，请重试切换。', /^对话记录暂时无法读取，请重试切换。$/],
  ];
  for (const [given, told] of cases) {
    assert.match(humanizeAgentFailureText(given), told, given);
  }
  // With false as second argument even a known code comes back untouched.
  assert.equal(humanizeAgentFailureText('STAGE_RETRY', false), 'STAGE_RETRY');
});
