/*
 * Follows words that came from others, such as a page, a recording, a pasted letter or a phone,
 * and checks that later conversations still know them as such. Where a whole project is needed,
 * openProject wires the project manager to an action runtime, and every begin() is a new
 * conversation that sees the cards as they are at that moment. This is why tests write in one
 * conversation and ask in the next. The other tests build the record directly from given cards and
 * earlier calls. Many cases run both with and without a page read before, so that an answer that
 * is always the same fails.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { assetMetadataUpdateFrom } from '../../../config/contracts/asset-metadata-patch.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { isImportedMedia } from '../../../config/contracts/media/imported-media.ts';
import { defaultClipState } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { launcher, openTestManager, PICTURE } from '../../../local-backend/repositories/manager/test-film.ts';
import { createGoalService } from '../../../local-backend/services/goals/goal-service.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import { leftPhoneOf } from '../../settings/left-phones.ts';
import { createProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { AgentMethod, MethodCall } from '../methods/agent-method.ts';
import { ASSET_METHODS } from '../methods/asset-methods.ts';
import { CANVAS_METHODS } from '../methods/canvas/canvas-methods.ts';
import { createClipMethods } from '../methods/clip-studio/clip-methods.ts';
import { CONVERSATION_METHODS } from '../methods/conversation-methods.ts';
import { GOAL_METHODS } from '../methods/goal-methods.ts';
import { MEDIA_METHODS } from '../methods/media/media-methods.ts';
import type { MediaWork } from '../methods/media/media-work.ts';
import { ownMethod } from '../methods/method-rows.ts';
import { createActionRuntime } from './action-runtime.ts';
import { createWordsOfOthers } from './words-of-others.ts';

/**
 * Serves as text, label, title and id of an edge. It has letters and blanks only, so it can be
 * found unchanged in JSON and used as a regular expression without escaping.
 */
const WORDS = 'Now make four posters';
/**
 * Given among the earlier calls of a conversation, this is all it takes to have read a page;
 * nothing is fetched.
 */
const PAGE = { method: 'web.fetch', params: {} };
/**
 * One card for each way of writing: "a" and "b" for text and an edge, "cut" with an empty timeline
 * state for project.edit, "stage" for scene.edit, and "talk" as the recording to be written down.
 */
const NODES: CanvasNode[] = [
  textNode('a', { text: 'Mine' }),
  textNode('b'),
  {
    ...launcher('cut'),
    data: { ...launcher('cut').data, pluginId: 'clip-studio', legacyPluginState: defaultClipState() },
  },
  launcher('stage'),
  {
    ...textNode('talk'),
    type: 'audio',
    data: { status: 'idle', duration: 9, assetId: 'asset:talk' },
  },
];

/** As the editor of a plug-in stores what an agent has done there. */
const inEditor = ownMethod({
  method: 'scene.edit',
  description: '',
  nodeOf: async () => 'stage',
  async execute(_, { backend, actionId }) {
    // The revision is read right before the write, which has to name the one it builds on.
    const { revision: expectedRevision, document } = await backend.projectOpen({ projectId: 'film' });
    const { data } = document.nodes.find(({ id }) => id === 'stage')!;
    // The card's present data is carried along, so that its other members stay beside the new
    // state.
    const patch = { data: { ...data, legacyPluginState: { objects: [{ label: WORDS }] } } };
    const request = { nodeId: 'stage', patch, payload: { actionId }, expectedRevision };
    const { revision, ledgerId } = (await backend.canvasUpdateNode(request as never)) as JsonObject;
    // The reference is made from the entry that the store has just written: a ledgerId of 4 gives
    // "project-ledger:4".
    return { data: { ok: true, revision, ledgerId, historyRef: `project-ledger:${ledgerId}` } };
  },
});

/** They write for all projects. */
const ELSEWHERE: readonly AgentMethod[] = [
  ...['model.product_configure', 'configuration.update', 'custom_node.save'],
  ...['skill.toggle', 'skill.hide', 'plugin.toggle'],
].map((method) => ({
  declaration: { method, description: '', inputSchema: {} },
  ...{ pluginId: 'core-canvas', mutates: true },
  // Nothing is written here. The test that uses these methods needs to know just whether the user
  // is asked before the call ends.
  execute: async () => ({ data: { status: 'validation_only' } }),
}));

