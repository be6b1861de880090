/*
 * Drives the canvas service against a store opened by the test manager and records what it
 * publishes on the event bus. The tests get their project from openService and mostly act through
 * its edit helper, which looks up the newest revision first, so a test meets a revision conflict
 * only by sending an older basis itself. They check the answers and, where it matters, read the
 * store again to see what was written. Refusals come in two forms that are kept apart here: a
 * rejected promise with a code, or an answer whose error names the conflict.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { createProjectCanvasStore } from '../../repositories/canvases/canvas-collection.ts';
import { canvas, textNode } from '../../repositories/database/test-project.ts';
import { openTestManager } from '../../repositories/manager/test-film.ts';
import { createCanvasService } from './canvas-service.ts';
import { createProjectEventBus, type ProjectEvent } from './project-event-bus.ts';

/**
 * Joins the fields the tests read from different operations; what only some of them answer, such
 * as groupId or canvasUpdate, comes through JsonObject.
 */
interface Answer extends JsonObject {
  ok: boolean;
  revision: number;
  document: CanvasDocument;
  error?: string;
}

/**
 * The operations take differing request types; this one loose signature lets edit call them by
 * name and lets tests send malformed requests.
 */
type Operation = (request: JsonObject) => Promise<unknown>;

/**
 * Gives a test its own project named film, holding two text nodes unless another document is
 * passed. The events array fills as the service publishes, so it can be read at any later point.
 */
async function openService(context: TestContext, document = canvas(textNode('a'), textNode('b'))) {
  const { root, manager } = openTestManager(context);
  await manager.createProject('film', document);
  const bus = createProjectEventBus();
  const events: ProjectEvent[] = [];
  bus.subscribe((event) => events.push(event));
  const service = createCanvasService(manager, bus);
  /** Runs an operation on the newest revision. */
  const edit = async (name: keyof typeof service, request: JsonObject): Promise<Answer> => {
    // Read anew for each call, so edits can follow one another without passing revisions along.
    // The request is spread last, which lets a test override expectedRevision with an old or
    // malformed one.
    const { revision } = await manager.openProject('film');
    const operation = service[name] as Operation;
    return (await operation({ projectId: 'film', expectedRevision: revision, ...request })) as Answer;
  };
  const canUndo = async () => (await manager.canvasHistoryState('film', {})).canUndo;
  return { root, manager, service, events, edit, canUndo };
}

/**
 * Leaves the ports out on purpose, as the service is expected to fill them in.
 */
const edge = (id: string, sourceNodeId: string, targetNodeId: string) => ({ id, sourceNodeId, targetNodeId });

test('what an agent leaves open is filled in, so that every window can show it', async (context) => {
  const { edit, events } = await openService(context, canvas(textNode('a')));
  // Takes the position off the node and keeps the rest, so the service has to find a place for it.
  const { position: _, ...placeless } = textNode('b');
  const added = await edit('addNode', { node: placeless });
  const place = added.document.nodes[1]!.position;
  assert.ok(place.x >= 200 || place.y >= 100, 'beside the node that is there');
  const { addedNodes } = added.canvasUpdate as { addedNodes: CanvasNode[] };
  // The delta must carry the node as it was stored, with the place that was found and an empty
  // positionsByMode, not as it was sent.
  assert.deepEqual(addedNodes, [{ ...placeless, position: place, positionsByMode: {} }]);
  const linked = await edit('addEdge', { edge: edge('a->b', 'a', 'b') });
  assert.deepEqual(linked.document.edges, [
    { ...edge('a->b', 'a', 'b'), sourcePortId: 'canvas-source', targetPortId: 'canvas-target' },
  ]);
  // So are the links called that a person draws.
  assert.deepEqual((await edit('deleteEdges', { edgeIds: ['a->b'] })).document.edges, []);
  // An edge from a node to itself is refused.
  await assert.rejects(edit('addEdge', { edge: edge('aa', 'a', 'a') }), { message: 'canvas_edge_invalid' });
  // None of these edits touched a route or the agent's model, so nothing was announced.
  assert.equal(events.length, 0);
});

