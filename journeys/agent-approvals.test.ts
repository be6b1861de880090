// What the agent may only do when a person says so, with an endpoint on this machine that plays the model.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { openApplicationSetup } from './application-setup.ts';
import { openChat, sayInChat, seenInChat } from './chat.ts';

const CARD = '[data-action-ui-id="chat.approval"]';
const GENERIC = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
const PROJECT = 'default';
const storedIds = (page: Page) =>
  page.evaluate(async (projectId) => {
    const { document } = await window.localBackend!.projectOpen!({ projectId });
    return document.nodes.map(({ id }) => id);
  }, PROJECT);

const callOf = (method: string, params: object, id = `call_${Math.random().toString(36).slice(2)}`) => ({
  pieces: [{ call: { id, name: providerToolName(method), arguments: JSON.stringify(params) } }],
  finish: 'tool_calls',
});

test('a deletion names what goes with it, and waits for a word', async (context) => {
  const [endpoint, setup] = await Promise.all([startChatEndpoint(), openApplicationSetup()]);
  context.after(async () => {
    endpoint.close();
    await setup.close();
  });
  const page = await setup.start();
  const provider = {
    id: 'local-test',
    kind: 'local-http',
    label: 'Test',
    baseUrl: endpoint.baseUrl,
    model: 'stand-in',
    models: ['stand-in'],
  };
  await page.evaluate((given) => window.localBackend!.saveAgentProviderSettings!(given), provider);
  await openChat(page);
  const before = (await storedIds(page)).length;
  const cards = ['a', 'b', 'c', 'd', 'e'];
  const operations = [
    { op: 'addNode', node: { id: 'all', type: 'group', position: { x: 0, y: 0 }, title: 'The group' } },
    ...cards.map((id, at) => ({
      op: 'addNode',
      node: { id, type: 'text', position: { x: 40, y: 40 + at * 200 }, title: `Card ${id}`, parentId: 'all' },
    })),
    { op: 'addEdge', edge: { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b', ...GENERIC } },
  ];
  endpoint.play(callOf('canvas.edit', { operations }), { pieces: ['There they are.'] });
  await sayInChat(page, 'Make a group of five');
  await seenInChat(page, 'There they are.');
  assert.equal((await storedIds(page)).length, before + 6);

  const deletion = { operations: [{ op: 'deleteNode', nodeId: 'all' }] };
  endpoint.play(callOf('canvas.edit', deletion, 'call_delete'));
  await sayInChat(page, 'Delete the group');
  await page.waitForSelector(CARD);
  const named = await page.$$eval(`${CARD} li`, (items) => items.map(({ textContent }) => textContent));
  assert.deepEqual(named, ['The group', ...cards.map((id) => `Card ${id}`)]);
  await page.click('[data-action-ui-id="chat.approval-deny"]');
  await seenInChat(page, '工具操作未完成');
  assert.equal((await storedIds(page)).length, before + 6);
  endpoint.play('hello');
  await sayInChat(page, 'Why not?');
  await seenInChat(page, 'make today?');
  const heard = endpoint.requests
    .at(-1)!
    .body.messages.find(({ tool_call_id }: { tool_call_id?: string }) => tool_call_id === 'call_delete');
  assert.equal(JSON.parse(heard.content).error, 'APPROVAL_DECLINED');
});
