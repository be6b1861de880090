// Media in a plain browser: uploaded once, played from where one jumps to, copied to another project and deleted.
import assert from 'node:assert/strict';
import { globSync, rmSync, writeFileSync } from 'node:fs';
import { after, test } from 'node:test';
import type { ElementHandle, HTTPResponse } from 'puppeteer-core';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, fileDialog } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Works with media on a canvas in a plain browser and compares what the page shows with the files
 * on disk. All tests share one page and one project and depend on their order: the asset counts 1,
 * 2 and 3 build on earlier uploads, and later tests rely on `a.png` having been deleted.
 */
const media = createTestMedia({ after });
const { setup, page } = await browserCanvas({ after }, { hearsRequests: true });
// The browser asks while the size of a new picture isn't stored yet.
page.on('dialog', (dialog) => void dialog.accept());
await page.locator(action('canvas.assets')).click();

const click = (id: string) => page.locator(action(id)).click();
const hasText = (text: string) =>
  page.waitForFunction((wanted) => document.body.textContent.includes(wanted), {}, text);
const storedFiles = (project = 'default') => globSync(`${setup.projectsRoot}/${project}/assets/*.*`);

/**
 * Expects the assets panel to be open already. It is opened once above, and again after a test has
 * reloaded the page.
 */
async function upload(...files: string[]): Promise<void> {
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
}

test('the same picture is uploaded twice and stored once', async () => {
  const picture = media.picture('a.png');
  await upload(picture);
  await hasText('文件已放到画布上');
  await upload(picture);
  await page.waitForFunction(() => document.querySelectorAll('.canvas-node-type-image').length === 2);
  // Two cards share one stored file, since the content is the same.
  assert.equal(storedFiles().length, 1);
  const staged = () => globSync(`${setup.projectsRoot}/default/staging/*/*`);
  // Staged files may be removed only after the page has its answer, so their end is polled for.
  await until(() => staged().length === 0, 'the end of what was staged');
});

test('an empty file among others is named, and the others come in', async () => {
  const sound = media.make('b.wav', '-f', 'lavfi', '-i', 'sine=d=3');
  const empty = media.make('c.wav', '-f', 'lavfi', '-i', 'sine=d=1');
  // Empties a finished sound, leaving a .wav name with zero bytes. The count of 2 below is `a.png`
  // and `b.wav`.
  writeFileSync(empty, '');
  await upload(sound, empty);
  await hasText('1 个文件没有导入：c.wav');
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${action('canvas.assets-list')}[data-assets-count="2"]`);
});

test('an import whose answer is lost twice has come in once, and says so', async () => {
  await page.evaluate(() => {
    const send = window.fetch;
    let lost = 2;
    window.fetch = async (input, options) => {
      // The request is sent before the answer is thrown away, so the server has done the work
      // while the page sees a network error. With `lost` at 2, the first two commits fail this way
      // and the third answer gets through.
      const answer = await send(input, options);
      if (!String(input).endsWith('/api/upload/commit') || lost === 0) return answer;
      lost -= 1;
      throw new TypeError('Failed to fetch');
    };
  });
  await upload(media.make('e.wav', '-f', 'lavfi', '-i', 'sine=f=300:d=2'));
  await hasText('文件已放到画布上');
  // The three are `a.png`, `b.wav` and `e.wav`; the repeated commits have added nothing more.
  await page.waitForSelector(`${action('canvas.assets-list')}[data-assets-count="3"]`);
});

test('an asset is copied to another project by the browser itself, then deleted for good', async () => {
  const initialDocument = { version: 10, title: 'Sequel', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'sequel', initialDocument });
  // Narrows the list to one asset, so that the menu opened next belongs to `a.png`.
  await page.locator(action('canvas.assets-search')).fill('a.png');
  await page.waitForSelector(`${action('canvas.assets-list')}[data-assets-count="1"]`);
  await click('canvas.assets-more');
  await page.locator('::-p-xpath(//*[@role="menuitem"][contains(., "复制到其他项目")])').click();
  await click('canvas.asset-copy.apply');
  await hasText('已将“a.png”复制到');
  assert.equal(storedFiles('sequel').length, 1);

  await click('canvas.assets-more');
  await page.locator('::-p-xpath(//*[@role="menuitem"][contains(., "彻底删除")])').click();
  await click('canvas.assets-delete-apply');
  // The sounds stay in the folder, so only paths ending in .png are looked at. The copy in
  // `sequel` is a file of its own and must outlive the deletion.
  await until(() => storedFiles().every((path) => !path.endsWith('.png')), 'the end of the file');
  assert.equal(storedFiles('sequel').length, 1);
});

test('a picture whose file is gone says so, and is found again', async () => {
  const picture = media.picture('d.png', 'testsrc2=s=300x200');
  const isShown = () =>
    page.waitForFunction(
      () =>
        (document.querySelector('.media-card-stage > img') as HTMLImageElement | null)?.naturalWidth === 300,
    );
  await upload(picture);
  await isShown();
  // Removes the file behind the server's back. The reload then makes the page fetch it again
  // instead of showing what it still holds.
  for (const path of storedFiles()) if (path.endsWith('.png')) rmSync(path);
  await page.reload();
  const chooser = await fileDialog(page, () =>
    page.locator('::-p-xpath(//button[contains(., "找回资产")])').click(),
  );
  await chooser.accept([picture]);
  await isShown();
});

test('who comes back from the library finds new pictures and films as they stood', async () => {
  await click('canvas.assets');
  await upload(
    media.picture('g.png', 'testsrc2=s=400x200'),
    media.make('f.mp4', '-f', 'lavfi', '-i', 'testsrc2=s=320x180:d=2', '-pix_fmt', 'yuv420p'),
  );
  const shown = () =>
    page.$$eval('.native-canvas :is(img, video)', (all) =>
      all.map((medium) => [medium.tagName, (medium as HTMLImageElement).src].join(' ')),
    );
  await until(
    async () => /IMG blob.*IMG blob.*VIDEO http/.test((await shown()).sort().join(' ')),
    'the media',
    shown,
  );
  const before = await shown();
  await page.locator('::-p-text(项目库)').click();
  const isOpened = (answer: HTTPResponse) => answer.request().postData()?.includes('"canvas.open"') === true;
  // Listening starts together with the click; begun afterwards, it could miss the answer.
  await Promise.all([page.waitForResponse(isOpened), page.locator('.sidebar ::-p-text(画布 1)').click()]);
  // Blob addresses are new each time they are made, so equal lists mean the pictures were kept and
  // not loaded again.
  assert.deepEqual(await shown(), before);
});

test('a page that is loaded anew gives back the addresses at which it played', async () => {
  const handles = `${new URL(page.url()).origin}/api/media/project-streams`;
  const isGiven = (answer: HTTPResponse) => answer.url() === handles && answer.request().method() === 'POST';
  const [given] = await Promise.all([page.waitForResponse(isGiven), page.reload()]);
  const { streamPath } = await given.json();
  // Fetches from the test's own process, so the status doesn't depend on what the page has cached.
  const read = async () => (await fetch(new URL(streamPath, handles))).status;
  assert.equal(await read(), 200);
  await page.reload();
  // Giving back the address runs alongside the reload, so the 404 may come a little later.
  await until(async () => (await read()) === 404, 'the end of the address');
});
