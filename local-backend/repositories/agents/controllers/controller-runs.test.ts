/*
 * Drives the controller checkpoints against a real test project and checks what they store, what
 * they refuse and what a second opening reads back. The helpers build a minimal run and send it
 * step by step as a delta, and each test then bends one member to reach one particular refusal.
 * Several tests depend on their order of steps, because a refused checkpoint must leave the stored
 * sequence where it was for the next one to fit. Damage, relocation and deletion are checked down
 * to the rows and files that hold the parts of a run.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AgentControllerEvent } from '../../../../config/contracts/agents/controller-runs.ts';
import type { AgentRunRecord } from '../../../../config/contracts/agents/run-records.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import { openProjectDatabase } from '../../database/database-image.ts';
import { openAgain, openTestProject } from '../../database/test-project.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { projectImages, readImage, relocatedImage } from '../../relocation/project-images.ts';
import { deleteAgentConversation, upsertAgentConversation } from '../agent-conversations.ts';
import { upsertAgentRun } from '../agent-runs.ts';
import { admitAgentProviderDispatch } from '../dispatch-admission.ts';
import { getAgentRun, listAgentRuns } from '../stored-runs.ts';
import { checkpointAgentController } from './controller-checkpoint.ts';
import { OBJECTS_FOLDER, putObject, readObject } from './controller-objects.ts';

/**
 * Above the 1024 bytes up to which a value stays inline, so it is stored as a part of its own.
 */
const LONG = 'x'.repeat(2000);
/**
 * `members` is spread last, so a test can replace any default, the request id included.
 */
const state = (sequence: number, members: object = {}) => ({
  kind: 'agent-controller',
  requestId: 'run',
  projectId: 'film',
  threadKey: 'chat_1',
  provider: 'local',
  userText: 'Make a film',
  sequence,
  status: 'running',
  stage: 'executor',
  route: { routeOwner: 'direct', artifact: 'text.planning', notes: LONG },
  ...members,
});
/**
 * The time equals the sequence, which lets a test build an equal event again for comparison.
 */
const event = (sequence: number, members: object = {}): AgentControllerEvent => ({
  sequence,
  at: sequence,
  type: 'step',
  stage: 'executor',
  ...members,
});
/** The next step in its short form. */
function step(
  store: ProjectStore,
  sequence: number,
  { members = {}, added = {}, results = [] as object[], known = 0 } = {},
) {
  // `known` is the number of tool results the writer believes are stored. It has to be raised by
  // hand once results have been sent.
  const run = {
    checkpointFormat: 'agent-controller-delta.v1',
    state: state(sequence, members),
    event: event(sequence, added),
    toolResultsFrom: known,
    toolResults: results,
  };
  return checkpointAgentController(store, { run, expectedSequence: sequence - 1 });
}
/**
 * Counts files rather than rows, and so shows how many distinct parts were really written.
 */
const objectsOf = (store: ProjectStore) => readdirSync(store.payloadFiles.folder(OBJECTS_FOLDER));