test('a node moves by either of its two places, and takes its stickers off when it goes', async (context) => {
  // The position equals the freeform place, while the workflow place differs, which shows later
  // which of the two an update moves.
  const dragged = {
    ...textNode('a'),
    position: { x: 5, y: 5 },
    positionsByMode: { freeform: { x: 5, y: 5 }, workflow: { x: 9, y: 9 } },
    sizesByMode: { freeform: { width: 200, height: 100 } },
  };
  const sticker = { id: 's', x: 1, y: 1, emoji: '✨', targetId: 'a' };
  const { edit } = await openService(context, { ...canvas(dragged, textNode('b')), stickers: [sticker] });
  const to = { x: 700, y: 80 };
  const nodeAfter = async (...request: Parameters<typeof edit>) =>
    (await edit(...request)).document.nodes[0]!;
  const size = { width: 300, height: 90 };
  const moved = await nodeAfter('updateNode', { nodeId: 'a', patch: { position: to, size } });
  // A new position moves the freeform place along and leaves the workflow place at 9, 9. The size
  // is likewise recorded under freeform.
  assert.deepEqual(moved.positionsByMode, { freeform: to, workflow: { x: 9, y: 9 } });
  assert.deepEqual(moved.sizesByMode, { freeform: size });
  const back = { freeform: { x: 1, y: 2 } };
  const byMode = await nodeAfter('updateNode', { nodeId: 'a', patch: { positionsByMode: back } });
  // The other direction: given only positionsByMode, the node's position follows the freeform
  // place to 1, 2.
  assert.deepEqual(byMode.position, back.freeform);
  const patch = [{ op: 'replace', path: '/nodes/0/position', value: to }];
  // A patch of the bare position is carried over to the freeform place as well. The workflow place
  // is absent because the update before replaced the whole positionsByMode.
  assert.deepEqual((await nodeAfter('patch', { patch })).positionsByMode, { freeform: to });
  const { document } = await edit('deleteNodes', { nodeIds: ['a'] });
  // The sticker stays where it was and loses only its targetId.
  assert.deepEqual(document.stickers, [{ id: 's', x: 1, y: 1, emoji: '✨' }]);
});

test('edits of nodes and edges answer what they changed', async (context) => {
  const { edit } = await openService(context);
  // The edges sent along may also join nodes that were there before: ac reaches the new node, ab
  // links two older ones, and both are stored.
  const added = await edit('addNode', {
    node: textNode('c'),
    edges: [edge('ac', 'a', 'c'), edge('ab', 'a', 'b')],
  });
  assert.equal(added.document.edges.length, 2);
  const grouped = await edit('group', { nodeIds: ['a', 'b', 'gone'], groupId: 'g', label: ' 场景 ' });
  // An unknown id does not stop the grouping; it is reported as skipped.
  assert.deepEqual([grouped.groupId, grouped.skippedNodes], ['g', ['gone']]);
  const removed = await edit('deleteNodes', { nodeIds: ['gone', 'g', 'c'] });
  // Unknown ids are left out of the answer. Edge ac goes with node c, while ab stays; a and b
  // count as updated because they lose their parentId along with the group.
  assert.deepEqual(
    [removed.removedNodeIds, removed.removedEdgeIds, removed.updatedNodeIds],
    [['g', 'c'], ['ac'], ['a', 'b']],
  );
  assert.ok(removed.document.nodes.every((node) => !('parentId' in node)));
  // Node a is no group, so there is nothing to undo: the answer says so and the revision stays the
  // same.
  const nothing = await edit('ungroup', { groupId: 'a' });
  assert.deepEqual([nothing.idempotent, nothing.removed, nothing.revision], [true, false, removed.revision]);

  // Each row holds an operation, its request and the message it must be rejected with. The last
  // row sends its revision as a text, which is refused even where the digits would fit.
  const refused: [Parameters<typeof edit>[0], JsonObject, string][] = [
    ['addNode', { node: textNode('a') }, 'canvas_node_exists'],
    [
      'addNode',
      { node: textNode('d'), edges: [edge('x', 'a', 'd'), edge('x', 'b', 'd')] },
      'canvas_edge_exists',
    ],
    ['updateNode', { nodeId: 'a', patch: { type: 'image' } }, 'canvas_node_patch_field_forbidden'],
    ['updateNode', { nodeId: 'gone', patch: {} }, 'canvas_node_not_found'],
    [
      'updateNode',
      { nodeId: 'a', patch: { data: { audioDialogueMix: {} } } },
      'audioDialogueMix 是生成回执，请使用配音工具登记成品',
    ],
    ['group', { nodeIds: ['a', 'b'], label: 'x'.repeat(41) }, 'canvas_group_label_invalid'],
    ['deleteNodes', { nodeIds: ['a', 'a'] }, 'canvas_node_ids_duplicate'],
    ['addEdge', { edge: edge('no id!', 'a', 'b') }, 'canvas_edge_id_invalid'],
    ['patch', { expectedRevision: '3' }, 'canvas_expected_revision_invalid'],
  ];
  for (const [operation, request, code] of refused) {
    await assert.rejects(edit(operation, request), { message: code });
  }
  // One step above the revision of the deletion shows two things: none of the refused requests
  // wrote anything, and an update with an empty patch still counts as a write.
  assert.equal((await edit('updateNode', { nodeId: 'a', patch: {} })).revision, removed.revision + 1);
});

