// The workspace in a plain browser, used as a person would: projects and canvases that are there again after a
// restart, quick changes of mind, a server that goes and comes back, and a look at every theme, language and size.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { ProjectSnapshot, ProjectSummary } from '../config/contracts/project-answers.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action, takeShot } from './page-actions.ts';
import { clippedElements, lowContrastTexts } from './page-inspection.ts';
import { until } from './until.ts';

/**
 * One setup serves all tests here, and what they store stays. Projects A, B, C and "view" are made
 * in one test and opened again in later ones, so the order of the tests matters.
 */
let setup: BrowserSetup;
before(async () => {
  setup = await openBrowserSetup();
});
// Runs even when opening the setup failed; then there is nothing to close and the variable is
// still undefined.
after(() => setup?.close());

const textOf = (page: Page, selector: string) => page.$eval(selector, (element) => element.textContent);
/** Names come with the lists, which may be read after all else is there. */
const shows = (page: Page, id: string, name: string) =>
  until(
    async () => (await textOf(page, action(id))) === name,
    name,
    () => textOf(page, action(id)),
  );
const isInProject = (page: Page, name: string) => shows(page, 'shell.project-switcher', name);
const isOnCanvas = (page: Page, name: string) => shows(page, 'shell.canvas-title', name);
/**
 * Answers for this moment and does not wait, so callers put it inside until.
 */
const isSaved = async (page: Page) => (await page.$('[data-storage="ready"]')) !== null;
/**
 * Reads from the server and not from the page, so a text found here has really been stored.
 */
const texts = async (projectId: string) => {
  const { document } = (await setup.request(`/api/projects/${projectId}`)) as ProjectSnapshot;
  return document.nodes.map(({ data }) => data.text);
};

/**
 * Clicks by script and not with the mouse: the element need not be in view or uncovered, and the
 * focus does not move by itself as it would under a real press.
 */
async function press(page: Page, selector: string): Promise<void> {
  const element = await page.waitForSelector(selector);
  await element!.evaluate((found) => (found as HTMLElement).click());
}

async function write(page: Page, text: string): Promise<void> {
  await press(page, action('canvas.add-node-menu'));
  await press(page, action('canvas.add.text'));
  // Without this wait the first letters could go to whatever has the focus, and letters such as f
  // are keys of the canvas. The caret is still in the field when the function returns.
  await page.waitForFunction(() => document.activeElement instanceof HTMLTextAreaElement);
  await page.keyboard.type(text);
}

async function save(page: Page): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press('s');
  await page.keyboard.up('Control');
}

/**
 * The old name is not cleared here. Since isOnCanvas compares the entire title, a rename that
 * merely added to the old name would fail.
 */
async function rename(page: Page, name: string): Promise<void> {
  await press(page, action('shell.canvas-title'));
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
  await isOnCanvas(page, name);
}

/**
 * Returns once the option is clicked, not once the project is open. Callers that need the project
 * wait with isInProject; the test of a second thought relies on not waiting.
 */
async function switchTo(page: Page, project: string): Promise<void> {
  await press(page, action('shell.project-switcher'));
  const option = await page.waitForSelector(
    `::-p-xpath(//*[@role="option"][normalize-space()="${project}"])`,
  );
  await option!.evaluate((found) => (found as HTMLElement).click());
}

test('projects and canvases keep their names and their nodes', async () => {
  const page = await setup.open();
  assert.equal(page.url(), `${setup.origin}/`);
  await isInProject(page, '我的项目');
  await page.waitForSelector('.canvas-empty');

  await press(page, action('shell.sidebar.new-project'));
  await isInProject(page, '未命名项目');
  await isOnCanvas(page, '画布 1');
  await rename(page, '分镜');
  await write(page, 'first');
  await press(page, '.sidebar-row [aria-label="新建创作页"]');
  await isOnCanvas(page, '画布 1');
  await page.waitForSelector('.canvas-empty');
  await rename(page, '素材');
  await write(page, 'second');
  await save(page);
  // The toast is awaited before the page closes, so that the restart below does not meet a text
  // that was still on its way.
  await page.waitForSelector('.canvas-save-toast');
  await page.close();

  await setup.stopServer();
  await setup.startServer();
  const again = await setup.open();
  // The function runs in the browser, where variables of the test do not exist, so the wanted text
  // is handed over as an argument.
  const card = (text: string) =>
    again.waitForFunction(
      (wanted) => document.querySelector('.native-canvas')?.textContent?.includes(wanted),
      {},
      text,
    );
  // No project is named in the address: the canvas used last has to come back by itself. The other
  // one is then reached through its row in the sidebar.
  await card('second');
  await isOnCanvas(again, '素材');
  await press(again, '::-p-xpath(//*[@class="sidebar-row-name"][normalize-space()="分镜"])');
  await card('first');
  await isOnCanvas(again, '分镜');
  await again.close();
});

