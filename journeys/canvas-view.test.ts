// The canvas as a hand uses it: pointer, wheel, touch and keys on the built view, in the installed browser.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { type CanvasPages, openCanvasPages } from '../bench/canvas-page/open-canvas-page.ts';
import { action, card } from './page-actions.ts';

/**
 * Plays mouse, wheel, touch and key input on a built canvas and judges the result from two sides:
 * the document, selection and step count that window.editing gives, and the rectangles of the
 * cards on screen. One set of pages opens before the tests and closes after them, while each test
 * opens a page of its own with a query that sets up its canvas. The helpers turn a node id into a
 * screen point, play a gesture there and wait for the redraw, so a test reads, acts and reads
 * again.
 */
let pages: CanvasPages;
before(async () => {
  pages = await openCanvasPages();
});
after(() => pages.close());

/**
 * The query decides what counts as ready: with 'nodes=6' it is the first active card, while '' and
 * 'offline' start without nodes and wait for the empty state. An uncaught error in the page is
 * raised as a failed assertion, even where the test doesn't look for one.
 */
async function open(query: string): Promise<Page> {
  const page = await pages.open(query);
  page.on('pageerror', (error) => assert.fail(error as Error));
  await page.waitForSelector(query.includes('nodes=') ? '.native-canvas-active' : '.canvas-empty');
  return page;
}

/**
 * Taken in one call, so that nodes, edges, selection and steps belong to the same moment. The
 * result is a copy sent over from the browser, which lets a test hold one from before a gesture
 * against one from after it. The selection is spread into an array, since a Set would not survive
 * the transfer.
 */
const canvas = (page: Page) =>
  page.evaluate(() => {
    const { nodes, edges } = window.editing.getDocument();
    const selection = [...window.editing.getSelection()];
    return { nodes, edges, selection, steps: window.editing.steps() };
  });

/** The middle of the header of a card: nothing there takes the pointer. */
async function grip(page: Page, id: string): Promise<{ x: number; y: number }> {
  const box = await page.$eval(card(id), (element) => {
    // The numbers are copied out one by one: a DOMRect keeps them as getters on its prototype and
    // would arrive here as an empty object.
    const { left, top, width, height } = element.getBoundingClientRect();
    return { left, top, width, height };
  });
  // Twelve pixels below the top edge, or half the height on a card lower than 24: a card 16 high
  // at top 100 gives y = 108.
  return { x: box.left + box.width / 2, y: box.top + Math.min(12, box.height / 2) };
}

/**
 * Moves in stages with the button down, once to the halfway point and then in three steps to the
 * end, so that the view sees a movement before the release. Points are viewport pixels, and the
 * redraw has been waited for when it returns.
 */
async function drag(page: Page, from: { x: number; y: number }, to: { x: number; y: number }): Promise<void> {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move((from.x + to.x) / 2, (from.y + to.y) / 2);
  await page.mouse.move(to.x, to.y, { steps: 3 });
  await page.mouse.up();
  await settled(page);
}

/**
 * The first callback runs before its frame is painted; the second, a frame later, runs when that
 * redraw is done.
 */
const settled = (page: Page) =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));

/**
 * In viewport pixels, so it changes with pan and zoom as well as with a move of the node; the
 * width serves as the measure of the zoom.
 */
const placeOf = (page: Page, id: string) =>
  page.$eval(card(id), (element) => {
    const { left, top, width } = element.getBoundingClientRect();
    return { left, top, width };
  });

async function wheel(page: Page, deltaX: number, deltaY: number, key?: 'Control'): Promise<void> {
  if (key) await page.keyboard.down(key);
  await page.mouse.wheel({ deltaX, deltaY });
  if (key) await page.keyboard.up(key);
  await settled(page);
}