test('opening a tool panel is nothing to undo; anything with it is', async (context) => {
  const { edit, canUndo } = await openService(context);
  // The data is sent whole with editorTool added, so the open panel is the only difference.
  const [{ data }] = canvas(textNode('a')).nodes as [CanvasNode];
  await edit('updateNode', { nodeId: 'a', patch: { data: { ...data, editorTool: 'crop' } } });
  await edit('patch', { patch: [{ op: 'add', path: '/nodes/1/data/editorTool', value: 'crop' }] });
  assert.equal(await canUndo(), false);
  // Closing the panel shares this patch with a new title, and the title alone is enough to make
  // the step undoable.
  await edit('patch', {
    patch: [
      { op: 'remove', path: '/nodes/0/data/editorTool' },
      { op: 'replace', path: '/title', value: '第二场' },
    ],
  });
  assert.equal(await canUndo(), true);
});

test('who holds the hash of its canvas may be behind on the project, not on the canvas', async (context) => {
  const { root, manager, edit } = await openService(context);
  // Gives the canvas an id of its own, so that requests can name it beside the second one.
  await edit('patch', { patch: [{ op: 'add', path: '/canonicalCanvasId', value: 'film' }] });
  const { revision, document } = await manager.openProject('film', { canvasId: 'film' });
  // The hash covers the canvas id and the document together, as JSON in that order. Key order
  // counts, so the document is taken just as the store returned it.
  const expectedCanvasDocumentHash = createHash('sha256')
    .update(JSON.stringify(['film', document]))
    .digest('hex');
  const basis = { canvasId: 'film', expectedRevision: revision, expectedCanvasDocumentHash };
  await createProjectCanvasStore(root, manager).createCanvas('film', { canvasId: 'elsewhere' });
  // The writes below go to the other canvas and raise the revision of the project while the film
  // canvas stays as it was. The revision is read anew for each, since the one before has moved it.
  const elsewhere = async () => ({
    canvasId: 'elsewhere',
    expectedRevision: (await manager.openProject('film')).revision,
  });
  for (const assetId of ['clip', 'photo']) {
    await manager.assetCreate('film', { assetId, ...(await elsewhere()) });
  }
  const dependency = { child_id: 'clip', parent_id: 'photo', role: 'source', ...(await elsewhere()) };
  assert.equal((await manager.addAssetDependency('film', dependency)).ok, true);
  // The id 1 is that of the dependency added just before, the first in this store.
  assert.equal((await manager.removeAssetDependency('film', { id: 1, ...(await elsewhere()) })).ok, true);
  assert.ok((await manager.openProject('film')).revision > revision);

  const move = { nodeId: 'a', patch: { position: { x: 5, y: 5 } } };
  // Without the hash an old revision is a conflict, even though the canvas itself has not changed.
  // It is answered, not thrown.
  assert.equal(
    (await edit('updateNode', { ...move, expectedRevision: revision })).error,
    'revision_conflict',
  );
  // The same old revision passes once the hash proves that this canvas is unchanged.
  assert.equal((await edit('updateNode', { ...move, ...basis })).ok, true);
  // The move just made changed the canvas, so the hash no longer fits and the same basis is
  // refused.
  assert.equal((await edit('updateNode', { ...move, ...basis })).error, 'revision_conflict');
});

