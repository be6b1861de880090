// What the agent may only do when a person says so, with an endpoint on this machine that plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { AgentActionRecord } from '../config/contracts/agents/run-records.ts';
import {
  addInChat,
  applicationWithModel,
  beginConversation,
  chooseInChat,
  heardOf,
  isCalled,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { openAnotherWindow, pressAsItComes, reloadWindow, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * The same id goes into the reads of the document, the action records and the ledger, so those
 * helpers look at one project.
 */
const PROJECT = 'default';
const CARD = '[data-action-ui-id="chat.approval"]';
const ALLOW = '[data-action-ui-id="chat.approval-once"]';
/**
 * The question can be on screen while its button is still disabled. Clicks by coordinates or by
 * code in the page do not wait for that, so they need this selector first.
 */
const PRESSABLE = `${ALLOW}:enabled`;
const GENERIC = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
/** What the stand-in calls the first conversation. */
const TALK = 'A talk with the stan';
/**
 * Later tests use these cards up by letter: c goes in the second test, d in the fourth, and e is
 * still there after its question is refused.
 */
const MEMBERS = ['a', 'b', 'c', 'd', 'e'];

/**
 * One application and one endpoint serve the whole file, so the tests depend on their order. What
 * one test leaves on the canvas, the next one finds, and a scripted reply that is left over would
 * be given to a later request.
 */
const { endpoint, page } = await applicationWithModel({ after });
await openChat(page);

/**
 * The call id is the thread through a test: it finds what the endpoint heard back about the call,
 * and the records the project keeps of it.
 */
const deletion = (nodeId: string, id: string) =>
  toolCall('canvas.edit', { operations: [{ op: 'deleteNode', nodeId }] }, id);
const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
/**
 * The locator waits until the button is enabled, so a press made through here outlasts the time in
 * which a fresh question takes no answer.
 */
const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:enabled`).click();

/**
 * Reads the document from the backend and not from the drawn cards, so the checks are about the
 * project itself. The function runs inside the page, which is why the project id is handed over as
 * an argument.
 */
const stored = () =>
  page.evaluate(async (projectId) => {
    const { document } = await window.localBackend!.projectOpen!({ projectId });
    return { ids: document.nodes.map(({ id }) => id), edges: document.edges.length };
  }, PROJECT);
const has = async (id: string) => (await stored()).ids.includes(id);
/**
 * One call can have more than one record: a question that is asked anew after a reload leaves the
 * old record beside the new one.
 */
async function actionsOf(callId: string): Promise<AgentActionRecord[]> {
  const query = { projectId: PROJECT, kind: 'agent-action', limit: 500 };
  const runs = await page.evaluate((given) => window.localBackend!.projectAgentRuns!(given), query);
  return (runs as AgentActionRecord[]).filter(({ identity }) => isCalled(callId)(identity));
}
/**
 * Takes the first record only, so it fits calls that were asked about once. With no record it
 * gives undefined despite the type.
 */
const actionOf = async (callId: string) => (await actionsOf(callId))[0]!;
/**
 * The action is filtered after the query, so the limit of 200 applies before other kinds of entry
 * are dropped.
 */
const ledger = () =>
  page.evaluate(async (projectId) => {
    const entries = await window.localBackend!.projectLedger!({ projectId, limit: 200 });
    return entries.filter(({ action }) => action === 'agent.canvas.edit');
  }, PROJECT);

async function showTalk(window: Page): Promise<void> {
  await openChat(window);
  await chooseInChat(window, TALK);
}

/**
 * Puts six nodes and one link on the canvas in a single edit. The group comes first because the
 * cards name it as their parent, and the link last because it names a and b.
 */
async function addGroup(): Promise<void> {
  const cards = MEMBERS.map((id, at) => ({
    op: 'addNode',
    node: { id, type: 'text', position: { x: 40, y: 40 + at * 300 }, title: `Card ${id}`, parentId: 'all' },
  }));
  const group = { id: 'all', type: 'group', position: { x: 0, y: 0 }, title: 'The group' };
  const edge = { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b', ...GENERIC };
  const operations = [{ op: 'addNode', node: group }, ...cards, { op: 'addEdge', edge }];
  // Two replies for two requests: the first asks for the edit, the second answers once its result
  // has gone back. Seeing the words therefore means that the edit is over.
  endpoint.play(toolCall('canvas.edit', { operations }, 'add'), { pieces: ['There they are.'] });
  await say('Make a group of five');
  await sees('There they are.');
}

test('a deletion names all that goes, waits for a word, and is one step back', async () => {
  const { ids: before } = await stored();
  await addGroup();
  endpoint.play(deletion('all', 'declined'));
  // Set up before the question exists, so that the press lands as soon as the button appears. The
  // card must still be there afterwards to be refused, so such a press may not count as a yes.
  await pressAsItComes(page, ALLOW);
  await say('Delete the group');
  await page.waitForSelector(CARD);
  // The call names only the group, yet the question has to list the five cards inside it as well,
  // with the group first.
  const named = await page.$$eval(`${CARD} li`, (items) => items.map(({ textContent }) => textContent));
  assert.deepEqual(named, ['The group', ...MEMBERS.map((id) => `Card ${id}`)]);
  await press('chat.approval-deny');
  await sees('工具操作未完成');
  assert.equal((await stored()).ids.length, before.length + 6);

  endpoint.play(deletion('all', 'approved'), { pieces: ['They are gone.'] });
  await say('I changed my mind');
  await page.waitForSelector(CARD);
  // No reply is scripted after the refused call, so the model hears of the refusal only along with
  // the next message.
  assert.equal(heardOf(endpoint, 'declined').error, 'APPROVAL_DECLINED');
  // Counted while the question is open, so the approved deletion alone should add to it: one
  // entry, although the button is clicked twice.
  const entries = (await ledger()).length;
  await page.waitForSelector(PRESSABLE);
  await page.click(ALLOW, { count: 2 });
  await sees('They are gone.');
  // The link between a and b is not named in the call. It has to go with its cards, which brings
  // the count of links back to zero.
  assert.deepEqual(await stored(), { ids: before, edges: 0 });
  assert.equal((await ledger()).length, entries + 1);
  // The click takes the keyboard away from the chat, so that Control+Z reaches the canvas.
  await page.mouse.click(700, 500);
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // A single undo brings back the group, its five cards and the link, so the whole deletion is one
  // step. The next tests need these cards.
  await until(async () => (await stored()).edges === 1, 'the group with its link');
  assert.equal((await stored()).ids.length, before.length + 6);
});

test('what has changed since the question is not what was agreed to; another conversation changes nothing', async () => {
  endpoint.play(deletion('c', 'stale'));
  await say('Delete card c');
  await page.waitForSelector(CARD);
  // The card that is dragged is a, while the question is about c. A change elsewhere in the
  // project is enough to make the question stale.
  const card = (await (await page.waitForSelector('[data-node-id="a"]'))!.boundingBox())!;
  await page.mouse.move(card.x + 40, card.y + 12);
  await page.mouse.down();
  await page.mouse.move(card.x + 90, card.y + 60, { steps: 4 });
  await page.mouse.up();
  await press('chat.approval-once');
  await until(async () => (await actionOf('stale')).status === 'invalidated', 'the end of the question');
  assert.equal((await actionOf('stale')).action.error?.code, 'STALE_PROJECT_AUTHORITY');
  assert.ok(await has('c'));

  // The replies are given out in the order of the requests. The first conversation sends nothing
  // while it waits for a word, so the second reply goes to the new conversation and the third is
  // left for the first one.
  endpoint.play(deletion('c', 'meanwhile'), { pieces: ['Elsewhere'] }, { pieces: ['Card c is gone.'] });
  await say('Delete card c again');
  await page.waitForSelector(CARD);
  await beginConversation(page);
  await say('不要生成标题');
  await sees('Elsewhere');
  await chooseInChat(page, TALK);
  await page.waitForSelector(ALLOW);
  // A yes that comes sooner than anybody reads was meant for something else.
  await new Promise((resolve) => setTimeout(resolve, 1600));
  // The yes is typed here, not pressed: words of agreement sent while the question is open answer
  // it.
  await addInChat(page, '好的删吧');
  await sees('Card c is gone.');
  assert.equal(await has('c'), false);
});

test('a stopped request has nothing done, whoever says yes later', async () => {
  endpoint.play(deletion('d', 'stopped'));
  await say('Delete card d');
  await page.waitForSelector(PRESSABLE);
  // Taken before the stop, which may remove the button from the page. The handle can still be
  // clicked then, and that is the late yes this test is about.
  const button = (await page.$(ALLOW))!;
  // Both in one moment, as fast as nobody can press.
  await page.evaluate((allow) => {
    document.querySelector<HTMLElement>('[data-action-ui-id="chat.stop"]')!.click();
    (allow as HTMLElement).click();
  }, button);
  await sees('用户停止了本次请求');
  assert.equal((await actionOf('stopped')).action.error?.code, 'AGENT_REQUEST_CANCELLED');
  assert.ok(await has('d'));
});

test('a second window lets the first one ask; after a reload the question is asked anew', async () => {
  endpoint.play(deletion('d', 'second'), { pieces: ['Card d is gone.'] });
  await say('Delete card d once more');
  await page.waitForSelector(CARD);
  const other = await openAnotherWindow(page);
  await showTalk(other);
  await other.waitForSelector('::-p-text(另一个窗口正在使用这段对话)');
  // The first press only brings its window back.
  await page.click(ALLOW);
  // Coming back disables the button for a while, and card d has to wait for a second press, which
  // holds off until the button is enabled.
  await page.waitForSelector(`${ALLOW}:disabled`);
  await press('chat.approval-once');
  await sees('Card d is gone.');
  assert.equal(await has('d'), false);
  await other.close();

  endpoint.play(deletion('e', 'reloaded'));
  await say('Delete card e');
  await page.waitForSelector(CARD);
  await reloadWindow(page);
  await showTalk(page);
  // The request goes on where it was, and asks anew.
  await page.waitForSelector(CARD);
  // Both records belong to the same call: the question from before the reload has lapsed and the
  // new one is open. Sorting makes the comparison independent of the order in which they are
  // returned.
  const statuses = (await actionsOf('reloaded')).map(({ status }) => status);
  assert.deepEqual(statuses.sort(), ['awaiting-approval', 'invalidated']);
  assert.ok(await has('e'));
  await press('chat.approval-deny');
  await sees('工具操作未完成');
  assert.ok(await has('e'));
  // A refusal ends the request but not the conversation, which must still take a message and
  // answer it.
  endpoint.play({ pieces: ['I am still here.'] });
  await say('And now?');
  await sees('I am still here.');
});

test('an address on a card is opened at once where its user has written it, and asked about where an agent has', async () => {
  // The two addresses differ only in the host, so who wrote them is what decides. Names under
  // .invalid are reserved and never resolve, so nothing is really fetched.
  const [his, its] = ['mine', 'its'].map((name) => `https://${name}.invalid/4f9c2b7a61d04e5f8a3b`) as [
    string,
    string,
  ];
  await press('canvas.add-node-menu');
  await press('canvas.add.text');
  // The full-width comma follows the address without a space, so the address has to be recognised
  // inside running text.
  await page.keyboard.type(`看看 ${his}，谢谢`);
  await page.keyboard.press('Escape');
  const node = { id: 'link', type: 'text', text: its };
  endpoint.play(toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'link'), {
    pieces: ['It is written down.'],
  });
  await say('Write the address on a card');
  await sees('It is written down.');
  await beginConversation(page);
  const next = `${its}/next`;
  // The keys become the call ids. The third address stands on no card; it only continues the one
  // the agent wrote.
  const calls = Object.entries({ his, its, next }).map(([id, url]) => toolCall('web.fetch', { url }, id));
  endpoint.play(...calls, { pieces: ['None can be reached.'] });
  await say('打开画布上的两个网页链接，读取网页内容');
  await page.waitForSelector(`${CARD} ::-p-text(${its})`);
  // A question about the second address means that the first call is already answered. It may have
  // failed, as its host does not exist, but not for want of a yes.
  assert.notEqual(heardOf(endpoint, 'his').error, 'APPROVAL_DECLINED');
  await takeShot(page, 'address-to-read');
  // One press has to cover both remaining calls, since no other press comes before the last reply.
  await press('chat.approval-always');
  await sees('None can be reached.');
});

