// A kind of node that the user declares can be added at once, and waits for a file of its own.
import { after, test } from 'node:test';
import { browserCanvas } from './canvas-page.ts';

const { page } = await browserCanvas({ after });

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
const write = (label: string, text: string) =>
  page.locator(`::-p-aria([name="${label}"][role="textbox"])`).fill(text);

test('a declared kind stands in the menu and on the canvas', async () => {
  await press('canvas.add-node-menu');
  await press('canvas.custom-node-types');
  await press('custom-node-types.new');
  await write('名称', 'Relief');
  await write('功能说明', 'Makes a relief of a picture');
  await press('custom-node-types.save');
  await page.waitForSelector('[role="alert"] ::-p-text(文件扩展名)');
  await write('文件扩展名', '.GLB，png');
  await press('custom-node-types.save');
  await page.waitForSelector('.custom-node-types ::-p-text(glb png)');
  await page.keyboard.press('Escape');
  await press('canvas.add-node-menu');
  await page.locator('[role="menuitem"] ::-p-text(Relief)').click();
  await page.waitForSelector('[data-node-kind="file"] ::-p-text(Makes a relief)');
});

test('a 3D model that is still to be made takes words, pictures and a model to make it', async () => {
  await press('canvas.add-node-menu');
  await press('canvas.add.model');
  await page.waitForSelector('[data-node-kind="file"] ::-p-text(生成可预览的 3D 文件)');
  await page.waitForSelector('.node-composer ::-p-text(生成 3D 模型)');
});
