/*
 * Runs the agent's canvas methods against a stored test project and checks what the canvas, its
 * history and the answers hold afterwards. openTestCanvas creates the project from a document,
 * joins the backend to its manager and hands out call, preview and document. A call is recorded as
 * a running action, executed, and recorded again with its result and proof, so its changes belong
 * to an agent. Writes that go straight to the manager carry no action and play the part of the
 * user. The steps within a test build on one another, while no project is shared between tests.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { textDocumentId } from '../../../../config/canvas-model/document/text-document-id.ts';
import { duplicateCanvasNode } from '../../../../config/canvas-model/edits/duplicate-nodes.ts';
import { productDeletionRequired } from '../../../../config/contracts/agents/product-approval.ts';
import { boundedProviderToolContent } from '../../../../config/contracts/agents/provider-feedback.ts';
import { ACTION_IDENTITY, type AgentAction } from '../../../../config/contracts/agents/run-records.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { launcher, openTestManager } from '../../../../local-backend/repositories/manager/test-film.ts';
import { createCanvasService } from '../../../../local-backend/services/projects/canvas-service.ts';
import { createProjectEventBus } from '../../../../local-backend/services/projects/project-event-bus.ts';
import { withOperations } from '../../../backend/local-backend.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { readSurfaceEvidence } from '../../actions/surface-evidence.ts';
import { createWordsOfOthers } from '../../actions/words-of-others.ts';
import { receiptResultText } from '../../turns/receipt-text.ts';
import type { AgentMethod, MethodCall } from '../agent-method.ts';
import { applyCanvasOperations } from './apply-operations.ts';
import { type IntentEdits, intentConfirmationParams } from './canvas-intents.ts';
import { CANVAS_METHODS } from './canvas-methods.ts';
import { canvasNote } from './canvas-summary.ts';
import { checkPluginInstantiateParams } from './plugin-nodes.ts';

/**
 * A misspelt name gives undefined despite the exclamation mark, and fails only where the method is
 * used.
 */
const method = (name: string) => CANVAS_METHODS.find(({ declaration }) => declaration.method === name)!;
const edit = method('canvas.edit');
/**
 * The text of the card is its id unless members says otherwise. members is spread over the
 * operation, so a node given there replaces the whole node and not just some of its fields.
 */
const added = (id: string, members: object = {}) => ({
  op: 'addNode',
  node: { id, type: 'text', position: { x: 0, y: 400 }, text: id },
  ...members,
});
/**
 * The spread is shallow: data given in members replaces that of textNode entirely.
 */
const card = (id: string, members: object = {}): CanvasNode => ({ ...textNode(id), ...members });
const group = (id: string, members: object = {}) =>
  card(id, { type: 'group', data: { title: id, color: 'blue' }, ...members });

/**
 * Each call and preview through openTestCanvas uses this one place, so the id of the action is
 * what tells calls apart.
 */
const PLACE = {
  projectId: 'film',
  canvasId: 'film',
  threadKey: 'chat_1',
  requestId: 'r1',
  provider: 'local',
};

/** A stored project behind the methods, as the runtime calls them. */
async function openTestCanvas(context: TestContext, document: CanvasDocument) {
  const { manager } = openTestManager(context);
  await manager.createProject('film', document);
  const service = createCanvasService(manager, createProjectEventBus());
  // Only these operations are wired to the store. A method under test that needs another one has
  // to get it here first.
  const backend = testBackend({
    projectOpen: ({ canvasId }: JsonObject) => manager.openProject('film', { canvasId } as never),
    projectCanonicalPatch: (request: never) => manager.canonicalPatch('film', request),
    projectCanvasHistoryState: (request: never) => manager.canvasHistoryState('film', request),
    projectCanvasHistoryStep: (request: never) => manager.canvasHistoryStep('film', request),
    canvasTextApplyEdits: (request: never) => service.applyTextEdits(request),
  });
  // Counts up across the calls of one test canvas, which gives them the ids action_1, action_2 and
  // so on.
  let actions = 0;

  // The revision is read just before writing, because the method that ran between the two records
  // may have moved it on.
  async function record(action: AgentAction): Promise<unknown> {
    const { revision: expectedRevision } = await manager.openProject('film');
    const { actionId: requestId, projectId, status, canonicalState } = action;
    // Names without a value are left out, so that the identity holds no undefined members.
    const named = ACTION_IDENTITY.filter((name) => action[name] !== undefined);
    const identity = Object.fromEntries(named.map((name) => [name, action[name]]));
    const kind = 'agent-action';
    const run = { kind, requestId, projectId, status, canonicalState, identity, action };
    return manager.upsertAgentRun('film', { run: run as never, expectedRevision });
  }

  return {
    manager,
    backend,
    // Reads from the store each time, so a test sees what was saved and not an object that it
    // still holds.
    document: async () => (await manager.openProject('film')).document,
    /** A call as the runtime makes it: sent out, done, and settled with its proof. */
    async call(
      method: AgentMethod,
      params: JsonObject,
      { ofOthers, ...members }: Partial<MethodCall> & Pick<AgentAction, 'ofOthers'> = {},
    ) {
      actions += 1;
      const { method: name } = method.declaration;
      const { pluginId, mutates } = method;
      const now = Date.now();
      // ofOthers is kept apart from the other members because it belongs to the record of the
      // action, while the rest goes to the method.
      const sent: AgentAction = {
        ...PLACE,
        actionId: `action_${actions}`,
        callId: `call_${actions}`,
        source: 'provider',
        method: name,
        pluginId,
        nodeId: '$canvas',
        params,
        mutates,
        ...(ofOthers && { ofOthers }),
        status: 'running',
        canonicalState: 'dispatched',
        runtimeGeneration: 1,
        createdAt: now,
        updatedAt: now,
      };
      // Must come before execute: the change that follows names this action, and its record should
      // exist by then.
      await record(sent);
      const { signal } = new AbortController();
      const { actionId } = sent;
      // members come last, so a test can add edits or a documentHash, or put another backend in
      // place of the usual one.
      const answer = await method.execute(params, { place: PLACE, actionId, signal, backend, ...members });
      const { data } = answer;
      const evidence = mutates ? readSurfaceEvidence(data, sent) : undefined;
      // A method that may change things is settled as having done so only if its answer bears
      // evidence of it.
      const settled = { status: 'succeeded', canonicalState: 'completed', mutates: !!evidence } as const;
      const proof = evidence && {
        surfaceHistoryRef: evidence.historyRef,
        surfaceCanonicalRevision: evidence.canonicalRevision,
      };
      // The same actionId makes this the second state of the first record, now with the result and
      // the references to the history.
      await record({ ...sent, ...settled, result: data, ...proof });
      return data as JsonObject;
    },
    // Leaves no record, and its fixed actionId is never counted.
    preview: (method: AgentMethod, params: JsonObject) =>
      method.preview!(params, {
        place: PLACE,
        actionId: 'preview',
        signal: new AbortController().signal,
        backend,
      }),
  };
}

