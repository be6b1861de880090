// A request that changes something is taken to a verified answer, hears what is added meanwhile, and goes on after a crash. An
// endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { type ChatAnswer, SILENCE, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import {
  addAtOnceInChat,
  addOtherModel,
  beginConversation,
  chooseModelInChat,
  chooseStandIn,
  heardOf,
  isCalled,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
  verdict,
} from './chat.ts';
import { until } from './until.ts';

/**
 * The tests share this endpoint, one project and mostly one card, and run in the order they are
 * written. Titles, stored runs and request counts carry over, so later tests compare a count with
 * one taken just before.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page: first } = await browserCanvas({ after });
/**
 * Tests that restart put a new page here. `say`, `sees` and `press` read the variable when they
 * are called, so they follow the replacement, while a helper that kept `first` would talk to a
 * closed page.
 */
let page: Page = first;
await chooseStandIn(page, endpoint);
await addOtherModel(page, endpoint);
await openChat(page);

const AGAIN = '.agent-chat > .assistant-error button:enabled';
const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:enabled`).click();
/**
 * Asks the server and not the page, so a passing assertion means the edit has reached the project.
 * A node that does not exist makes this throw instead of giving undefined.
 */
const titleOf = async (id: string) => {
  const { document } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
  return (document.nodes.find((node) => node.id === id)!.data as { title?: string }).title;
};
/**
 * The tests count on the newest run standing first: `[0]` is taken for the request just made.
 */
const runs = async () =>
  (await setup.request('/api/agent/runs?projectId=default&kind=agent-controller')) as AgentControllerRun[];
/**
 * The id names the tool call, not the card. `heardOf` and `isResultOf` use it later to find what
 * came back for that very call, while the edit itself is aimed at the node `card`.
 */
const retitle = (title: string, id: string) =>
  toolCall('canvas.edit', { operations: [{ op: 'updateNode', nodeId: 'card', data: { title } }] }, id);

/** What takes several steps is checked. */
const inTwoSteps = (title: string, id: string) => [retitle('Draft', `${id} first`), retitle(title, id)];

// Three requests of growing weight: a greeting, a single edit, and an edit in two steps. Only the
// last calls for a verifier, so the count of reviews has to stay at zero through the first two.
test('work of several steps is checked before the answer counts; what is stored at once, and talk, is not', async () => {
  await setup.edit('/api/canvas/add-node', {
    node: { id: 'card', type: 'text', position: { x: 0, y: 0 }, data: { title: 'Winter', text: '' } },
  });
  endpoint.play('hello');
  await say('你好');
  await sees('make today?');
  assert.deepEqual([endpoint.requests.length, endpoint.reviews.length], [1, 0]);

  endpoint.play(retitle('秋天', 'at once'), { pieces: ['现在是秋天了。'] });
  await say('把标题改成 秋天');
  await sees('现在是秋天了。');
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
  // These are totals since the endpoint was started: one request for the greeting, then two for
  // the edit, first the turn that calls the tool and then the turn that speaks after its result.
  assert.deepEqual([endpoint.requests.length, endpoint.reviews.length], [3, 0]);

  // Answers queue up, here and in the next call of `play`. The request uses five turns: draft,
  // final title, claim, and then, after the first verdict sends it back, the reading and a second
  // claim.
  endpoint.play(...inTwoSteps('春天', 'spring'), { pieces: ['标题是春天了。'] });
  // The first verdict refuses, so the work goes on; the second ends it. In the order of the tool
  // results asserted below, positions 1 and 2 are the edit that set 春天 and the reading that
  // followed it.
  endpoint.judge(
    verdict({ verified: false, text: '还要读回标题' }),
    verdict({ text: '标题已改成“春天”。', evidenceIndexes: [1, 2] }),
  );
  endpoint.play(toolCall('canvas.get', {}, 'read'), { pieces: ['读回的标题是春天。'] });
  await say('把标题改成 春天');
  // These are the words of the second verdict, not those of the model, so seeing them shows that
  // the check has come to its end.
  await sees('标题已改成“春天”。');
  assert.equal(await titleOf('card'), '春天');
  const [run] = await runs();
  assert.equal(run?.status, 'completed');
  // The reading that the first verdict brought about lands in the same run as the two edits: being
  // sent back does not begin a new request.
  assert.deepEqual(
    run.toolResults?.map(({ method }) => method),
    ['canvas.edit', 'canvas.edit', 'canvas.get'],
  );
  const events = run.events.map(({ type }) => type);
  // Only the beginning is pinned. All that comes before the first turn of the model is settled in
  // this order, while later events may grow in number.
  assert.deepEqual(events.slice(0, 5), [
    'run.started',
    'creative-skill.resolved',
    'workflow.resolved',
    'media-agent.route.resolved',
    'route.selected',
  ]);
  // `find` gives the first call, the draft. Its fingerprint must stand among those kept for the
  // run, with the scope in front, as `request|` and then the fingerprint.
  const started = run.events.find(({ type }) => type === 'tool.started')?.detail;
  assert.deepEqual([started?.method, started?.loopScope], ['canvas.edit', 'request']);
  assert.ok(run.loopFingerprints?.includes(`request|${started?.fingerprint}`));
});

test('a verdict without its proof is sent back once; what was done stays', async () => {
  endpoint.play(...inTwoSteps('Summer', 'summer'), { pieces: ['It is summer.'] });
  // Only two edits were made, so position 99 points at nothing. The first such verdict is sent
  // back to the verifier and the second settles the request as unverified, which makes two reviews
  // and not three.
  endpoint.judge(verdict({ evidenceIndexes: [99] }), verdict({ evidenceIndexes: [99] }));
  const reviews = endpoint.reviews.length;
  await say('Change the title to Summer');
  await sees('尚未通过本轮核验');
  assert.equal(endpoint.reviews.length, reviews + 2);
  // Failing the check does not undo the edits: the title is the one from the second step.
  assert.equal(await titleOf('card'), 'Summer');

  // Who checks may not change anything.
  endpoint.play(...inTwoSteps('Autumn', 'autumn'), { pieces: ['It is autumn.'] });
  // The verifier first tries an edit of its own. The refusal goes back to it under the id
  // `forbidden`, after which it gives a proper verdict; had the edit passed, the title would be
  // Mine.
  endpoint.judge(retitle('Mine', 'forbidden'), verdict({ text: 'Autumn it is.' }));
  await say('Change the title to Autumn');
  await sees('Autumn it is.');
  assert.equal(heardOf(endpoint, 'forbidden').error, 'AGENT_TASK_TOOL_FORBIDDEN');
  assert.equal(await titleOf('card'), 'Autumn');
});

test('what is added while the agent works is heard by the same request', async () => {
  const added = Promise.withResolvers<void>();
  // The promise holds the answer open before the call for Red is sent, which leaves time to add
  // something. Taking the pieces out of `retitle` loses its finish, so that is given again here.
  endpoint.play(
    { pieces: [{ until: added.promise }, ...(retitle('Red', 'red').pieces ?? [])], finish: 'tool_calls' },
    retitle('Blue', 'blue'),
    { pieces: ['It is blue.'] },
  );
  const asked = endpoint.requests.length;
  await say('Change the title to Red');
  // What is said sooner goes along with the request.
  await endpoint.request(asked + 1);
  await addAtOnceInChat(page, '改用蓝色');
  await sees('补充已接收');
  // Released only after the page has confirmed the addition. Sooner, the call for Red could arrive
  // first and be carried out, and there would be nothing left to steer.
  added.resolve();
  await sees('It is blue.');
  await sees('补充已应用');
  assert.equal(await titleOf('card'), 'Blue');
  // Red was not carried out but answered with this error, so the model is asked again with the
  // addition in hand and plays Blue.
  assert.equal(heardOf(endpoint, 'red').error, 'AGENT_STEERING_PENDING');
});

// The same steering by another road: the message first goes into the queue of the composer and is
// then sent from there into the running request.
test('what waits is heard by the request at work when it is sent at once', async () => {
  const added = Promise.withResolvers<void>();
  endpoint.play(
    {
      pieces: [{ until: added.promise }, ...(retitle('Red', 'red again').pieces ?? [])],
      finish: 'tool_calls',
    },
    retitle('Blue', 'blue again'),
    { pieces: ['Blue once more.'] },
  );
  const asked = endpoint.requests.length;
  await say('Change the title to Red');
  // What is said sooner goes along with the request.
  await endpoint.request(asked + 1);
  await page.click('.chat-composer-text');
  // The @ opens a list of things to mention. The first Enter picks from it, the second sends the
  // message; waiting for the chip in between keeps the second from landing in the open list.
  await page.keyboard.type('还是用蓝色 @');
  await page.waitForSelector('.chat-mention');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chat-composer .chat-chip');
  await page.keyboard.press('Enter');
  await press('chat.queue-send');
  await page.waitForFunction(() => !document.querySelector('.chat-queue'));
  await sees('补充已接收');
  added.resolve();
  await sees('Blue once more.');
  assert.equal(heardOf(endpoint, 'red again').error, 'AGENT_STEERING_PENDING');
  // With all that it named; the line knows it as sent, also when its window closes now.
  await page.waitForSelector('.chat-messages .chat-sent');
  // Asked of the server until it is there, because the mark may be stored later than the page
  // shows the message.
  await until(async () => {
    const conversations = await setup.request('/api/agent/conversations?projectId=default');
    return JSON.stringify(conversations).includes('"queueItemId"');
  }, 'the mark of the line');
});

test('a question waits, also over a restart, and stands alone', async () => {
  const question = { question: 'Which style?', options: ['Ink', 'Oil'] };
  // A question side by side with an edit in one answer. Neither may take effect: the question is
  // refused for not being alone, and the title is still the Blue of the test before.
  const both = [toolCall('agent.question', question, 'beside'), retitle('Nothing', 'nothing')];
  // After the refusal the model asks again with the question as its only call, and that is the one
  // the user gets to see and answer.
  endpoint.play(
    {
      pieces: both.flatMap(({ pieces = [] }, index) => pieces.map((piece) => indexed(piece, index))),
      finish: 'tool_calls',
    },
    toolCall('agent.question', question, 'style'),
    retitle('Ink', 'ink'),
    { pieces: ['In ink.'] },
  );
  await say('Change the title to the style that I like');
  await page.waitForSelector('.chat-question ::-p-text(Which style?)');
  assert.equal(heardOf(endpoint, 'beside').error, 'AGENT_QUESTION_BATCH_REQUIRED_SINGLE');
  assert.equal(await titleOf('card'), 'Blue');
  // The page goes away with the question still open. The next one has to show it again and bring
  // the answer to the call `style`, from which the request goes on to Ink.
  await page.close();
  page = await setup.open();
  await openChat(page);
  await page.locator('.chat-question ::-p-text(Ink)').click();
  await press('chat.question-answer');
  await page.waitForSelector('[data-agent-final-reply="true"] ::-p-text(In ink.)');
  assert.equal(heardOf(endpoint, 'style').answer, 'Ink');
  // It stays in the conversation with its answer.
  await page.locator('[data-action-ui-id="chat-question-history-toggle"] button').click();
  await sees('你的回答：Ink');

  // One turn is enough here, since stopping while the question is open ends the request without
  // another answer from the model.
  endpoint.play(toolCall('agent.question', question, 'stopped'));
  await say('Change the title once more');
  await page.waitForSelector('.chat-question');
  await press('chat.stop');
  await sees('用户停止了本次请求');
  await sees('已中断');
  assert.equal(await page.$('.chat-question'), null);
});

/**
 * Calls in one streamed answer are told apart by their index, so pieces joined from several
 * answers must be numbered anew: for `[one, remove, three]` they become 0, 1 and 2. Pieces that
 * are no call, such as plain text, pass unchanged.
 */
const indexed = (piece: NonNullable<ChatAnswer['pieces']>[number], index: number) =>
  typeof piece === 'object' && 'call' in piece ? { call: { ...piece.call, index } } : piece;

// The deletion needs approval and stands in the middle, so the stop comes with one call before it
// and one behind it. All three must end up done, in their order, although the server dies in
// between.
test('calls that wait for their user go on over a restart where they were, each once', async () => {
  const gone = { id: 'gone', type: 'text', position: { x: 500, y: 0 }, data: { title: 'Gone', text: '' } };
  // A card of its own to delete, so that `card` is still there for the other two calls and for
  // later tests.
  await setup.edit('/api/canvas/add-node', { node: gone });
  const remove = toolCall('canvas.edit', { operations: [{ op: 'deleteNode', nodeId: 'gone' }] }, 'remove');
  const three = [retitle('One', 'one'), remove, retitle('Three', 'three')];
  endpoint.play({
    pieces: three.flatMap(({ pieces = [] }, index) => pieces.map((piece) => indexed(piece, index))),
    finish: 'tool_calls',
  });
  await say('Change the titles and delete a card');
  await page.waitForSelector('[data-action-ui-id="chat.approval-once"]:enabled');
  // Taken after the turn with the three calls has been asked for, so from here on only the closing
  // words may cost a request.
  const asked = endpoint.requests.length;
  // SIGKILL leaves the server no moment to save anything on its way out. What the next start knows
  // must have been written before.
  await setup.stopServer('SIGKILL');
  await page.close();
  await setup.startServer();
  endpoint.play({ pieces: ['All three.'] });
  page = await setup.open();
  await openChat(page);
  await press('chat.approval-once');
  await sees('All three.');
  assert.equal(await titleOf('card'), 'Three');
  // The results of all three calls go back to the model together. A request more would mean that
  // the turn with the calls had been asked for again.
  assert.equal(endpoint.requests.length, asked + 1);
  for (const id of ['one', 'remove', 'three']) assert.equal(heardOf(endpoint, id).ok, true, id);
  const [run] = await runs();
  // Positions 0, 1 and 2 show the order, and also that no call before the last was recorded twice:
  // a second `one` would push `remove` to 2.
  assert.deepEqual(
    ['one', 'remove', 'three'].map((id) => run?.toolResults?.findIndex(isCalled(id))),
    [0, 1, 2],
  );
});

test('thoughts, words and actions stand in the order in which they came, also after a restart', async () => {
  // The test before ends with its results, not with the end of its run. Without this wait the next
  // message could reach a request that is still at work.
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request before');
  // Taken apart so that a thought and a sentence can be put before the call within one and the
  // same answer.
  const { pieces = [], finish } = retitle('Frost', 'frost');
  endpoint.play(
    { pieces: [{ reasoning: 'It is cold there.' }, 'First its name.', ...pieces], finish: finish! },
    retitle('Frost', 'frost again'),
    { pieces: ['It has its name.'] },
  );
  endpoint.judge(verdict({ text: 'The card is called Frost.', evidenceIndexes: [0] }));
  await say('Change the title to Frost');
  await sees('The card is called Frost.');
  const order = () =>
    page.$$eval('.chat-turn-virtual-item', (turns) => {
      // Keeps only what follows the last message that contains the request. The +1 leaves out the
      // message itself.
      const texts = turns.map(({ textContent }) => textContent ?? '');
      return texts.slice(texts.findLastIndex((text) => text.includes('Change the title to Frost')) + 1);
    });
  // Its check has said the last words anew.
  const expected = ['It is cold there.', 'First its name.', '编辑了画布节点', 'The card is called Frost.'];
  // The equal length matters as much as the texts: `It has its name.` left beside the verdict
  // would make five entries, and so would a second entry for the second edit, as both edits share
  // one.
  const isInOrder = (texts: string[]) =>
    texts.length === expected.length && texts.every((text, at) => text.includes(expected[at]!));
  await until(async () => isInOrder(await order()), 'all of it in its order');
  await page.close();
  page = await setup.open();
  await openChat(page);
  await sees('The card is called Frost.');
  await until(async () => isInOrder(await order()), 'the same order after a restart');
});

// Elsewhere the words of the verdict take the place of the model's last ones. Here the model's
// text is itself what was asked for, so the short verdict must not push it out.
test('a text that was asked for is shown whole, though its check says little', async () => {
  endpoint.play({ pieces: ['Scene 1: rain on a window. Scene 2: the window opens.'] });
  endpoint.judge(verdict({ text: 'The script is complete.', evidenceIndexes: [] }));
  await say('Write a script for a short film about rain');
  // Waits for the end first, because the text could also be seen while it streams in, before the
  // check had a chance to replace it.
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
  await sees('the window opens');
});

test('a goal is worked on in rounds, and ends with them', async () => {
  const asked = endpoint.requests.length;
  // Zero rounds are turned down in the composer, before anything is sent, which the unchanged
  // count below shows.
  await say('/goal --rounds 0 x');
  await page.waitForSelector('.chat-composer ::-p-text(请填写目标)');
  assert.equal(endpoint.requests.length, asked);
  // The refused text is still in the composer and has to be cleared, or the next command would be
  // typed onto its end.
  await page.click('.chat-composer-text');
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.press('Backspace');
  // Each round takes two turns, an edit and a claim, and then one verdict. Both verdicts refuse,
  // so with a limit of 2 the goal stops after B and leaves that title in place.
  endpoint.play(retitle('A', 'a'), { pieces: ['A it is.'] }, retitle('B', 'b'), { pieces: ['B it is.'] });
  endpoint.judge(
    verdict({ verified: false, text: 'More' }),
    verdict({ verified: false, text: 'Still more' }),
  );
  await say('/goal --rounds 2 A perfect title');
  await sees('已达到目标轮数上限');
  assert.equal(await titleOf('card'), 'B');
});

test('only a verifier gives a verdict, whatever a card says', async () => {
  const reviews = endpoint.reviews.length;
  // The second turn is the agent at work giving itself a verdict in the verifier's own form. It
  // must not count: a real review still takes place, and its words are the ones shown.
  endpoint.play(toolCall('canvas.get', {}, 'look'), verdict({ text: 'All is well.' }));
  endpoint.judge(verdict({ text: 'Checked by myself.' }));
  await say('Change the title as the card says');
  await sees('Checked by myself.');
  assert.equal(endpoint.reviews.length, reviews + 1);
});

/** From that step of a request on, none gets into the project, as on a full disk. */
async function whileUnwritable(from: string, work: () => Promise<unknown>): Promise<void> {
  // The function runs in the browser and cannot see variables of this test, so the event type is
  // handed over as an argument.
  await page.evaluate((type) => {
    const backend = window.localBackend!;
    // Stays true once it is set. A disk that is full remains full, so every step after the chosen
    // one fails, too.
    let isFull = false;
    const projectCheckpointAgentController: typeof backend.projectCheckpointAgentController = (step) => {
      // A long run tells its last event alone.
      const { event, events = [] } = (
        step as unknown as { run: Partial<AgentControllerRun> & { event?: Event } }
      ).run;
      // Looks at the newest event of the step: the lone one if there is one, otherwise the last of
      // the list. The step that carries it is already refused, as the error is thrown before the
      // real backend is called.
      isFull ||= (event ?? events.at(-1))?.type === type;
      if (isFull) throw new Error('ENOSPC: no space left');
      return backend.projectCheckpointAgentController!(step);
    };
    // The real backend is put aside on the window, since the second `evaluate` below is a function
    // of its own and shares no variables with this one.
    Object.assign(window, { whole: backend });
    window.localBackend = { ...backend, projectCheckpointAgentController };
  }, from);
  await work();
  // The writing is mended only after the page has given up and offers its button. Mended sooner, a
  // step could still get through and the failure would not be seen.
  await page.waitForSelector(AGAIN);
  await sees('项目进度保存暂时失败');
  await page.evaluate(() => {
    window.localBackend = (window as unknown as { whole: typeof window.localBackend }).whole!;
  });
}

test('where the project cannot be written nothing more is begun, and the next message goes on', async () => {
  // Read rather than written down, so the test does not depend on which title the one before has
  // left.
  const title = await titleOf('card');
  await whileUnwritable('run.started', async () => {
    endpoint.play(retitle('Never', 'never'));
    await say('Change the title to Never');
  });
  assert.equal(await titleOf('card'), title);
  endpoint.play(retitle('Again', 'again'), { pieces: ['Again.'] });
  await say('Change the title to Again');
  // The title changes before the request is over; the wait after it keeps the next test from
  // starting beside a running one.
  await until(async () => (await titleOf('card')) === 'Again', 'the next title');
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
});

test('once it can be written the same request goes on with the step that waited', async () => {
  // Fails at the storing of the result, when the edit itself has been done. That is why the title
  // is already Autumn below, although the request has stopped.
  await whileUnwritable('tool.result', async () => {
    endpoint.play(retitle('Autumn', 'autumn'));
    await say('Change the title to Autumn');
  });
  assert.equal(await titleOf('card'), 'Autumn');
  // Only closing words are played. The request has to go on with the result it already holds,
  // which the single tool result below confirms.
  endpoint.play({ pieces: ['Autumn, as it was to be.'] });
  await page.locator(AGAIN).click();
  await sees('Autumn, as it was to be.');
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
  const { events, toolResults } = (await runs())[0]!;
  assert.equal(toolResults?.length, 1);
  // Numbers must run from 1 without a gap or a repeat, so five events have 1, 2, 3, 4, 5. A step
  // tried twice must not leave its number twice.
  assert.deepEqual(
    events.map(({ sequence }) => sequence),
    events.map((_, index) => index + 1),
  );
});

test('after a crash a request goes on from its last step, once', async () => {
  // The second turn begins to speak and then falls silent, so the request is still open when the
  // server is killed.
  endpoint.play(retitle('Half', 'half'), { pieces: ['Half ', SILENCE] });
  await say('Change the title to Half');
  await sees('Half');
  await until(async () => (await titleOf('card')) === 'Half', 'the first half');
  // The last request carrying the result of `half` proves that the edit is finished and the second
  // turn has begun. Killing earlier would test another point of the run.
  await until(() => endpoint.requests.at(-1)?.body.messages.some(isResultOf('half')), 'the second turn');
  await setup.stopServer('SIGKILL');
  await page.close();
  await setup.startServer();
  endpoint.play({ pieces: ['All of it.'] });
  const asked = endpoint.requests.length;
  // Two windows, and both would like to go on with it.
  for (let windows = 0; windows < 2; windows += 1) {
    // The first window stays open while the second comes; `page` ends up as the second. One
    // request more, and one refreshed event, show that only one of them took the run over.
    page = await setup.open();
    await openChat(page);
  }
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
  assert.equal(endpoint.requests.length, asked + 1);
  const refreshed = (await runs())[0]!.events.filter(({ type }) => type === 'execution.contracts.refreshed');
  assert.equal(refreshed.length, 1);
});

test('another provider that was chosen meanwhile goes on with it, under an id of its own', async () => {
  endpoint.play(retitle('Moved', 'moved'), { pieces: ['Moved ', SILENCE] });
  await say('Change the title to Moved');
  await until(() => endpoint.requests.at(-1)?.body.messages.some(isResultOf('moved')), 'the second turn');
  // Chosen while the old request is still hanging, so the crash leaves a run of one provider and a
  // setting that names another.
  await chooseModelInChat(page, 'Other Model');
  await setup.stopServer('SIGKILL');
  await page.close();
  await setup.startServer();
  endpoint.play({ pieces: ['Moved, as it was to be.'] });
  page = await setup.open();
  await openChat(page);
  await sees('Moved, as it was to be.');
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
  // The continuation is the newer run and comes first; the run that was killed follows it. The
  // link from one to the other is the request id compared below.
  const [run, source] = await runs();
  assert.deepEqual([run?.provider, run?.continuedFrom?.requestId], ['other-test', source?.requestId]);
  // The edit made under the first provider counts for the new run and is not made a second time.
  assert.equal(run?.toolResults?.length, 1);
  assert.equal(endpoint.requests.at(-1)?.body.model, 'other-model');
});

test('a request that came along from another machine goes on when its user says so', async () => {
  endpoint.play(retitle('Away', 'away'), { pieces: ['Away ', SILENCE] });
  await say('Change the title to Away');
  await until(() => endpoint.requests.at(-1)?.body.messages.some(isResultOf('away')), 'the second turn');
  await setup.stopServer('SIGKILL');
  await page.close();
  // Whoever comes after this one is there, too.
  process.env.HOME = mkdtempSync(join(tmpdir(), 'fabrio-elsewhere-'));
  await setup.startServer();
  const asked = endpoint.requests.length;
  page = await setup.open();
  await openChat(page);
  // Waits for the notice before counting, so that the page has had its chance to go on by itself
  // when the count is compared.
  await page.waitForSelector('.agent-chat ::-p-text(这次请求不是在这台电脑上开始的，不会自动继续。)');
  assert.equal(endpoint.requests.length, asked);
  endpoint.play({ pieces: ['Home again.'] });
  await page.locator('.agent-chat ::-p-text(继续这次请求)').click();
  await sees('Home again.');
  await until(async () => (await runs())[0]?.status === 'completed', 'the end of the request');
});

test('six conversations of one project are at work at once, and each comes to its end', async () => {
  const names = ['One', 'Two', 'Three', 'Four', 'Five', 'Six'];
  // One promise holds all six answers back. If fewer than six could be at work at once, the wait
  // inside the loop would fail before `go` is ever reached.
  const { promise: areAllBegun, resolve: go } = Promise.withResolvers<void>();
  for (const name of names) {
    const node = { id: `card_${name}`, type: 'text', position: { x: 0, y: 0 }, data: { title: name } };
    const { pieces = [], finish } = toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, name);
    const said = `Add a card ${name}`;
    // Answers are bound to the words of the request, because once all six are released their next
    // turns may arrive in any order and a plain queue would mix them up.
    endpoint.playTo(
      said,
      { pieces: [{ until: areAllBegun }, ...pieces], finish: finish! },
      { pieces: [`${name} is there.`] },
    );
    await beginConversation(page);
    await say(said);
    const isAsked = () => endpoint.requests.some(({ body }) => JSON.stringify(body).includes(said));
    await until(isAsked, `the request of ${name}`);
  }
  go();
  // The newest six are those of this test; the runs of earlier tests stand behind them.
  const statuses = async () => (await runs()).slice(0, names.length).map(({ status }) => status);
  // Waits only for none to be running and compares afterwards, so a run that failed shows its
  // status instead of a mere timeout.
  await until(async () => !(await statuses()).includes('running'), 'the end of all six');
  assert.deepEqual(
    await statuses(),
    names.map(() => 'completed'),
  );
  // Each card must be in the project with its own title: had one conversation saved over the work
  // of another, a card would be missing.
  assert.deepEqual(await Promise.all(names.map((name) => titleOf(`card_${name}`))), names);
});

/**
 * Made for `messages.some(...)`. Messages that answer no call have no `tool_call_id`, so they
 * compare as undefined and do not match.
 */
const isResultOf =
  (callId: string) =>
  ({ tool_call_id: id }: { tool_call_id?: string }) =>
    id === callId;
