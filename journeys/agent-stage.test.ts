// The agent sets a scene on the 3D stage of a card, whose editor opens for that.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { type JsonObject, listOf, objectOf } from '../config/contracts/json-values.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { nodesOf } from './stored-edit.ts';

/**
 * Plays scripted model replies into the chat of one running application and checks what the tool
 * calls leave in the stored card of the 3D stage. Each test queues its replies on the endpoint,
 * says something in the chat, waits for the closing sentence, and then reads tool answers by call
 * id and the card by its stored state. The tests share the page, the endpoint's log and the card,
 * which the first one adds along with opening the chat, so they depend on their written order.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await applicationCanvas({ after });
const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`).click();
/**
 * Read anew at each call, because the tool calls change the stored state. It takes the first card
 * of this plugin and throws if there is none.
 */
const scene = async () => {
  const card = (await nodesOf(page)).find(({ data }) => data.pluginId === '3d-director-stage');
  return card!.data.legacyPluginState as JsonObject;
};
const heard = (callId: string) => {
  const answer = heardOf(endpoint, callId);
  assert.ok(answer.ok, JSON.stringify(answer));
};

test('a figure is moved and looked at, and taken away only when its user agrees', async () => {
  await press('canvas.add-node-menu');
  await press('canvas.add.plugin:3d-director-stage');
  await chooseStandIn(page, endpoint);
  await openChat(page);
  const moved = { type: 'set_transform', id: 'actor-main', position: [1, 0, 2] };
  endpoint.play(
    toolCall('scene.get', {}, 'read'),
    toolCall('scene.edit', { description: '主角走到右边', operations: [moved] }, 'moved'),
    toolCall('scene.snapshot', {}, 'seen'),
    toolCall('scene.snapshot', { atTimes: [0, 200, 400, 600, 800] }, 'times'),
    { pieces: ['He stands on the right.'] },
  );
  await sayInChat(page, '在导演台里把主角移到右边');
  await seenInChat(page, 'He stands on the right.');
  for (const callId of ['read', 'moved', 'seen', 'times']) heard(callId);
  const { result } = heardOf(endpoint, 'times');
  // Five times are asked for and a sheet holds four cells, so the first ends with 600 and a second
  // begins for 800 alone.
  const sheets = listOf(JSON.parse(result).staged).map(objectOf);
  assert.deepEqual(
    sheets.map(({ cells }) => listOf(cells).map((cell) => objectOf(cell).tMs)),
    [[0, 200, 400, 600], [800]],
    result,
  );
  const [figure] = listOf((await scene()).actors);
  assert.deepEqual(objectOf(figure).position, [1, 0, 2]);

  const gone = { type: 'remove', id: 'actor-main' };
  endpoint.play(toolCall('scene.edit', { description: '删除主角', operations: [gone] }, 'gone'), {
    pieces: ['The stage is empty.'],
  });
  await sayInChat(page, '删除导演台里的主角');
  // The removal halts at a question, and the closing sentence can come only after its answer, so
  // the press has to stand between the two waits.
  await page.waitForSelector('[data-action-ui-id="chat.approval"] ::-p-text(主角)');
  await press('chat.approval-once');
  await seenInChat(page, 'The stage is empty.');
  heard('gone');
  // The next test relies on this empty stage: it compares the whole list of actors with its two
  // guards.
  assert.deepEqual((await scene()).actors, []);
});

test('the camera goes around a figure, and a line that leads nowhere is named', async () => {
  // The index serves as x, so the guards stand at [0, 0, 0] and [1, 0, 0].
  const guards = ['guard-one', 'guard-two'].map((id, x) => ({
    type: 'add_character',
    id,
    position: [x, 0, 0],
  }));
  // The orbit is the fourth line of the source, which is the line that the refusal of the narrow
  // path has to name.
  const around = (distance: number) => {
    const lines = [
      'campath "Around"',
      '  look at 0 1 0',
      `  from 0 1 ${distance} fov 50`,
      '  orbit right 90 4s',
    ];
    return { type: 'set_path', source: lines.join('\n') };
  };
  const turned = { type: 'set_transform', id: 'guard', position: [9, 0, 9] };
  endpoint.play(
    toolCall('scene.edit', { description: '两名守卫', operations: guards }, 'guards'),
    toolCall('scene.edit', { description: '环绕守卫', operations: [around(5)] }, 'around'),
    toolCall('scene.edit', { description: '贴近环绕', operations: [around(0.3)] }, 'close'),
    toolCall('scene.edit', { description: '移动守卫', operations: [turned] }, 'which'),
    { pieces: ['It goes around him.'] },
  );
  await sayInChat(page, '在导演台让镜头绕着守卫走');
  await seenInChat(page, 'It goes around him.');
  for (const callId of ['guards', 'around']) heard(callId);
  const { camPaths, actors } = await scene();
  // The end of the newest path. From [0, 1, 5], a quarter turn to the right around [0, 1, 0] ends
  // at [5, 1, 0]. Had the path at 0.3 been kept too, its end would round to [0, 1, 0].
  const { position } = objectOf(listOf(objectOf(listOf(camPaths).at(-1)).points).at(-1));
  // Adding 0 turns the -0 that rounding a tiny negative value gives into 0; the strict comparison
  // tells the two apart.
  assert.deepEqual(
    listOf(position).map((value) => Math.round(Number(value)) + 0),
    [5, 1, 0],
  );
  assert.match(JSON.stringify(heardOf(endpoint, 'close')), /line 4 ORBIT_TOO_CLOSE/);
  // No actor is called just "guard", so the answer has to name both that it could mean. Their
  // positions below show that neither went to [9, 0, 9].
  assert.match(JSON.stringify(heardOf(endpoint, 'which')), /guard-one.*guard-two/);
  assert.deepEqual(
    listOf(actors).map((actor) => objectOf(actor).position),
    [
      [0, 0, 0],
      [1, 0, 0],
    ],
  );
});

test('a model is built and looked at from four sides, and compared with nothing but what was taken of it', async () => {
  const leg = { id: 'leg', primitive: 'cylinder', dimensions: [0.1, 1] };
  const plate = { id: 'plate', primitive: 'box', dimensions: [1, 0.1, 1], position: [0, 0.5, 0] };
  const code = JSON.stringify({ id: 'table', label: '桌子', parts: [leg, plate] });
  // None of the captures answered this path, so the comparison has to be refused, while the reply
  // after it still arrives.
  const renderPath = '.vesk/.tmp/uploads/elsewhere.jpg';
  endpoint.play(
    toolCall('model.generate', { code }, 'built'),
    toolCall('model.capture', { id: 'table' }, 'sheet'),
    toolCall('model.compare', { renderPath, referencePath: 'assets/table.jpg' }, 'compared'),
    { pieces: ['It has one leg.'] },
  );
  await sayInChat(page, '在导演台做一张桌子，从四面看看');
  await seenInChat(page, 'It has one leg.');
  heard('built');
  heard('sheet');
  const { width, height, grid } = JSON.parse(heardOf(endpoint, 'sheet').result);
  assert.deepEqual([width, height, grid.length], [1536, 1536, 4]);
  assert.match(JSON.stringify(heardOf(endpoint, 'compared')), /separate capture artifact/);
  const pictures = endpoint.requests.map(({ body }) =>
    JSON.stringify(body.messages).match(/data:image\/jpeg/g),
  );
  assert.ok(
    pictures.some((found) => found),
    'the model sees the sheet',
  );
});
