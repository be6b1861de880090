// A request whose window closes at any moment goes on in the next one where it was: nothing is done or asked twice.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { openTestHome } from '../../../local-backend/files/test-home.ts';
import { withoutForeignWords } from '../conversations/runs/begun-here.ts';
import { nextStep } from './next-step.ts';
import { createConversation, createModel, type Death, inProject, openWindow } from './test-windows.ts';
import { wasStopped, wasTakenUp } from './ways-on.ts';

const RUN = 'the_run';

/** Of one request, which closes its window on the way and goes on in the next one. */
async function answered(death?: Death) {
  // Project and model are made anew for each call, so runs with different deaths can go on side by
  // side under the same request id.
  const { answer, titles } = await inProject(['a', 'b'], async (manager) => {
    const conversation = createConversation('chat');
    const think = createModel(manager, RUN, { named: 'a', deleted: 'b' });
    const first = openWindow(manager, conversation, think);
    const ended = first.answer(RUN, death);
    // Whichever comes first: the answer, or the window closing. A window that has closed can't be
    // relied on to settle its answer.
    const isClosed = (await Promise.race([ended, first.closed])) === 'closed';
    // Without this a death that never came about would pass as a request that survived it.
    assert.equal(isClosed, death !== undefined, death?.join(' '));
    if (isClosed) await openWindow(manager, conversation, think).goOn();
    return (await manager.getAgentRun('film', RUN)) as AgentControllerRun;
  });
  const { status, events } = answer;
  // Counted over the whole log, from both windows, so a question put again in the second one shows
  // up as 2.
  const asked = events.filter(({ type }) => type === 'question.requested').length;
  return { events, outcome: { status, titles, asked } };
}

// The undisturbed run comes first and serves as the measure. Its node a is renamed to Ink, b is
// deleted and New is added, with one question asked. The same request is then repeated with its
// window closing around the edit and after each logged step but the last, and must come out alike.
test('wherever its window closes, a request goes on, and nothing is done or asked twice', async () => {
  const { events, outcome } = await answered();
  assert.deepEqual(outcome, { status: 'completed', titles: ['Ink', 'New'], asked: 1 });
  const steps = events.map(({ sequence }): Death => ['after', sequence]);
  // The last event is left out, since the run is completed by then and nothing remains to go on
  // with.
  const deaths: Death[] = [['before', 'edit'], ['after', 'edit'], ...steps.slice(0, -1)];
  const found = await Promise.all(deaths.map(answered));
  // Sequences count from 1, so event n stands at index n - 1 in the message. For the two deaths
  // around the edit there is no such index, and the type is undefined.
  for (const [at, death] of deaths.entries())
    assert.deepEqual(
      found[at]!.outcome,
      outcome,
      `${death.join(' ')}: ${events[Number(death[1]) - 1]?.type}`,
    );
});

// The model never answers, so the request is sure to be in the middle of a turn when the stop
// comes. Only the stop reaches the log before the next window opens, and that window has to finish
// the ending.
test('a request that its user has stopped ends, though its window closes before that', async () => {
  await inProject(['a'], async (manager) => {
    const conversation = createConversation('chat');
    const asked = Promise.withResolvers<void>();
    const think = () => {
      asked.resolve();
      return new Promise<never>(() => {});
    };
    const stop = new AbortController();
    // Not awaited, because the model's promise never settles.
    void openWindow(manager, conversation, think, { signal: stop.signal }).answer(RUN);
    await asked.promise;
    stop.abort();
    const stored = async () => (await manager.getAgentRun('film', RUN)) as AgentControllerRun;
    // The stop is written some time after the abort, so the stored run is read until it shows,
    // giving way to other work between reads.
    while (!wasStopped(await stored())) await setImmediate();
    // Shows that the stop is recorded but not yet carried out, which is the state the next window
    // must cope with.
    assert.equal((await stored()).status, 'running');
    // Looking for what was left is what cancels the run, so this has to come before the last
    // assertion.
    assert.equal((await openWindow(manager, conversation, think).left()).hasUnfinished(), false);
    assert.equal((await stored()).status, 'cancelled');
  });
});

test('a request that was left on another machine waits for a word of its user', async () => {
  await inProject(['a', 'b'], async (manager) => {
    const requestId = crypto.randomUUID();
    const conversation = createConversation('chat');
    const think = createModel(manager, requestId, { named: 'a', deleted: 'b' });
    const first = openWindow(manager, conversation, think);
    void first.answer(requestId, ['before', 'edit']);
    await first.closed;
    // Opens a new window each time, so that each answer comes from what is stored and not from an
    // earlier window's memory.
    const offered = async () => {
      const left = await openWindow(manager, conversation, think).left();
      return [left.hasUnfinished(), left.held()?.requestId];
    };
    assert.deepEqual(await offered(), [true, undefined]);
    // Another home stands for another machine. It holds until the end of the callback, so
    // everything below happens there.
    using _home = openTestHome();
    // The same stored request is no longer unfinished work to go on with, but is held for its
    // user.
    assert.deepEqual(await offered(), [false, requestId]);
    // Its calls are nobody's here: the model is asked.
    const window = openWindow(manager, conversation, think);
    const left = (await window.left()).held()!;
    assert.equal(nextStep(left)?.do, 'call');
    // The run was left just before its edit, so its next step was that call. Once taken up here
    // the call isn't carried out; the request resumes with the model instead.
    const takenUp = await withoutForeignWords(left, window.checkpointController);
    assert.equal(nextStep(takenUp)?.do, 'resume');
    assert.deepEqual([left, takenUp].map(wasTakenUp), [false, true]);
  });
});

test('six conversations of one project work at once, and none hinders another', async () => {
  const requests = ['one', 'two', 'three', 'four', 'five', 'six'];
  const { answer, titles } = await inProject(requests, async (manager) => {
    let isOver = false;
    // Somebody types in a seventh one all the time.
    const typing = (async () => {
      const conversation = { id: 'typed', projectId: 'film', messages: [] };
      // Each write names the hash that the one before returned, as an editor would that builds on
      // its last saved state. Waiting for setImmediate lets the six requests get their turn.
      for (let baseBodyHash = ''; !isOver; await setImmediate()) {
        const written = await manager.upsertAgentConversation('film', { conversation, baseBodyHash });
        baseBodyHash = 'bodyHash' in written ? written.bodyHash : '';
      }
    })();
    const ended = requests.map(async (id) => {
      const think = createModel(manager, id, { named: id });
      await openWindow(manager, createConversation(`chat_${id}`), think).answer(id);
      return (await manager.getAgentRun('film', id)) as AgentControllerRun;
    });
    // Stops the typing whether the requests succeed or fail, and waits for its last write before
    // the project is left. An error in the typing fails the test as well.
    return Promise.all(ended).finally(() => {
      isOver = true;
      return typing;
    });
  });
  assert.deepEqual(
    answer.map(({ status }) => status),
    requests.map(() => 'completed'),
  );
  // Six renamed nodes come first, then six added ones: a write lost between the conversations
  // would leave a title out.
  assert.deepEqual(titles, [...requests.map(() => 'Ink'), ...requests.map(() => 'New')]);
});