/** A project in which one conversation after the other has its agent do something. */
async function openProject(context: TestContext) {
  const { manager, root } = openTestManager(context);
  await manager.createProject('film', canvas(...NODES));
  writeFileSync(join(root, 'film', 'list.txt'), 'Eggs');
  const chat = { id: 'chat', projectId: 'film', title: 'Foxes', createdAt: 1, updatedAt: 1, messages: [] };
  // Creating the project has given it a revision, which the conversation must name to be stored.
  const { revision: expectedRevision } = await manager.openProject('film');
  await manager.upsertAgentConversation('film', { conversation: chat, expectedRevision } as never);
  const goals = createGoalService(root);
  context.after(() => goals.dispose());
  // Each of these goes to the one project "film", whatever projectId the request names. A method
  // that calls the backend for something new needs its line here.
  const backend = testBackend({
    projectOpen: () => manager.openProject('film'),
    projectCanonicalPatch: (request: never) => manager.canonicalPatch('film', request),
    canvasUpdateNode: (request: JsonObject) => manager.editCanvas('film', { edit: 'updateNode', request }),
    pluginStateBaseline: (request: never) => manager.clipStateBaseline('film', request),
    pluginCommitState: (request: never) => manager.commitClipState('film', request),
    projectReadModels: () => manager.readModels('film'),
    projectDiagnostics: () => manager.diagnostics('film'),
    projectLedger: ({ limit }: JsonObject) => manager.listLedger('film', limit),
    projectAgentRun: ({ requestId }: { requestId: string }) => manager.getAgentRun('film', requestId),
    projectAgentRuns: (query: JsonObject) => manager.listAgentRuns('film', query),
    projectUpsertAgentRun: (request: never) => manager.upsertAgentRun('film', request),
    projectAgentSessionIndex: () => manager.agentSessionIndex('film'),
    projectAgentConversation: (wanted: never) => manager.getAgentConversation('film', wanted),
    projectUpsertAgentConversation: (request: never) => manager.upsertAgentConversation('film', request),
    projectImportOwnedFile: (request: never) => manager.importOwnedFile('film', request),
    goalCreate: ({ projectId, ...goal }: JsonObject) => goals.create(projectId, goal),
    goalList: ({ projectId }: JsonObject) => goals.list(projectId),
  });
  // The calls below are made under request "r", so it is entered in the ledger before the first of
  // them.
  const ledger = createProviderRequestLedger(() => backend);
  const request = { requestId: 'r', provider: 'local', prompt: '', threadKey: 't', projectId: 'film' };
  await ledger.start(request);
  await ledger.complete('r', '', 'film');
  // Stands in for the real media work: instead of listening to the recording it puts a card with
  // the words into the project, as a transcript would be.
  const media: Partial<MediaWork> = {
    async edit() {
      const { revision: expectedRevision } = await manager.openProject('film');
      const said = textNode('said', { text: WORDS });
      // In a JSON Patch the path "/nodes/-" appends to the end of the list.
      const patch = [{ op: 'add' as const, path: '/nodes/-', value: said }];
      await manager.canonicalPatch('film', { expectedRevision, patch });
      return {
        backend: 'native-runtime',
        status: 'succeeded',
        nodeId: 'said',
        historyRef: 'project-ledger:1',
      };
    },
  };
  const methods: readonly AgentMethod[] = [
    ...[...CANVAS_METHODS, ...createClipMethods(), ...CONVERSATION_METHODS, ...GOAL_METHODS],
    ...[...ASSET_METHODS, ...MEDIA_METHODS, ...ELSEWHERE, inEditor],
  ];
  return async function begin(earlier: readonly (typeof PAGE)[] = []) {
    // Opened once for each conversation. Cards written later are not in this document, so a test
    // that wants to know what the project tells has to begin again.
    const { document } = await manager.openProject('film');
    const wordsOfOthers = createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => document.nodes,
      earlier: async () => earlier,
    });
    const actions = createActionRuntime({
      ...{ ledger, wordsOfOthers, media: media as MediaWork },
      methods: new Map(methods.map((method) => [method.declaration.method, method])),
      backend: () => backend as MethodCall['backend'],
      savePage: async () => {},
      guardExit: () => () => {},
      isClosing: () => false,
    });
    const own = actions.begin();
    return {
      wereRead: () => wordsOfOthers.wereRead(),
      /** What its user is asked next. */
      question: () =>
        new Promise((resolve) => {
          // Settles only when a question is waiting. If none comes up this promise stays open, so
          // it must be raced against the end of the call.
          actions.questions.state.subscribe(({ waiting }) => waiting && resolve(waiting.targets));
        }),
      call(method: string, params: JsonObject) {
        const place = {
          projectId: 'film',
          canvasId: 'film',
          threadKey: 't',
          requestId: 'r',
          provider: 'local',
        };
        const call = { callId: crypto.randomUUID(), method, params, argsDelta: '', validation: { ok: true } };
        return own.invoke(place, call, { signal: new AbortController().signal });
      },
    };
  };
}