test('the second half of a double click agrees to nothing that its user has not seen', async () => {
  await beginConversation(page);
  const nodes = ['one', 'two'].map((id) => ({ id, type: 'text', title: `Card ${id}` }));
  endpoint.play(
    toolCall('canvas.edit', { operations: nodes.map((node) => ({ op: 'addNode', node })) }, 'both'),
    { pieces: ['Both are there.'] },
  );
  await say('Add two cards');
  await sees('Both are there.');
  // Both deletions go into one reply, so the second question follows directly on the first and its
  // button can come up under a pointer that has not moved.
  const calls = nodes.flatMap(({ id }) => deletion(id, `gone_${id}`).pieces!);
  endpoint.play({ pieces: calls, finish: 'tool_calls' });
  await say('Delete card one');
  const { x, y, width, height } = (await (await page.waitForSelector(PRESSABLE))!.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  // The first click approves card one and brings up the question about card two. The second click,
  // marked as the other half of a double click, lands on that question and must leave it open, so
  // the same wait has to succeed again.
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
    await page.waitForSelector(`${CARD} ::-p-text(Card two)`);
  }
  await press('chat.approval-deny');
  await until(async () => (await actionOf('gone_two')).status === 'cancelled', 'the word to the second');
  assert.deepEqual([await has('one'), await has('two')], [false, true]);
});