test('a second thought while the first project still saves ends where it should', async () => {
  for (const projectId of ['A', 'B', 'C']) {
    const initialDocument = { version: 1, title: projectId, nodes: [], edges: [] };
    await setup.request('/api/projects', { projectId, initialDocument });
  }
  const page = await setup.open({ search: '?project=C' });
  // Each save is held back for 400 ms from here on, so the one for C is still under way when A and
  // then B are chosen. Other requests pass at once.
  await page.evaluate(() => {
    const send = window.fetch;
    window.fetch = async (...request) => {
      if (String(request[0]).includes('/canvas/patch')) await new Promise((go) => setTimeout(go, 400));
      return send(...request);
    };
  });
  await write(page, 'typed in C');
  await switchTo(page, 'A');
  await switchTo(page, 'B');
  await isInProject(page, 'B');
  await until(() => isSaved(page), 'B to be ready');
  // C was left while its save was waiting, and its text must have arrived all the same.
  assert.deepEqual(await texts('C'), ['typed in C']);
  // Asked once more at the end, because a late answer for C or A could have pulled the page back
  // after B was first shown.
  assert.equal(await textOf(page, action('shell.project-switcher')), 'B');
  await page.close();
});

test('a canvas that belongs to no project is opened from the sidebar', async () => {
  const initialDocument = { version: 1, title: 'alone', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'ungrouped', initialDocument });
  const page = await setup.open();
  await press(page, '[aria-label="展开未分组"]');
  await press(page, '::-p-xpath(//section[.//span="未分组"]//li//button)');
  // The tab remembers its open project in sessionStorage, which tells that the click opened this
  // one and not the project shown at the start.
  await page.waitForFunction(() => sessionStorage.getItem('quillion:active-project') === 'ungrouped');
  await until(() => isSaved(page), 'the open canvas');
  await page.waitForSelector('[aria-current="page"]');
  await page.close();
});

test('by keyboard, a long list of projects is one stop on the way to the canvas', async () => {
  const page = await setup.open({ search: '?project=A' });
  // Names the focused element by its action id or, where it has none, by its text. That is why the
  // row of the project is later recognised as plain "A".
  const focused = () =>
    page.evaluate(
      () => (document.activeElement as HTMLElement).dataset.actionUiId ?? document.activeElement!.textContent,
    );
  await page.waitForSelector('.sidebar-row[data-current]');
  let stops = 0;
  // If the fourth Tab reaches the switcher, stops is 4. If it is not reached at all, the loop ends
  // at 20 and the assertion below reports the count instead of the test running on without end.
  for (; stops < 20 && (await focused()) !== 'shell.project-switcher'; stops += 1) {
    await page.keyboard.press('Tab');
  }
  assert.ok(stops < 15, `${stops} stops`);
  await page.focus(action('shell.sidebar.canvas.A'));
  await page.keyboard.press('ArrowUp');
  assert.equal(await focused(), 'A');
  // Folds the project whose row has the focus; its canvas then leaves the list, and hidden is
  // satisfied by an element that is gone as well as by one that is not visible.
  await page.keyboard.press('ArrowLeft');
  await page.waitForSelector(action('shell.sidebar.canvas.A'), { hidden: true });
  await page.close();
});

/** A save that goes out with the former session is still on its way when the tab gets the next one. */
async function holdRetry(page: Page): Promise<void> {
  await page.evaluate(() => {
    const send = window.fetch;
    // Counts saves answered with 401. At 0 they pass; at 1 the next one is marked as held and
    // waits for a hashchange. If that one is refused too, the count is 2 and later saves pass
    // again.
    let refused = 0;
    window.fetch = async (...request) => {
      const isSave = String(request[0]).includes('/canvas/patch');
      if (isSave && refused === 1) {
        document.documentElement.dataset.retry = 'held';
        await new Promise((go) => addEventListener('hashchange', go, { once: true }));
      }
      // While the server is down this rejects and the line below is not reached, so a lost
      // connection does not count as a refusal.
      const answer = await send(...request);
      if (isSave && answer.status === 401) refused += 1;
      return answer;
    };
  });
}

