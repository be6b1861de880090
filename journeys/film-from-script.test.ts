// From a written script to its films: a cloud makes them, one fails, one comes in over a restart, one is made anew and taken
// back, and one gets its subtitles.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { openCloudSetup, saveCloudKey } from './cloud-setup.ts';
import { takeShot } from './page-actions.ts';
import { changeCanvas, openedProject } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const SHOTS = [
  'a fox wakes up',
  'a market full of people',
  'a goat on the roof',
  'rain on the sea',
  'a door opens',
  'the moon',
];
let setup: ApplicationSetup;
let page: Page;

before(async () => {
  setup = await openCloudSetup();
  page = await setup.start();
});
after(async () => {
  await setup.close();
});

/**
 * `how` gets all nodes and returns the whole list that replaces them, so a node it leaves out is
 * gone.
 */
const change = (how: (nodes: CanvasNode[]) => CanvasNode[]) =>
  changeCanvas(page, ({ nodes }) => ({ nodes: how(nodes) }));

/**
 * Sorted by start time, so that position n belongs to `SHOTS[n]` however the nodes are stored. It
 * reads the project anew at each call; a result kept earlier stays as it was.
 */
const clips = async () =>
  (await openedProject(page)).document.nodes
    .filter(({ type }) => type === 'clip')
    .toSorted((one, other) => Number(one.data.startTime) - Number(other.data.startTime));
/**
 * `:enabled` makes a wait for a button also a wait until it can be pressed, which is how the end
 * of a running generation is noticed below.
 */
const button = (id: string) => `[data-action-ui-id="${id}"]:enabled`;
const shoot = (name: string) => takeShot(page, `script-${name}`);

