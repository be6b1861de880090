// An agent hands parts of its work to helpers.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { type SentRequest, SILENCE, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { until } from './until.ts';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page, setup } = await applicationCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

/**
 * Finds the id that stands at most 40 characters before the role. No brace may lie between them,
 * so the id of one helper is not paired with the role of another. Without a match the result is an
 * empty string.
 */
const childIn = (sent: string, role: string): string =>
  new RegExp(`(child_\\w+)[^{}]{0,40}${role}`).exec(sent)?.[1] ?? '';
const requestOf = (role: string): SentRequest | undefined =>
  endpoint.requests.find(({ body }) => JSON.stringify(body).includes(`acting as ${role}`));

test('helpers work at the same time and only read; one is stopped, and the other’s result is in the answer', async () => {
  const delegate = (role: string) =>
    toolCall('agent.delegate', { role, goal: `Look at the canvas as ${role}` }, `call_${role}`);
  // The Reader tries to change the canvas before it answers. The edit must be refused, and the
  // helper still has to finish with its result.
  endpoint.playTo('acting as Reader', toolCall('canvas.edit', { operations: [] }, 'edit'), {
    pieces: ['The canvas is empty.'],
  });
  endpoint.playTo('acting as Sleeper', { pieces: [SILENCE] });
  // The later replies are functions because the ids of the helpers are not known until both
  // delegate calls have been answered; they are then read from the request itself.
  endpoint.playTo(
    'Look at it with two helpers',
    delegate('Reader'),
    delegate('Sleeper'),
    (sent) => toolCall('agent.wait', { childId: childIn(sent, 'Reader') }, 'wait'),
    (sent) => toolCall('agent.child_cancel', { childId: childIn(sent, 'Sleeper') }, 'cancel'),
    { pieces: ['They found that the canvas is empty.'] },
  );
  await sayInChat(page, 'Look at it with two helpers: agent.delegate, agent.wait, agent.child_cancel');
  await seenInChat(page, 'They found that the canvas is empty.');
  const { result, settled } = JSON.parse(heardOf(endpoint, 'wait').result);
  assert.deepEqual([result, settled], ['The canvas is empty.', true]);
  assert.equal(heardOf(endpoint, 'edit').ok, false);
  const sleeper = await until(async () => requestOf('Sleeper'), 'the second helper');
  // The Sleeper's reply is nothing but silence, so its request does not come to a regular end, and
  // false is expected after the cancel.
  assert.equal(await sleeper!.ended, false);
  await seenInChat(page, 'Sleeper');
});

test('the application stays open while a helper works', async () => {
  // The silent helper keeps agent.wait open, so there is unfinished work when the window is asked
  // to close.
  endpoint.playTo('acting as Digger', { pieces: [SILENCE] });
  endpoint.playTo(
    'Let somebody dig',
    toolCall('agent.delegate', { role: 'Digger', goal: 'Look for a spade' }, 'digger'),
    (sent) => toolCall('agent.wait', { childId: childIn(sent, 'Digger') }, 'dug'),
  );
  await sayInChat(page, 'Let somebody dig: agent.delegate, agent.wait');
  await until(async () => requestOf('Digger'), 'the helper at work');
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  // Return confirms the first question and Escape turns down the second, which leaves the
  // application open.
  await setup.answer('退出前保存未完成', 'Escape');
  // Pressing stop in the same page shows that the application is still there and answers.
  await page.locator('[data-action-ui-id="chat.stop"]').click();
  await seenInChat(page, '用户停止了本次请求');
});
