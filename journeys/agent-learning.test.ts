// What stays of a conversation: wishes that hold later, and ways of working that become skills.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { beginConversation, chooseStandIn, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { until } from './until.ts';

const PROJECT = 'default';
/**
 * One endpoint and one application serve the three tests below, which run in the order they stand,
 * so each inherits the memories, cards and settings that the ones before it left behind.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const canvas = await applicationCanvas({ after });
await chooseStandIn(canvas.page, endpoint);
await openChat(canvas.page);

/**
 * Looks up canvas.page at each call. The first test puts another page there after its restart, and
 * a page kept in a constant would belong to the killed application.
 */
const toast = (text: string) => canvas.page.waitForSelector(`.ui-toast ::-p-text(${text})`);
const opened = () =>
  canvas.page.evaluate(async (projectId) => {
    const { document } = await window.localBackend!.projectOpen!({ projectId });
    return { title: document.title, memories: document.settings?.memoryEntries as { name: string }[] };
  }, PROJECT);

test('a lasting wish is remembered on its canvas, is no step of undo, and is known after a restart', async () => {
  const { page, setup } = canvas;
  endpoint.learn({
    memories: [{ scope: 'project', kind: 'preference', name: '画幅', body: '以后都用竖屏 9:16' }],
  });
  endpoint.play({ pieces: ['好的。'] });
  await sayInChat(page, '以后都用竖屏');
  await toast('已学习 1 条记忆');
  assert.deepEqual(
    (await opened()).memories.map(({ name }) => name),
    ['画幅'],
  );
  // No test has edited this canvas yet, so a canUndo of true could only come from storing the
  // memory.
  const steps = await page.evaluate(
    (projectId) => window.localBackend!.projectCanvasHistoryState!({ projectId }),
    PROJECT,
  );
  assert.equal((steps as { canUndo: boolean }).canUndo, false);

  await setup.kill();
  canvas.page = await setup.start();
  await canvas.page.waitForSelector('.canvas-view');
  await openChat(canvas.page);
  // A fresh conversation doesn't hold the wish among its own messages, so finding it in the
  // request below shows that it came out of the memory.
  await beginConversation(canvas.page);
  endpoint.play({ pieces: ['A poster.'] });
  await sayInChat(canvas.page, 'Draw me a poster');
  await seenInChat(canvas.page, 'A poster.');
  // The user typed only 以后都用竖屏. The 9:16 stands in the learned body alone, so matching it tells
  // the memory from a mere echo of the chat.
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /以后都用竖屏 9:16/);
});

test('a way of working becomes a skill when the user says so', async () => {
  const { page } = canvas;
  const content = '---\nname: shot-list\ndescription: Lists shots\n---\nRead the canvas first.';
  endpoint.learn({
    skill: { name: 'shot-list', description: 'Lists shots', files: [{ path: 'SKILL.md', content }] },
  });
  // The title serves as the call's id, too, which keeps the two calls below apart.
  const shot = (title: string) =>
    toolCall('canvas.edit', { operations: [{ op: 'addNode', node: { type: 'text', title } }] }, title);
  endpoint.play(shot('One'), shot('Two'), { pieces: ['Here is the list.'] });
  await sayInChat(page, 'List my shots');
  await seenInChat(page, 'Here is the list.');
  await toast('发现可复用能力');
  // Finds the button by its lack of an aria-label. Given one, it would no longer match, and this
  // would wait in vain.
  await page.locator('.ui-toast button:not([aria-label])').click();
  // Nothing holds before its user has seen what it says.
  await page.waitForSelector('[role="alertdialog"] ::-p-text(Read the canvas first.)');
  await page.locator('[role="alertdialog"] button ::-p-text(沉淀)').click();
  await toast('已沉淀 Skill「shot-list」');
  const read = () =>
    page.evaluate(() =>
      window.localBackend!.skillFileContent!({ name: 'shot-list', path: 'SKILL.md' }),
    ) as Promise<{ content: string }>;
  // Compared to the last character, front matter included: what is stored must be the text that
  // the user was shown.
  assert.equal((await read()).content, content);
});

test('switched off, nothing is asked beside the answer', async () => {
  const { page } = canvas;
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await page.locator('[data-action-ui-id="settings-memory"]').click();
  for (const key of ['autoMemoryFeedback', 'autoSkillCrystallization']) {
    // Matches only a switch that is on. One that was off already would let the wait run out
    // instead of being switched on by the click.
    await page.locator(`[data-action-ui-id="settings.memory.${key}"][aria-checked="true"]`).click();
  }
  await page.keyboard.press('Escape');
  await until(async () => !(await page.$('.settings-dialog')), 'the end of the settings');
  // The tests before have left asides of their own, so only the difference from here on counts.
  const before = endpoint.asides.length;
  endpoint.play(toolCall('canvas.get', {}, 'again'), { pieces: ['Nothing kept.'] });
  await sayInChat(page, 'Always use blue');
  await seenInChat(page, 'Nothing kept.');
  await page.waitForSelector('[data-action-ui-id="chat.send"]');
  // A whole second turn passes before the count is compared, so that something asked late, after
  // the first answer, would still be noticed.
  endpoint.play({ pieces: ['Still nothing.'] });
  await sayInChat(page, 'And red');
  await seenInChat(page, 'Still nothing.');
  assert.equal(endpoint.asides.length, before);
});
