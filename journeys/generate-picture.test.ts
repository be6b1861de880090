// A person chooses a model, writes a prompt and presses generate.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { type ComfyFolder, comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

/** Where the managed ComfyUI answers. */
const COMFY_PORT = 18188;
const TIMEOUT = { timeout: 180_000 };
// In a network of its own, so that nobody else's ComfyUI has that port.
enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] });

let comfy: ComfyFolder;
let setup: BrowserSetup;
before(async () => {
  comfy = copyComfyFolder();
  process.env.QUILLION_COMFY_ROOT = comfy.root;
  setup = await openBrowserSetup();
});
after(async () => {
  await setup?.close();
  comfy?.remove();
});

const node = (id: string, x = 0) => ({
  ...{ id, type: 'image', position: { x, y: 0 }, size: { width: 350, height: 300 } },
  data: { title: id, status: 'idle', slots: [], currentSlotIndex: 0 },
});
const card = (id: string) => `.native-canvas-active[data-node-id="${id}"]`;
const action = (id: string) => `[data-action-ui-id="${id}"]`;
const stored = async (projectId: string) =>
  ((await setup.request(`/api/projects/${projectId}`)) as ProjectSnapshot).document.nodes;
const statusOf = async (projectId: string, nodeId: string) =>
  (await stored(projectId)).find(({ id }) => id === nodeId)?.data.status;

async function openBoard(projectId: string): Promise<Page> {
  const initialDocument = { version: 1, title: projectId, nodes: [node('fox'), node('owl', 800)], edges: [] };
  await setup.request('/api/projects', { projectId, initialDocument });
  return showBoard(projectId);
}
async function showBoard(projectId: string): Promise<Page> {
  const page = await setup.open({
    search: `?project=${projectId}`,
    look: { language: 'en' },
    inPrivate: true,
  });
  page.on('dialog', (dialog) => void dialog.accept());
  await (await page.waitForSelector(`${card('fox')} .node-card-header`))!.click();
  await page.waitForSelector('.node-composer');
  return page;
}
async function chooseModel(page: Page): Promise<string> {
  await (await page.waitForSelector(`${action('canvas.image-node.model')}:enabled`))!.click();
  await (await page.waitForSelector(action('canvas.composer.model')))!.click();
  return page.$eval(action('canvas.image-node.model'), (button) => button.textContent!);
}
/** ComfyUI may be starting just now; resolves when the page shows how far it is. */
const workSlowly = (page: Page) =>
  until(async () => {
    await comfyBehaviour(COMFY_PORT, { stepMs: 300 });
    return page.$('.media-operation-percent');
  }, 'the percentage');
const shoot = async (page: Page, name: string) => {
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};

test(
  'a picture is made in an empty node; after a restart it is there, and so is the model',
  TIMEOUT,
  async () => {
    const page = await openBoard('picture');
    const model = await chooseModel(page);
    await page.type(action('canvas.image-node.prompt'), 'a fox in the snow');
    const seen = new Set<string>();
    await page.exposeFunction('tell', (text: string) => seen.add(text));
    await page.evaluate(() => {
      const look = () => {
        const stage = document.querySelector('.media-operation-stage')?.textContent;
        const percent = document.querySelector('.media-operation-percent')?.textContent;
        if (stage) (window as unknown as { tell(text: string): void }).tell(stage);
        if (percent) (window as unknown as { tell(text: string): void }).tell('percent');
      };
      new MutationObserver(look).observe(document.body, {
        subtree: true,
        childList: true,
        characterData: true,
      });
    });
    await page.keyboard.down('Control');
    await page.keyboard.press('Enter');
    await page.keyboard.up('Control');
    await workSlowly(page);
    await until(
      () => page.$eval(`${card('fox')} img`, (image) => (image as HTMLImageElement).naturalWidth > 0),
      'the picture',
    );
    // How long it waits in between depends on the machine.
    const steps = [...seen].filter((step) => !/waiting/i.test(step));
    assert.deepEqual(steps, [
      'Checking the model and its inputs',
      'Generating',
      'percent',
      'Writing to the canvas',
    ]);
    assert.ok(seen.size > steps.length, 'it never waited');
    await shoot(page, 'picture');
    assert.equal(await statusOf('picture', 'fox'), 'ready');
    await page.close();
    await setup.stopServer();
    await setup.startServer();
    await makePicture('picture', 'owl');
    const again = await showBoard('picture');
    await again.waitForSelector(`${card('fox')} img`);
    assert.equal(await again.$eval(action('canvas.image-node.model'), (button) => button.textContent), model);
    await until(async () => (await statusOf('picture', 'owl')) === 'ready', 'what was made meanwhile');
    assert.equal((await stored('picture')).length, 2);
    await again.close();
  },
);

test('a cancelled picture leaves the prompt and the settings; the next one is made', TIMEOUT, async () => {
  const page = await openBoard('cancel');
  await chooseModel(page);
  await page.type(action('canvas.image-node.prompt'), 'a slow fox');
  await page.click(action('canvas.image-node.generate'));
  await workSlowly(page);
  await page.click(action('canvas.media-operation.cancel'));
  await page.waitForSelector(`${card('fox')} ::-p-text(Cancelled)`);
  await shoot(page, 'cancelled');
  const [fox] = await stored('cancel');
  assert.deepEqual([fox!.data.prompt, fox!.data.status], ['a slow fox', 'idle']);
  await comfyBehaviour(COMFY_PORT, { stepMs: 0 });
  await page.click(`${action('canvas.image-node.generate')}:enabled`);
  await until(() => page.$(`${card('fox')} img`), 'the next picture');
  await page.close();
});

test('without ComfyUI the node says what is missing, and generates once that is there', TIMEOUT, async () => {
  await setup.stopServer();
  process.env.QUILLION_COMFY_ROOT = `${comfy.root}-moved`;
  await setup.startServer();
  const page = await openBoard('missing');
  await chooseModel(page);
  await page.type(action('canvas.image-node.prompt'), 'a fox');
  await page.click(action('canvas.image-node.generate'));
  const told = await page.waitForSelector('.generation-failure');
  await shoot(page, 'missing');
  const text = await told!.evaluate((panel) => panel.textContent!);
  assert.match(text, /ComfyUI/);
  assert.doesNotMatch(text, /unknown|not known|[\u4e00-\u9fff]/i);
  process.env.QUILLION_COMFY_ROOT = comfy.root;
  await setup.stopServer();
  await setup.startServer();
  await page.close();
  const again = await showBoard('missing');
  await again.click(action('canvas.image-node.generate'));
  await until(() => again.$(`${card('fox')} img`), 'the picture after all');
  await again.close();
});

/** As a page that was closed meanwhile leaves it: made, and not written anywhere. */
async function makePicture(projectId: string, sourceNodeId: string): Promise<void> {
  const asked = { projectId, canvasId: projectId, workflowId: 'bundled:text-to-image.json', sourceNodeId };
  const { runId } = (await setup.request('/api/comfyui/runs', asked)) as { runId: string };
  const wait = () =>
    setup.request(`/api/comfyui/runs/${runId}/wait`, { projectId }) as Promise<{ status: string }>;
  assert.equal((await wait()).status, 'succeeded');
}
