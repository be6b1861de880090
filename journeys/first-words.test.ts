// Somebody writes what is to be said, on a machine that can't speak yet.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import type { ModelHost } from '../stand-ins/model-host/model-host.ts';
import { installPythonOffer, type PythonOffer } from '../stand-ins/python/python-offer.ts';
import { publishSpeechModel } from '../stand-ins/voice-runtimes/published-speech-model.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

let offered: PythonOffer;
let host: ModelHost;
let setup: BrowserSetup;
let page: Page;

before(async () => {
  // Neither needs the other, so both are prepared at once; if one fails, neither variable is set.
  [offered, host] = await Promise.all([installPythonOffer(), publishSpeechModel()]);
  // Has to come before openBrowserSetup, so that whatever inherits this environment finds the
  // offered Python and the local model host.
  Object.assign(process.env, offered.env, { HF_ENDPOINT: host.origin });
  setup = await openBrowserSetup();
  page = await setup.open();
  await page.waitForSelector('.canvas-view');
});
after(async () => {
  // This also runs when the preparation failed halfway, and then some of the three are still
  // undefined.
  await setup?.close();
  host?.close();
  offered?.remove();
});

const action = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`);
/**
 * Takes pictures only if SCREENSHOTS names a folder; otherwise it does nothing, and the test goes
 * the same way.
 */
const shown = async (name: string) => {
  const folder = process.env.SCREENSHOTS;
  if (folder) await page.screenshot({ path: `${folder}/${name}.png` });
};

test('the menu of models offers one that speaks, and then the card says the words', async () => {
  await action('canvas.add-node-menu').click();
  await action('canvas.add.audio').click();
  await action('canvas.audio-node.prompt').click();
  await page.keyboard.type('雨停了，我们走吧。');
  await action('canvas.audio-node.model').click();
  await action('download.offer').click();
  // Waits without clicking, so that the offer can be photographed before it is agreed to.
  await action('download.agree').wait();
  await shown('1-offer');
  await action('download.agree').click();
  await until(() => page.$('::-p-text(下载已完成)'), 'the model');
  await shown('2-fetched');
  await page.locator('[role="menu"] ::-p-text(Qwen3-TTS)').click();
  await shown('3-chosen');
  await action('canvas.audio-node.generate').click();
  // Asks the server, not the page: the sound counts once an audio node in the stored project has
  // an assetId. Until then find gives undefined, and until asks again.
  const sound = async () => {
    const { document } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
    return document.nodes.find(({ type, data }) => type === 'audio' && data.assetId);
  };
  await until(sound, 'the sound');
  await shown('4-spoken');
  // page.$ does not wait: this looks once, after the sound is stored, for an alert that is still
  // standing.
  assert.equal(await page.$('[role="alert"]'), null);
});