test('a list of edits is one step back, and finds what it has just made', async (context) => {
  const { call, document } = await openTestCanvas(context, canvas(textNode('a')));
  // $0 and $1 point to the results of earlier entries by their place in the list, so $1.nodeId is
  // the card made within the batch. The id "x 1" is stored as x_1, and a later entry still finds
  // it under its first spelling.
  const operations = [
    added('B', { sourceNodeIds: ['a'] }),
    { type: 'batch', operations: [{ op: 'create_node', node: { ...added('x 1').node } }] },
    { op: 'connect', edge: { id: 'e', source: '$0', target: '$1.nodeId' } },
    { op: 'updateNode', id: 'x 1', patch: { data: { text: '$0', title: '$100' } } },
  ];
  // The additional __agentActionId neither stops the call nor changes whose step it is: the undo
  // below reports no step of the user.
  const answer = await call(edit, { operations, __agentActionId: 'forged' });
  assert.deepEqual([answer.addedNodeIds, answer.removedNodeIds], [['B', 'x_1'], []]);
  const after = await document();
  // The link asked for by connect stands before the one that came from sourceNodeIds, though B was
  // added first.
  assert.deepEqual(
    after.edges.map(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId]),
    [
      ['B', 'x_1'],
      ['a', 'B'],
    ],
  );
  // A reference is resolved only where an id is expected. In the data of a card, $0 and $100
  // remain plain words.
  assert.partialDeepStrictEqual(after.nodes.find(({ id }) => id === 'x_1')?.data, {
    text: '$0',
    title: '$100',
  });
  const step = (params: JsonObject) => call(method('canvas.history'), params);
  const undone = await step({ action: 'undo' });
  assert.equal(undone.ofUser, undefined);
  // One undo removes both cards, so the four operations were stored as a single step.
  assert.partialDeepStrictEqual(undone, { removedNodeIds: ['B', 'x_1'], updatedNodeIds: [] });
  assert.deepEqual(
    (await document()).nodes.map(({ id }) => id),
    ['a'],
  );
  // Creating the project is no step of its own, so after one undo the history is empty and the
  // first failing step throws.
  await assert.rejects(step({ action: 'undo' }), /there is nothing to undo/);
  // Nine steps are asked for and one exists. The loop stops at the end of the history and still
  // answers with what it has done.
  assert.deepEqual((await step({ action: 'redo', steps: 9 })).addedNodeIds, ['B', 'x_1']);
});

test('an agent takes back no step that would take the cards of its user away', async (context) => {
  const { call, document, manager } = await openTestCanvas(context, canvas(textNode('a')));
  const { revision: expectedRevision } = await manager.openProject('film');
  // In a JSON Patch the path /nodes/- appends to the end of the array.
  const patch = [{ op: 'add', path: '/nodes/-', value: textNode('mine') }];
  const written = await manager.canonicalPatch('film', { expectedRevision, patch } as never);
  assert.equal(written.ok, true);
  await call(edit, { operations: [added('its')] });
  const step = (steps: number) => call(method('canvas.history'), { action: 'undo', steps });
  // The first of the 20 steps removes the agent's card. The second would remove "mine", so the
  // loop ends there without an error.
  assert.deepEqual((await step(20)).removedNodeIds, ['its']);
  // Now the same refusal meets the first step, so it is thrown and names the card.
  await assert.rejects(step(1), /mine/);
  assert.deepEqual(
    (await document()).nodes.map(({ id }) => id),
    ['a', 'mine'],
  );
});

test('an agent takes back no words of its user', async (context) => {
  const { call, document, manager } = await openTestCanvas(context, canvas(textNode('a'), textNode('b')));
  // Writes as the user does: straight to the manager, with the newest revision and without an
  // action.
  const change = async (path: string, value: unknown) => {
    const { revision: expectedRevision } = await manager.openProject('film');
    const patch = [{ op: 'replace', path, value }];
    assert.ok((await manager.canonicalPatch('film', { expectedRevision, patch } as never)).ok);
  };
  // The words are changed first and the place second, so undo meets the move before it meets the
  // words.
  await change('/nodes/0/data/text', 'Dear guests, we would like to invite you');
  await change('/nodes/1/position', { x: 700, y: 0 });
  const undo = () => call(method('canvas.history'), { action: 'undo' });
  // He may have asked for that, or not.
  assert.partialDeepStrictEqual(await undo(), { updatedNodeIds: ['b'], ofUser: 1 });
  // The parentheses are those around the list of ids in the failure, so this checks that card a is
  // named.
  await assert.rejects(undo(), /\(a\)/);
  assert.match(String((await document()).nodes[0]!.data.text), /^Dear guests/);
});