test('A new user adds two texts, writes, links and groups them, and steps back', async () => {
  const page = await open('');
  await page.locator('.canvas-empty button').click();
  await page.keyboard.type('雨夜');
  await page.keyboard.press('Backspace');
  await page.keyboard.type('中的车站');
  await page.keyboard.press('Escape');
  await page.locator(action('canvas.add-node-menu')).click();
  await page.waitForSelector(action('canvas.add.text'));
  await page.locator(action('canvas.add.text')).click();
  await page.keyboard.type('重逢');
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => window.editing.getDocument().nodes.every((node) => node.data.text));
  const { nodes } = await canvas(page);
  assert.deepEqual(
    nodes.map((node) => node.data.text),
    ['雨中的车站', '重逢'],
  );

  const [first, second] = nodes.map(({ id }) => id) as [string, string];
  await page.locator(card(first)).hover();
  // Measured once for the three drags below, which holds because none of them moves the first card
  // or the view.
  const port = await page.$eval(`${card(first)} .native-canvas-port`, (element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { x: left + width / 2, y: top + height / 2 };
  });
  await drag(page, port, await grip(page, second));
  await drag(page, port, await grip(page, second));
  assert.equal((await canvas(page)).edges.length, 1, 'a second link between the same two adds nothing');
  await drag(page, port, await grip(page, first));
  assert.equal((await canvas(page)).edges.length, 1, 'a link to its own node does nothing');

  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.press('g');
  await page.keyboard.up('Control');
  const grouped = await canvas(page);
  // The group is a node too, so the two texts are counted by their parent. After one undo two
  // nodes are left: grouping is a single step.
  assert.equal(grouped.nodes.filter(({ parentId }) => parentId).length, 2);
  await page.locator(action('canvas.undo')).click();
  await settled(page);
  assert.equal((await canvas(page)).nodes.length, 2);
  await page.close();
});

test('The wheel pans, and zooms about the pointer; space and the middle button drag the view', async () => {
  const page = await open('nodes=6');
  const before = await placeOf(page, 'node-0');
  // The pointer rests on the corner of the card. A zoom about the pointer leaves exactly this
  // point in place, so the corner must stay within half a pixel while the width grows by more than
  // half.
  const anchor = { x: before.left, y: before.top };
  await page.mouse.move(anchor.x, anchor.y);
  for (let turn = 0; turn < 5; turn += 1) await wheel(page, 0, -80, 'Control');
  const zoomed = await placeOf(page, 'node-0');
  assert.ok(zoomed.width > before.width * 1.5);
  assert.ok(Math.abs(zoomed.left - before.left) < 0.5 && Math.abs(zoomed.top - before.top) < 0.5);

  await wheel(page, 30, 50);
  const panned = await placeOf(page, 'node-0');
  // Content moves against the wheel: a delta of 30 takes a left edge from 100 to 70, and 70 - 100
  // + 30 is 0.
  assert.ok(Math.abs(panned.left - zoomed.left + 30) < 0.5 && Math.abs(panned.top - zoomed.top + 50) < 0.5);

  await page.mouse.click(1200, 600);
  await page.keyboard.down('Space');
  // The drag starts on a card, yet with Space held the view moves and not the node, which the step
  // count of 0 further down confirms.
  await drag(page, await grip(page, 'node-0'), { x: 500, y: 400 });
  await page.keyboard.up('Space');
  const dragged = await placeOf(page, 'node-0');
  assert.notEqual(Math.round(dragged.left), Math.round(panned.left));
  await page.mouse.move(900, 500);
  await page.mouse.down({ button: 'middle' });
  await page.mouse.move(950, 520, { steps: 3 });
  await page.mouse.up({ button: 'middle' });
  await settled(page);
  const pulled = await placeOf(page, 'node-0');
  assert.equal(Math.round(pulled.left - dragged.left), 50);
  assert.equal((await canvas(page)).steps, 0, 'moving the view is no edit');

  // Where a movement has ended is kept.
  await page.waitForFunction(() => !document.querySelector('.canvas-panning'));
  const view = () => page.$eval('.native-canvas-world', (world) => (world as HTMLElement).style.transform);
  const left = await view();
  await page.reload();
  await page.waitForSelector('.native-canvas');
  assert.equal(await view(), left, 'the next start opens on the same view');
  await page.evaluate(() => localStorage.clear());
  await page.close();
});

