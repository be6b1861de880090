// The agent has media made, with a cloud provider and an endpoint on this machine that plays the model.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import type { ApplicationSetup } from './application-setup.ts';
import {
  addInChat,
  answerInChat,
  chooseStandIn,
  heardOf,
  newestRun,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { chooseCloudModel, openCloudSetup } from './cloud-setup.ts';
import { takeShot } from './page-actions.ts';
import { changeCanvas, nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const QUESTION = '.chat-question';
const media = createTestMedia({ after });
const endpoint = await startChatEndpoint();
let setup: ApplicationSetup;
let page: Page;

before(async () => {
  setup = await openCloudSetup();
  // Debian's own has what draws.
  setup.environment.FABRIO_DRAWING_PYTHON = '/usr/bin/python3';
  // Started only after the variable is set, as a process keeps the environment that it was started
  // with.
  page = await setup.start();
});
after(async () => {
  await setup.close();
  await endpoint.close();
});

const sees = (text: string) => seenInChat(page, text);
const choose = (answer: string) => answerInChat(page, answer);
/**
 * Waits for a question that contains the text, or 生成配置 if none is given, and returns all that the
 * question says. When one question takes the place of another, pass words that only the new one
 * has, or the old one may be read.
 */
const asked = async (text = '') => {
  await page.waitForSelector(`${QUESTION} ::-p-text(${text || '生成配置'})`);
  return page.$eval(QUESTION, ({ textContent }) => textContent);
};
const nodes = () => nodesOf(page);

test('a picture is made on a new card and edited; a film is confirmed first, and ordered once', async (context) => {
  const film = readFileSync(media.film('fox.mp4'));
  const picture = readFileSync(media.picture('boat.png', 'color=red:s=512x512')).toString('base64');
  // Opened with the test's own context, which ties this provider to the test. The last test opens
  // another one and chooses its model anew.
  const provider = await openTestProvider(context, ({ url }, response) => {
    if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
    else if (url === '/v1/text_to_video') answerJson(response, { id: `task-${provider.seen.length}` });
    else if (url?.startsWith('/v1/tasks/')) {
      answerJson(response, { status: 'SUCCEEDED', output: [`${provider.baseUrl}/film.mp4`] });
    } else answerJson(response, { data: [{ b64_json: picture }] });
  });
  // Orders are the POST requests, of pictures and films alike. Looking at a task and fetching the
  // film are not POSTs here and don't count.
  const orders = () => provider.seen.filter(({ method }) => method === 'POST').length;
  await chooseCloudModel(page, provider.baseUrl, 'image', 'openai-image', 'gpt-image-2');
  await chooseCloudModel(page, provider.baseUrl, 'video', 'runway', 'gen4_turbo');
  // Starts from an empty canvas, because the counts of nodes below are absolute.
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await chooseStandIn(page, endpoint);
  await openChat(page);

  // It needs nothing but the picture: the model only has to judge it.
  await sayInChat(page, '画一只红色的船');
  await sees('The workspace made it at once');
  // The model was never asked to work, only to check once: the application understood the plain
  // wish and ordered by itself.
  assert.deepEqual([endpoint.requests.length, endpoint.reviews.length], [0, 1]);
  assert.match(JSON.stringify(endpoint.reviews[0]!.body.messages), /image_url.*data:image/);
  const { body } = provider.seen.find(({ method }) => method === 'POST')!;
  // The body is kept as latin1, one character for each byte. It has to become bytes again and be
  // read as UTF-8, or the Chinese prompt would come out garbled. The verb is gone from it: 画一只红色的船
  // is ordered as 一只红色的船.
  assert.equal(JSON.parse(Buffer.from(body, 'latin1').toString()).prompt, '一只红色的船');
  await page.waitForSelector('.chat-messages img');
  await takeShot(page, 'agent-boat');
  const [boat, ...others] = await nodes();
  assert.ok(boat?.data.assetId && others.length === 0);
  assert.equal(orders(), 1);

  // The first call names no node and gets an error back. The model is then asked again and can
  // correct itself within the same request.
  endpoint.play(
    toolCall('media.inspect', {}, 'nothing'),
    toolCall('media.inspect', { nodeId: boat.id }, 'look'),
    { pieces: ['It is red all over.'] },
  );
  await sayInChat(page, '看看这张图片画得怎么样');
  await sees('It is red all over.');
  assert.equal(heardOf(endpoint, 'nothing').error, 'INVALID_PARAMS');
  assert.ok(heardOf(endpoint, 'look').ok, JSON.stringify(heardOf(endpoint, 'look')));
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /image_url.*data:image/);

  // A model without tools writes its calls down, and sees as much.
  const call = { callId: 'once-more', method: 'media.inspect', params: { nodeId: boat.id } };
  // The call comes as plain text that holds JSON, not as a tool call, and must be carried out just
  // the same.
  endpoint.play({ pieces: [JSON.stringify(call)] }, { pieces: ['It is still red.'] });
  await sayInChat(page, '再看一眼这张图片');
  await sees('It is still red.');
  // Only the last two messages are looked at. The picture was sent earlier in this conversation,
  // too, and would match there even if this look had brought nothing.
  const seen = endpoint.requests.at(-1)!.body.messages.slice(-2);
  assert.match(JSON.stringify(seen), /image_url.*data:image/);

  const flip = (settings: object, id: string) =>
    toolCall('image.edit', { sourceNodeId: boat.id, actionId: 'image.flip', settings }, id);
  endpoint.play(flip({ sideways: true }, 'wrong'), flip({}, 'flipped'), { pieces: ['It is mirrored.'] });

  await sayInChat(page, '把这张图片水平翻转');
  await sees('It is mirrored.');
  assert.equal(heardOf(endpoint, 'wrong').error, 'INVALID_PARAMS');
  assert.ok(heardOf(endpoint, 'flipped').ok, JSON.stringify(heardOf(endpoint, 'flipped')));
  // The boat and its mirror image; the call with the wrong setting has made no card.
  assert.equal((await nodes()).length, 2);

  const shoot = (id: string) =>
    toolCall('video.generate', { prompt: 'the boat sails', title: 'Sailing' }, id);
  // One reply is enough: the refusal ends the request, and the model isn't asked again.
  endpoint.play(shoot('declined'));
  await sayInChat(page, '生成一段船航行的视频');
  assert.match(await asked(), /gen4_turbo（runway）；单段时长 5秒/);
  await addInChat(page, '不用了');
  await sees('也没有下单');
  // The one order is still that of the picture.
  assert.equal(orders(), 1);
  const longer = { prompt: 'the boat sails', title: 'Sailing', parameters: { duration: 10 } };
  // Made ready for a change of mind: the model first asks for the film without a duration, hears
  // the user's words as the error of that call, and then calls again with 10 seconds.
  endpoint.play(shoot('film'), toolCall('video.generate', longer, 'longer'), {
    pieces: ['The film is there.'],
  });
  await sayInChat(page, '还是生成这段视频吧');
  await asked();
  // Said in place of a yes, it is heard at once.
  await addInChat(page, '改成 10 秒');
  // Waits for words of the second question, because the first one may still be on the screen. The
  // duration in it comes from the new call.
  assert.match(await asked('请再次确认'), /单段时长 10秒/);
  assert.match(heardOf(endpoint, 'film').errorMessage, /改成 10 秒/);
  assert.equal(await page.$('.chat-messages ::-p-text(生成了视频)'), null);
  // Changes the chosen video model from gen4_turbo to gen4.5 behind the open question, so that
  // what the user reads there is no longer what would be ordered.
  await page.evaluate(() =>
    window.localBackend!.comfyConnectionWrite!({
      lastUsedMediaRoute: {
        kind: 'video',
        route: { source: 'cloud', providerId: 'runway', modelId: 'gen4.5' },
      },
    }),
  );
  await choose('确认生成');
  // He has agreed to another model.
  await asked('gen4.5');
  // The yes was given to the old model, so it has ordered nothing; a new question names the new
  // one.
  assert.equal(orders(), 1);
  // What is still to be changed is changed there: that is a yes, too.
  await page.locator(`${QUESTION} .question-settings textarea`).fill('the boat sails\nhome');
  await page.locator(`${QUESTION} .param-chip ::-p-text(时长)`).click();
  await takeShot(page, 'agent-film');
  await page.locator('.param-option ::-p-text(5s)').click();
  await page.keyboard.press('Escape');
  await page.waitForSelector(`${QUESTION} .param-chip ::-p-text(时长：5s)`);
  // Clicked twice on purpose: one confirmation must not become two orders.
  await page.click('[data-action-ui-id="chat.question-answer"]', { count: 2 });
  await sees('The film is there.');
  assert.ok(heardOf(endpoint, 'longer').ok, JSON.stringify(heardOf(endpoint, 'longer')));
  const ordered = JSON.parse(provider.seen.findLast(({ method }) => method === 'POST')!.body);
  // What the user set in the question wins over the call: 5 seconds instead of the model's 10, and
  // the changed prompt with its line break intact. Parsing the body directly works here, as this
  // text is plain ASCII.
  assert.deepEqual([ordered.promptText, ordered.duration], ['the boat sails\nhome', 5]);
  // One picture and one film. Neither the declined question, the replaced one nor the double click
  // has added to it.
  assert.equal(orders(), 2);
  assert.ok((await nodes()).some(({ type, data }) => type === 'video' && data.assetId));

  // A further one is made by the model of the last one, and that is what he agrees to.
  const further = { prompt: 'the boat rests', title: 'Resting' };
  // Only Landing names its model. Resting names none, and the saved route still says gen4.5, so
  // gen4_turbo in its question can only come from the film before it.
  endpoint.play(
    toolCall(
      'video.generate',
      { prompt: 'the boat lands', title: 'Landing', model: 'gen4_turbo' },
      'landing',
    ),
    toolCall('video.generate', further, 'resting'),
    { pieces: ['Both are there.'] },
  );
  await sayInChat(page, '用 gen4_turbo 生成船靠岸的视频，再来一段');
  // Waiting for each title makes sure that the second yes goes to the second question and not
  // again to the first.
  for (const title of ['Landing', 'Resting']) {
    assert.match(await asked(title), /gen4_turbo/);
    await choose('确认生成');
  }
  await sees('Both are there.');
  assert.equal(orders(), 4);

  // What is wanted besides the picture is left to the model, which gets to see it.
  await page.locator('[data-action-ui-id="chat.threads"]').click();
  // In a new conversation no earlier picture is among the messages, so the one found below must be
  // the whale.
  await page.locator('[data-action-ui-id="chat.new"]').click();
  const before = endpoint.requests.length;
  endpoint.play({ pieces: ['The whale waits there.'] });
  await sayInChat(page, '画一头蓝色的鲸鱼，然后放到时间线');
  await sees('The whale waits there.');
  // The number taken before the message is the index of the first request that follows. The
  // picture must be in that one already: it was made before the model was asked at all.
  const heard = JSON.stringify(endpoint.requests[before]!.body.messages);
  assert.ok(/Product-owned image\.generate result and canonical canvas/.test(heard));
  assert.ok(/image_url.*data:image/.test(heard));
  assert.equal(orders(), 5);
});

test('the agent makes a film of a drawing, and tells the shots of it from its frames', async () => {
  const still = { x: 80, y: 45, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
  const box = { id: 'box', name: '', type: 'rect', width: 40, height: 40, color: '#cc3322' };
  const layer = {
    ...box,
    keyframes: [
      { time: 0, ...still },
      { time: 1, ...still, x: 140 },
    ],
  };
  // 12 frames a second for one second, small enough to be drawn quickly. Within it the box goes
  // from x 80 to x 140.
  const size = { version: 1, width: 160, height: 90, fps: 12, duration: 1 };
  const drawingScene = { ...size, background: '#ffffff', layers: [layer] };
  const data = { title: 'Box', customNodeTypeId: 'builtin-drawing-animation', drawingScene };
  // The node brings its own id, so the next reply can name it as the source without having heard
  // what the edit returned.
  const node = { id: 'box', type: 'file', position: { x: 0, y: 1200 }, data };
  const filmed = (sourceNodeId: string, id: string) =>
    toolCall('video.edit', { sourceNodeId, actionId: 'video.draw-animation' }, id);
  endpoint.play(
    toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'drawn'),
    filmed('box', 'filmed'),
    { pieces: ['The box moves.'] },
  );
  await sayInChat(page, '画一个移动的方块动画，并导出成视频');
  await sees('The box moves.');
  // The answer shows before the check has ended, and the next message must not run into it.
  await until(async () => (await newestRun(page)).status === 'completed', 'the end of its check');
  await takeShot(page, 'agent-drawing-film');
  const made = heardOf(endpoint, 'filmed');
  assert.ok(made.ok, JSON.stringify(made));
  // The result comes as a JSON string within the message. Its asset id leads to the card, whatever
  // title that has.
  const { assetId } = JSON.parse(made.result);
  const film = (await nodes()).find(({ data }) => data.assetId === assetId);
  assert.equal(film?.type, 'video');

  endpoint.play(
    toolCall('media.analyze_video', { url: 'https://films.test' }, 'page'),
    toolCall('media.analyze_video', { assetId, lang: 'en' }, 'shots'),
    { pieces: ['It is one shot.'] },
  );
  await sayInChat(page, '看看这段视频有几个镜头');
  await sees('It is one shot.');
  assert.equal(heardOf(endpoint, 'page').error, 'VEXLO_VIDEO_SOURCE_INVALID');
  const shots = heardOf(endpoint, 'shots');
  assert.ok(shots.ok, JSON.stringify(shots));
  // The box moves without a cut, so the whole film is one shot.
  assert.equal(JSON.parse(shots.result).shotCount, 1);
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /image_url.*data:image/);

  // Nothing on this machine is fetched for a style, and the model hears that it hasn't seen it.
  endpoint.play({ pieces: ['The style can’t be seen.'] });
  await sayInChat(page, '说说这个风格。风格示例视频：http://127.0.0.1/style.mp4。');
  await sees('The style can’t be seen.');
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /未能取得或分析这条视频/);
});

