// A film is cut by hand: three shots, each trimmed, a crossfade and a title.
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Frame, Page } from 'puppeteer-core';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import type { Answer } from '../server/test-server.ts';
import type { BrowserSetup } from './browser-setup.ts';
import { ask, changeClipState, clipState, openEditor, openFilmProject, projectId } from './film-setup.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Cuts a film in the clip editor through mouse and keys, then checks the stored clip state, the
 * preview's pixels or the exported film. A test begins with `openColors`, which puts a red, a
 * green and a blue shot at 0, 4 and 8 seconds. The editor is an iframe: what is looked up in it
 * goes through `frame`, while the mouse works in the coordinates of the outer `page`. An edit
 * reaches the store some time after the input, so the steps wait with `until` before they build on
 * it.
 */
const COLORS = ['red', 'green', 'blue'];

/** Films of one colour each, 4 seconds long, behind each other in the editor. */
async function openColors(context: TestContext): Promise<{ setup: BrowserSetup; page: Page; frame: Frame }> {
  const films = COLORS.map((color) => [color, `color=${color}:s=320x180:r=24:d=4`]);
  const { setup, page } = await openFilmProject(context, Object.fromEntries(films));
  // Not awaited here: the observer has to be watching before the editor opens, and awaiting it
  // first would wait for a frame that the next line brings.
  const firstHeight = page.evaluate(heightOfFirstFrame);
  const frame = await openEditor(page);
  assert.ok((await firstHeight) > 400, 'it is laid out for its place before it is seen');
  return { setup, page, frame };
}

/**
 * Runs inside the page, so it can use nothing from this module. The observer is called right after
 * the iframe is inserted and before it is painted, and `clientHeight` forces the layout, so the
 * height is the one it has before anyone sees it. It reacts to changes alone, hence it must start
 * before the iframe exists.
 */
const heightOfFirstFrame = (): Promise<number> =>
  new Promise((resolve) => {
    const look = (_: unknown, observer: MutationObserver) => {
      const frame = document.querySelector('.clip-editor > iframe');
      if (!frame) return;
      observer.disconnect();
      resolve(frame.clientHeight);
    };
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  });

/** In the frame, from a place of the clip with that name. */
async function clipBox(frame: Frame, name: string) {
  // The label is matched by its beginning, so whatever follows the name may change with the clip.
  // The box counts from the outer page's corner, which is why `page.mouse` can use it unchanged.
  const clip = await frame.waitForSelector(`[role="option"][aria-label^="${name}"]`);
  return (await clip!.boundingBox())!;
}

/**
 * The pointer moves in five steps, so that the editor sees a movement under a held button and not
 * one leap. A negative `by` goes left.
 */
async function drag(page: Page, [x, y]: [x: number, y: number], by: number): Promise<void> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + by, y, { steps: 5 });
  await page.mouse.up();
}

const press = (frame: Frame, name: string) => frame.locator(`button::-p-text(${name})`).click();
const playhead = (frame: Frame) =>
  frame.$eval('[role="slider"][aria-label="播放头"]', (slider) =>
    Number(slider.getAttribute('aria-valuenow')),
  );

