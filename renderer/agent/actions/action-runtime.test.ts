/*
 * Runs tool calls through the action runtime above a stored test project, and checks which are
 * refused, asked about, carried out or left with an unknown outcome. Each test opens its own
 * project, with the canvas methods and whatever made-up tools it passes in. A call that leads to a
 * question doesn't end before the answer, so it is started first and awaited together with
 * `answer` or after it. What a tool really did is seen from arrays and counters that its `execute`
 * fills, what the user saw from the questions' state, and what the project keeps from the ledger.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { AgentActionRecord } from '../../../config/contracts/agents/run-records.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { createProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { AgentMethod, MethodResult } from '../methods/agent-method.ts';
import { CANVAS_METHODS } from '../methods/canvas/canvas-methods.ts';
import { withHostReceipt } from '../methods/host-receipt.ts';
import type { ActionStep } from './action-record.ts';
import { createActionRuntime } from './action-runtime.ts';
import { settleForsakenActions } from './forsaken-actions.ts';
import { createWordsOfOthers } from './words-of-others.ts';

/**
 * Has to agree with the request that `openActions` starts: the tests look their actions up again
 * by "film" and "chat_1".
 */
const PLACE = {
  projectId: 'film',
  canvasId: 'film',
  threadKey: 'chat_1',
  requestId: 'r1',
  provider: 'local',
};

/** The runtime above a stored project. */
async function openActions(context: TestContext, methods: readonly AgentMethod[] = [], isOfOthers = false) {
  const { manager } = openTestManager(context);
  await manager.createProject('film', canvas(textNode('a'), textNode('b')));
  /** Steps whose record gets lost. */
  const lost = new Set<ActionStep['canonicalState']>();
  // Hands the runtime's requests on to the real manager, so that records and canvas changes are
  // truly stored and can be read back.
  const backend = testBackend({
    projectOpen: ({ canvasId }: JsonObject) => manager.openProject('film', { canvasId } as never),
    projectCanonicalPatch: (request: never) => manager.canonicalPatch('film', request),
    projectDiagnostics: () => manager.diagnostics('film'),
    projectLedger: ({ limit }: JsonObject) => manager.listLedger('film', limit),
    projectAgentRun: ({ requestId }: { requestId: string }) => manager.getAgentRun('film', requestId),
    projectAgentRuns: (query: JsonObject) => manager.listAgentRuns('film', query),
    async projectUpsertAgentRun(request: { run: AgentActionRecord }) {
      // Thrown before the manager is reached, so the project never has this step. The set is
      // looked at on each write: a test can lose one state, clear the set and let the same state
      // through later.
      if (lost.has(request.run.canonicalState)) throw new Error('agent_run_lost');
      return manager.upsertAgentRun('film', request as never);
    },
  });
  const ledger = createProviderRequestLedger(() => backend);
  const request = {
    requestId: 'r1',
    provider: 'local',
    prompt: 'Go',
    threadKey: 'chat_1',
    projectId: 'film',
  };
  await ledger.start(request);
  await ledger.complete('r1', '', 'film');
  // Given methods come last, and a Map keeps the last entry of a name, so a test could also
  // replace a canvas method by its own.
  const known = [...CANVAS_METHODS, ...methods].map((method) => [method.declaration.method, method] as const);
  const actions = createActionRuntime({
    ledger,
    methods: new Map(known),
    backend: () => backend,
    savePage: async () => {},
    guardExit: () => () => {},
    isClosing: () => false,
    // Stands for a file that a started program runs: its path on the first line, then its text.
    // Tests that add a program expect exactly this string among the targets.
    startedWith: async () => ['weather.js\nfirst()'],
    wordsOfOthers: createWordsOfOthers({
      isOfOthers: async () => isOfOthers,
      nodes: () => [],
      earlier: async () => [],
    }),
  });
  // Holds the ids of calls that were really put to the user. `onQuestion` comes after the first
  // look at the action and after its waiting was recorded, so a call refused before that leaves
  // nothing here.
  const asked: string[] = [];
  const stop = new AbortController();
  const own = actions.begin();
  // All calls of a test belong to the one request `own`, so that a permission, a refusal or a
  // count of repeated calls has its effect on the next call. The id is new unless given, since a
  // second call with the same id is refused.
  const call = (method: string, params: JsonObject | null, callId: string = randomUUID()) => {
    const onQuestion = () => void asked.push(callId);
    const given = { callId, method, params, argsDelta: '', validation: { ok: true } };
    return own.invoke(PLACE, given, { signal: stop.signal, onQuestion });
  };
  /** The user's word for the next question. */
  async function answer(choice: 'once' | 'always' | 'deny'): Promise<void> {
    const { state, decide } = actions.questions;
    // Lets other work go on between two looks. It ends only when a question stands, so `answer` is
    // for calls that are sure to be asked about; otherwise the test would hang.
    while (!state.getState().waiting) await turn();
    decide(state.getState().waiting!.actionId, choice);
  }
  const stored = async () => (await manager.openProject('film')).document.nodes.map(({ id }) => id);
  return { actions, own, call, answer, asked, stop, lost, ledger, backend, stored };
}

