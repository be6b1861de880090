// A conversation beside the canvas, with an endpoint on this machine that plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { SILENCE } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import {
  addInChat,
  applicationWithModel,
  beginConversation,
  chooseInChat,
  heardOf,
  isSaidInProject,
  openChat,
  sayInChat,
  seenInChat,
} from './chat.ts';
import { until } from './until.ts';

const FIELD = '.chat-composer-text';
const { endpoint, setup, page: first } = await applicationWithModel({ after });
/**
 * Replaced when the application is started again. The helpers below read the variable at each
 * call, so they follow it to the new window.
 */
let page = first;
await openChat(page);

const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
/**
 * Counts the cards that are drawn, not those that are stored, so a check after an undo has to wait
 * for the canvas to catch up.
 */
const nodes = () => page.$$eval('[data-node-id]', (cards) => cards.length);

test('the agent answers beside the canvas, changes it, and can be stopped', async () => {
  endpoint.play('hello');
  await say('hello');
  await sees('What');
  await sees('make today?');
  const title = (text: string) => page.waitForSelector(`.agent-chat-header ::-p-text(${text})`);
  await title('A talk with the stan');

  const name = providerToolName('canvas.edit');
  const node = { id: 'note', type: 'text', position: { x: 40, y: 40 }, text: 'A' };
  // The arguments are written out as the text a provider would send, under the name the driver
  // gives the tool, so the whole way from the provider's call to the canvas is taken.
  const edit = JSON.stringify({ operations: [{ op: 'addNode', node }], action_description: 'Adds A' });
  endpoint.play(
    { pieces: [{ call: { id: 'call_1', name, arguments: edit } }], finish: 'tool_calls' },
    { pieces: ['The card is there.'] },
  );
  const before = await nodes();
  await say('Add a text node A');
  await page.waitForSelector('[data-node-id="note"]');
  await sees('The card is there.');
  // The second request carries the conversation so far, so both messages of the user must be in
  // it, each once and in order.
  const [, second] = endpoint.requests.map(({ body }) => body.messages);
  assert.deepEqual(
    second
      // What the workspace adds has a name.
      .filter(({ role, name }: { role: string; name?: string }) => role === 'user' && !name)
      .map(({ content }: { content: string }) => content),
    ['hello', 'Add a text node A'],
  );
  assert.equal(heardOf(endpoint, 'call_1').ok, true);
  await page.mouse.click(500, 600);
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await until(async () => (await nodes()) === before, 'the canvas as it was');

  // The silence keeps the reply open after its first words, so the stop meets an answer that is
  // still running.
  endpoint.play({ pieces: ['Once upon', SILENCE] });
  await say('Tell me a story');
  await sees('Once upon');
  // Requests are counted from one: the greeting is 1, the edit takes 2 and 3, and the story is 4.
  // The stop has to cut the connection, for which ended gives false.
  const { ended } = await endpoint.request(4);
  await page.click('[data-action-ui-id="chat.stop"]');
  assert.equal(await ended, false);
  await sees('用户停止了本次请求');

  endpoint.play({ pieces: ['Back then', SILENCE] });
  await say('Another one');
  await sees('Back then');
  const cut = await endpoint.request(5);
  // A killed application saves nothing more, so the words must have reached the project before
  // that.
  await isSaidInProject(page, 'Back then');
  await setup.kill();
  assert.equal(await cut.ended, false);
  page = await setup.start();
  await openChat(page);
  await sees('Once upon');
  await sees('Another one');
  await sees('本次回复的结果未知');
  assert.equal(endpoint.requests.length, 5, 'nothing is sent by itself');
  endpoint.play('hello');
  await say('hello again');
  await sees('make today?');
  // One writes on without looking for the field.
  await until(
    () => page.$eval(FIELD, (field) => field === document.activeElement),
    'the cursor in the field',
  );

  // Another conversation, while the first one is still being answered.
  const slow = Promise.withResolvers<void>();
  // The first reply stops half way until the promise is resolved, so the other conversation is
  // opened and answered in between. That the rest arrives shows that switching away did not end
  // it.
  endpoint.play({ pieces: ['Slowly', { until: slow.promise }, ' done'] }, { pieces: ['Quick'] });
  await say('Take your time');
  await sees('Slowly');
  await beginConversation(page);
  await say('不要生成标题');
  await sees('Quick');
  await page.click(FIELD);
  await page.keyboard.type('half a thought');
  await chooseInChat(page, 'A talk with the stan');
  slow.resolve();
  await sees('Slowly done');
  await chooseInChat(page, '新建创作对话');
  await sees('Quick');
  // What was typed but not sent belongs to its conversation and is still there on coming back.
  assert.equal(await page.$eval(FIELD, (field) => field.textContent), 'half a thought');

  // What is written meanwhile waits for its turn.
  const written = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['First', { until: written.promise }, ' done'] }, { pieces: ['Second done'] });
  const asked = endpoint.requests.length;
  // The first words join the draft that is still in the field and are sent at once. The other two
  // wait in the queue, where the third is then removed, so two requests are made and not three.
  for (const words of [' first', 'second', 'third']) await addInChat(page, words);
  await page.waitForSelector('.chat-queue li:nth-child(2)');
  await page.locator('.chat-queue li:nth-child(2) [data-action-ui-id="chat.queue-remove"]').click();
  await page.waitForSelector('.chat-queue li:nth-child(2)', { hidden: true });
  written.resolve();
  await sees('Second done');
  assert.equal(endpoint.requests.length, asked + 2);
  assert.equal(await page.$('.chat-queue'), null);
  await page.locator('[data-action-ui-id="chat.fork"]').click();
  await title('（分支）');
  await chooseInChat(page, '归档当前对话');
  // A header that is missing altogether passes as well, since the optional chain then gives
  // undefined.
  await page.waitForFunction(
    () => !document.querySelector('.agent-chat-header')?.textContent.includes('（分支'),
  );
});

test('half an edit and an unknown tool change nothing; a line that breaks keeps the words that came', async () => {
  await beginConversation(page);
  const before = await nodes();
  // The operation itself is complete, but the list and the object around it are never closed. A
  // reader that rescued the finished part would add a card here.
  const half = '{"operations":[{"op":"addNode","node":{"id":"half","type":"text"}}';
  const asks = (id: string, name: string, finish: string) => ({
    pieces: [{ call: { id, name, arguments: half } }],
    finish,
  });
  // Each failure goes back to the model as the result of its call, so the request runs on to the
  // third reply. The unknown tool gets the same broken arguments, yet the error is about its name.
  endpoint.play(
    asks('half', providerToolName('canvas.edit'), 'length'),
    asks('unknown', 'fb_system_format', 'tool_calls'),
    { pieces: ['Neither was done.'] },
  );
  await sayInChat(page, 'Add a text node');
  await seenInChat(page, 'Neither was done.');
  assert.match(JSON.stringify(heardOf(endpoint, 'half')), /cut off/);
  assert.match(JSON.stringify(heardOf(endpoint, 'unknown')), /unknown provider tool: fb_system_format/);
  assert.equal(await nodes(), before);

  const asked = endpoint.requests.length;
  endpoint.play('cut-after-a-word');
  await sayInChat(page, 'Tell me a story');
  await seenInChat(page, '本次回复的结果未知');
  await seenInChat(page, 'Once upon');
  // One request and no more: an answer that breaks off is not asked for again.
  assert.equal(endpoint.requests.length, asked + 1);
});