test('a save that would empty the canvas needs the names of what goes', async (context) => {
  const ids = ['a', 'b', 'c', 'd', 'e'];
  const { manager, edit } = await openService(context, canvas(...ids.map((id) => textNode(id))));
  // Without confirmed names the authorization is undefined, which the service treats as none
  // given.
  const save = (document: unknown, confirmed?: string[]) =>
    edit('save', {
      document,
      destructiveAuthorization: confirmed && { confirmDestructiveSave: true, removedNodeIds: confirmed },
    });
  // Keeps two of five nodes, so c, d and e would go.
  const left = canvas(textNode('a'), textNode('b'));
  await assert.rejects(save(left), { message: 'canvas_destructive_save_rejected' });
  // Naming two of the three nodes that go is not enough; the confirmation has to cover e as well.
  await assert.rejects(save(left, ['c', 'd']), { message: 'canvas_destructive_save_rejected' });
  await assert.rejects(save(undefined), { message: 'canvas_document_invalid' });
  await assert.rejects(save({ nodes: [null], edges: [] }), { message: 'canvas_document_invalid' });
  // Still the revision of the new project, so the four rejected saves wrote nothing.
  assert.equal((await manager.openProject('film')).revision, 1);
  // The names may come in another order than the nodes have in the document.
  assert.equal((await save(left, ['e', 'c', 'd'])).ok, true);
});

test('changed routes are announced without their secrets', async (context) => {
  const { edit, events } = await openService(context);
  // The apiKey is there to be looked for in the events at the end.
  const route = { source: 'cloud', providerId: 'p', modelId: 'm', apiKey: 'secret' };
  // In a JSON Patch, add on a member that exists replaces it, so the same call sets the routes the
  // first time and changes them later.
  const set = (path: string, value: unknown) => edit('patch', { patch: [{ op: 'add', path, value }] });
  await set('/mediaRoutes', { image: route });
  await set('/mediaRoutes', { image: { ...route, workflowId: 'w' } });
  await set('/mediaRoutes', {});
  await set('/agentProvider', { id: 'p', model: 'm' });
  await edit('patch', { patch: [{ op: 'remove', path: '/agentProvider' }] });
  const told = events.map(({ kind, mediaKind, providerId }) => [kind, mediaKind, providerId]);
  // Five patches give three events. The two that set the image route yield one change between
  // them, and taking agentProvider away again announces nothing.
  assert.deepEqual(told, [
    ['settings.media-route.changed', 'image', 'p'],
    ['settings.media-route.cleared', 'image', undefined],
    ['settings.agent-model.changed', undefined, 'p'],
  ]);
  // Searches the events as a whole, so the key would be found in whatever field it turned up.
  assert.ok(!JSON.stringify(events).includes('secret'));
});

test('canvases are read in pages, searched, and pointed at', async (context) => {
  // Sixty nodes are more than the default page of 50, so a page that is cut short can be told from
  // a full list.
  const nodes = Array.from({ length: 60 }, (_, index) => textNode(`n${index}`, { text: `Szene ${index}` }));
  const { service, events, edit } = await openService(context, canvas(...nodes));
  const page = (query: JsonObject) => service.listNodes({ projectId: 'film', ...query });
  // A limit of '0' falls back to the default page instead of giving an empty one.
  assert.equal((await page({ limit: '0' })).nodes.length, 50);
  // Offset and limit arrive as texts in a query string: '58' of 60 nodes leaves the last two.
  assert.deepEqual(
    (await page({ offset: '58', type: 'text' })).nodes.map(({ id }) => id),
    ['n58', 'n59'],
  );
  assert.equal((await page({ type: 'image' })).total, 0);
  const search = async (query: string) => (await service.search({ projectId: 'film', query })).nodes.length;
  // The first query matches after trimming and lowering its case; the second is blank after
  // trimming and finds nothing.
  assert.deepEqual([await search(' SZENE 59'), await search(' ')], [1, 0]);

  const focus = await edit('focus', { nodeIds: ['gone', 'n1'], padding: 0.5 });
  assert.deepEqual([focus.forwarded, focus.missing], [['n1'], ['gone']]);
  await edit('selection', { nodeIds: ['n2'] });
  // The refused selection must leave the earlier one in place, which the next check reads back,
  // and it adds no third event.
  await assert.rejects(edit('selection', { nodeIds: ['gone'] }), { message: 'canvas_node_not_found' });
  assert.deepEqual(service.getSelection('film').nodeIds, ['n2']);
  assert.deepEqual(
    events.map(({ kind }) => kind),
    ['canvas.focus', 'canvas.selection'],
  );
});