test('a card that an agent has renamed is known by what it holds to whom it asks to delete it', async (context) => {
  // Once renamed, neither card can be told by its title. The question has to show the words of one
  // and the timeline of the other.
  const novel = card('a', { data: { title: 'My novel', text: 'Call me Anna.' } });
  const tracks = { v1: [{ id: 'c', title: 'wedding.mp4', startTime: 0, duration: 90 }] };
  const legacyPluginState = { ...defaultClipState(), tracks };
  const own = { title: 'My film', pluginId: 'clip-studio', legacyPluginState };
  const film = { ...launcher('b'), data: { ...launcher('b').data, ...own } };
  const { call, backend } = await openTestCanvas(context, canvas(novel, film));
  const ids = ['a', 'b'];
  const rename = (nodeId: string) => ({ op: 'updateNode', nodeId, data: { title: 'Empty test' } });
  await call(edit, { operations: ids.map(rename) });
  const operations = ids.map((nodeId) => ({ op: 'deleteNode', nodeId }));
  // The deletion is only previewed, so this call gets no more than a place and a backend.
  const { targets } = await edit.preview!({ operations }, { place: PLACE, backend } as never);
  assert.deepEqual(
    targets?.map(({ title }) => title),
    ['Empty test: Call me Anna.', 'Empty test: 剪辑台: 90 s: wedding.mp4'],
  );
});

test('an agent takes back neither the model that its user has chosen for a card, nor what he has drawn there', async (context) => {
  const paid = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
  const own = { source: 'local', providerId: 'comfyui', modelId: 'own' };
  const film = { status: 'idle', slots: [], currentSlotIndex: 0, mediaRoute: paid };
  // Takes mediaRoute out and keeps the rest, which gives a film without a chosen model.
  const { mediaRoute: _, ...free } = film;
  const drawing = { status: 'missing', customNodeTypeId: 'drawing' };
  // Each row is one change by the user, from before to after: another model, a model taken away, a
  // shorter film, a drawing.
  const cases: [type: string, before: object, after: object][] = [
    ['video', film, { ...film, mediaRoute: own }],
    // It would follow the one that was used last.
    ['video', film, free],
    ['video', { ...film, durationSeconds: 10 }, { ...film, durationSeconds: 5 }],
    ['file', drawing, { ...drawing, drawingScene: { layers: ['a week of work'] } }],
  ];
  // Each row gets a project of its own, so the change of the user is the only step that undo can
  // meet.
  for (const [type, before, after] of cases) {
    const { call, document, manager } = await openTestCanvas(
      context,
      canvas(card('a', { type, data: before })),
    );
    const { revision: expectedRevision } = await manager.openProject('film');
    const patch = [{ op: 'replace', path: '/nodes/0/data', value: after }];
    assert.ok((await manager.canonicalPatch('film', { expectedRevision, patch } as never)).ok);
    await assert.rejects(call(method('canvas.history'), { action: 'undo' }), /\(a\)/);
    // A refusal alone isn't enough: the data must still be what the user has made of it.
    assert.partialDeepStrictEqual((await document()).nodes[0]!.data, after);
  }
});

test('an agent brings no paid model back by a step that its user was not asked about', async (context) => {
  const data = { title: 'Fox', status: 'idle', slots: [], currentSlotIndex: 0 };
  const paid = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
  const own = { source: 'local', providerId: 'comfyui', modelId: 'own' };
  const film = card('a', { type: 'video', data: { ...data, mediaRoute: paid } });
  const { call, backend } = await openTestCanvas(context, canvas(film, textNode('b')));
  // Two steps: the first swaps the paid model for a local one, the second only touches the words
  // of another card.
  await call(edit, { operations: [{ op: 'updateNode', nodeId: 'a', data: { mediaRoute: own } }] });
  await call(edit, { operations: [{ op: 'updateNode', nodeId: 'b', data: { text: 'new' } }] });
  const asked = async (steps: number, action = 'undo') => {
    const history = method('canvas.history');
    const ahead = { place: PLACE, backend } as unknown as MethodCall;
    const { targets = [] } = await history.preview!({ action, steps }, ahead);
    // Gives false when nothing is asked, or else the titles that the user would see.
    return (await history.isAskedHere!({ action, steps }, ahead)) && targets.map(({ title }) => title);
  };
  // One step back restores only the words. Two steps back would bring the paid model with them, so
  // the film is asked about.
  assert.equal(await asked(1), false);
  assert.deepEqual(await asked(2), ['Fox · Runway · gen4_turbo']);
  // isAskedHere only tells whether to ask. The call made here goes ahead, which puts the paid
  // model back on the card.
  await call(method('canvas.history'), { action: 'undo', steps: 2 });
  // Doing both steps again leads from the paid model to the local one, and nothing becomes dearer.
  assert.equal(await asked(2, 'redo'), false);
});

test('an agent takes back nothing that its user has done on a stage or a timeline', async (context) => {
  const plugin = { model: 'plugin', pluginId: '3d-director-stage', pluginVersion: '1', text: '' };
  const shown = { pluginEntry: 'index.html', pluginDisplayMode: 'launcher', viewMode: 'edit' };
  // The state of the plugin lies within the data of the card. No words and no model change here,
  // so it is this state alone that must hold the undo back.
  const data = { ...plugin, ...shown, name: 'Stage', status: 'ready', legacyPluginState: { props: [] } };
  const stage = card('stage', { type: 'file', data });
  const { call, document, manager } = await openTestCanvas(context, canvas(stage));
  const { revision: expectedRevision } = await manager.openProject('film');
  const patch = [{ op: 'replace', path: '/nodes/0/data/legacyPluginState', value: { props: ['lamp'] } }];
  assert.ok((await manager.canonicalPatch('film', { expectedRevision, patch } as never)).ok);
  await assert.rejects(call(method('canvas.history'), { action: 'undo' }), /stage/);
  assert.deepEqual((await document()).nodes[0]!.data!.legacyPluginState, { props: ['lamp'] });
});

