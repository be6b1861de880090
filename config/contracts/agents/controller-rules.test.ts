// What page, host and server judge alike of an agent's run.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DRAWING_ANIMATION_PRESET, defaultDrawingScene } from '../drawing/drawing-scene.ts';
import {
  controllerContextBindingText,
  controllerContextPrompt,
  controllerContextSnapshot,
  controllerContextThreadKey,
  controllerMessageSource,
} from './controller-context.ts';
import type { AgentControllerRun } from './controller-runs.ts';
import {
  canRecoverCommittedDrawingReadback,
  canRetrySettledDirectVerifier,
  settledDirectVerifierRetryReason,
} from './drawing-readback.ts';
import { isAgentFinalProtocol } from './final-verdict.ts';
import { canContinueWithProvider } from './provider-threads.ts';
import {
  agentAuthoredUserText,
  assertControllerSteering,
  controllerSteeringState,
  currentUserRequestContinuation,
  effectiveControllerUserText,
  originalUserRequestText,
} from './steering.ts';
import { committedTextDelivery } from './text-delivery.ts';
import {
  canonical,
  unconsumedVerifierSupplementCandidate,
  verificationRecoveryCandidate,
  verificationSupplementCandidate,
} from './verifier-supplement.ts';
import { parseOperationJsonValue, parseWholeJsonObject, parseWholeJsonValue } from './whole-json.ts';

/**
 * A stage is named only where it isn't the executor's, since `runOf` fills that one in.
 */
type Step = [type: string, detail?: object, stage?: string];

function runOf(steps: readonly Step[], members: object = {}): AgentControllerRun {
  // Sequences count from 1 in the order of the list, so a test can cite a step by its place: an
  // authorization given as the third step has sequence 3, which is what the grant further down
  // names.
  const events = steps.map(([type, detail, stage = 'executor'], index) => ({
    sequence: index + 1,
    at: index + 1,
    type,
    stage,
    detail,
  }));
  // `members` is spread last and so wins over each default. The sequence is taken from the number
  // of steps, which keeps it equal to that of the last event unless a test overrides it.
  const run = {
    kind: 'agent-controller',
    requestId: 'run',
    projectId: 'film',
    threadKey: 'chat',
    provider: 'local',
    userText: 'Write a plan',
    sequence: events.length,
    status: 'failed',
    stage: 'verifier',
    route: { routeOwner: 'direct', artifact: 'text.planning' },
    dispatchBudgetPolicy: { providerHttp: 3, automaticRetries: 0, auxiliaryProviderRequests: 0 },
    events,
    toolResults: [],
    ...members,
  };
  // The cast goes through `unknown`, so the compiler doesn't check what `members` brings: a
  // misspelt member would go unnoticed and leave the default in place.
  return run as unknown as AgentControllerRun;
}

test('a reply counts as JSON only as a whole', () => {
  // Where the third entry is absent, both parsers must agree: ' [1] ' gives [1] either way.
  // 'Please apply {"a":1}!' has one, because only the operation parser looks past the words around
  // the value. The text 'null' parses to null, so that result alone doesn't tell it from a
  // refusal.
  const cases: [text: string, value: unknown, operation?: unknown][] = [
    ['```json\n{"a":1}\n```', { a: 1 }],
    ['```js\n{"a":1}\n```', null],
    ['``` json\n{"a":1}\n```', null],
    ['```json\n{"a":1}\n``` done', null],
    ['Here: {"a":1}', null],
    [' [1] ', [1]],
    ['null', null],
    ['请执行[1]。', null, [1]],
    ['execute{"a":1}', null, null],
    ['Please apply {"a":1}!', null, { a: 1 }],
    ['应用 {"a":1}!!', null, null],
  ];
  for (const [text, value, operation = value] of cases) {
    // The text is passed as the message, so a failing row names itself.
    assert.deepEqual([parseWholeJsonValue(text), parseOperationJsonValue(text)], [value, operation], text);
  }
  // An array passes as a whole value, as ' [1] ' does above, but not as an object.
  assert.equal(parseWholeJsonObject('[1]'), null);
  const verdict = {
    kind: 'final',
    outcome: 'blocked',
    verified: false,
    text: 'No',
    evidenceIndexes: [],
    acknowledgedFailureIndexes: [],
  };
  assert.ok(isAgentFinalProtocol(verdict));
  // The verdict was accepted just before, and each round spoils one member of it, so a refusal can
  // only come from that member: one too many, an unknown outcome, a blank text, or indexes that
  // aren't a list.
  for (const wrong of [{ more: 1 }, { outcome: 'done' }, { text: ' ' }, { evidenceIndexes: 1 }]) {
    assert.equal(isAgentFinalProtocol({ ...verdict, ...wrong }), false);
  }
});

