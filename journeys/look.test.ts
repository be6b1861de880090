// The look of the page, checked on the gallery of its shared pieces in a real browser, under the page's own
// security policy: two themes, two languages, two window sizes, keyboard alone, and without motion.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'puppeteer-core';
import { build } from 'vite';
import { openHiddenBrowser } from '../scripts/hidden-browser.ts';
import { action } from './page-actions.ts';
import { clippedElements, lowContrastTexts } from './page-inspection.ts';

/**
 * Builds the gallery into a temporary folder, serves it from this machine and examines it in a
 * hidden browser. One build, one server and one browser serve all tests, while each test opens a
 * page of its own, mostly through `openGallery`, which stores the wanted look before the page's
 * scripts run. The tests then act by keys, clicks or simulated events and check what the browser
 * reports: clipped elements, contrast, focus, open surfaces and running animations.
 */
const POLICY =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:";
/**
 * Browsers run a module script only if it comes with a JavaScript type, so the server has to name
 * it. Endings not listed go out as plain bytes.
 */
const TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.woff2': 'font/woff2',
};
/**
 * The record the page finds in its storage. A test names only the fields it cares about.
 */
type Look = { theme?: string; language?: string; motionPreference?: string; accentTheme?: string };

const folder = mkdtempSync(join(tmpdir(), 'fabrio-look-'));
let browser: Browser;
let server: Server;
let address: string;