test('three shots are trimmed, joined by a crossfade, titled and exported, as one does it by hand', async (context) => {
  const { setup, page, frame } = await openColors(context);
  // Reads what is stored, not what is drawn: a pair of start and duration for each clip of the
  // first video track, in track order.
  const spans = async () =>
    (await clipState(setup)).tracks.v1.map(({ startTime, duration }: Answer) => [startTime, duration]);
  // A name goes with the pointer, even if it can be read without it by then.
  const button = '.clip-editor-media header button';
  await page.hover(button);
  await page.waitForSelector('.page-tooltip[data-visible="true"]');
  // The label is added as hidden text while the tooltip is open. The tooltip must still close when
  // the pointer leaves, though the button now has a text of its own.
  await page.$eval(button, (element) => {
    const text = document.createElement('span');
    text.hidden = true;
    text.textContent = element.getAttribute('aria-label');
    element.append(text);
  });
  await page.hover('.clip-editor-media h2');
  await page.waitForSelector('.page-tooltip[data-visible="false"]');

  // The keys are the film's from the beginning, and after a press in the list beside it.
  const isInFilm = () => page.evaluate(() => document.activeElement!.matches('.clip-editor > iframe'));
  await until(isInFilm, 'the focus in the film');
  // Whoever closes the chat goes on with the film, too, and not with the cards below it.
  const toggle = action('shell.workspace.toggle-conversation');
  await page.locator(toggle).click();
  await page.waitForFunction(() => document.activeElement!.closest('.shell-chat'));
  await page.locator(toggle).click();
  await until(isInFilm, 'the focus in the film again');
  await page.locator('.clip-editor-media li button').click();
  await until(async () => (await spans()).length === 4, 'one more clip');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await until(async () => (await spans()).length === 3, 'the film as it was');
  const { width } = await clipBox(frame, 'red');
  // Measured while the shot is still 4 seconds long, so a quarter of its width is one second on
  // the timeline. After the first trim the same division would give too little.
  const second = width / 4;
  for (const color of COLORS) {
    const box = await clipBox(frame, color);
    // Takes hold two pixels inside the right edge, where the end is trimmed. One second to the
    // left makes 4 seconds into 3 and leaves the start alone, so gaps of a second remain behind
    // red and green.
    await drag(page, [box.x + box.width - 2, box.y + box.height / 2], -second);
  }
  await until(async () => JSON.stringify(await spans()) === '[[0,3],[4,3],[8,3]]', 'the trimmed shots');
  await takeShot(page, 'film-trimmed');

  // The second shot comes up to the first for it.
  const green = await clipBox(frame, 'green');
  const ruler = await (await frame.waitForSelector('.film-ruler-marks'))!.boundingBox();
  // Green starts at 4, so half a second to its left is 3.5, in the gap between red's end and
  // green's start. The crossfade is then put at the cut next to the playhead: green moves from 4
  // to 3, and blue from 8 to 7, keeping its distance.
  await page.mouse.click(green.x - second / 2, ruler!.y + 4);
  assert.equal(await playhead(frame), 3.5);
  await press(frame, '叠化');
  await until(async () => JSON.stringify(await spans()) === '[[0,3],[3,3],[7,3]]', 'the joined shots');
  await page.keyboard.press('Home');
  await press(frame, '标题');
  await page.keyboard.type('One day');
  await takeShot(page, 'film-title');
  // Stored while it is being written: nobody knows what happens before its writer is done.
  await until(async () => (await clipState(setup)).tracks.t1[0]?.subtitle === 'One day', 'the title');
  await page.keyboard.press('Escape');

  // Counts titles without reading them. Two steps back are needed, as adding the title and writing
  // it are undone separately, and two steps forward bring it back.
  const isThere = async () => (await clipState(setup)).tracks.t1.length === 1;
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await until(async () => !(await isThere()), 'the film without its title');
  await page.keyboard.down('Shift');
  await page.keyboard.press('Z');
  await page.keyboard.press('Z');
  await page.keyboard.up('Shift');
  await page.keyboard.up('Control');
  await until(isThere, 'the title again');

  // What runs can be looked up beside the film.
  await page.locator(action('shell.context.toggle')).click();
  await page.locator('.context-surface button[aria-label="关闭"]').click();
  await until(async () => !(await page.$('.context-surface')), 'the closed list of tasks');

  await press(frame, '导出');
  await frame.waitForSelector('[role="dialog"]');
  await takeShot(page, 'film-export');
  await press(frame, '导出视频');
  // `until` hands back the first truthy result, so an export node that is not there yet keeps it
  // asking, and its data ends the wait.
  const film = await until(async () => {
    const { document } = await ask(setup, `/api/projects/${projectId}`);
    return document.nodes.find(({ id }: Answer) => id.startsWith('export_'))?.data;
  }, 'the exported film');
  // Blue starts at 7 and lasts 3 seconds, so the film ends at 10.
  assert.equal(film.duration, 10);
  // A quarter of a second before the cut at 3, both colours have to be in the pixel. Full green is
  // 128 in ffmpeg, not 255, hence its lower bound.
  const [red, green2, blue] = pixelsOf(String(film.path), 2.75).at(20, 20);
  assert.ok(red! > 60 && green2! > 30 && blue! < 30, `half way from red to green: ${red} ${green2} ${blue}`);
  // At 6.5 the film is in the gap between green's end at 6 and blue's start at 7: the three
  // colours are dark, while the fourth value, the opacity, is not.
  assert.deepEqual(
    pixelsOf(String(film.path), 6.5)
      .at(20, 20)
      .map((value) => value < 20),
    [true, true, true, false],
  );
});