test('what a user adds belongs to his request as soon as it is taken up', () => {
  const requestId = 'run';
  // Accepting carries the text and applying names only ids, so the state has to be put together
  // from both kinds of event.
  const accepted = (id: string, text: string): Step => [
    'user.steering.accepted',
    { requestId, input: { id, text } },
  ];
  const applied = (...inputIds: string[]): Step => ['user.steering.applied', { requestId, inputIds }];
  // Of two accepted inputs only 'a' is applied: 'b' must stay pending and keep out of the
  // effective text. The references block at the end of the user's text must be gone from it too.
  const run = runOf([accepted('a', 'in red'), accepted('b', 'shorter'), applied('a')], {
    userText: 'Write a plan\n\n[project references]\n{"id":1}',
  });
  const steering = controllerSteeringState(run.events);
  assert.deepEqual(steering, { pending: [{ id: 'b', text: 'shorter' }], appliedIds: ['a'] });
  assertControllerSteering({ ...run, steering });
  assert.equal(effectiveControllerUserText(run), 'Write a plan\n\n[User steering update]\nin red');
  const invalid = { message: 'agent_controller_steering_invalid' };
  // The events hold steering, but this run carries no `steering` member to match them. The next
  // case has the right state, but its events name request 'run' while the run is called 'other'.
  assert.throws(() => assertControllerSteering(run), invalid);
  assert.throws(() => assertControllerSteering({ ...run, requestId: 'other', steering }), invalid);
  // With sequence 3 this covers all three events, so steps that name the earlier request are
  // accepted in the run that goes on from it.
  const continuedFrom = { requestId: run.requestId, provider: 'first', sequence: run.events.length };
  assertControllerSteering({ ...run, requestId: 'other', steering, continuedFrom });
  // In turn: applied before it was accepted, applied without any id, the same id twice in one
  // step, a blank text, and one id accepted twice.
  for (const steps of [
    [applied('a'), accepted('a', 'x')],
    [accepted('a', 'x'), applied()],
    [accepted('a', 'x'), applied('a', 'a')],
    [accepted('a', ' ')],
    [accepted('a', 'x'), accepted('a', 'y')],
  ]) {
    assert.throws(() => controllerSteeringState(runOf(steps).events), invalid);
  }
  const carried = currentUserRequestContinuation('Write', 'Go on');
  assert.equal(originalUserRequestText(carried), 'Write');
  // This heading differs from the one cut off above by its capital and by the words on the same
  // line, so it stays as the user's own text.
  assert.equal(
    agentAuthoredUserText('Write\n\n[Project references] here'),
    'Write\n\n[Project references] here',
  );
});

