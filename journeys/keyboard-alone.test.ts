// An hour's work without a mouse: text, picture, link, tools, table, search and settings.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { ElementHandle, KeyInput } from 'puppeteer-core';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, fileDialog } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Works through a canvas almost wholly by key presses and checks in the backend's stored project
 * what came of them. The helper `go` carries the rest: it repeats one key until a wanted control
 * has the focus, and `add`, `addMedium` and `fill` use it to place cards and give them files. The
 * tests share one page and one project and run in order, so each meets the cards and the focus
 * that the ones before it left.
 */
const media = createTestMedia({ after });
const { setup, page } = await browserCanvas({ after });

/**
 * Asks the backend anew at each call, so a wait built on it sees what is stored, not what the page
 * merely shows.
 */
const document = async () => ((await setup.request('/api/projects/default')) as ProjectSnapshot).document;
/**
 * Finds the first stored node of a type, or undefined while there is none.
 */
const nodeOf = async (type: string) => (await document()).nodes.find((node) => node.type === type);
/**
 * Matches only when the card itself has the focus, not when a field or a tool within it has.
 */
const card = (type: string) => `.native-canvas-active[data-node-type="${type}"]:focus`;

/** Past all tools of all cards. */
const MOST_STEPS = 200;
/**
 * How long one press may take to move the focus before `go` presses again. A dead key costs this
 * much per step.
 */
const PRESS_AGAIN_MS = 5000;

/**
 * Holds down all keys but the last while the last is pressed, then lets them go: for Control and k
 * that is Control down, k, Control up. It needs at least one key.
 */
async function press(...keys: KeyInput[]): Promise<void> {
  for (const key of keys.slice(0, -1)) await page.keyboard.down(key);
  await page.keyboard.press(keys.at(-1)!);
  for (const key of keys.slice(0, -1)) await page.keyboard.up(key);
}
/** What belongs to the place where one is now comes with the next frames. */
const drawn = () =>
  page.evaluate(() => new Promise((next) => requestAnimationFrame(() => requestAnimationFrame(next))));
/** Goes on until the control has the focus, as people do who see where they are. */
async function go(key: KeyInput, selector: string): Promise<void> {
  for (let step = 0; step < MOST_STEPS; step += 1) {
    // Taken before the press, because the focus may move at once. Taken later, the new element
    // would pass for the old one and the wait would run out.
    const before = await page.evaluateHandle(() => window.document.activeElement);
    await press(key);
    // A card out of sight comes into it first; meanwhile the focus stays where it was, or on the canvas around the cards.
    // Where a key leads nowhere, because what had the focus was just replaced, one presses it again.
    const hasMoved = page.waitForFunction(
      (last) => {
        // Read from `window`, since in this module the bare name `document` is the helper that
        // asks the backend.
        const { activeElement: now } = window.document;
        const isOnTheWay = now?.matches('.native-canvas:has(.native-canvas-active)');
        return now !== last && !isOnTheWay;
      },
      { timeout: PRESS_AGAIN_MS },
      before,
    );
    // A wait that runs out is no failure here: the next round presses the key again.
    await hasMoved.catch(() => {});
    await drawn();
    // Looked at only after a press, so a control that has the focus already is left first and must
    // be reached again.
    if (await page.$(`${selector}:focus`)) return;
  }
  assert.fail(`${key} leads nowhere near ${selector}`);
}
/**
 * Chooses a kind from the menu for new nodes. Where the focus lands afterwards depends on the
 * kind, so callers wait for it themselves.
 */
async function add(kind: string): Promise<void> {
  // From a tool to its card, and from the card to the rest of the page.
  for (let times = 0; times < 2; times += 1) {
    await press('Escape');
    await drawn();
  }
  await go('Tab', action('canvas.add-node-menu'));
  await press('Enter');
  await page.waitForSelector('[role="menuitem"]:focus');
  await go('ArrowDown', action(`canvas.add.${kind}`));
  await press('Enter');
}
/** What is typed right after says what the card should show; Escape leads to the card. */
async function addMedium(kind: string): Promise<ElementHandle> {
  await add(kind);
  await page.waitForSelector('.node-composer textarea:focus');
  await press('Escape');
  return (await page.waitForSelector(card(kind)))!;
}
/**
 * Uploads through the card's own control and waits until the stored node names its asset. As
 * `nodeOf` finds the first node of a kind, this fits only the first card of that kind.
 */
async function fill(kind: string, file: string): Promise<void> {
  await addMedium(kind);
  await go('Tab', `${action('canvas.placeholder-upload')}`);
  const chooser = await fileDialog(page, () => press('Enter'));
  await chooser.accept([file]);
  await until(async () => (await nodeOf(kind))?.data.assetId, `the ${kind}`);
}

