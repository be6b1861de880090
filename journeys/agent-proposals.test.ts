// What the agent proposes for the canvas and a person completes, with an endpoint on this machine that plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { openedProject } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Both tests work on the same canvas and the cards of the first stay there, so each compares with
 * what it found. The endpoint plays a tool call, the chat shows it for approval, and the test
 * completes, denies or agrees to it. What became of it is read from the opened project, not from
 * the drawn canvas. Every tool call has its own id, by which its result can be found among the
 * requests.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await applicationCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]`).click();
const nodes = async () => (await openedProject(page)).document.nodes;
const agree = (choice = 'once') => press(`chat.approval-${choice}`);

test('a card that is proposed becomes what its user makes of it', async () => {
  const before = await nodes();
  const proposal = { summary: 'An image of the harbour', prompt: 'A quiet harbour', title: 'Harbour' };
  // The second answer is used only after the approval, when the result of the tool goes back to
  // the model.
  endpoint.play(toolCall('canvas.add-node', proposal, 'c1'), { pieces: ['It is there.'] });
  await sayInChat(page, 'Suggest a card for the opening');
  // The fields have to be there before they can be changed.
  await page.waitForSelector('[data-action-ui-id="tool-confirm-param-ipAdapterWeight"]');
  await press('tool-confirm-param-type-option-video');
  await press('tool-confirm-param-ratio');
  await press('tool-confirm-param-ratio-option-9:16');
  await page.locator('textarea[data-action-ui-id="tool-confirm-param-prompt"]').fill('A harbour at night');
  await agree();
  await seenInChat(page, 'It is there.');
  assert.equal(heardOf(endpoint, 'c1').ok, true);
  // Relies on new cards being added at the end: whatever follows the earlier ones is new, and
  // there must be exactly one.
  const [added, ...others] = (await nodes()).slice(before.length);
  assert.equal(others.length, 0);
  const { type, data } = added!;
  assert.equal(type, 'video');
  // The title is left as proposed, while the prompt and the ratio are the user's. Duration and
  // sound were neither proposed nor touched, so they are filled in by the application.
  assert.partialDeepStrictEqual(data, {
    title: 'Harbour',
    prompt: 'A harbour at night',
    ratio: '9:16',
    duration: 5,
    enableAudio: true,
  });
});

test('a script is cut into its shots when its user agrees, and in one step back together', async () => {
  // Each mark opens a shot. The marks and the line break are gone from the prompts expected below.
  const text = '[镜头 1] 海边的清晨，薄雾。\n[镜头 2] 船工推船下水。';
  const node = {
    id: 'script',
    type: 'text',
    position: { x: 0, y: 900 },
    text,
    data: { generationMode: 'script' },
  };
  endpoint.play(toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'c2'), {
    pieces: ['Written.'],
  });
  await sayInChat(page, 'Add a short script');
  await seenInChat(page, 'Written.');
  // Counted with the script already there, so this is both the number after a denial and the one
  // to which undo must return.
  const before = (await nodes()).length;

  const split = { summary: 'Two shots, two cards' };
  // Just the call is queued, since the test waits for no closing text after the denial.
  endpoint.play(toolCall('canvas.split-script', split, 'c3'));
  await sayInChat(page, 'Split it into shots');
  await page.waitForSelector('.chat-approval ::-p-text(Two shots, two cards)');
  await agree('deny');
  // The count means something only once the denial has been taken in, which the vanished window
  // shows.
  await page.waitForSelector('.chat-approval', { hidden: true });
  assert.equal((await nodes()).length, before);

  endpoint.play(toolCall('canvas.split-script', split, 'c4'), { pieces: ['Cut.'] });
  await sayInChat(page, 'Split it into shots after all');
  await page.waitForSelector('.chat-approval');
  await agree();
  await seenInChat(page, 'Cut.');
  // Compared in order as well: the first shot has to be the first clip.
  const clips = (await nodes()).filter(({ type }) => type === 'clip');
  assert.deepEqual(
    clips.map(({ data }) => data.prompt),
    ['海边的清晨，薄雾。', '船工推船下水。'],
  );
  // Takes the focus out of the chat, so that the keys undo on the canvas and not in the text
  // field.
  await page.click('.canvas-view');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // The keys are pressed once, so all the cards of the split have to go in a single step.
  await until(async () => (await nodes()).length === before, 'the script alone');
});
