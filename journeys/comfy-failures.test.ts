// What a person reads on a card whose picture did not come, whoever failed and whoever was there to see it.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { NodeCatalogue } from '../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyRunReceipt } from '../config/contracts/comfy/comfy-run.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { nativeCanvas, textToImage } from '../server/test-comfy-canvas.ts';
import type { Answer } from '../server/test-server.ts';
import { type ComfyFolder, comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { card, takeShot } from './page-actions.ts';
import { until } from './until.ts';

const PORT = 18188;
const PROJECT = 'failures';
/**
 * Where the small network can't be entered all tests are skipped. The hooks run nevertheless,
 * which is why `before` returns early and `after` allows for values never assigned.
 */
const options = {
  skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }),
};
let comfy: ComfyFolder;
let setup: BrowserSetup;
let page: Page;

before(async () => {
  if (options.skip) return;
  comfy = copyComfyFolder();
  // In the order of ComfyUI's list.
  for (const name of ['ltx-video', 'zebra']) {
    writeFileSync(join(comfy.root, 'ComfyUI', 'models', 'checkpoints', `${name}.safetensors`), name);
  }
  // Has to be set before the setup is opened, as the server is started with it.
  process.env.QUILLION_COMFY_ROOT = comfy.root;
  setup = await openBrowserSetup();
  const modelId = 'text-to-image';
  const mediaRoute = {
    source: 'local',
    providerId: 'comfyui',
    modelId,
    workflowId: `bundled:${modelId}.json`,
  };
  const node = (id: string, x: number) => ({
    id,
    type: 'image',
    position: { x, y: 0 },
    size: { width: 350, height: 300 },
    data: { title: id, status: 'idle', slots: [], currentSlotIndex: 0, prompt: `a ${id}`, mediaRoute },
  });
  const initialDocument = {
    version: 1,
    title: 'Failures',
    nodes: [node('fox', 0), node('owl', 500)],
    edges: [],
  };
  await setup.request('/api/projects', { projectId: PROJECT, initialDocument });
  await open();
});
after(async () => {
  await setup?.close();
  comfy?.remove();
});

/**
 * English, because the tests look for English words. Dialogs are accepted at once, since an
 * unanswered one would hold up the page.
 */
async function open(): Promise<void> {
  page = await setup.open({ search: `?project=${PROJECT}`, look: { language: 'en' }, inPrivate: true });
  page.on('dialog', (dialog) => void dialog.accept());
}
async function generate(id: string): Promise<void> {
  await page.locator(`${card(id)} .node-card-header`).click();
  await page.locator('[data-action-ui-id="canvas.image-node.generate"]:enabled').click();
}
/** What the card says, once it says so. */
async function reads(id: string, words: RegExp, name: string): Promise<void> {
  // Gives the text once it matches and false before, which makes `until` look again.
  await until(async () => {
    const text = await page.$eval(card(id), (element) => element.textContent!);
    return words.test(text) && text;
  }, `the words of ${name}`);
  await takeShot(page, name);
}
const isWorking = () => until(() => page.$('.media-operation-percent'), 'the percentage');
const runs = async () =>
  ((await setup.request(`/api/comfyui/runs?projectId=${PROJECT}`)) as { runs: ComfyRunReceipt[] }).runs;

