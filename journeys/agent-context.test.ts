// A long conversation: how much of it the model keeps in mind, and making it less.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, openChat, sayInChat, seenInChat } from './chat.ts';

const METER = '[data-action-ui-id="chat.context"]';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await browserCanvas({ after });

test('a person sees how full the conversation is, and shortens it', async () => {
  await chooseStandIn(page, endpoint);
  await openChat(page);
  // With nothing said yet there is no meter.
  assert.equal(await page.$(METER), null);
  // Each answer has about 11,000 characters (22 times 500), so twelve turns make some 132,000,
  // enough to be worth shortening.
  for (let turn = 1; turn <= 12; turn += 1) {
    endpoint.play({ pieces: [`Answer ${turn}: ${'A long story goes on. '.repeat(500)}`] });
    await sayInChat(page, `Tell me story ${turn}`);
    await seenInChat(page, `Answer ${turn}:`);
    // The send button comes back when the turn is over; without this wait the next message could
    // meet a running one.
    await page.waitForSelector('[data-action-ui-id="chat.send"]');
  }
  const label = await (await page.waitForSelector(METER))!.evaluate((meter) => meter.ariaLabel);
  assert.match(label!, /上下文已用 \d+%/);
  await page.click(METER);
  await page.locator('[data-action-ui-id="chat.context-compact"]:not([disabled])').click();
  const notice = await page.waitForSelector('.ui-toast ::-p-text(上下文已压缩)');
  // The notice gives the length before and after, with commas between thousands, which Number
  // cannot read. "12,345" is taken whole and becomes 12345.
  const lengths = (await notice!.evaluate(({ textContent }) => textContent))!.match(/[\d,]+/g)!;
  const [before, now] = lengths.map((length) => Number(length.replaceAll(',', '')));
  assert.ok(before! > now! && now! > 0, lengths.join(' → '));
});
