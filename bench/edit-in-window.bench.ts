// Moves one card of a large canvas in the running application, while a second window shows the same canvas: how long
// either page is kept from answering its user, and how long the edit takes to be stored. Floor: the same on a small one.
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';
import { buildApplication } from '../scripts/build-application.ts';
import { gridDocument } from './canvas-page/documents.ts';

const SIZES = [300, 3000, 10_000];
const DRAGS = 5;
const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'fabrio-edit-in-window-'));
const profile = join(folder, 'profile');
/**
 * Between 20000 and 39999, while the agent's port below starts at 40000, so the two can't meet.
 * Process 45678 gets 25678 and 45678.
 */
const debuggingPort = 20_000 + (process.pid % 20_000);

declare global {
  interface Window {
    /** When each change of the project reached the page. */
    news: number[];
  }
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  ts: number;
  dur?: number;
}

/**
 * Runs before the application starts and writes straight into the profile folder that it is given.
 * The manager is closed again before anything else opens these projects.
 */
async function writeProjects(): Promise<void> {
  const manager = createWorkerProjectStoreManager(join(profile, 'Fabrio', 'projects'));
  for (const size of SIZES) {
    const { canonicalCanvasId: _, ...document } = gridDocument(size);
    await manager.createProject(`nodes-${size}`, { ...document, title: `${size}` });
  }
  await manager.close();
}

/**
 * Asks again every 50 ms for up to 30 s. An error counts as not there yet, and so does any falsy
 * answer, so `look` must not use 0 or an empty string for something found.
 */
async function until<Found>(look: () => Promise<Found>, what: string): Promise<NonNullable<Found>> {
  for (const end = performance.now() + 30_000; performance.now() < end; await sleep(50)) {
    const found = await look().catch(() => null);
    if (found) return found;
  }
  throw new Error(`Never came: ${what}`);
}

/** A new window on the project. None may cover another one whole: what nobody can see isn't drawn, and costs less. */
async function open(visitor: Browser, opener: Page, projectId: string, left: number): Promise<Page> {
  // Taken before the window opens: the new page is recognised by not being in this set.
  const known = new Set(await visitor.pages());
  await opener.evaluate((id) => {
    // Has to be stored before the call below, which passes no project along.
    localStorage.setItem('quillion:active-project', id);
    void window.localBackend!.newWorkspaceWindow!();
  }, projectId);
  const page = await until(
    async () => (await visitor.pages()).find((each) => !known.has(each) && each.url().includes('index.html')),
    'the window',
  );
  await page.waitForSelector('.native-canvas-active:not(.group)');
  const tools = await page.createCDPSession();
  const { windowId } = await tools.send('Browser.getWindowForTarget');
  // The caller gives each window another offset, used for both left and top, so that a strip of
  // the lower one stays in view.
  await tools.send('Browser.setWindowBounds', { windowId, bounds: { left, top: left } });
  await page.evaluate((id) => {
    window.news = [];
    // `performance.now()` counts from each page's own start. With `timeOrigin` added, times from
    // different pages can be subtracted from each other.
    const arrived = () => void window.news.push(performance.timeOrigin + performance.now());
    window.localBackend!.onProjectChanged!(arrived, id);
  }, projectId);
  return page;
}

/** Where a card can be taken, and nothing else lies there. */
const grip = (page: Page) =>
  page.$$eval('.native-canvas-active:not(.group)', (cards) => {
    // Tries the middle of each card's width, 14 pixels below its top edge. Outside the visible
    // part `elementFromPoint` gives null, which no card contains, so such cards are passed over.
    for (const card of cards) {
      const { x, y, width } = card.getBoundingClientRect();
      const point = { x: x + width / 2, y: y + 14 };
      if (card.contains(document.elementFromPoint(point.x, point.y))) return point;
    }
    throw new Error('No card in reach');
  });

