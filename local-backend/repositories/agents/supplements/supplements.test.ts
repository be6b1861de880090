/*
 * Plays runs of an agent whose check failed or could not be paid for through to the point where
 * the user grants another one, using the repository's own functions on a project opened for each
 * test. createRun holds the run as its page would and checkpoints it event by event, while request
 * and admit stand for the sending of a provider request. Order matters throughout: a request is
 * written as running before it is admitted, and a run returned by a grant must be adopted before
 * the next step, or that step would start from an old sequence. Refusals are recognised by their
 * full message.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import type { AgentRunRecord } from '../../../../config/contracts/agents/run-records.ts';
import type { DispatchBudgetPolicy } from '../../../../config/contracts/agents/run-request.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import { contentsOf, openAgain, openTestProject, withFailingDisk } from '../../database/test-project.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { canonicalPatch, transact } from '../../writes/transact.ts';
import { upsertAgentRun } from '../agent-runs.ts';
import { checkpointAgentController } from '../controllers/controller-checkpoint.ts';
import { admitAgentProviderDispatch } from '../dispatch-admission.ts';
import { readAgentRun } from './amend-supplement.ts';
import { authorizeAgentVerifierSupplement, type SupplementCall } from './authorize-supplement.ts';

/**
 * Room for a single request: the executor's one turn spends it, and any further request is over
 * the budget.
 */
const policy: DispatchBudgetPolicy = { providerHttp: 1, automaticRetries: 0, auxiliaryProviderRequests: 0 };
const IDENTITY = { projectId: 'film', threadKey: 'chat', provider: 'local' };
/**
 * Used both as the request's outputPreview and as the text of the run's event, because
 * directClaimBasis accepts a claim only if the two are equal.
 */
const CLAIM = 'I have looked at the canvas.';

type Members = Partial<AgentControllerRun>;

/** A run as its page writes it: one event after the other. */
function createRun(store: ProjectStore, first: Members) {
  let run = {
    kind: 'agent-controller',
    requestId: 'run',
    ...IDENTITY,
    userText: 'Look',
    status: 'running',
    stage: 'executor',
    sequence: 0,
    route: { routeOwner: 'direct', artifact: 'general' },
    dispatchBudgetPolicy: policy,
    toolResults: [],
    events: [],
    ...first,
  } as unknown as AgentControllerRun;
  // A function, since run is replaced at each step; a plain property would go on showing the first
  // state.
  return {
    now: () => run,
    // For a run that the repository has already stored, as a grant does. It is taken over without
    // another checkpoint.
    adopt(next: AgentControllerRun) {
      run = next;
    },
    step(type: string, detail?: object, members: Members = {}) {
      // Numbers go up by one, and the checkpoint is told the number before. A step from 4 sends a
      // run at 5 and expects 4 in the store.
      const sequence = run.sequence + 1;
      const event = {
        sequence,
        at: Date.now(),
        type,
        stage: run.stage,
        ...(detail && { detail: { ...detail } }),
      };
      // The sequence and events come after members, so a test can change the status or stage but
      // not disturb the numbering. The local run moves on only once the checkpoint has succeeded;
      // a step that throws can be followed by another with the same number.
      const next = { ...run, ...members, sequence, events: [...run.events, event] };
      assert.ok(checkpointAgentController(store, { run: next, expectedSequence: sequence - 1 }).ok);
      run = next;
    },
  };
}

const write = (store: ProjectStore, run: object) => {
  // Read afresh for each write, because edits between two writes may have raised the revision.
  const expectedRevision = requireSnapshot(store).revision;
  assert.ok(upsertAgentRun(store, { run: run as AgentRunRecord, expectedRevision }).ok);
};

function request(store: ProjectStore, requestId: string, status: string, members: object = {}) {
  // Ties the request to the run and its budget. As members are spread last, a test can replace
  // this, or set it to undefined for a request that belongs to no run.
  const dispatchRoot = { requestId: 'run', threadKey: 'chat', policy };
  const startedAt = Date.now() + 1;
  write(store, {
    kind: 'provider-request',
    requestId,
    ...IDENTITY,
    status,
    startedAt,
    dispatchRoot,
    ...members,
  });
}

