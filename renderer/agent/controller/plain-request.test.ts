/*
 * Runs whole requests through answerAtOnce with the real controller and request tools, while
 * transport, actions, skills and display are played by `ask`. Each test scripts the model as a
 * function of the turn number, waits for `ended`, and then reads what was sent, shown and learnt.
 * Additions and stops are made from within a turn, since they need a request that is still open.
 * The turn count matters throughout: it shows whether the model was asked again, and no more often
 * than it should be.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { createRequestTools } from '../intent/request-tools.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import type { TurnRequest } from '../turns/agent-transport.ts';
import { answerAtOnce, type PlainHost, type PlainRequest } from './plain-request.ts';
import type { RoleTexts } from './roles.ts';

/**
 * Any role or contract can be looked up and reads as empty, so no prompt text has to be kept in
 * step with the tests.
 */
const TEXTS = {
  roles: new Proxy({}, { get: () => '' }),
  contracts: new Proxy({}, { get: () => '' }),
} as unknown as RoleTexts;
const said = (id: string, text: string, more: object = {}) => ({ id, text, message: { text }, ...more });
/**
 * Gives undefined where the work succeeds, so comparing with a code also fails when nothing was
 * refused.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => undefined,
    (error) => failureOf(error).code,
  );
const call = (callId: string) =>
  ({ callId, method: 'canvas.get', params: {}, validation: { ok: true } }) as unknown as ProviderToolCall;
const reading = { method: 'canvas.get', inputSchema: {}, nature: 'read' } as unknown as CatalogTool;

/** `answer` gets each turn, and the request in which it is taken. */
function ask(
  answer: (turn: number, own: PlainRequest) => Promise<string | readonly ProviderToolCall[]>,
  more: object = {},
) {
  const userText = 'Tell me about boats';
  // Holds the latest value of each member that was shown, not the history: every change is laid
  // over the one before.
  const seen: { status?: string; text?: string } = {};
  const turns: TurnRequest[] = [];
  const learnt: string[] = [];
  const stop = new AbortController();
  const known: Record<string, unknown> = {
    ...{ answerId: 'answer', messageId: 'said', words: () => '' },
    change: (members: object) => Object.assign(seen, members),
    call: () => ({ status() {}, receipt() {} }),
  };
  // The transport below hands `own` to the script, so the first turn must not be reached before
  // answerAtOnce has returned; reading it sooner would throw a ReferenceError.
  const own: PlainRequest = answerAtOnce({
    ...{ userText, prompt: userText, systemPrompt: '', texts: TEXTS, chosen: { provider: 'local' } },
    place: { projectId: 'film', canvasId: 'film', threadKey: 'chat' },
    shown: new Proxy(known, { get: (_, name: string) => known[name] ?? (() => {}) }),
    tools: createRequestTools(() => [reading])({ userText, provider: 'local' }),
    actions: {
      stopped: () => undefined,
      calls: { snapshot: () => [] },
      // The receipt bears the id of its call, by which results are told apart later.
      invoke: async (_: unknown, { callId, method }: ProviderToolCall) => {
        return { actionId: '', callId, method, status: 'succeeded', data: { nodes: [] } };
      },
    },
    signal: stop.signal,
    onRequestId() {},
    transport: {
      // Calls come back with the finished reply. `answerCall` is never used here, and it is the
      // one place in the plain request that needs a ledger, so the host goes without one.
      async stream(request: TurnRequest) {
        turns.push(request);
        const requestId = `turn_${turns.length}`;
        // Told before the script runs, so that the request already knows its turn while something
        // is added or stopped.
        request.onRequestId?.(requestId);
        const reply = await answer(turns.length, own);
        const isText = typeof reply === 'string';
        return { requestId, text: isText ? reply : '', toolCalls: isText ? [] : reply, cancelled: false };
      },
    },
    skills: { skillFor: async () => ({ decision: {}, instructions: '' }) },
    // Asked for only when words are added and tools are allowed; without a backend the look at
    // named media is skipped.
    backend: () => undefined,
    // Settles at once, so `learn` has run before `ended` resolves. A slower one would let a test
    // look at `learnt` too early.
    saved: async () => {},
    learn: ({ assistantText }: { assistantText: string }) => learnt.push(assistantText),
    ...more,
  } as unknown as PlainHost);
  return { own, turns, seen, learnt, stop };
}

test('a greeting costs one request, and a silent model is asked once more', async () => {
  const greeting = ask(async () => 'Hello!');
  await greeting.own.ended;
  assert.deepEqual([greeting.turns.length, greeting.seen.text], [1, 'Hello!']);
  assert.deepEqual(greeting.learnt, ['Hello!']);
  const silent = ask(async () => '');
  await silent.own.ended;
  // The second silence is accepted as the end. It counts as completed, but showEnd returns before
  // anything is learnt from it.
  assert.deepEqual([silent.turns.length, silent.seen.status, silent.learnt], [2, 'completed', []]);
});

