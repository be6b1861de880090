// The agent sets a scene on the 3D stage of a card, whose editor opens for that.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { type JsonObject, listOf, objectOf } from '../config/contracts/json-values.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { nodesOf } from './stored-edit.ts';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await applicationCanvas({ after });
const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`).click();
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
  await page.waitForSelector('[data-action-ui-id="chat.approval"] ::-p-text(主角)');
  await press('chat.approval-once');
  await seenInChat(page, 'The stage is empty.');
  heard('gone');
  assert.deepEqual((await scene()).actors, []);
});

test('a model is built and looked at from four sides, and compared with nothing but what was taken of it', async () => {
  const leg = { id: 'leg', primitive: 'cylinder', dimensions: [0.1, 1] };
  const plate = { id: 'plate', primitive: 'box', dimensions: [1, 0.1, 1], position: [0, 0.5, 0] };
  const code = JSON.stringify({ id: 'table', label: '桌子', parts: [leg, plate] });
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
