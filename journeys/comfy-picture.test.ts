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

test('the open canvas shows a generated picture without a reload', options, async (context) => {
  const comfy = copyComfyFolder();
  context.after(comfy.remove);
  process.env.QUILLION_COMFY_ROOT = comfy.root;
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
  const page = await setup.open();
  const projectId = 'default';
  const node = { id: 'idea', type: 'text', data: { title: '', text: 'a fox' } };
  await until(async () => {
    const { revision: expectedRevision } = await ask(`/api/projects/${projectId}`);
    return (await ask('/api/canvas/add-node', { projectId, expectedRevision, node })).ok;
  }, 'the idea');
  await page.waitForSelector('[data-node-id="idea"]');

  const dataBase64 = Buffer.from(JSON.stringify(textToImage())).toString('base64');
  await ask('/api/comfyui/workflows/import', { filename: 'fox.json', dataBase64 });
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
});
