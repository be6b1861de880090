// A canvas of thousands of nodes: few of them are mounted, the others are drawn, and nobody sees the difference.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { type CanvasPages, openCanvasPages } from '../bench/canvas-page/open-canvas-page.ts';
import type { Point } from '../config/contracts/canvas-document.ts';
import { until } from './until.ts';

let pages: CanvasPages;
// One set of pages serves the whole file, and each test opens a page of its own from it and closes
// it.
before(async () => {
  // A GPU in software, for the way that draws with one.
  pages = await openCanvasPages(undefined, ['--enable-unsafe-swiftshader', '--disable-gpu-compositing']);
});
after(() => pages.close());

async function open(query: string, look = {}): Promise<Page> {
  const page = await pages.open(query, look);
  // An exception inside the page would not reach the test by itself, so it is turned into a
  // failure here.
  page.on('pageerror', (error) => assert.fail(error as Error));
  // Text drawn before its font has loaded looks different and would spoil every comparison of
  // pictures.
  await page.evaluate(() => document.fonts.ready);
  return page;
}

/** The page has drawn so many frames and done all that it had to do: on a busy machine that is later. */
const rests = (page: Page, frames: number) =>
  page.evaluate(async (count) => {
    // Frames are awaited one after the other; asking for all at once would have them answered in
    // the same frame.
    for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
    await new Promise((done) => requestIdleCallback(done));
  }, frames);

async function show(page: Page, x: number, y: number, zoom: number): Promise<void> {
  await page.evaluate((...view) => window.showView(...view), x, y, zoom);
  // New cards are mounted over a few frames.
  await rests(page, 15);
}

/** The last picture stands once two of them, a moment apart, are alike. */
async function drawn(page: Page): Promise<string> {
  // No picture equals the empty start value, so the first round can never succeed and at least two
  // pictures are taken.
  let last = '';
  await until(async () => {
    await rests(page, 8);
    const before = last;
    last = await picture(page);
    return last === before;
  }, 'a picture that stands');
  return last;
}

/**
 * The fixed clip gives all pictures the same size, which the comparison pixel by pixel takes for
 * granted.
 */
const picture = (page: Page) =>
  page.screenshot({
    encoding: 'base64',
    captureBeyondViewport: false,
    clip: { x: 0, y: 0, width: 1000, height: 560 },
  });

/** The share of pixels that differ so much that one would see it. */
const difference = (page: Page, one: string, other: string) =>
  page.evaluate(
    async (...pictures) => {
      // The pictures are decoded in the page, where the browser turns a PNG into plain pixel
      // values without another library.
      const [a, b] = await Promise.all(
        pictures.map(async (base64) => {
          const image = new Image();
          image.src = `data:image/png;base64,${base64}`;
          await image.decode();
          const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
          context.drawImage(image, 0, 0);
          return context.getImageData(0, 0, image.width, image.height).data;
        }),
      );
      let different = 0;
      // There are four values to a pixel, and only the first, red, is compared. 200 against 150
      // differs by 50 and does not count; 200 against 130 differs by 70 and does. A change in
      // green or blue alone goes unnoticed.
      for (let at = 0; at < a!.length; at += 4) if (Math.abs(a![at]! - b![at]!) > 60) different += 1;
      return different / (a!.length / 4);
    },
    one,
    other,
  );

/** Media are read after their cards are drawn. */
async function showsPictures(page: Page, ...points: Point[]): Promise<void> {
  const colours = () =>
    page.$eval(
      '.native-canvas-cards canvas',
      (canvas, places) => {
        const context = canvas.getContext('2d')!;
        // The points are given in canvas coordinates, and the transform that the drawing left
        // behind turns them into pixels. With a = 0.25 and e = 20, x = 605 is read at 171.25. The
        // same scale serves both axes.
        const { a, e, f } = context.getTransform();
        return places.map(({ x, y }) => context.getImageData(x * a + e, y * a + f, 1, 1).data.join());
      },
      points,
    );
  // Every point must have exactly this colour, fully opaque. A placeholder or a half-faded picture
  // does not pass.
  const areShown = async () => (await colours()).every((colour) => colour === '192,32,64,255');
  await until(areShown, 'the pictures of the media', colours);
}

/** The assets whose pictures are kept for the next start. */
const storedPictures = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string>((resolve, reject) => {
        // The name must be the one under which the application keeps its pictures, or the wait for
        // them would never end.
        const opening = indexedDB.open('fabrio-canvas-thumbnails-v1');
        opening.onerror = reject;
        opening.onsuccess = () => {
          const reading = opening.result.transaction('frames').objectStore('frames').getAllKeys();
          // Closing waits for transactions that have begun, so the reading still gets its answer.
          opening.result.close();
          reading.onerror = reject;
          reading.onsuccess = () => resolve(JSON.stringify(reading.result));
        };
      }),
  );