before(async () => {
  // Set before the build, which runs in this same process.
  process.env.FABRIO_GALLERY = '1';
  await build({ logLevel: 'error', build: { outDir: folder, reportCompressedSize: false } });
  server = createServer(async (request, response) => {
    try {
      // The base serves only to parse the address; the query is dropped. A file that isn't there
      // throws, which becomes the 404 below.
      const body = await readFile(join(folder, new URL(request.url ?? '/', 'http://page').pathname));
      response.setHeader('content-type', TYPES[extname(request.url ?? '')] ?? 'application/octet-stream');
      // Sent with each file, so an inline script or a request to another host is refused by the
      // browser and shows up in the tests.
      response.setHeader('content-security-policy', POLICY);
      response.end(body);
    } catch {
      response.writeHead(404).end();
    }
  }).listen(0, '127.0.0.1');
  browser = await openHiddenBrowser();
  // Port 0 lets the system choose a free one, so the address can be put together only now.
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/gallery.html`;
});

after(async () => {
  // Either may be missing if the preparation failed halfway; the folder is removed all the same.
  await browser?.close();
  server?.close();
  rmSync(folder, { recursive: true, force: true });
});

async function openGallery(look: Look, size = { width: 1280, height: 720 }): Promise<Page> {
  const page = await browser.newPage();
  // An uncaught error in the page's scripts counts as a failure, even if the test itself looks at
  // something else.
  page.on('pageerror', (error) => assert.fail(error as Error));
  await page.setViewport(size);
  // Runs in each new document ahead of the page's own scripts, so even the first frame can read
  // the look.
  await page.evaluateOnNewDocument(
    (record) => localStorage.setItem('fabrio:appearance:v1', record),
    JSON.stringify(look),
  );
  await page.goto(address);
  await page.waitForSelector('.gallery');
  return page;
}

const focusedAction = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute('data-action-ui-id'));
/**
 * A surface that another one covers still counts: a dialog with an open list makes two. One that
 * is inert does not.
 */
const openSurfaces = (page: Page) =>
  page.$$eval('[data-surface]:not([inert])', (surfaces) => surfaces.length);

/**
 * Puts the focus on the control before Enter, so it is also the place to which the focus should
 * return later.
 */
async function press(page: Page, id: string): Promise<void> {
  await page.$eval(action(id), (element) => (element as HTMLElement).focus());
  await page.keyboard.press('Enter');
}

// Two themes in two languages make four tests.
for (const theme of ['light', 'dark']) {
  for (const language of ['zh', 'en']) {
    test(`everything is readable and in its place: ${theme}, ${language}`, async () => {
      // Reduced motion keeps the measurements from catching a surface halfway through its
      // movement.
      const page = await openGallery({ theme, language, motionPreference: 'reduced' });
      for (const size of [
        { width: 1920, height: 1080 },
        { width: 1280, height: 720 },
      ]) {
        // The smaller size comes last and stays for the checks of accents and surfaces below.
        await page.setViewport(size);
        assert.deepEqual(await page.evaluate(clippedElements), [], `clipped at ${size.width}`);
      }
      for (const accent of ['violet', 'graphite', 'ocean', 'sage', 'plum', 'amber', 'rose', 'ivory']) {
        // Changes the accent in place instead of loading the page anew. The last one, ivory, stays
        // for the surfaces.
        await page.$eval('.shell-root', (root, name) => root.setAttribute('data-accent-theme', name), accent);
        // Compared with an empty list, so a failure prints the texts concerned along with the
        // accent.
        assert.deepEqual(await page.evaluate(lowContrastTexts), [], accent);
      }
      for (const surface of ['menu', 'toast-error', 'popover', 'dialog', 'alert']) {
        await press(page, `gallery.${surface}`);
        // The toast is found by its class, the other surfaces by their open state.
        await page.waitForSelector('[data-motion-state="open"], .ui-toast');
        assert.deepEqual(await page.evaluate(lowContrastTexts), [], surface);
        assert.deepEqual(await page.evaluate(clippedElements), [], surface);
        // Closes this surface before the next is opened, so each is measured without the one
        // before.
        await page.keyboard.press('Escape');
      }
      await page.close();
    });
  }
}

test('the first frame has the chosen theme, before any module runs', async () => {
  const page = await browser.newPage();
  await page.setRequestInterception(true);
  // Drops whatever has "assets" in its address, so only what the HTML does without those files can
  // set the theme. `openGallery` would not do here, as it waits for the rendered gallery.
  page.on('request', (request) => (/assets/.test(request.url()) ? request.abort() : request.continue()));
  await page.evaluateOnNewDocument(() => localStorage.setItem('fabrio:appearance:v1', '{"theme":"dark"}'));
  await page.goto(address);
  const first = await page.evaluate(() => [
    document.documentElement.dataset.startupTheme,
    getComputedStyle(document.body).backgroundColor,
  ]);
  assert.deepEqual(first, ['dark', 'rgb(16, 17, 19)']);
  await page.close();
});

test('the keyboard alone reaches every control, and shows where it is', async () => {
  const page = await openGallery({ theme: 'light' });
  const expected = await page.evaluate(() => {
    // Its turns come and go while one goes through them.
    document.querySelector<HTMLElement>('.gallery-chat')!.inert = true;
    const controls = [...document.querySelectorAll<HTMLElement>('button, input, textarea, [tabindex="0"]')];
    // Leaves out what Tab should pass over: a negative tab index, disabled controls and all inside
    // an inert part. The rest get numbers by which the round below knows them.
    const reachable = controls.filter(
      (control) => control.tabIndex >= 0 && !control.matches(':disabled, [inert] *'),
    );
    for (const [index, control] of reachable.entries()) control.dataset.stop = String(index);
    return reachable.length;
  });
  const reached = new Set<string>();
  // As many presses as there are controls, so there is none to spare: stopping twice at one
  // control leaves another unreached, and the set stays too small.
  for (let count = 0; count < expected; count += 1) {
    await page.keyboard.press('Tab');
    const stop = await page.evaluate(() => {
      const element = document.activeElement as HTMLElement;
      // A checkbox is drawn by the element after it, so that is where the focus must show.
      const drawn = element.matches('[type="checkbox"]') ? element.nextElementSibling! : element;
      const box = drawn.getBoundingClientRect();
      // The control must lie wholly within the window's height and have an outline; being focused
      // is not enough.
      const seen =
        box.top >= 0 && box.bottom <= innerHeight && getComputedStyle(drawn).outlineStyle !== 'none';
      return { name: element.dataset.stop ?? element.tagName, seen };
    });
    assert.ok(stop.seen, `stop ${stop.name} has no visible focus`);
    reached.add(stop.name);
  }
  assert.equal(reached.size, expected);
  await page.close();
});

test('recorded messages can be put into the conversation from outside', async () => {
  const page = await openGallery({ motionPreference: 'reduced' });
  // Sends an event to the window, as a script outside the conversation would, with the details as
  // its `detail`.
  const simulate = (name: string, detail?: object) =>
    page.evaluate(
      (type, given) => window.dispatchEvent(new CustomEvent(`quillion:simulate-${type}`, { detail: given })),
      name,
      detail,
    );
  await page.waitForSelector('.chat-failure');
  // The kind "3d" is shown as a picture, and the numbers run on across kinds: sound 1, picture 2.
  await simulate('media-result', { kinds: ['audio', '3d'] });
  await page.waitForSelector('.chat-messages ::-p-text(音频结果 1)');
  await page.waitForSelector('.chat-messages ::-p-text(图片结果 2)');
  await simulate('question-chain', { withRequest: false });
  assert.equal(await page.$('.chat-question'), null);
  await simulate('question-chain');
  await page.waitForSelector('.chat-question ::-p-text(9:16)');
  await simulate('comfyui-confirm', { workflow: 'Upscale' });
  await page.waitForSelector('[data-simulated-workflow] ::-p-text(Upscale)');
  await simulate('queued-messages', { texts: ['one', 'two'] });
  await page.waitForFunction(() => document.querySelectorAll('.chat-queue li').length === 2);
  await simulate('composer-mentions');
  await page.waitForSelector('.chat-mentions ::-p-text(brief.md)');
  await simulate('thread-reorder', { order: ['b', 'a'] });
  // The order b, a is shown as the joined text "ba".
  await page.waitForFunction(() => document.querySelector('[data-simulated-threads]')?.textContent === 'ba');
  await simulate('chat-panel-frame', { width: 500 });
  await page.waitForFunction(() => document.querySelector('.gallery-chat')!.clientWidth === 500);
  await simulate('production-plan');
  await page.waitForSelector('.agent-todo-card[data-todo-count="2"]');
  await simulate('remote-tool-availability', { name: 'cloud', available: false });
  await page.waitForSelector('.chat-messages ::-p-text(cloud)');
  await simulate('pending-first-message', { text: 'Hello' });
  await page.waitForFunction(() => document.querySelectorAll('.chat-turn-virtual-item').length === 2);
  // What lies in the field comes along with what was said.
  await page.waitForSelector('.chat-messages [data-file-chip="brief.md"]');
  await simulate('chat-presentation', {
    messages: [{ id: 'only', role: 'assistant', text: 'Alone', createdAt: 1 }],
  });
  await page.waitForSelector('.chat-messages ::-p-text(Alone)');
  await simulate('timeline-entry');
  await page.waitForSelector('[data-tool-states] .chat-failure');
  await page.close();
});

test('Escape closes only the top surface, Tab stays in a dialog, and the focus returns', async () => {
  const page = await openGallery({});
  await press(page, 'gallery.menu');
  // The focus is now on an entry of the menu, and this Enter opens the dialog from there.
  await page.keyboard.press('Enter');
  await page.waitForSelector('.ui-dialog .ui-input:focus');
  for (let count = 0; count < 7; count += 1) {
    await page.keyboard.press('Tab');
    // Checked after each press, so leaving the dialog even once fails.
    assert.ok(await page.$('.ui-dialog :focus'), 'the focus left the dialog');
  }
  await page.focus('.ui-dialog .ui-select');
  await page.keyboard.press('ArrowDown');
  await page.waitForSelector('.ui-option:focus');
  // The dialog and the list of its select. The first Escape takes away the list alone and gives
  // the focus back to the select.
  assert.equal(await openSurfaces(page), 2);
  await page.keyboard.press('Escape');
  // Read without waiting, so a surface must be gone or inert as soon as the key has been handled,
  // even if it is still fading out.
  assert.equal(await openSurfaces(page), 1);
  assert.ok(await page.$('.ui-dialog .ui-select:focus'));
  await page.keyboard.press('Escape');
  assert.equal(await openSurfaces(page), 0);
  // The dialog was opened from the menu, so the menu's button is where the focus was.
  assert.equal(await focusedAction(page), 'gallery.menu');
  await page.close();
});

test('a chat is deleted after a question; what keeps it from that is said in the question', async () => {
  const page = await openGallery({ language: 'en' });
  const rows = '.project-detail-chats > li';
  const remove = async (title: string) => {
    const row = await page.waitForSelector(`::-p-xpath(//li[span="${title}"])`);
    await (await row!.$('[aria-label="Delete chat"]'))!.click();
    // The question opens with the focus on its cancel button, so a hasty Enter deletes nothing.
    await page.waitForSelector('[data-action-ui-id="project.chats-delete-cancel"]:focus');
    await page.locator('[data-action-ui-id="project.chats-delete-apply"]').click();
  };
  await remove('Storyboard');
  // There are two chats at first; only one is left.
  await page.waitForFunction((row) => document.querySelectorAll(row).length === 1, {}, rows);
  // This deletion fails: the reason appears within the open question, and after Escape the row is
  // still there.
  await remove('Untitled chat');
  await page.waitForSelector('[data-action-ui-id="project.chats-delete-confirm"] [role="alert"]');
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => !document.querySelector('[role="alertdialog"]'));
  assert.equal((await page.$$(rows)).length, 1);
  await page.close();
});