const admit = (store: ProjectStore, requestId: string, model = 'm') =>
  admitAgentProviderDispatch(store, { requestId, model });

/** It did its work with all that it could spend, and nobody could be asked to check it. */
function unpaidCheck(t: TestContext) {
  // Builds the run in the order in which it would happen: a canvas read with its action record,
  // one paid turn that makes the claim, the change to the verifier stage, then a request that the
  // budget refuses. The run ends as failed, which is where ask begins.
  const store = openTestProject(t);
  const run = createRun(store, {});
  run.step('tool.started', { callId: 'c', method: 'canvas.get', params: {} });
  const data = { nodes: [], projectId: 'film' };
  const identity = { actionId: 'a', requestId: 'run', callId: 'c', ...IDENTITY, pluginId: 'core-canvas' };
  const settled = { status: 'succeeded', canonicalState: 'completed' };
  // Agrees with the tool result below in callId, method and data, and with the run in its
  // identity; these are the things that assertSettledDirectActions compares.
  const action = { ...identity, method: 'canvas.get', params: {}, mutates: false, result: data, ...settled };
  write(store, { kind: 'agent-action', requestId: 'a', projectId: 'film', ...settled, identity, action });
  const result = { callId: 'c', actionId: 'a', method: 'canvas.get', status: 'succeeded', data };
  run.step('tool.result', result, { toolResults: [result] });
  request(store, 'turn', 'running');
  // The admission between the two writes is what spends the budget. Merely recording a request as
  // running and then completed would leave it uncounted.
  admit(store, 'turn');
  request(store, 'turn', 'completed', { outputPreview: CLAIM });
  run.step('provider.turn.completed', { text: CLAIM });
  run.step('executor.completion.prose-normalized', undefined, { stage: 'verifier' });
  run.step('stage.prompt.selected', { stage: 'verifier' });
  request(store, 'refused', 'running');
  // "turn" has used the one request allowed, so this one is turned away by the ordinary budget,
  // before any leave exists.
  assert.throws(() => admit(store, 'refused'), { message: 'AGENT_DISPATCH_BUDGET_EXHAUSTED' });
  const code = 'AGENT_DISPATCH_BUDGET_EXHAUSTED';
  // Closed as failed, so that the refused request isn't left standing as running in the
  // conversation.
  request(store, 'refused', 'failed', { failure: { code } });
  run.step('run.failed', { code }, { status: 'failed' });
  // The sequence is read when ask is called, not when it is made, so it fits the run's present
  // state unless a test overrides it.
  const ask = (members: Partial<SupplementCall> = {}) =>
    authorizeAgentVerifierSupplement(store, {
      requestId: 'run',
      threadKey: 'chat',
      expectedSequence: run.now().sequence,
      additionalHttp: 1,
      model: 'm',
      ...members,
    });
  return { store, run, ask };
}

const refused = (work: () => unknown, code: string) =>
  assert.throws(work, { message: `AGENT_VERIFIER_SUPPLEMENT_${code}` });

/**
 * Only the title changes and no card is touched, yet this is enough for the canvas to count as
 * another one.
 */
const edit = (store: ProjectStore) => {
  const { revision, document } = requireSnapshot(store);
  assert.ok(
    transact(store, { expectedRevision: revision, document: { ...document, title: 'Other' } } as never).ok,
  );
};