test('what a model has called for reaches it in the place of its call', async () => {
  const { own, turns, seen } = ask(async (turn) => (turn === 1 ? [call('one'), call('two')] : 'Two cards.'));
  await own.ended;
  assert.deepEqual(
    turns[1]?.toolResults?.map(({ callId }) => callId),
    ['one', 'two'],
  );
  // Results alone carry the second turn; the user's words aren't sent again as its prompt.
  assert.deepEqual([turns[1]?.prompt, seen.text], ['', 'Two cards.']);
});

test('what is added to an answer is heard once, in its order, and ends with it', async () => {
  const { own, turns } = ask(async (turn, request) => {
    if (turn > 1) return 'Boats float.';
    assert.equal(await codeOf(request.steer('other', said('one', 'Briefly'))), 'AGENT_STEER_REQUEST_CHANGED');
    assert.equal(await codeOf(request.steer('answer', said('one', ' '))), 'AGENT_STEER_INPUT_REQUIRED');
    // Added while the first turn is still open, so its long answer isn't the end. The repeated id
    // `one` must not bring its words a second time: the pattern below ends with the rafts, and a
    // repeat after them would fail it.
    await Promise.all([
      request.steer('answer', said('one', 'Briefly')),
      request.steer('answer', said('two', 'About rafts, too')),
      request.steer('answer', said('one', 'Briefly')),
    ]);
    return 'A long answer.';
  });
  await own.ended;
  assert.match(turns[1]!.prompt, /\nBriefly\n\nAbout rafts, too$/);
  assert.equal(turns.length, 2);
  // Once the request has ended there is no turn left to hear it, and the addition is refused, not
  // kept.
  assert.equal(await codeOf(own.steer('answer', said('late', 'More'))), 'AGENT_STEER_NO_ACTIVE_TURN');
});

test('whoever stops an answer has what was added to it unheard', async () => {
  const { own, seen, stop } = ask(async (_, request) => {
    await request.steer('answer', said('one', 'Briefly'));
    stop.abort();
    // Rejects as a transport does that was cut off. The signal is already aborted, so `work` stops
    // the controller and shows a cancelled answer, not a failed one.
    throw stop.signal.reason;
  });
  await own.ended;
  assert.deepEqual([seen.status, own.run().status], ['cancelled', 'cancelled']);
  // Accepted but never applied: it stays pending, and its id goes to `shown.unheard`.
  assert.deepEqual(own.run().steering?.appliedIds, []);
});

test('what an added word names is looked up, unless its user wants no tools', async () => {
  const reference = {
    projectId: 'film',
    kind: 'canvas-node',
    id: 'card',
    exactReferenceId: 'r1',
    label: 'Boat',
  };
  const executionContext = `\n[Project references]\n${JSON.stringify(reference)}`;
  for (const [text, looks] of [
    ['And what is this?', 1],
    ['And what is this? Do not use any tools.', 0],
  ] as const) {
    // Counts how often the project is opened. In the second case belongingTo finds tools
    // disallowed and never asks for the backend, yet the added words still reach the model.
    let opened = 0;
    const backend = () => ({
      async projectOpen() {
        opened += 1;
        return { document: { nodes: [{ id: 'card', type: 'text', data: {} }], edges: [] } };
      },
    });
    const { own, turns } = ask(
      async (turn, request) => {
        if (turn === 1) await request.steer('answer', said('one', text, { executionContext }));
        return 'A boat floats.';
      },
      { backend },
    );
    await own.ended;
    assert.match(turns[1]!.prompt, /And what is this\?/);
    assert.equal(opened, looks, text);
  }
});

// The refusal is known by its HTTP status in one case and by its code in the other; both must lead
// the same way.
for (const [why, refusal] of [
  ['takes no pictures', { httpStatus: 400 }],
  ['gets no pictures by its settings', { code: 'AGENT_PROVIDER_IMAGE_INPUT_DISABLED' }],
] as const) {
  test(`a model that ${why} is told of those that the message names, and asked once more`, async () => {
    const picture = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
    const named = { callId: 'attachment:0', compatibilityContext: true, content: '{"label":"Boat"}' };
    const { own, turns, seen } = ask(
      async (turn) => {
        if (turn === 1) throw Object.assign(new Error('no pictures'), refusal);
        return turn === 2 ? [call('one')] : 'I cannot see it.';
      },
      { seen: async () => [{ ...named, contentItems: [picture] }] },
    );
    await own.ended;
    assert.equal(seen.text, 'I cannot see it.');
    // The first turn carries the picture. The second has no results, as the label went into its
    // prompt as text, and the third has only the receipt of the call: the picture doesn't come
    // back.
    assert.deepEqual(
      turns.map(({ toolResults }) => toolResults?.length),
      [1, 0, 1],
    );
    assert.match(turns[1]!.prompt, /^Tell me about boats\n\n[\s\S]*"Boat"/);
  });
}

test('a model that goes on calling tools comes to its end', async () => {
  // Each turn calls under a new id and never says a word, so only the step limit can end it. The
  // test leaves the exact limit open and holds it to 60 turns at most.
  const { own, turns } = ask(async (turn) => [call(`read_${turn}`)]);
  await own.ended;
  assert.ok(turns.length <= 60, String(turns.length));
  assert.equal(own.run().events.at(-1)?.detail?.code, 'AGENT_ROLE_STEP_LIMIT');
});
