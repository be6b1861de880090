// What becomes of conversations when a window is killed, when two work on one, and when the project can't be written.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { openApplicationSetup } from './application-setup.ts';
import { applicationWithModel, chooseStandIn, openChat, sayInChat, seenInChat } from './chat.ts';
import { openAnotherWindow } from './page-actions.ts';
import { until } from './until.ts';

const FIELD = '.chat-composer-text';

test('nothing that was said or is waiting gets lost, whatever happens to the window', async (context) => {
  const [endpoint, setup] = await Promise.all([startChatEndpoint(), openApplicationSetup()]);
  /** The project takes nothing from then on. */
  const holdWrites = (isHeld: boolean) => {
    const projects = join(setup.folder, 'profile', 'Fabrio', 'projects');
    execFileSync('chattr', ['-R', isHeld ? '+i' : '-i', projects]);
  };
  context.after(async () => {
    endpoint.close();
    holdWrites(false);
    await setup.close();
  });
  let page = await setup.start();
  await chooseStandIn(page, endpoint);
  await openChat(page);
  endpoint.play({ pieces: ['Saved.'] });
  await sayInChat(page, 'first');
  await seenInChat(page, 'Saved.');
  await until(
    () =>
      page.evaluate(async () => {
        const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
        const index = await window.localBackend!.projectAgentSessionIndex!({ projectId });
        return JSON.stringify(index).includes('A talk with');
      }),
    'the first words in the project',
  );

  // Killed a second after a message was sent, with nothing of it in the project.
  holdWrites(true);
  endpoint.play({ pieces: [{ wait: 60_000 }] });
  await sayInChat(page, 'held back');
  await page.click(FIELD);
  await page.keyboard.type('half a thought');
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await setup.kill();
  holdWrites(false);
  page = await setup.start();
  await openChat(page);
  await seenInChat(page, 'held back');
  assert.equal(await page.$eval(FIELD, (field) => field.textContent), 'half a thought');
  await until(
    () =>
      page.evaluate(async () => {
        const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
        const all = await window.localBackend!.projectAgentConversations!({ projectId });
        return JSON.stringify(all).includes('held back');
      }),
    'the words in the project',
  );

  // A draft that can't be saved stays in sight.
  holdWrites(true);
  await page.click(FIELD);
  await page.keyboard.type('!');
  await page.click('[data-action-ui-id="chat.threads"]');
  await page.locator('[role="menu"] ::-p-text(新建对话)').click();
  await page.locator('.agent-chat ::-p-text(当前对话的草稿暂时无法保存，请稍后重试切换。)').wait();
  assert.match((await page.$eval(FIELD, (field) => field.textContent)) ?? '', /half a thought/);
});

test('two windows share a conversation, canvases have their own, and a message that fails waits', async (context) => {
  const { endpoint, setup, page: before } = await applicationWithModel(context);
  let page = before;
  await openChat(page);

  // A second window only looks on.
  endpoint.play({ pieces: ['Once', { wait: 12_000 }, ' upon a time'] });
  await sayInChat(page, 'Tell me a story');
  await seenInChat(page, 'Once');
  const other = await openAnotherWindow(page);
  await other.waitForSelector('[data-action-ui-id="shell.workspace.toggle-conversation"]');
  await openChat(other);
  await seenInChat(other, 'Tell me a story');
  await other.locator('.agent-chat ::-p-text(另一个窗口正在使用这段对话)').wait();
  await seenInChat(page, 'upon a time');
  await seenInChat(other, 'upon a time');
  await other.close();

  // What can't be sent when its turn comes stays there, also after a restart.
  await page.locator('::-p-text(写文字)').click();
  await page.locator('[data-action-ui-id="canvas.text-node.add-to-chat"]').click();
  endpoint.play({ pieces: ['Slowly', { wait: 3000 }, ' done'] }, { pieces: ['Last.'] });
  await page.waitForSelector('.chat-composer .chat-chip');
  await page.locator('.chat-composer [data-reference-remove]').click();
  await sayInChat(page, 'Take your time');
  await seenInChat(page, 'Slowly');
  await page.click('[data-action-ui-id="canvas.text-node.add-to-chat"]');
  await page.waitForSelector('.chat-composer .chat-chip');
  for (const words of [' shorten it', 'and then this']) {
    await page.click(FIELD);
    await page.keyboard.type(words);
    await page.keyboard.press('Enter');
  }
  await page.waitForSelector('.chat-queue li:nth-child(2)');
  await page.click('[data-action-ui-id="canvas.text-node.delete"]');
  await seenInChat(page, 'Last.');
  await page.waitForSelector('.chat-queue ::-p-text(shorten it)');
  assert.equal(endpoint.requests.length, 3);
  await new Promise((resolve) => setTimeout(resolve, 1500));
  await setup.kill();
  page = await setup.start();
  await openChat(page);
  await page.waitForSelector('.chat-queue ::-p-text(shorten it)');
  await new Promise((resolve) => setTimeout(resolve, 500));
  assert.equal(endpoint.requests.length, 3);

  // Files that are on their way arrive where they were asked for.
  const large = join(setup.folder, 'large.bin');
  writeFileSync(large, Buffer.alloc(60 * 1024 ** 2, 'b'));
  const shown = await page.$eval('.agent-chat-header h2', (heading) => heading.textContent);
  const files = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
  await files!.uploadFile(large);
  const choose = async (entry: string) => {
    await page.click('[data-action-ui-id="chat.threads"]');
    await page.locator(`[role="menu"] ::-p-text(${entry})`).click();
  };
  await choose('新建对话');
  await page.locator('.agent-chat ::-p-text(说出你想做的)').wait();
  assert.equal(await page.$('.chat-composer .chat-chip'), null);
  await choose(shown!);
  await page.waitForSelector('.chat-composer .chat-chip ::-p-text(large.bin)');

  // A conversation of another canvas opens that canvas.
  const title = () => page.$eval('.agent-chat-header h2', (heading) => heading.textContent);
  const first = await title();
  await page.evaluate(async () => {
    const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
    await window.localBackend!.projectCanvasCreate!({ projectId, canvasId: 'second', displayName: 'Second' });
    window.dispatchEvent(new CustomEvent('quillion:canvas-open', { detail: { canvasId: 'second' } }));
  });
  await page.locator('.agent-chat ::-p-text(说出你想做的)').wait();
  await page.click('[data-action-ui-id="chat.threads"]');
  await page.locator(`[role="menu"] ::-p-text(${first})`).click();
  await seenInChat(page, 'Last.');
});
