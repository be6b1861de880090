// A phone on a slow line opens a canvas full of films.
import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { after, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { RemoteMobileStatus } from '../config/contracts/remote/remote-mobile-status.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';
import { doorForPhones, openPhone, pairingLink } from './phone-page.ts';
import { until } from './until.ts';

const MEGABYTE = 1024 ** 2;
/**
 * Rates are bytes per second and the delay is in milliseconds: one megabyte each second, so the
 * allowance below is used up after three.
 */
const LINE = { download: MEGABYTE, upload: MEGABYTE, latency: 40 };
const FILMS = 20;
/** What comes in the time for which people wait, less what a phone needs to show it. */
const MOST_BEFORE_USE = 3 * MEGABYTE;

const media = createTestMedia({ after });
Object.assign(process.env, await doorForPhones());
const [setup, phone] = await Promise.all([openBrowserSetup(), openPhone('en')]);
after(async () => {
  await phone.close();
  await setup.close();
});

/** Cards that nobody works on are drawn on one surface. Each film begins at a red corner. */
const shownFilms = (page: Page): Promise<number> =>
  page.evaluate(() => {
    // Counts the upper left corners of red areas: red pixels with no red to the left or above. A
    // solid block of 10 by 5 therefore counts once.
    const cornersOn = (surface: HTMLCanvasElement) => {
      // A quarter of each side leaves a sixteenth of the pixels to examine: 1280 by 720 becomes
      // 320 by 180.
      const [width, height] = [surface.width >> 2, surface.height >> 2];
      // A surface under four pixels wide or high shrinks to nothing, and reading image data of
      // size zero throws.
      if (!width || !height) return 0;
      const small = new OffscreenCanvas(width, height).getContext('2d')!;
      small.drawImage(surface, 0, 0, width, height);
      const { data } = small.getImageData(0, 0, width, height);
      // The limits are loose because the films carry noise. Before the first pixel the data is
      // undefined, which compares as not red, so a film at the very top still has its corner.
      const isRed = (at: number) => data[at * 4]! > 180 && data[at * 4 + 1]! < 90 && data[at * 4 + 3]! > 180;
      const places = Array.from({ length: width * height }, (_, at) => at);
      return places.filter((at) => isRed(at) && !isRed(at - 1) && !isRed(at - width)).length;
    };
    // Takes the fullest surface instead of adding them up. The 0 keeps a page without any canvas
    // from giving minus infinity.
    return Math.max(0, ...[...document.querySelectorAll('canvas')].map(cornersOn));
  });

test('a canvas of films is there before their small pictures, which follow without the films', async () => {
  // The first page makes the first project.
  await (await setup.open()).close();
  // Noise compresses badly, which keeps the film large: four seconds at 8 megabits are about 4
  // megabytes. A plain red film would be too small to notice in the count.
  const red = 'color=red:s=1280x720:r=25:d=4,noise=c0s=60:c0f=t';
  const sourcePath = media.make('film.mp4', '-f', 'lavfi', '-i', red, '-preset', 'ultrafast', '-b:v', '8M');
  for (let index = 0; index < FILMS; index += 1) {
    // Four in a row: film 5 lies at x 420, y 320.
    const position = { x: (index % 4) * 420, y: Math.floor(index / 4) * 320 };
    await setup.edit('/api/assets/import', { kind: 'video', nodeId: `film-${index}`, sourcePath, position });
  }
  const status = (await setup.request('/api/remote-mobile/open-pairing', {})) as RemoteMobileStatus;
  const page = await phone.open(pairingLink(status), LINE);
  let received = 0;
  const network = await page.createCDPSession();
  network.on('Network.dataReceived', ({ encodedDataLength }) => {
    received += encodedDataLength;
  });
  // Enabled after the listener is attached, so no event is missed. What came before this session
  // is counted by the resource timings below.
  await network.send('Network.enable');
  await page.waitForSelector('.native-canvas-active');
  const before = await page.evaluate(() =>
    performance
      .getEntriesByType('resource')
      .reduce((sum, entry) => sum + (entry as PerformanceResourceTiming).transferSize, 0),
  );
  assert.ok(before < MOST_BEFORE_USE, `${before} bytes before the first card`);

  await until(
    async () => (await shownFilms(page)) === FILMS,
    'the small pictures',
    () => shownFilms(page),
  );
  await takeShot(page, 'phone-films');
  // If a film has 4 megabytes, twenty have 80 and the limit is 20, so fetching the films whole
  // would fail here.
  const films = FILMS * statSync(sourcePath).size;
  assert.ok(received < films / 4, `${received} bytes of films of ${films}`);
});
