// What becomes of conversations when a window is killed, when two work on one, and when the project can't be written.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { lockWrites } from '../local-backend/files/test-write-lock.ts';
import { SILENCE } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import {
  addInChat,
  applicationWithModel,
  beginConversation,
  chooseInChat,
  isSaidInProject,
  openChat,
  sayInChat,
  seenInChat,
} from './chat.ts';
import { isConversationKept } from './kept-draft.ts';
import { openAnotherWindow } from './page-actions.ts';

/**
 * Drives the chat through a page against a scripted endpoint, and checks that messages, drafts,
 * queued messages and files outlast a killed window, a refused write, a second window and a change
 * of canvas. `page` is shared by both tests and changes on the way: whoever calls `setup.kill()`
 * has to put the page from `setup.start()` in its place and open the chat again before going on.
 * The second test takes over the page that the first one left and begins a conversation of its
 * own.
 */
const FIELD = '.chat-composer-text';

const { endpoint, setup, page: first } = await applicationWithModel({ after });
let page = first;
await openChat(page);

/** The project takes nothing from then on. */
const holdWrites = (isHeld: boolean) => {
  const projects = join(setup.folder, 'profile', 'Fabrio', 'projects');
  lockWrites(projects, isHeld, '-R');
};

test('nothing that was said or is waiting gets lost, whatever happens to the window', async (context) => {
  // The test ends with the writes still held. This gives them back, also when an assertion fails
  // halfway, so that the next test can write to the same project.
  context.after(() => holdWrites(false));
  endpoint.play({ pieces: ['Saved.'] });
  await sayInChat(page, 'first');
  await seenInChat(page, 'Saved.');
  // The first exchange has to be in the project before writes are held, or it would be caught by
  // the lock as well.
  await isSaidInProject(page, 'A talk with');

  // Killed right after a message was sent, with nothing of it in the project.
  holdWrites(true);
  endpoint.playTo('held back', { pieces: [SILENCE] });
  await sayInChat(page, 'held back');
  await page.click(FIELD);
  await page.keyboard.type('half a thought');
  // Both the sent message and the draft must be kept before the window is killed. The project
  // takes no writes here, so they have to be kept elsewhere.
  for (const text of ['held back', 'half a thought']) await isConversationKept(page, text);
  await setup.kill();
  // Given back before the restart, so that the message can still reach the project, which is
  // checked at the end of this step.
  holdWrites(false);
  page = await setup.start();
  await openChat(page);
  await seenInChat(page, 'held back');
  // Compared whole: the message that was sent must not come back as part of the draft.
  assert.equal(await page.$eval(FIELD, (field) => field.textContent), 'half a thought');
  await isSaidInProject(page, 'held back');

  // A draft that can't be saved stays in sight.
  holdWrites(true);
  await page.click(FIELD);
  await page.keyboard.type('!');
  await chooseInChat(page, '新建对话');
  await page.locator('.agent-chat ::-p-text(当前对话的草稿暂时无法保存，请稍后重试切换。)').wait();
  // A pattern instead of an equal text, because the field now holds the "!" as well.
  assert.match((await page.$eval(FIELD, (field) => field.textContent)) ?? '', /half a thought/);
});

test('two windows share a conversation, canvases have their own, and a message that fails waits', async () => {
  await beginConversation(page);

  // A second window only looks on.
  const watched = Promise.withResolvers<void>();
  // The promise holds the rest of the answer back, so the second window opens while "Once" is all
  // that has been said.
  endpoint.play({ pieces: ['Once', { until: watched.promise }, ' upon a time'] });
  await sayInChat(page, 'Tell me a story');
  await seenInChat(page, 'Once');
  const other = await openAnotherWindow(page);
  await other.waitForSelector('[data-action-ui-id="shell.workspace.toggle-conversation"]');
  await openChat(other);
  await seenInChat(other, 'Tell me a story');
  await other.locator('.agent-chat ::-p-text(另一个窗口正在使用这段对话)').wait();
  // Let go only after the notice was seen, since it speaks of a conversation that is in use at
  // that moment.
  watched.resolve();
  await seenInChat(page, 'upon a time');
  await seenInChat(other, 'upon a time');
  await other.close();

  // What can't be sent when its turn comes stays there, also after a restart.
  await page.locator('::-p-text(写文字)').click();
  await page.locator('[data-action-ui-id="canvas.text-node.add-to-chat"]').click();
  const written = Promise.withResolvers<void>();
  // Two answers for three messages: one for "Take your time", one for "and then this". The message
  // about the deleted text gets none.
  endpoint.play({ pieces: ['Slowly', { until: written.promise }, ' done'] }, { pieces: ['Last.'] });
  const asked = endpoint.requests.length;
  await page.waitForSelector('.chat-composer .chat-chip');
  // The first message goes without the reference. The same button adds it again below, for the
  // message that is to fail.
  await page.locator('.chat-composer [data-reference-remove]').click();
  await sayInChat(page, 'Take your time');
  await seenInChat(page, 'Slowly');
  await page.locator('[data-action-ui-id="canvas.text-node.add-to-chat"]').click();
  await page.waitForSelector('.chat-composer .chat-chip');
  for (const words of [' shorten it', 'and then this']) await addInChat(page, words);
  await page.waitForSelector('.chat-queue li:nth-child(2)');
  await page.locator('[data-action-ui-id="canvas.text-node.delete"]').click();
  // The text must be gone before the answer ends, or the waiting message could still be sent with
  // it.
  await page.waitForFunction(() => !document.querySelector('[data-node-id]'));
  written.resolve();
  await seenInChat(page, 'Last.');
  // The message that failed keeps its place in the queue and doesn't stop the one behind it, which
  // got "Last.".
  await page.waitForSelector('.chat-queue ::-p-text(shorten it)');
  assert.equal(endpoint.requests.length, asked + 2);
  await isSaidInProject(page, 'Last.');
  await setup.kill();
  page = await setup.start();
  await openChat(page);
  await page.waitForSelector('.chat-queue ::-p-text(shorten it)');

  // Files that are on their way arrive where they were asked for.
  const large = join(setup.folder, 'large.bin');
  // 60 MiB take a while to upload, which leaves time to change the conversation before the file
  // has arrived.
  writeFileSync(large, Buffer.alloc(60 * 1024 ** 2, 'b'));
  const shown = await page.$eval('.agent-chat-header h2', (heading) => heading.textContent);
  const files = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
  await files!.uploadFile(large);
  await beginConversation(page);
  // The file must not turn up in whichever conversation happens to be in sight.
  assert.equal(await page.$('.chat-composer .chat-chip'), null);
  await chooseInChat(page, shown!);
  await page.waitForSelector('.chat-composer .chat-chip ::-p-text(large.bin)');

  // A conversation of another canvas opens that canvas.
  const title = () => page.$eval('.agent-chat-header h2', (heading) => heading.textContent);
  const known = await title();
  await page.evaluate(async () => {
    const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
    await window.localBackend!.projectCanvasCreate!({ projectId, canvasId: 'second', displayName: 'Second' });
    window.dispatchEvent(new CustomEvent('quillion:canvas-open', { detail: { canvasId: 'second' } }));
  });
  await page.locator('.agent-chat ::-p-text(说出你想做的)').wait();
  await chooseInChat(page, known!);
  await seenInChat(page, 'Last.');
  // Still the two requests from before the restart: neither the new start nor the change of canvas
  // sent the waiting message.
  assert.equal(endpoint.requests.length, asked + 2, 'nothing is sent by itself');
});