test('a text and a picture are made and linked', async () => {
  await add('text');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Dawn over the harbour');
  await press('Escape');
  await fill('image', media.picture('dawn.png', 'color=orange:s=64x36'));

  await press('Escape');
  await page.focus('.native-canvas');
  await press('Home');
  await page.waitForSelector(card('text'));
  // The link takes this key twice, once on each card. The waits between make sure that the right
  // card has the focus when it comes.
  await press('l');
  await press('PageDown');
  await page.waitForSelector(card('image'));
  await press('l');
  const isLinked = async () => (await document()).edges.length === 1;
  await until(isLinked, 'the link');
});

test('a film gets another size by its tool', async () => {
  await fill('video', media.film('film.mp4'));
  await go('Tab', action('canvas.video-node.more'));
  await press('Enter');
  await go('Tab', action('canvas.video-node.tool-resize'));
  await press('Enter');
  await page.waitForSelector(`${action('canvas.video-tool.resize.size')}:focus`);
  await press('Enter');
  await page.waitForSelector('[role="option"]:focus');
  // Goes to the first size whatever was chosen before, so the test depends on no preset.
  await press('Home');
  await press('Enter');
  await go('Tab', action('canvas.video-tool.resize.apply'));
  await press('Enter');
  const films = async () => (await document()).nodes.filter(({ type }) => type === 'video');
  // The tool leaves the original and adds a second node, so one film before becomes two after.
  await until(async () => (await films()).length === 2, 'the smaller film');
});

test('who is at a tool when its film comes in goes on there', async () => {
  // The finished film's data serves again as the film that comes in later. Without `editorTool`
  // the patch says nothing about an open tool.
  const { editorTool: _, ...data } = (await nodeOf('video'))!.data;
  const empty = await addMedium('video');
  // The id comes from the card, because `nodeOf` would find the older film.
  const nodeId = await empty.evaluate((each) => (each as HTMLElement).dataset.nodeId!);
  await go('Tab', action('canvas.video-node.more'));
  await press('Enter');
  await go('Tab', action('canvas.video-node.tool-resize'));
  // The card is on the page before it is stored, and the edit below needs a stored node.
  await until(async () => (await document()).nodes.some(({ id }) => id === nodeId), 'the stored card');
  await setup.edit('/api/canvas/update-node', { nodeId, patch: { data } });
  await page.waitForSelector(`[data-node-id="${nodeId}"] video`);
  // No step leads back to the tool, so this key opens it only if the focus outlived the change
  // from empty card to film.
  await press('Enter');
  await page.waitForSelector(`${action('canvas.video-tool.resize.size')}:focus`);
  await press('Escape');
});

test('a table is filled cell by cell', async () => {
  await add('table');
  await page.waitForSelector('.table-grid input:focus');
  for (const text of ['Shot', 'Length', 'Dawn', '4', 'Dusk']) {
    await page.keyboard.type(text);
    await press('Tab');
  }
  await press('Escape');
  // The last Tab led to the cell beside Dusk, so this goes up to the 4, which the 5 then replaces.
  // Each Enter goes one row down: 6 lands beside Dusk and 7 in a new row.
  await press('ArrowUp');
  await page.keyboard.type('5');
  for (const text of ['6', '7']) {
    await press('Enter');
    await page.keyboard.type(text);
  }
  await press('Enter');
  await press('Escape');
  const rows = async () => JSON.stringify((await nodeOf('table'))?.data.rows);
  // Shot and Length are headings and not among the rows. The empty last row comes from the Enter
  // after the 7.
  const written = '[["Dawn","5"],["Dusk","6"],["","7"],["",""]]';
  await until(async () => (await rows()) === written, 'the rows', rows);
  // The keys of a cell delete no card.
  await press('Delete');
  await until(async () => (await rows()) === written, 'the rows', rows);
  await press('Escape');
  await page.waitForSelector(card('table'));
});

test('search and settings open where one goes on, and letters stay in them', async () => {
  const zoom = () => page.$eval('.canvas-zoom-trigger', ({ textContent }) => textContent);
  const before = await zoom();
  await press('Control', 'k');
  const field = await page.waitForSelector('[role="dialog"] input:focus');
  await page.keyboard.type('h f v');
  assert.equal(await (field as ElementHandle<HTMLInputElement>).evaluate(({ value }) => value), 'h f v');
  // An unchanged zoom shows that the letters typed into the search did not reach the canvas as its
  // keys.
  assert.equal(await zoom(), before);
  await press('Escape');
  await press('Control', ',');
  await page.waitForSelector(`${action('settings-general')}:focus`);
  await go('Tab', action('settings-save'));
  await press('Enter');
  await page.waitForSelector(`${action('settings-save')}[aria-current]`);
  await press('Escape');
  await page.waitForSelector('[role="dialog"]', { hidden: true });
});
