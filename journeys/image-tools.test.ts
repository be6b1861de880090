// The tools of a picture: worked on a photo of a camera's size, with the pointer.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { browserCanvas } from './canvas-page.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const { setup, page } = await browserCanvas({ after });

const action = (id: string) => `[data-action-ui-id="${id}"]`;
const press = (id: string) => page.locator(action(id)).click();

const stored = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
const pictures = async () => (await stored()).document.nodes.filter(({ type }) => type === 'image');

async function bring(...files: string[]): Promise<void> {
  await press('canvas.assets');
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
  await press('canvas.assets');
  // What is told of it would lie over the tools.
  await page.locator('.ui-toast button').click();
}

/** Selects the card, and opens one of its tools. */
async function openTool(nodeId: string, tool: string): Promise<void> {
  await page.locator(`[data-node-id="${nodeId}"] img`).click();
  await press('canvas.image-node.more');
  await press(`canvas.image-node.tool-${tool}`);
  await page.waitForSelector(`.image-tool-panel[data-tool="${tool}"]`);
}

/** From the middle of an element, in steps. */
async function drag(selector: string, dx: number, dy: number, steps = 10): Promise<void> {
  const element = await page.waitForSelector(selector, { visible: true });
  const { x, y, width, height } = (await element!.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + dx, y + height / 2 + dy, { steps });
  await page.mouse.up();
}

async function resultOf(before: readonly CanvasNode[]): Promise<CanvasNode> {
  const known = new Set(before.map(({ id }) => id));
  const result = await until(
    async () => (await pictures()).find((node) => !known.has(node.id)),
    'the result',
  );
  return result!;
}

test('a crop by its handles at 300 % has exactly the size that is shown, in one undo step', async () => {
  await bring(media.make('photo.png', '-f', 'lavfi', '-i', 'testsrc2=s=4000x3000', '-frames:v', '1'));
  const photo = await until(async () => (await pictures())[0], 'the photo');
  await openTool(photo!.id, 'crop');
  await press('canvas.image-tool.crop.ratio-16:9');
  for (let step = 0; step < 6; step += 1) await page.locator('[aria-label="放大原图"]').click();
  assert.equal(await page.$eval('[aria-label="预览比例"]', ({ textContent }) => textContent), '299%');
  // At this zoom the corner is out of sight.
  await page.keyboard.down('Alt');
  await drag('.image-preview-room', 590, 300);
  await page.keyboard.up('Alt');
  const settings = async () => (await pictures())[0]!.data.editorSettings as Record<string, unknown>;
  await until(async () => (await settings())?.cropAspect === '16:9', 'the shape in the node');

  const { revision } = await stored();
  await drag('.image-tool-handle[data-handle="nw"]', 160, 90, 40);
  const note = await page.$eval('.image-tool-note', ({ textContent }) => textContent);
  const cropped = await until(
    async () => (await settings()).cropX as number | undefined,
    'the drag in the node',
  );
  assert.equal((await stored()).revision, revision + 1, 'one write for the drag');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await until(async () => (await settings()).cropX === undefined, 'the crop before the drag');
  await page.keyboard.down('Control');
  await page.keyboard.press('y');
  await page.keyboard.up('Control');
  await until(async () => (await settings()).cropX === cropped, 'the drag again');

  const before = await pictures();
  await press('canvas.enhance-image.submit');
  const { data } = await resultOf(before);
  const { assets } = (await setup.request('/api/projects/default/read-models')) as {
    assets: Record<string, { width: number; height: number }>;
  };
  const result = assets[data.assetId as string]!;
  assert.equal(`${result.width} × ${result.height}`, note);
  assert.ok(Math.abs(result.width / result.height - 16 / 9) < 0.001);
  assert.equal((await pictures())[0]!.data.assetId, photo!.data.assetId, 'the original stays');
});