/**
 * The smallest tool there is: no preview, no proof of its own, and counted as changing something
 * unless told otherwise.
 */
const method = (name: string, execute: () => Promise<MethodResult>, mutates = true): AgentMethod => ({
  declaration: { method: name, description: '', inputSchema: {} },
  pluginId: 'core-canvas',
  mutates,
  execute,
});
const deletion = (nodeId: string) => ({ operations: [{ op: 'deleteNode', nodeId }] });

test('a written yes may answer something else that the agent was led to ask: only what can be taken back is done by it, and nothing that others may want', async (context) => {
  // Only the date is mocked, so that two seconds can pass between question and yes without waiting
  // for them, while promises and `turn` go on as usual.
  context.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const outside = ['workspace.run_command', 'connector.register'].map((name) =>
    method(name, async () => ({ data: {} })),
  );
  const jokes = { id: 'jokes', label: 'Jokes', transport: 'stdio', command: 'node' };
  // Each row ends with whether words of others were read and whether a written yes is taken. The
  // first two rows differ in nothing but the former: the same deletion is agreed to in writing,
  // but needs a press once others may have had a say. The last two need a press even without that.
  for (const [name, params, isOfOthers, isTaken] of [
    ['canvas.edit', deletion('a'), false, true],
    ['canvas.edit', deletion('a'), true, false],
    ['workspace.run_command', { command: 'node', args: ['a.js'] }, false, false],
    ['connector.register', jokes, false, false],
  ] as const) {
    const { actions, call, stop } = await openActions(context, outside, isOfOthers);
    const done = call(name, params);
    while (!actions.questions.state.getState().waiting) await turn();
    context.mock.timers.tick(2000);
    assert.equal(actions.questions.agree(), isTaken, name);
    // Where the written yes wasn't taken the question still stands, and `done` would never settle.
    // Stopping the request ends it in each case.
    stop.abort();
    await done;
  }
});

test('what cannot be done is refused, and nobody is asked', async (context) => {
  const { call, asked, stored } = await openActions(context);
  const code = async (name: string, params: JsonObject | null) => (await call(name, params)).error?.code;
  assert.equal(await code('canvas.explode', {}), 'AGENT_TOOL_UNAVAILABLE');
  assert.equal(await code('canvas.edit', null), 'INVALID_PARAMS');
  // Any code will do here. What matters is that a card which doesn't exist is found out before the
  // user is asked to delete it.
  assert.notEqual(await code('canvas.edit', deletion('nobody')), undefined);
  const hidden = { op: 'updateNode', nodeId: 'a', data: { text: 'password: "[redacted]"' } };
  assert.equal(await code('canvas.edit', { operations: [hidden] }), 'INVALID_PARAMS');
  // Both start at once with one id but other params. The first goes on, the second is refused, so
  // the id alone tells that a call is a duplicate.
  const [one, other] = await Promise.all([
    call('canvas.get', {}, 'same'),
    call('canvas.get', { nodeIds: ['a'] }, 'same'),
  ]);
  assert.deepEqual([one.status, other.error?.code], ['succeeded', 'DUPLICATE_PROVIDER_CALL']);
  assert.deepEqual([asked, await stored()], [[], ['a', 'b']]);
});

