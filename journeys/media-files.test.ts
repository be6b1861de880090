// Media files come into a project through the assets panel, play, and are there after a restart.
import assert from 'node:assert/strict';
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import { writePhonePhoto } from '../local-backend/assets/test-phone-photo.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { applicationCanvas } from './canvas-page.ts';
import { action } from './page-actions.ts';

/**
 * Brings generated media files into the running application through the assets panel and checks
 * that pictures have their size and that sounds and films really play. The tests share one project
 * and run in order, so cards and assets add up. The first test restarts the application and
 * assigns `page` anew; the helpers read that variable at each call and so follow it to the new
 * window.
 */
const media = createTestMedia({ after });
let { setup, page } = await applicationCanvas({ after });

/**
 * Opens the panel only if it isn't there, which makes it usable both in the middle of a test and
 * after a restart. Several files go in as one import.
 */
async function bring(...files: string[]): Promise<void> {
  if (!(await page.$(action('canvas.assets-panel')))) {
    await page.locator(action('canvas.assets')).click();
  }
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
}

const hasText = (text: string) =>
  page.waitForFunction((wanted) => document.body.textContent.includes(wanted), {}, text);

/** Lets the medium of a card play from a place on, and answers where it is then. */
async function playFrom(selector: string, seconds: number): Promise<number> {
  const element = await page.waitForSelector(`.native-canvas ${selector}`);
  return element!.evaluate(async (found, place) => {
    const player = found as HTMLMediaElement;
    // A browser may refuse to play sound without a gesture by the user; muted media may start.
    player.muted = true;
    // Without metadata a new position causes no `seeked` event, and the wait below would never
    // end. If the metadata is already there, its event has passed and mustn't be waited for.
    if (player.readyState < 1) {
      await new Promise((resolve) => player.addEventListener('loadedmetadata', resolve, { once: true }));
    }
    player.currentTime = place;
    await new Promise((resolve) => player.addEventListener('seeked', resolve, { once: true }));
    await player.play();
    // The time has to move before it is read. With a start at 2 in a sound of 3 seconds, a seek
    // that fell back to 0 would give less than 2.
    await new Promise((resolve) => player.addEventListener('timeupdate', resolve, { once: true }));
    player.pause();
    return player.currentTime;
  }, seconds);
}

/**
 * An image that isn't decoded has a natural width of 0, so this waits for the picture itself, not
 * just its element.
 */
const isPictureShown = () =>
  page.waitForFunction(
    () =>
      (document.querySelector('.media-card-stage > img') as HTMLImageElement | null)?.naturalWidth === 320,
  );

test('a picture and a sound come in through the panel, and are there after a restart', async () => {
  const png = media.picture('a.png');
  const picture = join(media.folder, 'a.jpg');
  // PNG data under a .jpg name; the stored file must later end in `png`.
  renameSync(png, picture);
  const sound = media.make('b.wav', '-f', 'lavfi', '-i', 'sine=d=3');
  await bring(picture, sound);
  await hasText('2 个文件已放到画布上');
  await isPictureShown();
  assert.ok((await playFrom('audio', 2)) >= 2);

  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  // The old process has to be gone before the next start, which then must find everything on disk.
  await setup.ended();
  page = await setup.start();
  await isPictureShown();
  assert.ok((await playFrom('audio', 1)) >= 1);
  const stored = await page.evaluate(async () => {
    const { assets } = await window.localBackend!.projectReadModels!({ projectId: 'default' });
    return Object.values(assets).map(({ artifactPath }) => String(artifactPath).split('.').at(-1));
  });
  assert.deepEqual(stored.sort(), ['png', 'wav'], 'files are called after what they are');

  // The same picture again gives a second card but no second asset: the list stays at 2, picture
  // and sound.
  await bring(picture);
  await page.waitForFunction(() => document.querySelectorAll('.canvas-node-type-image').length === 2);
  const rows = `${action('canvas.assets-list')}[data-assets-count="2"]`;
  await page.waitForSelector(rows);
});

test('a phone’s photo is an ordinary picture', async () => {
  const photo = join(media.folder, 'IMG_2040.HEIC');
  const form = { width: 600, height: 450, tile: 256, turns: 3 };
  writePhonePhoto(photo, ['-f', 'lavfi', '-i', 'testsrc=s=600x450'], form);
  await bring(photo);
  // The name changes from .HEIC to .jpg, and the alt text tells this card from the earlier
  // pictures. Made as 600 by 450 and turned, the photo must be 600 high.
  const shown = await page.waitForSelector('.media-card-stage > img[alt*="IMG_2040.jpg"]');
  await page.waitForFunction((image) => (image as HTMLImageElement).naturalHeight === 600, {}, shown);
});

test('a film seeks', async () => {
  await bring(media.film('c.mp4', { seconds: 8 }));
  assert.ok((await playFrom('video', 6)) >= 6);
});

test('what can be kept but not shown says so', async () => {
  // Two different cases with two messages: a real film in a codec the page can't play, and a .png
  // that holds only text. The film can be converted, which yields `raw-resize.mp4`.
  const film = media.make('raw.mov', '-f', 'lavfi', '-i', 'testsrc=s=64x48:d=1', '-c:v', 'prores_ks');
  const picture = join(media.folder, 'false.png');
  writeFileSync(picture, 'no picture');
  await bring(film, picture);
  await page.waitForSelector('.media-card-notice ::-p-text(此格式无法在这里播放)');
  await page.waitForSelector('.media-card-notice ::-p-text(文件暂时无法播放或显示)');
  await page.locator(action('canvas.video-node.make-playable')).click();
  await hasText('raw-resize.mp4');
});
