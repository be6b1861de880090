// The tools of a picture: worked on a photo of a camera's size, with the pointer.
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { installProduct, placeWeight } from '../server/test-product-installation.ts';
import { addRegionProducts, REGION_WEIGHTS } from '../server/test-region-products.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * All tests work in one browser canvas and on one stored project, and each adds pictures under
 * titles of its own. The usual path is to upload with `bring`, open a tool on the card, change its
 * settings with mouse or keys, submit, and let `resultOf` find the new node. Settings are checked
 * in the stored document and results in the pixels or sizes of their files, rather than in the
 * page alone. The crop of the photo has to come first, because it takes the first picture of the
 * project for its own.
 */
const media = createTestMedia({ after });
/** A ComfyUI that paints everything red, where the machine allows a small internet. */
const hasModel = Boolean(enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }));
const comfy = copyComfyFolder();
const product = installProduct({
  change(registry, review) {
    addRegionProducts(registry, review);
    // Width and height are each tied to the node field of the same name; the other controls keep
    // what they had.
    const { controls } = registry.capabilityProfiles[0] as { controls: { id: string; nodeField?: string }[] };
    for (const control of controls)
      if (['width', 'height'].includes(control.id)) control.nodeField = control.id;
  },
});
after(() => {
  comfy.remove();
  product.remove();
});
const models = join(comfy.root, 'ComfyUI', 'models');
mkdirSync(join(comfy.root, 'ComfyUI', 'input'), { recursive: true });
product.placeWeights(join(models, 'checkpoints'));
for (const name of REGION_WEIGHTS) placeWeight(join(models, 'checkpoints', `${name}.safetensors`));
// The folders are named to the application through the environment, so this has to stand before
// the canvas is opened below.
Object.assign(process.env, {
  QUILLION_COMFY_ROOT: comfy.root,
  QUILLION_RESOURCE_ROOT: product.root,
  FABRIO_IMAGE_PYTHON: '/usr/bin/python3',
});
const { setup, page } = await browserCanvas({ after });

const press = (id: string) => page.locator(action(id)).click();

/**
 * Waits until a picture of this title is stored, and takes the first one. Titles must therefore
 * differ between the tests, which share the project.
 */
const named = async (title: string) =>
  (await until(async () => (await pictures()).find(({ data }) => data.title === title), title))!;
/**
 * A picture that no tool has worked on yet may have no settings, whatever the type says; callers
 * that can come so early use `?.`.
 */
const settingsOf = async (title: string) =>
  (await named(title)).data.editorSettings as Record<string, unknown>;
/**
 * Looks once and doesn't wait, unlike the locators.
 */
const isThere = (selector: string) => page.$(selector).then(Boolean);

/** The file of a node's picture. */
async function fileOf({ data }: CanvasNode): Promise<string> {
  // A node only holds the id of its asset; the path of the file is found in the read models.
  const { assets } = (await setup.request('/api/projects/default/read-models')) as {
    assets: Record<string, { artifactPath: string }>;
  };
  return assets[data.assetId as string]!.artifactPath;
}

const stored = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
const pictures = async () => (await stored()).document.nodes.filter(({ type }) => type === 'image');

/**
 * Opens the panel of assets, uploads, and closes it with the same button. Only the card of the
 * first file is waited for, so the others may still be on their way when this returns.
 */
async function bring(...files: string[]): Promise<void> {
  await press('canvas.assets');
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
  await press('canvas.assets');
  const { id } = await named(basename(files[0]!));
  await page.waitForSelector(`[data-node-id="${id}"]`);
}

/** Selects the card, and opens one of its tools. */
async function openTool(
  nodeId: string,
  tool: string,
  panel = `.image-tool-panel[data-tool="${tool}"]`,
): Promise<void> {
  await page.locator(`[data-node-id="${nodeId}"] img`).click();
  // The button for more tools shows that the toolbar is there. Without this wait, the look for the
  // tool itself could come too early and take it for hidden.
  await page.waitForSelector(action('canvas.image-node.more'));
  const place = action(`canvas.image-node.tool-${tool}`);
  // A tool without a place of its own in the toolbar is behind this button.
  if (!(await isThere(place))) await press('canvas.image-node.more');
  await page.locator(place).click();
  await page.waitForSelector(panel);
}

