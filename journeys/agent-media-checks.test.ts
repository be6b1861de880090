// What the agent says of media counts only as far as the canvas shows it. A cloud service and an endpoint on this machine play
// along.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { defaultDrawingScene } from '../config/contracts/drawing/drawing-scene.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { addInChat, answerInChat, heardOf, newestRun, sayInChat, seenInChat, toolCall } from './chat.ts';
import { openChatWithCloudModels, openCloudSetup } from './cloud-setup.ts';
import { takeShot } from './page-actions.ts';
import { changeCanvas, nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const endpoint = await startChatEndpoint();
let setup: ApplicationSetup;
let page: Page;
/** The answer to an order is lost on its way. */
let isCutOff = false;

const film = readFileSync(media.film('fox.mp4'));
/**
 * Kept as base64 because the image answers carry their bytes in b64_json, while a film is fetched
 * from an address of its own.
 */
const picture = readFileSync(media.picture('boat.png', 'color=red:s=512x512')).toString('base64');
/**
 * One server plays both services. A film takes three steps: the order gets a task id, the look at
 * that task gets an address, and the address gets the bytes. Whatever matches none of the film
 * paths is answered with the picture. The handler may use provider although it is still being
 * assigned here, since it runs only once a request comes in.
 */
const provider = await openTestProvider({ after }, ({ url }, response) => {
  if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
  else if (url === '/v1/text_to_video' && isCutOff) response.destroy();
  else if (url === '/v1/text_to_video') answerJson(response, { id: `task-${provider.seen.length}` });
  else if (url.startsWith('/v1/tasks/')) {
    // The task has succeeded at the first look, so no test here has to wait for a film in the
    // making.
    answerJson(response, { status: 'SUCCEEDED', output: [`${provider.baseUrl}/film.mp4`] });
  } else answerJson(response, { data: [{ b64_json: picture }] });
});

before(async () => {
  setup = await openCloudSetup();
  page = await setup.start();
  await openChatWithCloudModels(page, provider.baseUrl, endpoint);
});
after(async () => {
  await setup.close();
  await endpoint.close();
});

/**
 * These helpers read page when they are called, not now: it is assigned only in the before hook.
 */
const sees = (text: string) => seenInChat(page, text);
const nodes = () => nodesOf(page);
const newest = () => newestRun(page);
/** Says it, and waits until its request has ended. */
async function ended(said: string): Promise<AgentControllerRun> {
  // Sends nothing itself; the message must have been said before. The text is compared as well as
  // the status, because the newest run may still be that of the message before, which has long
  // ended. A run that failed, was cancelled or has an unknown outcome ends the wait, too, so
  // callers check the status themselves.
  await until(async () => {
    const { userText, status } = await newest();
    return userText === said && status !== 'running' && status !== 'waiting-approval';
  }, `the end of “${said}”`);
  return newest();
}
/**
 * The messages of the latest check as one string, so that a test can look for a picture or a
 * phrase wherever it stands in them.
 */
const reviewed = () => JSON.stringify(endpoint.reviews.at(-1)!.body.messages);

test('a picture is looked at before it counts; what can’t be done to it is tried three times at most', async () => {
  endpoint.play(toolCall('image.generate', { prompt: 'a red boat', title: 'Boat' }, 'boat'), {
    pieces: ['The boat is there.'],
  });
  // It can't see, and says so by refusing the whole request.
  endpoint.judge({ status: 400, body: { error: { message: 'image input is not supported' } } });
  await sayInChat(page, '画一只红色的船，标题写 Boat');
  const { toolResults } = await ended('画一只红色的船，标题写 Boat');
  // The model was only given image.generate to call. Reading the canvas and looking at the picture
  // are steps that the application adds before it lets the answer count.
  assert.deepEqual(
    toolResults?.map(({ method }) => method),
    ['image.generate', 'canvas.get', 'media.inspect'],
  );
  // Two checks were made: the first sent the picture and was refused with 400, the second was
  // asked again without it.
  const [seeing, blind] = endpoint.reviews.map(({ body }) => JSON.stringify(body.messages));
  assert.ok(/image_url.*data:image/.test(seeing!));
  assert.ok(!/image_url/.test(blind!));
  const [boat] = await nodes();

  const wrong = (id: string) =>
    toolCall('image.edit', { sourceNodeId: boat!.id, actionId: 'image.flip', settings: { sideways: 1 } }, id);
  // Four calls that differ in nothing but their ids. The first three are told what is wrong with
  // their parameters; the fourth is stopped as a loop, whatever its parameters are.
  endpoint.play(...['one', 'two', 'three', 'four'].map(wrong), { pieces: ['That can’t be done to it.'] });
  await sayInChat(page, '把这张图片水平翻转');
  await ended('把这张图片水平翻转');
  const errors = ['one', 'two', 'three', 'four'].map((id) => heardOf(endpoint, id).error);
  assert.deepEqual(errors, ['INVALID_PARAMS', 'INVALID_PARAMS', 'INVALID_PARAMS', 'AGENT_LOOP_BLOCKED']);
  // Still the boat alone: none of the refused edits may leave a card behind.
  assert.equal((await nodes()).length, 1);

  const flip = (id: string) =>
    toolCall(
      'image.edit',
      {
        sourceNodeId: boat!.id,
        expectedSourceAssetId: boat!.data.assetId,
        actionId: 'image.flip',
        settings: {},
      },
      id,
    );
  // The same edit twice under two ids. Both calls must be heard as done, yet only one may make a
  // card.
  endpoint.play(flip('flipped'), flip('again'), { pieces: ['It is mirrored.'] });
  await sayInChat(page, '把节点 Boat 的图片左右翻转');
  assert.equal((await ended('把节点 Boat 的图片左右翻转')).status, 'completed');
  assert.ok(heardOf(endpoint, 'again').ok, JSON.stringify(heardOf(endpoint, 'again')));
  // The boat and its mirror image. A second flip that was carried out would make it three.
  assert.equal((await nodes()).length, 2);
});

test('a picture that a message names is seen by who works and by who checks', async () => {
  const [boat] = await nodes();
  // Replaces the data of the boat's node as a whole and hands the other nodes back as they are, so
  // callers must pass each member that should stay.
  const dataOfBoat = (data: object) =>
    changeCanvas(page, (document) => ({
      nodes: document.nodes.map((node) => (node.id === boat!.id ? { ...node, data } : node)),
    }));
  // The product's name is a word that occurs nowhere else in the test. Found in the model's
  // messages further down, it shows that the settings saved on the card got there.
  const selection = { productId: 'sharpener', modeId: 'usual', parameters: {}, loras: [] };
  await dataOfBoat({ ...boat!.data, imageActionProducts: { 'image.upscale': { selection } } });
  const data = { title: 'Sea' };
  endpoint.play(
    toolCall('canvas.edit', { operations: [{ op: 'updateNode', nodeId: boat!.id, data }] }, 'named'),
    { pieces: ['It is called Sea.'] },
  );
  await page.click('.chat-composer-text');
  await page.keyboard.type('按画面内容修改标题 @Boat');
  await page.waitForSelector('.chat-mention');
  // The first Enter takes the mention from the list. Only when its chip stands in the composer
  // does the second one send the message; without that wait, both could go to the list.
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chat-composer .chat-chip');
  await page.keyboard.press('Enter');
  await sees('It is called Sea.');
  // The answer is on the screen before the check is over, and the list of calls is complete only
  // after it.
  await until(async () => (await newest()).status === 'completed', 'the end of the request');
  const { toolResults } = await newest();
  // The model called canvas.edit and nothing else. The look before it is the application's, made
  // because the message names the picture.
  assert.deepEqual(
    toolResults?.map(({ method }) => method),
    // Whoever checks looks at it anew.
    ['media.inspect', 'canvas.edit', 'media.inspect'],
  );
  // Two replies were played, so the last request is the one answered with the closing words, and
  // the one before it led to the edit. The picture has to be in that one: the model must see it
  // before it chooses a title.
  const working = JSON.stringify(endpoint.requests.at(-2)!.body.messages);
  for (const messages of [working, reviewed()]) assert.ok(/image_url.*data:image/.test(messages));
  assert.ok(/sharpener/.test(working));
  // Gives the card its old title back, and drops the saved settings. The next test finds the boat
  // by the title Boat.
  await dataOfBoat(boat!.data);
});

test('a film that was replaced on its card is not called done; one that is only checked makes nothing', async () => {
  // Holds back the model's closing words until the film's card has been changed, so that the check
  // is sure to find the other asset there.
  const replaced = Promise.withResolvers<void>();
  endpoint.play(toolCall('video.generate', { prompt: 'the boat sails', title: 'Sailing' }, 'film'), {
    pieces: [{ until: replaced.promise }, 'The film is there.'],
  });
  await sayInChat(page, '生成一段船航行的视频');
  await answerInChat(page, '确认生成');
  const film = (await until(
    async () => (await nodes()).find(({ type, data }) => type === 'video' && data.assetId),
    'the film',
  ))!;
  const boat = (await nodes()).find(({ data }) => data.title === 'Boat')!;
  // The film's card with the picture's asset: there is still media on it, but not what the order
  // has brought.
  const other = { ...film.data, assetId: boat.data.assetId };
  await changeCanvas(page, (document) => ({
    nodes: document.nodes.map((node) => (node.id === film.id ? { ...node, data: other } : node)),
  }));
  replaced.resolve();
  const { status, events } = await ended('生成一段船航行的视频');
  assert.deepEqual([status, events.at(-1)?.detail?.code], ['failed', 'AGENT_MEDIA_DELIVERY_UNVERIFIED']);
  await sees('没能确认它就在画布的节点上');
  await takeShot(page, 'undelivered');
  // Puts the film back on its card, as the rest of the test orders from this node and edits its
  // asset.
  await changeCanvas(page, (document) => ({
    nodes: document.nodes.map((node) => (node.id === film.id ? { ...node, data: film.data } : node)),
  }));

  // What its user has set there is right as it is, for one film.
  const ordered = () => provider.seen.filter(({ method }) => method === 'POST').length;
  // Picture and film orders from before are in this number, so only what is added to it counts
  // below.
  const orders = ordered();
  const asItIs = (id: string) => toolCall('video.generate', { sourceNodeId: film.id }, id);
  const said = `用视频节点 ${film.id} 的已保存配置生成一次视频`;
  // Two calls alike, and no closing words, as the turn is declined before any are needed.
  endpoint.play(asItIs('saved'), asItIs('twice'));
  await sayInChat(page, said);
  // This question belongs to the second call. The first one was ordered without asking, since the
  // message itself names the node and its saved settings; that permission is used up by one film.
  await page.waitForSelector('.chat-question');
  await addInChat(page, '不用了');
  assert.equal((await ended(said)).status, 'cancelled');
  await sees('也没有下单');
  assert.equal(ordered(), orders + 1);
  assert.ok(/Bounded current canonical source/.test(JSON.stringify(endpoint.requests.at(-1)!.body.messages)));

  const before = (await nodes()).length;
  // The members come last in the parameters, so a call can add validateOnly while the rest stays
  // the same as in the one without it.
  const slower = (id: string, members: object = {}) =>
    toolCall(
      'video.edit',
      {
        sourceNodeId: film.id,
        expectedSourceAssetId: film.data.assetId,
        actionId: 'video.resize',
        settings: { longEdge: 1280 },
        ...members,
      },
      id,
    );
  // The message asks for a check only. So the call without validateOnly is refused although its
  // settings are right, and the one with it goes through without making a card.
  endpoint.play(slower('made'), slower('checked', { validateOnly: true }), {
    pieces: ['The settings fit. Nothing was made.'],
  });
  await sayInChat(page, '仅校验这次视频编辑，正式处理留待以后');
  assert.equal((await ended('仅校验这次视频编辑，正式处理留待以后')).status, 'completed');
  assert.equal(heardOf(endpoint, 'made').error, 'AGENT_VALIDATION_ONLY');
  await takeShot(page, 'only-checked');
  assert.ok(heardOf(endpoint, 'checked').ok, JSON.stringify(heardOf(endpoint, 'checked')));
  await sees('校验修改');
  assert.equal((await nodes()).length, before);
});

test('a drawing is read back as it was stored before it counts', async () => {
  const press = (id: string) => page.locator(`[data-action-ui-id="canvas.${id}"]:enabled`).click();
  await press('add-node-menu');
  await press('add.drawing-animation');
  const drawing = (await until(async () => (await nodes()).find(({ data }) => data.drawingScene), 'it'))!;
  // The three points come to [0, 0], [5, 5] and [9, 9], a short diagonal, held by a single
  // keyframe at the start.
  const layer = {
    id: 'line',
    name: 'Line',
    type: 'path',
    width: 99,
    height: 99,
    keyframes: [{ time: 0, x: 0, y: 0 }],
    points: [0, 5, 9].map((at) => [at, at]),
  };
  const drawingScene = { ...defaultDrawingScene(), layers: [layer] };
  const operation = { op: 'updateNode', nodeId: drawing.id, data: { drawingScene } };
  endpoint.play(toolCall('canvas.edit', { operations: [operation] }, 'line'), {
    pieces: ['The line is drawn.'],
  });
  await sayInChat(page, '请在绘图节点里画一条线');
  assert.equal((await ended('请在绘图节点里画一条线')).status, 'completed');
  assert.ok(/Actual editable scene read back/.test(reviewed()));

  // Nobody can read what is said of the next one: only the check is made again, on the drawing as it is.
  const broken = { pieces: ['{"kind":"final","outc'] };
  endpoint.play(toolCall('canvas.edit', { operations: [operation] }, 'once more'), {
    pieces: ['Drawn anew.'],
  });
  // Three verdicts that break off in the middle of their JSON. After them the request ends as
  // failed, though the drawing itself was stored.
  endpoint.judge(broken, broken, broken);
  await sayInChat(page, '请在绘图节点里重新画这条线');
  assert.equal((await ended('请在绘图节点里重新画这条线')).status, 'failed');
  // No further reply is laid ready for the model, since this button repeats the check and not the
  // drawing.
  await page.locator('.agent-chat > .assistant-error button:enabled').click();
  await until(async () => (await newest()).status === 'completed', 'the end of the second check');
  // The colon tells the two checks apart: the wording of the first one, “Actual editable scene
  // read back”, doesn't match here.
  assert.ok(/Actual editable scene: /.test(reviewed()));
});

test('an order whose answer was lost is told as open, and nobody orders it again', async () => {
  // From now on a film order reaches the provider and is counted there, but its connection is cut
  // instead of answered. This is not set back, so a test added below would have to do so before it
  // films.
  isCutOff = true;
  const orders = () => provider.seen.filter(({ method }) => method === 'POST').length;
  const before = orders();
  const shoot = (id: string) => toolCall('video.generate', { prompt: 'an owl flies', title: 'Owl' }, id);
  // The same film under two ids: the second call plays a model that simply tries again.
  endpoint.play(shoot('owl'), shoot('again'));
  await sayInChat(page, '生成一段猫头鹰飞行的视频');
  await answerInChat(page, '确认生成');
  const { status } = await ended('生成一段猫头鹰飞行的视频');
  assert.equal(status, 'outcome-unknown');
  await sees('它可能已经下单');
  await page.waitForSelector('.agent-chat ::-p-text(核对并继续原任务)');
  await takeShot(page, 'open-order');
  endpoint.play({ pieces: ['Nobody knows yet.'] });
  await page.locator('.agent-chat > .assistant-error button:enabled').click();
  await sees('Nobody knows yet.');
  // The second call was refused without reaching the provider. The model hears that the outcome is
  // unknown, which is neither a success nor a failure that it could make up for.
  assert.equal(heardOf(endpoint, 'again').error, 'AGENT_MEDIA_OUTCOME_UNKNOWN');
  // One order for owl. Neither the repeated call nor going on with the request may add another.
  assert.equal(orders(), before + 1);
});
