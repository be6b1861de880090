// A workflow of ComfyUI is chosen, changed and run in the editor of its card; its work outlives the window and the server.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import type { Answer } from '../server/test-server.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const projectId = 'default';
const PORT = 18188;
/** A picture goes on only once the test says so. */
const node = (id: string) => `[data-workflow-node="${id}"]`;

async function openEditor(page: Page): Promise<void> {
  await page.waitForSelector('.canvas-view');
  await until(async () => {
    await page.keyboard.press('f');
    return page.$(action('canvas.plugin-node.open-launcher'));
  }, 'the card of the workflow');
  await page.locator(action('canvas.plugin-node.open-launcher')).click();
  await page.waitForSelector('.comfy-editor');
}

test(
  'a workflow is edited in two windows, its draft comes back, and its run is found after a crash',
  options,
  async (context) => {
    const comfy = copyComfyFolder({ heldAfter: 1 });
    context.after(comfy.remove);
    process.env.QUILLION_COMFY_ROOT = comfy.root;
    const setup = await openBrowserSetup();
    context.after(() => setup.close());
    const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
    const dataBase64 = Buffer.from(JSON.stringify(textToImage())).toString('base64');
    await ask('/api/comfyui/workflows/import', { filename: 'fox.json', dataBase64 });
    const stored = async () => (await ask(`/api/projects/${projectId}`)).document;
    const card = async (): Promise<Answer> =>
      (await stored()).nodes.find(({ data }: Answer) => data.pluginId === 'comfyui');

    const page = await setup.open();
    await page.locator(action('canvas.add-node-menu')).click();
    await page.locator(action('canvas.add.plugin:comfyui')).click();
    await openEditor(page);
    await page.click(action('canvas.comfy-editor.choose'));
    await page.locator('[data-workflow-id="user:fox.json"]').click();
    await page.waitForSelector(node('sampler'));
    await takeShot(page, 'workflow');
    const { id: nodeId } = await until(card, 'the card in the store');

    // Another window shows what is changed here. What this one has saved itself is not drawn anew.
    const other = await setup.open();
    await openEditor(other);
    await other.waitForSelector(node('sampler'));
    await page.bringToFront();
    await page.click(node('sampler'));
    const steps = await page.waitForSelector('.comfy-node-fields ::-p-aria([name="steps"])');
    await takeShot(page, 'workflow-node');
    await steps!.click({ count: 3 });
    await steps!.type('3');
    // Without a press of "apply": what stands in the field counts.
    const stepsOfCard = async () => (await card()).data.legacyPluginState.apiPrompt.sampler.inputs.steps;
    await until(async () => (await stepsOfCard()) === 3, 'the steps in the store');
    await other.bringToFront();
    await other.click(node('sampler'));
    const shown = await other.waitForSelector('.comfy-node-fields ::-p-aria([name="steps"])');
    assert.equal(await shown!.evaluate((field) => (field as HTMLInputElement).value), '3');
    await other.close();

    // A draft that is newer than the card is offered. Others have renamed the card before it is taken.
    await page.bringToFront();
    await page.click(action('canvas.plugin-editor-chrome.close'));
    await page.waitForSelector('.comfy-editor', { hidden: true });
    // All that was done in it is one step on the canvas.
    await page.keyboard.down('Control');
    await page.keyboard.press('z');
    await page.keyboard.up('Control');
    await until(async () => !(await card()).data.legacyPluginState?.apiPrompt?.sampler, 'the card as it was');
    await page.click(action('canvas.redo'));
    await until(async () => (await stepsOfCard()) === 3, 'the steps again');
    const draft = structuredClone((await card()).data.legacyPluginState);
    draft.apiPrompt.sampler.inputs.steps = 9;
    draft.workflow.sampler.inputs.steps = 9;
    const address = { canvasId: projectId, nodeId, pluginId: 'plugin:comfyui' };
    await setup.edit('/api/plugins/draft/write', {
      ...address,
      draft,
      expectedDraftRevision: 0,
    });
    await openEditor(page);
    const recover = await page.waitForSelector('::-p-aria([name="恢复冷启动草稿"])');
    await takeShot(page, 'workflow-draft');
    await setup.edit('/api/canvas/update-node', ({ nodes }) => {
      const { data } = nodes.find(({ id }) => id === nodeId)!;
      return { nodeId, patch: { data: { ...data, title: 'Foxes' } } };
    });
    await recover!.click();
    await until(async () => (await stepsOfCard()) === 9, 'the steps of the draft');
    // The page shows them a moment after the project has them, and only what is shown can be confirmed.
    await page.waitForSelector('::-p-aria([name="恢复冷启动草稿"])', { hidden: true });
    assert.equal((await card()).data.title, 'Foxes');

    // The server is taken away while the picture is made. The next one has the run, and the picture comes once.
    await page.click(action('canvas.comfy-editor.confirm'));
    await page.click(action('canvas.comfy-editor.queue'));
    await page.waitForSelector('.comfy-run-status[data-phase="running"]');
    await takeShot(page, 'workflow-run');
    await page.close();
    await setup.stopServer('SIGKILL');
    await setup.startServer();
    const again = await setup.open();
    await openEditor(again);
    await again.waitForSelector('.comfy-run-status:is([data-phase="queued"], [data-phase="running"])');
    await comfyBehaviour(PORT, { heldAfter: null });
    await again.waitForSelector('.comfy-run-status[data-phase="completed"]');
    const pictures = async () => (await stored()).nodes.filter(({ type }: Answer) => type === 'image');
    await until(async () => (await pictures()).length > 0, 'the picture');
    await until(
      () => again.$eval('.comfy-run-status', ({ textContent }) => textContent?.includes('1')),
      'the word of the result',
    );
    await takeShot(again, 'workflow-done');
    assert.equal((await pictures()).length, 1);
    const { runs } = await ask(`/api/comfyui/runs?projectId=${projectId}`);
    assert.deepEqual([runs.length, runs[0].executionSnapshot.sampler.inputs.steps], [1, 9]);
  },
);