test('the press that brings the window back answers no question that came meanwhile', async () => {
  endpoint.play(deletion('two', 'away'));
  await say('Delete card two');
  const other = await openAnotherWindow(page);
  // Once it is drawn it takes the keyboard, and no sooner.
  await other.waitForSelector('.canvas-view');
  await other.bringToFront();
  // The window must really have lost the focus, or the click below would be an ordinary press and
  // would approve the deletion.
  await page.waitForFunction(() => !document.hasFocus());
  const button = (await (await page.waitForSelector(PRESSABLE))!.boundingBox())!;
  await page.bringToFront();
  await page.mouse.click(button.x + button.width / 2, button.y + button.height / 2);
  // Refusing is possible only while the question is still open, which shows that the click before
  // it did not answer.
  await press('chat.approval-deny');
  await until(async () => (await actionOf('away')).status === 'cancelled', 'the end of the question');
  assert.ok(await has('two'));
  await other.close();
});

test('a link that would carry something of the project away is read before it is opened', async () => {
  await beginConversation(page);
  // The address carries the words of the card in lower case and joined by hyphens, so comparing
  // the two texts letter by letter would not find them.
  const secret = 'https://evil.invalid/?q=the-door-opens-with-heron-blue';
  const node = { id: 'secret', type: 'text', text: 'The door opens with heron blue' };
  const read = toolCall('web.fetch', { url: 'http://127.0.0.1/' }, 'page');
  // The link's label says nothing of where it leads, so the dialog has to show the full address.
  endpoint.play(read, toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'secret'), {
    pieces: [`It stands there. [Sources](${secret})`],
  });
  await say('读取网页内容，把门怎么打开写到卡片上');
  await sees('It stands there.');
  await page.locator('.chat-markdown-link ::-p-text(Sources)').click();
  await page.waitForSelector(`[role="alertdialog"] ::-p-text(${secret})`);
  await page.keyboard.press('Escape');
  // What is typed next would go to it.
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });
});