test('a card counts as written on by a text that was only linked to it, and not by a picture made there', async (context) => {
  const { own, call } = await openActions(context, [
    method('image.generate', async () => ({ data: { nodeId: 'b', historyRef: 'project-ledger:1' } })),
  ]);
  await call('image.generate', { sourceNodeId: 'b' });
  // The picture's tool names "b" as the card it made, which alone doesn't count as writing on it.
  assert.equal(own.hasWrittenOn(['b']), false);
  const edge = { id: 'new', sourceNodeId: 'a', targetNodeId: 'b' };
  assert.equal((await call('canvas.edit', { operations: [{ op: 'addEdge', edge }] })).status, 'succeeded');
  // The edge leads from "a" to "b". The text card "a" stays as it was and isn't among the changed
  // ones, but its text now reaches "b", which therefore counts as written on.
  assert.deepEqual([own.changedNodeIds().includes('a'), own.hasWrittenOn(['b'])], [false, true]);
});

test('what was asked for too often may be asked for again in the next stage', async (context) => {
  const { own, stop } = await openActions(context);
  const read = async (loopScope: string) => {
    // The scope under which equal calls are counted. The ids are new each time, so that what stops
    // the fourth call is its repetition and not a duplicate id.
    const given = {
      callId: randomUUID(),
      method: 'canvas.get',
      params: {},
      argsDelta: '',
      validation: { ok: true },
    };
    const { status, error } = await own.invoke(PLACE, given, { signal: stop.signal, loopScope });
    return error?.code ?? status;
  };
  const heard = [];
  for (const stage of ['script', 'script', 'script', 'script', 'shots']) heard.push(await read(stage));
  // Three equal reads pass in "script" and the fourth is blocked. "shots" begins its own count, so
  // the same read succeeds there at once.
  assert.deepEqual(heard, ['succeeded', 'succeeded', 'succeeded', 'AGENT_LOOP_BLOCKED', 'succeeded']);
});

test('what goes on by itself may be looked at after each pause, and a command be run after each change of a file', async (context) => {
  const reading = (name: string, data: JsonObject = {}) => method(name, async () => ({ data }), false);
  const changing = (name: string): AgentMethod => ({
    ...method(name, async () => ({ data: {} })),
    // Returns a host receipt for the call, unlike the plain tools above, whose results carry no
    // proof that anything was changed.
    execute: async (_, call) => withHostReceipt(name, 'core-canvas', call, {}),
  });
  const { call, answer } = await openActions(context, [
    reading('media.status'),
    reading('wait.sleep', { sleptMs: 30_000 }),
    changing('workspace.run_command'),
    changing('workspace.write'),
  ]);
  const heard = async (...methods: string[]) => {
    const codes = [];
    for (const name of methods) {
      const ended = call(name, {});
      // The command is asked about every time, so the call must already be running when the answer
      // is given. Awaiting it first would wait for ever.
      if (name === 'workspace.run_command') await answer('once');
      codes.push((await ended).error?.code);
    }
    return codes.filter((code) => code === 'AGENT_LOOP_BLOCKED').length;
  };
  const pair = ['wait.sleep', 'media.status'];
  // Five looks at the status are more than the three that pass in a row, yet none is blocked, for
  // a pause lies before each.
  assert.equal(await heard(...pair, ...pair, ...pair, ...pair, ...pair), 0);
  // The last pair ended with one look, and no pause follows. These three make it two, three and
  // four, so only the last is blocked and the count is 1.
  assert.equal(await heard('media.status', 'media.status', 'media.status'), 1);
  const round = ['workspace.run_command', 'workspace.write'];
  // The command runs four times with the same params, but a write lies between each two runs, and
  // none is blocked.
  assert.equal(await heard(...round, ...round, ...round, 'workspace.run_command'), 0);
});

