// The model files of this machine: their folders, the packages that become workflows, and the settings of a model as JSON.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { startPackageNodes } from '../server/test-package-nodes.ts';
import { installProduct, placeWeight } from '../server/test-product-installation.ts';
import type { Answer } from '../server/test-server.ts';
import { browserCanvas } from './canvas-page.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

// Others use the port of ComfyUI at the same time.
enterSmallInternet({ addresses: [], hosts: [] });

const home = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
after(() => rmSync(home, { recursive: true, force: true }));
const [one, two] = [join(home, 'one'), join(home, 'two')];
const product = installProduct();
after(product.remove);
product.placeWeights(one);
placeWeight(join(two, 'unheard-of.safetensors'));
const painter = join(two, 'Small Painter');
mkdirSync(painter);
const index = { _class_name: 'StableDiffusionPipeline', text_encoder: ['transformers', 'CLIPTextModel'] };
writeFileSync(join(painter, 'model_index.json'), JSON.stringify(index));
placeWeight(join(painter, 'unet', 'diffusion_pytorch_model.safetensors'));
placeWeight(join(painter, 'text_encoder', 'model.safetensors'));
process.env.QUILLION_RESOURCE_ROOT = product.root;
const { setup, page } = await browserCanvas({ after });
const ask = (path: string, body?: object, method?: string) =>
  setup.request(path, body, method) as Promise<Answer>;

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`).click();
const sees = (text: string, within = '.ui-dialog') => page.waitForSelector(`${within} ::-p-text(${text})`);
const shot = (name: string) => takeShot(page, name);
async function openModels(): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await page.locator('[data-action-ui-id="settings-generationModels"]').click();
}
async function write(selector: string, text: string): Promise<void> {
  await page.waitForSelector(selector);
  await page.$eval(
    selector,
    (field, value) => {
      const set = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!;
      set.call(field, value);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    },
    text,
  );
}

test('two folders are saved as two, whatever stands between them, and no model is loaded', async () => {
  await openModels();
  await press('settings.model.files');
  const folders = '[data-action-ui-id="model-files.folders"]';
  // Nobody can write before the folders of now stand there.
  await page.waitForFunction(
    (field) => document.querySelector<HTMLTextAreaElement>(field)?.value,
    {},
    folders,
  );
  await write(folders, `${one}; ${two}\n\n`);
  await press('model-files.save');
  await sees('目录设置已保存，发现 ');
  assert.deepEqual((await ask('/api/models?indexOnly=true')).config.roots, [one, two]);
  await press('model-files.scan');
  await sees('未加载任何模型。');
  await sees('unheard-of.safetensors');
  await shot('model-files');
});

test('a package without a loader says what it needs; with one its workflow stands in the library', async () => {
  await sees('Small Painter');
  await press('model-packages.prepare');
  await sees('请先启动 ComfyUI');
  const { origin, close } = await startPackageNodes(() => ['Small Painter']);
  after(close);
  await ask('/api/models/comfy-schema/capture', { origin });
  await press('model-packages.prepare');
  await sees('可以使用：工作流已在工作流库中。');
  await shot('model-package');
  const { workflows } = await ask('/api/comfyui/workflows');
  assert.match(JSON.stringify(workflows), /small[ -_]painter/i);
  await press('model-packages.remove');
  await sees('准备记录已移除');
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => !document.querySelector('[data-action-ui-id="model-files"]'));
});

test('the settings of a model change field by field, on the state that was read', async () => {
  const field = '[data-action-ui-id="model-product.json-editor"] textarea';
  const line = '[data-action-ui-id="model-product.json-editor"]';
  await press('settings.model.product');
  await page.locator('[role="option"] ::-p-text(Product painter)').click();
  await press('model-product.edit-settings');
  await page.waitForSelector(field);
  const text = await page.$eval(field, (area) => (area as HTMLTextAreaElement).value);
  const records = JSON.parse(text);
  await write(field, JSON.stringify(records, null, 4));
  await press('model-product.save-settings');
  await sees('配置没有变动。', line);
  await shot('model-json');
  const changed = (change: object) =>
    JSON.stringify({ ...records, products: [{ ...records.products[0], ...change }] });
  await write(field, changed({ nodeKind: 'video' }));
  await press('model-product.save-settings');
  await sees('不能将当前模型改到另一媒体类别', line);

  // Somebody else saves in between: what was typed stays.
  const { revision, sourceDigest } = await ask('/api/models/products/config');
  const patch = { collection: 'loras', recordId: 'ink-style', path: '/label', op: 'set', value: 'Blue ink' };
  const mine = changed({ label: 'My painter' });
  await write(field, mine);
  await ask(
    '/api/models/products/config',
    { expectedRevision: revision, expectedDigest: sourceDigest, recordPatches: [patch] },
    'PUT',
  );
  if (await page.$('[data-action-ui-id="model-product.save-settings"]:enabled')) {
    await page.click('[data-action-ui-id="model-product.save-settings"]');
  }
  await sees('配置已更新', line);
  assert.equal(await page.$eval(field, (area) => (area as HTMLTextAreaElement).value), mine);
  await press('model-product.read-settings');
  await until(
    async () => (await page.$eval(field, (area) => (area as HTMLTextAreaElement).value)).includes('Blue ink'),
    'the present settings',
  );
  const now = JSON.parse(await page.$eval(field, (area) => (area as HTMLTextAreaElement).value));
  now.products[0].label = 'My painter';
  await write(field, JSON.stringify(now));
  await press('model-product.save-settings');
  await sees('模型配置已保存', line);
  const { configuration } = await ask('/api/models/products/config');
  assert.equal(configuration.products.find(({ id }: Answer) => id === 'painter').label, 'My painter');
});
