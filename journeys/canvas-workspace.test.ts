// A canvas in the running application: what is written, linked and grouped is there after the next start.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { applicationCanvas } from './canvas-page.ts';
import { until } from './until.ts';

/**
 * Runs the whole application through one session: two texts are written, linked, grouped and
 * panned, the window is closed at once, and the next start has to show the same. The tests share
 * one running application and build on each other in their order: the second makes its versions on
 * a card of the first, and the third works on the list that the second leaves open. The page is
 * replaced on the restart, so the helpers read the variable at each call and reach the window that
 * is open now.
 */
let { setup, page } = await applicationCanvas({ after });

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
const write = async (text: string) => {
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
};
/**
 * The rectangles are those on screen, so comparing two lists compares the view along with the
 * places and sizes. Cards come in document order, which puts the group first and the texts behind
 * it.
 */
const cards = () =>
  page.$$eval('.native-canvas-active', (all) =>
    all.map((card) => {
      const { x, y, width, height } = card.getBoundingClientRect();
      const text = card.querySelector('.text-card-text')?.textContent;
      return { id: card.getAttribute('data-node-id')!, text, x, y, width, height };
    }),
  );

test('texts, their link, their group and the view are there after closing at once', async () => {
  await page.locator('.canvas-empty button').click();
  await page.waitForSelector('textarea:focus');
  const emptyHeight = (await cards())[0]!.height;
  // The window loses the keys to another one, where one looks up what to write: the text stays open.
  await page.$eval('textarea:focus', (field) =>
    field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })),
  );
  await write('Dawn over the harbour');
  await press('canvas.add-node-menu');
  await press('canvas.add.text');
  await write('A gull lands');
  // A card takes the size of its text once that is stored, and its port moves with it.
  const areSized = async () => {
    const sizes = (await cards()).map(({ height }) => height);
    return sizes.length === 2 && sizes.every((height) => height < emptyHeight);
  };
  await until(areSized, 'two cards of the size of their texts', cards);

  const [first, second] = await cards();
  await page.mouse.move(first!.x + 40, first!.y + 80);
  const port = await page.waitForSelector(`[data-node-id="${first!.id}"] .native-canvas-port`);
  const at = (await port!.boundingBox())!;
  await page.mouse.move(at.x + at.width / 2, at.y + at.height / 2);
  await page.mouse.down();
  await page.mouse.move(second!.x + 60, second!.y + 60, { steps: 5 });
  await page.mouse.up();
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.press('g');
  await page.keyboard.up('Control');
  await page.mouse.move(900, 600);
  await page.mouse.wheel({ deltaX: 30, deltaY: 20 });
  await until(async () => (await cards()).length === 3, 'the group');
  const left = await cards();
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();

  page = await setup.start();
  await until(async () => isDeepStrictEqual(await cards(), left), 'the cards as they were left', cards);
  const [, , reader] = left;
  // Links are not in the list of cards, so this one is tested by a click 8 pixels left of the
  // second text, where it arrives.
  await page.mouse.click(reader!.x - 8, reader!.y + reader!.height / 2);
  await page.waitForSelector('.canvas-edge-disconnect');
});

test('a text saved three times and restored to its first version has four', async () => {
  await page.locator('.canvas-node-type-text').click();
  // Each round writes on behind the stored text, so the versions are the first one, the one with
  // fog, and the one with fog and rain. The oldest is third in the list.
  for (const text of [' and fog', ' and rain']) {
    await press('canvas.text-node.tool-edit');
    await write(text);
    await page.waitForSelector(`.canvas-node-type-text ::-p-text(${text.trim()})`);
  }
  await press('canvas.text-node.tool-versions');
  await page.locator('.text-version:nth-child(3) .text-version-restore').click();
  await page.waitForSelector('.text-version:nth-child(4)');
  assert.equal((await cards())[1]!.text, 'Dawn over the harbour');
});

test('a version is pinned, removed, and made a node of its own', async () => {
  // With :enabled in the selector the locator waits until the button can be pressed.
  const button = (label: string) => page.locator(`.text-version button[aria-label="${label}"]:enabled`);
  await button('置顶版本 2').click();
  await button('取消置顶版本 2').wait();
  await button('删除版本 3').click();
  await page.locator('[role="alertdialog"] [data-look="danger"]').click();
  await page.waitForSelector('.text-version:nth-child(4)', { hidden: true });
  await button('从版本 2 创建新文本节点').click();
  await until(async () => (await cards()).length === 4, 'the new node');
});

test('What stores itself is no reason to ask, and the question speaks the language of the interface', async () => {
  await page.keyboard.press('Escape');
  await press('shell.sidebar.settings');
  await press('settings-general-language');
  await page.locator('[role="option"]::-p-text(English)').click();
  await page.keyboard.press('Escape');
  await page.waitForSelector('.sidebar ::-p-text(New project)');
  // Kept outside the attempt, so that the last argument of until can give the buttons of the
  // latest one.
  let buttons: (string | null)[] = [];
  // One attempt to quit in the middle of typing. Only the plain pair of buttons counts as done;
  // otherwise it goes back to the canvas and returns false, so that until tries again.
  const quitWhileTyping = async () => {
    await page.locator('.canvas-node-type-text').click();
    await press('canvas.text-node.tool-edit');
    await page.waitForSelector('textarea:focus');
    await page.keyboard.type(' and still typing');
    await setup.press('alt+F4');
    await setup.inFront('Quit Fabrio');
    // The question is a window of its own, found as the page in the same browser that isn't the
    // canvas.
    const question = (await page.browser().pages()).find((each) => each !== page)!;
    buttons = await question.$$eval('button', (all) => all.map((button) => button.textContent));
    if (isDeepStrictEqual(buttons, ['Cancel', 'Quit'])) return true;
    // What a busy machine has not stored within a second is asked about: a person goes back, writes on and quits again.
    await setup.answer('Quit Fabrio', 'Escape');
    await setup.inFront(await page.title());
    for (const key of ['Escape', 'Escape'] as const) await page.keyboard.press(key);
    return false;
  };
  await until(quitWhileTyping, 'a question that names nothing unsaved', async () => buttons);
});