/** From the middle of an element, in steps. */
async function drag(selector: string, dx: number, dy: number, steps = 10): Promise<void> {
  // The distances are pixels of the page, counted from the middle of the element, and not pixels
  // of the picture.
  const element = await page.waitForSelector(selector, { visible: true });
  const { x, y, width, height } = (await element!.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + dx, y + height / 2 + dy, { steps });
  await page.mouse.up();
}

async function resultOf(before: readonly CanvasNode[]): Promise<CanvasNode> {
  // The result is the picture whose id wasn't there before. The list must therefore be read before
  // the tool is submitted, or a quick result would count as known and never be found.
  const known = new Set(before.map(({ id }) => id));
  const result = await until(
    async () => (await pictures()).find((node) => !known.has(node.id)),
    'the result',
  );
  // The tool closes once it has kept what it was run with.
  await page.waitForSelector('.image-tool-panel, .is-color-adjust', { hidden: true });
  return result!;
}

test('a crop by its handles at 300 % has exactly the size that is shown, in one undo step', async () => {
  await bring(media.picture('photo.png', 'testsrc2=s=4000x3000'));
  const photo = await until(async () => (await pictures())[0], 'the photo');
  await openTool(photo!.id, 'crop');
  await press('canvas.image-tool.crop.ratio-16:9');
  // A picture that has not loaded yet can't be moved.
  await page.waitForSelector('.image-tool-handle[data-handle="nw"]');
  // Six steps lead to a shown 299%, which is the 300 % of the title.
  for (let step = 0; step < 6; step += 1) await page.locator('[aria-label="放大原图"]').click();
  assert.equal(await page.$eval('[aria-label="预览比例"]', ({ textContent }) => textContent), '299%');
  // At this zoom the corner is out of sight.
  await page.keyboard.down('Alt');
  // With Alt held, the drag moves the picture right and down, which brings its upper left corner
  // into sight.
  await drag('.image-preview-room', 590, 300);
  await page.keyboard.up('Alt');
  const settings = async () => (await pictures())[0]!.data.editorSettings as Record<string, unknown>;
  await until(async () => (await settings())?.cropAspect === '16:9', 'the shape in the node');

  // Read after the shape has been stored, so that the next revision can only belong to the drag.
  // Its forty small moves must end up in a single write.
  const { revision } = await stored();
  await drag('.image-tool-handle[data-handle="nw"]', 160, 90, 40);
  const shownSize = () => page.$eval('.image-tool-note', ({ textContent }) => textContent);
  const note = await shownSize();
  const cropped = await until(
    async () => (await settings()).cropX as number | undefined,
    'the drag in the node',
  );
  assert.equal((await stored()).revision, revision + 1, 'one write for the drag');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // The shape alone sets no `cropX`, so one step back has to take it away altogether, while the
  // shape stays.
  await until(async () => (await settings()).cropX === undefined, 'the crop before the drag');
  await page.keyboard.down('Control');
  await page.keyboard.press('y');
  await page.keyboard.up('Control');
  await until(async () => (await settings()).cropX === cropped, 'the drag again');
  // The page may follow the stored document a little later, and the size is compared with the
  // result below.
  await until(async () => (await shownSize()) === note, 'its size in the page');

  const before = await pictures();
  await press('canvas.enhance-image.submit');
  const { data } = await resultOf(before);
  const { assets } = (await setup.request('/api/projects/default/read-models')) as {
    assets: Record<string, { width: number; height: number }>;
  };
  const result = assets[data.assetId as string]!;
  assert.equal(`${result.width} × ${result.height}`, note);
  // Whole pixels can't always meet the shape exactly. A width of 3000 would need a height of
  // 1687.5; with 1688 the ratio is 1.7773, which is 0.0005 off and still accepted.
  assert.ok(Math.abs(result.width / result.height - 16 / 9) < 0.001);
  assert.equal((await pictures())[0]!.data.assetId, photo!.data.assetId, 'the original stays');
});

