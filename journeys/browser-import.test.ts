// What a browser sends while the application runs arrives in its window, and on the canvas once the user takes it.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openBrowserSetup } from './browser-setup.ts';

/**
 * The tests with the site need an address and a host name of their own. Where the machine cannot
 * provide them, they are skipped; the last test goes without and runs anyway.
 */
const internet = enterSmallInternet({ addresses: ['11.0.0.1'], hosts: [['site.test', '11.0.0.1']] });
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const media = createTestMedia({ after });
const site = createServer(({ url = '' }, response) => {
  if (url === '/endless') {
    // The header promises 1000 bytes, five are sent and the response is never ended. The download
    // stays under way until somebody stops it.
    response.writeHead(200, { 'Content-Type': 'video/mp4', 'Content-Length': 1000 }).write('begin');
    return;
  }
  // The playlist names a key for its only piece, which is how a reader can tell that the stream is
  // encrypted before it fetches the piece.
  if (url === '/secret.m3u8') {
    response.end('#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="k"\n#EXTINF:2,\na.ts\n#EXT-X-ENDLIST');
    return;
  }
  const type = url.endsWith('.m3u8') ? 'application/vnd.apple.mpegurl' : 'video/mp2t';
  response.writeHead(200, { 'Content-Type': type }).end(readFileSync(join(media.folder, url)));
});
let setup: ApplicationSetup;
let page: Page;

before(async () => {
  // The hook runs even when its tests are skipped, and without the small network there is no such
  // address to listen on.
  if (!internet) return;
  // Port 80, because the media addresses in the tests name no port.
  await once(site.listen(80, '11.0.0.1'), 'listening');
  setup = await openApplicationSetup();
  page = await setup.start();
  await page.waitForSelector('.canvas-view');
});
after(async () => {
  // The setup is undefined if the tests were skipped or its start failed.
  await setup?.close();
  // The endless response would otherwise keep its connection, and with it the server, open.
  site.closeAllConnections();
  site.close();
});

/**
 * Starts the application a second time with an import address and gives back the exit code of that
 * start. The id comes back in the id of the node, as in browser_text_abcdefgh, so each test takes
 * another one.
 */
const send = (id: string, fields: Record<string, string>) => {
  const query = new URLSearchParams({ v: '1', id, source: 'https://site.test/a', ...fields });
  return setup.startAgain(`fabrio://import?${query}`);
};
const press = (id: string) => page.locator(`[data-action-ui-id="browser-import.${id}"]`).click();
const isShown = (text: string, place = '[data-action-ui-id="browser-import.dialog"]') =>
  page.waitForFunction(
    (wanted, selector) =>
      [...document.querySelectorAll(selector)].some((element) => element.textContent.includes(wanted)),
    {},
    text,
    place,
  );
const isClosed = () =>
  page.waitForFunction(() => !document.querySelector('[data-action-ui-id="browser-import.dialog"]'));
const cards = () => page.$$eval('.native-canvas [data-node-id]', (all) => all.length);

test('a text arrives by a second start, which ends, and becomes a node', options, async () => {
  // Zero means that the second start ended in order after handing over its address; the window of
  // the first one shows the dialog.
  assert.equal(await send('abcdefgh', { kind: 'text', text: 'hi' }), 0);
  await isShown('网页文字');
  await press('approve-and-show');
  await isShown('hi', '[data-node-id="browser_text_abcdefgh"]');
  await isClosed();
});

test('a streamed film of three pieces plays as one', options, async () => {
  const film = media.film('whole.mp4', { seconds: 6 });
  // A stream can be cut only at key frames, so one is asked for every 25 frames. Six seconds in
  // pieces of two then give three files.
  const pieces = ['-g', '25', '-f', 'hls', '-hls_time', '2', '-hls_list_size', '0'];
  media.make('list.m3u8', '-i', film, '-c:v', 'libx264', ...pieces);
  // Makes sure that there is something to join: with a single piece the test would pass without
  // showing anything.
  assert.equal(readdirSync(media.folder).filter((name) => name.endsWith('.ts')).length, 3);
  await send('streamed', { kind: 'video', media: 'http://site.test/list.m3u8', title: 'Harbour' });
  await isShown('Harbour');
  await press('approve-and-show');
  const player = await page.waitForSelector('[data-node-id="browser_video_streamed"] video');
  // Until its metadata are read the duration is NaN, which never equals 6, so the wait goes on.
  // One piece alone would come to about 2.
  await page.waitForFunction((video) => Math.round((video as HTMLVideoElement).duration) === 6, {}, player);
});

test('an encrypted stream says so, and can be rejected', options, async () => {
  const before = await cards();
  await send('encrypted', { kind: 'video', media: 'http://site.test/secret.m3u8' });
  // Only after the approval is the stream looked at, so the message appears in the dialog that is
  // still open, and the rejection follows from there.
  await press('approve');
  await isShown('该视频流已加密或正在直播，无法导入。');
  await press('reject');
  await isClosed();
  assert.equal(await cards(), before);
});

test('rejected during its download, a film leaves no node', options, async () => {
  const before = await cards();
  await send('rejected', { kind: 'video', media: 'http://site.test/endless' });
  await isShown('网页视频');
  await press('approve');
  // Waiting for this text makes sure that the cancellation meets a running download and not one
  // that has yet to begin.
  await isShown('正在下载');
  await press('cancel');
  await isClosed();
  assert.equal(await cards(), before);
});

test('a plain browser gets it with the address of the page', async (context) => {
  const browser = await openBrowserSetup();
  context.after(() => browser.close());
  const tab = await browser.open();
  const query = new URLSearchParams({ v: '1', id: 'by-address', kind: 'text', source: 'https://site.test/' });
  // The whole link is encoded once more, so that its own question mark and ampersands stay inside
  // the one value in the hash.
  const link = encodeURIComponent(`fabrio://import?${query}&text=Fog`);
  // Changing the hash loads no new page: the workspace that is already open has to notice it.
  await tab.evaluate((hash) => {
    location.hash = hash;
  }, `fabrio-import=${link}`);
  await tab.locator('[data-action-ui-id="browser-import.approve-and-show"]').click();
  await tab.waitForSelector('[data-node-id="browser_text_by-address"] ::-p-text(Fog)');
  // The link is gone from the address after the import, so a reload does not bring it again.
  assert.equal(await tab.evaluate(() => location.hash), '');
});
