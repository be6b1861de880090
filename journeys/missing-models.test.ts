// Who has a ComfyUI but lacks a model's files gets them with one consent, and then makes pictures, films and sounds.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import type { Answer } from '../server/test-server.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { hostedBytes, REVISION, startModelHost } from '../stand-ins/model-host/model-host.ts';
import { copyShippedConfiguration } from '../stand-ins/shipped-configuration.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';
import { removeFolder } from './remove-folder.ts';
import { until } from './until.ts';

// Others use the port of ComfyUI at the same time.
enterSmallInternet({ addresses: [], hosts: [] });

/** The true beginning of a weight file with one tensor that fills it. */
function weightHeader(size: number): Buffer {
  const headerOf = (end: number) =>
    JSON.stringify({ up: { dtype: 'U8', shape: [end], data_offsets: [0, end] } }).padEnd(96);
  const header = headerOf(size - 8 - 96);
  const length = Buffer.alloc(8);
  length.writeBigUInt64LE(BigInt(header.length));
  return Buffer.concat([length, Buffer.from(header)]);
}

/** As large as the real one, but it takes no room. */
function placeSparseWeight(file: string, size: number): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, weightHeader(size));
  truncateSync(file, size);
}

const SIZE = 3 * 1024 ** 2;

test('a model that lacks a file gets it, whatever breaks off on the way, and makes its picture', async (context) => {
  const weight = Buffer.concat([weightHeader(SIZE), Buffer.alloc(SIZE)], SIZE);
  const repoId = 'Comfy-Org/stable-diffusion-v1-5-archive';
  const name = 'v1-5-pruned-emaonly-fp16.safetensors';
  const host = await startModelHost({ [`/${repoId}/resolve/${REVISION}/${name}`]: hostedBytes(weight) }, [
    { id: repoId, sha: REVISION, siblings: [{ rfilename: name }] },
  ]);
  context.after(() => host.close());

  const comfy = copyComfyFolder();
  context.after(comfy.remove);
  const models = join(comfy.root, 'ComfyUI', 'models');
  const resources = mkdtempSync(join(tmpdir(), 'fabrio-shipped-'));
  context.after(() => removeFolder(resources));
  const config = copyShippedConfiguration(resources);
  cpSync(join(import.meta.dirname, '..', 'workflows'), join(resources, 'workflows'), { recursive: true });
  cpSync(join(import.meta.dirname, '..', 'workers'), join(resources, 'workers'), { recursive: true });
  const image = join(config, 'model-products', 'image.json');
  const registry = JSON.parse(readFileSync(image, 'utf8'));
  const [file] = registry.artifacts.find(({ id }: Answer) => id === 'sd15').files;
  file.bytes = SIZE;
  file.inspection.contentSha256 = createHash('sha256').update(weight).digest('hex');
  writeFileSync(image, JSON.stringify(registry));
  for (const kind of ['video', 'audio']) {
    const { artifacts } = JSON.parse(readFileSync(join(config, 'model-products', `${kind}.json`), 'utf8'));
    for (const { id, files } of artifacts) {
      if (!['wan22-5b', 'umt5-xxl', 'wan22-vae', 'stable-audio-open', 't5-base'].includes(id)) continue;
      placeSparseWeight(join(models, files[0].runtimeCategories[0], files[0].relativePath), files[0].bytes);
    }
  }
  Object.assign(process.env, {
    QUILLION_COMFY_ROOT: comfy.root,
    QUILLION_RESOURCE_ROOT: resources,
    HF_ENDPOINT: host.origin,
  });

  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  let page = await setup.open({ look: process.env.LOOK ? JSON.parse(process.env.LOOK) : undefined });
  const shot = (called: string) => takeShot(page, called);
  const action = (id: string) => page.locator(`[data-action-ui-id="${id}"]`);
  const nodes = ['image', 'video', 'audio'].map((type, index) => ({
    id: type,
    type,
    position: { x: index * 400, y: 0 },
    size: { width: 350, height: 200 },
    data:
      type === 'audio'
        ? { title: '', status: 'idle', duration: 0 }
        : { status: 'idle', slots: [], currentSlotIndex: 0 },
  }));
  const patch = nodes.map((value) => ({ op: 'add', path: '/nodes/-', value }));
  await setup.edit('/api/canvas/patch', { patch });
  await page.locator('[data-node-id="image"] .node-card-header').click();
  await action('canvas.image-node.model').click();
  await page.waitForSelector('[role="menu"] ::-p-text(FLUX)');
  const menu = await page.$$eval('[role="menuitemradio"]', (rows) =>
    rows.map(({ textContent }) => textContent),
  );
  assert.match(menu[0]!, /ComfyUI/);
  assert.match(menu[1]!, /Stable Diffusion 1\.5.*3\.0 MB/);
  await shot('menu');
  await page.locator('[role="menu"] ::-p-text(Stable Diffusion 1.5)').click();
  await action('download.offer').wait();
  await shot('missing');
  await action('download.offer').click();
  await action('download.agree').wait();
  await page.waitForSelector('.download-files');
  await shot('offer');
  host.behave({ cutAfter: 1000 });
  await action('download.agree').click();
  await action('download.stop').wait();
  await until(() => host.requests.filter(({ url }) => url.includes('/resolve/')).length >= 4, 'two breaks');
  await shot('broken');
  host.behave({ cutAfter: Number.POSITIVE_INFINITY, pace: 1024 ** 2 / 2 });
  await until(() => existsSync(join(models, 'checkpoints', `${name}.fabrio.partial`)), 'its half');
  await shot('running');
  await action('download.stop').click();
  await action('download.discard').click();
  await until(() => !existsSync(join(models, 'checkpoints', `${name}.fabrio.partial`)), 'no half file');
  // Whoever only wants the picture is led to the same offer, and the card tells of no failure.
  await page.type('[data-action-ui-id="canvas.image-node.prompt"]', 'a fox');
  await action('canvas.image-node.generate').click();
  await action('download.agree').wait();
  await page.waitForSelector('.download-files');
  await shot('asked-for-picture');
  assert.equal(await page.$('.generation-failure'), null);
  host.behave({ pace: 1024 ** 2 / 16 });
  await action('download.agree').click();
  await until(() => existsSync(join(models, 'checkpoints', `${name}.fabrio.partial`)), 'its half once more');
  await action('canvas.image-node.generate').click();
  await page.waitForSelector('.composer-failure');
  await shot('asked-too-early');
  assert.equal(await page.$('.generation-failure'), null);
  await setup.stopServer('SIGKILL');
  host.behave({ pace: Number.POSITIVE_INFINITY });
  await setup.startServer();
  await page.close();
  page = await setup.open();
  await until(() => existsSync(join(models, 'checkpoints', name)), 'the file');
  await shot('done');

  for (const [kind, name] of [
    ['image', ''],
    ['video', 'Wan 2.2 5B'],
    ['audio', 'Stable Audio Open'],
  ] as const) {
    const model = action(`canvas.${kind}-node.model`);
    // Also where the notice of the last result has just come.
    await page.locator(`[data-node-id="${kind}"] .node-card-header`).click();
    await model.wait();
    if (name) {
      await model.click();
      await page.locator(`[role="menu"] ::-p-text(${name})`).click();
    }
    await page.type(`[data-action-ui-id="canvas.${kind}-node.prompt"]`, 'a fox');
    await shot(`before-${kind}`);
    await action(`canvas.${kind}-node.generate`).click();
    await until(
      async () => {
        const { document } = (await setup.request('/api/projects/default')) as Answer;
        return document.nodes.find(({ id }: Answer) => id === kind).data.assetId;
      },
      `the result of ${kind}`,
      async () => {
        await shot(`failed-${kind}`);
        const { document } = (await setup.request('/api/projects/default')) as Answer;
        return document.nodes.find(({ id }: Answer) => id === kind).data;
      },
    );
  }
  await shot('made');
});

test('who fetches a model without ComfyUI is led to where its folder is chosen', async (context) => {
  for (const name of ['QUILLION_COMFY_ROOT', 'QUILLION_RESOURCE_ROOT', 'HF_ENDPOINT'])
    delete process.env[name];
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const page = await setup.open({ look: { language: 'en' } });
  const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`).click();
  await press('shell.sidebar.settings');
  await press('settings-generationModels');
  await page.waitForSelector('[data-action-ui-id="settings.generation-model.set-up-comfyui"]');
  await press('download.offer');
  await page.waitForSelector('.download-files');
  await takeShot(page, 'offer-without-comfy');
  await page.locator('[data-action-ui-id="download.dialog"] .ui-text-link').click();
  await page.waitForSelector('[data-action-ui-id="settings-comfyui-root"]');
  await until(
    async () => !(await page.$('[data-action-ui-id="download.dialog"]')),
    'the offer out of the way',
  );
  await takeShot(page, 'settings-of-comfy');
});