const EFFECT = '[alt="实际调色效果"]';

/** Once nothing is being computed any more. */
async function shownColors(): Promise<string> {
  // Both are asked in one go: the picture of the effect has to be there, and the sign of an update
  // has to be gone. Otherwise the source could still be that of an earlier value.
  await until(
    async () => (await isThere(EFFECT)) && !(await isThere('[aria-label="正在更新调色预览"]')),
    'the colours',
  );
  return page.$eval(EFFECT, (image) => (image as HTMLImageElement).src);
}

test('the comparison ends on the last colours; a look from a file is the same after a restart', async () => {
  await bring(media.picture('tones.png', 'testsrc2=s=640x480'));
  const tones = await named('tones.png');
  await openTool(tones.id, 'color-adjust', '.is-color-adjust');
  const slider = await page.waitForSelector('input[aria-label="亮度"]');
  await slider!.focus();
  // The presses follow each other without waiting for a preview, so earlier values may still be
  // computed when the last one is set.
  for (let step = 0; step < 40; step += 1) await page.keyboard.press('ArrowRight');
  await until(async () => (await settingsOf('tones.png'))?.brightness === 40, 'the last value in the node');
  const colorSettings = await settingsOf('tones.png');
  // Asks the server for the same picture with the stored settings. Its answer has to equal what
  // the page shows, character by character.
  const asked = {
    projectId: 'default',
    assetId: tones.data.assetId,
    times: [0],
    maxDim: 1024,
    colorSettings,
  };
  const { contentItems } = (await setup.request('/api/media/inspect', asked)) as {
    contentItems: { type: string; imageUrl?: string }[];
  };
  const last = contentItems.find(({ type }) => type === 'inputImage')?.imageUrl;
  assert.equal(await shownColors(), last);

  const input = (await page.$('.color-adjust-look input')) as ElementHandle<HTMLInputElement>;
  const cube = (name: string, text: string) => {
    const path = join(media.folder, name);
    writeFileSync(path, text);
    return path;
  };
  await input.uploadFile(cube('notes.cube', 'Bring milk.'));
  await page.waitForSelector('.color-adjust-problem ::-p-text(不是有效的 .cube LUT 文件。)');
  // A file that was refused leaves no trace in the settings.
  assert.equal((await settingsOf('tones.png')).lutAssetId, undefined);
  // Each colour becomes its opposite.
  const corners = Array.from({ length: 8 }, (_, at) => [at & 1, (at >> 1) & 1, at >> 2]);
  const rows = corners.map((corner) => corner.map((side) => 1 - side).join(' '));
  await input.uploadFile(cube('opposite.cube', ['LUT_3D_SIZE 2', ...rows, ''].join('\n')));
  await until(async () => (await settingsOf('tones.png')).lutAssetId, 'the look in the node');
  const before = await shownColors();
  assert.notEqual(before, last);

  await setup.stopServer();
  await setup.startServer();
  // Leaves the old page first, so that what is seen afterwards was loaded from the restarted
  // server.
  await page.goto('about:blank');
  await page.goto(setup.sessionAddress());
  await page.waitForSelector('.canvas-view');
  await page.locator(`[data-node-id="${tones.id}"] img`).click();
  // The source is the same text as before, so the look was read back from what was stored and
  // gives the same picture.
  assert.equal(await shownColors(), before);
  const known = await pictures();
  await press('canvas.image-tool.color-adjust.apply');
  const result = pixelsOf(await fileOf(await resultOf(known)));
  // The place is first shown to be red in the original; otherwise the check of the result would
  // prove nothing.
  const [red, green, blue] = pixelsOf(await fileOf(tones)).at(20, 300);
  assert.ok(red! > 200 && green! < 50 && blue! < 50, 'a red place');
  // Only the order of red and green is compared, because the brightness was raised as well and the
  // values aren't plain opposites.
  const [less, more] = result.at(20, 300);
  assert.ok(less! < more!, 'is red no more');
});