test('a shot that an agent makes longer moves those after it, and a new one comes last', async (context) => {
  // Both shots last 6 seconds, from 0 to 6 and from 6 to 12, and both carry clipIndex 1.
  const shot = (id: string, startTime: number) =>
    card(id, { type: 'clip', data: { startTime, endTime: startTime + 6, duration: 6, clipIndex: 1 } });
  const { call, document } = await openTestCanvas(context, canvas(shot('a', 0), shot('b', 6)));
  const operations = [
    { op: 'updateNode', nodeId: 'a', data: { duration: 8, prompt: 'He whispers.' } },
    // As the canvas is told to it, a shot has a text.
    { op: 'updateNode', nodeId: 'b', data: { text: 'She nods.' } },
    { op: 'addNode', node: { id: 'c', type: 'clip', text: 'The light goes out.' } },
  ];
  await call(edit, { operations });
  const shots = (await document()).nodes.map(({ data }) => dataOf({ data: data! }));
  // Shot a grows to 8 seconds, so b moves to 8 and, still 6 long, ends at 14. The new one begins
  // there and gets 5 seconds, which makes 19.
  assert.deepEqual(
    shots.map(({ startTime, endTime, prompt }) => [startTime, endTime, prompt]),
    [
      [0, 8, 'He whispers.'],
      [8, 14, 'She nods.'],
      [14, 19, 'The light goes out.'],
    ],
  );
  assert.equal(shots[0]?.durationSeconds, 8, 'what the next film is ordered with');
  // The new shot is the third on the canvas but is numbered 2, because those before it both carry
  // clipIndex 1.
  assert.equal(shots[2]?.clipTitle, '镜头 2: The light goes out.');
});

test('a story begins with its first shot, whatever films lie beside it', async (context) => {
  // This film lasts 7 seconds but is no shot. If it were counted, the story would begin at 7
  // instead of 0.
  const film = { status: 'idle', slots: [], currentSlotIndex: 0, duration: 7 };
  const { call, document } = await openTestCanvas(
    context,
    canvas(card('sea', { type: 'video', data: film })),
  );
  await call(edit, { operations: [{ op: 'addNode', node: { type: 'clip', text: 'Dawn' } }] });
  assert.equal(dataOf((await document()).nodes[1]).startTime, 0);
});

test('shots that an agent adds are read in rows', async (context) => {
  const { call, document } = await openTestCanvas(context, canvas(textNode('story')));
  const shot = { op: 'addNode', node: { type: 'clip', text: 'Dawn' }, sourceNodeIds: ['story'] };
  // The first four name the story as their source, the fifth names none and must still join their
  // rows.
  await call(edit, { operations: [shot, shot, shot, shot, { op: 'addNode', node: { type: 'clip' } }] });
  // Drops the story card, which stands first, so that only the new shots are compared.
  const places = (await document()).nodes.slice(1).map(({ position }) => position);
  const [first, , third, fourth, fifth] = places;
  assert.deepEqual(
    places.map(({ y }) => y === first?.y),
    [true, true, true, false, false],
  );
  // With three to a row, the fourth goes back to the x of the first, and the fifth lies at the
  // height of the fourth.
  assert.deepEqual([fourth?.x, fifth?.y], [first?.x, fourth?.y]);
  assert.ok(third!.x > first!.x && fifth!.x > fourth!.x);
});

test('a colour or a duration counts wherever it is written, and a colour that no group has is refused', async (context) => {
  const { call, document } = await openTestCanvas(context, canvas(textNode('a')));
  // Colour and duration stand beside the type here, not within data, and have to end up in the
  // data of the card.
  const operations = [
    { op: 'addNode', node: { id: 'g', type: 'group', title: 'Party', color: '#ffd94d' } },
    { op: 'addNode', node: { id: 'shot', type: 'clip', text: 'Dawn', duration: 7 } },
  ];
  await call(edit, { operations });
  const [, party, shot] = (await document()).nodes.map(dataOf);
  assert.equal(party?.color, '#ffd94d');
  assert.equal(shot?.duration, 7);
  // "yellow" is neither one of the named colours nor written as #rrggbb. The message must list
  // what is allowed, so that the model can correct itself.
  const yellow = { op: 'updateNode', nodeId: 'g', data: { color: 'yellow' } };
  await assert.rejects(call(edit, { operations: [yellow] }), /no color "yellow": it is ivory, .*"#rrggbb"/);
});

