// What people do on a canvas all day: write, take back, look at versions, go from one canvas to the next.
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { unzipSync } from 'fflate';
import type { BoundingBox, Page } from 'puppeteer-core';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action, card, fileDialog } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Passing the runner's own `after` lets the helper tie its cleanup to the end of these tests. Its
 * folder also takes the archive that the group download puts on disk.
 */
const media = createTestMedia({ after });
/**
 * Filled by the `before` hook, so the helpers below may use it from inside a test but not while
 * the module is still loading.
 */
let setup: BrowserSetup;
before(async () => {
  setup = await openBrowserSetup({ hearsRequests: true });
});
// If opening the browser fails, `setup` is still undefined here; the optional call keeps that
// first error from being followed by a second one.
after(() => setup?.close());

/**
 * `more` is spread last and replaces whole fields instead of merging them. A group that passes its
 * own `data` therefore has neither `text` nor `status`, and the text argument is lost, which is
 * why groups pass an empty one.
 */
const textNode = (id: string, x: number, text: string, more: Partial<CanvasNode> = {}): CanvasNode => ({
  id,
  type: 'text',
  position: { x, y: 0 },
  size: { width: 350, height: 300 },
  data: { title: id, text, status: 'ready' },
  ...more,
});

/**
 * The project is stored through the API before the page opens, so its nodes are there from the
 * first load. The id serves as the title too. The tests share one server, so each takes ids of its
 * own.
 */
async function openProject(projectId: string, nodes: CanvasNode[]): Promise<Page> {
  const initialDocument = { version: 1, title: projectId, nodes, edges: [] };
  await setup.request('/api/projects', { projectId, initialDocument });
  const page = await setup.open({ search: `?project=${projectId}`, inPrivate: true });
  // Returning earlier would let a test click and type before the page has its stored work.
  await page.waitForSelector('[data-storage="ready"]');
  // A browser asks before it loads a page anew whose first sizes are still on their way.
  page.on('dialog', (dialog) => void dialog.accept());
  return page;
}
/**
 * Asks the server and not the page, so a match proves that an edit was really saved. Saving lags
 * behind typing, so callers poll this with `until`. Nodes come in document order, and callers pick
 * them by index.
 */
const stored = async (projectId: string) =>
  ((await setup.request(`/api/projects/${projectId}`)) as ProjectSnapshot).document.nodes;
/**
 * The element that shows a text outside of writing carries the same class, so the tag name is what
 * tells an open text from a closed one.
 */
const field = 'textarea.text-card-text';

/**
 * Double-clicks the shown text and waits until the textarea has the focus, since keys sent sooner
 * would go to the canvas. `End` then puts the caret behind the line, so typing ' breaks' into
 * 'Dawn' gives 'Dawn breaks'.
 */
async function openText(page: Page, id: string): Promise<void> {
  await (await page.waitForSelector(`${card(id)} .text-card-text`))!.click({ count: 2 });
  await page.waitForSelector(`${card(id)} ${field}:focus`);
  await page.keyboard.press('End');
}
/**
 * Holds down all keys but the last, taps the last, then lets the others go: 'Control', 'Shift',
 * 'z' becomes one chord. With a single key both loops are empty and it is a plain press. At least
 * one key is needed.
 */
async function press(page: Page, ...keys: Parameters<Page['keyboard']['press']>[0][]): Promise<void> {
  for (const key of keys.slice(0, -1)) await page.keyboard.down(key);
  await page.keyboard.press(keys.at(-1)!);
  for (const key of keys.slice(0, -1)) await page.keyboard.up(key);
}

test('In a text the right button brings its own menu, and a step back takes what was typed in one go', async () => {
  const page = await openProject('writing', [textNode('a', 0, 'Dawn')]);
  await openText(page, 'a');
  await page.keyboard.type(' over the harbour');
  await (await page.$(field))!.click({ button: 'right' });
  // The canvas draws its menus with this role, so finding none means the right click was left to
  // the browser.
  assert.equal(await page.$('[role="menu"]'), null);
  // The `:focus` in the selector makes this throw if the right click or the step back took the
  // caret out of the text.
  const written = () => page.$eval(`${field}:focus`, (area) => (area as HTMLTextAreaElement).value);
  assert.equal(await written(), 'Dawn over the harbour');
  // The words went in as separate key presses, yet a single step back has to remove the whole run
  // and stop at the stored 'Dawn'.
  await press(page, 'Control', 'z');
  assert.equal(await written(), 'Dawn');
  await page.close();
});