test('a turn is bound to what was prepared for it', () => {
  // Request and continuation are equal here, and the prompt must hold 'Write' once. The empty
  // evidence and planning are filtered out, so they leave no extra blank lines.
  const sections = {
    request: 'Write',
    continuation: 'Write',
    stage: 'Do it',
    evidence: '',
    planning: '',
    execution: 'on canvas',
    memory: 'likes red',
  };
  const snapshot = {
    format: 'agent-controller-context.v1',
    rootRequestId: 'run',
    projectId: 'film',
    threadKey: 'chat',
    stage: 'executor',
    startedAt: '1',
    providerTurnCount: 1,
    humanMessages: [{ id: 'initial', text: '' }],
    sections,
  };
  const prompt = 'Write\n\nDo it\n\n[Host execution context]\non canvas\n\nlikes red';
  // A stray member beside the sections, here `sequence`, is left out without an error, whereas an
  // unknown section makes the snapshot throw.
  assert.equal(
    controllerContextPrompt(controllerContextSnapshot({ ...snapshot, sequence: 4 }).sections),
    prompt,
  );
  // Both prompts are trimmed before they are bound, so the spaces around 'You' and the leading
  // line break make no difference.
  assert.deepEqual(JSON.parse(controllerContextBindingText(snapshot, ' You ', `\n${prompt}`)), {
    snapshot,
    systemPrompt: 'You',
    prompt,
  });
  const invalid = { message: 'AGENT_CONTROLLER_CONTEXT_INVALID' };
  // An empty system prompt is allowed. What throws is the one changed word, since the prompt must
  // equal the one built again from the sections.
  assert.throws(() => controllerContextBindingText(snapshot, '', prompt.replace('red', 'blue')), invalid);
  // Each case breaks one rule: no unknown section, sections are texts, the first human message is
  // 'initial', ids are unique, the turn count starts at 1, and `startedAt` isn't empty.
  for (const wrong of [
    { sections: { ...sections, more: '' } },
    { sections: { ...sections, memory: 1 } },
    { humanMessages: [{ id: 'steering:a', text: 'x' }] },
    { humanMessages: [snapshot.humanMessages[0], snapshot.humanMessages[0]] },
    { providerTurnCount: 0 },
    { startedAt: '' },
  ]) {
    assert.throws(() => controllerContextSnapshot({ ...snapshot, ...wrong }), invalid);
  }
  // The pattern works on UTF-16 units, so the emoji becomes two underscores and the colon one.
  // That makes 133 characters, of which the last 120 are kept: 117 times x and the three
  // underscores.
  assert.equal(controllerContextThreadKey(`${'x'.repeat(130)}:😀`), `${'x'.repeat(117)}___`);
  // An empty `startedAt` is fine in a mark, though a snapshot refuses it.
  const mark = { format: snapshot.format, rootRequestId: 'run', startedAt: '', kind: 'human', id: 'initial' };
  const source = (role: string, members: object) =>
    controllerMessageSource({ role, __controllerContext: { ...mark, sequence: 1, ...members } });
  assert.equal(source('user', {})?.id, 'initial');
  // For the kind 'context' the id must be one of the sections, which 'initial' isn't; a sequence
  // must be at least 1.
  for (const wrong of [{ kind: 'context' }, { sequence: 0 }]) assert.equal(source('user', wrong), undefined);
  assert.equal(source('assistant', {}), undefined);
});

/**
 * Revision, ledger id and history reference all come from one number, so a made-up write can't
 * contradict itself.
 */
const committed = (ledgerId: number) => ({
  canonicalRevision: ledgerId,
  ledgerId,
  historyRef: `project-ledger:${ledgerId}`,
});
const textNode = (id: string, text: string) => ({ id, type: 'text', data: { text } });
const writing = (callId: string, ledgerId: number, ...nodes: object[]) => ({
  callId,
  method: 'canvas.edit',
  status: 'succeeded',
  data: { ...committed(ledgerId), document: { nodes } },
});
/**
 * A read has its nodes and revision directly in `data`, while a write holds its nodes under
 * `document`.
 */
const reading = (revision: number, ...nodes: object[]) => ({
  callId: 'get',
  method: 'canvas.get',
  status: 'succeeded',
  data: { projectId: 'film', revision, nodes },
});
/**
 * The `callId` ties this step to its result, so it must be the same as the one given to `writing`.
 */
const call = (callId: string, ...operations: object[]): Step => [
  'tool.started',
  { callId, method: 'canvas.edit', params: { operations } },
];
const exhausted: Step = ['run.failed', { code: 'AGENT_DISPATCH_BUDGET_EXHAUSTED' }, 'verifier'];

