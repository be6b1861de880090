/*
 * Tests the run log against a project store from the test helpers, through a backend that can lose
 * a write or only its answer. Steps go from the log through the checkpoint controller to the
 * store, and the tests compare what the log believes with what was stored. The last test looks at
 * checkpointFailure alone, which turns an error into a code and details.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { checkpointFailure } from '../journal/checkpoint-failure.ts';
import { createCheckpointController } from '../journal/controller-checkpoints.ts';
import { createRunLog } from './run-log.ts';

const FIRST: AgentControllerRun = {
  kind: 'agent-controller',
  requestId: 'run_1',
  projectId: 'film',
  threadKey: 'chat_1',
  provider: 'local',
  userText: 'Go',
  status: 'running',
  stage: 'executor',
  sequence: 0,
  events: [],
  toolResults: [],
};

/** A request above a stored project whose answers, or whose writes, can be lost. */
async function openLog(context: TestContext) {
  const { manager } = openTestManager(context);
  await manager.createProject('film', canvas());
  // Shared by the backend and lose(): a test switches it between steps, and it holds until it is
  // switched again.
  let lost: 'nothing' | 'answers' | 'writes' = 'nothing';
  const sent: JsonObject[] = [];
  const stored = () => manager.getAgentRun('film', 'run_1') as Promise<AgentControllerRun>;
  const backend = testBackend({
    projectAgentRun: stored,
    // The place of the two throws is the point. A lost write fails before the store is reached, a
    // lost answer after the store has taken the step. The request is noted before either, so
    // sent() also lists those that failed.
    async projectCheckpointAgentController(request: never) {
      sent.push(objectOf(objectOf(request).run));
      if (lost === 'writes') throw new Error('ENOSPC: no space left');
      const answer = await manager.checkpointAgentController('film', request);
      if (lost === 'answers') throw new Error('ECONNRESET');
      return answer;
    },
  });
  // Each as a window of its own.
  const goOn = (run: AgentControllerRun) =>
    createRunLog(
      run,
      createCheckpointController(() => backend),
    );
  return {
    log: goOn(FIRST),
    goOn,
    stored,
    sent: () => sent,
    lose(what: typeof lost) {
      lost = what;
    },
  };
}

const result = (callId: string) => ({ callId, method: 'canvas.get', status: 'succeeded' });

test('steps that were made at once are stored one after the other, each once', async (context) => {
  const { log, stored, lose } = await openLog(context);
  // The results are passed as a function, which the log calls when the step's turn comes. A list
  // built beforehand would miss what the step queued ahead of it had added, and "two" would
  // overwrite "one".
  const add = (callId: string) =>
    log.event('tool.result', result(callId), ({ toolResults = [] }) => ({
      toolResults: [...toolResults, result(callId)],
    }));
  await Promise.all([log.event('run.started'), add('one'), add('two')]);
  // The store takes this step and the sender sees only an error. It must end up as sequence 4
  // once, neither missing nor doubled.
  lose('answers');
  await add('three');
  const run = await stored();
  assert.deepEqual(
    run.events.map(({ sequence, type }) => [sequence, type]),
    [
      [1, 'run.started'],
      [2, 'tool.result'],
      [3, 'tool.result'],
      [4, 'tool.result'],
    ],
  );
  assert.deepEqual(
    run.toolResults?.map(({ callId }) => callId),
    ['one', 'two', 'three'],
  );
});