test('A card that holds a whole book lays out no more of it than it shows', async () => {
  const page = await openProject('book', [textNode('a', 0, 'Dawn over the harbour. '.repeat(20_000))]);
  const preview = await page.waitForSelector(`${card('a')} .text-card-preview`);
  const { letters, isFull } = await preview!.evaluate((box) => ({
    letters: box.textContent.length,
    isFull: box.scrollHeight > box.clientHeight,
  }));
  // The text has 23 × 20,000 = 460,000 letters, of which fewer than 50,000 may be in the preview.
  // The overflow check guards the other side: a preview cut so short that it left the card partly
  // blank would fail.
  assert.ok(isFull && letters < 50_000, `${letters} letters`);
  await page.close();
});

test('A long text that is written further opens at its end, where the caret is', async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index + 1}`);
  const page = await openProject('long', [textNode('a', 0, lines.join('\n'))]);
  // Selecting the card by its header brings up the tools without opening the text, so the next
  // click tests the edit tool and not a double click.
  await page.locator(`${card('a')} .node-card-header`).click();
  await page.locator('[data-action-ui-id="canvas.text-node.tool-edit"]').click();
  const area = await page.waitForSelector(`${field}:focus`);
  // Pixels of text below the visible part. With a scroll height of 6000, a client height of 300
  // and a scroll top of 5700 nothing is hidden; opened at the top, the same text would hide 5700.
  const hidden = () => area!.evaluate((each) => each.scrollHeight - each.clientHeight - each.scrollTop);
  await until(async () => (await hidden()) < 40, 'the last line', hidden);
  await page.close();
});

test('Leaving a text stores it in its card and in its versions by one write', async () => {
  const page = await openProject('leaving', [textNode('a', 0, 'Dawn')]);
  await openText(page, 'a');
  await page.keyboard.type(' breaks');
  let isWritten = false;
  // From here on a request waits until the listener either continues or aborts it, so both
  // branches below must answer.
  await page.setRequestInterception(true);
  page.on('request', (request) => {
    // Requests about the text itself pass even after the first write. What gets cut off is a
    // separate later write of the canvas: if the card depended on one, its stored text would stay
    // 'Dawn'.
    const isText = request.url().includes('text-document');
    // Nothing after the first write arrives: the browser is gone.
    if (isWritten && !isText && request.method() !== 'GET') void request.abort();
    else void request.continue();
    // Set after the decision above, so the write that raises the flag is itself let through.
    isWritten ||= request.url().endsWith('/text-document/write');
  });
  await page.keyboard.press('Escape');
  await until(async () => (await stored('leaving'))[0]!.data.text === 'Dawn breaks', 'the text of the card');
  await page.close();
});

test('Who writes in a text while somebody else changes it finds the words of both', async () => {
  const page = await openProject('both', [textNode('a', 0, 'Dawn')]);
  await openText(page, 'a');
  await page.keyboard.type(' breaks');
  // Built with `textNode` so that the patch carries a complete `data` object, with 'Dusk' in place
  // of the stored 'Dawn'.
  const theirs = { nodeId: 'a', patch: { data: { ...textNode('a', 0, 'Dusk').data } } };
  // Comes while ' breaks' is typed but the text is still open, so the page holds words that the
  // server has not seen.
  await setup.edit('/api/canvas/update-node', theirs, 'both');
  const offer = `${card('a')} .text-card-message[role="status"]`;
  await page.waitForSelector(offer);
  // Leaving the text stores the typed words over 'Dusk'. The other version must then live on in
  // the offer, from which the next click brings it back.
  await page.keyboard.press('Escape');
  const text = async () => (await stored('both'))[0]!.data.text;
  await until(async () => (await text()) === 'Dawn breaks', 'what was typed');
  await page.locator(`${offer} ::-p-text(恢复)`).click();
  await until(async () => (await text()) === 'Dusk', 'what the other wrote');
  // Once taken, the offer must go, or it would invite people to restore what is already there.
  await page.waitForSelector(offer, { hidden: true });
  await page.close();
});

test('Two people who move cards of one group at the same moment both go on working', async () => {
  const group = { title: 'Scenes', color: 'ivory', collapsed: false };
  const page = await openProject('shared', [
    textNode('g', 0, '', { type: 'group', data: group }),
    textNode('a', 0, 'Dawn', { parentId: 'g' }),
    textNode('b', 400, 'Dusk', { parentId: 'g' }),
  ]);
  // A private page of its own, so the two people share the project on the server but no browser
  // state.
  const other = await setup.open({ search: '?project=shared', inPrivate: true });
  const hands = [
    [page, 'a', 60],
    [other, 'b', 90],
  ] as const;
  // Both cards are picked up and dragged before either is dropped. The buttons are still down when
  // the loop ends, so the two drops can be made to coincide.
  for (const [each, id, dy] of hands) {
    const { x, y } = (await (await each.waitForSelector(card(id)))!.boundingBox())!;
    await each.mouse.move(x + 60, y + 6);
    await each.mouse.down();
    // Several small moves make this a drag; one jump might look like a click with a shaky hand.
    await each.mouse.move(x + 60, y + 6 + dy, { steps: 4 });
  }
  // Letting go together makes the two saves compete for the same document.
  await Promise.all(hands.map(([each]) => each.mouse.up()));
  // Skips the group at index 0. Both cards began at y 0, so a save that overwrote the other
  // person's would leave one of them there and the wait would run out.
  const isMoved = async () => (await stored('shared')).slice(1).every(({ position }) => position.y > 0);
  await until(isMoved, 'both cards in their new places');
  // The page that came second in the race must still be able to save, which a fresh edit on it
  // shows.
  await openText(other, 'b');
  await other.keyboard.type(' falls');
  await other.keyboard.press('Escape');
  await until(async () => (await stored('shared'))[2]!.data.text === 'Dusk falls', 'what was written after');
  await Promise.all(hands.map(([each]) => each.close()));
});

test('An older version takes the place of new words only after these are a version too', async () => {
  const page = await openProject('versions', [textNode('a', 0, 'first')]);
  for (const words of [' second', ' third']) {
    await openText(page, 'a');
    await page.keyboard.type(words);
    await page.keyboard.press('Escape');
    // The page has to show the new words before the next round opens the text again, so that the
    // two edits become two versions.
    await page.waitForSelector(`${card('a')} ::-p-text(${words.trim()})`);
  }
  await page.locator('[data-action-ui-id="canvas.text-node.tool-versions"]').click();
  const area = await page.waitForSelector('.text-document-input');
  await area!.type(' fourth');
  // The list runs from new to old, so the second row is the older of the two texts left by the
  // loop. `:enabled` holds the click back until restoring is possible.
  await page.locator('.text-version:nth-child(2) .text-version-restore:enabled').click();
  await page.waitForSelector('.text-version:nth-child(4)');
  const versions = (await setup.request('/api/projects/text-document/versions', {
    projectId: 'versions',
    documentId: 'text-document:a',
  })) as { versions: { version: number; origin: string }[] };
  // Newest first: the restore, then the words with ' fourth' that were kept just before it, then
  // the two edits of the loop. Were the unsaved words dropped, there would be three entries and no
  // fourth row to wait for.
  assert.deepEqual(
    versions.versions.map(({ origin }) => origin),
    ['restore', 'manual', 'manual', 'manual'],
  );
  // Asking to delete and then cancelling must leave the count at four.
  await (await page.$('.text-version:nth-child(3) [aria-label^="删除版本"]'))!.click();
  await page.locator('[role="alertdialog"] ::-p-text(取消)').click();
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });
  assert.equal((await page.$$('.text-version')).length, 4);
  await page.close();
});

test('A small card opens for writing, selected or not, and what is typed goes into it', async () => {
  // The distance of 4000 is what forces a view of both cards to zoom out so far that they are
  // drawn without being mounted.
  const page = await openProject('small', [textNode('a', 0, 'far'), textNode('b', 4000, 'away')]);
  await (await page.waitForSelector('.native-canvas'))!.focus();
  // Runs inside the page, so it can use nothing from this file's scope. True once no active card
  // is left except those marked as retained.
  const isDrawn = () =>
    document.querySelectorAll('.native-canvas-active:not([data-native-retained-card])').length === 0;
  for (const isSelected of [false, true]) {
    // Both are in sight at a zoom at which no card is mounted, but the one that is selected.
    await press(page, 'Escape');
    await press(page, 'f');
    await page.waitForFunction(isDrawn);
    await press(page, 'Home');
    // Measured while the card is selected and hence mounted. After the Escape below there is no
    // element left to measure, and the click relies on these coordinates.
    const { x, y } = (await (await page.waitForSelector(`${card('a')}:focus`))!.boundingBox())!;
    if (!isSelected) {
      await press(page, 'Escape');
      await page.waitForFunction(isDrawn);
    }
    // In the first round this lands on a card that is merely drawn, in the second on the mounted,
    // selected one. Both must open the same textarea.
    await page.mouse.click(x + 20, y + 15, { count: 2 });
    await page.waitForSelector(`${card('a')} ${field}:focus`);
    await page.keyboard.type('vh');
    const written = await page.$eval(field, (area) => (area as HTMLTextAreaElement).value);
    // The first round leaves one 'vh' in the text, so the second must find two. Where the caret
    // stood is left open; what counts is that the keys reached the text and the earlier ones were
    // kept.
    assert.match(written, isSelected ? /vh.*vh/ : /vh/);
    await press(page, 'Escape');
    // Focus back on the card means the writing has ended, and the next round can use the canvas
    // shortcuts again.
    await page.waitForSelector(`${card('a')}:focus`);
  }
  await page.close();
});

test('A new card stands in sight, beside the others and large enough to write in', async () => {
  const cards = Array.from({ length: 12 }, (_, index) => {
    // Four columns and three rows, 40 apart, since a card is 350 by 300. Index 5 lands at x 390, y
    // 340.
    const position = { x: (index % 4) * 390, y: Math.floor(index / 4) * 340 };
    return textNode(`n${index}`, 0, `Note ${index}`, { position });
  });
  const page = await openProject('crowded', cards);
  await page.waitForSelector(card('n0'));
  await page.locator('button[aria-label="适应全部节点"]').click();
  // The controls lie beside them.
  const boxes = () =>
    page.$$eval('.native-canvas-active', (all) =>
      all.map((each) => ({
        id: (each as HTMLElement).dataset.nodeId!,
        ...(each.getBoundingClientRect().toJSON() as DOMRect),
      })),
    );
  // `until` hands back the first truthy answer, so this yields `false` while cards are missing and
  // the list itself once there are twelve.
  const shown = await until(async () => {
    const found = await boxes();
    return found.length === 12 && found;
  }, 'all cards');
  // The upper edge of the toolbar is the lower limit for cards: below it they would lie behind the
  // controls.
  const lowest = await page.$eval('.canvas-toolbar', (bar) => bar.getBoundingClientRect().top);
  assert.ok((shown as DOMRect[]).every(({ bottom }) => bottom <= lowest));

  await page.locator('[data-action-ui-id="canvas.add-node-menu"]').click();
  await page.locator('[data-action-ui-id="canvas.add.text"]').click();
  const area = await page.waitForSelector(`${field}:focus`);
  // The view may still be zooming after the focus has come, so the boxes are measured only when
  // the field is more than 200 pixels wide on the screen.
  await until(async () => (await area!.boundingBox())!.width > 200, 'letters that can be read');
  const all = await boxes();
  // The twelve prepared ids begin with 'n', so the new card is the one whose id does not. This
  // holds as long as the ids that the app gives out start differently.
  const added = all.find(({ id }) => !id.startsWith('n'))!;
  const canvas = (await (await page.$('.native-canvas'))!.boundingBox())!;
  assert.ok(added.left >= canvas.x && added.right <= canvas.x + canvas.width);
  assert.ok(added.top >= canvas.y && added.bottom <= lowest);
  // Two boxes overlap when they do so in both directions. The comparisons are strict, so cards
  // that just touch do not count as covered.
  const covered = all.filter(
    (other) =>
      other !== added &&
      other.left < added.right &&
      other.right > added.left &&
      other.top < added.bottom &&
      other.bottom > added.top,
  );
  assert.deepEqual(covered, []);
  await page.close();
});

test('A double click where nothing stands begins a text, and a tool makes it a heading with a name of its own', async () => {
  const page = await openProject('board', [textNode('a', 0, 'Dawn')]);
  // Title and text in one string per node, so a single comparison can show that the heading's name
  // and its words are kept apart.
  const texts = async () => (await stored('board')).map(({ data }) => [data.title, data.text].join(': '));
  const { x, y, height } = (await (await page.waitForSelector(card('a')))!.boundingBox())!;
  const beginText = async () => {
    // 40 pixels below the first card, where the canvas is empty. The place was measured once,
    // before the first text was begun.
    await page.mouse.click(x + 20, y + height + 40, { count: 2 });
    await page.waitForSelector(`${field}:focus`);
  };
  // Without a word it goes again.
  await beginText();
  await press(page, 'Escape');
  // Only the prepared card may be left; a text without words that stayed behind would make it two.
  await until(async () => (await page.$$('.canvas-node-type-text')).length === 1, 'one text');
  await beginText();
  await page.locator('[data-action-ui-id="canvas.text-node.tool-heading"]').click();
  await page.waitForSelector(`${field}[data-level="1"]:focus`);
  await page.keyboard.type('Light');
  await press(page, 'Escape');
  const heading = await page.waitForSelector('.text-card-text > [data-level="1"]');
  assert.equal(await heading!.evaluate(({ textContent }) => textContent?.trim()), 'Light');
  await press(page, 'F2');
  await page.waitForSelector('.ui-title-input:focus');
  await page.keyboard.type('Board');
  await press(page, 'Enter');
  // The level is stored within the text as the '# ' of Markdown, while 'Board' goes into the title
  // alone. The first card must be untouched.
  await until(async () => (await texts()).join() === 'a: Dawn,Board: # Light', 'the heading', texts);
  await page.close();
});

test('Pictures that one brings in are in sight together, and one press takes them back', async () => {
  const page = await openProject('pictures', []);
  const files = ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => media.picture(`${name}.png`));
  // The click is passed as a function so that the helper can wait for the file dialog around it.
  const chooser = await fileDialog(page, () => page.locator(action('canvas.start.files')).click());
  await chooser.accept(files);
  await until(async () => (await stored('pictures')).length === files.length, 'the pictures');
  // Being stored is not enough: cards outside the view need not be in the page, so finding all six
  // there shows that the view took them in.
  await until(async () => (await page.$$('.canvas-node-type-image')).length === files.length, 'all in sight');
  // The button that was pressed has gone, and the focus with it.
  await press(page, 'Control', 'g');
  await page.waitForSelector('.canvas-node-type-group.selected');
  await press(page, 'F2');
  await page.waitForSelector('.canvas-node-type-group .ui-title-input:focus');
  // Leaves the name field without a change, so that the following step back meets the grouping and
  // not a new name.
  await press(page, 'Escape');
  await press(page, 'Control', 'z');
  await page.waitForSelector('.canvas-node-type-group', { hidden: true });
  // Either way of a step forth is one that people know.
  for (const again of [['Control', 'y'] as const, ['Control', 'Shift', 'z'] as const]) {
    // Each round starts and ends without the group, so both shortcuts are tried from the same
    // state.
    await press(page, ...again);
    await page.waitForSelector('.canvas-node-type-group');
    await press(page, 'Control', 'z');
    await page.waitForSelector('.canvas-node-type-group', { hidden: true });
  }
  // From so far away, too, one can read the name that one gives.
  await page.locator('.canvas-node-type-image').click();
  await press(page, 'F2');
  const name = await page.waitForSelector('.ui-title-input:focus');
  // A height in screen pixels, measured after zooming, so a field that shrank along with the far
  // view would fail.
  assert.ok((await name!.boundingBox())!.height > 19);
  await press(page, 'Escape');
  // With the group already undone, one step back has to remove all six pictures, not one at a
  // time.
  await press(page, 'Control', 'z');
  await until(async () => (await stored('pictures')).length === 0, 'none of them');
  await page.close();
});

test('Whichever canvas opens shows its work, an empty one at full size', async () => {
  const page = await openProject('views', [textNode('a', 0, 'here')]);
  const canvasId = 'views-c1';
  await setup.request('/api/projects/views/canvases', { canvasId, displayName: 'Second' });
  // The second canvas was added past this page, so it is loaded anew to have that canvas in its
  // sidebar.
  await page.reload();
  const open = async (id: string) => {
    await page.locator(`[data-action-ui-id="shell.sidebar.canvas.${id}"]`).click();
    // Waits until the row is marked as current, because a click alone does not mean that the
    // canvas has changed.
    await page.waitForSelector(`[data-current] [data-action-ui-id="shell.sidebar.canvas.${id}"]`);
  };
  await open(canvasId);
  await page.waitForSelector('.canvas-empty');
  await page.waitForSelector('.canvas-zoom-trigger::-p-text(100%)');
  const box = (await (await page.waitForSelector('.native-canvas'))!.boundingBox())!;
  await page.mouse.move(box.x + 300, box.y + 100);
  // Scrolls the empty canvas far away. If the two canvases shared one view, the text of the first
  // would now open out of sight.
  await page.mouse.wheel({ deltaX: 9000, deltaY: 7000 });
  await open('views');
  // Gives the box of the card if it lies wholly between the left and right edges of the canvas,
  // and something falsy otherwise, also while the card is not in the page. `until` can thus return
  // the box itself.
  const isWhole = async () => {
    const shown = await (await page.$(card('a')))?.boundingBox();
    return shown && shown.x > box.x && shown.x + shown.width < box.x + box.width && shown;
  };
  const { x, width } = (await until(isWhole, 'the text of the first canvas')) as BoundingBox;

  // Only an edge stays in sight.
  await page.mouse.move(box.x + 300, box.y + 100);
  // Moves the view until 30 pixels of the card remain at the left edge. With the canvas at 250 and
  // a card from 400 to 750 the delta is 470, which puts the card's right edge at 280.
  await page.mouse.wheel({ deltaX: x + width - box.x - 30 });
  await until(async () => !(await isWhole()), 'the edge alone');
  await open(canvasId);
  await open('views');
  // A canvas left with its work nearly out of sight does not come back that way.
  await until(isWhole, 'the whole text again');
  await page.close();
});

test('A canvas of a pinned project is renamed in either of its rows', async () => {
  const page = await openProject('pinned', [textNode('a', 0, 'x')]);
  // Written straight into the browser's storage, then loaded anew so that the page starts with the
  // project pinned and lists it twice.
  await page.evaluate(() =>
    localStorage.setItem('quillion.shell.pinned-projects.v1', JSON.stringify(['pinned'])),
  );
  await page.reload();
  const rows = '[data-action-ui-id="shell.sidebar.canvas.pinned"]';
  await page.waitForFunction((row) => document.querySelectorAll(row).length === 2, {}, rows);
  // The index picks the row: 'Above' is typed into the first, 'Below' into the second.
  for (const [index, name] of ['Above', 'Below'].entries()) {
    await (await page.$$(rows))[index]!.click({ count: 2 });
    await page.waitForSelector('[data-action-ui-id="shell.sidebar.rename"]:focus');
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
    // The selector and the name are handed over as arguments, since this runs in the page. Both
    // rows must show the new name, whichever of them was edited.
    await page.waitForFunction(
      (row, title) =>
        [...document.querySelectorAll(row)].map((each) => each.textContent).join() === `${title},${title}`,
      {},
      rows,
      name,
    );
  }
  await page.close();
});

test('A node that this version does not know hides nothing of what others do', async () => {
  const page = await openProject('odd', [textNode('a', 0, 'mine')]);
  const write = async (nodes: CanvasNode[]) => {
    // A function instead of a finished body: it appends to the document it is given, so nodes that
    // are already there are kept.
    const add = (document: CanvasDocument) => ({
      document: { ...document, nodes: [...document.nodes, ...nodes] },
    });
    await setup.edit('/api/canvas', add, 'odd');
  };
  await write([
    textNode('tiny', 400, 'small', { size: { width: 9, height: 9 } }),
    textNode('strange', 500, '', { type: 'hologram' }),
  ]);
  // A write of its own after the odd nodes. It shows up only if the page went on taking in changes
  // once it had met a type it cannot draw.
  await write([textNode('theirs', 800, 'theirs')]);
  await page.waitForSelector(card('theirs'));
  await page.close();
});

test('Ten texts are written, linked, tidied and grouped by the keyboard alone', async () => {
  const page = await openProject('keyboard', []);
  // Walks on by Tab until the focused element has the wanted label, or else exactly that text. The
  // limit of 40 steps turns a control that the keyboard cannot reach into a clear failure instead
  // of an endless loop.
  const tabTo = async (name: string) => {
    for (let step = 0; step < 40; step += 1) {
      await page.keyboard.press('Tab');
      if (await page.evaluate((label) => document.activeElement?.ariaLabel === label, name)) return;
      if (await page.evaluate((label) => document.activeElement?.textContent === label, name)) return;
    }
    assert.fail(`no way to ${name}`);
  };
  await tabTo('写文字');
  await page.keyboard.press('Enter');
  for (let count = 1; count <= 10; count += 1) {
    await page.waitForSelector(`${field}:focus`);
    await page.keyboard.type(`Scene ${count}`);
    await page.keyboard.press('Escape');
    // The last text must not open the menu again, or an eleventh would begin. Ten texts made one
    // from another leave nine links.
    if (count === 10) break;
    await page.waitForSelector('.native-canvas-active.selected:focus');
    // Space on the selected card opens a menu with an item already focused, so Enter alone begins
    // the next text.
    await page.keyboard.press('Space');
    await page.waitForSelector('[role="menuitem"]:focus');
    await page.keyboard.press('Enter');
  }
  await press(page, 'Control', 'a');
  await tabTo('整理所选节点');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role="menuitem"]:focus');
  await page.keyboard.press('Enter');
  // While the menu or a dialog still has the focus, the shortcut for grouping would not reach the
  // canvas.
  await page.waitForSelector('[role="menuitem"]', { hidden: true });
  await page.waitForFunction(() => !document.activeElement?.closest('[role="dialog"]'));
  await press(page, 'Control', 'g');
  const textsIn = ({ nodes }: ProjectSnapshot['document']) => nodes.filter(({ type }) => type === 'text');
  // Eleven nodes are the ten texts and their group. Counting distinct texts as well makes sure
  // that the last words are saved and that none went into the wrong card.
  const grouped = async () => {
    const { document } = (await setup.request('/api/projects/keyboard')) as ProjectSnapshot;
    const written = new Set(textsIn(document).map(({ data }) => data.text));
    return document.nodes.length === 11 && written.size === 10 && document;
  };
  const group = (await until(grouped, 'the group of ten texts')) as ProjectSnapshot['document'];
  const texts = textsIn(group);
  assert.equal(group.edges.length, 9);
  // A grid of four columns.
  assert.equal(new Set(texts.map(({ position }) => position.x)).size, 4);
  // Members go with their group, so nothing is left to be tidied.
  await page.waitForSelector(`.canvas-toolbar ${action('canvas.tidy')}:disabled`);
  await page.close();
});

test('Nodes copied in one project are pasted in another, right after it was opened by a click', async () => {
  const page = await openProject('source', [textNode('a', 0, 'Dawn'), textNode('b', 400, 'Noon')]);
  const initialDocument = { version: 1, title: 'target', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'target', initialDocument });
  await page.reload();
  await page.waitForSelector(card('b'));
  // After a reload the canvas has no focus yet, and the shortcuts for selecting and copying need
  // it.
  await page.locator('.native-canvas').click();
  await press(page, 'Control', 'a');
  await press(page, 'Control', 'c');
  // The canvases of the open project come into the list a moment later, and move the rows below them.
  await page.waitForSelector('[data-action-ui-id="shell.sidebar.canvas.source"]');
  await page.locator('[aria-label="展开target"]').click();
  await page.locator('[data-action-ui-id="shell.sidebar.canvas.target"]').click();
  await page.waitForSelector('.canvas-empty');
  // Sent without a click on the new canvas: the focus comes from the sidebar row, and pasting must
  // work from there.
  await press(page, 'Control', 'v');
  await until(async () => (await stored('target')).length === 2, 'the pasted nodes');
  await page.close();
});

test('What the search finds is written in at once, and carries its tags in sight', async () => {
  const page = await openProject('found', [textNode('a', 0, 'here'), textNode('b', 5000, 'far away')]);
  await page.waitForSelector(card('a'));
  await press(page, 'Control', 'k');
  await page.waitForSelector('.global-search input:focus');
  await page.keyboard.type('far away');
  await page.waitForSelector('.global-search [aria-selected="true"]::-p-text(far away)');
  await page.keyboard.press('Enter');
  // The card lies 5000 to the right, so finding it mounted and selected means that the view went
  // there.
  await page.waitForSelector(`${card('b')}.selected`);
  // Enter opens the text only if the focus has moved from the search field to the canvas.
  await page.waitForSelector('.native-canvas:focus');
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${card('b')} ${field}:focus`);
  await page.keyboard.type(', and near');
  await page.keyboard.press('Escape');
  await page.locator('[data-action-ui-id="canvas.tags"]').click();
  await page.locator('.tag-apply').click();
  await page.waitForSelector(`${card('b')} .node-card-tags > li`);
  await until(async () => (await stored('found'))[1]!.data.text === 'far away, and near', 'the words');
  await page.close();
});

