// A person who starts ComfyUI himself, and has set nothing.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { probeComfy } from '../local-backend/comfy/comfy-health.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { startTestServer } from './test-server.ts';

const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };

test('the shipped workflow runs on a ComfyUI that was there already', options, async (context) => {
  const { root, remove } = copyComfyFolder();
  context.after(remove);
  const server = await startTestServer({ QUILLION_COMFY_ROOT: '' });
  context.after(async () => {
    await server.stop();
    server.remove();
  });
  const { localComfyUrl } = await server.ask('/api/comfyui/connection');
  assert.equal(localComfyUrl, 'http://127.0.0.1:18188');

  const comfy = spawn(join(root, 'python_embeded', 'python.exe'), [
    join(root, 'ComfyUI', 'main.py'),
    '--cpu',
  ]);
  context.after(() => comfy.kill());
  while (!(await probeComfy(8188)).ready) await sleep(50);
  const data = { title: 'Fox', status: 'idle', slots: [], currentSlotIndex: 0, aspectRatio: '3:2' };
  const place = { position: { x: 0, y: 0 }, size: { width: 350, height: 300 } };
  const initialDocument = { nodes: [{ id: 'fox', type: 'image', ...place, data }], edges: [] };
  await server.ask('/api/projects', { projectId: 'own', initialDocument });
  const workflow = { workflowId: 'bundled:text-to-image.json', sourceNodeId: 'fox' };
  const request = { projectId: 'own', canvasId: 'own', ...workflow };
  const { ok, mode, error } = await server.ask('/api/comfyui/runs/preflight', request);
  assert.deepEqual([ok, mode], [true, 'live'], error);
  const { runId, ...run } = await server.ask('/api/comfyui/runs', request);
  assert.ok(runId, JSON.stringify(run));
  const wait = { projectId: 'own', timeoutMs: 30_000 };
  assert.equal((await server.ask(`/api/comfyui/runs/${runId}/wait`, wait)).status, 'succeeded');

  // The node keeps what the person has set.
  await server.ask('/api/comfyui/outputs/promote', { projectId: 'own', runId });
  const [fox] = (await server.ask('/api/projects/own')).document.nodes;
  assert.deepEqual([fox.data.status, fox.data.title, fox.data.aspectRatio], ['ready', 'Fox', '3:2']);
});
