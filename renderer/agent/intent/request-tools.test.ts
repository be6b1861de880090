/*
 * Checks what createRequestTools offers and refuses as a conversation goes on, against the real
 * catalogue. Requests are built by one shared factory, then steered with noteRequest and fed call
 * results with noteResult, and the tests read back refusalOf or the offered names. The names
 * learnt from results belong to the factory, so they carry over from one test to those after it,
 * and the order of the tests matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { AGENT_CATALOG } from '../methods/agent-methods.ts';
import { createRequestTools } from './request-tools.ts';

const toolsFor = createRequestTools(() => AGENT_CATALOG);
/**
 * This provider is offered the whole catalogue whatever the request says, so the refusal alone
 * holds a forbidden call back.
 */
const codeFor = (userText: string, method: string) =>
  toolsFor({ userText, provider: 'codex-cli' }).refusalOf(method)?.code;

test('what a request forbids is refused whatever its model was offered, and nothing else is', () => {
  // An undefined code means that the call goes through. Under a read-only request canvas.get still
  // does, but a ban on tools stops reads too.
  const cases: [userText: string, method: string, code: string | undefined][] = [
    ['切换到深色主题', 'workspace.write', undefined],
    ['Switch to dark mode', 'video.generate', undefined],
    ['把左边的卡片移到右边', 'workspace.write', undefined],
    ['只检查画布，不要修改', 'canvas.edit', 'AGENT_USER_MUTATION_FORBIDDEN'],
    ['只检查画布，不要修改', 'canvas.get', undefined],
    ['Read the script and translate it, but do not change the names', 'canvas.edit', undefined],
    ['不要调用任何工具，解释一下转场', 'canvas.get', 'AGENT_TOOLS_FORBIDDEN'],
  ];
  for (const [userText, method, code] of cases) {
    assert.equal(codeFor(userText, method), code, `${userText}: ${method}`);
  }
});

test('what was forbidden holds until the user takes it back', () => {
  const tools = toolsFor({ userText: 'Look at the canvas, do not change anything', provider: 'endpoint' });
  const isForbidden = () => tools.refusalOf('canvas.edit') !== undefined;
  assert.equal(isForbidden(), true);
  // noteRequest takes the whole request with its additions, not the addition alone, and works out
  // both prohibitions anew from it.
  const said = 'Look at the canvas, do not change anything\n\n[User steering update]\n';
  tools.noteRequest(`${said}And tell me which colours there are`);
  assert.equal(isForbidden(), true);
  tools.noteRequest(`${said}Now delete the empty cards`);
  assert.equal(isForbidden(), false);
  tools.noteRequest('Tidy up my canvas\n\n[User steering update]\nStop, do not change anything');
  assert.equal(isForbidden(), true);
});

test('a request that another window has begun keeps its tools', () => {
  const tools = toolsFor({ userText: '整理画布', provider: 'endpoint' });
  // Only these two fields of a run are read for what has served it, hence the cast of a fragment.
  const run = { providerToolNames: ['goal.list'], toolResults: [{ method: 'workflow.queue' }] };
  const names = tools.offered(run as unknown as AgentControllerRun).map(({ method }) => method);
  for (const method of ['goal.list', 'workflow.queue', 'canvas.arrange']) {
    assert.ok(names.includes(method), method);
  }
});

test('a model keeps the tools that it has begun to work with, unless its user forbids them', () => {
  const tools = toolsFor({ userText: '整理一下画布', provider: 'endpoint' });
  const names = () => tools.offered().map(({ method }) => method);
  const first = names();
  assert.ok(first.includes('canvas.arrange'));
  // Twenty stays below the 24 names that are kept; a longer slice could lose its oldest before the
  // next offer.
  const others = AGENT_CATALOG.filter(({ method }) => !first.includes(method)).slice(0, 20);
  tools.noteResult('tool.search', { tools: others });
  tools.noteRequest('整理一下画布\n再画一张海报');
  const now = names();
  for (const method of [...first, ...others.map((tool) => tool.method), 'image.generate']) {
    assert.ok(now.includes(method), method);
  }
  tools.noteRequest('只检查画布，不要修改');
  assert.equal(names().includes('canvas.arrange'), false);
  // A ban on tools empties the offer, even of tools already in use.
  tools.noteRequest('整理一下画布\n不要调用任何工具');
  assert.deepEqual(names(), []);
});

test('an editor that was put on the canvas can be worked with at the next turn', () => {
  // With 'codex-cli' the editor would be there from the start, and the first assertion would fail.
  const tools = toolsFor({ userText: 'Hello', provider: 'endpoint' });
  const hasEdit = () => tools.offered().some(({ method }) => method === 'project.edit');
  assert.equal(hasEdit(), false);
  tools.noteResult('plugin.instantiate', { ok: true, pluginId: 'clip-studio' });
  assert.equal(hasEdit(), true);
});

test('each stage of a film has the tools of its own work', () => {
  const tools = toolsFor({ userText: '做一支咖啡广告', provider: 'endpoint' });
  // The work of the stage is read as the current text, and the request itself only as what was
  // said earlier.
  const names = (work: string) => tools.offered(undefined, work).map(({ method }) => method);
  assert.ok(names('旁白、音效与音乐').includes('audio.generate'));
  assert.ok(names('按顺序放到时间线，调整节奏、字幕与声音，导出成片').includes('project.export'));
});