test('six shots of a script without marks become films', async (context) => {
  const film = readFileSync(media.film('shot.mp4'));
  const orders: { promptText: string; duration: number }[] = [];
  let isSlow = true;
  const provider = await openTestProvider(context, ({ url, body }, response) => {
    // `/film-3.mp4` sets `made` to 3 and `/v1/tasks/task-6` sets `task` to 6. Any other address
    // leaves both undefined and goes on to the later branches.
    const [, made, task] = /^\/(?:film-(\d+)\.mp4|v1\/tasks\/task-(\d+))$/.exec(url) ?? [];
    if (made) {
      // No two are the same.
      const end = Buffer.concat([Buffer.from([0, 0, 0, 9]), Buffer.from(`free${made}`)]);
      // The added end is an MP4 box that players skip: four bytes of length, four of type and one
      // digit make the 9 it declares. That holds for one-digit numbers, and the test stops at
      // seven orders.
      response.writeHead(200, { 'content-type': 'video/mp4' }).end(Buffer.concat([film, end]));
    } else if (task) {
      // Task numbers start at 1 and orders at 0, so `task-6` looks at `orders[5]`, the moon. That
      // one stays running while `isSlow` holds; the goat fails whenever it is asked for.
      const { promptText = '' } = orders[Number(task) - 1] ?? {};
      const isHeld = isSlow && promptText.includes('moon');
      const output = [`${provider.baseUrl}/film-${task}.mp4`];
      const ended = promptText.includes('goat') ? { status: 'FAILED' } : { status: 'SUCCEEDED', output };
      answerJson(response, isHeld ? { status: 'RUNNING' } : ended);
    } else if (url.endsWith('_to_video')) {
      // Stored before it is answered, so the length is already the number of the new task: the
      // first order becomes `task-1`.
      orders.push(JSON.parse(body));
      answerJson(response, { id: `task-${orders.length}` });
    } else answerJson(response, {});
  });
  await saveCloudKey(page, provider.baseUrl, 'runway');
  const text = SHOTS.join('\n\n');
  const place = { position: { x: 0, y: 0 }, size: { width: 350, height: 300 } };
  await change((nodes) => [
    ...nodes,
    { id: 'script', type: 'text', ...place, data: { title: 'Script', text } },
  ]);
  await page.locator('[data-node-id="script"] .node-card-header').click();
  await page.locator('button::-p-text(拆分镜头)').click();
  await until(async () => (await clips()).length === SHOTS.length, 'the shots');

  const mediaRoute = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
  // The second shot is stretched to 40 seconds, longer than any order may be, to see that the
  // length is cut to what the model makes.
  const withModel = (node: CanvasNode) => {
    const isLong = node.data.prompt === SHOTS[1];
    const endTime = Number(node.data.startTime) + 40;
    return { ...node, data: { ...node.data, mediaRoute, ...(isLong && { endTime }) } };
  };
  await change((nodes) => nodes.map((node) => (node.type === 'clip' ? withModel(node) : node)));
  await page.locator(button('shell.context.toggle')).click();
  await page.locator('[role="tab"]::-p-text(镜头)').click();
  await page.locator(button('shell.shots.generate-all')).click();
  await page.waitForSelector('[role="alertdialog"]::-p-text(可能收费)');
  await shoot('asked');
  // Whoever was writing meanwhile agrees to nothing with his next key.
  await page.waitForSelector('.alert-choices input:focus');
  // The question alone must not order anything, as an order may cost money.
  assert.equal(orders.length, 0);
  await page.locator('button::-p-text(生成 6 个)').click();
  await until(() => orders.length === SHOTS.length, 'the last order');
  await shoot('under-way');
  // The application has to know the last task before it is killed, or there would be nothing to
  // take up again after the restart.
  await until(
    () => provider.seen.some(({ url }) => url === '/v1/tasks/task-6'),
    'the first look at the last',
  );
  // Each with its own words, and as long as the model can.
  assert.deepEqual(
    orders.map(({ promptText }) => promptText),
    SHOTS,
  );
  // A set tells that both lengths occur and no other does, so the 40 seconds never reached the
  // provider.
  assert.deepEqual(new Set(orders.map(({ duration }) => duration)), new Set([5, 10]));

  await setup.kill();
  // Changed while the application is down: the next look at the sixth task, after the start, finds
  // it finished.
  isSlow = false;
  page = await setup.start();
  const states = async () => (await clips()).map(({ data }) => Boolean(data.assetId));
  await until(async () => (await states()).filter(Boolean).length === 5, 'the film of the last shot');
  assert.deepEqual(await states(), [true, true, false, true, true, true]);
  // Still six orders: the sixth film came from the task already under way, and the failed goat was
  // not ordered again by itself.
  assert.equal(orders.length, SHOTS.length);
  const titles = (await clips()).map(({ data }) => data.title || data.clipTitle);
  assert.deepEqual(
    titles,
    SHOTS.map((words, at) => `镜头 ${at + 1}: ${words}`),
  );
  assert.equal(
    (await openedProject(page)).document.nodes.length,
    SHOTS.length + 1,
    'each film is in its shot',
  );
  await shoot('restarted');

  // Kept as it is now, since its `assetId` is what the undo has to bring back.
  const [first] = await clips();
  await page.locator(`[data-node-id="${first!.id}"] .node-card-header`).click();
  await page.locator(button('canvas.node.describe')).click();
  await page.locator(button('canvas.video-node.generate')).click();
  const shown = async () => (await clips())[0]!.data.assetId;
  await until(async () => (await shown()) !== first!.data.assetId, 'the other film');
  // The button can be pressed again when the generation is over; the undo comes after that.
  await page.waitForSelector(button('canvas.video-node.generate'));
  await shoot('anew');
  await page.locator(button('canvas.undo')).click();
  await until(async () => (await shown()) === first!.data.assetId, 'the earlier film');
  await shoot('taken-back');
  assert.deepEqual(await states(), [true, true, false, true, true, true]);

  // The projects go to another disk, and the films along.
  const moved = join(setup.folder, 'elsewhere');
  mkdirSync(moved);
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await page.locator(button('settings-storage')).click();
  await page.locator(button('settings.storage.target')).fill(moved);
  await page.locator(button('settings.storage.schedule')).click();
  await page.waitForSelector('.settings-feedback::-p-text(已安排迁移)');
  await page.keyboard.press('Escape');
  // The move is merely scheduled so far and is done over a restart. The old process must have
  // ended before the new one starts.
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();
  page = await setup.start();
  // A video's duration is NaN until its metadata has been read, and NaN is not above 0, so only
  // films that really load from the new folder are counted.
  const lengths = () =>
    page.$$eval('.media-card video', (films) => films.map((film) => (film as HTMLVideoElement).duration));
  await until(async () => (await lengths()).filter((seconds) => seconds > 0).length === 5, 'the moved films');
  // The goat's clip has no film and so no path to check.
  assert.ok((await clips()).every(({ data }) => !data.assetId || String(data.path).startsWith(moved)));
  await shoot('moved');

  const lines = join(setup.folder, 'fox.srt');
  writeFileSync(lines, '1\n00:00:00,000 --> 00:00:01,000\nGood morning, fox.\n');
  await page.locator(button('canvas.assets')).click();
  const input = await page.waitForSelector('[data-action-ui-id="canvas.assets-panel"] input[type="file"]');
  // Gives the file straight to the input, without the system's file dialog.
  await (input as ElementHandle<HTMLInputElement>).uploadFile(lines);
  await page.waitForSelector('[data-action-ui-id="canvas.assets-list"] ::-p-text(fox.srt)');
  await page.locator(button('canvas.assets')).click();
  // Brings the first clip back into view, so that its header can be clicked.
  await page.locator('button[aria-label="适应全部节点"]').click();
  await page.locator(`[data-node-id="${first!.id}"] .node-card-header`).click();
  await page.locator(button('canvas.video-node.tool-subtitle-generate')).click();
  await page.locator(button('canvas.video-tool.subtitle-generate.source')).click();
  await page.locator('[role="option"]::-p-text(fox.srt)').click();
  await page.locator('::-p-text(独立字幕)').click();
  await shoot('subtitles');
  await page.locator(button('canvas.video-tool.subtitle-generate.apply')).click();
  // `cues` is null as long as a track is not loaded, so both steps may come up empty and the wait
  // goes on.
  await page.waitForFunction(() => {
    const tracks = [...document.querySelectorAll('video')].flatMap((film) => [...film.textTracks]);
    return tracks.some(({ cues }) => (cues?.[0] as VTTCue | undefined)?.text === 'Good morning, fox.');
  });
  await shoot('subtitled');
});