test('the leave for one more check is given once, counted in the project, and completes the request', (t) => {
  const { store, run, ask } = unpaidCheck(t);
  const before = contentsOf(store);
  // Near misses matter here: a number given as text, a model with a trailing space, and 2, which
  // this run can't have although the run with a text on the canvas further down gets it.
  for (const [members, code] of [
    [{ additionalHttp: 3 }, 'INVALID'],
    [{ additionalHttp: '1' }, 'INVALID'],
    [{ additionalHttp: 2 }, 'INVALID'],
    [{ additionalHttp: 0 }, 'INVALID'],
    [{ model: 'm ' }, 'MODEL_REQUIRED'],
    [{ threadKey: 'other' }, 'IDENTITY'],
    [{ expectedSequence: 1 }, 'IDENTITY'],
  ] as const) {
    refused(() => ask(members), code);
  }
  // A grant that breaks off while it is being stored must leave nothing behind, so the whole
  // content is compared with that from before.
  assert.ok(withFailingDisk(3, () => assert.throws(() => ask())));
  assert.deepEqual(contentsOf(store), before);

  const { revision } = requireSnapshot(store);
  const expectedSequence = run.now().sequence;
  run.adopt(ask().run);
  // The grant itself has moved the run's sequence on, so repeating the same call with the old
  // number can't give a second leave. The canvas revision stays as it was.
  refused(() => ask({ expectedSequence }), 'IDENTITY');
  assert.equal(requireSnapshot(store).revision, revision);
  assert.deepEqual([run.now().status, run.now().verifierSupplement?.toolCount], ['running', 1]);

  run.step('provider.context.prepared', {});
  // The server sees the project through another process.
  const server = openAgain(t, store);
  request(server, 'check', 'running');
  refused(() => admit(server, 'check', 'other'), 'MODEL_MISMATCH');
  // The two counts run side by side: consumed is 2 for "turn" and "check" against an unchanged
  // limit of 1, while the leave shows 1 used of 1.
  const counted = { bounded: true, rootRequestId: 'run', consumed: 2, limit: 1 };
  assert.deepEqual(admit(server, 'check'), { ...counted, supplementalLimit: 1, supplementalConsumed: 1 });
  refused(() => admit(server, 'check'), 'EXHAUSTED');
  // The admission must leave its own trace in the project, so the newest ledger entry is read
  // directly after it.
  const entry = server.image.db.get<{ summary: string }>(
    'SELECT summary FROM ledger ORDER BY id DESC LIMIT 1',
  );
  assert.equal(entry?.summary, '追加核验请求消耗');
  // The leave covers a check, not more work with tools. As the step throws before the local run
  // moves on, the completion below uses the same sequence number.
  assert.throws(() => run.step('tool.started', {}), { message: 'AGENT_VERIFIER_SUPPLEMENT_SCOPE' });
  run.step('run.completed', undefined, { status: 'completed' });
});

test('no leave is given or used once the canvas is another one', (t) => {
  const { store, run, ask } = unpaidCheck(t);
  edit(store);
  refused(() => ask(), 'CANONICAL_CHANGED');

  // A second project, as the first can no longer get a leave. Here the edit falls between the
  // grant and the request, which shows that the canvas is compared again at dispatch.
  const other = unpaidCheck(t);
  other.run.adopt(other.ask().run);
  request(other.store, 'check', 'running');
  edit(other.store);
  refused(() => admit(other.store, 'check'), 'CANONICAL_CHANGED');
  assert.equal(run.now().status, 'failed');
});

test('while anything else is under way in the conversation no leave is given', (t) => {
  const { store, ask } = unpaidCheck(t);
  // Belongs to no run but shares the conversation's key, and that is what counts. Writing it again
  // as cancelled settles it, and the same call then succeeds.
  request(store, 'talk', 'running', { dispatchRoot: undefined });
  refused(() => ask(), 'UNSETTLED');
  request(store, 'talk', 'cancelled', { dispatchRoot: undefined });
  assert.ok(ask().ok);
});