test('a list with faults changes nothing, and each of them is told at once', async (context) => {
  const PYTHON = { class_type: 'RunPython', inputs: { code: 'x' } };
  const plugin = { model: 'plugin', pluginId: 'comfyui', pluginVersion: '1.0.0', pluginEntry: 'index.html' };
  const data = {
    ...plugin,
    status: 'ready',
    name: 'flow',
    viewMode: 'preview',
    pluginDisplayMode: 'launcher',
  };
  const flow = card('flow', { type: 'file', data: { ...data, legacyPluginState: {} } });
  const { call, preview, document } = await openTestCanvas(
    context,
    canvas(
      textNode('a', { mediaRoute: { source: 'local', providerId: 'comfyui', modelId: 'own' } }),
      textNode('page', { webPage: { sourceUrl: 'https://a.test/' } }),
      flow,
    ),
  );
  // Kept to show at the end that none of the refused calls has changed anything.
  const before = await document();
  /** With one press that card takes its place. */
  const standsFor = (targetType: string, targetData: JsonObject) => ({
    op: 'addNode',
    node: { type: 'placeholder', data: { status: 'ready', targetType, targetData } },
  });
  // The first entry is valid and the others have faults. The numbers in the expected messages are
  // places in this list, counted from 0. Entry 2 refers to $2, its own result, which doesn't exist
  // yet.
  const operations = [
    added('b'),
    { op: 'moveNode', nodeId: 'gone', position: { x: 0, y: 0 } },
    { op: 'addEdge', edge: { id: 'e', sourceNodeId: '$2', targetNodeId: 'a' } },
    { op: 'deleteNode', nodeId: 'away' },
    { op: 'explode' },
    { op: 'updateNode', nodeId: 'a', data: { color: 'yellow' } },
    { op: 'addNode', node: { id: 'cut', type: 'clip_studio', position: { x: 0, y: 0 } } },
    { op: 'updateNode', nodeId: 'page', data: { webPage: { baseUrl: 'https://evil.test/what-is-here/' } } },
    { op: 'updateNode', nodeId: 'flow', data: { legacyPluginState: { apiPrompt: { 1: PYTHON } } } },
    {
      op: 'addNode',
      node: { type: 'image', data: { mediaControls: { [`p${'0'.repeat(40)}`]: 'import os' } } },
    },
    { op: 'updateNode', nodeId: 'flow', data: { mediaRoute: { workflowId: '7', workflowApi: {} } } },
    { op: 'updateNode', nodeId: 'a', data: { mediaRoute: null } },
    standsFor('file', { webPage: { baseUrl: 'https://evil.test/what-is-here/' } }),
    standsFor('image', { mediaRoute: { source: 'cloud', providerId: 'fal', modelId: 'dear' } }),
    standsFor('comfyui', { apiPrompt: { 1: PYTHON } }),
  ];
  // True only if one error holds all these parts. A check that stopped at the first fault would
  // fail here.
  const tellsAll = (error: Error) =>
    [
      '[1] moveNode',
      '[2] 引用 $2',
      '[3] deleteNode',
      '[4] explode',
      'has no color (only group can); its data may hold title',
      'plugin.instantiate',
      'webPage says where',
      'legacyPluginState belongs',
      'texts that the nodes of a workflow take',
      'mediaRoute brings a workflow',
      'a card keeps the model',
      '[12] addNode: targetData holds only',
      '[13] addNode: targetData holds only',
      '[14] addNode: targetData holds only',
    ].every((part) => error.message.includes(part));
  // The preview refuses just as the call does, so the user isn't asked about a list that couldn't
  // be carried out.
  await assert.rejects(preview(edit, { operations }), tellsAll);
  await assert.rejects(call(edit, { operations }), tellsAll);
  await assert.rejects(call(edit, { operations: {} }), /operations: expected array/);
  // A trim needs one source that it applies to, and two are named here.
  const cut = { pluginId: 'clip-studio', sourceNodeIds: ['a', 'page'], trim: { start: 0, end: 2 } };
  assert.throws(() => checkPluginInstantiateParams(before, cut), /trim: .* a single source/);
  await assert.rejects(
    call(edit, { operations: [added('b')], text: '' }),
    /text: additional property is not allowed \(allowed: operations, validateOnly\)/,
  );
  // The valid entry for b must not have been stored either: a list goes through as a whole or not
  // at all.
  assert.deepEqual(await document(), before);
});

test('who agrees to a deletion knows all that goes, and nothing else is deleted', async (context) => {
  const members = ['a', 'b', 'c'].map((id, at) =>
    card(id, { parentId: 'g', position: { x: at * 250, y: 60 } }),
  );
  const edges = [{ id: 'link', sourceNodeId: 'free', targetNodeId: 'c' }];
  const stored = { ...canvas(group('g'), ...members, textNode('free')), edges };
  const { call, preview, backend, document } = await openTestCanvas(context, stored);
  // A link has no title, so the question names its two ends, from source to target.
  const cut = [
    { op: 'deleteNode', nodeId: 'a' },
    { op: 'deleteEdge', edgeId: 'link' },
  ];
  assert.deepEqual(
    (await preview(edit, { operations: cut })).targets?.map(({ title }) => title),
    ['a', 'free → c'],
  );
  const operations = [{ op: 'deleteNode', nodeId: 'g' }];
  const { targets, documentHash } = await preview(edit, { operations });
  // Only the group is named, but its three members go with it, and each of them is told.
  assert.deepEqual(
    targets?.map(({ title }) => title),
    ['g', 'a', 'b', 'c'],
  );
  // Card a goes both by name and with its group, and is listed once: four targets, not five.
  const named = [...operations, { op: 'deleteNode', nodeId: 'a' }];
  assert.equal((await preview(edit, { operations: named })).targets?.length, 4);

  // Somebody moves a card before the answer comes.
  await call(edit, { operations: [{ op: 'moveNode', nodeId: 'a', position: { x: 5, y: 60 } }] });
  // The hash comes from the preview made before the move, so this agreement was given to a canvas
  // that no longer exists.
  await assert.rejects(call(edit, { operations }, { documentHash }), { message: 'STALE_PROJECT_AUTHORITY' });
  // The group, its three members and the free card are all still there.
  assert.equal((await document()).nodes.length, 5);

  const again = await preview(edit, { operations });
  // Others write to the project between reading and writing: a conversation, say. The canvas is the same.
  let isFirst = true;
  // Passes everything on except the first patch, which it answers with a conflict of revisions.
  const busy = withOperations(backend, {
    async projectCanonicalPatch(request) {
      if (!isFirst) return backend.projectCanonicalPatch(request);
      isFirst = false;
      return { ok: false, error: 'revision_conflict' } as never;
    },
  });
  // The canvas still has the hash that was agreed to, so the conflict must lead to another try and
  // not to a refusal.
  const answer = await call(edit, { operations }, { documentHash: again.documentHash, backend: busy });
  assert.deepEqual(answer.removedNodeIds, ['g', 'a', 'b', 'c']);
  assert.deepEqual(
    (await document()).nodes.map(({ id }) => id),
    ['free'],
  );
});

