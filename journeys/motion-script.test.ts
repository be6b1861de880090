// The script of a drawing is shown, changed, kept over a restart and made into a film beside it; in a browser it plays in its frame.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { isDraftKept } from './kept-draft.ts';
import { takeShot } from './page-actions.ts';
import { openedProject } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Both are set anew as the test goes on: each restart of the application gives another page. The
 * helpers read `page` at the moment of their call, so they follow the newest one.
 */
let setup: ApplicationSetup;
let page: Page;

before(async () => {
  setup = await openApplicationSetup();
  page = await setup.start();
  await page.waitForSelector('.canvas-view');
});
// The question mark covers an opening that failed: `setup` is then still undefined, and there is
// nothing to close.
after(() => setup?.close());

const press = (id: string, on = page) => on.locator(`[data-action-ui-id="canvas.${id}"]:enabled`).click();
/**
 * The order is fixed: the script panel belongs to an opened drawing. It returns once the text
 * field is there, so `write` can follow at once.
 */
const openPanel = async (on = page) => {
  await press('drawing.open', on);
  await press('drawing.panel-motion', on);
  await on.waitForSelector('.motion-script');
};
const shoot = async (name: string, on = page) => {
  await takeShot(on, `motion-${name}`);
};
/**
 * Replaces the first place where `from` stands, by selecting it and entering `to` over it. `from`
 * has to occur in the script as it is now, which is why the later call looks for '#00ff00' and not
 * for the first colour.
 */
async function write(from: string, to: string, on = page): Promise<void> {
  await on.$eval(
    '.motion-script',
    (area, text) => {
      const field = area as HTMLTextAreaElement;
      const at = field.value.indexOf(text);
      field.focus();
      field.setSelectionRange(at, at + text.length);
    },
    from,
  );
  // The text comes in through the keyboard and not by setting `value`, so the editor hears of it
  // as of typed input.
  await on.keyboard.sendCharacter(to);
}
const films = async () => (await openedProject(page)).document.nodes.filter(({ type }) => type === 'video');

test('a script is previewed, changed, kept and filmed', async () => {
  await press('add-node-menu');
  await press('add.drawing-animation');
  await openPanel();
  await press('drawing.motion-preview');
  // A time above 0 shows that the film really runs; a missing video counts as 0 and keeps the wait
  // going.
  await page.waitForFunction(
    () =>
      ((document.querySelector('.motion-preview video') as HTMLVideoElement | null)?.currentTime ?? 0) > 0,
  );
  await shoot('preview');
  await write('#101827', '#00ff00');
  // Without a press of "save": closing the editor keeps it.
  await press('drawing.close');
  // Finds the drawing by its stored project, not by its id. The answer is undefined as long as
  // nothing is stored, so it serves as a condition to wait for and later as the way to the node.
  const stored = async () =>
    (await openedProject(page)).document.nodes.find(({ data }) => data.motionProject);
  await until(stored, 'the project of the drawing');

  // A kill leaves no time for saving at the end. Only what was stored before it can come back,
  // hence the wait above.
  await setup.kill();
  page = await setup.start();
  const about = await page.waitForSelector('.drawing-card > footer');
  assert.doesNotMatch(await about!.evaluate(({ textContent }) => textContent), /fps/, 'those of a drawing');
  await page.locator('.drawing-card-preview').click();
  await openPanel();
  await page.waitForFunction(() =>
    (document.querySelector('.motion-script') as HTMLTextAreaElement | null)?.value.includes('#00ff00'),
  );
  await press('drawing.motion-film');
  const film = await until(async () => (await films())[0], 'the film');
  const { edges } = (await openedProject(page)).document;
  const drawing = await stored();
  // The film has to hang on the drawing that it was made from, with the edge leading from the
  // drawing to the film.
  assert.ok(
    edges.some(({ sourceNodeId, targetNodeId }) => sourceNodeId === drawing!.id && targetNodeId === film!.id),
  );
  const path = String(film!.data.path ?? '');
  const told = execFileSync('ffprobe', [
    '-v',
    'error',
    '-show_entries',
    'stream=width,height:format=duration',
    '-of',
    'csv=p=0',
    path,
  ]);
  // ffprobe prints the stream and the format on lines of their own, so `\s+` spans the line break
  // between 960,540 and the seconds.
  assert.match(String(told), /^960,540\s+4\.0/);
  // Takes a square of 2 × 2 pixels near the upper left corner of the first frame as raw bytes,
  // three to a pixel: red is byte 0, green byte 1.
  const pixel = execFileSync('ffmpeg', [
    '-v',
    'error',
    '-i',
    path,
    '-frames:v',
    '1',
    '-vf',
    'crop=2:2:4:4,format=rgb24',
    '-f',
    'rawvideo',
    '-',
  ]);
  // Pure #00ff00 would be 0, 255, 0, and the bounds leave room for what video coding shifts. The
  // former #101827 has a green of 24 and would fail.
  assert.ok(pixel[1]! > 200 && pixel[0]! < 60, `green: ${[...pixel]}`);
  await shoot('film');

  // Neither is one needed before the application is closed.
  await write('#00ff00', '#0000ff');
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();
  page = await setup.start();
  await page.locator('.drawing-card-preview').click();
  await openPanel();
  await page.waitForFunction(() =>
    (document.querySelector('.motion-script') as HTMLTextAreaElement | null)?.value.includes('#0000ff'),
  );
});

test('in a browser a single script plays in its frame, and what was written outlives its page', async () => {
  const browser = await openBrowserSetup();
  after(() => browser.close());
  // This page is not the application's, so each helper gets `other`; without it they would work on
  // `page`.
  const other = await browser.open();
  await press('add-node-menu', other);
  await press('add.drawing-animation', other);
  await openPanel(other);
  await press('drawing.motion-preview', other);
  const time = '.motion-preview output';
  await other.waitForSelector(time);
  await other.locator('[aria-label="播放脚本动画"]').click();
  await other.waitForFunction((at) => !document.querySelector(at)?.textContent?.startsWith('0.00'), {}, time);
  await shoot('browser', other);

  // What was written and not saved outlives its page.
  await write('#101827', '#00ff00', other);
  // A crash gives the page no chance to write anything more, so the draft has to be kept before
  // it.
  await isDraftKept(other, '#00ff00');
  // The navigation fails because the page dies of it; that error is the expected outcome and is
  // dropped.
  await other.goto('chrome://crash').catch(() => {});
  const next = await browser.open();
  await next.locator('.drawing-card-preview').click();
  await openPanel(next);
  await next.waitForFunction(() =>
    document.querySelector<HTMLTextAreaElement>('.motion-script')?.value.includes('#00ff00'),
  );
});
