// Whether an answer ends later because the one before is learned from.
import { applicationCanvas } from '../journeys/canvas-page.ts';
import { chooseStandIn, openChat, sayInChat, seenInChat } from '../journeys/chat.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';

/**
 * A scripted endpoint plays answers of equal length to the chat in a real page, and each is timed
 * from just before sending until its last words are seen. Blocks with learning on and off
 * alternate, so a slow drift of the machine touches both sides. One answer goes ahead untimed. The
 * switches must be on at the start, because the first block doesn't set them.
 */
const BLOCKS = 4;
const ROUNDS = 7;
const WORDS = 60;
const PAUSE_MS = 15;

const ends: (() => Promise<void>)[] = [];
const endpoint = await startChatEndpoint();
const { page } = await applicationCanvas({ after: (end) => void ends.push(end) });
await chooseStandIn(page, endpoint);
await openChat(page);

async function answered(name: string): Promise<number> {
  const words = Array.from({ length: WORDS }, (_, index) => [{ wait: PAUSE_MS }, `word ${index} `]);
  // The 60 pauses of 15 ms alone come to 900 ms on either side. The last piece carries the name,
  // so the end of an earlier answer can't be taken for this one.
  endpoint.play({ pieces: [...words.flat(), `End of ${name}.`] });
  // Waiting for the button stays outside the clock, which starts just before the message is
  // entered.
  await page.waitForSelector('[data-action-ui-id="chat.send"]');
  const begun = performance.now();
  await sayInChat(page, `I always want it in blue, ${name}`);
  await seenInChat(page, `End of ${name}.`);
  return performance.now() - begun;
}
/** Both of its switches. */
async function switchLearning(isOn: boolean): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await page.locator('[data-action-ui-id="settings-memory"]').click();
  // The selector asks for the opposite state, so a click can't turn a switch the wrong way. A
  // switch that already stands as wanted isn't matched, so calls have to alternate.
  for (const key of ['autoMemoryFeedback', 'autoSkillCrystallization']) {
    await page.locator(`[data-action-ui-id="settings.memory.${key}"][aria-checked="${!isOn}"]`).click();
  }
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => !document.querySelector('.settings-dialog'));
}

const times: Record<'on' | 'off', number[]> = { on: [], off: [] };
await answered('the first one');
for (let block = 0; block < BLOCKS; block += 1) {
  for (const side of ['on', 'off'] as const) {
    // Skipped just once, for the first block with learning on.
    if (block > 0 || side === 'off') await switchLearning(side === 'on');
    for (let round = 0; round < ROUNDS; round += 1) {
      times[side].push(await answered(`${side} ${block} ${round}`));
    }
  }
}
/**
 * Sorts the given array in place. Of 4 × 7 = 28 times it takes index 14, the upper of the two in
 * the middle.
 */
const median = (values: number[]) => values.sort((one, other) => one - other)[values.length >> 1]!;
const [on, off] = [median(times.on), median(times.off)];
console.log(
  `an answer with learning ${on.toFixed(0)} ms, without ${off.toFixed(0)} ms, ratio ${(on / off).toFixed(2)}, aim 1.05`,
);
endpoint.close();
for (const end of ends) await end();
