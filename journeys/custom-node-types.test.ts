// Nodes that wait for a file: of a kind that the user declares, and a 3D model that is still to be made.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { paintingAdapter } from '../stand-ins/workers/worker-resources.ts';
import { browserCanvas } from './canvas-page.ts';
import { removeFolder } from './remove-folder.ts';

/**
 * Both tests share this one page and its canvas, so the second finds the card that the first has
 * added.
 */
const { page, setup } = await browserCanvas({ after });

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
const write = (label: string, text: string) =>
  page.locator(`::-p-aria([name="${label}"][role="textbox"])`).fill(text);

test('a declared kind stands in the menu and on the canvas', async () => {
  // As an earlier version stored it.
  await page.evaluate(() => {
    // Written before the menu is opened. The entry has only an id and a name, and must still be
    // listed.
    localStorage.setItem('quillion.custom-node-definitions.v1', JSON.stringify([{ id: 'old', name: 'Old' }]));
  });
  await press('canvas.add-node-menu');
  await press('canvas.custom-node-types');
  await page.waitForSelector('.custom-node-types ::-p-text(Old)');
  await press('custom-node-types.new');
  await write('名称', 'Relief');
  await write('功能说明', 'Makes a relief of a picture');
  // Saved without an extension on purpose: the alert has to name the missing field, and the dialog
  // has to stay open for it.
  await press('custom-node-types.save');
  await page.waitForSelector('[role="alert"] ::-p-text(文件扩展名)');
  // A leading dot, capitals and a full-width comma are all accepted: '.GLB，png' is listed as 'glb
  // png'.
  await write('文件扩展名', '.GLB，png');
  await press('custom-node-types.save');
  await page.waitForSelector('.custom-node-types ::-p-text(glb png)');
  await page.keyboard.press('Escape');
  await press('canvas.add-node-menu');
  await page.locator('[role="menuitem"] ::-p-text(Relief)').click();
  await page.waitForSelector('[data-node-kind="file"] ::-p-text(Makes a relief)');
});

test('a 3D model is made by a model of this machine, into the node that was added for it', async () => {
  const models = mkdtempSync(join(tmpdir(), 'fabrio-sculptors-'));
  after(() => removeFolder(models));
  // The file holds nothing but zeros. Its name is what counts, as it fits the pattern sculptor-*
  // of the adapter below.
  writeFileSync(join(models, 'sculptor-1.safetensors'), Buffer.alloc(1024));
  await setup.request('/api/models/config', { roots: [models] }, 'PUT');
  const sculptor = {
    id: 'sculptor',
    family: 'sculptors',
    kind: '3d',
    match: { filePatterns: ['sculptor-*'] },
  };
  // sculptor is spread last, so its id, family, kind and match replace those of the painting
  // adapter, and the rest of that manifest stays.
  await setup.request('/api/model-adapters/register', { manifest: { ...paintingAdapter(), ...sculptor } });
  // As after a folder of models was added in the settings.
  await page.evaluate(() => dispatchEvent(new Event('fabrio:model-catalog-changed')));
  await press('canvas.add-node-menu');
  await press('canvas.add.model');
  // The Relief card is of the kind file too, so the hint in the card is what tells the new node
  // from it.
  await page.waitForSelector('[data-node-kind="file"] ::-p-text(生成可预览的 3D 文件)');
  await press('canvas.3d-node.model');
  await page.locator('[role="menu"] ::-p-text(sculptor)').click();
  await page.locator('.node-composer textarea').fill('a vase');
  await press('canvas.3d-node.generate');
  // Only of a model that is there a storyboard can be planned.
  await page.waitForSelector('[data-action-ui-id="canvas.model-node.storyboard"]');
});