test('the agent films a script that draws', async () => {
  const press = (id: string) => page.locator(`[data-action-ui-id="canvas.${id}"]:enabled`).click();
  await press('add-node-menu');
  await press('add.drawing-animation');
  const drawing = await until(
    async () => (await nodes()).find(({ data }) => data.drawingScene),
    'the drawing',
  );
  // 10 frames a second for half a second make 5 frames, and both renderings below share these
  // measures.
  const script = { runtime: 'script', title: 'Green', width: 64, height: 64, fps: 10, duration: 0.5 };
  const source =
    "export default function ({ root }) { root.style.background = '#00ff00'; return { prepareFrame() {}, dispose() {} }; }";
  const film = (sourceNodeId: string, id: string) =>
    toolCall('video.render_motion', { sourceNodeId, source, ...script }, id);
  // The first call names a node that doesn't exist and has to fail before the real one is filmed.
  endpoint.play(film('nowhere', 'nowhere'), film(drawing!.id, 'green'), { pieces: ['It is filmed.'] });
  await sayInChat(page, '把这段动效脚本渲染成视频');
  await sees('It is filmed.');
  assert.equal(heardOf(endpoint, 'nowhere').error, 'MOTION_RENDER_DRAWING_NODE_REQUIRED');
  assert.ok(heardOf(endpoint, 'green').ok, JSON.stringify(heardOf(endpoint, 'green')));

  // Read again after the rendering, since the node in drawing was fetched before it had a motion
  // project.
  const { data } = (await nodes()).find(({ id }) => id === drawing!.id)!;
  const { assetId: expected } = data.motionProject as { assetId: string };
  // The opacity goes by frame: over 5 frames it is 0, 0.2, 0.4, 0.6 and 0.8.
  const composition = `import { defineComposition } from '@zolvar/sdk';
    import { AbsoluteFill, useCurrentFrame } from 'remotion';
    const component = () => <AbsoluteFill style={{ background: 'blue', opacity: useCurrentFrame() / 5 }} />;
    export default defineComposition({ width: 64, height: 64, fps: 10, duration: 0.5, component });`;
  // Runtime and source come after the spread and replace those of the script; measures and title
  // stay. The call also names the project that the first rendering left on the node.
  const composed = { ...script, runtime: 'remotion', source: composition, sourceNodeId: drawing!.id };
  endpoint.play(
    toolCall('video.render_motion', { ...composed, expectedMotionProjectAssetId: expected }, 'blue'),
    { pieces: ['It is composed.'] },
  );
  await sayInChat(page, '把它改成组件合成再渲染成视频');
  await sees('It is composed.');
  assert.ok(heardOf(endpoint, 'blue').ok, JSON.stringify(heardOf(endpoint, 'blue')));
});