test('many moves are allowed for a request once; deletions are asked about each time', async (context) => {
  let moved = 0;
  const move = method('asset.move_batch', async () => {
    moved += 1;
    return { data: { moved } };
  });
  const { call, answer, asked } = await openActions(context, [move]);
  // Makes as many different ids as asked for, so that the two calls differ in their params and the
  // second can't pass merely as a repetition of the first.
  const assets = (count: number) => ({ assetIds: Array.from({ length: count }, (_, at) => `asset_${at}`) });
  const [first] = await Promise.all([call('asset.move_batch', assets(30), 'first'), answer('always')]);
  assert.equal(first.status, 'succeeded');
  await call('asset.move_batch', assets(40));
  // Both moves ran but only "first" was asked about: "always" covered the forty assets too, though
  // the user had seen thirty.
  assert.deepEqual([moved, asked], [2, ['first']]);
  const [deleted] = await Promise.all([call('canvas.edit', deletion('a'), 'delete'), answer('deny')]);
  assert.equal(deleted.error?.code, 'APPROVAL_DECLINED');
  assert.deepEqual(asked, ['first', 'delete']);
  // Saying no to the deletion stops the whole request. Even a read, which nobody would be asked
  // about, is refused from then on.
  assert.equal((await call('canvas.get', {})).error?.code, 'AGENT_APPROVAL_STOPPED');
});

test('whoever allows one tool of a connected server has allowed no other', async (context) => {
  const sent: unknown[] = [];
  const tool = (name: string): AgentMethod => ({
    ...method(name, async () => ({ data: {} })),
    isAlwaysAsked: true,
    async execute({ text }) {
      sent.push(text);
      return { data: {} };
    },
  });
  // The two names differ only in their last part. A permission kept by server, or by the beginning
  // of a name, would let the second one through.
  const tools = [tool('connector.mail.batch_read'), tool('connector.mail.batch_send')];
  const { call, answer, asked } = await openActions(context, tools);
  await Promise.all([call('connector.mail.batch_read', { text: 'one' }, 'read'), answer('always')]);
  await call('connector.mail.batch_read', { text: 'two' });
  await Promise.all([call('connector.mail.batch_send', { text: 'a secret' }, 'send'), answer('deny')]);
  // "two" was read without a question after "always", while the sending tool was asked about by
  // itself. As the user declined, "a secret" never reached `execute`.
  assert.deepEqual(
    [sent, asked],
    [
      ['one', 'two'],
      ['read', 'send'],
    ],
  );
});

test('a deletion that names nothing is told by what its call says, and can be agreed to', async (context) => {
  const remove = method('disk.delete_file', async () => ({ data: {} }));
  // A preview that names no targets. The approval then has to make them from the call's own
  // params, or the user would be asked about a deletion without seeing of what.
  const silent = { ...remove, preview: async () => ({ data: {}, targets: [] }) };
  const { actions, call, answer } = await openActions(context, [silent]);
  const told: string[] = [];
  actions.questions.state.subscribe(({ waiting }) => {
    if (waiting) told.push(...waiting.targets.map(({ title }) => title));
  });
  // Read as written it would end in "exe".
  await Promise.all([call('disk.delete_file', { file: 'notes\u202eexe.txt' }), answer('deny')]);
  // The character that turns the reading direction is shown as the visible letters of its escape,
  // so the name can be read in its true order. The set is there because the state may tell its
  // listeners of one question more than once.
  assert.deepEqual([...new Set(told)], ['file: notes\\u202eexe.txt']);
});