test('Two fingers zoom and pan; a single one on the ground pans', async () => {
  const page = await open('nodes=6');
  const client = await page.createCDPSession();
  // The list names the fingers that are down after the event, and the index is the finger's id:
  // the same place in the list is the same finger, and an empty list lifts them.
  const touch = async (type: 'touchStart' | 'touchMove' | 'touchEnd', points: [number, number][]) => {
    await client.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: points.map(([x, y], id) => ({ x, y, id })),
    });
  };
  const before = await placeOf(page, 'node-0');
  await touch('touchStart', [[500, 620]]);
  await touch('touchStart', [
    [500, 620],
    [700, 620],
  ]);
  await touch('touchMove', [
    [450, 600],
    [750, 600],
  ]);
  await touch('touchEnd', []);
  await settled(page);
  const pinched = await placeOf(page, 'node-0');
  // The fingers went from 200 pixels apart to 300, hence 1.5.
  assert.ok(Math.abs(pinched.width / before.width - 1.5) < 0.02);

  await touch('touchStart', [[600, 660]]);
  await touch('touchMove', [[620, 640]]);
  await touch('touchMove', [[660, 620]]);
  await touch('touchEnd', []);
  await settled(page);
  const pulled = await placeOf(page, 'node-0');
  assert.equal(Math.round(pulled.left - pinched.left), 60);
  await page.evaluate(() => localStorage.clear());
  await page.close();
});

test('A marquee selects; a drag moves all of it in one step; keys move, copy, duplicate and delete', async () => {
  const page = await open('nodes=6');
  await drag(page, { x: 20, y: 30 }, { x: 660, y: 200 });
  assert.deepEqual((await canvas(page)).selection, ['node-0', 'node-1']);

  const before = await canvas(page);
  await drag(page, await grip(page, 'node-0'), { x: 300, y: 300 });
  const moved = await canvas(page);
  assert.equal(moved.steps, before.steps + 1);
  // The argument is an index into the nodes. Both selected cards must shift alike, up to the
  // rounding of floats, and the third not at all.
  const shift = (id: number) => moved.nodes[id]!.position.x - before.nodes[id]!.position.x;
  assert.ok(shift(0) !== 0 && Math.abs(shift(0) - shift(1)) < 1e-6 && shift(2) === 0);

  await page.keyboard.press('ArrowRight');
  await page.keyboard.down('Shift');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.up('Shift');
  const nudged = await canvas(page);
  assert.equal(Math.round(nudged.nodes[0]!.position.x - moved.nodes[0]!.position.x), 4);
  assert.equal(Math.round(nudged.nodes[0]!.position.y - moved.nodes[0]!.position.y), 20);

  await page.keyboard.down('Control');
  // Two cards are selected, so pasting makes 6 into 8 and duplicating 8 into 10. Each round brings
  // the link between the two along, which gives the two extra edges. The newest copies are then
  // the selection: Delete takes two away, and one undo returns them.
  for (const key of ['c', 'v', 'd'] as const) await page.keyboard.press(key);
  await page.keyboard.up('Control');
  const copied = await canvas(page);
  assert.equal(copied.nodes.length, 10);
  assert.equal(copied.edges.length, before.edges.length + 2, 'the link among them is copied along');
  await page.keyboard.press('Delete');
  assert.equal((await canvas(page)).nodes.length, 8);
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await settled(page);
  assert.equal((await canvas(page)).nodes.length, 10);
  await page.close();
});

test('An edge is selected by a click near it, and Delete takes the edge, not the nodes', async () => {
  const page = await open('nodes=6');
  const [one, two] = [await placeOf(page, 'node-0'), await placeOf(page, 'node-1')];
  // Halfway across the gap between the two cards, where their link runs; the button to disconnect
  // appears once the link is selected.
  await page.mouse.click((one.left + one.width + two.left) / 2, one.top + 85);
  await page.waitForSelector('.canvas-edge-disconnect');
  const before = await canvas(page);
  await page.keyboard.press('Delete');
  const after_ = await canvas(page);
  assert.equal(after_.edges.length, before.edges.length - 1);
  assert.equal(after_.nodes.length, before.nodes.length);
  await page.close();
});

test('A link dropped on empty ground offers the connected node there', async () => {
  const page = await open('nodes=2');
  await page.locator(card('node-1')).hover();
  const port = await page.$eval(`${card('node-1')} .native-canvas-port`, (element) => {
    const { left, top } = element.getBoundingClientRect();
    return { x: left + 11, y: top + 11 };
  });
  await drag(page, port, { x: 800, y: 420 });
  await page.waitForSelector(action('canvas.add.text'));
  await page.locator(action('canvas.add.text')).click();
  await settled(page);
  const { nodes, edges } = await canvas(page);
  assert.equal(nodes.length, 3);
  assert.equal(edges.at(-1)?.sourceNodeId, 'node-1');
  assert.equal(edges.at(-1)?.targetNodeId, nodes[2]!.id);
  await page.close();
});