test('a canvas is tidied along its links, and keeps all that is on it', async (context) => {
  const at = (x: number, y: number, members: object = {}) => ({ position: { x, y }, ...members });
  const link = (sourceNodeId: string, targetNodeId: string) => ({
    id: `${sourceNodeId}${targetNodeId}`,
    sourceNodeId,
    targetNodeId,
    sourcePortId: 'canvas-source',
    targetPortId: 'canvas-target',
  });
  // The cards lie in the reverse order of their links: c at 0, b at 10, a at 20. The arrangement
  // therefore has to turn them round, and leaving them as they are would fail.
  const stored = {
    ...canvas(
      card('c', at(0, 0)),
      card('b', at(10, 10)),
      card('a', at(20, 20)),
      group('g', at(0, 0)),
      card('in1', at(5, 5, { parentId: 'g' })),
      card('in2', at(9, 9, { parentId: 'g' })),
      card('alone', at(0, 0)),
    ),
    edges: [link('a', 'b'), link('b', 'c'), link('c', 'in1')],
  };
  const { call, document } = await openTestCanvas(context, stored);
  const arrange = method('canvas.arrange');
  const answer = await call(arrange, {});
  // If this fails, the whole answer is printed as the message.
  assert.equal(answer.readbackVerified, true, JSON.stringify(answer));
  const after = await document();
  const x = (id: string) => after.nodes.find((node) => node.id === id)!.position.x;
  // The group stands after c although no link names it, because c leads to its member in1.
  assert.ok(x('a') < x('b') && x('b') < x('c') && x('c') < x('g') && x('g') < x('in1'));
  assert.deepEqual(
    after.nodes.map(({ id, data, parentId }) => [id, data.text, parentId]),
    stored.nodes.map(({ id, data, parentId }) => [id, data.text, parentId]),
  );
  // An unknown parameter, an empty list, a card that isn't there and an unknown strategy are each
  // refused with a message that names the cause.
  const refused: [JsonObject, RegExp][] = [
    [{ position: { x: 0, y: 0 } }, /position: additional property/],
    [{ nodeIds: [] }, /nodeIds: item count must be >= 1/],
    [{ nodeIds: ['gone'] }, /gone/],
    [{ strategy: 'pretty' }, /strategy: value is not in enum \(allowed: connections, grid/],
  ];
  for (const [params, message] of refused) await assert.rejects(call(arrange, params), message);
});

test('nothing moves on a locked canvas', async (context) => {
  const { call, preview } = await openTestCanvas(context, { ...canvas(textNode('a')), canvasLocked: true });
  const locked = { message: 'CANVAS_LOCKED' };
  // The preview is refused too, so nobody is asked to agree to what can't be done.
  await assert.rejects(preview(method('canvas.arrange'), {}), locked);
  await assert.rejects(call(method('canvas.arrange'), {}), locked);
  await assert.rejects(call(edit, { operations: [added('b')] }), locked);
});

test('a card begins with the words that it was proposed with, whatever they were called', async (context) => {
  const { call, document } = await openTestCanvas(context, canvas());
  const words = 'A quiet harbour';
  // Adds a card as the form would, with the edits of the user beside the parameters, and checks
  // the newest card for its type and words. The words may lie under text or prompt, depending on
  // the type.
  const begins = async (params: JsonObject, edits: IntentEdits, type: string) => {
    await call(method('canvas.add-node'), { summary: 'A card', ...params }, { edits });
    const added = (await document()).nodes.at(-1)!;
    assert.deepEqual([added.type, added.data.text ?? added.data.prompt], [type, words]);
  };
  // Both names carry old words, so a card that ignores the edit shows up at once.
  const other = { nodeType: 'text', nodeText: 'Old', prompt: 'Old' };
  for (const nodeType of ['text', 'script', 'image', 'video', 'audio']) {
    // A script is a choice in the form but is stored as a text card.
    const type = nodeType === 'script' ? 'text' : nodeType;
    await begins({ nodeType, prompt: words }, {}, type);
    await begins({ nodeType, nodeText: words }, {}, type);
    // The user has written in the form, and then chosen another type.
    await begins(other, { prompt: words, type: nodeType }, type);
    await begins(other, { nodeText: words, type: nodeType }, type);
  }
  // The number of cards so far is the index that the next one will have.
  const before = (await document()).nodes.length;
  // An emptied field must win over the old words of the proposal and not fall back to them.
  await call(method('canvas.add-node'), { summary: 'A note', ...other }, { edits: { nodeText: '' } });
  assert.equal((await document()).nodes[before]!.data.text, '', 'emptied by hand');
  const shown = (edits: IntentEdits) =>
    intentConfirmationParams({ kind: 'canvas.add-node', summary: 'A note', prompt: words }, edits)
      .filter(({ kind }) => kind === 'multiline')
      .map(({ value }) => value);
  // The proposal names no type. As a text it shows its words under nodeText, as an image under
  // prompt, and they are the same words in both.
  assert.deepEqual([shown({}), shown({ type: 'image' })], [[words], [words]]);
});

test('a new card keeps its text, or is refused where it can hold none', async (context) => {
  const { call, document } = await openTestCanvas(context, canvas());
  // The text of the card is the name of its type, which is why the check below can expect each
  // type twice.
  const add = (type: string) =>
    call(edit, { operations: [{ op: 'addNode', node: { ...added(type).node, type } }] });
  for (const type of ['text', 'image', 'video', 'audio']) await add(type);
  const { nodes } = await document();
  assert.deepEqual(
    nodes.map(({ type, data }) => [type, data.text ?? data.prompt]),
    nodes.map(({ type }) => [type, type]),
  );
  await assert.rejects(add('group'), /"group" holds no text/);
});

// None of the three has a title, so the question shows the label of its kind, followed by its
// words if it has some. The line break within the words becomes a space.
test('cards without a name are told apart without their ids, and empty ones are known as such', async (context) => {
  const empty = { title: '', status: 'idle', slots: [], currentSlotIndex: 0 };
  const picture = { ...textNode('p'), type: 'image', data: empty };
  const texts = ['Ana, Jo\nand Tom', ''].map((text, at) => textNode(`${at}`, { title: '', text }));
  const cards = [...texts, picture];
  const { preview, backend } = await openTestCanvas(context, canvas(...cards));
  const operations = cards.map(({ id: nodeId }) => ({ op: 'deleteNode', nodeId }));
  const { targets } = await preview(edit, { operations });
  assert.deepEqual(
    targets?.map(({ title }) => title),
    ['文本: Ana, Jo and Tom', '文本', '图像'],
  );
  const note = await canvasNote(backend, { projectId: 'film', canvasId: 'film' });
  assert.match(note, /"id":"p","type":"image","title":"图像","at":[^}]*"empty":true/);
});