test('a run goes on one step at a time, and what it did stays', (t) => {
  const store = openTestProject(t);
  const { revision } = requireSnapshot(store);
  const result = { callId: 'c', method: 'canvas.get', status: 'succeeded' };
  assert.deepEqual(step(store, 1), { ok: true, projectId: 'film', sequence: 1, canvasRevision: revision });
  const before = objectsOf(store).length;
  assert.ok(step(store, 2, { results: [result] }).ok);
  // The event, the result and the state: its long route is there already.
  assert.equal(objectsOf(store).length, before + 3);
  // Two checkpoints have been written, yet the canvas is still at the revision it had before them.
  assert.equal(requireSnapshot(store).revision, revision);

  const whole = { ...state(2), events: [event(1), event(2)], toolResults: [result] };
  // Read through a newly opened store, so the run has to be put together from what was stored, not
  // from what the first store remembers.
  const other = openAgain(t, store);
  assert.deepEqual(getAgentRun(other, 'run'), whole);
  // The same step once more is not taken as success; it answers with the run as it stands.
  const repeated = step(other, 2, { results: [result] });
  assert.deepEqual(repeated, { ok: false, error: 'agent_sequence_conflict', current: whole });

  // A valid third step in whole form. Each case below changes it in one respect, so the message
  // shown belongs to that change.
  const next = (members: object) => ({
    ...whole,
    ...state(3),
    events: [...whole.events, event(3)],
    ...members,
  });
  const policies = { rolePolicies: { verifier: { maxSteps: 3 } } };
  // The altered second event keeps its number on purpose: it passes the check on numbering and
  // fails only against the stored history. Leaving event 2 out gives two events for sequence 3 and
  // fails at the numbering already.
  const refused: [run: object, message: string][] = [
    [
      next({ events: [event(1), event(2, { type: 'other' }), event(3)] }),
      'agent_controller_event_history_immutable',
    ],
    [next({ toolResults: [] }), 'agent_controller_tool_history_immutable'],
    [next({ events: [event(1), event(3)] }), 'agent_controller_event_sequence_invalid'],
    [next({ provider: 'other' }), 'agent_controller_identity_mismatch'],
    [next({ dispatchBudgetPolicy: { providerHttp: 1 } }), 'AGENT_DISPATCH_BUDGET_IMMUTABLE'],
    [next({ dispatchBudgetPolicy: { providerHttp: 1, more: 0 } }), 'AGENT_DISPATCH_BUDGET_INVALID'],
    [next({ roleStepCounts: { verifier: -1 } }), 'AGENT_ROLE_BUDGET_IMMUTABLE'],
    [next({ steering: { pending: [], appliedIds: ['x'] } }), 'agent_controller_steering_invalid'],
    [next({ verifierSupplement: { schema: 'x' } }), 'AGENT_VERIFIER_SUPPLEMENT_SCOPE'],
    [next({ kind: 'agent-action' }), 'agent_controller_checkpoint_invalid'],
  ];
  // All cases can expect sequence 2, because a refused checkpoint writes nothing.
  for (const [run, message] of refused) {
    assert.throws(() => checkpointAgentController(store, { run, expectedSequence: 2 }), { message });
  }
  // One result is stored by now, so a cursor of 0 would send it a second time.
  assert.throws(() => step(store, 3, { known: 0 }), { message: 'agent_controller_tool_cursor_conflict' });
  // A limit may be set where none was stored. Once it is, raising it from 3 to 4 is refused below.
  const limited = next({ configuration: policies });
  assert.ok(checkpointAgentController(store, { run: limited, expectedSequence: 2 }).ok);
  const raised = { rolePolicies: { verifier: { maxSteps: 4 } } };
  assert.throws(() => step(store, 4, { members: { configuration: raised }, known: 1 }), {
    message: 'AGENT_ROLE_BUDGET_IMMUTABLE',
  });
});

test('an ended run stays ended, but for the ways in which a failed one may go on', (t) => {
  const store = openTestProject(t);
  step(store, 1, { members: { status: 'completed' } });
  // The default status `running` does not reopen a completed run.
  assert.throws(() => step(store, 2), { message: 'agent_controller_terminal_immutable' });

  // A plan of a single stage, enough to tell the stage that failed from the one made ready again.
  const plan = (status: string, stage: object) => ({ status, stages: [{ id: 's1', ...stage }] });
  const failed = plan('failed', { status: 'failed', attempt: 1 });
  const ready = plan('running', { status: 'ready', attempt: 1 });
  const retry = { type: 'plan.stage.retry.requested', detail: { stageId: 's1' } };
  // A second run in the same project, since the first has ended for good.
  const own = (members: object) => ({ requestId: 'second', ...members });
  step(store, 1, { members: own({ status: 'failed', plan: failed }) });
  // Each case lacks one of the three things a retry needs: the event that asks for it, the status
  // `running`, and a stage that is `ready`.
  for (const [members, added] of [
    [{ plan: ready }, {}],
    [{ plan: ready, status: 'failed' }, retry],
    [{ plan: failed }, retry],
  ] as const) {
    assert.throws(() => step(store, 2, { members: own(members), added }), {
      message: 'agent_controller_terminal_immutable',
    });
  }
  // With all three in place, and the attempt still at 1, the same step passes.
  assert.ok(step(store, 2, { members: own({ plan: ready }), added: retry }).ok);
});

