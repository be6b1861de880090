// A conversation with a small model: it goes on after a restart, and what doesn't fit or is refused is told in words.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { openApplicationSetup } from './application-setup.ts';
import { openChat, sayInChat, seenInChat } from './chat.ts';

test('a small model hears all that was said before, and never more than it can read', async (context) => {
  const [endpoint, setup] = await Promise.all([startChatEndpoint(), openApplicationSetup()]);
  context.after(async () => {
    endpoint.close();
    await setup.close();
  });
  let page = await setup.start();
  const own = {
    id: 'small',
    kind: 'local-http',
    label: 'Small',
    baseUrl: endpoint.baseUrl,
    model: 'stand-in',
  };
  const provider = { ...own, models: ['stand-in'], contextLength: 32_768 };
  await page.evaluate((given) => window.localBackend!.saveAgentProviderSettings!(given), provider);
  await openChat(page);
  endpoint.play({ pieces: ['A grey one.'] }, { pieces: ['Beside the cat.'] });
  await sayInChat(page, 'a cat');
  await seenInChat(page, 'A grey one.');
  const first = endpoint.requests[0]!.body.messages;

  // Killed, not closed, so the conversation must have been stored before any orderly end.
  await setup.kill();
  page = await setup.start();
  await openChat(page);
  await sayInChat(page, 'a dog');
  await seenInChat(page, 'Beside the cat.');
  // What stands on the canvas is told anew with each message.
  const said = (messages: readonly { role: string }[]) => messages.filter(({ role }) => role !== 'system');
  assert.deepEqual(said(endpoint.requests[1]!.body.messages), [
    ...said(first),
    { role: 'assistant', content: 'A grey one.' },
    { role: 'user', content: 'a dog' },
  ]);

  await page.click('.chat-composer-text');
  // 23 characters 4000 times, 92,000 in all, put in at once instead of key by key.
  await page.keyboard.sendCharacter('The sea is grey today. '.repeat(4000));
  await page.keyboard.press('Enter');
  await seenInChat(page, '当前用户要求与最新工具回执或图片超过可用上下文预算');
  // Still two requests: the long text was turned down before anything was sent.
  assert.equal(endpoint.requests.length, 2);

  // The endpoint's error repeats a key and an address. The chat may show the status, but neither
  // of these.
  const repeated = `${JSON.stringify({ apiKey: 'abc123' })} at https://gateway.example/v1`;
  endpoint.play({ status: 400, body: { error: { message: `bad request ${repeated}` } } });
  await sayInChat(page, 'a bird');
  await seenInChat(page, 'HTTP 400');
  const shown = await page.$eval('.agent-chat', (panel) => panel.textContent ?? '');
  assert.ok(!shown.includes('abc123') && !shown.includes('gateway.example'), shown);
});
