// The assets panel in the hands of somebody with many files: brought in, found again, told apart, copied and deleted.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { applicationCanvas } from './canvas-page.ts';
import { action, fileDialog } from './page-actions.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
/**
 * The tests share this page and run in order, each taking up what the one before left: the open
 * panel, the text in its search field and the assets listed. Run alone, a later test would find
 * nothing to act on.
 */
const { page } = await applicationCanvas({ after });

const click = (id: string) => page.locator(action(id)).click();
const hasText = (text: string) =>
  page.waitForFunction((wanted) => document.body.textContent.includes(wanted), {}, text);
/** Looks out for the notice before there is one: it goes by itself. */
const tells = (text: string, work: () => Promise<void>) => Promise.all([hasText(text), work()]);
const listed = (count: number) => page.waitForSelector(`[data-assets-count="${count}"]`);

/** Lets files go over the page as the user does, who comes from its edge. */
async function drop(at: { x: number; y: number }, ...files: string[]): Promise<void> {
  // The DevTools protocol makes the browser itself deliver the drag, so the page gets real files,
  // which a script in the page could not give it from paths on disk.
  const devtools = await page.createCDPSession();
  const data = { items: [], files, dragOperationsMask: 1 };
  // The drag enters at the same x but at y = 700. For a drop at (420, 200) the page sees (420,
  // 700) twice, then (420, 200) twice, the last time as the drop.
  const edge = { x: at.x, y: 700 };
  for (const [type, place] of [
    ['dragEnter', edge],
    ['dragOver', edge],
    ['dragOver', at],
    ['drop', at],
  ] as const) {
    // Each event is awaited, because a drop counts only after the enter and over events that lead
    // to it.
    await devtools.send('Input.dispatchDragEvent', { type, ...place, data });
  }
  await devtools.detach();
}

/** Chooses from the menu of the first asset that is listed. */
async function choose(label: string): Promise<void> {
  // The first asset is whichever the current search puts on top, so a test narrows the list before
  // it calls this.
  await click('canvas.assets-more');
  await page.locator(`::-p-xpath(//*[@role="menuitem"][contains(., "${label}")])`).click();
}

async function search(text: string): Promise<void> {
  const field = (await page.waitForSelector(action('canvas.assets-search'))) as ElementHandle;
  // Three clicks select the old text and Backspace removes it. An empty search therefore clears
  // the field and types nothing.
  await field.click({ count: 3 });
  await page.keyboard.press('Backspace');
  if (text) await field.type(text);
}

const nodeCount = () => page.$$eval('.native-canvas [data-node-id]', (cards) => cards.length);

test('dropped files come in where they fall, and beside the canvas they do nothing', async () => {
  const pictures = ['red', 'green', 'blue'].map((colour) =>
    media.picture(`${colour}.png`, `color=${colour}:s=320x200`),
  );
  // Nothing is awaited for this drop at the side. The count at the end speaks for it: an asset of
  // its own from here would make four instead of three.
  await drop({ x: 100, y: 500 }, pictures[0]!);
  await tells('3 个文件已放到画布上', () => drop({ x: 420, y: 200 }, ...pictures));
  await click('canvas.assets');
  await listed(3);
});

test('an asset is found by the tag it was given', async () => {
  await search('red');
  await listed(1);
  await click('canvas.assets-open');
  // Two tags are given in one text with a full-width comma between them. The search below uses the
  // second alone.
  await page.locator(action('canvas.asset-details.tags')).fill('海边，黄昏');
  await click('canvas.asset-details.save');
  // The dialog has to be gone before the search field behind it can be clicked.
  await page.waitForSelector(action('canvas.asset-details'), { hidden: true });
  await search('黄昏');
  await listed(1);
  await hasText('red.png');
  await click('canvas.assets-open');
  // This name is typed and then given up through Escape and the question that follows, so the
  // panel must still say red.png.
  await page.locator(action('canvas.asset-details.label')).fill('dusk.png');
  await page.keyboard.press('Escape');
  await page.locator('[role=alertdialog] ::-p-text(放弃更改)').click();
  await page.waitForSelector(action('canvas.asset-details'), { hidden: true });
  await hasText('red.png');
});