test('requests are counted by the project, also when another provider goes on', (t) => {
  const store = openTestProject(t);
  const policy = { providerHttp: 2 };
  const members = { dispatchBudgetPolicy: policy };
  step(store, 1, { members });
  // Stores a provider request that names its root, then asks for its admission. The count is kept
  // for the root, not for the single request.
  const turn = (requestId: string, rootId: string, provider = 'local') => {
    const dispatchRoot = { requestId: rootId, threadKey: 'chat_1', policy };
    const request = { kind: 'provider-request', projectId: 'film', threadKey: 'chat_1', status: 'running' };
    const run = { ...request, requestId, provider, dispatchRoot } as unknown as AgentRunRecord;
    assert.ok(upsertAgentRun(store, { run, expectedRevision: requireSnapshot(store).revision }).ok);
    return admitAgentProviderDispatch(store, { requestId });
  };
  // The first of two permitted requests, counted against `run` although the request has the id
  // `t1`.
  assert.deepEqual(turn('t1', 'run'), { bounded: true, rootRequestId: 'run', consumed: 1, limit: 2 });
  // No later step gives the request back.
  step(store, 2, { members: { ...members, status: 'failed' }, added: { type: 'run.failed' } });

  const from = { requestId: 'run', provider: 'local', sequence: 2 };
  // The only form accepted for a run that stopped at step 2. `detail` lets a test spoil the event
  // alone.
  const continuation = (requestId: string, detail: object = {}) => ({
    checkpointFormat: 'agent-controller-continuation.v1',
    state: {
      kind: 'agent-controller',
      requestId,
      projectId: 'film',
      provider: 'other',
      sequence: 3,
      continuedFrom: from,
    },
    event: {
      sequence: 3,
      at: 9,
      type: 'controller.continued',
      stage: 'executor',
      detail: { requestId: 'run', provider: 'other', sequence: 2, ...detail },
    },
  });
  const go = (run: object) => checkpointAgentController(store, { run, expectedSequence: 0 });
  // The event names `local` while the state names `other`, so the message is not the one rebuilt
  // from the source.
  assert.throws(() => go(continuation('next', { provider: 'local' })), {
    message: 'agent_controller_continuation_history_mismatch',
  });
  assert.ok(go(continuation('next')).ok);
  // Another id does not help: source, provider and step are the same as for `next`, and that place
  // is taken.
  assert.throws(() => go(continuation('third')), { message: 'agent_controller_continuation_exists' });
  // Two events come from the source and one from the takeover. The status is inherited as well, so
  // the new run begins as failed.
  const next = getAgentRun(openAgain(t, store), 'next') as { status: string; events: unknown[] };
  assert.equal(next.events.length, 3);
  assert.equal(next.status, 'failed');
  // Setting the status to `running` is not enough, because a plain `step` event is no retry.
  const resumed = { ...next, sequence: 4, status: 'running', events: [...next.events, event(4)] };
  assert.throws(() => checkpointAgentController(store, { run: resumed, expectedSequence: 3 }), {
    message: 'agent_controller_terminal_immutable',
  });
});