test('a film that was ordered before the application was taken away ends its request, with one order', async (context) => {
  const film = readFileSync(media.film('fox.mp4'));
  let isMade = false;
  const provider = await openTestProvider(context, ({ url }, response) => {
    if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
    else if (url === '/v1/text_to_video') answerJson(response, { id: 'task-2' });
    else if (url === '/v1/tasks/task-2') {
      const output = [`${provider.baseUrl}/film.mp4`];
      // The film stays in the making until the test says otherwise, so that the application can be
      // killed between order and result.
      answerJson(response, isMade ? { status: 'SUCCEEDED', output } : { status: 'RUNNING' });
    }
  });
  await chooseCloudModel(page, provider.baseUrl, 'video', 'runway', 'gen4_turbo');
  endpoint.play(toolCall('video.generate', { prompt: 'the fox runs', title: 'Fox' }, 'fox'));
  await sayInChat(page, '生成一段狐狸奔跑的视频');
  await asked();
  // The question outlives its window, and so does the film that it is about.
  await setup.kill();
  page = await setup.start();
  await openChat(page);
  await asked();
  await choose('确认生成');
  // The look at the task proves that the order was answered and its id is known. Killed before
  // that, the application would be in another case: an order with an unknown outcome.
  await until(
    () => provider.seen.some(({ url }) => url === '/v1/tasks/task-2'),
    'the first look at the film',
  );

  await setup.kill();
  // Laid ready before the start, because the request goes on by itself and nobody says anything to
  // it again.
  endpoint.play({ pieces: ['The fox runs.'] });
  page = await setup.start();
  await openChat(page);
  await page.waitForSelector('.chat-messages ::-p-text(正在等待生成结果)');
  // Set only after the chat has shown that it waits. Otherwise the film could be there at the
  // first look, and the waiting after a restart would go untested.
  isMade = true;
  await sees('The fox runs.');
  // Two kills, and still one POST: the second start asked for the known task instead of ordering
  // again.
  assert.equal(provider.seen.filter(({ method }) => method === 'POST').length, 1);
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /succeeded/);
  assert.ok((await nodes()).some(({ data }) => data.title === 'Fox' && data.assetId));
});