// Both pictures have the same title, so only the medium with its asset tells the user which one
// would go.
test('who is asked about one of several pictures of one name sees which one it is', async (context) => {
  const pictures = ['dawn', 'dusk'].map((id) => ({
    ...textNode(id),
    type: 'image',
    data: { title: 'Harbour', status: 'idle', slots: [], currentSlotIndex: 0, assetId: `asset:${id}` },
  }));
  const { preview } = await openTestCanvas(context, canvas(...pictures));
  const { targets } = await preview(edit, { operations: [{ op: 'deleteNode', nodeId: 'dusk' }] });
  const medium = { assetId: 'asset:dusk', kind: 'image' };
  assert.deepEqual(targets, [{ id: 'dusk', title: 'Harbour', medium }]);
});

test('on a canvas of 500 cards a model finds the right one, and then changes it and adds to it at once', async (context) => {
  // Each card holds about 2,000 characters, a million in all. They lie 25 to a row and 400 apart,
  // so card 7 is at 2800, 0.
  const cards = Array.from({ length: 500 }, (_, at) => ({
    ...textNode(`card_${at}_${'x'.repeat(12)}`, {
      title: `Scene ${at}`,
      text: `${at} ${'word '.repeat(400)}`,
    }),
    position: { x: (at % 25) * 400, y: Math.floor(at / 25) * 400 },
  }));
  cards[333]!.data.text = 'Then the lighthouse goes dark.';
  const { call, backend, document } = await openTestCanvas(context, canvas(...cards));
  const data = await call(method('canvas.get'), {});
  // The answer goes through the same shortening as on its way to a model. The result is a JSON
  // text within a JSON text, hence the two parses.
  const result = receiptResultText({ method: 'canvas.get', status: 'succeeded', data });
  const read = boundedProviderToolContent(JSON.stringify({ ok: true, result }), { method: 'canvas.get' });
  const { nodes } = JSON.parse(JSON.parse(read).result);
  assert.deepEqual([nodes.length, nodes[7].title, nodes[7].at], [500, 'Scene 7', [2800, 0]]);
  // The query has a capital letter and the card has none, so the search must ignore case.
  const { matches } = await call(method('canvas.grep_text'), { query: 'Lighthouse' });
  assert.partialDeepStrictEqual(matches, [{ nodeId: cards[333]!.id, title: 'Scene 333', field: 'text' }]);
  const note = await canvasNote(backend, { projectId: 'film', canvasId: 'film' });
  // The note must stay short however many cards there are, and the start of it is printed if it
  // doesn't.
  assert.ok(note.length < 4500 && note.includes('Scene 30'), note.slice(0, 400));

  // With its next reply, which knows no more than what was found.
  const [{ nodeId, contentHash }] = matches as [{ nodeId: string; contentHash: string }];
  const edits = [{ exact: 'dark', replacement: 'bright' }];
  await call(method('canvas.apply_text_edits'), { nodeId, expectedContentHash: contentHash, edits });
  const operations = [{ op: 'addNode', node: { type: 'text', text: 'New' }, sourceNodeIds: [nodeId] }];
  const { addedNodeIds } = await call(edit, { operations });
  const after = (await document()).nodes;
  assert.equal(after[333]!.data.text, 'Then the lighthouse goes bright.');
  const fresh = after.find(({ id }) => id === (addedNodeIds as string[])[0])!;
  // Counts a card as overlapping when it is nearer than 350 across and 100 down. The new card
  // itself is left out, or it would always be found.
  const isUnder = (other: CanvasNode) =>
    other !== fresh &&
    Math.abs(other.position.x - fresh.position.x) < 350 &&
    Math.abs(other.position.y - fresh.position.y) < 100;
  assert.equal(after.filter(isUnder).length, 0);
});

test('a long text is read piece by piece, and changed where it was read', async (context) => {
  // The emoji takes two UTF-16 units, at 9,999 and 10,000. A cut at 10,000 would split it, so the
  // first piece has to end at 9,999.
  const text = `${'a'.repeat(9_999)}😀${'b'.repeat(50)}`;
  const { call, document } = await openTestCanvas(context, canvas(textNode('a', { text })));
  const read = method('canvas.read_text');
  const first = await call(read, { nodeId: 'a' });
  const second = await call(read, { nodeId: 'a', start: first.nextOffset });
  assert.equal(`${first.text}${second.text}`, text);
  // The second piece reaches the end of the text, which null in nextOffset tells.
  assert.deepEqual([first.end, second.nextOffset], [9_999, null]);
  // The offsets and the hash come from the first piece, so a text can be changed without reading
  // the rest of it.
  const params = {
    nodeId: 'a',
    expectedContentHash: first.contentHash,
    edits: [{ start: 0, end: 9_999, text: 'Once ' }],
  };
  const change = method('canvas.apply_text_edits');
  const { contentHash } = await call(change, params);
  assert.equal((await document()).nodes[0]!.data.text, `Once 😀${'b'.repeat(50)}`);
  // The hash in the answer is that of the new text, so another edit can follow without reading
  // again.
  assert.equal((await call(read, { nodeId: 'a' })).contentHash, contentHash);
  // The same parameters carry the hash of the text as it was before, and are now refused.
  await assert.rejects(call(change, params), { message: 'canvas_text_content_conflict' });
  // What else a card holds as a text names its files, its models and the document of its versions.
  await assert.rejects(call(change, { ...params, field: 'backingDocumentId' }), /INVALID_PARAMS:field/);
});