/** The longest and all work of each page's thread from the drop on. */
async function drop(writer: Page, follower: Page) {
  const { x, y } = await grip(writer);
  await writer.mouse.move(x, y);
  await writer.mouse.down();
  await writer.mouse.move(x + 12, y + 9, { steps: 6 });
  // Lets the work of the dragging itself end, so that the trace holds only the drop.
  await sleep(300);
  // The index that the next news will have: after two changes it is 2, and `news[2]` is awaited.
  // It is used for both pages, so both must have heard of equally many changes.
  const before = await follower.evaluate(() => window.news.length);
  const file = join(folder, 'trace.json');
  await writer.tracing.start({
    path: file,
    categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline', 'blink.user_timing'],
  });
  // The marks show up in the trace with the process and thread of their page, which is how
  // `tasksOf` tells the two apart. They also set the moment from which tasks count, so they come
  // right before the drop.
  for (const [name, page] of Object.entries({ writer, follower })) {
    await page.evaluate((mark) => void performance.mark(mark), `bench-${name}`);
  }
  const dropped = await writer.evaluate(() => performance.timeOrigin + performance.now());
  await writer.mouse.up();
  const arrived = (page: Page) =>
    until(() => page.evaluate((count) => window.news[count], before), 'the news');
  // Waiting for one after the other distorts nothing, since each page noted the time itself when
  // the news came.
  const [stored, followed] = [await arrived(writer), await arrived(follower)];
  // Work that follows the news, such as drawing, should still get into the trace.
  await sleep(700);
  await writer.tracing.stop();
  const { traceEvents } = JSON.parse(readFileSync(file, 'utf8')) as { traceEvents: TraceEvent[] };
  // Keeps the tasks that began on the marked thread after the mark. Trace times are in
  // microseconds: a `dur` of 48000 is 48 ms.
  const tasksOf = (name: string) => {
    const mark = traceEvents.find((event) => event.name === `bench-${name}`)!;
    return traceEvents
      .filter(
        ({ name: task, pid, tid, ts }) =>
          task === 'RunTask' && pid === mark.pid && tid === mark.tid && ts > mark.ts,
      )
      .map(({ dur = 0 }) => dur / 1000);
  };
  const [own, theirs] = [tasksOf('writer'), tasksOf('follower')];
  const sum = (tasks: number[]) => tasks.reduce((total, task) => total + task, 0);
  return {
    writer: Math.max(...own),
    writerSum: sum(own),
    follower: Math.max(...theirs),
    followerSum: sum(theirs),
    stored: stored - dropped,
    followed: followed - dropped,
  };
}

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

// The build comes first because the program started below is read from `dist`.
await buildApplication();
await writeProjects();
const host = spawn(
  process.execPath,
  ['dist/programs/desktop.js', `--user-data-dir=${profile}`, `--remote-debugging-port=${debuggingPort}`],
  {
    cwd: root,
    env: {
      ...process.env,
      HOME: folder,
      QUILLION_AGENT_PORT: String(40_000 + (process.pid % 20_000)),
    },
    stdio: ['ignore', 'ignore', 'inherit'],
  },
);
try {
  // The first attempts fail until the application listens on its port, which `until` takes as not
  // yet. Without a default viewport the pages keep the size of their windows.
  const visitor = await until(
    () => puppeteer.connect({ browserURL: `http://127.0.0.1:${debuggingPort}`, defaultViewport: null }),
    'the application',
  );
  const first = await until(
    async () => (await visitor.pages()).find((each) => each.url().includes('index.html')),
    'the first window',
  );
  await first.waitForSelector('#root[data-app-startup-ready="true"]');
  for (const size of SIZES) {
    const follower = await open(visitor, first, `nodes-${size}`, 0);
    const writer = await open(visitor, first, `nodes-${size}`, 100);
    await sleep(1500);
    const drops: Awaited<ReturnType<typeof drop>>[] = [];
    // Six drops for `DRAGS` = 5; the first is left out below, and the median is the third of the
    // other five.
    for (let round = 0; round <= DRAGS; round += 1) drops.push(await drop(writer, follower));
    // The first one also warms everything up.
    const of = (name: keyof (typeof drops)[number]) => {
      const times = drops.slice(1).map((each) => each[name]);
      return `${median(times).toFixed(0)} ms (most ${Math.max(...times).toFixed(0)})`;
    };
    console.log(
      `${size} nodes, one dropped: longest task in its window ${of('writer')}, in another one ${of('follower')};` +
        ` all tasks ${of('writerSum')} and ${of('followerSum')}; news after ${of('stored')} and ${of('followed')}`,
    );
    // Closed before the next size, so that these windows add no work to its times.
    await Promise.all([writer.close(), follower.close()]);
  }
  await visitor.disconnect();
} finally {
  host.kill('SIGKILL');
  // Retries help where files are still busy just after the kill.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
