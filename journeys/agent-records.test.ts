// What the agent has done stays known: also when everything ends between an edit and its record, and when the records can't be
// read for a while. An endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { AgentActionRecord } from '../config/contracts/agents/run-records.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { SILENCE, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, isCalled, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { until } from './until.ts';

/**
 * The tests share the server and its stored project, but not a page: the first closes its own, and
 * the second opens another. Each swaps the backend object in its page for a copy with one method
 * replaced, which breaks the keeping of records at a chosen point while the rest goes on working.
 * Records and cards are then read through the server, apart from what the page believes.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page: first } = await browserCanvas({ after });
await chooseStandIn(first, endpoint);

/**
 * Finds the record by the id of its tool call. Without a match the result is undefined, and
 * reading its status throws.
 */
const actionOf = async (callId: string) => {
  const runs = await setup.request('/api/agent/runs?projectId=default&kind=agent-action');
  return (runs as AgentActionRecord[]).find(({ identity }) => isCalled(callId)(identity))!;
};
/**
 * A count rather than a yes or no, so that an edit made twice shows up as 2.
 */
const nodesNamed = async (id: string) => {
  const { document } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
  return document.nodes.filter((node) => node.id === id).length;
};

test('what was done is known after a crash, and is not done again', async () => {
  await openChat(first);
  await first.evaluate(() => {
    const backend = window.localBackend!;
    const write = backend.projectUpsertAgentRun!;
    // Picks out the write that would close the record; a value without a run is let through.
    const isLast = (given: unknown) =>
      (given as { run?: AgentActionRecord }).run?.canonicalState === 'completed';
    window.localBackend = {
      ...backend,
      // The promise never settles, so the edit is stored while its record stays open. Earlier
      // writes still pass, which is why there is a record to find later.
      projectUpsertAgentRun: (given) => (isLast(given) ? new Promise(() => {}) : write(given)),
    };
  });
  const node = { id: 'once', type: 'text', position: { x: 900, y: 40 }, title: 'Once' };
  endpoint.play(toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'cut'));
  await sayInChat(first, 'Add a card');
  // The card must be stored before the server is killed, or there would be no finished edit to
  // recognise.
  await until(() => nodesNamed('once'), 'the card');
  // SIGKILL can't be caught, so the server gets no chance to put anything in order.
  await setup.stopServer('SIGKILL');
  await first.close();
  await setup.startServer();
  // The gap that the test is after: the card exists, but its record still says running.
  assert.equal((await actionOf('cut')).status, 'running');

  // A new page has the whole backend again, and opening the chat is all that is done before the
  // record is settled.
  const page = await setup.open();
  await openChat(page);
  await until(async () => (await actionOf('cut')).status === 'succeeded', 'the proof of the edit');
  assert.equal(await nodesNamed('once'), 1);
  // The one request is the message sent before the crash.
  assert.equal(endpoint.requests.length, 1, 'nothing is sent by itself');
  await page.close();
});

test('without the records of its actions the agent can still be stopped, and works once they are there', async () => {
  const page = await setup.open();
  // Replaced before the chat is opened, so that its very first reading of the records already
  // fails.
  await page.evaluate(() => {
    const backend = window.localBackend!;
    const projectAgentRuns = async () => {
      throw new Error('disk I/O error');
    };
    // Kept on the window because a later evaluate call can't reach the variables of this one.
    Object.assign(window, { whole: backend });
    window.localBackend = { ...backend, projectAgentRuns };
  });
  await openChat(page);
  // The answer stays open after its first words, which leaves something to stop.
  endpoint.play({ pieces: ['Once upon', SILENCE] });
  await sayInChat(page, 'Tell me a story');
  await seenInChat(page, 'Once upon');
  await page.locator('[data-action-ui-id="chat.stop"]').click();
  await seenInChat(page, '用户停止了本次请求');
  await page.evaluate(() => {
    // Put back without a reload: the same open chat has to recover.
    window.localBackend = (window as unknown as { whole: typeof window.localBackend }).whole!;
  });
  endpoint.play(toolCall('canvas.get', {}, 'late'), { pieces: ['Now I see it.'] });
  await sayInChat(page, 'Look again');
  await seenInChat(page, 'Now I see it.');
  // The text alone would appear even if the tool had failed, so the result sent to the model is
  // checked too.
  assert.equal(heardOf(endpoint, 'late').ok, true);
});