test('leave that was never used can be taken up, as long as nothing was sent', (t) => {
  const { store, run, ask } = unpaidCheck(t);
  run.adopt(ask().run);
  // The run breaks off after the grant but before any request was written, so the leave is still
  // unspent.
  run.step('run.outcome-unknown', { code: 'x' }, { status: 'outcome-unknown' });
  // Read from the store at each call, because the answer changes within this test: eligible here,
  // exhausted at the end.
  const admission = () => (readAgentRun(store, 'run') as AgentControllerRun).verifierSupplementAdmission!;
  const { eligible, grantId, currentSourceBinding, expectedRevision } = admission();
  assert.ok(eligible);
  // Names the grant, the source and the canvas revision that the user saw. The calls below spoil
  // one thing at a time, and each has its own code; even a superfluous member is refused.
  const amendment = { grantId, expectedSourceBinding: currentSourceBinding, expectedRevision };
  const amend = (members: object) => ask({ additionalHttp: 0, amendment: { ...amendment, ...members } });
  refused(() => amend({ more: 1 }), 'INVALID');
  refused(() => amend({ expectedRevision: 1 }), 'CANONICAL_CHANGED');
  refused(() => amend({ expectedSourceBinding: 'x' }), 'SOURCE_CHANGED');
  run.adopt(amend({}).run);
  // Taking up the old leave adds two events in this order: first the unsent attempt is settled,
  // then the leave is amended.
  assert.deepEqual(
    run
      .now()
      .events.slice(-2)
      .map(({ type }) => type),
    ['verifier.pre-dispatch.reconciled', 'user.verification.supplement.amended'],
  );
  request(store, 'check', 'running');
  assert.ok(admit(store, 'check').bounded);
  // The same break as before, but now "check" has been admitted. The one request is spent, so the
  // leave can't be taken up again.
  run.step('run.outcome-unknown', { code: 'x' }, { status: 'outcome-unknown' });
  assert.deepEqual([admission().eligible, admission().code], [false, 'AGENT_VERIFIER_SUPPLEMENT_EXHAUSTED']);
});

test('a check whose answer was no good may be made once more within the budget', (t) => {
  const store = openTestProject(t);
  const run = createRun(store, { dispatchBudgetPolicy: { ...policy, providerHttp: 4 } });
  // Carries the run's larger budget instead of the default of request, since the policy on a
  // request has to match that of its run.
  const dispatchRoot = { requestId: 'run', threadKey: 'chat', policy: { ...policy, providerHttp: 4 } };
  const result = { callId: 'c', actionId: 'a', method: 'canvas.get', status: 'succeeded', data: {} };
  run.step('tool.result', result, { toolResults: [result] });
  run.step('provider.turn.completed', { text: CLAIM });
  run.step('executor.completion.prose-normalized', undefined, { stage: 'verifier' });
  const fail = () => {
    // A verdict that breaks off in the middle of its JSON, so it can't be read as an answer.
    run.step('provider.turn.completed', { text: '{"kind":"fin' });
    run.step('run.failed', { code: 'VERIFICATION_FAILED' }, { status: 'failed' });
  };
  const ask = (model = 'm') =>
    authorizeAgentVerifierSupplement(store, {
      requestId: 'run',
      threadKey: 'chat',
      expectedSequence: run.now().sequence,
      additionalHttp: 0,
      model,
    });
  fail();
  // One unreadable verdict isn't enough. The leave is given only after the retry requested below
  // has failed in the same way.
  refused(() => ask(), 'INVALID');
  const reason = 'malformed-direct-verdict';
  const detail = { replayEdit: false, resetDispatchBudget: false, reason };
  run.step('verifier.retry.requested', detail, { status: 'running' });
  fail();
  run.adopt(ask().run);
  request(store, 'check', 'running', { dispatchRoot });
  // In a recovery the model is one of the conditions of scope, so another model gives SCOPE here
  // where the first test gets MODEL_MISMATCH.
  refused(() => admit(store, 'check', 'other'), 'SCOPE');
  // The request is paid from the original budget, 1 of 4. The leave adds nothing, hence a
  // supplementalLimit of 0 beside a supplementalConsumed of 1.
  assert.deepEqual(admit(store, 'check'), {
    bounded: true,
    rootRequestId: 'run',
    consumed: 1,
    limit: 4,
    supplementalLimit: 0,
    supplementalConsumed: 1,
  });
  request(store, 'check', 'completed', { dispatchRoot });
  fail();
  // The same program would judge in the same way.
  refused(() => ask(), 'INVALID');
});

