// What a person adds while the agent talks reaches the same answer; what comes too late is answered next.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { SILENCE, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import {
  addAtOnceInChat,
  chooseStandIn,
  heardOf,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { until } from './until.ts';

/**
 * Scripts the answers of a model and checks where words end up that a person adds while an answer
 * is still running. All tests share one page and one endpoint, so requests are counted from where
 * they stood before the message. Where the moment matters, a promise between the pieces holds the
 * answer open until the page shows that the addition has arrived. The last test reloads the page
 * in the middle of an answer.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await browserCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
/**
 * What the person said in one request, in the order in which the endpoint got it; the newest words
 * are the last entry.
 */
const wordsOf = (at: number): string[] =>
  endpoint.requests[at]!.body.messages.filter(({ role }: { role: string }) => role === 'user').map(
    ({ content }: { content: string }) => content,
  );

const add = (text: string) => addAtOnceInChat(page, text);

test('talk hears what is added to it, and keeps what it had said', async () => {
  const heard = Promise.withResolvers<void>();
  // The first answer stops after 'Once upon' until `heard` is resolved, so the addition surely
  // falls into the middle of it. The second entry answers the request that carries the addition.
  endpoint.play({ pieces: ['Once upon', { until: heard.promise }, ' a time.'] }, { pieces: ['It rained.'] });
  const asked = endpoint.requests.length;
  await say('Tell me a story');
  await sees('Once upon');
  await add('Shorter, please');
  await sees('补充已接收');
  heard.resolve();
  await sees('It rained.');
  await sees('补充已应用');
  await sees('Once upon a time.');
  // One request for the story and one for the addition: if 4 had been made before, these have the
  // indexes 4 and 5, and the count is 6.
  assert.equal(endpoint.requests.length, asked + 2);
  assert.match(wordsOf(asked + 1).at(-1)!, /^The user has added this[\s\S]*Shorter, please/);
});

test('a call that was asked for before the last word is not made', async () => {
  const heard = Promise.withResolvers<void>();
  const look = toolCall('canvas.get', {}, 'before');
  // The pieces of the call come after the pause, so the model asks for the tool only when the
  // addition has already been received.
  endpoint.play(
    { ...look, pieces: ['Let me see', { until: heard.promise }, ...look.pieces!] },
    { pieces: ['Never mind.'] },
  );
  await say('What stands on the canvas?');
  await sees('Let me see');
  await add('Forget it');
  await sees('补充已接收');
  heard.resolve();
  await sees('Never mind.');
  // The call still gets a result, an error, so the model can tell that nothing was looked up.
  assert.equal(heardOf(endpoint, 'before').error, 'AGENT_STEERING_PENDING');
});

test('what is sent in the moment in which an answer ends is answered next', async () => {
  const ended = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['One', { until: ended.promise }, ' moment.'] }, { pieces: ['And a new answer.'] });
  const asked = endpoint.requests.length;
  await say('Tell me the time');
  await sees('One');
  // Until what it needs is looked up, the answer is there.
  await page.evaluate(() => {
    // A copy of the backend takes the real one's place, with a lookup that waits. `goOn` puts the
    // real one back before it releases the waiting call, so later lookups are not held.
    const backend = window.localBackend!;
    const held = Promise.withResolvers<void>();
    const skillCatalog: typeof backend.skillCatalog = async () => {
      Object.assign(window, { isLookedUp: true });
      await held.promise;
      return backend.skillCatalog!();
    };
    window.localBackend = { ...backend, skillCatalog };
    const goOn = () => {
      window.localBackend = backend;
      held.resolve();
    };
    Object.assign(window, { goOn });
  });
  await add('And the date?');
  // Only now is the addition on its way but not yet delivered. Ending the answer earlier would not
  // hit the gap that this test is about.
  await page.waitForFunction(() => 'isLookedUp' in window);
  ended.resolve();
  await page.waitForSelector('[data-agent-final-reply="true"] ::-p-text(One moment.)');
  await page.evaluate(() => (window as unknown as { goOn(): void }).goOn());
  await sees('And a new answer.');
  // The words arrive bare, without the sentence that introduces an addition to a running answer:
  // they are a question of their own.
  assert.equal(wordsOf(asked + 1).at(-1), 'And the date?');
  await until(async () => (await page.$('.chat-queue')) === null, 'an empty line');
});

test('a model without tools asks in words, and is answered in words', async () => {
  const params = { question: 'Which style?', options: ['Ink', 'Oil'] };
  // The question comes as plain text in JSON, not as a tool call, and still has to appear as one
  // that can be clicked.
  const question = JSON.stringify({ callId: 'style', method: 'agent.question', params });
  endpoint.play({ pieces: [question] }, { pieces: ['In ink, then.'] });
  await say('Write a short poem in the style that I like');
  await page.locator('.chat-question ::-p-text(Ink)').click();
  await page.locator('[data-action-ui-id="chat.question-answer"]:enabled').click();
  await sees('In ink, then.');
  // `slice(-1)` leaves one entry with `at` 0, so this reads the last request: of 9 requests, index
  // 9 - 1 - 0 = 8.
  const [heard] = endpoint.requests.slice(-1).map((_, at) => wordsOf(endpoint.requests.length - 1 - at));
  assert.match(heard!.join('\n'), /The user has answered your question style: "Ink"/);
});

test('words written into the field answer an open question', async () => {
  const params = { question: 'Which style?', options: ['Ink', 'Oil'] };
  endpoint.play(toolCall('agent.question', params, 'free'), { pieces: ['Charcoal it is.'] });
  await say('Write a poem about drawing in the style that I like');
  await page.waitForSelector('.chat-question');
  await add('Charcoal, please');
  await sees('Charcoal it is.');
  // The typed words come back as the result of the question's own call.
  assert.match(JSON.stringify(heardOf(endpoint, 'free')), /Charcoal, please/);
  assert.equal(await page.$('.chat-question'), null);
});

test('what was added to an answer that was cut off with its window can be sent again', async () => {
  endpoint.play({ pieces: ['Slowly', SILENCE, ' it grows.'] });
  await say('Tell me of a tree');
  await sees('Slowly');
  await add('And of a river');
  await sees('补充已接收');
  // A browser asks first while something isn't saved yet.
  page.on('dialog', (dialog) => void dialog.accept());
  await page.reload();
  // The reload closes what was on the page, so the chat is opened again before looking for the
  // addition.
  await openChat(page);
  await sees('And of a river');
  await sees('补充未被接收，可重新发送');
});
