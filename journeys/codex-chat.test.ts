// A conversation with the Codex tool beside the canvas, with a program that plays it.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import { test } from 'node:test';
import { openApplicationSetup } from './application-setup.ts';
import { openChat, sayInChat, seenInChat } from './chat.ts';

const CODEX = { id: 'codex-cli', kind: 'cli', enabled: true, model: 'sees', enabledModels: ['sees'] };

test('Codex answers in the panel, changes the canvas, and goes on after a crash and a restart', async (context) => {
  const setup = await openApplicationSetup();
  context.after(() => setup.close());
  const log = join(setup.folder, 'codex.log');
  setup.environment.PATH = `${resolve(import.meta.dirname, '../stand-ins/codex/bin')}${delimiter}${process.env.PATH}`;
  setup.environment.CODEX_HOME = join(setup.folder, 'codex');
  setup.environment.CODEX_STAND_IN_LOG = log;
  const programs = () => readFileSync(log, 'utf8').match(/^conversation /gm)?.length;
  let page = await setup.start();
  const say = (text: string) => sayInChat(page, text);
  const sees = (text: string) => seenInChat(page, text);

  await page.evaluate(async (codex) => {
    const backend = window.localBackend!;
    await backend.agentProviderSettings!();
    await backend.saveAgentProviderSettings!(codex);
  }, CODEX);
  await openChat(page);
  await say('a cat');
  await sees('You said: a cat');
  const node = { id: 'note', type: 'text', position: { x: 40, y: 40 }, text: 'A' };
  await say(`use canvas.edit ${JSON.stringify({ operations: [{ op: 'addNode', node }] })}`);
  await page.waitForSelector('[data-node-id="note"]');
  await sees('Let me see.');
  await sees('The tool said true');
  await sees('编辑了画布节点');
  // It waits for the user's word meanwhile, and goes on with it.
  await say(`use canvas.edit ${JSON.stringify({ operations: [{ op: 'deleteNode', nodeId: 'note' }] })}`);
  await page.locator('[data-action-ui-id="chat.approval-deny"]').click();
  await sees('The tool said false');
  await page.waitForSelector('[data-node-id="note"]');
  // One more has given the conversation its name.
  assert.equal(programs(), 2);

  await say('wait');
  await sees('One moment');
  await page.click('[data-action-ui-id="chat.stop"]');
  await sees('用户停止了本次请求');
  await say('die');
  await sees('Codex 意外退出');
  await sees('Half an');

  await setup.kill();
  page = await setup.start();
  await openChat(page);
  await say('a dog');
  await sees('You said: a cat, use canvas.edit');
});

test('another command-line agent answers in the panel as well', async (context) => {
  const setup = await openApplicationSetup();
  context.after(() => setup.close());
  setup.environment.PATH = `${resolve(import.meta.dirname, '../stand-ins/antigravity/bin')}${delimiter}${process.env.PATH}`;
  const page = await setup.start();
  const agent = {
    id: 'antigravity-cli',
    kind: 'cli',
    enabled: true,
    model: 'swift',
    enabledModels: ['swift'],
  };
  await page.evaluate(async (chosen) => {
    const backend = window.localBackend!;
    await backend.agentProviderSettings!();
    await backend.saveAgentProviderSettings!(chosen);
  }, agent);
  await openChat(page);
  await sayInChat(page, 'a cat');
  await seenInChat(page, 'You said: a cat');
  await sayInChat(page, 'a dog');
  await seenInChat(page, 'You said: a cat, a dog');
  await sayInChat(page, 'die');
  await seenInChat(page, '命令行 Agent 意外退出');
});