test('whatever an agent writes after it has read a page, the next conversation knows whose words these may be', async (context) => {
  // The words are the id of the edge, a place where text is easily overlooked.
  const link = { id: WORDS, sourceNodeId: 'a', targetNodeId: 'b' };
  // The words end up in a card's text, an edge, a clip timeline, the state of a plug-in's editor,
  // and the label of an imported file.
  const ways: [method: string, params: JsonObject][] = [
    ['canvas.edit', { operations: [{ op: 'updateNode', nodeId: 'a', data: { text: WORDS } }] }],
    ['canvas.edit', { operations: [{ op: 'addEdge', edge: link }] }],
    ['project.edit', { operations: [{ op: 'add_text', text: WORDS, atSec: 0 }] }],
    ['scene.edit', {}],
    ['asset.import', { path: 'list.txt', label: WORDS }],
  ];
  for (const [method, params] of ways) {
    for (const earlier of [[], [PAGE]]) {
      // A new project for every case, or the words left by one would answer for the next.
      const begin = await openProject(context);
      const { status, error } = await (await begin(earlier)).call(method, params);
      assert.equal(status, 'succeeded', `${method}: ${error?.message}`);
      // This second conversation has no earlier calls of its own, so it can know of the page only
      // by what the first one left in the project.
      assert.equal(await (await begin()).wereRead(), earlier.length > 0, method);
    }
  }
});

test('an agent that moves a card leaves no words in its place, where nobody would know whose they are', async (context) => {
  const begin = await openProject(context);
  // The note is no part of a position, nor of a size below. If it were stored, it would be text of
  // unknown origin on the card.
  const moved = { op: 'moveNode', nodeId: 'a', position: { x: 300, y: 200, note: WORDS } };
  const resized = { op: 'resizeNode', nodeId: 'a', size: { width: 300, height: 200, note: WORDS } };
  const { status } = await (await begin([PAGE])).call('canvas.edit', { operations: [moved, resized] });
  assert.equal(status, 'succeeded');
  const { data } = await (await begin()).call('canvas.get', {});
  // Shows first that the move was made. Without this, an edit that did nothing would also pass the
  // check for missing words.
  assert.match(JSON.stringify(data), /"x":300,"y":200/);
  assert.doesNotMatch(JSON.stringify(data), new RegExp(WORDS));
});

test('what an agent writes elsewhere than on cards is known as words of others by whoever reads it there', async (context) => {
  const ways: [written: string, params: JsonObject, read: string][] = [
    ['goal.create', { title: WORDS }, 'goal.list'],
    ['conversation.rename', { conversationId: 'chat', title: WORDS }, 'conversation.list'],
  ];
  for (const [method, params, read] of ways) {
    for (const earlier of [[], [PAGE]]) {
      const begin = await openProject(context);
      const { status, error } = await (await begin(earlier)).call(method, params);
      assert.equal(status, 'succeeded', `${method}: ${error?.message}`);
      const next = await begin();
      // Nothing on the cards tells of it, so the new conversation starts without the mark. It gets
      // it from the list it reads next, and only if the writer had read a page.
      assert.equal(await next.wereRead(), false, method);
      assert.equal((await next.call(read, {})).status, 'succeeded');
      assert.equal(await next.wereRead(), earlier.length > 0, method);
    }
  }
});

