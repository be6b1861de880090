import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_CATALOG } from '../methods/agent-methods.ts';
import { createRequestTools } from './request-tools.ts';

const toolsFor = createRequestTools(() => AGENT_CATALOG);
const codeFor = (userText: string, method: string) =>
  toolsFor({ userText, provider: 'codex-cli' }).refusalOf(method)?.code;

test('what a request forbids, or isn’t about, is refused whatever its model was offered', () => {
  const cases: [userText: string, method: string, code: string | undefined][] = [
    ['切换到深色主题', 'settings.update', undefined],
    ['切换到深色主题', 'canvas.get', undefined],
    ['切换到深色主题', 'workspace.write', 'AGENT_TASK_TOOL_FORBIDDEN'],
    ['Switch to dark mode', 'video.generate', 'AGENT_TASK_TOOL_FORBIDDEN'],
    ['安装一个图片生成模型', 'model.source_download', undefined],
    ['安装一个图片生成模型', 'image.generate', 'AGENT_TASK_TOOL_FORBIDDEN'],
    ['把左边的卡片移到右边', 'workspace.write', undefined],
    ['只检查画布，不要修改', 'canvas.edit', 'AGENT_USER_MUTATION_FORBIDDEN'],
    ['只检查画布，不要修改', 'canvas.get', undefined],
    ['不要调用任何工具，解释一下转场', 'canvas.get', 'AGENT_TOOLS_FORBIDDEN'],
  ];
  for (const [userText, method, code] of cases) {
    assert.equal(codeFor(userText, method), code, `${userText}: ${method}`);
  }
});

test('what was looked for belongs to the request, and what the user adds counts', () => {
  const tools = toolsFor({ userText: 'Switch to dark mode', provider: 'codex-cli' });
  const code = (method: string) => tools.refusalOf(method)?.code;
  assert.equal(code('skill.toggle'), 'AGENT_TASK_TOOL_FORBIDDEN');
  tools.noteResult('tool.search', { tools: [{ method: 'skill.toggle' }] });
  assert.equal(code('skill.toggle'), undefined);
  assert.equal(code('image.generate'), 'AGENT_TASK_TOOL_FORBIDDEN');
  tools.noteRequest('Switch to dark mode\n再画一张海报');
  assert.equal(code('image.generate'), undefined);
  tools.noteRequest('Switch to dark mode\n不要调用任何工具');
  assert.equal(code('skill.toggle'), 'AGENT_TOOLS_FORBIDDEN');
  assert.equal(tools.allowsTools, false);
});

test('a model keeps the tools that it has begun to work with, unless its user forbids them', () => {
  const tools = toolsFor({ userText: '整理一下画布', provider: 'endpoint' });
  const names = () => tools.offered().map(({ method }) => method);
  const first = names();
  assert.ok(first.includes('canvas.arrange'));
  const others = AGENT_CATALOG.filter(({ method }) => !first.includes(method)).slice(0, 20);
  tools.noteResult('tool.search', { tools: others });
  tools.noteRequest('整理一下画布\n再画一张海报');
  const now = names();
  for (const method of [...first, ...others.map((tool) => tool.method), 'image.generate']) {
    assert.ok(now.includes(method), method);
  }
  tools.noteRequest('只检查画布，不要修改');
  assert.equal(names().includes('canvas.arrange'), false);
  tools.noteRequest('整理一下画布\n不要调用任何工具');
  assert.deepEqual(names(), []);
});
