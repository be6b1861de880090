// A drawing with words becomes a film on a machine without a fitting Python: asked for in its editor, then on its card.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { installPythonOffer, type PythonOffer } from '../stand-ins/python/python-offer.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

let offered: PythonOffer;
let setup: BrowserSetup;
let page: Page;

before(async () => {
  // The offer's variables go into the environment before the setup is opened, so that they are
  // already in place for what it starts. They are taken down in the opposite order.
  offered = await installPythonOffer();
  Object.assign(process.env, offered.env);
  setup = await openBrowserSetup();
  page = await setup.open();
  await page.waitForSelector('.canvas-view');
});
after(async () => {
  await setup?.close();
  offered?.remove();
});

/**
 * Gives a locator and not an element: it looks for an enabled match when it is clicked or waited
 * for.
 */
const action = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`);
/**
 * Counts the stored video nodes. Zero is falsy, so `until(films, …)` below waits for the first
 * one.
 */
const films = async () => {
  const { document } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
  return document.nodes.filter(({ type }) => type === 'video').length;
};
/**
 * Pictures are taken only when SCREENSHOTS names a folder; the checks do not depend on them.
 */
const shown = async (name: string) => {
  const folder = process.env.SCREENSHOTS;
  if (folder) await page.screenshot({ path: `${folder}/${name}.png` });
};

test('the editor offers the Python that it lacks; then the film is made there and on the card', async () => {
  await action('canvas.add-node-menu').click();
  await action('canvas.add.drawing-animation').click();
  await action('canvas.drawing.open').click();
  await action('canvas.drawing.add-text').click();
  await page.waitForSelector('[data-action-ui-id="canvas.drawing.text"]');
  await page.keyboard.type('你好，Fabrio');
  await page.keyboard.press('Tab');
  // The first request only brings up the notice about what is missing. After the download the
  // notice has to go, and the film is asked for again.
  await action('canvas.drawing.film').click();
  await page.waitForSelector('.drawing-editor-notice[role="alert"]');
  await shown('1-missing');
  await page.locator('.drawing-editor-notice [data-action-ui-id="download.offer"]').click();
  await action('download.agree').wait();
  await shown('2-offer');
  await action('download.agree').click();
  await until(() => page.$('::-p-text(下载已完成)'), 'the Python');
  await until(async () => !(await page.$('.drawing-editor-notice')), 'nothing that is still missing');
  await shown('3-fetched');
  await action('canvas.drawing.film').click();
  await until(() => page.$('::-p-text(视频已保存在绘图旁边)'), 'the film of the editor');
  await shown('4-film');
  await action('canvas.drawing.close').click();
  await until(films, 'the film beside its drawing');
  // The editor is closed by now; the click on the card comes before its own button for saving the
  // film is used.
  await page.locator('.drawing-card-preview').click();
  await action('canvas.drawing.tool-save-film').click();
  // Exactly two: the card's film joins the editor's and does not replace it.
  await until(async () => (await films()) === 2, 'the film of the card');
  await shown('5-canvas');
  assert.equal(await page.$('.drawing-card > [role="alert"]'), null);
});