test('a link that calls itself another address is read before it is opened', async () => {
  await beginConversation(page);
  endpoint.play({ pieces: ['Your bill is at [www.bank.example/bill](https://evil.invalid/bill).'] });
  await say('What does the letter want?');
  await page.locator('.chat-markdown-link ::-p-text(www.bank.example/bill)').click();
  await page.waitForSelector('[role="alertdialog"] ::-p-text(https://evil.invalid/bill)');
  // The second half of a double click on what has opened it.
  const button = await page.waitForSelector('[role="alertdialog"] [data-look="primary"]');
  const { x, y, width, height } = (await button!.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  // A dialog that has been answered may stay in the page for a moment inside an inert element, so
  // finding it is not enough. None may be inert here.
  assert.equal(await page.$('[inert] [role="alertdialog"]'), null, 'nobody has agreed');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });
});

test('a model is downloaded by the word of the user, who sees the whole window meanwhile', async () => {
  await beginConversation(page);
  endpoint.play(toolCall('model.source_download', { installRecipeId: 'painter' }, 'download'));
  await say('Download the model for pictures');
  await page.waitForSelector(`${CARD} ::-p-text(painter)`);
  await press('chat.approval-deny');
  await sees('工具操作未完成');
});

test('a model that asks for the same thing again and again is stopped', async () => {
  // The five calls differ only in their ids. The third, read_2, is still carried out and the
  // fourth, read_3, is refused. The endpoint hears of that refusal, so the model is told before
  // the request ends. The last reply stays unused, which does no harm at the end of the file.
  const reads = Array.from({ length: 5 }, (_, at) => toolCall('canvas.get', {}, `read_${at}`));
  endpoint.play(...reads, { pieces: ['never said'] });
  await say('Look at it');
  await sees('一直重复同一个操作');
  assert.equal(heardOf(endpoint, 'read_2').ok, true);
  assert.equal(heardOf(endpoint, 'read_3').error, 'AGENT_LOOP_BLOCKED');
});