test('one cell of a picture is replaced, and nothing else; a picture of another size is told its size', async () => {
  const plain = (name: string, color: string, size: string) =>
    media.picture(name, `color=${color}:s=${size}`);
  await bring(
    media.picture('sheet.png', 'testsrc2=s=600x400'),
    plain('tile.png', 'white', '200x200'),
    plain('wide.png', 'white', '300x200'),
  );
  const sheet = await named('sheet.png');
  await openTool(sheet.id, 'annotate');
  // With a model the panel offers several ways to work, and this one has to be chosen. Without
  // one, the steps below expect it to be open already.
  if (hasModel) await page.locator('.image-tool-panel ::-p-text(替换宫格)').click();
  const choose = async (name: string) => {
    await press('canvas.image-tool.annotate.replacement-asset');
    await page.locator(`[role="option"] ::-p-text(${name})`).click();
  };
  // Two rows and three columns divide 600×400 into cells of 200×200, so the tile fits and the wide
  // picture doesn't.
  await page.locator('[aria-label="替换宫格行数"]').fill('2');
  await page.locator('.image-tool-cells [aria-label="第 1 行 · 第 3 列"]').click();
  await choose('wide.png');
  await page.waitForSelector('.image-tool-panel ::-p-text(替换图片须为 200×200)');
  // Submitting in spite of the wrong size has to end in an alert that names the size.
  await press('canvas.enhance-image.submit');
  await page.waitForSelector('.image-tool-panel [role="alert"] ::-p-text(200)');
  await choose('tile.png');
  // Read after the refused attempt, so only the picture from the next one can count as the result.
  const known = await pictures();
  await press('canvas.enhance-image.submit');
  const [before, after] = [await fileOf(sheet), await fileOf(await resultOf(known))].map((file) =>
    pixelsOf(file),
  );
  // Every seventh pixel is compared in both directions. The samples come close to the edges of the
  // cell: 399 is still outside and 406 inside, 196 is inside and 203 outside.
  for (let x = 0; x < 600; x += 7) {
    for (let y = 0; y < 400; y += 7) {
      const wanted = x >= 400 && y < 200 ? [255, 255, 255, 255] : before!.at(x, y);
      assert.deepEqual(after!.at(x, y), wanted, `${x} ${y}`);
    }
  }
});