test('what cannot be written stops the request until it is', async (context) => {
  const { log, stored, lose } = await openLog(context);
  await log.event('run.started');
  lose('writes');
  const code = (step: Promise<unknown>) =>
    step.then(
      () => 'taken',
      (error) => failureOf(error).code,
    );
  assert.equal(await code(log.event('tool.started')), 'AGENT_CONTROLLER_CHECKPOINT_FAILED');
  // The log's own run turns to outcome-unknown with the cause in it, although the store knows
  // nothing of that yet.
  const { status, checkpointFailure } = log.run();
  assert.deepEqual([status, checkpointFailure?.diagnosticCode], ['outcome-unknown', 'ENOSPC']);
  lose('nothing');
  // Writing would work again, but a step still waits. A new one is refused until retry() has
  // written it, so the stored sequence stays 1.
  assert.equal(await code(log.event('tool.result')), 'AGENT_CONTROLLER_CHECKPOINT_FAILED');
  assert.equal((await stored()).sequence, 1);
  // It was at work then, and nobody knows what has become of it since.
  assert.equal(await log.retry(), false);
  // retry() wrote the waiting tool.started, found the run still open and added run.outcome-unknown
  // itself. The refused tool.result left no trace.
  const { events, status: now, checkpointFailure: none } = await stored();
  assert.deepEqual(
    events.map(({ type }) => type),
    ['run.started', 'tool.started', 'run.outcome-unknown'],
  );
  assert.deepEqual([now, none, log.hasPending()], ['outcome-unknown', undefined, false]);

  lose('writes');
  // A completed run isn't open, so the retry that follows writes the step, adds no event and
  // answers true.
  await log.event('run.completed', undefined, { status: 'completed' }).catch(() => {});
  lose('nothing');
  assert.equal(await log.retry(), true);
  assert.deepEqual([log.run().status, (await stored()).status], ['completed', 'completed']);
});

test('a long run is stored by what is new in it, also by who hasn’t written it so far', async (context) => {
  const { log, stored, sent, goOn } = await openLog(context);
  const add = (on: typeof log, callId: string) => {
    const receipt = { ...result(callId), data: 'x'.repeat(300 * 1024) };
    return on.event('tool.result', undefined, ({ toolResults = [] }) => ({
      toolResults: [...toolResults, receipt],
    }));
  };
  await add(log, 'one');
  await add(log, 'two');
  await add(log, 'three');
  const another = goOn(await stored());
  await add(another, 'four');
  // toolResultsFrom is the number of results that the store already has. The first request has
  // none, the next ones start at 1 and 2, and the second window, which took up a run with three
  // results, starts at 3 without having written before.
  assert.deepEqual(
    sent().map(({ toolResultsFrom }) => toolResultsFrom),
    [undefined, 1, 2, 3],
  );
  // All four are there, so sending only the new ones loses none of the earlier.
  assert.equal((await stored()).toolResults?.length, 4);
  // The first one has been overtaken.
  const refused = await add(log, 'five').catch((error) => failureOf(error.cause).code);
  // The first log stands at sequence 3 and numbers its step 4, which the other window has already
  // stored. The conflict is found in the cause of the error that the log throws.
  assert.equal(refused, 'AGENT_CONTROLLER_SEQUENCE_CONFLICT');
});

test('why a step was not stored is told without what is private', () => {
  const told = (message: string) => checkpointFailure(FIRST, new Error(message));
  // One message with a bearer token, a quoted key with a space in it, a web address and a local
  // path, each of which has to be replaced on its own while the code in front survives.
  const { diagnosticCode, diagnosticDetails } = told(
    'agent_sequence_conflict: Bearer abc.def api_key="x y" at https://store.example/v1 in /home/ann/film.db',
  );
  assert.equal(diagnosticCode, 'agent_sequence_conflict');
  assert.match(
    diagnosticDetails,
    /^snapshotBytes=\d+;metadataBytes=\d+;eventBytes=-1;toolCount=0;eventCount=0;/,
  );
  assert.match(diagnosticDetails, /Bearer \[redacted\] api_key=\[redacted\] at \[url\] in \[local-path\]$/);
  // Without a recognisable code in the message a general one is given.
  assert.equal(told('nobody knows').diagnosticCode, 'CHECKPOINT_PERSISTENCE_ERROR');
  assert.ok(told('x'.repeat(5000)).diagnosticDetails.length < 700);
});