test('a picture is made by a model for pictures, or by the one that was chosen', options, async () => {
  await generate('fox');
  await until(() => page.$(`${card('fox')} img`), 'a first picture');
  // The receipts come newest first. Of each run this takes the first checkpoint name among its
  // nodes, or undefined if it has no snapshot.
  const modelFiles = async () =>
    (await runs()).map(({ executionSnapshot = {} }) =>
      Object.values(executionSnapshot)
        .map(({ inputs }) => inputs.ckpt_name)
        .find(Boolean),
    );
  assert.deepEqual(await modelFiles(), ['stand-in.safetensors']);
  await page.locator('[data-action-ui-id="canvas.image-node.settings"]').click();
  const choice = await page.waitForSelector('::-p-aria([name="Model file"])');
  await takeShot(page, 'model-file');
  await choice!.click();
  await page.locator('::-p-text(zebra.safetensors)').click();
  await page.keyboard.press('Escape');
  await page.locator('[data-action-ui-id="canvas.image-node.generate"]:enabled').click();
  // Until the second receipt is there, the first entry would still be that of the earlier run.
  await until(async () => (await modelFiles()).length === 2, 'the second run');
  assert.equal((await modelFiles())[0], 'zebra.safetensors');
  await until(async () => (await runs())[0]!.status === 'succeeded', 'the second picture');

  // Whoever has copied a model file into its folder comes back to this window.
  writeFileSync(join(comfy.root, 'ComfyUI', 'models', 'checkpoints', 'yak.safetensors'), 'yak');
  // The event stands for the user's return to the window, after which the page is expected to
  // learn of the new file.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  // Opens the settings anew on each try, because the list may have been drawn before the news
  // arrived. The two Escapes close the list and then the settings, so the next try starts from the
  // same state.
  await until(async () => {
    await page.locator('[data-action-ui-id="canvas.image-node.settings"]').click();
    await page.locator('::-p-aria([name="Model file"])').click();
    const isOffered = await page.$('::-p-text(yak.safetensors)');
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
    return isOffered;
  }, 'the new model file');

  // A third that fails leaves them there, and offers nothing that would take them away.
  await comfyBehaviour(PORT, { outOfMemory: true });
  await page.locator('[data-action-ui-id="canvas.image-node.generate"]:enabled').click();
  const told = await page.waitForSelector('.composer-failure .generation-failure');
  // Reset as soon as the failure is shown, so that the runs of the later tests don't fail for the
  // same reason.
  await comfyBehaviour(PORT, { outOfMemory: false });
  const offered = await told!.$$eval('button', (buttons) => buttons.map((button) => button.textContent));
  // Compares the whole list, so any further button, such as one that removes the earlier pictures,
  // would fail here.
  assert.deepEqual(offered, ['Change settings', 'Note problem']);
});

test('a card of ComfyUI keeps its size when it is run', options, async () => {
  // Asks ComfyUI directly, which must be running by now; the pictures of the test before have seen
  // to that.
  const catalogue = (await (await fetch(`http://127.0.0.1:${PORT}/object_info`)).json()) as NodeCatalogue;
  const { nodes, edges } = nativeCanvas(textToImage({ steps: 2 }), catalogue);
  // What is run stands in sight.
  const placed = nodes.map((node, index) => ({
    ...node,
    position: node.id === 'save' ? { x: 0, y: 0 } : { x: index * 300, y: 3000 },
  }));
  const initialDocument = { version: 1, title: 'Cards', nodes: placed, edges };
  await setup.request('/api/projects', { projectId: 'cards', initialDocument });
  const cards = await setup.open({ search: '?project=cards', look: { language: 'en' }, inPrivate: true });
  await cards.locator('[data-node-id="save"] code').click();
  // Returns the size on the screen together with the stored one. A card that grew only in the
  // page, or only in the document, would both be noticed.
  const sizeOf = async () => {
    const { document } = (await setup.request('/api/projects/cards')) as ProjectSnapshot;
    const shown = await cards.$eval('[data-node-id="save"]', (element) => {
      const { width, height } = element.getBoundingClientRect();
      return [width, height];
    });
    return [shown, document.nodes.find(({ id }) => id === 'save')!.size];
  };
  const before = await sizeOf();
  await cards.locator('[data-action-ui-id="canvas.comfy-node.run"]:enabled').click();
  await cards.waitForSelector('[data-node-id="save"] ::-p-text(Results: 1)');
  await takeShot(cards, 'native');
  assert.deepEqual(await sizeOf(), before);
});

