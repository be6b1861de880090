// A film from a script: its shots get films of their user's own, come into the clip editor at one press, and the next day one of
// them is another one.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, test } from 'node:test';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import type { Answer } from '../server/test-server.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

const { setup, page } = await browserCanvas({ after });
const media = createTestMedia({ after });
const SCRIPT = 'Shot 1 (2 s): a red sun\nShot 2 (2 s): green hills\nShot 3 (2 s): the blue sea';

/**
 * The selector matches the button only while it is enabled, so the click waits for a button that
 * is still busy.
 */
const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
const nodes = async () => ((await setup.request('/api/projects/default')) as ProjectSnapshot).document.nodes;
/**
 * Cards are put in the order of their start times, since the order of the nodes need not be that
 * of the film. The test relies on this where it names the three shots and where it takes the
 * second by its index.
 */
const shots = async () =>
  (await nodes())
    .filter(({ type }) => type === 'clip')
    .toSorted((one, other) => Number(one.data.startTime) - Number(other.data.startTime));
/**
 * Undefined as long as no node belongs to the clip editor, which is why the first wait for it asks
 * with a question mark.
 */
const timeline = async (): Promise<Answer> =>
  (await nodes()).find(({ data }) => data.pluginId === 'clip-studio')?.data.legacyPluginState;
const films = async () => (await nodes()).filter(({ id }) => id.startsWith('export_'));

/**
 * One flat colour for the whole length, so that a single pixel of the exported film tells which
 * shot is on at that moment. The name serves both as the colour for ffmpeg and as part of the file
 * name.
 */
function colour(name: string, seconds: number): string {
  const picture = ['-f', 'lavfi', '-i', `color=${name}:s=320x180:r=24:d=${seconds}`];
  return media.make(`${name}-${seconds}.mp4`, ...picture, '-f', 'lavfi', '-i', `sine=440:d=${seconds}`);
}

/** As somebody drags it there from a folder. */
async function dropOn({ id }: CanvasNode, path: string): Promise<void> {
  const shown = await page.waitForSelector(`[data-node-id="${id}"]`);
  const content = readFileSync(path, 'base64');
  // The file crosses into the page as base64, because arguments of evaluate travel as JSON; the
  // page turns it back into bytes and builds the drop event from its own classes.
  await shown!.evaluate((card, base64) => {
    const { x, y, width, height } = card.getBoundingClientRect();
    const dataTransfer = new DataTransfer();
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
    dataTransfer.items.add(new File([bytes], 'own.mp4', { type: 'video/mp4' }));
    // The drop lands in the middle of the card and bubbles, so that a listener on an element
    // around the card gets it too.
    const at = { clientX: x + width / 2, clientY: y + height / 2, bubbles: true, cancelable: true };
    card.dispatchEvent(new DragEvent('drop', { ...at, dataTransfer }));
  }, content);
  const before = shown && (await nodes()).find((node) => node.id === id)!.data.assetId;
  await until(async () => {
    const { data } = (await nodes()).find((node) => node.id === id)!;
    // A shot can hold a film already, as the hills do at the second drop. Having an asset is
    // therefore not enough: it has to be another one, and not an empty one.
    return data.assetId !== before && data.assetId;
  }, 'the film in its shot');
}

/**
 * Needs the clip editor to be open, because it works inside the frame of that editor. It counts
 * the films first and is done when there is one more; an earlier export can't be taken for the new
 * one that way.
 */
async function exportFilm(): Promise<Answer> {
  const before = (await films()).length;
  // The list of frames holds what is attached at the moment of asking, so it is asked again until
  // the editor's frame has its address.
  const frame = await until(
    () => page.frames().find((each) => each.url().includes('/api/plugins/clip-studio/')),
    'the page of the clip editor',
  );
  await frame!.waitForSelector('[role="option"]');
  await frame!.locator('button::-p-text(导出)').click();
  await frame!.waitForSelector('[role="dialog"]');
  await frame!.locator('button::-p-text(导出视频)').click();
  await until(async () => (await films()).length > before, 'the exported film');
  // Takes the last film for the new one, which holds as long as new nodes are put at the end.
  return (await films()).at(-1)!.data;
}