test('the page catches up with a server that went away, without being loaded again', async () => {
  const page = await setup.open({ search: '', look: { theme: 'light', language: 'en' } });
  await switchTo(page, 'A');
  await isInProject(page, 'A');
  await until(() => isSaved(page), 'A to be ready');
  // A mark on the window is lost with any new load of the page. It is looked for near the end of
  // the test.
  await page.evaluate(() => Object.assign(window, { isSamePage: true }));
  await setup.stopServer();
  await write(page, 'written alone');
  await save(page);
  await page.waitForSelector('[data-storage="error"]');
  const notice = await textOf(page, '.authority-notice');
  assert.equal(notice, 'Projects can’t be reached now. Try again in a moment.');

  // Put in place while the server is still away, so that the first refusal by the new one is
  // already counted.
  await holdRetry(page);
  await setup.startServer();
  const node = { id: 'n', type: 'text', position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
  const data = { title: '', text: 'from elsewhere' };
  // The stored project moves on while the page still has an unsaved text. Both changes have to
  // survive the save that follows.
  await setup.edit('/api/canvas/add-node', { node: { ...node, data } }, 'A');
  await page.waitForSelector('[data-retry="held"]');
  // A change of address after the # fires hashchange, which lets the held save go, and does not
  // load the page anew; the mark set above proves the latter.
  await page.goto(setup.sessionAddress());
  await until(async () => (await texts('A')).includes('written alone'), 'the text in the store');
  // Sorted, since the order of the two nodes does not matter. Comparing the whole list also shows
  // that the repeated save did not store the text twice.
  assert.deepEqual((await texts('A')).sort(), ['from elsewhere', 'written alone']);
  await page.waitForFunction(() =>
    document.querySelector('.native-canvas')?.textContent?.includes('from elsewhere'),
  );
  assert.equal(await page.evaluate(() => 'isSamePage' in window), true);
  assert.equal(page.url(), `${setup.origin}/`);
  await until(() => isSaved(page), 'everything saved');
  // The address is bare again by now, so this load has to get in without the session address.
  await page.reload();
  await page.waitForSelector('[data-storage="ready"]');
  await page.close();
});

/** Once the page has followed its window. The canvas itself goes on beyond its edges. */
async function isFaultless(page: Page, canvas: RegExp, look: string): Promise<void> {
  // The pattern excuses clipped elements, not texts of low contrast. It must not carry the g flag,
  // with which test would remember its position from one string to the next.
  const faults = async () => [
    ...(await page.evaluate(clippedElements)).filter((fault) => !canvas.test(fault)),
    ...(await page.evaluate(lowContrastTexts)),
  ];
  await until(async () => (await faults()).length === 0, `a page without faults: ${look}`, faults);
}

test('everything can be read and nothing is cut off, in any theme, language and size', async () => {
  const projects = (await setup.request('/api/projects')) as ProjectSummary[];
  // Rests on the projects made by the tests above. The check wants a filled list, as an empty one
  // would have few names to cut off.
  assert.ok(projects.length > 3);
  // Two looks are enough to cover both themes and both languages; the four combinations are not
  // all tried.
  for (const look of [
    { theme: 'light', language: 'en' },
    { theme: 'dark', language: 'zh' },
  ]) {
    const page = await setup.open({ look, search: '?project=B', viewport: { width: 800, height: 600 } });
    // Its sidebar is folded, which otherwise asks for the names.
    await page.waitForSelector(`${action('shell.canvas-title')}:enabled`);
    for (const [width, height] of [
      [1920, 1080],
      [1280, 720],
      [800, 600],
      [600, 600],
    ] as const) {
      await page.setViewport({ width, height });
      // The new size reaches the page a little later. Measured at once, the faults could be those
      // of the former width.
      await page.waitForFunction((wanted) => innerWidth === wanted, {}, width);
      await isFaultless(page, /native-canvas/, `${look.theme} ${width}`);
    }
    await page.close();
  }
});

test('each page of the settings can be read, in any theme, language and size', async () => {
  for (const look of [
    { theme: 'light', language: 'en' },
    { theme: 'dark', language: 'zh' },
  ]) {
    const page = await setup.open({ look });
    await page.keyboard.down('Control');
    await page.keyboard.press(',');
    await page.keyboard.up('Control');
    await page.waitForSelector('.settings-section');
    // Collects the ids as strings before the first click, so the loop does not hold elements that
    // the page may replace when a section opens.
    const sections = await page.$$eval('.settings-section', (all) =>
      all.map((section) => section.getAttribute('data-action-ui-id')!),
    );
    for (const section of sections) {
      await page.locator(action(section)).click();
      for (const width of [1280, 600]) {
        await page.setViewport({ width, height: 640 });
        await page.waitForFunction((wanted) => innerWidth === wanted, {}, width);
        await isFaultless(page, /native-canvas|canvas-view/, `${section} ${look.theme} ${width}`);
      }
    }
    await takeShot(page, `narrow-${look.theme}`);
    await page.close();
  }
});

test('buttons and keys move the view of the canvas', async () => {
  const initialDocument = { version: 1, title: 'view', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'view', initialDocument });
  const page = await setup.open({ search: '?project=view' });
  await write(page, '看得见');
  // Leaves the text field. The buttons below are clicked by script, which does not take the focus
  // away, so the f further down could otherwise be typed into the text.
  await page.keyboard.press('Escape');
  // The button shows a percentage; parseInt stops at the sign, so "120%" gives 120.
  const zoom = () =>
    page.$eval('.canvas-zoom-trigger', ({ textContent }) => Number.parseInt(textContent!, 10));
  // Compares left and right edges with those of the viewport; a card above or below it would still
  // count as in.
  const isIn = () =>
    page.$eval('.native-canvas-active', (card) => {
      const { left, right } = card.getBoundingClientRect();
      const view = card.closest('#canvas-viewport')!.getBoundingClientRect();
      return left >= view.left && right <= view.right;
    });
  const before = await zoom();
  await press(page, '[aria-label="放大"]');
  // One press multiplies the zoom by 1.2 and the label is rounded: 100 becomes 120, and 48 becomes
  // 58.
  await until(async () => (await zoom()) === Math.round(before * 1.2), 'a closer view');
  await press(page, '.canvas-zoom-trigger');
  await press(
    page,
    '::-p-xpath(//*[@role="menuitemcheckbox" or @role="menuitemradio" or @role="menuitem"][contains(., "200%")])',
  );
  await until(async () => (await zoom()) === 200, 'the chosen zoom');
  await press(page, '[aria-label="适应全部节点"]');
  // Starting from 200, the zoom has to come back to 100 or less. Both conditions are asked
  // together, as the view may still be moving.
  await until(async () => (await zoom()) <= 100 && (await isIn()), 'the whole canvas');
  await press(page, '[aria-label="缩小"]');
  await page.keyboard.press('f');
  await until(isIn, 'the node');
  await page.close();
});

