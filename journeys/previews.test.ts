// What is more than a picture: models that turn, pages with scripts, panoramas and layers.
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { unzipSync } from 'fflate';
import type { ElementHandle } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import { objectOf } from '../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { testModel } from '../renderer/media/models/test-model.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, takeShot } from './page-actions.ts';
import { removeFolder } from './remove-folder.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const folder = mkdtempSync(join(tmpdir(), 'fabrio-previews-'));
/**
 * One page serves all the tests, so each of them closes what it opened before the next begins, and
 * cards from earlier tests stay on the canvas.
 */
const { setup, page } = await browserCanvas({ after });
after(() => removeFolder(folder));

const press = (id: string) => page.locator(action(id)).click();
const opened = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
/**
 * Finds the first node with this title as stored on the server, or undefined while there is none,
 * which lets until wait for a card to appear.
 */
const nodeCalled = async (title: string): Promise<CanvasNode | undefined> =>
  (await opened()).document.nodes.find(({ data }) => data.title === title);
const sizeOf = async (title: string) => objectOf((await nodeCalled(title))?.data.mediaDimensions);

function file(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

/** Through the assets panel, which then makes room for the cards. */
async function bring(...files: string[]): Promise<void> {
  // The same action opens the panel and closes it again after the upload. The function does not
  // wait for the cards, so whoever needs one has to wait for it.
  await press('canvas.assets');
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
  await press('canvas.assets');
}

const openLarge = (name: string) =>
  page.locator(`.node-card .file-card ::-p-text(${name})`).click({ count: 2 });
/**
 * Waits until the preview has left the page, because it would otherwise still cover the cards that
 * the next step clicks.
 */
async function closePreview(): Promise<void> {
  await page.locator('.resource-preview-tab button + button').click();
  await page.waitForFunction(() => !document.querySelector('.resource-preview'));
}
/**
 * Drags from the middle of the element by the given distance. The four steps produce moves along
 * the way, as a hand would, instead of a single jump.
 */
async function drag(selector: string, dx: number, dy: number): Promise<void> {
  const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!;
  const from = { x: x + width / 2, y: y + height / 2 };
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(from.x + dx, from.y + dy, { steps: 4 });
  await page.mouse.up();
}

test('layers lie on each other, and leave as an archive', async () => {
  // The shared batchId is what ties the three pictures together as layers of one image.
  const batchId = 'batch';
  const items = ['gull?', 'quay', 'fog'].map((name, index) => ({
    kind: 'image',
    nodeId: `layer-${index}`,
    assetId: `asset:layer_${index}`,
    forceCopy: true,
    position: { x: 40 + 300 * index, y: 120 },
    label: name,
    sourcePath: media.picture(`${index}.png`, 'color=red@0.5:s=64x36,format=rgba'),
    metadata: {
      imageLayer: { role: index === 2 ? 'remaining-background' : `element-${index + 1}`, name, batchId },
    },
  }));
  const request = { canvasId: 'default', items };
  await setup.edit('/api/assets/import-batch', request);
  const session = await setup.browser.target().createCDPSession();
  // Downloads are set for the whole browser, hence the session on its target. They go to the
  // temporary folder, where the test can read them.
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: folder });
  await page.locator('[data-node-id="layer-0"]').click();
  await press('canvas.image-node.layers');
  // One layer was clicked, yet all three of its batch must be on the stage.
  await page.waitForFunction(() => document.querySelectorAll('.image-layers-stage img').length === 3);
  await press('canvas.image-layers.export');
  // Chrome writes an unfinished download under another ending, so a name that ends in .zip belongs
  // to a complete file.
  const archive = await until(() => readdirSync(folder).find((name) => name.endsWith('.zip')), 'the archive');
  const names = Object.keys(unzipSync(readFileSync(join(folder, archive!))));
  // The numbers follow the order of the layers and start at 01. The question mark, which some file
  // systems do not allow in a name, has become an underscore.
  assert.deepEqual(names, ['01-gull_.png', '02-quay.png', '03-fog.png']);
  await page.keyboard.press('Escape');
});

test('a model is turned, and its four sides become a picture beside it', async () => {
  // The second file has the right ending but plain text inside, so it must end in an error message
  // and not in an empty view.
  await bring(file('cube.glb', testModel()), file('broken.glb', 'no model'));
  await openLarge('broken.glb');
  const text = await page.waitForSelector('[data-model-preview-state="error"] [role="alert"] p');
  assert.equal(
    await text!.evaluate((element) => element.textContent),
    '模型内容无法解析，请检查文件是否完整或重新导出',
  );
  await closePreview();

  await openLarge('cube.glb');
  await page.waitForSelector('[data-model-preview-state="ready"]');
  // Reads the camera's place as text from the element. It serves to notice a change, so the
  // numbers in it need not be taken apart.
  const place = () =>
    page.$eval('.model-viewport', (element) => (element as HTMLElement).dataset.cameraPosition);
  const before = await place();
  await drag('.model-viewport canvas', 120, 0);
  await until(async () => (await place()) !== before, 'the turn');
  // The view must also reach the stored node, not just the open preview.
  await until(async () => (await nodeCalled('cube.glb'))?.data.modelPreviewCamera, 'the view in the node');
  await press('resource-preview.model.save-views');
  // The node can exist before its size is known, so the wait is for the width and not for the
  // card.
  await until(async () => (await sizeOf('四视角 · cube.glb')).width, 'the four sides');
  assert.partialDeepStrictEqual(await sizeOf('四视角 · cube.glb'), { width: 1024, height: 576 });
  await closePreview();
});