/**
 * Cards that are merely retained are left out. The kind is a piece of selector put right behind
 * the class, such as ".group" or ":not(.group)".
 */
const mounted = (page: Page, kind = '') =>
  page.$$eval(`.native-canvas-active${kind}:not([data-native-retained-card])`, (cards) => cards.length);

test('However far the view is, few cards are mounted, and groups always are', async () => {
  const page = await open('nodes=3000&groups=6');
  // The zooms go down on one page, so each step starts from the cards that the step before had
  // mounted.
  for (const zoom of [1, 0.5, 0.34, 0.33, 0.2, 0.1]) {
    await show(page, 0, 40, zoom);
    const cards = await mounted(page, ':not(.group)');
    assert.ok(cards <= 80, `${cards} cards at ${zoom}`);
    // Above the limit some cards must be mounted, below it none. The list only has 0.34 and 0.33
    // on either side of it; the test of the two themes comes much closer, with 0.3316 and 0.3313.
    assert.equal(cards > 0, zoom > 0.332);
    assert.ok((await mounted(page, '.group')) >= 2);
  }
  await page.close();
});

test('A drawn card that lies over a mounted one covers it', async () => {
  const page = await open('nodes=1');
  await page.evaluate(() =>
    window.editing.updateCanvas(
      (before) => ({
        ...before,
        nodes: [
          ...before.nodes,
          {
            id: 'small',
            type: 'image',
            position: { x: 60, y: 40 },
            size: { width: 100, height: 100 },
            data: { title: '', status: 'ready', assetId: 'asset:cover', slots: [] },
          },
        ],
      }),
      { action: 'test', summary: '' },
    ),
  );
  await show(page, 0, 0, 1);
  // Two nodes are in view at full size and one is mounted, so the new one must be drawn, which is
  // the case that this test needs.
  assert.equal(await mounted(page), 1, 'the small one is drawn');
  // The small card reaches from 60 to 160 across and from 40 to 140 down, so this point lies
  // within its picture.
  await showsPictures(page, { x: 110, y: 105 });
  const isOnTop = await page.evaluate(() => {
    const [cards, live] = ['.native-canvas-cards', '.native-canvas-active'].map(
      (selector) => document.querySelector(selector)!,
    );
    // The bit is set when the drawn cards come after the mounted ones in the document. Of layers
    // that are otherwise equal, the later one is painted on top.
    return Boolean(live!.compareDocumentPosition(cards!) & Node.DOCUMENT_POSITION_FOLLOWING);
  });
  assert.ok(isOnTop);
  await page.close();
});

test('A card does not move when its picture takes its place, in both themes', async () => {
  for (const theme of ['light', 'dark']) {
    const page = await open('nodes=12', { theme });
    await show(page, 20, 20, 0.3316);
    assert.ok((await mounted(page)) > 0);
    const live = await drawn(page);
    // The step is just large enough to cross the limit. A point 980 pixels from the origin of the
    // view moves to about 979.1, less than one pixel, so any larger difference comes from the
    // change from mounted to drawn.
    await show(page, 20, 20, 0.3313);
    assert.equal(await mounted(page), 0);
    const share = await difference(page, live, await drawn(page));
    // 0.004 allows 0.4 % of the pixels, room for edges of letters that are smoothed differently.
    assert.ok(share < 0.004, `${(share * 100).toFixed(2)} % of the pixels changed in the ${theme} theme`);
    await page.close();
  }
});

test('Drawn cards keep their last picture until the next is painted', async () => {
  const page = await open('nodes=300&backend=canvas2d');
  await show(page, 20, 20, 0.12);
  await drawn(page);
  const change = await page.evaluate(async () => {
    const canvas = document.querySelector<HTMLCanvasElement>('.native-canvas-cards canvas')!;
    const pixels = () => canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data;
    // Taken before the edit and in the same call, so that no frame between the edit and the first
    // comparison is missed.
    const first = pixels();
    // As it comes from the store after somebody else's edit: the same again in new objects, with something that nobody sees.
    window.editing.updateCanvas(
      (before) => ({
        ...before,
        nodes: before.nodes.map((node) => ({ ...node, data: { ...node.data, seenBy: 'another' } })),
      }),
      { action: 'test', summary: '' },
    );
    // The worst of the six frames counts. A canvas that is blank for one frame and right again in
    // the next would pass if only the last were compared.
    let most = 0;
    for (let frame = 0; frame < 6; frame += 1) {
      await new Promise(requestAnimationFrame);
      const now = pixels();
      let different = 0;
      // Here any change in the red value counts, however small, unlike in the comparison of
      // screenshots.
      for (let at = 0; at < now.length; at += 4) if (now[at] !== first[at]) different += 1;
      most = Math.max(most, different / (now.length / 4));
    }
    return most;
  });
  assert.ok(change < 0.001, `${(change * 100).toFixed(2)} % of the pixels changed on the way`);
  await page.close();
});