test('Who comes back to the window finds the projects and canvases that were added meanwhile', async () => {
  const page = await openProject('listed', [textNode('a', 0, 'x')]);
  const initialDocument = { version: 1, title: 'made elsewhere', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'elsewhere', initialDocument });
  // Stands in for coming back to the window; the page itself is neither reloaded nor clicked.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.locator('[aria-label="展开made elsewhere"]').click();
  await page.waitForSelector('[data-action-ui-id="shell.sidebar.canvas.elsewhere"]');
  const canvas = { canvasId: 'elsewhere-c1', displayName: 'Second' };
  await setup.request('/api/projects/elsewhere/canvases', canvas);
  // Once more for a project that is already unfolded, whose list of canvases has to be refreshed
  // too.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.waitForSelector('[data-action-ui-id="shell.sidebar.canvas.elsewhere-c1"]');
  await page.close();
});

test('While a group fills the screen, its menus are seen and work', async () => {
  const group = textNode('group', 0, '', { type: 'group', data: { title: 'Act one', color: 'ivory' } });
  const page = await openProject('filled', [group]);
  await page.locator(`${card('group')} .group-node-label`).click();
  await page.locator('[data-action-ui-id="canvas.group-node.fullscreen"]').click();
  // In full screen the browser shows that element and little else, so a menu attached elsewhere in
  // the page would be invisible and the clicks below would time out.
  await page.waitForSelector(':fullscreen');
  await page.locator('[data-action-ui-id="canvas.add-node-menu"]').click();
  await page.locator('[data-action-ui-id="canvas.add.text"]').click();
  await page.waitForSelector(`${field}:focus`);
  await page.close();
});

