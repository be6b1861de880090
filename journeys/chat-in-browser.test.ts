// The chat in a browser, which has no files of the machine at hand and no keys.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';

/**
 * Sends files, a message that comes too early, and messages from two browsers at once, and looks
 * at what reaches the endpoint. The tests share one page, but each starts its own endpoint and
 * points the page at it with `chooseStandIn`, so the requests are counted from nothing each time.
 * The second window of a test is opened in private.
 */
const media = createTestMedia({ after });
const { setup, page } = await browserCanvas({ after });

test('files go along with a message in a browser, too', async (context) => {
  const endpoint = await startChatEndpoint();
  context.after(endpoint.close);
  await chooseStandIn(page, endpoint);
  await openChat(page);
  const note = join(media.folder, 'note.txt');
  writeFileSync(note, 'blue');
  const sea = media.picture('sea.png', 'color=blue:s=320x200');
  const input = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
  await input!.uploadFile(sea, note);
  // Both files have to be in the field before Enter, or the message would go with only part of
  // them.
  await page.waitForFunction(() => document.querySelectorAll('.chat-composer .chat-chip').length === 2);
  endpoint.play({ pieces: ['Blue.'] });
  await page.focus('.chat-composer-text');
  await page.keyboard.press('Enter');
  await seenInChat(page, 'Blue.');
  const { messages } = (await endpoint.request(1)).body;
  // The message has no words of its own: its text begins with the two names in the order of the
  // upload, and the picture itself goes along as a data URL.
  assert.match(messages.at(-1).content, /^@\[sea\.png\]@\[note\.txt\]/);
  assert.match(JSON.stringify(messages), /data:image/);
});

test('what is sent before it is known who may answer goes once it is', async (context) => {
  const endpoint = await startChatEndpoint();
  context.after(endpoint.close);
  await chooseStandIn(page, endpoint);
  endpoint.play({ pieces: ['Already here.'] });
  const hurried = await setup.open({
    inPrivate: true,
    watch: () => {
      // The original is taken out before it is replaced, so the new function doesn't call itself.
      const { fetch } = window;
      const { promise, resolve } = Promise.withResolvers<void>();
      Object.assign(window, { tellWhoMayAnswer: resolve });
      window.fetch = async (...request) => {
        const answer = await fetch(...request);
        // The request goes out at once and only its answer is held until `tellWhoMayAnswer` is
        // called. Other requests pass as usual.
        if (String(request[0]).includes('/api/agent/providers')) await promise;
        return answer;
      };
    },
  });
  await openChat(hurried);
  await sayInChat(hurried, 'Are you there?');
  // Nothing may go out while the providers are unknown; the message has to wait instead of
  // failing.
  assert.equal(endpoint.requests.length, 0);
  await hurried.evaluate('tellWhoMayAnswer()');
  await seenInChat(hurried, 'Already here.');
  await hurried.close();
});

test('who opens a conversation in another browser takes no request out of the hands of the first', async (context) => {
  const endpoint = await startChatEndpoint();
  context.after(endpoint.close);
  await chooseStandIn(page, endpoint);
  const node = { id: 'card', type: 'text', position: { x: 0, y: 0 }, title: 'Winter' };
  const { pieces = [] } = toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'add');
  const answer = Promise.withResolvers<void>();
  // Four requests in this order: the tool call, its result answered by "A card.", then "你好" and
  // "再见". The promise stands before the tool call, so the first request stays open while the other
  // window joins.
  endpoint.play(
    { pieces: [{ until: answer.promise }, ...pieces], finish: 'tool_calls' },
    { pieces: ['A card.'] },
    { pieces: ['Good morning.'] },
    { pieces: ['Good night.'] },
  );
  await sayInChat(page, 'Add a card');
  // The first request must have arrived before the next message is typed, or there would be
  // nothing for that one to wait for.
  await endpoint.request(1);
  // It waits for its turn.
  await page.click('.chat-composer-text');
  await page.keyboard.type('你好');
  await page.keyboard.press('Enter');
  const other = await setup.open({ inPrivate: true });
  await openChat(other);
  await other.waitForSelector('::-p-text(另一个窗口正在使用这段对话)');
  // What is sent here waits until the first window is done.
  await sayInChat(other, '再见');
  await other.waitForSelector('.chat-queue ::-p-text(再见)');
  // Let go only when one message waits in each window, so both have to be taken up after the tool
  // call.
  answer.resolve();
  for (const each of [page, other]) {
    await seenInChat(each, 'A card.');
    await seenInChat(each, 'Good morning.');
    await seenInChat(each, 'Good night.');
  }
  // A fifth request would mean that both windows had taken up the same work.
  assert.equal(endpoint.requests.length, 4);
  await other.waitForSelector('::-p-text(另一个窗口正在使用这段对话)', { hidden: true });
});