test('a select near the bottom opens upwards', async () => {
  const page = await openGallery({}, { width: 1280, height: 480 });
  // Brings the select to the lower edge of a window only 480 high, where a list has no room below.
  await page.$eval('.settings-row .ui-select', (select) => select.scrollIntoView({ block: 'end' }));
  await page.locator('.settings-row .ui-select').click();
  await page.waitForSelector('.ui-option:focus');
  // Turned into plain objects, because the sides of a DOM rectangle are getters and would not
  // survive the way out of the page.
  const [list, trigger] = await page.evaluate(() =>
    ['.ui-listbox', '.settings-row .ui-select'].map((selector) =>
      document.querySelector(selector)!.getBoundingClientRect().toJSON(),
    ),
  );
  assert.ok(list.bottom <= trigger.top, `${list.bottom} is below ${trigger.top}`);
  // Opening upwards must not push the list out over the upper edge either.
  assert.ok(list.top >= 0);
  await page.close();
});

test('Enter while choosing a Chinese candidate renames nothing; a failed rename keeps its text', async () => {
  const page = await openGallery({});
  await press(page, 'gallery.failing-title');
  await page.keyboard.press('Backspace');
  // The ordinary keyboard calls cannot leave a composition open, so it is made through the
  // browser's debugging protocol.
  const input = await page.createCDPSession();
  await input.send('Input.imeSetComposition', { text: 'xin', selectionStart: 3, selectionEnd: 3 });
  // During the composition this Enter belongs to the choice of a candidate, so the field must stay
  // open and focused.
  await page.keyboard.press('Enter');
  assert.ok(await page.$('.ui-title-input:focus'), 'the edit ended with the candidate');
  await input.send('Input.insertText', { text: '新' });
  await page.keyboard.press('Enter');
  await page.waitForSelector('.ui-title-error');
  assert.equal(await focusedAction(page), 'gallery.failing-title');
  // Opens the edit again: the field holds what was typed before the failure, not the old title.
  await page.keyboard.press('Enter');
  assert.equal(await page.$eval('.ui-title-input', (field) => (field as HTMLInputElement).value), '新');
  await page.close();
});

