// The workspace with 10,000 cards, of which 1,000 show photographs of their own: how soon the first card is to be seen, against a
// canvas of one card, and how long the slowest frames take while the view moves.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import { type BrowserSetup, openBrowserSetup } from '../journeys/browser-setup.ts';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';
import { gridDocument } from './canvas-page/documents.ts';
import { measureFrames, panByWheel, zoomByWheel } from './canvas-page/frame-times.ts';
import { slowedBy } from './slowed.ts';

const CARDS = 10_000;
const PICTURES = 1000;
const BATCH = 100;
const RUNS = 7;

const firstCards = { one: [] as number[], all: [] as number[] };
/**
 * Sorts a copy and takes the middle: with seven runs, index 3. An even count would give the upper
 * of the two middle values.
 */
const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;
const rest = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

async function openWith(document: CanvasDocument): Promise<BrowserSetup> {
  const setup = await openBrowserSetup();
  const initialDocument = { ...document, canonicalCanvasId: undefined };
  await setup.request('/api/projects/bootstrap', { initialDocument });
  return setup;
}

/** Every tenth card waits for a picture. */
function withPlacesForPictures(document: CanvasDocument): CanvasDocument {
  // With 10,000 cards and 1,000 pictures the step is 10, so the cards at 0, 10, 20 up to 9,990
  // become empty image nodes. `bringInPictures` computes the same places, so the two must change
  // together.
  const nodes = document.nodes.map((node, index): CanvasNode => {
    if (index % (CARDS / PICTURES) !== 0) return node;
    return { ...node, type: 'image', data: { title: node.data?.title, status: 'idle', slots: [] } };
  });
  return { ...document, nodes };
}

async function bringInPictures(projectsRoot: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-pictures-'));
  // The test source moves and the noise changes with each frame, so each card gets a picture of
  // its own rather than one file many times over.
  const source = ['-f', 'lavfi', '-i', 'testsrc2=size=1280x960,noise=alls=14'];
  const output = ['-frames:v', String(PICTURES), '-q:v', '5', join(folder, '%d.jpg')];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...source, ...output]);
  const manager = createWorkerProjectStoreManager(projectsRoot);
  // Ten imports of 100 pictures each. `PICTURES` has to be a multiple of `BATCH`, or the last
  // batch would name files that ffmpeg did not write.
  for (let first = 0; first < PICTURES; first += BATCH) {
    // The revision is read again before each batch, so that every import names the state that the
    // batch before it left behind.
    const { revision: expectedRevision } = await manager.openProject('default');
    // ffmpeg numbers its files from 1 while nodes count from 0. With `first` 100 and `index` 3,
    // the file `104.jpg` goes to `node-1030`.
    const items = Array.from({ length: BATCH }, (_, index) => ({
      kind: 'image' as const,
      replaceEmptyNode: true as const,
      nodeId: `node-${(first + index) * (CARDS / PICTURES)}`,
      sourcePath: join(folder, `${first + index + 1}.jpg`),
    }));
    // A refused batch stops the bench, since times of a canvas that lacks pictures would look
    // better than they are.
    const answer = await manager.importAssets('default', { items, expectedRevision });
    if (!answer.ok) throw new Error(answer.error);
  }
  // Closing the manager comes before the source files are removed, as its worker was given their
  // paths.
  await manager.close();
  rmSync(folder, { recursive: true, force: true });
}

/** The picture of the cards, or a mounted one. */
function watchForFirstCard(): void {
  // Runs inside the page and looks once per frame. A canvas without a set size is 300 wide, so
  // only a wider one counts as drawn. The time found goes on the root element, where it appears as
  // the attribute `data-first-card-at` that `open` waits for.
  const look = () => {
    const picture = document.querySelector<HTMLCanvasElement>('.native-canvas-cards canvas');
    if ((picture?.width ?? 0) > 300 || document.querySelector('.native-canvas-active')) {
      // `performance.now()` counts from the start of the page's navigation, so loading is part of
      // the time.
      document.documentElement.dataset.firstCardAt = String(performance.now());
    } else requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

/** Opens the workspace in a browser that has nothing of it yet. */
async function open(setup: BrowserSetup, times?: number[]): Promise<Page> {
  // Without `times` the visit happens in the same way but is not recorded, as for the warm-up and
  // the frame measurements.
  const page = await setup.open({ inPrivate: true, slowedBy, watch: watchForFirstCard });
  await page.waitForSelector('[data-first-card-at]');
  times?.push(await page.evaluate(() => Number(document.documentElement.dataset.firstCardAt)));
  return page;
}

const one = await openWith(gridDocument(1));
const all = await openWith(withPlacesForPictures(gridDocument(CARDS)));
await bringInPictures(all.projectsRoot);
try {
  // Eight rounds, of which round 0 is left out, leave seven times for each canvas. Both canvases
  // are visited in every round, so a machine that slows down over time affects the two alike.
  for (let run = 0; run <= RUNS; run += 1) {
    // The first visits also start the servers' stores.
    for (const [setup, times] of [
      [one, firstCards.one],
      [all, firstCards.all],
    ] as const) {
      const page = await open(setup, run > 0 ? times : undefined);
      // Closing the whole context rather than the page alone also discards its cache and storage,
      // so nothing carries over to the next visit.
      await page.browserContext().close();
    }
  }
  const [alone, among] = [median(firstCards.one), median(firstCards.all)];
  console.log(
    `first of ${CARDS} cards after ${among.toFixed(0)} ms, a card alone after ${alone.toFixed(0)} ms: ` +
      `${(among / alone).toFixed(2)} × (aim 1.2)`,
  );
  const page = await open(all);
  await rest(3000);
  // Wheel events go to whatever lies under the pointer, so it is put in the middle of the canvas
  // first.
  await page.mouse.move(640, 360);
  // As many of them at once as fit.
  await page.keyboard.press('f');
  await rest(3000);
  for (const [gesture, work] of [
    ['moved', panByWheel],
    ['zoomed', zoomByWheel],
  ] as const) {
    // This `median` is the one of the frame times and hides the function of the same name within
    // the loop.
    const { median, p99, worst } = await measureFrames(page, () => work(page));
    console.log(
      `${gesture}: a frame takes ${median.toFixed(0)} ms, 99 % at most ${p99.toFixed(0)} ms, the worst ${worst.toFixed(0)} ms`,
    );
  }
  if (process.env.SHOTS) await page.screenshot({ path: join(process.env.SHOTS, 'pictures.png') });
} finally {
  await one.close();
  await all.close();
}