test('a text is delivered once it was read back as it was written', () => {
  const [a, b] = [textNode('a', 'One'), textNode('b', 'Two')];
  // The calls show both forms of writing: whole nodes first, then new data for a node named by its
  // id.
  const calls = [call('w1', { node: a }, { node: b }), call('w2', { nodeId: 'a', data: { text: 'New' } })];
  const changed = textNode('a', 'New');
  const writes = [writing('w1', 5, a, b), writing('w2', 6, changed, b)];
  const delivered = (toolResults: object[], cited?: number[]) =>
    committedTextDelivery(
      runOf([...calls, exhausted], { toolResults }),
      cited,
      (name) => name === 'canvas.edit',
    );
  // A preview succeeds with the same method as a write but persists nothing, so it must be listed
  // apart from the writes.
  const preview = {
    callId: 'p',
    method: 'canvas.edit',
    status: 'succeeded',
    data: { status: 'validation_only', validateOnly: true, persisted: false },
  };
  const whole = [...writes, reading(6, changed, b), preview];
  assert.deepEqual(delivered(whole), {
    text: 'New\n\nTwo',
    nodes: [changed, b],
    writeIndexes: [0, 1],
    readIndex: 2,
    previewIndexes: [3],
  });
  // Each case lacks one condition: the cited results leave out the first write, the read is at
  // revision 5 though the last write made 6, it still shows the old text of 'a', it comes before
  // the second write, or there is none.
  assert.equal(delivered(whole, [1, 2]), undefined);
  assert.equal(delivered([...writes, reading(5, changed, b)]), undefined);
  assert.equal(delivered([...writes, reading(6, a, b)]), undefined);
  assert.equal(delivered([writes[0]!, reading(6, a, b), writes[1]!]), undefined);
  assert.equal(delivered(writes), undefined);

  const candidate = verificationSupplementCandidate(
    runOf([...calls, exhausted], { toolResults: whole, stage: 'executor' }),
  );
  assert.deepEqual(candidate?.nodes, [changed, b]);
  // A word from the user after the calls rules out the supplement, although the results are the
  // same as before.
  const steered = runOf([...calls, ['user.steering.accepted'], exhausted], { toolResults: whole });
  assert.equal(verificationSupplementCandidate(steered), undefined);
});