test('Who downloads a group has its texts, too', async () => {
  // The position in `more` replaces the one made from the x argument, so the members lie on top of
  // each other, which does not matter for a download.
  const inGroup = (id: string, text: string) =>
    textNode(id, 40, text, { position: { x: 40, y: 40 }, parentId: 'group' });
  const group = textNode('group', 0, '', { type: 'group', data: { title: 'Act one', color: 'ivory' } });
  const written = [inGroup('Brief', 'A bakery by the sea'), inGroup('Lines', 'Fresh since 1901')];
  // The third member has no words and must not appear in the archive, not even as an empty file.
  const page = await openProject('handed-over', [group, ...written, inGroup('Empty', '')]);
  const session = await page.createCDPSession();
  const downloadPath = join(media.folder, 'handed-over');
  const browserContextId = page.browserContext().id!;
  // The page runs in a private context, so the folder has to be set for that context by its id;
  // otherwise the download would not land where the test looks.
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath, browserContextId });
  await page.locator(`${card('group')} .group-node-label`).click();
  await page.locator(`${action('canvas.group-node.download-files')}:enabled`).click();
  // The archive is named after the title of the group, not after its id.
  const archive = join(downloadPath, 'Act one.zip');
  await until(() => existsSync(archive), 'the archive');
  const files = Object.entries(unzipSync(readFileSync(archive)));
  assert.deepEqual(
    files.map(([name, content]) => [name, Buffer.from(content).toString()]),
    [
      ['Brief.txt', 'A bakery by the sea'],
      ['Lines.txt', 'Fresh since 1901'],
    ],
  );
  await page.close();
});

test('Who opens the chat writes there at once, and who closes it is on the canvas again', async () => {
  const page = await openProject('talked', [textNode('a', 0, 'x')]);
  await page.locator(`${card('a')} .node-card-header`).click();
  const chat = await page.waitForSelector(action('shell.workspace.toggle-conversation'));
  await chat!.click();
  // Its field may not stand yet.
  await page.keyboard.press('Delete');
  await page.waitForSelector('.chat-composer-text:focus');
  await page.keyboard.type('A fox');
  await chat!.click();
  await page.waitForSelector('.native-canvas:focus');
  await chat!.click();
  await page.waitForSelector('.chat-composer-text:focus');
  // The chat was closed and opened in between, so the full sentence also proves that the unsent
  // words were kept and the caret stands behind them.
  await page.keyboard.type(' at night');
  await page.waitForSelector('.chat-composer-text ::-p-text(A fox at night)');
  assert.ok(await page.$(`${card('a')}.selected`));
  await page.close();
});
