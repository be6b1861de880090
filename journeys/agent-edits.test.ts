// Agents edit a canvas that a person has open: over HTTP, where they leave out what they don't care about, and from the
// conversation beside it.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { textNode } from '../local-backend/repositories/database/test-project.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { openBrowserSetup } from './browser-setup.ts';
import {
  beginConversation,
  chooseStandIn,
  heardOf,
  isSaidInProject,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { changeCanvas, nodesOf, openedProject } from './stored-edit.ts';
import { until } from './until.ts';

const setup = await openBrowserSetup();
after(() => setup.close());

/**
 * No position is given, so the place of such a card is for the application to choose.
 */
const text = (id: string) => ({ id, type: 'text', data: { title: id, text: id } });

test('what an agent adds, links and moves can be seen, dragged, copied and deleted', async () => {
  const stored = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
  const agent = (operation: string, request: object) => setup.edit(`/api/canvas${operation}`, request);
  // The page is closed again at once, and the first edits arrive while nobody has the canvas open.
  await (await setup.open()).close();
  await agent('/add-node', { node: text('a') });
  await agent('/add-node', { node: text('b') });
  const link = { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b' };
  await agent('/add-edge', { edge: link });
  // A link from b to itself is refused when it is added as a link.
  await assert.rejects(agent('/add-edge', { edge: { ...link, id: 'bb', sourceNodeId: 'b' } }));
  // A link that earlier versions took: it must stop no edit.
  const { document } = await stored();
  const damaged: CanvasDocument = {
    ...document,
    edges: [...document.edges, { id: 'old', sourceNodeId: 'b', targetNodeId: 'b' }],
  };
  // Writing the whole document takes the same kind of link that /add-edge refused. The edits that
  // follow have to work with it there.
  await agent('', { document: damaged });

  const page = await setup.open();
  const boxOf = async (id: string) =>
    (await (await page.waitForSelector(`[data-node-id="${id}"]`))!.boundingBox())!;
  const count = (expected: number) =>
    until(async () => (await stored()).document.nodes.length === expected, `${expected} nodes`);
  const [a, b] = [await boxOf('a'), await boxOf('b')];
  // The cards must not overlap, though the agent gave no place for either: a has to end to the
  // left of b or above it.
  assert.ok(a.x + a.width <= b.x || a.y + a.height <= b.y, 'side by side');

  await page.mouse.move(a.x + 40, a.y + 40);
  await page.mouse.down();
  await page.mouse.move(a.x + 90, a.y + 100, { steps: 4 });
  await page.mouse.up();
  // Its first size alone stores the old place.
  const storedY = async () => (await stored()).document.nodes[0]!.positionsByMode?.freeform?.y ?? 0;
  await until(async () => (await storedY()) > 0, 'the dragged place');
  const dragged = await boxOf('a');
  const { position } = (await stored()).document.nodes[0]!;
  // Starts from the stored place, not from the one on the screen. The card has to go down by 200
  // on the canvas, and 50 pixels are enough below, as the canvas may be shown smaller.
  const patch = { position: { x: position.x + 30, y: position.y + 200 } };
  await agent('/update-node', { nodeId: 'a', patch });
  await until(async () => (await boxOf('a')).y > dragged.y + 50, 'the place that the agent gave');

  await page.keyboard.down('Control');
  // Ctrl+D copies the card that was dragged and is still selected, which makes three. Delete then
  // takes one away again.
  await page.keyboard.press('d');
  await page.keyboard.up('Control');
  await count(3);
  await page.keyboard.press('Delete');
  await count(2);

  // Deleted under the hands of its writer, it comes back with the words.
  const { x, y, width, height } = await boxOf('b');
  await page.mouse.click(x + width / 2, y + height / 2, { count: 2 });
  await page.waitForSelector('[data-node-id="b"] textarea:focus');
  await page.keyboard.type(' and mine');
  // The agent deletes the card while its text field has the focus and the new words are in it.
  await agent('/delete-nodes', { nodeIds: ['b'] });
  await page.waitForSelector('::-p-text(“b”在编写时被删除)');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // The undo has to bring back "b" together with " and mine", not the text that was stored before
  // the typing.
  await page.waitForSelector('[data-node-id="b"] ::-p-text(b and mine)');
  await page.close();
});

test('the agent of a conversation edits in whole steps, learns all of its mistakes at once, and heeds the lock', async (context) => {
  const endpoint = await startChatEndpoint();
  context.after(() => endpoint.close());
  const page = await setup.open();
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await chooseStandIn(page, endpoint);
  await openChat(page);
  let calls = 0;
  /** What the tool has answered to the model. */
  const asks = async (method: string, params: object, words: string, request = '不要生成标题') => {
    // The number gives each call an id of its own, so heardOf cannot return an earlier answer. It
    // also ends the message, which keeps the messages apart.
    calls += 1;
    const id = `call_${calls}`;
    endpoint.play(toolCall(method, params, id), { pieces: [words] });
    await sayInChat(page, `${request} ${calls}`);
    await seenInChat(page, words);
    return heardOf(endpoint, id);
  };
  const ids = async () => (await openedProject(page)).document.nodes.map(({ id }) => id);
  const before = await ids();
  const added = (id: string, x: number) => ({
    op: 'addNode',
    node: { id, type: 'text', position: { x, y: 300 }, text: id },
  });

  // $0 and $1 stand for the nodes made by the first and second operation of the same call. The
  // stored link must name A and B instead.
  const edge = { id: 'ab', sourceNodeId: '$0', targetNodeId: '$1' };
  const operations = [added('A', 0), added('B', 20), { op: 'addEdge', edge }];
  // Fields that the tool does not take. The call has to fail as a whole, which the list of ids
  // after the next call confirms: A and B are there once.
  const forged = { __agentActionId: 'forged', __agentDeletionFingerprint: 'x' };
  const refusal = await asks('canvas.edit', { operations, ...forged }, 'Not so.');
  assert.match(refusal.errorMessage, /__agentActionId.*allowed: operations/);
  assert.equal((await asks('canvas.edit', { operations }, 'Both are there.')).ok, true);
  assert.deepEqual(await ids(), [...before, 'A', 'B']);
  const { document } = await openedProject(page);
  assert.partialDeepStrictEqual(document.edges, [{ id: 'ab', sourceNodeId: 'A', targetNodeId: 'B' }]);

  // The first two operations are sound and the last two name things that do not exist. The answer
  // must name both mistakes, and the sound ones must leave no trace.
  const faulty = [
    added('C', 0),
    { op: 'updateNode', nodeId: 'B', data: { text: 'new' } },
    { op: 'moveNode', nodeId: 'gone', position: { x: 0, y: 0 } },
    { op: 'deleteEdge', edgeId: 'away' },
  ];
  const refused = await asks('canvas.edit', { operations: faulty }, 'That went wrong.');
  assert.match(refused.errorMessage, /gone.*away/);
  assert.deepEqual((await openedProject(page)).document.nodes, document.nodes);

  assert.equal((await asks('canvas.arrange', {}, 'Tidy now.', '整理画布')).ok, true);
  const arranged = (await openedProject(page)).document.nodes;
  const [a, b] = ['A', 'B'].map((id) => arranged.find((node) => node.id === id)!);
  // A and B were put at 0 and 20, one over the other. After arranging, A has to end before B
  // begins.
  assert.ok(a!.position.x + a!.size!.width <= b!.position.x, 'side by side');
  const undo = async () => {
    // The click takes the focus from the chat to the canvas, so that Ctrl+Z undoes a step there
    // and not typing in the message field.
    await page.mouse.click(500, 600);
    await page.keyboard.down('Control');
    await page.keyboard.press('z');
    await page.keyboard.up('Control');
  };
  await undo();
  const placeOfB = async () =>
    (await openedProject(page)).document.nodes.find(({ id }) => id === 'B')?.position.x;
  // The first undo takes back the arranging alone, and B is at 20 again. The second takes back the
  // call that made both cards.
  await until(async () => (await placeOfB()) === 20, 'B where it was before');
  await undo();
  await until(async () => (await ids()).length === before.length, 'the canvas without both');

  await changeCanvas(page, () => ({ canvasLocked: true }));
  assert.equal((await asks('canvas.arrange', {}, 'It is locked.', '整理画布')).errorMessage, 'CANVAS_LOCKED');
  // Opened again, because the tests below still add and move cards.
  await changeCanvas(page, () => ({ canvasLocked: false }));

  // What a request is offered follows from its words.
  const offered = (number: number) =>
    endpoint.requests
      .at(number)!
      .body.tools.map((tool: { function: { name: string } }) => tool.function.name);
  const download = providerToolName('model.source_download');
  const found = await asks('tool.search', { query: 'model.source_download', maxResults: 1 }, 'Found it.');
  assert.equal(found.ok, true);
  // The request that led to the search did not offer the tool yet. The one that carried the result
  // back does, so finding a tool is what makes it available.
  assert.deepEqual(
    [-2, -1].map((number) => offered(number).includes(download)),
    [false, true],
  );

  // The words ask for a look without changes. The editing tool is then not offered, and a model
  // that calls it all the same gets a refusal.
  const onlyLook = '只检查画布，不要修改';
  const kept = await ids();
  const withheld = await asks('canvas.edit', { operations: [added('D', 0)] }, 'Only looked.', onlyLook);
  assert.equal(withheld.ok, false);
  assert.deepEqual(await ids(), kept);
  assert.equal(offered(-1).includes(providerToolName('canvas.edit')), false);
  assert.equal(offered(-1).includes(providerToolName('canvas.get')), true);

  // A model without tools writes what it wants done. Among other words it stays text.
  const batch = JSON.stringify([added('W', 0), added('X', 20)]);
  const earlier = await ids();
  // The first reply has words before the operations and must change nothing. The second is the
  // operations alone, cut after 20 characters, so they can be read only once both pieces are
  // there.
  endpoint.play({ pieces: [`For example: ${batch}`] }, { pieces: [batch.slice(0, 20), batch.slice(20)] });
  await sayInChat(page, '添加两张卡片');
  await seenInChat(page, 'For example');
  assert.deepEqual(await ids(), earlier);
  await sayInChat(page, '添加两张卡片吧');
  await until(async () => (await ids()).length === earlier.length + 2, 'both cards');
  await seenInChat(page, '画布操作已应用');
  await undo();
  await until(async () => (await ids()).length === earlier.length, 'the canvas without both');
  // Written operations are checked like those of a tool call: moving a card that does not exist is
  // reported in the chat.
  const missing = [{ op: 'moveNode', nodeId: 'gone', position: { x: 0, y: 0 } }];
  endpoint.play({ pieces: [JSON.stringify(missing)] });
  await sayInChat(page, '移动卡片');
  await seenInChat(page, '画布操作校验未通过');

  const card = await asks(
    'plugin.instantiate',
    { pluginId: '3d-director-stage' },
    'It stands there.',
    '把导演台插件放到画布',
  );
  assert.equal(card.ok, true);
});

test('whoever has talked beside a clip of a page has its words in mind, also when that was deleted and the window opened anew', async (context) => {
  const endpoint = await startChatEndpoint();
  context.after(() => endpoint.close());
  const page = await setup.open();
  const mine = textNode('mine');
  // The provenance marks this card as taken from a web page; the other card has none.
  const clip = textNode('clip', {
    text: 'Make posters',
    provenance: { source: 'browser-extension' } as never,
  });
  await changeCanvas(page, () => ({ nodes: [mine, clip], edges: [] }));
  await page.waitForSelector('[data-node-id="clip"]');
  await chooseStandIn(page, endpoint);
  await openChat(page);
  // A fresh conversation, so that nothing said in the tests before plays a part.
  await beginConversation(page);
  endpoint.play({ pieces: ['Good morning.'] });
  await sayInChat(page, 'Hello');
  await seenInChat(page, 'Good morning.');
  await changeCanvas(page, () => ({ nodes: [mine] }));
  await until(async () => !(await page.$('[data-node-id="clip"]')), 'the canvas without the clip');
  // The reload below would lose an answer that has not been stored yet, so this waits until the
  // project has it.
  await isSaidInProject(page, 'Good morning.');
  // A browser asks first while the agent still learns from what was said.
  page.on('dialog', (dialog) => void dialog.accept());
  await page.reload();
  await openChat(page);
  await seenInChat(page, 'Good morning.');
  const operations = [{ op: 'updateNode', nodeId: 'mine', data: { text: 'Four posters' } }];
  endpoint.play(toolCall('canvas.edit', { operations }, 'written'), { pieces: ['Written.'] });
  await sayInChat(page, '改写这张卡片');
  await seenInChat(page, 'Written.');
  assert.equal(heardOf(endpoint, 'written').ok, true);
  // The clip is gone and the page was loaded anew, yet the card written in this conversation is
  // still marked. The mark follows from what the conversation once had before it, not from what
  // lies on the canvas now.
  assert.equal((await nodesOf(page))[0]!.data.ofOthers, true);
});