test('a setting with a usual value is emptied and typed anew', async () => {
  const page = await openGallery({});
  for (const [field, usual, typed] of [
    ['input[aria-label="Seed"][max="999"]', '42', '99'],
    ['textarea[aria-label="Style"]', 'warm', 'cold'],
  ] as const) {
    const shown = () => page.$eval(field, (element) => (element as HTMLInputElement).value);
    assert.equal(await shown(), usual);
    // Three clicks select the whole text, so one Backspace empties the field. It must stay empty
    // and not fall back to the usual value, or the typed text would be added to that.
    await page.click(field, { count: 3 });
    await page.keyboard.press('Backspace');
    await page.keyboard.type(typed);
    assert.equal(await shown(), typed);
  }
  await page.click('.ui-value-button[value="20"]');
  // Typing replaces the value: 20 becomes 30, not 2030.
  await page.keyboard.type('30');
  await page.keyboard.press('Enter');
  // The focus is back on the button after Enter, so the next edit starts from the keys alone,
  // without a click.
  await page.waitForSelector('.ui-value-button[value="30"]:focus');
  await page.keyboard.press('Backspace');
  await page.keyboard.type('31');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.ui-value-button[value="31"]');
  await page.close();
});

test('without motion nothing moves, and every surface still opens and closes', async () => {
  const page = await openGallery({ motionPreference: 'reduced' });
  for (const surface of ['menu', 'popover', 'dialog', 'alert', 'disclosure', 'toast']) {
    await press(page, `gallery.${surface}`);
    // Asked right after the key, when an opening animation would still be running.
    assert.equal(await page.evaluate(() => document.getAnimations().length), 0, surface);
    await page.keyboard.press('Escape');
  }
  assert.equal(await openSurfaces(page), 0);
  // Escape closes surfaces; a disclosure is not one of them and stays open in the page.
  assert.ok(await page.$('.motion-disclosure'));
  await page.close();
});