test('a text is changed by content, and not at all when the place is unclear', async (context) => {
  const { service, edit } = await openService(context, canvas(textNode('a', { text: 'one two one' })));
  const { contentHash, content } = await service.readText({ projectId: 'film', nodeId: 'a' });
  assert.equal(content, 'one two one');
  // The word stands twice in the text, so only an occurrence can tell which one is meant; leaving
  // it out makes the request unclear.
  const change = (occurrence?: number) =>
    edit('applyTextEdits', {
      nodeId: 'a',
      expectedContentHash: contentHash,
      edits: [
        {
          annotationId: 'x',
          exact: 'one',
          replacement: '1',
          ...(occurrence !== undefined && { occurrence }),
        },
      ],
    });
  const unclear = await change();
  // An unclear place is answered with ok set to false, unlike the outdated hash at the end, which
  // rejects.
  assert.deepEqual([unclear.ok, unclear.error], [false, 'canvas_text_anchor_conflict']);
  // Occurrences count from zero: 1 is the second 'one', so 'one two one' becomes 'one two 1'.
  const changed = await change(1);
  assert.equal(changed.document.nodes[0]?.data.text, 'one two 1');
  assert.notEqual(changed.contentHash, contentHash);
  // The hash still describes the text before the last change, so the same request is now refused.
  await assert.rejects(change(1), { message: 'canvas_text_content_conflict' });
});

test('what an agent changes in a text reaches its document, also once an undo has parted the two', async (context) => {
  const { manager, service, edit } = await openService(context, canvas(textNode('a')));
  const document = { documentId: 'text-document:a', nodeId: 'a' };
  await manager.writeTextDocument('film', { ...document, text: 'by hand', nodeData: {} });
  const { revision: expectedRevision } = await manager.openProject('film');
  // The undo steps the canvas back, while the text written by hand stays in the document; from
  // here on the two differ.
  await manager.canvasHistoryStep('film', { action: 'undo', expectedRevision });
  const { contentHash, totalLength } = await service.readText({ projectId: 'film', nodeId: 'a' });
  // Replaces the text from 0 to its full length as the node reads after the undo.
  const edits = [{ start: 0, end: totalLength, text: 'by the agent' }];
  await edit('applyTextEdits', { nodeId: 'a', expectedContentHash: contentHash, edits });
  // The edit was based on the node's text, yet it must arrive in the document too.
  assert.equal((await manager.readTextDocument('film', document))?.text, 'by the agent');
});