test('The GPU draws the same picture, and when it is lost on the way no frame is blank', async () => {
  // The plain canvas provides the picture that the GPU is measured against, with the same nodes
  // and the same view.
  const plain = await open('nodes=60&backend=canvas2d');
  await show(plain, 20, 20, 0.3);
  const expected = await drawn(plain);
  await plain.close();

  const page = await open('nodes=60&backend=webgl2');
  // The wait ensures that the GPU canvas exists before its picture is judged.
  await page.waitForSelector('[data-native-gpu="webgl2"]');
  await show(page, 20, 20, 0.3);
  assert.equal(await page.$eval('.native-canvas-cards canvas', (canvas) => canvas.dataset.backend), 'webgl2');
  const share = await difference(page, expected, await drawn(page));
  assert.ok(share < 0.004, `${(share * 100).toFixed(2)} % of the pixels differ`);

  const blank = await page.evaluate(async () => {
    // This list is fixed when it is made, so the context is taken from the canvases that were
    // there before the movement began.
    const lost = document.querySelectorAll<HTMLCanvasElement>('[data-native-gpu]');
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    let blankFrames = 0;
    for (let step = 0; step < 20; step += 1) {
      // The view moves by one unit at each step, so there is something new to draw before, during
      // and after the loss at step 8.
      window.showView(20 + step, 20, 0.3);
      if (step === 8) {
        for (const canvas of lost)
          canvas.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext();
      }
      // Two frames give the drawing for this view time to happen before the canvases are looked
      // at.
      await frame();
      await frame();
      const [flat, gpu] = ['canvas:not([data-native-gpu])', '[data-native-gpu]'].map((selector) =>
        document.querySelector<HTMLCanvasElement>(`.native-canvas-cards ${selector}`),
      );
      // A GPU canvas counts only if it exists, is not hidden and still has its context.
      const isShown = gpu && !gpu.hidden && !gpu.getContext('webgl2')?.isContextLost();
      const pixels = flat!.getContext('2d')!.getImageData(0, 0, flat!.width, flat!.height).data;
      // The flat canvas may hold pixels and yet be invisible through its opacity, so both are
      // asked. A frame is blank only if neither canvas shows anything.
      const isPainted = flat!.style.opacity !== '0' && pixels.some((value) => value > 0);
      if (!isShown && !isPainted) blankFrames += 1;
    }
    return blankFrames;
  });
  assert.equal(blank, 0);
  const afterwards = await page.$eval('.native-canvas-cards canvas', (canvas) => canvas.dataset.backend);
  // The loss is lasting here: the drawing has gone over to the plain canvas and is still there at
  // the end.
  assert.equal(afterwards, 'canvas2d');
  await page.close();
});

test('Pictures of media come back after a restart without reading the media', async () => {
  const page = await open('pictures=5');
  // The cards are 430 apart, so the points lie at 175, 605, 1035, 1465 and 1895. At a zoom of 0.25
  // with an offset of 20 the last is near 494, well inside the picture.
  const middles = [0, 1, 2, 3, 4].map((index) => ({ x: index * 430 + 175, y: 175 }));
  await show(page, 20, 20, 0.25);
  await showsPictures(page, ...middles);
  const first = await drawn(page);
  // One read for each of the five media; the zero after the restart means something only beside
  // this number.
  assert.equal(await page.evaluate(() => window.pictureReads), 5);
  const areStored = async () => {
    const stored = await storedPictures(page);
    return middles.every((_, index) => stored.includes(`asset:${index}`));
  };
  // The pictures are stored some time after they are shown. A reload before that could find some
  // of them missing, and their media would be read again.
  await until(areStored, 'the pictures for the next start', () => storedPictures(page));
  // A reload starts the scripts and the counter on the window afresh but keeps the database, as a
  // restart does.
  await page.reload();
  await page.evaluate(() => document.fonts.ready);
  await show(page, 20, 20, 0.25);
  await showsPictures(page, ...middles);
  assert.ok((await difference(page, first, await drawn(page))) < 0.001);
  // Asked last, after all five pictures are visible and the drawing stands, so a late read would
  // still be counted.
  assert.equal(await page.evaluate(() => window.pictureReads), 0);
  await page.close();
});