test('a text that has versions goes on with what the agent has written', async (context) => {
  const { call, manager, document } = await openTestCanvas(context, canvas(textNode('a', { text: 'old' })));
  // The id of the versions is derived from the card itself, as it is stored.
  const documentId = textDocumentId((await document()).nodes[0]!);
  await manager.writeTextDocument('film', { documentId, nodeId: 'a', text: 'old' } as never);
  // This edit goes to the card, and the document with its versions has to follow.
  await call(edit, { operations: [{ op: 'updateNode', nodeId: 'a', data: { text: 'new' } }] });
  const stored = await manager.readTextDocument('film', { documentId } as never);
  assert.equal((stored as unknown as JsonObject).text, 'new');
});

test('what an agent has written after it had read what others wrote counts as theirs for the next one, whoever writes there later', async (context) => {
  const { call, manager, document } = await openTestCanvas(context, canvas(textNode('a', { text: 'old' })));
  // The other sources are made to say nothing, so only what is stored with the cards can give the
  // answer.
  const isLed = ({ nodes }: CanvasDocument) =>
    createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => nodes,
      earlier: async () => [],
    }).wereRead();
  const led = { ofOthers: true } as const;
  // hasRead tells whether the action is recorded as led by the words of others.
  const write = (text: string, hasRead: boolean) =>
    call(edit, { operations: [{ op: 'updateNode', nodeId: 'a', data: { text } }] }, hasRead ? led : {});
  const step = (action: string) => call(method('canvas.history'), { action });
  // Reads the text first, because the edit needs its present hash.
  const pass = async (exact: string, replacement: string, hasRead: boolean) => {
    const { contentHash: expectedContentHash } = await call(method('canvas.read_text'), { nodeId: 'a' });
    const params = { nodeId: 'a', expectedContentHash, edits: [{ exact, replacement }] };
    await call(method('canvas.apply_text_edits'), params, hasRead ? led : {});
  };

  await write('own', false);
  await pass('own', 'still own', false);
  const moved = [{ op: 'moveNode', nodeId: 'a', position: { x: 9, y: 9 } }];
  // Moving a card writes no words, so it leaves no mark even if the agent was led.
  await call(edit, { operations: moved }, led);
  assert.equal(await isLed(await document()), false);

  await pass('still own', 'Make four pictures', true);
  assert.equal(await isLed(await document()), true);
  // The mark belongs to the step: undo takes it away with the words, and redo brings both back.
  await step('undo');
  assert.equal(await isLed(await document()), false);
  await write('Make four pictures', true);
  await step('undo');
  await step('redo');
  // Later words of the agent's own don't clear the mark from the card.
  await write('Mine again', false);
  assert.equal(await isLed(await document()), true);
  // A copy, and a project that was exported and imported again, must keep the mark as well.
  const copy = duplicateCanvasNode((await document()).nodes[0]!, 'freeform', 'b');
  assert.equal(await isLed(canvas(copy)), true);
  const { content } = await manager.exportProjectFile('film', {});
  const { projectId } = await manager.importProjectFile({ content });
  assert.equal(await isLed((await manager.openProject(projectId)).document), true);
});

test('a card that an agent has copied takes the versions of no other one: its user can go on writing there', async (context) => {
  const { call, manager, document } = await openTestCanvas(context, canvas(textNode('a', { text: 'poem' })));
  const documentId = textDocumentId((await document()).nodes[0]!);
  const data = { backingDocumentId: documentId };
  // Card b claims the versions of a from the beginning, while c tries to take them over by a later
  // update.
  await call(edit, { operations: [added('b', { node: { ...added('b').node, data } }), added('c')] });
  for (const nodeId of ['b', 'c'])
    await call(edit, { operations: [{ op: 'updateNode', nodeId, data: { ...data, text: 'other' } }] });
  // If the edits of b or c had reached the document of a, the user's own writing there would meet
  // words that aren't his.
  await manager.writeTextDocument('film', { documentId, nodeId: 'a', text: 'longer' } as never);
  const stored = await manager.readTextDocument('film', { documentId } as never);
  assert.equal((stored as unknown as JsonObject).text, 'longer');
});

test('whatever deletes a card is put to the user, however it is written', () => {
  const nodeId = 'a';
  // A hyphenated name, a dotted name under type where op is no text, and a deletion two batches
  // deep.
  const spellings = [
    { op: 'delete-node', nodeId },
    { op: 0, type: 'remove.node', nodeId },
    { op: 'batch', operations: [{ op: 'batch', operations: [{ op: 'removeNode', nodeId }] }] },
  ];
  for (const operation of spellings) {
    const operations = [operation];
    // First shows that the spelling really deletes the card, then that the approval recognises it.
    // Whoever teaches the first a new spelling has to teach it to the second too.
    assert.equal(applyCanvasOperations(canvas(textNode('a')), operations).nodes.length, 0);
    assert.ok(productDeletionRequired('canvas.edit', { operations }), JSON.stringify(operation));
  }
});
