// A page of the web is added by its address, or as a file that the user saved.
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import type { BrowserSetup } from './browser-setup.ts';
import { browserCanvas, type CanvasPage } from './canvas-page.ts';
import { removeFolder } from './remove-folder.ts';

const internet = enterSmallInternet({ addresses: ['11.0.0.1'], hosts: [['site.test', '11.0.0.1']] });
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const folder = mkdtempSync(join(tmpdir(), 'fabrio-pages-'));
const site = createServer((_request, response) =>
  response.writeHead(200, { 'Content-Type': 'text/html' }).end('<title>Harbour</title><p>Fog over the quay'),
);
if (internet) await once(site.listen(80, '11.0.0.1'), 'listening');
/**
 * The empty object leaves `page` undefined, which holds only because the tests that use it are
 * skipped in that case.
 */
const { page } = internet ? await browserCanvas({ after }) : ({} as CanvasPage<BrowserSetup>);
after(() => {
  // `close` only stops new connections; one still open could keep the process alive.
  site.closeAllConnections();
  site.close();
  removeFolder(folder);
});

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
const DIALOG = '[data-action-ui-id="canvas.web-page-create"]';
const openDialog = async () => {
  await press('canvas.add-node-menu');
  await press('canvas.add.web-page');
};
const isClosed = () => page.waitForFunction((dialog) => !document.querySelector(dialog), {}, DIALOG);

test('an address inside the network is refused, a public page becomes a node', options, async () => {
  await openDialog();
  await page.locator(`${DIALOG} input[type="url"]`).fill('http://127.0.0.1/');
  await press('canvas.web-page-create.save');
  // The refusal leaves the dialog open, so the next address goes into the same field, and is sent
  // with Enter instead of the button.
  await page.waitForSelector(`${DIALOG} [role="alert"]`);
  await page.locator(`${DIALOG} input[type="url"]`).fill('http://site.test/');
  await page.keyboard.press('Enter');
  await isClosed();
  await page.waitForSelector('[data-node-id^="web_page_"] .node-card-title ::-p-text(Harbour)');
});

test('a saved file becomes one as well', options, async () => {
  const path = join(folder, 'saved.html');
  writeFileSync(path, '<h1>Saved</h1>');
  await openDialog();
  const input = await page.waitForSelector(`${DIALOG} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(path);
  await isClosed();
  await page.waitForSelector('[data-node-id^="import_saved"] iframe');
});