test('Nodes join the group they are dropped on; its collapse hides them', async () => {
  const page = await open('nodes=6&groups=1');
  await drag(page, await grip(page, 'node-1'), { x: 180, y: 215 });
  const joined = await canvas(page);
  assert.equal(joined.nodes.find(({ id }) => id === 'node-1')?.parentId, 'group-0');
  await page.locator(`${card('group-0')} .group-node-toggle`).click();
  // Collapsing takes the card out of the DOM. The selector is handed in as an argument because the
  // function runs in the page, where card() is not known.
  await page.waitForFunction((selector) => !document.querySelector(selector), {}, card('node-1'));
  await page.close();
});

test('A locked canvas refuses edits and still pans, zooms and selects', async () => {
  const page = await open('nodes=6&locked');
  const before = await canvas(page);
  await drag(page, await grip(page, 'node-0'), { x: 500, y: 500 });
  // Object.values gives x and then y, so this rests on the order in which grip builds its result.
  await page.mouse.click(...(Object.values(await grip(page, 'node-1')) as [number, number]));
  for (const key of ['Delete', 'ArrowLeft'] as const) await page.keyboard.press(key);
  const after_ = await canvas(page);
  assert.deepEqual(after_.nodes, before.nodes);
  assert.deepEqual(after_.selection, ['node-1']);
  const place = await placeOf(page, 'node-0');
  await wheel(page, 0, 60);
  assert.equal(Math.round((await placeOf(page, 'node-0')).top - place.top), -60);
  await page.keyboard.press('Escape');
  assert.deepEqual((await canvas(page)).selection, []);
  await page.close();
});

test('A text saved three times and restored to its first version has four', async () => {
  const page = await open('');
  await page.locator('.canvas-empty button').click();
  for (const text of ['一', '二', '三']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Escape');
    // Each edit writes on behind the text that is there, so only the end is compared; the next
    // edit begins once this one has reached the document.
    await page.waitForFunction(
      (end) => String(window.editing.getDocument().nodes[0]?.data.text).endsWith(end),
      {},
      text,
    );
    if (text !== '三') await page.locator(action('canvas.text-node.tool-edit')).click();
  }
  await page.locator(action('canvas.text-node.tool-versions')).click();
  await page.waitForSelector('.text-version:nth-child(3)');
  // The newest version stands first, so of three the last is the oldest, '一'. Restoring it adds a
  // version and removes none.
  await page.locator('.text-version:nth-child(3) .text-version-restore').click();
  await page.waitForSelector('.text-version:nth-child(4)');
  assert.equal((await canvas(page)).nodes[0]!.data.text, '一');
  await page.close();
});

test('With the store out of reach the draft stays, and the card says why', async () => {
  const page = await open('offline');
  await page.locator('.canvas-empty button').click();
  await page.keyboard.type('不会丢');
  await page.keyboard.press('Escape');
  const message = await page.waitForSelector('.text-card-message');
  assert.match(await message!.evaluate((element) => element.textContent ?? ''), /草稿仍保留/);
  assert.equal(await page.$eval('.text-card-text', (element) => element.textContent), '不会丢');
  await page.close();
});

test('Without a viewport of the host, ports are linked one by one', async () => {
  const page = await pages.open('nodes=4&direct');
  await page.waitForSelector('.node-port');
  const port = (id: string, side: string) =>
    page.$eval(`.node-port[data-node-id="${id}"][data-port-type="${side}"]`, (element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return { x: left + width / 2, y: top + height / 2 };
    });
  const before = await canvas(page);
  await drag(page, await port('node-0', 'output'), await port('node-2', 'input'));
  assert.equal(
    (await canvas(page)).edges.length,
    before.edges.length,
    'a script does not fit a port for assets',
  );
  await drag(page, { x: 200, y: 100 }, { x: 240, y: 130 });
  const after_ = await canvas(page);
  const [from, to] = [before.nodes[0]!.position, after_.nodes[0]!.position];
  // The view stands at a scale of 0.75: 40 pixels on screen are about 53.3 units in the document,
  // and 53.3 * 0.75 is 40 again.
  assert.ok(Math.abs((to.x - from.x) * 0.75 - 40) < 1 && Math.abs((to.y - from.y) * 0.75 - 30) < 1);
  await page.close();
});
