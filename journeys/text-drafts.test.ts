// A text that is being typed survives the sudden end of the browser, before any save.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'puppeteer-core';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openHiddenBrowser } from '../scripts/hidden-browser.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { isDraftKept } from './kept-draft.ts';
import { removeFolder } from './remove-folder.ts';
import { PATIENCE_MS, until } from './until.ts';
import { watchPage } from './watched-page.ts';

/**
 * All browsers of these tests share this profile folder. It is how a draft outlives the browser it
 * was typed in.
 */
const userDataDir = mkdtempSync(join(tmpdir(), 'fabrio-drafts-'));
let setup: BrowserSetup;
/**
 * Holds the latest browser only. Ending it suddenly and cleaning up both act on this one.
 */
let browser: Browser;
before(async () => {
  setup = await openBrowserSetup();
  const node = { id: 'n', type: 'text', position: { x: 0, y: 0 }, size: { width: 400, height: 260 } };
  const nodes = [{ ...node, data: { title: '', text: 'stored' } }];
  const initialDocument = { version: 1, title: 'Film', nodes, edges: [] };
  await setup.request('/api/projects', { projectId: 'film', initialDocument });
});
// The browser goes first, since it uses the folder that is removed last. Either may be unset if
// the preparation failed.
after(async () => {
  await browser?.close();
  await setup?.close();
  removeFolder(userDataDir);
});

/**
 * Starts a new browser on the same folder, so the one before has to be closed or killed by then.
 */
async function openPage(): Promise<Page> {
  browser = await openHiddenBrowser({ userDataDir });
  return openWindow();
}
/**
 * A further window of the running browser, which shares its storage with the windows already open.
 */
async function openWindow(): Promise<Page> {
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  await watchPage(page);
  // The query has to stand before the hash, or it would count as part of the fragment: "/#x"
  // becomes "/?project=film#x".
  await page.goto(setup.sessionAddress().replace('/#', '/?project=film#'));
  await page.waitForSelector('[data-storage="ready"]');
  return page;
}
/**
 * SIGKILL can't be handled, so the browser gets no chance to save anything on its way out. Waiting
 * for the exit leaves the folder free for the next one.
 */
async function endSuddenly(): Promise<void> {
  const process = browser.process()!;
  process.kill('SIGKILL');
  await once(process, 'exit');
}
/**
 * A double click turns the card into a text field. The words are expected at the end of what is
 * there, as the later comparisons show.
 */
async function type(page: Page, text: string): Promise<void> {
  const card = await page.waitForSelector('.text-card-text');
  await card!.click({ count: 2 });
  await page.waitForSelector('textarea.text-card-text');
  await page.keyboard.type(text);
  await page.waitForSelector('[data-storage="draft"]');
  await isDraftKept(page, text);
}
const stored = async () => (await setup.request('/api/projects/film')) as ProjectSnapshot;
const storedText = async () => (await stored()).document.nodes[0]!.data.text;

test('what was typed is back in its card, and saved', async () => {
  await type(await openPage(), ' and typed');
  // The project still has the old text, so the words that come back later can only be from the
  // draft.
  assert.equal(await storedText(), 'stored');
  await endSuddenly();
  const page = await openPage();
  await until(async () => (await storedText()) === 'stored and typed', 'the text in the store');
  await page.waitForSelector('::-p-text(stored and typed)');
  // Leaves a second draft behind on purpose: the next test begins with it.
  await type(page, ', more');
  await endSuddenly();
});

test('a text that was changed meanwhile stays until the user decides', async () => {
  const change = ({ nodes: [node] }: CanvasDocument) => ({
    nodeId: node!.id,
    patch: { data: { ...node!.data, text: 'theirs' } },
  });
  // Changes the text while no browser runs, so the draft of the last test now rests on a text that
  // is no longer there.
  await setup.edit('/api/canvas/update-node', change, 'film');
  const page = await openPage();
  const restore = await page.waitForSelector('.text-card-message button');
  assert.equal(await storedText(), 'theirs');
  await restore!.evaluate((button) => (button as HTMLElement).click());
  // The draft replaces the other text as a whole; the two are not merged.
  await until(async () => (await storedText()) === 'stored and typed, more', 'the text in the store');
  await page.waitForSelector('.text-card-message', { hidden: true });
});

test('what two windows typed into one text at the same time is there after both have ended', async () => {
  // The browser of the last test still runs and holds the folder.
  await browser.close();
  const first = await openPage();
  const second = await openWindow();
  const before = await storedText();
  for (const [page, words] of [
    [first, ' first'],
    [second, ' second'],
  ] as const) {
    // As on two screens: neither window takes the other one for left.
    await page.emulateFocusedPage(true);
    await type(page, words);
  }
  assert.equal(await storedText(), before);
  await endSuddenly();
  const page = await openPage();
  // Opening the page stores one of the two drafts by itself. Which one isn't fixed, so the test
  // waits for any change and remembers what came.
  await until(async () => (await storedText()) !== before, 'the text of one window');
  const back = await storedText();
  const restore = await page.waitForSelector('.text-card-message button');
  await restore!.evaluate((button) => (button as HTMLElement).click());
  await until(async () => (await storedText()) !== back, 'the text of the other window');
  // Sorted, as either window may come first. Both texts grow from the same beginning, and neither
  // contains the words of the other.
  assert.deepEqual([back, await storedText()].sort(), [`${before} first`, `${before} second`]);
});