test('a text that stands on the canvas may be checked twice more, the second time only for its form', (t) => {
  const store = openTestProject(t);
  const run = createRun(store, { route: { routeOwner: 'direct', artifact: 'text.planning' } });
  const { revision, document } = requireSnapshot(store);
  const nodes = document.nodes.map((node) =>
    node.id === 'a' ? { ...node, data: { ...node.data, text: 'A plan' } } : node,
  );
  // Relies on card "a" being the first of the test project; otherwise the patch would carry a card
  // without the new text.
  const patch = [{ op: 'replace', path: '/nodes/0', value: nodes[0] }];
  const payload = { actionId: 'write' };
  // A real write, so that the ledger holds an entry whose id and revision the receipt below can
  // quote.
  const written = canonicalPatch(store, {
    expectedRevision: revision,
    patch,
    action: 'agent.canvas.edit',
    payload,
  } as never);
  assert.ok(written.ok);
  const stored = requireSnapshot(store).document.nodes;
  const { ledgerId, revision: canonicalRevision } = written;
  const historyRef = `project-ledger:${ledgerId}`;
  const results = [
    {
      callId: 'w',
      actionId: 'write',
      method: 'canvas.edit',
      status: 'succeeded',
      data: { projectId: 'film', ledgerId, canonicalRevision, historyRef, document: { nodes: [stored[0]] } },
    },
    {
      callId: 'r',
      actionId: 'read',
      method: 'canvas.get',
      status: 'succeeded',
      data: { projectId: 'film', revision: canonicalRevision, nodes: stored },
    },
  ];
  // The nodeId together with data.text makes "a" a touched text, and callId "w" leads from the
  // receipt to this event. That is how isInLedger knows which card to compare.
  const operations = [{ op: 'updateNode', nodeId: 'a', data: { text: 'A plan' } }];
  run.step('tool.started', { callId: 'w', method: 'canvas.edit', params: { operations } });
  run.step('tool.result', {}, { toolResults: results });
  request(store, 'turn', 'running');
  admit(store, 'turn');
  request(store, 'turn', 'completed');
  run.step('run.failed', { code: 'AGENT_DISPATCH_BUDGET_EXHAUSTED' }, { status: 'failed' });
  const call = { requestId: 'run', threadKey: 'chat', additionalHttp: 2, model: 'm' };
  const given = authorizeAgentVerifierSupplement(store, { ...call, expectedSequence: run.now().sequence });
  run.adopt(given.run);
  // The read put in above has no totalNodeCount, so the last result can't be that one as it stood;
  // the granted run ends with a read that counts both cards.
  const read = given.run.toolResults!.at(-1)!;
  assert.deepEqual(
    [read.method, (read.data as { totalNodeCount: number }).totalNodeCount],
    ['canvas.get', 2],
  );

  request(store, 'first', 'running');
  admit(store, 'first');
  request(store, 'second', 'running');
  // One of the two requests is still free, but a second needs a reason: "first" must have
  // completed, and an invalid answer must be recorded after it. The next two lines supply both.
  refused(() => admit(store, 'second'), 'PROTOCOL_CORRECTION_REQUIRED');
  request(store, 'first', 'completed');
  run.step('provider.response.invalid', { code: 'VERIFICATION_FAILED', attempt: 1 });
  // Three requests in all: "turn", "first" and "second".
  assert.equal((admit(store, 'second') as { consumed: number }).consumed, 3);
  // The user's own text replaces the checked one after both checks were sent. The verdict would
  // then be about a text that no longer stands there, so completing the run is refused.
  transact(store, {
    expectedRevision: requireSnapshot(store).revision,
    document: {
      ...document,
      nodes: [{ ...stored[0]!, data: { ...stored[0]!.data, text: 'Mine' } }, stored[1]],
    },
  } as never);
  assert.throws(() => run.step('run.completed', undefined, { status: 'completed' }), {
    message: 'AGENT_VERIFIER_SUPPLEMENT_CANONICAL_CHANGED',
  });
});