test('what can be stored can be read, and damage is seen', (t) => {
  const store = openTestProject(t);
  const { db } = store.image;
  let deep: unknown = LONG;
  // After 100 rounds the innermost text lies at depth 100, the deepest allowed. One more array
  // around it makes 101 and is refused.
  for (let level = 0; level < 100; level += 1) deep = [deep, LONG];
  assert.deepEqual(readObject(db, putObject(db, deep)), deep);
  assert.throws(() => putObject(db, [deep]), { message: 'agent_controller_fragment_depth_invalid' });
  // Data that looks like the storage's own notation must come back as data: an array that reads
  // like a reference, a member named `__proto__`, and names that are numbers. The comparison is
  // made on the text, so the order of members counts too.
  const odd = JSON.parse(`{"__proto__":["ref","${'a'.repeat(64)}"],"2":1,"1":null}`);
  assert.equal(JSON.stringify(readObject(db, putObject(db, odd))), JSON.stringify(odd));

  step(store, 1);
  // The event type `own` occurs in this run alone, which makes its part easy to find and leaves
  // the first run intact.
  step(store, 1, { members: { requestId: 'whole', status: 'failed' }, added: { type: 'own' } });
  const folder = store.payloadFiles.folder(OBJECTS_FOLDER);
  const damaged = objectsOf(store).find((name) =>
    readFileSync(join(folder, name), 'utf8').includes('"own"'),
  )!;
  // Still a well-formed node, so the damage shows only because the text no longer fits its digest,
  // not because it fails to parse.
  writeFileSync(join(folder, damaged), '["value",1]');
  // A new store is needed, as the first one still remembers the run from before the damage.
  const other = openAgain(t, store);
  assert.throws(() => getAgentRun(other, 'whole'), { message: 'project_payload_integrity_failed' });
  t.mock.method(console, 'warn', () => {});
  // One damaged run does not spoil the list: it is left out and the other is still answered.
  assert.deepEqual(
    listAgentRuns(other).map((run) => (run as AgentRunRecord).requestId),
    ['run'],
  );
  // The summary gets by without the damaged part and therefore names both runs.
  assert.equal(listAgentRuns(other, { summary: true }).length, 2);
});

test('a run goes with its project to another name, and with its conversation for good', (t) => {
  const store = openTestProject(t);
  step(store, 1, { members: { note: 'Xylophon' } });
  step(store, 2, { members: { note: 'Xylophon', status: 'completed' } });
  const { projectDirectory, image } = store;
  // Opens the relocated image directly and looks at its rows, without going through a project
  // store.
  const moved = openProjectDatabase(
    relocatedImage(readImage(projectImages(projectDirectory).at(-1)!), projectDirectory, {
      source: projectDirectory,
      target: `${projectDirectory}-next`,
      projectId: 'film',
      nextProjectId: 'next',
    }),
  );
  const row = moved.get<{ run_json: string }>('SELECT run_json FROM agent_runs')!;
  // In the relocated row the run stands whole, with its events inside and under the new project
  // id, and with its count of requests written out. It therefore needs no parts from elsewhere, as
  // the empty table below confirms.
  const { projectId, events, providerHttpDispatches } = JSON.parse(row.run_json);
  assert.deepEqual([projectId, events.length, providerHttpDispatches], ['next', 2, 0]);
  assert.equal(moved.get('SELECT 1 FROM agent_controller_objects'), undefined);
  moved.close();

  const expectedRevision = requireSnapshot(store).revision;
  const conversation = { id: 'chat_1', projectId: 'film', messages: [] };
  upsertAgentConversation(store, { conversation: conversation as never, expectedRevision });
  // Storing the conversation has used up one revision, hence the one added here.
  deleteAgentConversation(store, { conversationId: 'chat_1', expectedRevision: expectedRevision + 1 });
  // Rows and files must both go; a part left in the folder would outlive the conversation it came
  // from.
  assert.equal(image.db.get('SELECT 1 FROM agent_controller_events'), undefined);
  assert.deepEqual(objectsOf(store), []);
  // The number would have fitted a run at step 2. The deleted conversation is checked first, so a
  // late step cannot bring the run back.
  assert.throws(() => step(store, 3), { message: 'agent_conversation_deleted' });
});