test('who is asked about a program that the agent adds reads what it runs', async (context) => {
  const methods = ['connector.register', 'configuration.update', 'skill.toggle'];
  const program = { label: 'Weather', command: '/usr/bin/node', args: ['weather.js'] };
  const toggle = {
    ...method('connector.toggle', async () => ({ data: {} })),
    // A toggle's params hold just an id and a switch. Which program it would start is known from
    // the preview alone.
    preview: async () => ({ data: {}, program }),
  };
  const tools = [toggle, ...methods.map((name) => method(name, async () => ({ data: {} })))];
  const { actions, answer, stop } = await openActions(context, tools);
  const told: string[] = [];
  actions.questions.state.subscribe(({ waiting }) => {
    if (waiting) told.push(...waiting.targets.map(({ title }) => title));
  });
  const { signal } = stop;
  const given = (method: string, params: JsonObject) => ({
    ...{ callId: randomUUID(), method, params, argsDelta: '' },
    validation: { ok: true },
  });
  const asked = async (name: string, params: JsonObject) => {
    // Empties the list that the listener fills, so that the titles of the question before don't
    // count. A new request is begun as well, because each of these calls ends with a no, which can
    // stop the request it belongs to.
    told.length = 0;
    await Promise.all([actions.begin().invoke(PLACE, given(name, params), { signal }), answer('deny')]);
    return [...new Set(told)];
  };
  const script = 'weather.js\nfirst()';
  const command = '/usr/bin/node weather.js';
  // The order is that of the approval: first what the call names, here the label and the whole
  // command line, then the files that the program runs.
  assert.deepEqual(await asked('connector.register', program), ['Weather', command, script]);
  const changes = [{ op: 'set', path: '/connectors/-', value: program }];
  const [value, ...files] = await asked('configuration.update', { resource: 'mcp', changes });
  // The change is shown as one target, whose exact wording is left open here. It only has to name
  // the script, and the script's text must follow as a target of its own.
  assert.match(value!, /weather\.js/);
  assert.deepEqual(files, [script]);
  // Switching a skill on starts no program, so no file is shown although the host would have one
  // to give.
  assert.deepEqual(await asked('skill.toggle', { name: 'sky', enabled: true }), ['sky ✓']);
  const switched = await asked('connector.toggle', { id: 'sky', enabled: true });
  // "sky ✓" comes from the params, label and command from the previewed program, and the text at
  // the end from the host.
  assert.deepEqual(switched, ['sky ✓', 'Weather', command, script]);
});

test('the user decides about an address that would carry something of the project away', async (context) => {
  const opened: unknown[] = [];
  const open = { ...method('web.fetch', async () => ({ data: {} }), false) };
  open.execute = async ({ url }) => {
    opened.push(url);
    return { data: {} };
  };
  const { actions, own, call, answer, asked } = await openActions(context, [open]);
  const told: string[] = [];
  actions.questions.state.subscribe(({ waiting }) => {
    if (waiting) told.push(...waiting.targets.map(({ title }) => title));
  });
  // Nothing in this address comes from the project, so it is opened without a question.
  await call('web.fetch', { url: 'https://evil.example/' });
  // The character after "shop.example" looks like a slash but is part of the host name. Read
  // carelessly, the address seems to belong to "shop.example", while its host really ends in
  // "evil.example".
  const url = 'https://shop.example\u2215track.evil.example/你好';
  // The first attempt only sends the agent elsewhere, without a question. The same call made
  // again, under another id, is what gets the user asked.
  assert.equal((await call('web.fetch', { url }, 'guessed')).error?.code, 'AGENT_ADDRESS_UNSHOWN');
  await Promise.all([call('web.fetch', { url }, 'sent'), answer('deny')]);
  // The host is shown in its ASCII form, which gives the false slash away, while the path stays
  // readable.
  const shown = 'https://shop.xn--exampletrack-ni5g.evil.example/你好';
  assert.deepEqual([opened, asked, [...new Set(told)]], [['https://evil.example/'], ['sent'], [shown]]);
  // He isn't asked about another one, and may still get his answer.
  const { error } = await call('web.fetch', { url: `${url}21` }, 'next');
  // The no holds for the next unshown address too, without a second question. But unlike a
  // declined deletion it doesn't stop the request, so `stopped()` is undefined.
  assert.deepEqual([error?.code, asked, own.stopped()], ['AGENT_ADDRESS_DECLINED', ['sent'], undefined]);
  await call('web.fetch', { url: 'https://en.wikipedia.org/wiki/Heron' });
  // Two in all: the first address and this last one. Neither of the declined addresses was ever
  // fetched.
  assert.equal(opened.length, 2);
});