test('on a slow processor the outlines of the window are there first, and nothing in it moves while it starts', async () => {
  const chat = () => localStorage.setItem('quillion.workspace.layout.v1', 'board-conversation');
  // Its outlines are those of the last time.
  await (await setup.open({ search: '?project=view', watch: chat })).close();
  const page = await setup.open({ search: '?project=view', slowedBy: 4, watch: watchStart });
  // By the time the card is there, the stage has been drawn, so its real place can be compared
  // with the outline noted earlier.
  await page.waitForSelector('.native-canvas-active');
  const { moved, outline, stage } = await page.evaluate(() => {
    const { left, top } = document.querySelector('.workspace-stage')!.getBoundingClientRect();
    const { moved, outline } = window as unknown as Start;
    return { moved, outline, stage: [left, top] };
  });
  assert.deepEqual(moved, []);
  // The outline drawn before the application and the finished stage must begin at exactly the same
  // left and top, without tolerance.
  assert.deepEqual(outline, stage);
  await page.close();
});

interface LayoutShift extends PerformanceEntry {
  /**
   * The node is null when the element has since left the document, so the report below reads its
   * text with care.
   */
  sources: { node: Node | null; previousRect: DOMRect; currentRect: DOMRect }[];
}

interface Start {
  moved: string[];
  /** Where the outline of the stage begins, before the application has drawn anything. */
  outline: number[];
}

/**
 * Runs inside the page, so it can use nothing from this module but types, which are gone by then.
 * What it finds is left on the window for the test to read.
 */
function watchStart(): void {
  const start: Start = { moved: [], outline: [] };
  // Copies the two references: pushing to start.moved also shows on the window, since it is the
  // same array. The outline is replaced as a whole, and so has to be set on the window itself.
  Object.assign(window, start);
  // With buffered set, shifts from before the observer was registered are reported too.
  new PerformanceObserver((list) => {
    for (const { sources } of list.getEntries() as LayoutShift[]) {
      for (const { node, previousRect: from, currentRect: to } of sources) {
        start.moved.push(`${node?.textContent}: ${from.x} ${from.y} to ${to.x} ${to.y}`);
      }
    }
  }).observe({ type: 'layout-shift', buffered: true });
  // Measures in every frame while #root has no children and stops as soon as something is drawn
  // into it, so the last outline before that remains. If the root is filled before the first look,
  // the list stays empty and the comparison fails.
  const look = () => {
    const root = document.querySelector('#root:empty');
    if (!root) return;
    const { left, top } = getComputedStyle(root, '::before');
    // Computed lengths come as text in pixels; parseFloat makes 240 of "240px".
    (window as unknown as Start).outline = [left, top].map(Number.parseFloat);
    requestAnimationFrame(look);
  };
  // The first change of state comes when the markup has been parsed, so #root can be found by
  // then. Looking once at the very start would find nothing and not try again.
  document.addEventListener('readystatechange', look, { once: true });
}
