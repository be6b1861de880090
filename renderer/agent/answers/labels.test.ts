/*
 * Holds the wording that people read for tool methods, for their states and for failure codes, as
 * tables of input and expected text. Labels, activity phrases and failure titles are checked in
 * Chinese, and the last test sends labels through the English translation as questions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toolActivityPhrase, toolLabel } from '../../../config/contracts/agents/tool-words.ts';
import { translateText } from '../../i18n/translate.ts';
import { failureTitle } from './failure-title.ts';

test('actions are told in words, whatever their methods are called', () => {
  // Among the cases are names in capitals, names with a connector in front, and a missing method.
  // The name constructor is there because every plain object inherits a member of that name, which
  // a careless lookup would find; it must get the general label.
  const cases: [method: unknown, label: string][] = [
    ['workspace.write', '编辑文件'],
    ['workspace.read', '查看文件'],
    ['CANVAS.EDIT', '编辑画布节点'],
    ['connector.register', '更新连接器设置'],
    ['connector.web-notes.delete_page', '使用扩展工具'],
    ['connector.files.write_file', '编辑文件'],
    ['skill.install_package', '使用扩展工具'],
    ['web.fetch', '联网搜索'],
    ['node.create', '执行工具操作'],
    ['create_node', '添加画布节点'],
    ['read_image', '查看图片'],
    ['constructor', '执行工具操作'],
    [undefined, '执行工具操作'],
  ];
  for (const [method, label] of cases) assert.equal(toolLabel(method), label, String(method));
  // Both succeeded and done tell of something finished, while the label for web search stays as it
  // is when done.
  const phrases: [method: string, status: string, phrase: string][] = [
    ['canvas.edit', 'running', '正在编辑画布节点'],
    ['canvas.edit', 'succeeded', '编辑了画布节点'],
    ['workspace.read', 'done', '查看了文件'],
    ['image.generate', 'waiting-approval', '生成图片等待确认'],
    ['image.generate', 'outcome-unknown', '生成图片结果待核对'],
    ['web.search', 'done', '联网搜索'],
    ['web.search', 'cancelled', '联网搜索已取消'],
    ['web.search', 'rejected', '联网搜索未完成'],
  ];
  for (const [method, status, phrase] of phrases) assert.equal(toolActivityPhrase(method, status), phrase);
});

test('a failure is titled by the first thing that its code tells', () => {
  // Codes often hold several telling words. The first case has both CREDENTIAL and REJECTED and is
  // titled by the refusal, and AUTHORITY must not be taken for a missing authorization. The last
  // case shows that small letters are not recognised.
  const cases: [code: string, title: string][] = [
    ['AGENT_PROVIDER_CREDENTIAL_REJECTED', '服务商拒绝了本次访问'],
    ['AGENT_REQUEST_CANCELLED', '用户停止了本次请求'],
    ['WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED', '操作尚未获得授权'],
    ['AGENT_CREDENTIAL_MISSING', '模型凭据不可用'],
    ['STALE_PROJECT_AUTHORITY', 'Agent 执行未完成'],
    ['AGENT_SEND_FAILED', '模型请求未能完成'],
    ['AGENT_PROVIDER_TIMEOUT', '模型服务连接异常'],
    ['MEDIA_ROUTE_REQUIRED', '生成模型尚未配置'],
    ['AGENT_LOOP_BLOCKED', '重复执行保护已触发'],
    ['agent_loop_blocked', 'Agent 执行未完成'],
  ];
  for (const [code, title] of cases) assert.equal(failureTitle(code), title, code);
});

test('who is asked in English whether something may be done doesn’t read that it is done', () => {
  // The full-width question mark is part of the text to translate, so the whole question is looked
  // up and not the bare label.
  const asked = (method: string) => translateText('en', `${toolLabel(method)}？`);
  assert.equal(asked('model.source_download'), 'Download a model?');
  assert.equal(asked('connector.register'), 'Change connectors?');
});