// Uses the card of cube.glb that the test before has brought in.
test('a model is photographed after a plan, which its card keeps', async () => {
  await page.locator('.node-card ::-p-text(cube.glb)').click();
  await press('canvas.model-node.storyboard');
  await page.locator('[aria-label="分镜列数"]').fill('2');
  await page.locator('[aria-label="分镜行数"]').fill('1');
  await press('canvas.model-node.storyboard-front');
  // The press above puts the focus in the field for the front, and Enter confirms the 90 degrees
  // typed there.
  await page.keyboard.type('90');
  await page.keyboard.press('Enter');
  await takeShot(page, 'plan');
  await press('canvas.model-node.storyboard-preview');
  await page.waitForSelector('.model-view-bar ::-p-text(90°)');
  await takeShot(page, 'plan-preview');
  await press('resource-preview.model.save-views');
  const sheet = await until(() => nodeCalled('分镜 · cube.glb'), 'the storyboard');
  const { width, height, at } = pixelsOf(String(sheet!.data.path));
  assert.deepEqual([width, height], [1024, 576]);
  // The sheet has two columns and one row, so 256, 288 is the middle of the left picture: a
  // quarter of 1024 across and half of 576 down.
  const [red, , blue] = at(256, 288);
  assert.ok(red! > 2 * blue!, 'it is seen from the side that was named its front');
  const { data } = (await nodeCalled('cube.glb'))!;
  // The settings also name the asset they were made for, which ties the plan to this model.
  assert.partialDeepStrictEqual(data.storyboardSettings, {
    columns: 2,
    rows: 1,
    storyboardFrontHeadingDegrees: 90,
    storyboardSourceKind: 'model',
    storyboardSourceAssetId: data.assetId,
  });
  await takeShot(page, 'plan-exported');
  await closePreview();
});

test('a page’s script reaches neither the project nor the session', async () => {
  // Five attempts run at once and give refused when they throw. The sixth, a fetch, also counts as
  // refused when the answer comes back without success. The title is set after the fetch has
  // settled, so it holds all six words in order.
  const script = `
    const tell = (text) => { document.title = text; document.body.textContent = text; };
    const tries = [
      () => localStorage.length, () => document.cookie, () => parent.document.title,
      () => parent.localBackend.listProjects, () => parent.location.href,
    ].map((look) => { try { look(); return 'reached'; } catch { return 'refused'; } });
    fetch('${setup.origin}/api/projects').then((answer) => answer.ok ? 'reached' : 'refused', () => 'refused')
      .then((last) => tell([...tries, last].join(' ')));`;
  await bring(file('page.html', `<!doctype html><body><script>${script}</script>`));
  const assetId = await until(async () => (await nodeCalled('page.html'))?.assetId, 'the page');
  await page.evaluate((id) => {
    const href = `/files/id/${encodeURIComponent(id)}?filename=page.html`;
    window.dispatchEvent(new CustomEvent('quillion:open-resource-preview', { detail: { href } }));
  }, String(assetId));
  // The address is read from the iframe element in the outer page, which does not require entering
  // the frame.
  const address = await page
    .waitForSelector('.resource-view iframe')
    .then((frame) => frame!.evaluate(({ src }) => src));
  // The frame has a process of its own. A driver that looks at it while it moves there can lose sight of its page for good.
  const target = await setup.browser.waitForTarget((each) => each.url() === address);
  const inside = await target.createCDPSession();
  const titleThere = () => inside.send('Runtime.evaluate', { expression: 'document.title' });
  // The page starts without a title, so the wait ends when the script has written its findings.
  const said = await until(async () => (await titleThere()).result.value, 'what it reached');
  assert.equal(said, Array(6).fill('refused').join(' '));
  await closePreview();
});

test('in a panorama one looks around by mouse, finger and wheel', async () => {
  await bring(media.picture('round.png', 'testsrc=s=1024x512'));
  await press('canvas.image-node.panorama');
  const panorama = '.panorama[data-preview-state="ready"]';
  await page.waitForSelector(panorama);
  // The viewer writes its angles to data attributes as text, and Number makes them fit for the
  // calculations below.
  const seen = () =>
    page.$eval('.panorama', (element) => {
      const { yaw, pitch, fov } = (element as HTMLElement).dataset;
      return { yaw: Number(yaw), pitch: Number(pitch), fov: Number(fov) };
    });
  const { height } = (await (await page.$(panorama))!.boundingBox())!;
  // The card's place is noted before the first drag, to compare with at the end.
  const [card] = (await opened()).document.nodes.filter(({ data }) => data.title === 'round.png');
  await drag(panorama, -60, -40);
  // A drag across the full height would turn the view by 75 degrees. With a height of 600, these
  // 60 pixels give 60 * 75 / 600 = 7.5 degrees, and dragging to the left raises the yaw from 0.
  await until(async () => Math.abs((await seen()).yaw - (60 * 75) / height) < 1, 'the turn');
  await page.mouse.wheel({ deltaY: 100 });
  await until(async () => Math.abs((await seen()).fov - 82.9) < 0.1, 'the wider view');
  const { x, y } = (await (await page.$(panorama))!.boundingBox())!;
  const before = await seen();
  // The finger goes 40 pixels to the left at the same height, starting inside the panorama and
  // away from its edges.
  const finger = await page.touchscreen.touchStart(x + 100, y + 60);
  await finger.move(x + 60, y + 60);
  await finger.end();
  await until(async () => (await seen()).yaw !== before.yaw, 'the turn by finger');
  // The panorama lies on a card, so a drag that got through to the canvas would have moved the
  // node.
  assert.deepEqual((await nodeCalled('round.png'))!.position, card!.position, 'the card stays where it is');
  await page.keyboard.press('Escape');
  // After Escape the card shows the flat picture again.
  await page.waitForSelector('.media-card-stage > img');
});
