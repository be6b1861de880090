// A drawing in the running application: drawn, moved, taken back, shared by two windows, and there after the next start.

import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import type { DrawingScene } from '../config/contracts/drawingAnimation.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { takeShot } from './page-actions.ts';
import { type EditAnswer, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

let setup: ApplicationSetup;
let page: Page;

// The page counts as ready once the canvas view is there. The tests below run in order on this one
// application and build on each other's drawing, so the layer counts later on depend on the
// earlier tests.
before(async () => {
  setup = await openApplicationSetup();
  page = await setup.start();
  await page.waitForSelector('.canvas-view');
});
// If the setup could not be opened, `setup` is still undefined and there is nothing to close.
after(() => setup?.close());

const action = (id: string) => `[data-action-ui-id="canvas.${id}"]`;
/**
 * The locator waits until a matching button is enabled before it clicks, so callers need no wait
 * of their own after a step that enables it. `on` picks the window and falls back to whatever
 * `page` holds at the time of the call.
 */
const press = (id: string, on = page) => on.locator(`${action(id)}:enabled`).click();
/**
 * Fields are found by their accessible name and only inside the editor, so the editor must be
 * open.
 */
const field = async (name: string, on = page) =>
  (await on.waitForSelector(
    `.drawing-editor ::-p-aria([name="${name}"])`,
  )) as ElementHandle<HTMLInputElement>;
/**
 * Three clicks select what the field holds, so the typed text replaces it and is not added to it.
 * Enter hands the value over.
 */
const fill = async (name: string, text: string, on = page) => {
  const input = await field(name, on);
  await input.click({ count: 3 });
  await on.keyboard.type(text);
  await on.keyboard.press('Enter');
};
const shownIn = async (name: string) => (await field(name)).evaluate((input) => input.value);

/** Asks the server as another program would. */
async function ask(path: string, body?: object): Promise<unknown> {
  // The expression is a string because `localBackend` exists in the page and not in this process.
  // `evaluate` waits for the promise, so the address and the token arrive together.
  const [origin, token] = (await page.evaluate(
    'Promise.all([localBackend.agentBridgeOrigin, localBackend.getAgentBridgeSessionToken()])',
  )) as string[];
  // A body makes the request a POST; without one it is a GET, and spreading the undefined value
  // adds no `body` key.
  const answer = await fetch(`${origin}/api${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { 'X-Quillion-Token': token!, 'Content-Type': 'application/json' },
    ...(body && { body: JSON.stringify(body) }),
  });
  return answer.json();
}
const canvas = async () => (await ask('/projects/default')) as ProjectSnapshot;
/**
 * `change` is a function so that the edit can be built from the document that was just read. The
 * revision sent along comes from that same reading, so the two belong together.
 */
const edit = (path: string, change: (newest: { document: CanvasDocument }) => object) =>
  storeEdit(canvas, (newest) => {
    const place = { projectId: 'default', expectedRevision: newest.revision };
    return ask(path, { ...place, ...change(newest) }) as Promise<EditAnswer>;
  });
const drawing = async () => (await canvas()).document.nodes.find(({ data }) => data.drawingScene)!;
const scene = async () => (await drawing()).data.drawingScene as DrawingScene;
const layers = async () => (await scene()).layers.map(({ name }) => name).join(' ');

type Place = [x: number, y: number];

/** To a place of the sheet, given in pixels of the drawing. */
async function moveTo([x, y]: Place): Promise<void> {
  // The sheet may be shown at any size, so a place is scaled from the 960 by 540 drawing to the
  // box on the screen: [480, 270] is the middle of the sheet whatever its width. This holds only
  // while the drawing has that size.
  const box = (await (await page.waitForSelector('.drawing-sheet'))!.boundingBox())!;
  await page.mouse.move(box.x + (x / 960) * box.width, box.y + (y / 540) * box.height, { steps: 4 });
}
/**
 * With no further places this is a plain click at `from`, which is how the marks are set below.
 */
async function drag(from: Place, ...places: Place[]): Promise<void> {
  await moveTo(from);
  await page.mouse.down();
  for (const place of places) await moveTo(place);
  await page.mouse.up();
}
async function step(key: 'z' | 'y'): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
}

test('a stroke, and a shape that moves: halfway in between, and one step back for one gesture', async () => {
  await press('add-node-menu');
  await press('add.drawing-animation');
  await press('drawing.open');
  await press('drawing.tool-draw');
  // Two strokes go first, so that the rectangle added after them is the last layer, which `moves`
  // reads with `at(-1)`.
  await drag([100, 400], [300, 450], [600, 380]);
  await drag([100, 300], [200, 310]);
  await press('drawing.add-rect');
  await drag([480, 270], [280, 170]);
  // Frames count from 1 at 24 a second, so frame 49 is (49 - 1) / 24 = 2 seconds. The drag there
  // adds a second keyframe, while the first one stays at 0 seconds.
  await fill('当前帧', '49');
  await drag([280, 170], [680, 370]);
  // Frame 25 is second 1, halfway between the keyframes: x is (280 + 680) / 2 = 480 and y is (170
  // + 370) / 2 = 270.
  await fill('当前帧', '25');
  assert.deepEqual([await shownIn('X'), await shownIn('Y')], ['480', '270']);

  await until(async () => (await layers()) === '手绘 手绘 矩形', 'the layers');
  const moves = async () => (await scene()).layers.at(-1)!.keyframes.map(({ time, x }) => [time, x]);
  await until(async () => (await moves()).length === 2, 'both keyframes');
  assert.deepEqual(await moves(), [
    [0, 280],
    [2, 680],
  ]);
  // Each drag sent several pointer moves, yet one step must take back the whole of it. The first
  // step leaves the keyframe of the first drag, the second the place where the rectangle was
  // added.
  await step('z');
  await until(async () => String(await moves()) === '0,280', 'the second drag taken back');
  await step('z');
  await until(async () => String(await moves()) === '0,480', 'the first drag taken back');
  await step('y');
  await step('y');
  await until(async () => (await moves()).length === 2, 'both again');
  // The store can have both keyframes before the page shows them. The next drag grabs the
  // rectangle at [480, 270], where it stands at frame 25 only with both, so the page is waited for
  // as well.
  const marked = () => page.$$eval('.drawing-track[data-selected] .drawing-key', (all) => all.length);
  await until(async () => (await marked()) === 2, 'both in the page');

  await moveTo([480, 270]);
  await page.mouse.down();
  await moveTo([300, 270]);
  await until(async () => (await shownIn('X')) === '300', 'the layer under the pointer');
  // Escape gives up the drag while the button is still down. The move and the release after it
  // must then change nothing, so X is back at 480 and not at 200.
  await page.keyboard.press('Escape');
  await moveTo([200, 270]);
  await page.mouse.up();
  assert.equal(await shownIn('X'), '480');
});

test('the timeline has a place for every frame, and marks stand on those of the film', async () => {
  // Three seconds at 24 frames are 72 frames, and the timeline has one more place for the end, 73.
  // Numbers outside are brought to the nearest end: 500 becomes 73 and 0 becomes 1.
  for (const [typed, shown] of [
    ['500', '73'],
    ['0', '1'],
    ['73', '73'],
  ] as const) {
    await fill('当前帧', typed);
    await until(async () => (await shownIn('当前帧')) === shown, `frame ${shown}`);
  }
  await press('drawing.tool-mark');
  // Place 73 is the end of the timeline and no frame of the film, so a mark set there lands on
  // frame 72. The list keeps the order in which the marks were made, not that of their frames.
  for (const [frame, note] of [
    ['73', 'Louder'],
    ['37', 'Softer'],
  ] as const) {
    await fill('当前帧', frame);
    await drag([200, 100]);
    await page.waitForSelector(`${action('drawing.note')}:focus`);
    await page.keyboard.type(note);
    await (await field('添加标记')).click();
  }
  const marks = () => page.$$eval('.drawing-marks li', (all) => all.map((mark) => mark.textContent));
  assert.deepEqual(await marks(), ['第 72 帧Louder', '第 37 帧Softer']);
  await press('drawing.panel-scene');
  // Two seconds leave 48 frames, so the mark on frame 72 goes and the one on 37 stays. The other
  // width below removes that one too.
  await fill('时长', '2');
  await press('drawing.panel-marks');
  assert.deepEqual(await marks(), ['第 37 帧Softer']);
  await press('drawing.panel-scene');
  await fill('宽', '800');
  await press('drawing.panel-marks');
  assert.deepEqual(await marks(), []);
  // One step for the width and one for the duration. The tests after this need the sheet 960 wide
  // again, since `moveTo` reckons with that.
  await step('z');
  await step('z');
  await until(async () => (await scene()).duration === 3 && (await scene()).width === 960, 'the old sheet');
});

test('two windows draw on one sheet, and each shows what the other did', async () => {
  await page.evaluate('localBackend.newWorkspaceWindow()');
  // The new window takes a moment to open and to reach its address, so the pages are listed again
  // until one other than `page` has the same address.
  const other = (await until(
    async () => (await page.browser().pages()).find((each) => each !== page && each.url() === page.url()),
    'the second window',
  ))!;
  await press('drawing.open', other);
  const rows = (on: Page) =>
    on.$$eval('button.drawing-track-name', (all) => all.map((row) => row.textContent));
  await until(async () => (await rows(other)).length === 3, 'the drawing in both');
  // Both windows add a layer at the same time, and neither may overwrite the other's: 3 layers
  // become 5. Which of the two comes first is open, so the names are compared sorted.
  await Promise.all([press('drawing.add-ellipse'), press('drawing.add-text', other)]);
  for (const each of [page, other]) {
    await until(async () => (await rows(each)).length === 5, 'the layers of both');
    assert.deepEqual((await rows(each)).sort(), ['手绘', '手绘', '文字', '椭圆', '矩形']);
  }
  await until(async () => (await scene()).layers.length === 5, 'all of them in the store');

  // Here a layer is being dragged while the other window adds one.
  await page.locator('.drawing-track-name ::-p-text(椭圆)').click();
  const from = await shownIn('X');
  await moveTo([480, 205]);
  await page.mouse.down();
  await moveTo([400, 250]);
  // Without a pointer of its own: this window's is held down.
  await other.$eval(action('drawing.add-ellipse'), (button) => (button as HTMLElement).click());
  await until(async () => (await rows(page)).length === 6, 'the layer from elsewhere');
  // The drag goes on after the foreign layer has arrived. From 480 to 380 the pointer went 100 to
  // the left, and X must be less by just that, so the arrival neither ended the drag nor shifted
  // it.
  await moveTo([380, 305]);
  await page.mouse.up();
  await until(async () => (await shownIn('X')) === String(Number(from) - 100), 'the dragged place');
  // This takes back the drag of this window only. The ellipse from the other one stays, as the 6
  // layers in the next test show.
  await step('z');
  await until(async () => (await shownIn('X')) === from, 'the place before');
  await other.close();
});

test('on a canvas that was locked meanwhile nothing moves and nothing is written', async () => {
  const lock = (canvasLocked: boolean) =>
    edit('/canvas', ({ document }) => ({ document: { ...document, canvasLocked } }));
  await lock(true);
  await page.waitForSelector('.drawing-room[data-disabled]');
  // Read after locking, so that unlocking is the one write expected from here on. If the drag or
  // the Delete key had written something, the revision would end higher than `revision + 1`.
  const { revision } = await canvas();
  await drag([480, 270], [100, 100]);
  await page.keyboard.press('Delete');
  assert.equal(await page.$(`${action('drawing.add-rect')}:enabled`), null);
  await lock(false);
  await page.waitForSelector('.drawing-room:not([data-disabled])');
  assert.deepEqual([(await canvas()).revision, (await scene()).layers.length], [revision + 1, 6]);
});

test('a drawing that was made over a film has a track for it', async () => {
  const { id: nodeId, data } = await drawing();
  // The existing data is spread in so that the patch carries the scene along with the new source.
  const patch = { data: { ...data, narrationSource: { videoAssetId: 'asset:talk', start: 12.25 } } };
  await edit('/canvas/update-node', () => ({ nodeId, patch }));
  await page.waitForSelector('.drawing-track-name ::-p-text(口播原片)');
});

test('a sound on the canvas is heard with the drawing, and stands on its timeline', async () => {
  const song = {
    ...{ id: 'song', type: 'audio', position: { x: -900, y: 0 }, width: 320, height: 160 },
    data: { title: 'Rain song', assetId: 'asset:rain', status: 'idle', duration: 1 },
  };
  await edit('/canvas', ({ document }) => ({
    document: { ...document, nodes: [...document.nodes, song] },
  }));
  await press('drawing.panel-scene');
  // The sound is expected to start where the timeline stands: frame 37, for instance, would be 36
  // / 24 = 1.5 seconds.
  const time = (Number(await shownIn('当前帧')) - 1) / 24;
  await press('drawing.add-sound');
  await page.waitForSelector('.drawing-track-name ::-p-text(Rain song)');
  await until(async () => (await scene()).sounds, 'the sound in the store');
  assert.deepEqual((await scene()).sounds, [{ assetId: 'asset:rain', time, gain: 1 }]);
  await takeShot(page, 'drawing-sound');
});

test('the shown frame becomes a picture, without the outline of what is selected', async () => {
  // Selecting the ellipse puts its outline on the sheet, without which the check of the colours
  // below would prove nothing.
  await page.locator('.drawing-track-name ::-p-text(椭圆)').click();
  await press('drawing.still');
  await page.waitForSelector('.drawing-editor ::-p-text(已保存当前画面为图片)');
  const still = (await until(
    async () => (await canvas()).document.nodes.find(({ type, data }) => type === 'image' && data.assetId),
    'its node',
  ))!;
  const colours = await page.evaluate(async (assetId) => {
    const { localBackend } = globalThis as unknown as {
      localBackend: { projectReadAssetBytes(request: object): Promise<{ base64: string; mimeType: string }> };
    };
    const { base64, mimeType } = await localBackend.projectReadAssetBytes({ projectId: 'default', assetId });
    const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(base64)], { type: mimeType }));
    const surface = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
    surface.drawImage(picture, 0, 0);
    // Along the top of the box around the ellipse, beside the shape itself.
    const { data } = surface.getImageData(382, 190, 40, 1);
    // Red, green and blue of each of the 40 pixels become one string, and the set keeps the
    // different ones. A piece of the outline in this row would add a second colour to the answer.
    const pixels = Array.from({ length: 40 }, (_, at) => data.slice(4 * at, 4 * at + 3).join());
    return [mimeType, picture.width, ...new Set(pixels)];
  }, String(still.data.assetId));
  assert.deepEqual(colours, ['image/png', 960, '243,238,230']);
});

test('what was drawn last is there after closing at once', async () => {
  await press('drawing.tool-draw');
  await drag([50, 50], [400, 60]);
  // Nothing waits for the store after the stroke; that is the point here, as closing has to keep
  // it.
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();
  // The helpers read `page` when they are called, so assigning it anew points them all at the
  // restarted application.
  page = await setup.start();
  await page.waitForSelector('.drawing-card');
  assert.equal((await scene()).layers.length, 7);
});

test('a drawing that breaks the rules says so, is not opened, and stays as it was written', async () => {
  const { id: nodeId, data } = await drawing();
  // Only the width is changed, to an odd number, and it is written through the server since the
  // editor is not involved. The card has to refuse it without repairing it: both ways to open the
  // editor fail, and 101 is still stored at the end.
  const patch = { data: { ...data, drawingScene: { ...(await scene()), width: 101 } } };
  await edit('/canvas/update-node', () => ({ nodeId, patch }));
  const card = `[data-node-id="${nodeId}"]`;
  await page.waitForSelector(`${card} [role="alert"] ::-p-text(绘图动画：画幅尺寸须为偶数。)`);
  assert.equal(await page.$(`${action('drawing.open')}:enabled`), null);
  await page.locator(`${card} .drawing-card-preview`).click({ count: 2 });
  assert.equal(await page.$('.drawing-editor'), null);
  assert.equal((await scene()).width, 101);
});