test(
  'a card whose node was missing knows it once that is installed and ComfyUI started anew',
  options,
  async () => {
    // A card of a class that this ComfyUI doesn't know yet, and with no inputs recorded, so all it
    // can show is that the node is missing.
    const data = { title: 'Sparkle', status: 'ready', comfyNativeNode: true, comfyNodeClass: 'Sparkle' };
    const place = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
    const node = { id: 'sparkle', type: 'file', ...place, data: { ...data, comfyNodeInputs: {} } };
    const initialDocument = { version: 1, title: 'Packs', nodes: [node], edges: [] };
    await setup.request('/api/projects', { projectId: 'packs', initialDocument });
    const cards = await setup.open({ search: '?project=packs', look: { language: 'en' }, inPrivate: true });
    const missing = '::-p-text(This ComfyUI does not have this node.)';
    await cards.waitForSelector(missing);

    const pack =
      '\n\n@node("sparkles", {}, ("IMAGE",), pack="sparkles")\ndef Sparkle(run):\n    return None\n';
    // The running program has already read this file. Only the one started after the kill knows
    // the new node.
    appendFileSync(join(comfy.root, 'ComfyUI', 'nodes.py'), pack);
    process.kill((await comfyBehaviour(PORT)).pid, 'SIGKILL');
    // Asks again until the answer is `ready`, since a start takes longer than one request. The
    // release afterwards gives back what was claimed here.
    await until(async () => {
      const { status } = (await setup.request('/api/runtime/ensure', { kind: 'comfyui' })) as Answer;
      return status === 'ready';
    }, 'ComfyUI once more');
    await setup.request('/api/runtime/release', { kind: 'comfyui' });
    // The page learns nothing of the restart by itself here; the focus event makes it look at the
    // nodes again.
    await cards.evaluate(() => window.dispatchEvent(new Event('focus')));
    await until(async () => !(await cards.$(missing)), 'a card that knows its node');
    await takeShot(cards, 'pack');
    await cards.close();
  },
);

test('too little memory: a smaller size helps', options, async () => {
  await comfyBehaviour(PORT, { outOfMemory: true });
  await generate('owl');
  await reads('owl', /smaller size/, 'memory');
  // Memory is sufficient again, and the next run is held. The following test relies on this to
  // catch it while it is working.
  await comfyBehaviour(PORT, { outOfMemory: false, heldAfter: 1 });
});

test('what fails while nobody looks is told to who comes next, and once', options, async () => {
  await generate('owl');
  await isWorking();
  // The order matters: the pid is asked for while ComfyUI still answers, then the page goes, then
  // the server, and ComfyUI last. So neither page nor server is there to see the run fail, and the
  // new server has to find out by itself.
  const { pid } = await comfyBehaviour(PORT);
  await page.close();
  await setup.stopServer('SIGKILL');
  process.kill(pid, 'SIGKILL');
  await setup.startServer();
  await open();
  await reads('owl', /ended while it was generating/, 'closed');
  const { document } = (await setup.request(`/api/projects/${PROJECT}`)) as ProjectSnapshot;
  const owl = document.nodes.find(({ id }) => id === 'owl')!;
  // The failure is stored in the node too, not just shown on the card.
  assert.equal((owl.data.generationFailure as { status: string }).status, 'failed');
  // The page says so once it has shown it.
  await until(async () => {
    const awaited = await setup.request(`/api/comfyui/runs?projectId=${PROJECT}&awaited=true`);
    return (awaited as { runs: object[] }).runs.length === 0;
  }, 'that nobody is told again');
  assert.equal((await runs())[0]!.status, 'failed');
});

test('who started ComfyUI himself and lost it can cancel what it was making', options, async () => {
  // Points the application at port 8188, where the test starts ComfyUI itself, instead of the one
  // at 18188 that the application runs.
  await setup.request('/api/comfyui/connection', { localComfyUrl: 'http://127.0.0.1:8188' }, 'PUT');
  const program = join(comfy.root, 'ComfyUI', 'main.py');
  const byHand = spawn(join(comfy.root, 'python_embeded', 'python.exe'), [program, '--cpu']);
  // Nothing listens at first, so this is repeated until the queue answers. Only then can its
  // behaviour be set.
  await until(async () => (await fetch('http://127.0.0.1:8188/queue')).ok, 'the ComfyUI started by hand');
  await comfyBehaviour(8188, { heldAfter: 1 });
  await generate('owl');
  await isWorking();
  // Killed while the run is held, so no ComfyUI is left to confirm the cancelling. The card has to
  // say `Cancelled` all the same.
  byHand.kill('SIGKILL');
  await page.locator('[data-action-ui-id="canvas.media-operation.cancel"]').click();
  await reads('owl', /Cancelled/, 'by-hand');
});