test('a text that an agent gives a node is the newest version of its document', async (context) => {
  const { manager, edit } = await openService(context, canvas(textNode('a'), textNode('b')));
  const document = { documentId: 'text-document:a', nodeId: 'a' };
  await manager.writeTextDocument('film', { ...document, text: 'by hand', nodeData: {} });
  // Sends the data of a plain text node with the given fields laid over it.
  const give = (nodeId: string, data: JsonObject) =>
    edit('updateNode', { nodeId, patch: { data: { ...textNode(nodeId).data, ...data } } });
  await give('a', { text: 'by the agent' });
  // The same text again with only a new status, which must not add a version.
  await give('a', { text: 'by the agent', status: 'ready' });
  await give('b', { text: 'never written by hand' });
  assert.equal((await manager.readTextDocument('film', document))?.text, 'by the agent');
  // Two versions: the one by hand and the one by the agent.
  assert.equal((await manager.listTextDocumentVersions('film', document)).versions.length, 2);
  // Node b had no document, and giving it a text does not create one.
  assert.equal(await manager.readTextDocument('film', { documentId: 'text-document:b' }), null);
  // The same has to hold for the other ways to change a text, first a patch and then a save of the
  // whole document.
  const patch = [{ op: 'replace', path: '/nodes/0/data/text', value: 'by a patch' }];
  await edit('patch', { patch });
  assert.equal((await manager.readTextDocument('film', document))?.text, 'by a patch');
  const { document: whole } = await manager.openProject('film');
  const nodes = whole.nodes.map((node) =>
    node.id === 'a' ? { ...node, data: { ...node.data, text: 'by a save' } } : node,
  );
  await edit('save', { document: { ...whole, nodes } });
  assert.equal((await manager.readTextDocument('film', document))?.text, 'by a save');
});

test('a text that an agent made from another one can be written on', async (context) => {
  const { manager, edit } = await openService(context, canvas(textNode('a'), textNode('b')));
  const write = (nodeId: string, documentId: string) =>
    manager.writeTextDocument('film', { documentId, nodeId, text: `in ${nodeId}`, nodeData: {} });
  // Writing the document ties node a to it through backingDocumentId, which the copies below carry
  // along.
  const { document } = (await write('a', 'text-document:a')) as unknown as Answer;
  const copied = document.nodes[0]!.data;
  assert.equal(copied.backingDocumentId, 'text-document:a');
  // Node c arrives with the data of a, including the tie to the document of a.
  await edit('addNode', { node: { ...textNode('c'), data: copied } });
  await write('b', 'text-canvas:b');
  // The update gives b the data of a, though b already has a document of its own.
  const data = { ...copied, progress: 'half' };
  const { document: after } = await edit('updateNode', { nodeId: 'b', patch: { data } });
  const documents = after.nodes.map((node) => node.data.backingDocumentId);
  // A document belongs to one node: a keeps its own, b keeps text-canvas:b in spite of the copied
  // id, and c ends up with none, free to get its own.
  assert.deepEqual(documents, ['text-document:a', 'text-canvas:b', undefined]);
  assert.equal(after.nodes[1]!.data.progress, 'half', 'what cannot be read is stored as it came');
});

test('a character is tied to an image of the catalogue, and reaches the plan of what follows', async (context) => {
  const group = { ...textNode('g', { color: 'red' }), type: 'group' };
  // Both nodes sit in the group that is planned, and the edge makes shot follow mia.
  const members = ['mia', 'shot'].map((id) => ({ ...textNode(id), parentId: 'g' }));
  const document = { ...canvas(group, ...members), edges: [edge('e', 'mia', 'shot')] };
  const { manager, service, edit } = await openService(context, document);
  const anchor = { kind: 'character', canonicalId: 'mia', assetIds: ['asset:mia'], role: 'female-lead' };
  const setAnchor = () => edit('setLoreAnchor', { nodeId: 'mia', anchor });
  // The asset is not in the catalogue yet, so the anchor is refused.
  await assert.rejects(setAnchor(), { message: 'lore_anchor_asset_unavailable' });
  const metadata = { kind: 'image', url: 'file:///mia.png', sha256: 'a'.repeat(64) };
  // Revision 1 is still the current one, as the refused anchor wrote nothing.
  await manager.assetCreate('film', { assetId: 'asset:mia', metadata, expectedRevision: 1 });
  assert.equal((await setAnchor()).ok, true);
  const { plan } = await service.executionPlan({ projectId: 'film', groupId: 'g' });
  // Index 1 is the second layer, where shot stands because it follows mia. The default calls
  // assert.fail, so an empty plan fails here and not on a later read of undefined.
  const [{ nodeId, loreAnchors } = assert.fail()] = plan.layers[1]?.tasks ?? [];
  // The anchor was set on mia but shows up with the task of shot, so it travels along the edge.
  assert.deepEqual([nodeId, loreAnchors[0]?.canonicalId], ['shot', 'mia']);
});
