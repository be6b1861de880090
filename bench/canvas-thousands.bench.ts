// Thousands of nodes, all in view, moved by real events without a GPU: ours beside the best-known node-graph library
// for React, from production builds, with the same nodes and the same input.
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import {
  dragAround,
  type FrameTimes,
  measureFrames,
  panByWheel,
  zoomByWheel,
} from './canvas-page/frame-times.ts';
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';

interface Measured {
  firstCard: number;
  frames: Record<string, FrameTimes>;
  heap: number;
  live: number;
}

/**
 * What differs between the two sides, so that `measure` can treat them alike. `first` and `grip`
 * are sent to the browser as source text and run there: they can use nothing from this module,
 * which is why `distance` is written out in both.
 */
const SIDES = {
  ours: {
    root: join(import.meta.dirname, 'canvas-page'),
    query: (nodes: number) => `nodes=${nodes}&far`,
    /** The picture of the cards, or a mounted one. */
    first: () => {
      // A canvas that nobody has sized is 300 wide, so a larger width means that the picture has
      // been set up.
      const canvas = document.querySelector<HTMLCanvasElement>('.native-canvas-cards canvas');
      return (canvas?.width ?? 0) > 300 || document.querySelector('.native-canvas-active') !== null;
    },
    // Here a key press brings the cards into view. The peer does so by itself through `fitView`,
    // so its `fit` does nothing.
    fit: (page: Page) => page.keyboard.press('f'),
    card: '.native-canvas-active',
    /** The middle of a card near the middle of the window. */
    grip: () => {
      // Cards drawn into the picture have no element to measure, so their centres come from the
      // document and the transform of the world. A card at (700, 400) of size 350 by 200 has its
      // centre at (875, 500); at scale 0.1, shifted by (50, 20), that is (137.5, 70) in the
      // window.
      const world = document.querySelector('.native-canvas-world')!;
      const view = new DOMMatrix(getComputedStyle(world).transform);
      const centres = window.editing.getDocument().nodes.map(({ position, size }) => {
        const { x, y } = view.transformPoint({
          x: position.x + size.width / 2,
          y: position.y + size.height / 2,
        });
        return { x, y };
      });
      const distance = ({ x, y }: { x: number; y: number }) => Math.hypot(x - 640, y - 330);
      return centres.reduce((best, each) => (distance(each) < distance(best) ? each : best));
    },
  },
  peer: {
    root: join(import.meta.dirname, 'canvas-peer'),
    query: (nodes: number) => `nodes=${nodes}`,
    first: () => document.querySelector('.react-flow__node') !== null,
    fit: async () => {},
    card: '.react-flow__node',
    // Every mounted card is an element here, so its rectangle already gives window coordinates.
    grip: () => {
      const centres = [...document.querySelectorAll('.react-flow__node')].map((card) => {
        const { left, top, width, height } = card.getBoundingClientRect();
        return { x: left + width / 2, y: top + height / 2 };
      });
      const distance = ({ x, y }: { x: number; y: number }) => Math.hypot(x - 640, y - 330);
      return centres.reduce((best, each) => (distance(each) < distance(best) ? each : best));
    },
  },
};

/**
 * Each call builds the page and starts its own server and browser, so heap and caches of one
 * measurement do not reach the next.
 */
async function measure(side: keyof typeof SIDES, nodes: number): Promise<Measured> {
  const { root, query, first, fit, card, grip } = SIDES[side];
  const pages = await openCanvasPages(root);
  const page = await pages.open(query(nodes));
  // Checked on every frame, so the time read next is late by little more than a frame and the way
  // to the browser. It counts from the start of the navigation.
  await page.waitForFunction(first, { polling: 'raf' });
  const firstCard = await page.evaluate(() => performance.now());
  // The pauses let work left over from loading or from the previous gesture finish, so that it
  // does not count towards the next one.
  await rest(1500);
  await fit(page);
  await rest(1500);
  await page.mouse.move(640, 360);
  const frames: Record<string, FrameTimes> = {};
  frames.pan = await measureFrames(page, () => panByWheel(page));
  await rest(500);
  frames.zoom = await measureFrames(page, () => zoomByWheel(page));
  await rest(500);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${side}-${nodes}.png` });
  // Asked for only now, because panning and zooming have moved the cards and an earlier position
  // could miss them.
  const from = await page.evaluate(grip);
  frames.drag = await measureFrames(page, () => dragAround(page, from));
  // Heap and mounted cards are read after the gestures, so they include what the gestures left
  // behind. The heap is turned from bytes into units of 2^20 bytes.
  const { JSHeapUsedSize = 0 } = await page.metrics();
  const live = await page.$$eval(card, (cards) => cards.length);
  await pages.close();
  return { firstCard, frames, heap: JSHeapUsedSize / 2 ** 20, live };
}

const rest = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

// `NODES=500,2000` measures 500 and then 2,000 nodes in place of the usual two sizes.
for (const nodes of (process.env.NODES ?? '3000,10000').split(',').map(Number)) {
  console.log(`\n${nodes} nodes`);
  for (const side of ['peer', 'ours'] as const) {
    const { firstCard, frames, heap, live } = await measure(side, nodes);
    const times = Object.entries(frames).map(
      ([gesture, { median, p95, worst }]) =>
        `${gesture} ${median.toFixed(0)}/${p95.toFixed(0)}/${worst.toFixed(0)}`,
    );
    console.log(
      `${side}: first card ${(firstCard / 1000).toFixed(2)} s; ms per frame (median/95 %/worst): ${times.join(', ')}; ` +
        `${live} mounted cards, heap ${heap.toFixed(0)} MB`,
    );
  }
}