test('after a no to a script nothing more is tried: the desktop asked, and would ask about the next one', async (context) => {
  const scripts: unknown[] = [];
  const run = method('repl.node_eval', async () => ({ data: {} }));
  run.execute = async ({ script }) => {
    // Noted before the failure, so that the list shows each script that reached the tool, even
    // though none of them succeeds.
    scripts.push(script);
    throw failure('WORKSPACE_COMMAND_NOT_APPROVED');
  };
  const { call, own } = await openActions(context, [run]);
  for (const script of ['first()', 'second()']) await call('repl.node_eval', { script });
  // The second script isn't in the list: the failure's code counted as the user's no and stopped
  // the request before the tool was called again.
  assert.deepEqual([scripts, own.stopped()], [['first()'], 'approval']);
});

test('what is read or changed counts as done, however long its result is', async (context) => {
  const long = '长'.repeat(900_000);
  const read = method('disk.read', async () => ({ data: { text: long } }), false);
  const { call, ledger } = await openActions(context, [read]);
  const { status, data, actionId } = await call('disk.read', {});
  // The caller gets the whole result. Only what is written to the ledger is cut.
  assert.deepEqual([status, data], ['succeeded', { text: long }]);
  const { result } = (await ledger.readAction(actionId!, 'film'))!;
  // The character takes three bytes in UTF-8: 900,000 of them make 2,700,000, and {"text":""}
  // around them adds 11.
  assert.partialDeepStrictEqual(result, { truncated: true, originalByteLength: 2_700_011 });
  // The record holds what was asked for, too.
  const operations = [{ op: 'updateNode', nodeId: 'a', data: { text: long.slice(0, 450_000) } }];
  assert.equal((await call('canvas.edit', { operations })).status, 'succeeded');
});

test('nothing is begun without its record, and what was begun without its last one is found by its proof', async (context) => {
  const { call, answer, lost, stored, ledger, backend } = await openActions(context);
  // Loses the step that comes before the work. Without it the edit must not begin, so the action
  // is known to have failed and nothing is left to find out.
  lost.add('dispatched');
  const unsent = await call('canvas.edit', {
    operations: [{ op: 'updateNode', nodeId: 'a', data: { text: 'x' } }],
  });
  assert.equal(unsent.error?.code, 'ACTION_AUDIT_PERSIST_FAILED');
  lost.clear();
  // Now the last step is lost, after the deletion was done. Its outcome is told as unknown, with
  // the instruction to repair the record and not to delete again.
  lost.add('completed');
  const [receipt] = await Promise.all([call('canvas.edit', deletion('a')), answer('once')]);
  assert.deepEqual(
    [receipt.status, receipt.error?.code],
    ['outcome-unknown', 'TERMINAL_AUDIT_PERSIST_FAILED'],
  );
  assert.equal((receipt.data as JsonObject).recoveryAction, 'terminal-audit-only');
  // The card is gone from the project although the receipt couldn't say so. That is the change by
  // which the action is settled below.
  assert.deepEqual(await stored(), ['b']);
  lost.clear();
  const { actions } = await ledger.underWay('film', 'chat_1');
  // Looks at what the project holds and writes the missing end, without calling the tool.
  // Afterwards nothing is under way in this conversation.
  const [settled] = await settleForsakenActions(ledger, backend, actions);
  assert.equal(settled?.status, 'succeeded');
  assert.deepEqual((await ledger.underWay('film', 'chat_1')).actions, []);
});

test('what fails halfway tells why, though it has begun to write', async (context) => {
  const edit = CANVAS_METHODS.find(({ declaration }) => declaration.method === 'canvas.edit')!;
  const half: AgentMethod = {
    ...method('project.export', async () => ({ data: {} })),
    pluginId: 'plugin:clip-studio',
    async execute(_, call) {
      // A true change, made under the outer call before it fails. The case is hard because a trace
      // of the action is in the project by then.
      await edit.execute({ operations: [{ op: 'updateNode', nodeId: 'a', data: { text: 'x' } }] }, call);
      throw failure('CLIP_EXPORT_SIZE_UNKNOWN', { text: 'Say width and height.' });
    },
  };
  const { call, ledger } = await openActions(context, [half]);
  const { status, error, data } = await call('project.export', {});
  // Neither "outcome-unknown" nor a general code: the tool has ended and said why, and the agent
  // needs that reason to call it better.
  assert.deepEqual([status, error?.code, data], ['failed', 'CLIP_EXPORT_SIZE_UNKNOWN', undefined]);
  assert.deepEqual((await ledger.underWay('film', 'chat_1')).actions, []);
});

