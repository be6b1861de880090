// How long the project library takes until one can use it, with many projects against few, and what it keeps in memory after
// one has scrolled through it and back.
import type { Page } from 'puppeteer-core';
import { type BrowserSetup, openBrowserSetup } from '../journeys/browser-setup.ts';
import { openCatalogPage } from '../journeys/catalog-pages.ts';

const FEW = 20;
const MANY = 2000;
const RUNS = 5;
const AT_ONCE = 8;

/**
 * Makes the projects after the first number up to and including the last, so a call from 20 to
 * 2000 adds p21 to p2000 and repeats none of the earlier ones.
 */
async function fill(setup: BrowserSetup, from: number, to: number): Promise<void> {
  const initialDocument = { version: 1, title: 'Project', nodes: [], edges: [] };
  let next = from;
  const make = async () => {
    while (next < to) {
      // The shared number is raised before the request is awaited, so no two of the loops running
      // at once take the same one.
      next += 1;
      const title = `Project ${next}`;
      await setup.request('/api/projects', {
        projectId: `p${next}`,
        initialDocument: { ...initialDocument, title },
      });
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, make));
}

/**
 * Times the way from asking for the library to its first card. Each run then leaves for another
 * page outside the clock, so that the next has to open the library again.
 */
async function openings(page: Page): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    const begun = performance.now();
    await openCatalogPage(page, 'projects');
    await page.waitForSelector('.catalog-card');
    times.push(performance.now() - begun);
    await openCatalogPage(page, 'changelog');
  }
  return times.sort((one, other) => one - other)[Math.floor(RUNS / 2)]!;
}

/**
 * Garbage is collected first, so the result in MB is what the page still holds and not what merely
 * waits to be freed.
 */
async function heapOf(page: Page): Promise<number> {
  const devTools = await page.createCDPSession();
  await devTools.send('HeapProfiler.collectGarbage');
  const { JSHeapUsedSize = 0 } = await page.metrics();
  await devTools.detach();
  return JSHeapUsedSize / 1024 / 1024;
}

async function scrolled(page: Page, isDown: boolean): Promise<void> {
  // The function runs inside the page, so the direction has to be passed to it as an argument.
  await page.$eval(
    '.catalog-page',
    async (list, down) => {
      const step = 2000;
      // The height is read again at every step, so a list that grows is followed to its end. At a
      // height of 5000 the way down stops at 0, 2000 and 4000, and the line after the loop goes to
      // the bottom.
      for (let top = 0; top < list.scrollHeight; top += step) {
        list.scrollTop = down ? top : list.scrollHeight - top;
        await new Promise(requestAnimationFrame);
      }
      list.scrollTop = down ? list.scrollHeight : 0;
    },
    isDown,
  );
}

const setup = await openBrowserSetup();
try {
  await fill(setup, 0, FEW);
  const page = await setup.open();
  const few = await openings(page);
  await page.close();
  await fill(setup, FEW, MANY);
  const full = await setup.open();
  // The sidebar must have a row for each project before the timing starts, or the loading of the
  // workspace would count as opening the library.
  await full.waitForFunction((count) => document.querySelectorAll('.sidebar-row').length >= count, {}, MANY);
  const many = await openings(full);
  console.log(`${MANY} projects take ${(many / few).toFixed(1)} × the time of ${FEW} (${few.toFixed(0)} ms)`);
  await openCatalogPage(full, 'projects');
  // One trip down and back comes before the first reading, so what is kept from the first sight of
  // the cards is in both numbers. The second trip shows only what goes on growing.
  await scrolled(full, true);
  await scrolled(full, false);
  const before = await heapOf(full);
  await scrolled(full, true);
  await scrolled(full, false);
  const after = await heapOf(full);
  console.log(
    `scrolled through and back: ${(after / before).toFixed(2)} × the memory (${before.toFixed(0)} MB)`,
  );
} finally {
  await setup.close();
}
