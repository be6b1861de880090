// A request that has stopped goes on where it was, when its user says so. An endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { type ChatAnswer, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import {
  addAtOnceInChat,
  addInChat,
  addOtherModel,
  chooseModelInChat,
  chooseStandIn,
  newestRun,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
  verdict,
} from './chat.ts';
import { openAnotherWindow } from './page-actions.ts';
import { changeCanvas, nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const PROJECT = 'default';
/**
 * Finds the button that lets a stopped request go on, whatever its wording. It must be enabled, so
 * a button that has just been pressed and disabled does not match.
 */
const AGAIN = '.agent-chat > .assistant-error button:enabled';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await applicationCanvas({ after });
await chooseStandIn(page, endpoint);
await addOtherModel(page, endpoint);
await openChat(page);

const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
/** Below what was said. */
const isOffered = (text: string) => page.waitForSelector(`.agent-chat > * ::-p-text(${text})`);
const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:enabled`).click();
const titleOf = async (id: string) => (await nodesOf(page)).find((node) => node.id === id)?.data.title;
const newest = () => newestRun(page);
/**
 * Changes the title of the one card that is shared by the tests. The id names the tool call, so it
 * can be found again in what the model is sent.
 */
const retitle = (title: string, id: string) =>
  toolCall('canvas.edit', { operations: [{ op: 'updateNode', nodeId: 'card', data: { title } }] }, id);
/** What takes several steps is checked. */
const inTwoSteps = (title: string, id: string) => [retitle('Draft', `${id} first`), retitle(title, id)];
/**
 * A verdict that breaks off in the middle of a key. It is not valid JSON, so the check that
 * receives it has no result.
 */
const half: ChatAnswer = { pieces: ['{"kind":"final","outc'] };

const node = { id: 'card', type: 'text', position: { x: 0, y: 0 }, title: 'Winter' };
endpoint.play(toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'add'), {
  pieces: ['A card.'],
});
await say('Add a card');
await sees('A card.');

test('a request whose answer broke off goes on in itself, once, with all that is done', async () => {
  // The title is changed first. Then the answer begins, and the connection is cut after 200
  // milliseconds, so the request stops with one tool call already done.
  endpoint.play(retitle('Spring', 'spring'), { pieces: ['It is ', { wait: 200 }, { cut: true }] });
  await say('Change the title to Spring');
  await isOffered('这次请求的结果尚未确认');
  await isOffered('核对并继续原任务');
  const { requestId, status } = await newest();
  assert.equal(status, 'outcome-unknown');
  endpoint.play({ pieces: ['It is spring.'] });
  const asked = endpoint.requests.length;
  // A double click, which must still lead to one request. The count taken just before makes a
  // second one visible.
  await page.click(AGAIN, { count: 2 });
  await sees('It is spring.');
  await until(async () => (await newest()).status === 'completed', 'the end of the request');
  assert.equal(endpoint.requests.length, asked + 1);
  // The model has to be told what was already done, or it might change the title again.
  assert.match(JSON.stringify(endpoint.requests.at(-1)?.body), /replay no successful call.*spring/);
  const run = await newest();
  // The same request has gone on, not a new one, and it holds one tool result: the change of title
  // was not repeated.
  assert.deepEqual([run.requestId, run.toolResults?.length], [requestId, 1]);
});

test('a click in each of two windows goes on once', async () => {
  endpoint.play(retitle('May', 'may'), { pieces: ['It is ', { wait: 200 }, { cut: true }] });
  await say('Change the title to May');
  await isOffered('核对并继续原任务');
  const other = await openAnotherWindow(page);
  await other.waitForSelector('[data-action-ui-id="shell.workspace.toggle-conversation"]');
  await openChat(other);
  await other.waitForSelector(AGAIN);
  // Holds the answer open until both windows have pressed, so the request is still running when
  // the second press arrives.
  const pressed = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['It is ', { until: pressed.promise }, 'May.'] });
  const asked = endpoint.requests.length;
  // The first press may take the other window's button away before that is looked for.
  const buttons = await Promise.all([page, other].map((each) => each.waitForSelector(AGAIN)));
  // The click is called on the elements already in hand. It needs no second search and no window
  // in front, and it does not fail when one button has just been removed.
  await Promise.all(buttons.map((each) => each!.evaluate((button) => (button as HTMLButtonElement).click())));
  // Waits until the continued request has reached the model before its answer is let go.
  await endpoint.request(asked + 1);
  pressed.resolve();
  for (const each of [page, other]) await seenInChat(each, 'It is May.');
  await until(async () => (await newest()).status === 'completed', 'the end of the request');
  assert.equal(endpoint.requests.length, asked + 1);
  await other.close();
});

test('a check that could not be read is made again by itself, without tools', async () => {
  endpoint.play(...inTwoSteps('Summer', 'summer'), { pieces: ['It is summer.'] });
  // Three unreadable verdicts use up the checks that are made unasked, and then the user is
  // offered another. The fourth is kept for that press.
  endpoint.judge(half, half, half, verdict({ text: 'Summer it is.' }));
  await say('Change the title to Summer');
  await isOffered('继续核验已有结果');
  const [asked, checked] = [endpoint.requests.length, endpoint.reviews.length];
  await page.click(AGAIN);
  await sees('Summer it is.');
  // The work itself is not asked for again: the count of requests stays, and the count of checks
  // grows by one.
  assert.deepEqual([endpoint.requests.length, endpoint.reviews.length], [asked, checked + 1]);
  assert.equal(endpoint.reviews.at(-1)?.body.tools, undefined);
  assert.equal(await page.$(AGAIN), null);
});

test('with another service chosen it is said which one is needed, and nothing is sent', async () => {
  endpoint.play(...inTwoSteps('Autumn', 'autumn'), { pieces: ['It is autumn.'] });
  endpoint.judge(half, half, half, verdict({ text: 'Autumn it is.' }));
  await say('Change the title to Autumn');
  await isOffered('继续核验已有结果');
  const checked = endpoint.reviews.length;
  // The request was made with the other service. The press that follows must be turned down before
  // anything is sent, so the count of checks has to stay as it is.
  await chooseModelInChat(page, 'Other Model');
  await page.click(AGAIN);
  await sees('请切回');
  assert.equal(endpoint.reviews.length, checked);
  await chooseModelInChat(page, 'Stand In');
  // The refused press has used nothing up: the same button works once the first model is chosen
  // again.
  await page.click(AGAIN);
  await sees('Autumn it is.');
});

test('of three calls the last one runs only when the one before was allowed', async () => {
  // Puts three calls into one answer of the model: a new title, a deletion and another title. Each
  // toolCall is made for an answer of its own, so its call is given an index here, 0 to 2, that
  // keeps the three apart.
  const calls = (name: string) =>
    [
      retitle(`${name} 1`, `${name}-1`),
      toolCall('canvas.edit', { operations: [{ op: 'deleteNode', nodeId: `gone-${name}` }] }, `${name}-2`),
      retitle(`${name} 3`, `${name}-3`),
    ].flatMap(({ pieces = [] }, index) =>
      pieces.map((piece) =>
        typeof piece === 'object' && 'call' in piece ? { call: { ...piece.call, index } } : piece,
      ),
    );
  const operations = ['yes', 'no'].map((name, at) => ({
    op: 'addNode',
    node: { id: `gone-${name}`, type: 'text', position: { x: 400, y: at * 300 }, title: name },
  }));
  endpoint.play(toolCall('canvas.edit', { operations }, 'two'), { pieces: ['Two more.'] });
  await say('Add two cards');
  await sees('Two more.');
  endpoint.play({ pieces: calls('yes'), finish: 'tool_calls' }, { pieces: ['All three.'] });
  await say('Change the titles and delete a card');
  // The deletion in the middle waits for approval, and the last title waits behind it.
  await press('chat.approval-once');
  await sees('All three.');
  assert.equal(await titleOf('card'), 'yes 3');
  endpoint.play({ pieces: calls('no'), finish: 'tool_calls' });
  await say('Change the titles and delete the other card');
  await press('chat.approval-deny');
  await sees('工具操作未完成');
  // The first call ran before the question and stands. Had the third one run in spite of the
  // denial, the title would be "no 3".
  assert.equal(await titleOf('card'), 'no 1');
});

test('a goal pauses after its round, also by a word, and goes on when it may', async () => {
  // Keeps the first round from ending until the pause has been asked for.
  const paused = Promise.withResolvers<void>();
  endpoint.play(retitle('One', 'one'), { pieces: ['Round one ', { until: paused.promise }, 'ends.'] });
  // The goal is judged not yet reached, and two of its three rounds are left. Without the pause
  // the second would begin by itself.
  endpoint.judge(verdict({ verified: false, text: 'Another title' }));
  await say('/goal --rounds 3 A fine title');
  await page.waitForSelector('[data-action-ui-id="chat.goal"] ::-p-text(1/3)');
  await addInChat(page, '/goal pause');
  await page.waitForSelector('[data-action-ui-id="chat.goal-resume"]');
  paused.resolve();
  await page.waitForSelector('[data-action-ui-id="chat.goal"] ::-p-text(目标已暂停)');
  assert.equal((await newest()).pending?.kind, 'goal-paused');
  // An ordinary message gets its answer while the goal is paused, and does not set it going again.
  endpoint.play({ pieces: ['Something else.'] });
  await say('你好');
  await sees('Something else.');
  // What is added at once is for the goal, and waits with it.
  await page.waitForSelector('[data-action-ui-id="chat.goal"] ::-p-text(目标已暂停)');
  await addAtOnceInChat(page, 'In one word');
  await sees('补充已接收');
  endpoint.play(retitle('Two', 'two again'), { pieces: ['Round two.'] });
  endpoint.judge(verdict({ text: 'A fine title, at last.' }));
  // Only now does the second round run. It takes up the words that were added during the pause,
  // and the verdict then ends the goal.
  await press('chat.goal-resume');
  await sees('A fine title, at last.');
  await sees('补充已应用');
  assert.equal(await titleOf('card'), 'Two');
  await say('/goal status');
  await page.waitForSelector('.chat-composer ::-p-text(当前没有正在进行的目标)');
});

/** As it is set in the settings. */
const limit = (providerHttp: number | undefined) =>
  page.evaluate((most) => {
    const key = 'fabrio:application-settings:v1';
    const known = JSON.parse(localStorage.getItem(key) ?? '{}');
    const agentDispatchBudgetPolicy = most && {
      providerHttp: most,
      automaticRetries: 0,
      auxiliaryProviderRequests: 0,
    };
    // Without a number the policy is undefined, and JSON.stringify leaves such a key out. So
    // limit(undefined) removes the limit, and the other settings stay as they were.
    localStorage.setItem(key, JSON.stringify({ ...known, agentDispatchBudgetPolicy }));
  }, providerHttp);

test('within its limit a check that could not be read twice is made once more when its user allows it', async () => {
  await limit(9);
  endpoint.play(...inTwoSteps('Within', 'within'), { pieces: ['It is within.'] });
  // No retries are made by themselves under this limit. The first half goes to the check after the
  // work, the second to the first press, and the readable verdict to the second press.
  endpoint.judge(half, half, verdict({ text: 'Within, and checked.' }));
  await say('Change the title to Within');
  const checked = endpoint.reviews.length;
  await isOffered('继续核验已有结果');
  await page.click(AGAIN);
  // The button of the first offer may still be there for a moment after the press. Waiting for the
  // second check keeps the next press from landing on it.
  await until(() => endpoint.reviews.length >= checked + 2, 'the second check');
  await page.waitForSelector(AGAIN);
  await page.click(AGAIN);
  await sees('Within, and checked.');
  assert.equal((await newest()).verifierSupplement?.mode, 'within-original-budget');
});

test('a task that has used up its requests is checked once more when its user allows it', async () => {
  // Two changes of title and the closing answer take three requests, so none is left for the
  // check.
  await limit(3);
  endpoint.play(...inTwoSteps('Paid', 'paid'), { pieces: ['It is paid.'] });
  const checked = endpoint.reviews.length;
  await say('Change the title to Paid');
  await isOffered('追加最多2次核验已有结果');
  assert.equal(endpoint.reviews.length, checked);
  const { requestId, threadKey, sequence: expectedSequence } = await newest();
  // The same permission that the button gives, but asked for by a script in the page. The sequence
  // ties it to the state of the run as it was just read.
  const call = {
    projectId: PROJECT,
    requestId,
    threadKey,
    expectedSequence,
    additionalHttp: 1,
    model: 'stand-in',
  };
  // Returns the message of the error, or "given" if the call went through, which would then fail
  // the match below.
  const refused = () =>
    page.evaluate(
      (given) =>
        window.localBackend!.projectAuthorizeAgentVerifierSupplement!(given as never).then(
          () => 'given',
          (error: Error) => error.message,
        ),
      call,
    );
  // The keys with which it was written count for a while.
  await page.waitForFunction(() => !navigator.userActivation.isActive);
  assert.match(await refused(), /USER_INPUT_REQUIRED/);
  endpoint.judge(verdict({ text: 'Paid, and checked.' }));
  // A click through the browser counts as the user's own input, which the call from the script
  // lacked.
  await page.click(AGAIN);
  await sees('Paid, and checked.');
  const entries = await page.evaluate(
    (projectId) => window.localBackend!.projectLedger!({ projectId, limit: 40 }),
    PROJECT,
  );
  const isOwn = (payload: unknown) => (payload as { requestId?: string }).requestId === requestId;
  // The ledger also holds entries of other requests and other kinds, so it is narrowed to the
  // checks of this one.
  const named = entries.filter(
    ({ action, payload }) => action.startsWith('agent.verifier.') && isOwn(payload),
  );
  // One entry for the permission and one for the request it paid for. Both sides are sorted, so
  // their order in the ledger does not matter.
  assert.deepEqual(
    named.map(({ summary }) => summary).toSorted(),
    ['用户追加现有结果核验额度', '追加核验请求消耗'].toSorted(),
  );

  endpoint.play(...inTwoSteps('Changed', 'changed'), { pieces: ['It is changed.'] });
  await say('Change the title to Changed');
  await isOffered('追加最多2次核验已有结果');
  // The title is no longer the one that the answer speaks of, so a check would judge something
  // else than what was done.
  await changeCanvas(page, ({ nodes }) => ({
    nodes: nodes.map((each) =>
      each.id === 'card' ? { ...each, data: { ...each.data, title: 'By hand' } } : each,
    ),
  }));
  await page.click(AGAIN);
  await sees('画布在那之后有了改动');
  // The one check more belongs to the task before; for this one none was sent.
  assert.equal(endpoint.reviews.length, checked + 1);
  // The limit is kept in the settings of the page and would hold for whatever comes after.
  await limit(undefined);
});