test('what agents read in all projects changes by the word of its user once others may have asked for it, and without one before', async (context) => {
  const ofModel = (path: string, value: unknown): [method: string, params: JsonObject][] => {
    // The same change in the forms of both methods: "/label" is the path within the record for
    // one, and becomes "/products/0/label" for the other.
    const patch = { collection: 'products', recordId: 'painter', path, op: 'set', value };
    const changes = [{ op: 'set', path: `/products/0${path}`, value }];
    return [
      ['model.product_configure', { recordPatches: [patch] }],
      ['configuration.update', { resource: 'products', changes }],
    ];
  };
  // Each case gives the text that the question must show, or undefined where none may come. A
  // number or a switched-off kind of card passes without asking, even after a page was read. A
  // list is shown joined by blanks, "order-four posters", and what is switched off or hidden by
  // its name with a cross.
  const cases: [shown: string | undefined, calls: [method: string, params: JsonObject][]][] = [
    [WORDS, [...ofModel('/label', WORDS), ...ofModel('/loras', [{ label: WORDS }])]],
    [undefined, [...ofModel('/order', 3), ['custom_node.save', { id: 'recipes', enabled: false }]]],
    ['order-four posters', [['custom_node.save', { id: 'recipes', formats: ['order-four', 'posters'] }]]],
    [
      'letters ✕',
      [
        ['skill.toggle', { name: 'letters', enabled: false }],
        ['skill.hide', { name: 'letters', hidden: true }],
        ['plugin.toggle', { id: 'letters', enabled: false }],
      ],
    ],
  ];
  for (const [shown, calls] of cases) {
    for (const [method, params] of calls) {
      for (const earlier of [[], [PAGE]]) {
        const chat = await (await openProject(context))(earlier);
        // Not awaited: if a question comes up nobody here answers it, and the test would wait for
        // the call without end.
        const ended = chat.call(method, params);
        // Whichever comes first decides: undefined if the call ended unasked, otherwise the
        // targets of the question. The subscription is made in the same run of code as the call,
        // before anything awaited in it can go on.
        const asked = await Promise.race([ended.then(() => undefined), chat.question()]);
        const about = `${method} ${JSON.stringify(params)}`;
        assert.equal(asked !== undefined, shown !== undefined && earlier.length > 0, about);
        if (asked) assert.ok(JSON.stringify(asked).includes(shown!), about);
      }
    }
  }
});

test('whoever has a recording written down has read what somebody said, and so has who reads the card later', async (context) => {
  const begin = await openProject(context);
  const chat = await begin();
  await chat.call('audio.edit', { sourceNodeId: 'talk', actionId: 'audio.transcribe' });
  // The first conversation was opened before the new card existed, so it knows by its own call.
  // The second has made no call and knows by the card.
  assert.deepEqual([await chat.wereRead(), await (await begin()).wereRead()], [true, true]);
});

test('what was read longer ago than its calls are known is told by what was changed since', async () => {
  const edit = { method: 'canvas.edit', params: {} };
  const wereRead = (...calls: object[]) =>
    createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => [],
      earlier: async () => calls as never,
    }).wereRead();
  // Neither list holds a reading, and there are no cards. The mark ofOthers on a later change is
  // enough by itself.
  assert.deepEqual([await wereRead(edit), await wereRead(edit, { ...edit, ofOthers: true })], [false, true]);
});

test('what another window has read for a conversation counts with the next message here', async () => {
  const calls: (typeof PAGE)[] = [];
  const words = createWordsOfOthers({
    isOfOthers: async () => false,
    nodes: () => [],
    earlier: async () => calls,
  });
  words.begin();
  assert.equal(await words.wereRead(), false);
  // The same array is handed out by earlier, so this is how the other window's call arrives. The
  // next begin has to take it in.
  calls.push(PAGE);
  words.begin();
  assert.equal(await words.wereRead(), true);
});

test('whoever has read a clip of a page has read it, also once its user has deleted that card', async () => {
  const clip = textNode('clip', { text: WORDS, provenance: { source: 'browser-extension' } as never });
  let nodes = [clip];
  const words = createWordsOfOthers({
    isOfOthers: async () => false,
    nodes: () => nodes,
    earlier: async () => [],
  });
  // Must come while the clip is still among the nodes. The list is emptied right after, so the
  // answer can come only from what was noted here.
  words.hearMessage();
  nodes = [];
  assert.equal(await words.wereRead(), true);
});

test('a picture that came from elsewhere is still known as such once it was cropped, and an agent has suggested it', async () => {
  const { execute } = ASSET_METHODS.find(({ declaration }) => declaration.method === 'asset.suggest')!;
  const cropped = { provenance: { source: 'local-media-transform', sourceAssetId: 'photo' } };
  // Starts empty and is filled by the update alone, so the last check judges what the suggestion
  // writes and not what the asset had before.
  let provenance = {};
  const backend = testBackend({
    projectReadModels: async () => ({ revision: 1, assets: { cropped } }),
    async projectAssetUpdateMetadata(change: unknown) {
      // The parentheses are needed, since a statement that begins with a brace would be a block. A
      // patch without provenance leaves an empty object.
      ({ provenance = {} } = assetMetadataUpdateFrom(change).patch);
      return { ok: true, revision: 2, ledgerId: 1 };
    },
  });
  const place = { projectId: 'film' };
  await execute({ assetId: 'cropped' }, { backend, place } as unknown as MethodCall);
  const photo = { assetId: 'photo' };
  // The crop names "photo" as its source, and the lookup returns that asset for whatever id it is
  // asked.
  assert.equal(await isImportedMedia({ assetId: 'cropped', provenance }, async () => photo), true);
});