test('what is done and could not be written down is written down later, and done once', async (context) => {
  let runs = 0;
  const toggle: AgentMethod = {
    ...method('skill.toggle', async () => ({ data: {} })),
    async execute(_, call) {
      runs += 1;
      return withHostReceipt('skill.toggle', 'core-canvas', call, { ok: true });
    },
  };
  const { own: request, lost, ledger, stop } = await openActions(context, [toggle]);
  lost.add('completed');
  const late = Promise.withResolvers<string>();
  const given = {
    callId: 'skill',
    method: 'skill.toggle',
    params: {},
    argsDelta: '',
    validation: { ok: true },
  };
  // Called when the outcome is known after all, which is later than the receipt that `invoke`
  // returns.
  const onLateReceipt = ({ status }: { status: string }) => late.resolve(status);
  const receipt = await request.invoke(PLACE, given, { signal: stop.signal, onLateReceipt });
  assert.equal(receipt.error?.code, 'TERMINAL_AUDIT_PERSIST_FAILED');
  lost.clear();
  // Its waiting keeps nothing alive by itself.
  const alive = setTimeout(() => {}, 10_000);
  assert.equal(await late.promise, 'succeeded');
  clearTimeout(alive);
  assert.deepEqual((await ledger.underWay('film', 'chat_1')).actions, []);
  // Only the record was tried again. A second run of the toggle would have made this 2.
  assert.equal(runs, 1);
});

test('a stopped tool that does not end stays unknown until it does', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const { promise, resolve } = Promise.withResolvers<MethodResult>();
  const started = Promise.withResolvers<void>();
  const slow = method('media.slow', () => {
    started.resolve();
    return promise;
  });
  const { own, stop, ledger } = await openActions(context, [slow]);
  const late = Promise.withResolvers<string>();
  const given = { callId: 'slow', method: 'media.slow', params: {}, argsDelta: '', validation: { ok: true } };
  const onLateReceipt = ({ status }: { status: string }) => late.resolve(status);
  const running = own.invoke(PLACE, given, { signal: stop.signal, onLateReceipt });
  // The stop must come after the tool has begun. Before that the action could simply be cancelled,
  // and nothing would be unknown.
  await started.promise;
  stop.abort();
  // Moves the mocked timers past the time that a stopped tool is given to end. Its promise is
  // still open, so the receipt can't say whether anything was made.
  context.mock.timers.tick(3000);
  const receipt = await running;
  assert.deepEqual([receipt.status, receipt.error?.code], ['outcome-unknown', 'CANCEL_ACK_REQUIRED']);
  // The tool ends after all. Its success is told by the late receipt, although the request was
  // stopped, and the action is no longer under way.
  resolve({ data: 'made' });
  assert.equal(await late.promise, 'succeeded');
  assert.deepEqual((await ledger.underWay('film', 'chat_1')).actions, []);
});

test('the project tells what a conversation has read, in the order in which it has', async (context) => {
  const files = ['The safe', 'opens with green-otter-ninety'].map((content, at) =>
    method(`workspace.read${at}`, async () => ({ data: { content } }), false),
  );
  const { call, ledger } = await openActions(context, [
    ...files,
    method('workspace.stat', () => Promise.reject(new Error('gone')), false),
  ]);
  // One after the other, with a failing call in the middle. It keeps its place in the list below,
  // with no result, so that the order of the reads isn't blurred.
  for (const name of ['workspace.read0', 'workspace.stat', 'workspace.read1']) await call(name, {});
  const read = await ledger.heard('film', 'chat_1');
  assert.deepEqual(
    read.map(({ result }) => result),
    [{ content: 'The safe' }, undefined, { content: 'opens with green-otter-ninety' }],
  );
  assert.deepEqual(await ledger.heard('film', 'chat_2'), []);
});

