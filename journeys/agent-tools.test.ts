// Each request gets the tools that its words ask for, and a reply that is nothing but edits is carried out whole or not at all.
// An endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { LIVE_STATUSES } from '../config/contracts/agents/controller-runs.ts';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, newestRun, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { changeCanvas, openedProject } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Checks which tools reach the provider with a request, and whether the edits in a reply are
 * applied, asked about or refused. Replies are queued on the endpoint before the message is said,
 * and what the application sent is read back from the endpoint's log of requests. All tests share
 * one application and its chat; two of them kill it and start it again, after which the page is
 * replaced and the chat is opened anew.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page: first } = await applicationCanvas({ after });
/**
 * Replaced after each restart, since the old page ends with its process. The helpers read this
 * variable when they are called, so they follow the change.
 */
let page = first;
await chooseStandIn(page, endpoint);
await openChat(page);

const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:enabled`).click();
const ids = async () => (await openedProject(page)).document.nodes.map(({ id }) => id);
/**
 * Makes each answer a new text. With a repeated one, the wait in the chat could be met by an
 * earlier reply that is still in sight.
 */
let said = 0;

/** The tools that a request is offered, by their methods' names for the provider. */
async function offered(request: string): Promise<string[]> {
  said += 1;
  const answer = `Answer ${said}.`;
  // Taken before the message is said, so it is the index of the first request that the message
  // causes: after three earlier requests it is 3, the place of the fourth.
  const asked = endpoint.requests.length;
  endpoint.play({ pieces: [answer] });
  await sayInChat(page, request);
  await seenInChat(page, answer);
  // A request may carry no list of tools at all, which counts as an empty one.
  const { tools = [] } = endpoint.requests[asked]!.body;
  return tools.map(({ function: { name } }: { function: { name: string } }) => name);
}

test('a request is offered what its words ask for, in both languages', async () => {
  const picture = providerToolName('image.generate');
  const film = providerToolName('video.generate');
  // With 'all', the offered list has to be empty. The cases come close to each other on purpose:
  // “不要” before “调用任何工具” takes every tool away, but before “忘记生成图片” it still asks for a picture.
  // In the fourth case “生成视频” is only part of a file's name, so reading is offered and filming is
  // not.
  const cases: [request: string, offers: readonly string[], lacks: readonly string[] | 'all'][] = [
    ['画一张海报', [picture], []],
    ['不要调用任何工具，解释一下转场', [], 'all'],
    ['不要忘记生成图片', [picture], []],
    ['读一下“生成视频.md”', [providerToolName('workspace.read')], [film]],
    ['Draw a poster of a lighthouse', [picture], []],
    ['Without using any tools, explain what a jump cut is', [], 'all'],
    ["Don't forget to create a picture for the show", [picture], []],
  ];
  for (const [request, offers, lacks] of cases) {
    const tools = await offered(request);
    for (const name of offers) assert.ok(tools.includes(name), `${request}: ${name}`);
    if (lacks === 'all') assert.deepEqual(tools, [], request);
    else for (const name of lacks) assert.ok(!tools.includes(name), `${request}: ${name}`);
  }
});

const node = (id: string) => ({ id, type: 'text', position: { x: 0, y: 0 }, text: id });
/**
 * The operations are the text of the reply itself, not a tool call.
 */
const batch = (...operations: readonly object[]) => ({ pieces: [JSON.stringify(operations)] });

test('a written batch with a deletion is asked about, on the canvas that the user saw', async () => {
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  endpoint.play(batch({ op: 'addNode', node: node('A') }, { op: 'addNode', node: node('B') }));
  await sayInChat(page, '添加两张卡片');
  await seenInChat(page, '画布操作已应用');
  // Done whole, this turns A,B into B,C. Half of it would leave B alone, or A,B,C.
  const swap = batch({ op: 'deleteNode', nodeId: 'A' }, { op: 'addNode', node: node('C') });

  endpoint.play(swap);
  await sayInChat(page, '用新卡片换掉第一张');
  await page.waitForSelector('.chat-approval');
  assert.deepEqual(await ids(), ['A', 'B']);
  // B is moved while the question is open. The batch doesn't touch B, yet the consent was given
  // for another state of the canvas, so neither the deletion nor the addition may be written.
  await changeCanvas(page, ({ nodes }) => ({
    nodes: nodes.map((each) => (each.id === 'B' ? { ...each, position: { x: 900, y: 0 } } : each)),
  }));
  await press('chat.approval-once');
  await seenInChat(page, '工程画布内容已变化；Agent 操作未写入');
  assert.deepEqual(await ids(), ['A', 'B']);

  // Taken away in the very moment of the user's word.
  endpoint.play(swap);
  await sayInChat(page, '还是换掉第一张');
  await page.waitForSelector('.chat-approval');
  await press('chat.approval-once');
  // Nothing is awaited between the consent and the kill, so the batch may or may not have been
  // written by then. Both ends are allowed below, but nothing between them.
  await setup.kill();
  page = await setup.start();
  await openChat(page);
  // What wasn't done yet is asked about anew.
  const isAsked = () => page.$('.chat-approval');
  // True while the newest run has a status that counts as live. The wait ends when that is over or
  // when a question is in sight.
  const isLeft = async () => LIVE_STATUSES.includes((await newestRun(page)).status);
  await until(
    async () => (await isAsked()) !== null || !(await isLeft()),
    'the end of the request, or its question',
  );
  const stored = (await ids()).join();
  assert.ok(['A,B', 'B,C'].includes(stored), stored);
  if (await isAsked()) await press('chat.approval-deny');
});

test('two written calls under one name are refused together', async () => {
  // The same object is sent twice, so both calls bear the id 'same'. The refusal goes back to the
  // model, which is why it is looked for in the messages of the last request.
  const call = { callId: 'same', method: 'canvas.get', params: {} };
  endpoint.play({ pieces: [JSON.stringify([call, call])] }, { pieces: ['I see.'] });
  await sayInChat(page, '看看画布');
  await seenInChat(page, 'I see.');
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /PROVIDER_CALL_ID_DUPLICATE/);
});

test('a kind of card that the agent has declared keeps its ports, also after a restart', async () => {
  // It has no description, and the save is refused for that; the second attempt adds only this
  // field.
  const kind = { name: 'Shot list', formats: ['csv'], inputTypes: ['script'], outputTypes: ['video'] };
  endpoint.play(toolCall('custom_node.save', kind, 'silent'), { pieces: ['It has to say what it does.'] });
  await sayInChat(page, 'Make a card type for shot lists in CSV');
  await seenInChat(page, 'It has to say what it does.');
  assert.equal(heardOf(endpoint, 'silent').error, 'CUSTOM_NODE_INPUT_INVALID');

  const described = { ...kind, description: 'A list of shots, one a line' };
  endpoint.play(toolCall('custom_node.save', described, 'kind'), { pieces: ['There it is.'] });
  await sayInChat(page, 'Make a card type for shot lists in CSV that holds one shot a line');
  // Agents read it in all projects: its user sees what it tells them.
  await page.waitForSelector(`[data-action-ui-id="chat.approval"] ::-p-text(${described.description})`);
  await page.locator('[data-action-ui-id="chat.approval-once"]:enabled').click();
  await seenInChat(page, 'There it is.');
  const { result } = heardOf(endpoint, 'kind');
  // The new card needs this id. If the answer has none, the assertion below stops the test here
  // with the whole answer as its message.
  const customNodeTypeId = /"id":"(custom-node:[^"]+)"/.exec(String(result))?.[1];
  assert.ok(customNodeTypeId, String(result));

  // From here on the declaration can come only from what was stored before the kill.
  await setup.kill();
  page = await setup.start();
  await openChat(page);
  const card = { id: 'shots', type: 'file', position: { x: 0, y: 600 }, data: { customNodeTypeId } };
  // The kind takes in only 'script', so an edge from this audio card has to be refused, though
  // both cards are added without trouble.
  const sound = { id: 'sound', type: 'audio', position: { x: 900, y: 600 } };
  endpoint.play(
    toolCall(
      'canvas.edit',
      { operations: [card, sound].map((added) => ({ op: 'addNode', node: added })) },
      'card',
    ),
    toolCall(
      'canvas.edit',
      {
        operations: [{ op: 'addEdge', edge: { id: 'wrong', sourceNodeId: 'sound', targetNodeId: 'shots' } }],
      },
      'wrong',
    ),
    { pieces: ['It can’t be linked.'] },
  );
  await sayInChat(page, 'Add a shot list and a sound, and link them');
  await seenInChat(page, 'It can’t be linked.');
  assert.deepEqual([heardOf(endpoint, 'card').ok, heardOf(endpoint, 'wrong').ok], [true, false]);
  // The card was given nothing but customNodeTypeId, so 'csv' in its data comes from the declared
  // formats. They are waited for, as they need not be there at once.
  await until(async () => {
    const shots = (await openedProject(page)).document.nodes.find(({ id }) => id === 'shots');
    return JSON.stringify(shots?.data).includes('csv');
  }, 'the card with its declaration');
});