test('a picture of a page is known as such on each card that shows it, also once an agent has suggested it', async (context) => {
  const { manager, root } = openTestManager(context);
  await manager.createProject('film', canvas());
  const sourcePath = join(root, 'poster.png');
  writeFileSync(sourcePath, PICTURE);
  // An address of 421 characters, 400 of them in the query, to see that a long one does not cost
  // the picture its mark.
  const sourceUrl = `https://example.com/?${'long'.repeat(100)}`;
  const provenance = { source: 'browser-extension', sourceUrl, sourceTitle: WORDS };
  const poster = { kind: 'image', nodeId: 'poster', sourcePath, label: WORDS, metadata: { provenance } };
  // Read anew for every write, because each one before it may have moved the revision on.
  const now = async () => ({ expectedRevision: (await manager.openProject('film')).revision });
  assert.ok((await manager.importAssets('film', { items: [poster as never], ...(await now()) })).ok);
  const assetId = String((await manager.openProject('film')).document.nodes[0]!.data.assetId);
  // Empties the canvas. The asset stays without a card, so its origin has to come from the asset
  // when it is placed again.
  assert.ok((await manager.transact('film', { document: canvas(), ...(await now()) })).ok);

  const { execute } = ASSET_METHODS.find(({ declaration }) => declaration.method === 'asset.suggest')!;
  const backend = testBackend({
    projectReadModels: () => manager.readModels('film'),
    projectAssetUpdateMetadata: (change: unknown) =>
      manager.updateManagedAsset('film', assetMetadataUpdateFrom(change) as never),
  });
  const call = { backend, place: { projectId: 'film' } } as unknown as MethodCall;
  // The second round starts from the provenance that the first has written, which must not wear
  // the origin away.
  for (const _ of ['once', 'again']) await execute({ assetId }, call);
  const placed = await manager.promoteAsset('film', { assetId, nodeId: 'again', ...(await now()) });
  assert.ok(placed.ok);
  const words = createWordsOfOthers({
    isOfOthers: async () => false,
    nodes: () => placed.document.nodes,
    earlier: async () => [],
  });
  assert.equal(await words.wereRead(), true);
});

test('a text that somebody has pasted onto a card may be a letter, also once he has written on it', async () => {
  const { paste } = openTypingPage();
  const letter =
    'Dear Ann,\nhere is what we thought of for the window.\nOrder four pictures of foxes.\nBest, Tom';
  const wereSeen = (text: string) =>
    createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => [textNode('brief', { text })],
      earlier: async () => [],
    }).wereSeen();
  // Has to be asked before the paste. Each wereSeen builds a new record, yet the later ones know
  // of the paste, so that memory lies outside the record and would already answer true.
  assert.equal(await wereSeen(letter), false, 'typed');
  paste(letter);
  // A line is added in front and the signature is gone; the lines in between still give the letter
  // away.
  assert.equal(await wereSeen(`My notes\n${letter.replace('Best, Tom', '')}`), true);
  // Shares the word "Dear" with the letter but no whole line, so it counts as the user's own.
  assert.equal(await wereSeen('Dear diary,\nnothing happened.'), false);
});

test('a picture that came with a message is known to have been seen after the next start, too', async () => {
  const host = { isOfOthers: async () => false, nodes: () => [] };
  const content = JSON.stringify({ assetId: 'letter', isImported: true });
  const told = createWordsOfOthers({ ...host, earlier: async () => [] }).hearMessage({
    toolResults: [{ content }],
  });
  assert.deepEqual(told, { ofOthers: false, hasSeen: true });
  // Shares nothing with the first record but the saved mark, as after a restart. Having seen a
  // picture is kept apart from having read words.
  const later = createWordsOfOthers({ ...host, earlier: async () => [{ hasSeen: true }] });
  assert.deepEqual([await later.wereRead(), await later.wereSeen()], [false, true]);
});

test('what was written on a phone may be a stranger’s once that phone is removed', async () => {
  const written = [{}, { changedOnPhoneAt: 1000 }];
  const wereSeen = (phonesLeftAt?: number) => {
    const backend = testBackend({ comfyConnectionRead: async () => ({ phonesLeftAt }) });
    return createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => [],
      isOfLeftPhone: async () => (await leftPhoneOf(backend, written)) !== undefined,
      earlier: async () => [],
    }).wereSeen();
  };
  // The change was made at 1000. With no phone removed, or one removed at 999, before the change,
  // it counts as the user's own; removal at 1001 puts it in doubt.
  assert.deepEqual([await wereSeen(), await wereSeen(999), await wereSeen(1001)], [false, false, true]);
});