test('exactly the pixels of the chosen colour change', { skip: !hasModel }, async () => {
  await setup.request('/api/models/config', { roots: [models] }, 'PUT');
  // Two greens, and a blue that has nothing to do with them.
  const colors =
    "geq=r='if(lt(X,200),20,if(lt(X,400),45,30))':g='if(lt(X,400),200,40)':b='if(lt(X,400),60,220)'";
  // The left third is 20, 200, 60, the middle 45, 200, 60 and the right 30, 40, 220. The greens
  // thus differ by 25 in red alone, while the blue is far from both. The format comes first, so
  // that the expressions work on red, green and blue.
  const drawn = ['-f', 'lavfi', '-i', 'color=black:s=600x400', '-vf', `format=rgb24,${colors}`];
  await bring(media.make('greens.png', ...drawn, '-frames:v', '1'));
  const greens = await named('greens.png');
  await openTool(greens.id, 'annotate');
  await page.locator('.image-tool-panel ::-p-text(同色域)').click();
  // It lies on the picture once that has its place.
  const picture = (await (await page.waitForSelector('.image-tool-handles'))!.boundingBox())!;
  // A sixth of the width is the middle of the left third, so the click picks the first green.
  await page.mouse.click(picture.x + picture.width / 6, picture.y + picture.height / 2);
  const isMarked = () => isThere('.image-tool-panel ::-p-text(高亮部分为实际修补区域。)');
  await until(isMarked, 'the marked pixels');
  await page.locator(action('canvas.image-tool.prompt')).fill('red paint');

  const apply = async (tolerance: number) => {
    const slider = await page.waitForSelector('input[aria-label="同色域容差"]');
    await slider!.focus();
    const value = async () => Number(await slider!.evaluate((input) => (input as HTMLInputElement).value));
    // The direction is chosen once, from the value at the start, and the loop ends only on the
    // exact number. The tolerance must therefore be one that the slider can stop at.
    for (
      const key = (await value()) < tolerance ? 'ArrowRight' : 'ArrowLeft';
      (await value()) !== tolerance;
    ) {
      await page.keyboard.press(key);
    }
    // The marks belong to a tolerance, so they are waited for again before submitting.
    await until(isMarked, 'the marked pixels');
    const known = await pictures();
    await press('canvas.enhance-image.submit');
    return pixelsOf(await fileOf(await resultOf(known)));
  };
  const before = pixelsOf(await fileOf(greens));
  // Tells for each third of the picture whether its samples stayed or changed. A third that
  // changed only in part gives two entries, so the comparison with exactly three would fail.
  const changed = async (after: Awaited<ReturnType<typeof apply>>) => {
    const columns = new Set<string>();
    for (let x = 3; x < 600; x += 11) {
      for (let y = 3; y < 400; y += 11) {
        const isSame = String(after.at(x, y)) === String(before.at(x, y));
        // Dividing by 200 gives the third: 190 falls into 0, left, and 201 into 1, middle.
        columns.add(`${['left', 'middle', 'right'][Math.floor(x / 200)]} ${isSame ? 'stays' : 'changes'}`);
      }
    }
    return [...columns];
  };
  // A tolerance of 4 is less than the 25 between the greens, so only the one that was clicked
  // changes.
  assert.deepEqual(await changed(await apply(4)), ['left changes', 'middle stays', 'right stays']);
  // Opened on the original again and not on the first result, so both runs start from the same
  // pixels.
  await openTool(greens.id, 'annotate');
  // With 30 the second green is within reach, and the blue still isn't.
  assert.deepEqual(await changed(await apply(30)), ['left changes', 'middle changes', 'right stays']);
});

test('a model of this machine draws the shots of a script, cell by cell', { skip: !hasModel }, async () => {
  await bring(media.picture('fox.png', 'testsrc2=s=800x600'));
  const fox = await named('fox.png');
  await page.locator(`[data-node-id="${fox.id}"] img`).click();
  await press('canvas.node.describe');
  await press('canvas.image-node.model');
  await page.locator('[role="menu"] ::-p-text(Product painter)').click();
  const words = ['a fox wakes', 'it walks', 'it runs', 'rain', 'a door', 'the moon'];
  const place = { position: { x: 0, y: 3000 }, size: { width: 350, height: 300 } };
  // Blank lines separate the six shots, and each of them is expected as one cell, numbered from 1.
  const node = { id: 'script', type: 'text', ...place, data: { title: 'Script', text: words.join('\n\n') } };
  await setup.edit('/api/canvas/add-node', { node });
  await openTool(fox.id, 'storyboard-grid');
  const cells = () => page.$$eval('.image-tool-shots > li', (all) => all.map((each) => each.textContent));
  await until(async () => (await cells()).length === words.length, 'the cells over the picture');
  assert.deepEqual(
    await cells(),
    words.map((each, at) => `${at + 1} ${each}`),
  );
  await takeShot(page, 'storyboard');
  // Taken before the run starts, as `resultOf` needs it.
  const known = await pictures();
  await press('canvas.storyboard-grid.generate');
  await page.waitForSelector('.image-tool-panel footer .media-operation');
  await takeShot(page, 'storyboard-run');
  const sheet = pixelsOf(await fileOf(await resultOf(known)));
  // Six shots lie in three columns and two rows; only a sheet that divides evenly gives cells of
  // whole pixels.
  assert.deepEqual([sheet.width % 3, sheet.height % 2], [0, 0]);
  assert.ok(Math.abs(sheet.width / sheet.height - 16 / 9) < 0.02);
});