test('after a rest, too, a jump in the film shows the last picture until the next is there', async (context) => {
  const { page, frame } = await openColors(context);
  const blue = await clipBox(frame, 'blue');
  const ruler = await (await frame.waitForSelector('.film-ruler-marks'))!.boundingBox();
  // Names the strongest colour in the middle of the preview by its channel. An emptied canvas
  // gives `black`, which would end the wait below with the wrong answer.
  const shown = () =>
    frame.$eval('[aria-label="预览"]', (element) => {
      const { width, height } = element as HTMLCanvasElement;
      const pixel = (element as HTMLCanvasElement)
        .getContext('2d')!
        .getImageData(width / 2, height / 2, 1, 1);
      return ['red', 'green', 'blue'].find((_, at) => pixel.data[at]! > 100) ?? 'black';
    });
  await until(async () => (await shown()) === 'red', 'the first picture');
  // Longer than the film waits for a picture.
  await sleep(5500);
  await page.mouse.click(blue.x + blue.width / 2, ruler!.y + 4);
  const seen = await until(async () => {
    const color = await shown();
    return color !== 'red' && color;
  }, 'the next picture');
  assert.equal(seen, 'blue');
});

test('who moves a clip at the same moment as an agent is asked once whose holds, and goes on', async (context) => {
  const { setup, page, frame } = await openColors(context);
  const blue = async () => (await clipState(setup)).tracks.v1.at(-1).startTime;
  const box = await clipBox(frame, 'blue');
  await page.mouse.click(box.x + box.width / 2, box.y + box.height / 2);
  // Its window hears of neither while it is busy.
  const isFree = page.evaluate(() => {
    const end = performance.now() + 2000;
    while (performance.now() < end);
  });
  await changeClipState(setup, (state) => {
    state.tracks.v1.at(-1).startTime = 20;
    return state;
  });
  await frame.evaluate(() => {
    const key = { key: 'ArrowRight', altKey: true, shiftKey: false, bubbles: true };
    // 24 steps of one frame at 24 frames a second move blue by one second, from 8 to 9, while the
    // agent has put it at 20.
    for (let frames = 0; frames < 24; frames += 1)
      document.body.dispatchEvent(new KeyboardEvent('keydown', key));
  });
  await isFree;
  const keep = await page.waitForSelector('[role="alertdialog"] button::-p-text(保留我的更改)');
  await takeShot(page, 'film-contested');
  await keep!.click();
  // Steps of 1/24 do not add up exactly. A thousandth is far less than a frame of about 0.042, so
  // the neighbouring frame is still told apart.
  const isAt = async (time: number) => Math.abs((await blue()) - time) < 0.001;
  await until(() => isAt(9), 'what the person has done');
  // The old place still hits the clip: its middle was at 10 seconds, and blue now covers 9 to 13.
  await page.mouse.click(box.x + box.width / 2, box.y + box.height / 2);
  await page.keyboard.down('Alt');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.up('Alt');
  await until(() => isAt(9 + 1 / 24), 'the next edit');
});