test('a result is checked again only when nobody judged it', () => {
  const claim = (text: string): Step => ['provider.turn.completed', { text }];
  const ready = claim('{"kind":"ready_for_verification","summary":"Done"}');
  // Only the summary differs from `ready`, and that is enough: a claim that still awaits approval
  // gives no candidate.
  const waiting = claim('{"kind":"ready_for_verification","summary":"Awaiting approval"}');
  const direct = {
    route: { routeOwner: 'direct', artifact: 'canvas.edit' },
    toolResults: [{ callId: 'w', method: 'canvas.edit', status: 'succeeded', actionId: 'a1' }],
  };
  // The verifier's prompt was selected, but no turn of his follows unless a test adds one. Even
  // the reply 'no' then ends the candidacy.
  const asked: Step = ['stage.prompt.selected', {}, 'verifier'];
  const unpaid = (said: Step, ...more: Step[]) => runOf([call('w'), said, asked, ...more, exhausted], direct);
  assert.equal(verificationSupplementCandidate(unpaid(ready))?.mode, 'settled-direct');
  assert.equal(verificationSupplementCandidate(unpaid(waiting)), undefined);
  const turned: Step = ['provider.turn.completed', { text: 'no' }, 'verifier'];
  assert.equal(verificationSupplementCandidate(unpaid(ready, turned)), undefined);

  const judged = (reply: string, members: object = {}) =>
    runOf(
      [
        call('w'),
        ready,
        ['verifier.retry.requested', {}, 'verifier'],
        ['provider.turn.completed', { text: reply }, 'verifier'],
        ['run.failed', { code: 'VERIFICATION_FAILED' }, 'verifier'],
      ],
      { ...direct, ...members },
    );
  assert.ok(verificationRecoveryCandidate(judged('I think so')));
  // This reply says it is verified but has no text and no index lists, unlike the full verdict in
  // the first test, and it can still be recovered. A plain `verified: false` counts as a
  // judgement: it bars recovery and leaves going on with a provider open.
  assert.ok(verificationRecoveryCandidate(judged('{"kind":"final","verified":true,"outcome":"completed"}')));
  assert.ok(!verificationRecoveryCandidate(judged('{"kind":"final","verified":false}')));
  assert.ok(!canContinueWithProvider(judged('I think so')));
  assert.ok(canContinueWithProvider(judged('{"kind":"final","verified":false}')));

  const failed: Step = ['run.failed', { code: 'VERIFICATION_FAILED' }, 'verifier'];
  const once = runOf([call('w'), ready, failed], direct);
  assert.equal(settledDirectVerifierRetryReason(once), 'malformed-direct-verdict');
  // A retry that was already requested bars another.
  const retried = runOf([call('w'), ready, ['verifier.retry.requested'], failed], direct);
  assert.ok(!canRetrySettledDirectVerifier(retried));

  const grant = {
    schema: 'agent-verifier-supplement.v1',
    id: 'g',
    mode: 'settled-direct',
    requestId: 'run',
    additionalHttp: 1,
    authorizationSequence: 3,
    toolCount: 1,
  };
  const authorized: Step = ['user.verification.supplement.authorized', { authorization: grant }, 'verifier'];
  const granted = { ...direct, verifierSupplement: grant };
  assert.ok(unconsumedVerifierSupplementCandidate(runOf([call('w'), ready, authorized, failed], granted)));
  // One turn of the verifier after the authorization uses up the grant.
  assert.ok(
    !unconsumedVerifierSupplementCandidate(runOf([call('w'), ready, authorized, turned, failed], granted)),
  );
  // Keys are sorted, but the order within an array is kept.
  assert.equal(canonical({ b: 1, a: [2, 1], 1: 0 }), '{"1":0,"a":[2,1],"b":1}');
});

test('a committed drawing is read again once, without drawing it again', () => {
  const points = [0, 5, 9].map((at) => [at, at]);
  const keyframes = [{ time: 0, x: 0, y: 0 }];
  const layer = { id: 'l', name: 'Line', type: 'path', width: 99, height: 99, keyframes, points };
  const drawingScene = { ...defaultDrawingScene(), layers: [layer] };
  const node = (scene: object) => ({
    id: 'd',
    type: 'file',
    data: { customNodeTypeId: DRAWING_ANIMATION_PRESET.id, drawingScene: scene },
  });
  const edit = { type: 'updateNode', nodeId: 'd', data: { drawingScene } };
  const result = { ...writing('w', 4, node(drawingScene)), target: { projectId: 'film' } };
  const unread: Step = ['run.failed', { code: 'DRAWING_CANONICAL_READ_FAILED' }];
  // Extra steps go between the edit and the failed read, so the failure stays the last event.
  const drawing = (members: object = {}, ...steps: Step[]) =>
    runOf([call('w', edit), ...steps, unread], {
      stage: 'executor',
      route: { routeOwner: 'direct', artifact: 'canvas.drawing' },
      toolResults: [result],
      ...members,
    });
  assert.ok(canRecoverCommittedDrawingReadback(drawing()));
  // Reading again is refused once it was already requested, and also when a second edit was
  // started that has no result.
  assert.ok(!canRecoverCommittedDrawingReadback(drawing({}, ['drawing.readback.recovery.requested'])));
  assert.ok(!canRecoverCommittedDrawingReadback(drawing({}, call('w2', edit))));
  // The write gives back a scene with another width than the edit sent, so the result doesn't
  // prove that the drawing was committed as asked.
  const other = writing('w', 4, node({ ...drawingScene, width: 320 }));
  const mismatched = { toolResults: [{ ...other, target: { projectId: 'film' } }] };
  assert.ok(!canRecoverCommittedDrawingReadback(drawing(mismatched)));
});
