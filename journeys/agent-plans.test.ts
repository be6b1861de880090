// A film that one answer can't hold is planned, and made in stages. An endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { type ChatAnswer, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import { answerInChat, chooseStandIn, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { until } from './until.ts';

/**
 * One endpoint, one server and one open chat serve both tests. Each test queues the model's
 * answers with play before the message or click that uses them, then reads the newest run from the
 * server to see how far it came. The number of requests the endpoint has received shows what was
 * really asked of the model, so the tests compare it with an earlier count.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page } = await browserCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

const says = (value: object): ChatAnswer => ({ pieces: [JSON.stringify(value)] });
/**
 * Fetched anew on each call, and relies on the list having the latest run first.
 */
const newest = async () =>
  (
    (await setup.request('/api/agent/runs?projectId=default&kind=agent-controller')) as AgentControllerRun[]
  )[0]!;
const stages = async () =>
  Object.fromEntries((await newest()).plan!.stages!.map(({ id, status }) => [id, status]));
/** A stage that leaves a card. */
function work(id: string, text: string): ChatAnswer[] {
  // The id names the card, its text and the tool call alike, so each stage needs one of its own.
  const node = { id, type: 'text', position: { x: 0, y: 0 }, text: id };
  // Two answers make a stage: the edit, then the closing text once the model has heard the result.
  return [toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, id), { pieces: [text] }];
}
const answer = (text: string) => answerInChat(page, text);

test('a drama is made stage by stage; one asks first, and one that failed is made again alone', async () => {
  // The answers are used in this order: the route, the plan, then the two of the script stage. The
  // plan names just the storyboard, yet six stages are expected below, and the confirmation it
  // asks for is what holds that stage at blocked.
  endpoint.play(
    says({ routeKind: 'workflow', workflowId: 'drama-series', artifact: 'drama', requiredCapabilities: [] }),
    says({ stages: [{ id: 'storyboard', goal: 'Six shots', requiresConfirmation: true }] }),
    ...work('script', 'The script is written.'),
  );
  await sayInChat(page, '做一支关于灯塔的短剧');
  await page.waitForSelector('.chat-question ::-p-text(Six shots)');
  assert.deepEqual(await stages(), {
    script: 'completed',
    storyboard: 'blocked',
    'character-anchor': 'pending',
    shots: 'pending',
    audio: 'pending',
    post: 'pending',
  });
  // Three answers go to the storyboard, so this refusal meets the stage after it,
  // character-anchor.
  const refusal = { status: 401, body: { error: { message: 'Incorrect API key provided' } } };
  // Who only says that it is done has left nothing that the next stage could build on.
  endpoint.play({ pieces: ['Done.'] }, ...work('storyboard', 'Six shots it is.'), refusal);
  await answer('确认开始');
  const again = '.agent-chat > .assistant-error button:enabled';
  await page.waitForSelector(`${again} ::-p-text(重做这个阶段)`);
  assert.equal((await stages())['character-anchor'], 'failed');
  // Counted before the retry: four stages are left with two requests each, which gives the 8
  // below. Making the script or the storyboard again would raise it.
  const asked = endpoint.requests.length;
  const texts = ['Anchors.', 'Shots.', 'Sounds.', 'The film is cut.'];
  endpoint.play(...texts.flatMap((text, at) => work(`stage ${at}`, text)));
  await page.click(again);
  await seenInChat(page, 'The film is cut.');
  // The last text can be on the page before the run is stored as completed.
  await until(async () => (await newest()).status === 'completed', 'the end of the request');
  assert.equal(endpoint.requests.length, asked + 8);
  const { plan, events } = await newest();
  assert.equal(plan?.status, 'completed');
  // Six stages started once, and character-anchor a second time, make 7. The storyboard's extra
  // answer doesn't count as another start.
  assert.equal(events.filter(({ type }) => type === 'plan.stage.started').length, 7);
});

test('a video of which nothing is said is asked about before anything is sent', async () => {
  const asked = endpoint.requests.length;
  await sayInChat(page, '做一个视频');
  await page.waitForSelector('.chat-question ::-p-text(成片方向)');
  // Checked once the question is visible, so the question can't have come from the model.
  assert.equal(endpoint.requests.length, asked);
  endpoint.play({ pieces: ['What is to be seen in it?'] });
  await answer('单镜头短片');
  await seenInChat(page, 'What is to be seen in it?');
  // The endpoint was given no routing answer in this test; the route follows from the choice made
  // in the chat.
  assert.equal((await newest()).route?.artifact, 'video.generate');
});