test('an asset goes to another project, and a second time under a name of its own', async () => {
  await page.evaluate(async () => {
    // A copy needs a project other than the open one, so an empty one is made through the backend,
    // past the user interface.
    const initialDocument = { version: 10, title: 'Sequel', nodes: [], edges: [] };
    await window.localBackend!.projectCreate!({ projectId: 'sequel', initialDocument });
  });
  await choose('复制到其他项目');
  await tells('已将“red.png”复制到', () => click('canvas.asset-copy.apply'));
  await choose('复制到其他项目');
  // The name is taken by now, so applying leads to a question instead of a copy. The notice
  // awaited next contains the new name, and the one from the first copy cannot satisfy it.
  await click('canvas.asset-copy.apply');
  await tells('已将“red 副本.png”复制到', () => click('canvas.asset-copy.keep-both'));
});

test('a picture that two nodes show is deleted for good, and its file with it', async () => {
  const before = await nodeCount();
  await choose('再放一个到画布');
  // The second node must exist before the deletion, or the asset would be deleted with only one
  // node showing it.
  await until(async () => (await nodeCount()) === before + 1, 'the second node');
  await choose('彻底删除');
  await click('canvas.assets-delete-apply');
  await page.waitForSelector(action('canvas.assets-delete-confirm'), { hidden: true });
  await search('');
  await listed(2);
  // The project is read from the backend, not from the page, so this is about what was stored. It
  // looks for the bare letters: any other key or value with "red" in it, such as "shared", would
  // fail the test too.
  const left = await page.evaluate(async () => {
    const { document } = await window.localBackend!.projectOpen!({ projectId: 'default' });
    return JSON.stringify(document).includes('red');
  });
  assert.equal(left, false);
});

test('an asset takes another file, and its card is found beside the panel', async () => {
  await search('blue');
  await listed(1);
  // The height of 400 sets this picture apart from the earlier ones, made at 320x200, and the
  // search through the images below relies on it.
  const another = media.picture('tall.png', 'testsrc=s=200x400');
  const chooser = await fileDialog(page, () => choose('更换文件'));
  await tells('“blue.png”现在使用文件“tall.png”。', () => chooser.accept([another]));
  await search('tall');
  await click('canvas.assets-locate');
  // While no such image has loaded the function returns undefined and is asked again. It ends once
  // the right edge of the picture is at or left of the panel's left edge, so that the panel does
  // not cover it.
  await page.waitForFunction(() => {
    const picture = [...document.querySelectorAll<HTMLImageElement>('.media-card-stage > img')].find(
      ({ naturalHeight }) => naturalHeight === 400,
    );
    const panel = document.querySelector('.assets-panel')!.getBoundingClientRect();
    return picture && picture.getBoundingClientRect().right <= panel.left;
  });
});

test('files that fall on a web page land on the canvas there', async () => {
  // The same button that opened the panel closes it, which leaves the canvas free for the drops.
  await click('canvas.assets');
  await page.waitForSelector('.assets-panel', { hidden: true });
  const html = join(media.folder, 'quay.html');
  writeFileSync(html, '<h1>Quay</h1>');
  await drop({ x: 500, y: 300 }, html);
  // Selected, it takes the pointer itself.
  const shown = await page.waitForSelector('.selected .web-page-frame');
  const { x, y, width, height } = (await shown!.boundingBox())!;
  // Counted once the web page is shown, so that its own node is already included and only the
  // picture can add one.
  const before = await nodeCount();
  await drop({ x: x + width / 2, y: y + height / 2 }, media.picture('boat.png'));
  await until(async () => (await nodeCount()) === before + 1, 'the picture');
});