test('handles follow the arrow keys; Escape in the middle of a stroke loses nothing', async () => {
  await bring(media.picture('wall.png', 'testsrc2=s=800x600'));
  const wall = await named('wall.png');
  await openTool(wall.id, 'crop');
  await page.waitForSelector('.image-tool-handle[data-handle="nw"]');
  // The arrow keys move the handle that has the focus.
  await page.focus('.image-tool-handle[data-handle="nw"]');
  await page.keyboard.down('Shift');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.up('Shift');
  // A missing value becomes NaN, which is greater than nothing, so the wait below goes on until
  // the key has had its effect.
  const x = async () => Number((await settingsOf('wall.png')).cropX);
  await until(async () => (await x()) > 10, 'the corner further in');
  // A number that is corrected after Enter stays one, and the picture its card.
  const width = await page.waitForSelector('.image-tool-panel input[type="number"]');
  // Three clicks select the old number, so that typing replaces it.
  await width!.click({ count: 3 });
  await page.keyboard.type('300');
  await page.keyboard.press('Enter');
  // Takes the last digit of 300 away, and the 1 that follows makes it 301. If the field had lost
  // the keyboard on Enter, this key would have gone to the canvas and its selected card.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('1');
  // The width is stored as a share of a hundred. The picture is 800 wide, so a hundredth is 8
  // pixels, and 301 pixels are stored as 37.625.
  const pixels = async () => Math.round(Number((await settingsOf('wall.png')).cropWidth) * 8);
  await until(async () => (await pixels()) === 301, 'the corrected width');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.image-tool-panel', { hidden: true });

  // The steps from here on use ways to work that need a model.
  if (!hasModel) return;
  await openTool(wall.id, 'annotate');
  await page.locator('.image-tool-panel ::-p-text(按要求修改)').click();
  await page.locator('.image-tool-panel ::-p-text(画笔)').click();
  const { x: left, y: top } = (await (await page.waitForSelector('.image-tool-strokes'))!.boundingBox())!;
  await page.mouse.move(left + 50, top + 50);
  await page.mouse.down();
  await page.mouse.move(left + 90, top + 90, { steps: 4 });
  // The mouse button is still down, so this comes in the middle of the stroke; the moves after it
  // go on with the same press.
  await page.keyboard.press('Escape');
  await page.mouse.move(left + 150, top + 60, { steps: 4 });
  await page.mouse.up();
  // Now that the button is up, Escape closes the tool.
  await page.keyboard.press('Escape');
  await page.waitForSelector('.image-tool-panel', { hidden: true });
  const strokes = async () => (await settingsOf('wall.png')).maskStrokes as { points: { x: number }[] }[];
  // Exactly one stroke may be stored: the first Escape must neither throw it away nor split it in
  // two.
  const [stroke, ...more] = (await until(strokes, 'the stroke in the node'))!;
  assert.deepEqual(more, []);
  assert.ok(stroke!.points.at(-1)!.x > 20, 'as far as it was drawn');
});

test('who takes back at once what was chosen in a tool loses nothing else', async () => {
  const title = 'still.png';
  await bring(media.picture(title, 'testsrc2=s=640x480'));
  await openTool((await named(title)).id, 'crop');
  const shape = async () => (await settingsOf(title))?.cropAspect;
  await press('canvas.image-tool.crop.ratio-16:9');
  await until(async () => (await shape()) === '16:9', 'the first shape');
  // The first shape is stored by now, so the count below begins with the second one.
  const { revision } = await stored();
  const buttons = ['canvas.image-tool.crop.ratio-1:1', 'canvas.undo'].map(action);
  // However busy the machine is.
  await page.evaluate(async (selectors) => {
    for (const selector of selectors) {
      document.querySelector<HTMLElement>(selector)!.click();
      await new Promise(requestAnimationFrame);
    }
  }, buttons);
  // The new shape and the step back are a write each. The shape was 16:9 before the clicks too, so
  // without waiting for both writes the last check could pass before anything had happened.
  await until(async () => (await stored()).revision >= revision + 2, 'the second shape and the step back');
  assert.equal(await shape(), '16:9');
});
