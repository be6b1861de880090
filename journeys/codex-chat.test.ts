// A conversation with the Codex tool beside the canvas, with a program that plays it.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import { after, test } from 'node:test';
import { openApplicationSetup } from './application-setup.ts';
import { beginConversation, chooseModelInChat, openChat, sayInChat, seenInChat } from './chat.ts';

const setup = await openApplicationSetup();
after(() => setup.close());
const log = join(setup.folder, 'codex.log');
const programsOf = (name: string) => resolve(import.meta.dirname, `../stand-ins/${name}/bin`);
Object.assign(setup.environment, {
  PATH: [programsOf('codex'), programsOf('antigravity'), process.env.PATH].join(delimiter),
  CODEX_HOME: join(setup.folder, 'codex'),
  CODEX_STAND_IN_LOG: log,
});
let page = await setup.start();

const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);

await page.evaluate(async () => {
  const backend = window.localBackend!;
  await backend.agentProviderSettings!();
  const agent = { kind: 'cli', enabled: true };
  // Each agent has a single enabled model; the second test picks `Swift` by its name in the chat.
  for (const [id, model] of [
    ['antigravity-cli', 'swift'],
    ['codex-cli', 'sees'],
  ]) {
    await backend.saveAgentProviderSettings!({ ...agent, id, model, enabledModels: [model] });
  }
});
await openChat(page);

test('Codex answers in the panel, changes the canvas, and goes on after a crash and a restart', async () => {
  // Counts the lines of the log that begin with `conversation `. Without any, match gives null and
  // the count is undefined.
  const programs = () => readFileSync(log, 'utf8').match(/^conversation /gm)?.length;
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
  // Denied, the tool reports false and the note is still on the canvas.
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
  // What had arrived before the program died stays readable beside the error.
  await sees('Half an');

  await setup.kill();
  page = await setup.start();
  await openChat(page);
  await say('a dog');
  // The answer begins with messages from before the crash, so the earlier conversation was handed
  // to the new program.
  await sees('You said: a cat, use canvas.edit');
});

// Uses the page that the first test left behind, but begins a conversation of its own: the answer
// to the second message lists only the two said here.
test('another command-line agent answers in the panel as well', async () => {
  await beginConversation(page);
  await chooseModelInChat(page, 'Swift');
  await say('a cat');
  await sees('You said: a cat');
  await say('a dog');
  await sees('You said: a cat, a dog');
  await say('die');
  await sees('命令行 Agent 意外退出');
});
