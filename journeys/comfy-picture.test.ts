// A picture that was made on ComfyUI comes onto the canvas that a person is looking at.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import type { Answer } from '../server/test-server.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };

test(
  'a generated picture shows without a reload, and a workflow of one’s own with the settings of its nodes',
  options,
  async (context) => {
    const comfy = copyComfyFolder();
    context.after(comfy.remove);
    process.env.QUILLION_COMFY_ROOT = comfy.root;
    const setup = await openBrowserSetup();
    context.after(() => setup.close());
    const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
    const importWorkflow = (filename: string, graph: object) =>
      ask('/api/comfyui/workflows/import', {
        filename,
        dataBase64: Buffer.from(JSON.stringify(graph)).toString('base64'),
      });
    await importWorkflow('fox.json', textToImage());
    const { without: _, ...own } = textToImage();
    own.sampler!.inputs.negative = ['prompt', 0];
    await importWorkflow('my own.json', own);
    const page = await setup.open();
    const projectId = 'default';
    const node = { id: 'idea', type: 'text', data: { title: '', text: 'a fox' } };
    await until(async () => {
      const { revision: expectedRevision } = await ask(`/api/projects/${projectId}`);
      return (await ask('/api/canvas/add-node', { projectId, expectedRevision, node })).ok;
    }, 'the idea');
    await page.waitForSelector('[data-node-id="idea"]');

    const run = await ask('/api/comfyui/runs', {
      projectId,
      workflowId: 'user:fox.json',
      sourceNodeId: 'idea',
    });
    assert.ok(run.ok, JSON.stringify(run).slice(0, 300));
    const { runId } = run;
    const { status } = await ask(`/api/comfyui/runs/${runId}/wait`, { projectId, timeoutMs: 60_000 });
    assert.equal(status, 'succeeded');
    const { outputs } = await until(async () => {
      // The page may have saved something in between.
      const answer = await ask('/api/comfyui/outputs/promote', { projectId, runId });
      return answer.ok && answer;
    }, 'the settlement');
    const picture = `[data-node-id="${outputs[0].nodeId}"]`;
    await page.waitForSelector(picture);
    await page.click('body');
    await page.keyboard.press('f');
    await until(
      () => page.$eval(`${picture} img`, (image) => (image as HTMLImageElement).naturalWidth === 640),
      'the picture itself',
    );
    if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/comfy.png` });

    // A workflow of one's own has the settings of its nodes, and runs with what is set there.
    const action = (id: string) => page.waitForSelector(`[data-action-ui-id="${id}"]`);
    await (await page.waitForSelector(`${picture} .node-card-header`))!.click();
    await (await action('canvas.image-node.model'))!.click();
    await (await page.waitForSelector('[role="menu"] ::-p-text(my own)'))!.click();

    await (await action('canvas.image-node.settings'))!.click();
    const steps = await page.waitForSelector('::-p-aria([name="KSampler · steps"])');
    const settings = await page.$eval('.ui-popover', (panel) => panel.textContent);
    assert.match(settings, /sampler_name/);
    assert.doesNotMatch(settings, /ckpt_name|VAEDecode/);
    await steps!.click({ count: 3 });
    await steps!.type('3');
    await page.keyboard.press('Escape');
    await (await action('canvas.image-node.prompt'))!.type('an owl');
    await (await action('canvas.image-node.generate'))!.click();
    const second = await until(async () => {
      const { runs } = await ask(`/api/comfyui/runs?projectId=${projectId}`);
      return runs.find(({ workflowId }: Answer) => workflowId === 'user:my own.json');
    }, 'the run of the own workflow');
    assert.equal(second.executionSnapshot.sampler.inputs.steps, 3);
  },
);