test('the shots of a script become a film, and a shot that is another one the next day comes into it', async () => {
  const script = { id: 'script', type: 'text', position: { x: 0, y: 0 }, size: { width: 350, height: 300 } };
  await setup.edit('/api/canvas', (document) => ({
    document: { ...document, nodes: [{ ...script, data: { title: 'Script', text: SCRIPT } }] },
  }));
  await page.locator('[data-node-id="script"] .node-card-header').click();
  await page.locator('button::-p-text(拆分镜头)').click();
  await until(async () => (await shots()).length === 3, 'the shots');
  const [sun, hills, sea] = await shots();
  await dropOn(sun!, colour('red', 2));
  await dropOn(hills!, colour('green', 2));
  await dropOn(sea!, colour('blue', 2));
  await press('shell.context.toggle');
  await page.locator('[role="tab"]::-p-text(镜头)').click();
  // The page hears of each film after the project has it.
  await page.waitForFunction(
    () =>
      document.querySelectorAll('.shot-list :is([data-status="completed"], [data-status="ready"])').length ===
      3,
  );
  await press('shell.shots.to-film');
  await until(async () => (await timeline())?.tracks.v1.length === 3, 'the shots in the clip editor');
  await takeShot(page, 'film-shots');

  await press('shell.story-view.timeline');
  await press('shell.story.authority.clip-studio');
  await page.locator(`[aria-label="${sun!.id} 字幕"]:enabled`).fill('Good morning');
  await page.locator(`[aria-label="${hills!.id} 标题"]:enabled`).fill('The hills');
  await page.keyboard.press('Enter');
  // The two entries are stored in different places: the caption in a track of the clip editor, the
  // title on the card of the shot. Each gets a wait of its own.
  await until(async () => (await timeline()).tracks.t1[0]?.subtitle === 'Good morning', 'the caption');
  await until(async () => (await shots())[1]!.data.title === 'The hills', 'the name on its card');
  const names = async () => (await timeline()).mediaLibrary.map(({ name }: Answer) => name);
  // The renamed shot goes by its new title alone, while the other two keep their number and the
  // words of the script.
  assert.deepEqual(await names(), ['镜头 1: a red sun', 'The hills', '镜头 3: the blue sea']);
  await takeShot(page, 'film-story');
  await press('shell.story-view.canvas');

  await page.locator(action('canvas.plugin-node.open-launcher')).click();
  const first = await exportFilm();
  // Three shots of 2 seconds each.
  assert.equal(first.duration, 6);
  await takeShot(page, 'film-editor');
  await page.click(action('canvas.plugin-editor-chrome.close'));

  // White for 3 seconds takes the place of green for 2, so both the length and the colour give
  // away whether the new film was used: 2 + 3 + 2 = 7.
  await dropOn(hills!, colour('white', 3));
  await page.locator(action('canvas.plugin-node.open-launcher')).click();
  await page.waitForSelector(action('canvas.clip-editor.renew'));
  await takeShot(page, 'film-outdated');
  await press('canvas.clip-editor.renew');
  // The export has to wait for the new length in the project, or it could start from the old
  // timeline.
  await until(async () => (await timeline()).totalDuration === 7, 'the longer film');
  const second = await exportFilm();
  assert.equal(second.duration, 7);
  // The second film is red until 2, white until 5 and blue until 7. At 4.5 seconds the first film
  // was already blue, with hardly any red, so a high first value shows that the white shot is in
  // and runs its full 3 seconds. 6.5 seconds lies past the end of the first film.
  const [white] = pixelsOf(String(second.path), 4.5).at(20, 20);
  const [, , blue] = pixelsOf(String(second.path), 6.5).at(20, 20);
  // The limits are loose because encoding a video shifts its colours a little.
  assert.ok(white! > 200 && blue! > 100, `${white} ${blue}`);
});
