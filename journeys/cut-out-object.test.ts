// An object is cut out of a picture by two marks, by somebody who has ComfyUI and no model for it yet.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { installElementLayers } from '../stand-ins/element-layers/layers-installation.ts';
import { type ModelHost, startModelHost } from '../stand-ins/model-host/model-host.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
/**
 * Installed without models, so that the tests begin with something to fetch.
 */
const installed = installElementLayers({ hasModels: false });
let host: ModelHost;
let setup: BrowserSetup;
let page: Page;

before(async () => {
  // The order matters: the origin of the host is known only once it runs, and the environment has
  // to hold it before the setup opens.
  host = await startModelHost(...installed.hosted);
  Object.assign(process.env, {
    ...installed.env,
    HF_ENDPOINT: host.origin,
    FABRIO_IMAGE_PYTHON: '/usr/bin/python3',
  });
  setup = await openBrowserSetup();
  page = await setup.open();
  await page.waitForSelector('.canvas-view');
});
// If before failed half-way, setup or host may be undefined. installed is made while the module
// loads, so it is there whenever this runs.
after(async () => {
  await setup?.close();
  host?.close();
  installed.remove();
});

const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
const pictures = async () => {
  const { document } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
  return document.nodes.filter(({ type }) => type === 'image');
};
/**
 * Pictures are taken only if SCREENSHOTS names a folder; otherwise this does nothing.
 */
const shown = async (name: string) => {
  const folder = process.env.SCREENSHOTS;
  if (folder) await page.screenshot({ path: `${folder}/${name}.png` });
};

/**
 * A tool stands either in the bar or behind its more button. page.$ looks once and doesn't wait,
 * so the bar must be drawn before it is asked, or a tool in plain sight would seem hidden.
 */
async function openTool(id: string, tool: string): Promise<void> {
  await page.locator(`[data-node-id="${id}"] img`).click();
  await page.waitForSelector(action('canvas.image-node.more'));
  const place = action(`canvas.image-node.tool-${tool}`);
  if (!(await page.$(place))) await press('canvas.image-node.more');
  await page.locator(place).click();
}
/**
 * Returns only when the problem has gone from the card, which is the sign that the tool has what
 * it needs.
 */
async function fetchMissing(): Promise<void> {
  await page.locator(`.tool-problem ${action('download.offer')}`).click();
  await press('download.agree');
  await page.waitForSelector('.tool-problem', { hidden: true });
}

test('the card says what it lacks, fetches it, and cuts out what was marked', async () => {
  // A ball of the same colour as a box beside it, on a dark ground.
  const drawn = "format=rgb24,geq=r='if(lt(hypot(X-200,Y-200),100)+gt(X,600),220,20)':g=60:b=40";
  const ball = ['-f', 'lavfi', '-i', 'color=black:s=800x400', '-vf', drawn, '-frames:v', '1'];
  await press('canvas.assets');
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(media.make('ball.png', ...ball));
  await press('canvas.assets');
  const photo = (await until(async () => (await pictures())[0], 'the photo'))!;
  await openTool(photo.id, 'remove-bg');
  await page.waitForSelector('.tool-problem ::-p-text(识别主体的模型)');
  await shown('1-automatic');

  await press('canvas.image-tool.foreground.mask');
  await page.locator('[role="option"] ::-p-text(由我标出)').click();
  await page.waitForSelector('.tool-problem ::-p-text(两个模型)');
  await shown('2-by-marks');
  // The steps of fetchMissing are written out here, because the offer is read between the click on
  // it and the consent.
  await page.locator(`.tool-problem ${action('download.offer')}`).click();
  await page.waitForSelector('::-p-text(SAM 2.1 tiny)');
  await shown('3-offer');
  await press('download.agree');
  await page.waitForSelector('.tool-problem', { hidden: true });

  const marks = await page.waitForSelector('.image-tool-strokes');
  const { x, y, width, height } = (await marks!.boundingBox())!;
  // In the 800 by 400 picture a quarter across and half-way down is (200, 200), the middle of the
  // ball. The second mark, made after switching to removal, is at (400, 40), on the ground.
  await page.mouse.click(x + width / 4, y + height / 2);
  await page.locator('.image-tool-panel ::-p-text(剔除背景)').click();
  await page.mouse.click(x + width / 2, y + height / 10);
  await shown('4-marked');
  await press('canvas.enhance-image.submit');
  // The cut-out comes as a node of its own beside the photo, so any picture with another id is the
  // result.
  const result = await until(async () => (await pictures()).find(({ id }) => id !== photo.id), 'the cut-out');
  const { assets } = (await setup.request('/api/projects/default/read-models')) as {
    assets: Record<string, { artifactPath: string }>;
  };
  const pixels = pixelsOf(assets[result!.data.assetId as string]!.artifactPath);
  // Index 3 is alpha. The two points are those that were marked: the ball must be opaque and the
  // ground fully clear.
  assert.deepEqual([pixels.at(200, 200)[3], pixels.at(400, 40)[3]], [255, 0]);
  // It lies over the card until it has kept what it was run with.
  await page.waitForSelector('.image-tool-panel', { hidden: true });
  await shown('5-cut-out');
});

test('a picture is taken apart into the things that are named', async () => {
  // Goes on with the canvas of the test before. What is there now is noted, so that the earlier
  // cut-out isn't taken for a layer.
  const known = await pictures();
  const photo = known.find(({ data }) => data.title === 'ball.png')!;
  await openTool(photo.id, 'layers');
  await page.locator('.image-tool-panel ::-p-text(逐个元素)').click();
  await page.waitForSelector('.tool-problem ::-p-text(找到它们的模型)');
  await fetchMissing();
  await page.locator(action('canvas.image-tool.prompt')).fill('red');
  await shown('6-elements');
  await press('canvas.layer-decompose-prompt.submit');
  const isNew = ({ id }: { id: string }) => !known.some((each) => each.id === id);
  const layer = await until(async () => (await pictures()).find(isNew), 'the layers');
  await page.waitForSelector('.image-tool-panel', { hidden: true });
  await shown('7-layers');
  // The layer is named after the word that was typed in: red gives red.png.
  assert.equal(layer!.data.title, 'red.png');
});