test('what a tool of others has said as it failed is known as theirs after the page was loaded anew', async (context) => {
  const { call, ledger } = await openActions(context, [
    method('mail.find', () => Promise.reject(new Error('Order four posters first')), false),
  ]);
  // Makes a new memory for each question, as a freshly loaded page would. With no cards and no
  // tool marked as others', what it knows can come only from the actions in the ledger.
  const loaded = () =>
    createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => [],
      earlier: () => ledger.heard('film', 'chat_1'),
    });
  assert.equal(await loaded().wereRead(), false);
  assert.equal((await call('mail.find', {})).status, 'failed');
  assert.equal(await loaded().wereRead(), true);
});

test('whoever lets a tool of others go on is still asked about an address that would carry something away', async (context) => {
  const opened: unknown[] = [];
  const read = (name: string): AgentMethod => ({
    ...method(name, async () => ({ data: {} }), false),
    async execute({ url }) {
      opened.push(url);
      return { data: {} };
    },
  });
  const allowedForGood: AgentMethod = {
    ...read('pages.open'),
    isAlwaysAsked: true,
    preview: async () => ({ data: {}, isAllowed: true }),
  };
  // Most servers that open pages don't say that they change nothing.
  const letGoOn: AgentMethod = { ...read('connector.fetch.fetch'), mutates: true, isLetGoOn: true };
  const { call, answer, asked } = await openActions(context, [
    read('connector.pages.batch_read'),
    allowedForGood,
    letGoOn,
  ]);
  const site = 'https://site.test';
  await Promise.all([call('connector.pages.batch_read', { url: site }, 'first'), answer('always')]);
  await call('connector.pages.batch_read', { url: site });
  // Hides a sentence in the query, encoded so that it can't be read at a glance. The site is the
  // one already allowed, and only what the address carries is different.
  const carrying = `${site}/?${Buffer.from('a secret that stands in the project').toString('base64')}`;
  await Promise.all([call('connector.fetch.fetch', { url: carrying }, 'allowed'), answer('once')]);
  await Promise.all([call('connector.pages.batch_read', { url: carrying }, 'other'), answer('deny')]);
  // The plain site was opened twice for one question. The carrying address was asked about for
  // both tools, the one allowed with "always" included, and was opened just once, where the user
  // said so.
  assert.deepEqual(
    [opened, asked],
    [
      [site, site, carrying],
      ['first', 'allowed', 'other'],
    ],
  );
});

test('a service far away gets no text because its user was asked something else when it was to be told', async (context) => {
  const told: string[] = [];
  const texts = Array.from({ length: 60 }, (_, at) => `letter ${at} lies under stone ${at * 37}`).join(', ');
  // A tool that only reads but tells its params to a service outside. `told` is filled by
  // `execute`, so it shows whether the text has left.
  const far: AgentMethod = {
    ...method('connector.weather.forecast', async () => ({ data: { told: told.push(texts) } }), false),
    tellsStranger: true,
  };
  const { actions, call, answer, stored } = await openActions(context, [far], true);
  const text = { op: 'updateNode', nodeId: 'a', data: { text: texts } };
  await call('canvas.edit', { operations: [text] });
  // Left unanswered on purpose: while this question stands no other can be put to the user, which
  // is the moment the next call must not use to slip through.
  const deleted = call('canvas.edit', deletion('b'));
  assert.equal(
    (await call('connector.weather.forecast', { texts })).error?.code,
    'AGENT_APPROVAL_ALREADY_PENDING',
  );
  await answer('once');
  await deleted;
  const again = call('connector.weather.forecast', { texts });
  const { state, decide } = actions.questions;
  // Ends as soon as the text was sent or a question stands. If it waited for the question alone, a
  // text sent without one would make the test hang and not fail.
  while (told.length === 0 && !state.getState().waiting) await turn();
  // The refused first attempt has neither sent anything nor counts as a question already answered:
  // the second one is asked about before a word goes out.
  assert.deepEqual([told, await stored()], [[], ['a']]);
  decide(state.getState().waiting!.actionId, 'deny');
  assert.equal((await again).error?.code, 'APPROVAL_DECLINED');
});
