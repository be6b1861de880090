// A person who starts ComfyUI himself, and has set nothing.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { requestJson } from '../local-backend/comfy/comfy-health.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * Decided while the module loads: where the small network cannot be entered, every test here is
 * skipped and no server is started.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
/**
 * The port on which ComfyUI listens by default. The server's own setting points to 18188, so it
 * has to find this one by itself.
 */
const PORT = 8188;
const { root, remove } = copyComfyFolder();
let server: TestServer;
let comfy: ChildProcess | undefined;

before(async () => {
  if (!options.skip) server = await startTestServer({ QUILLION_COMFY_ROOT: '' });
});
// Either process may be missing, if the tests were skipped or the start failed.
after(async () => {
  comfy?.kill();
  await server?.stop();
  server?.remove();
  remove();
});

/**
 * Returns only once the queue answers, since a started process is not yet a ready one.
 */
async function startByHand(): Promise<void> {
  const program = join(root, 'ComfyUI', 'main.py');
  comfy = spawn(join(root, 'python_embeded', 'python.exe'), [program, '--cpu']);
  await until(() => requestJson(PORT, '/queue'), 'a ready ComfyUI');
}
/**
 * SIGKILL leaves ComfyUI no chance to finish or report its runs. The exit is awaited so that a new
 * one can take over the port.
 */
async function endByHand(): Promise<void> {
  comfy!.kill('SIGKILL');
  await once(comfy!, 'exit');
}

const request = { projectId: 'own', canvasId: 'own', workflowId: 'bundled:text-to-image.json' };
const queue = () => server.ask('/api/comfyui/runs', { ...request, sourceNodeId: 'fox' });
const wait = (runId: string, timeoutMs = 30_000) =>
  server.ask(`/api/comfyui/runs/${runId}/wait`, { projectId: 'own', timeoutMs });

// The later tests build on this one: it creates the project and leaves ComfyUI running.
test('the shipped workflow runs on a ComfyUI that was there already', options, async () => {
  const { localComfyUrl } = await server.ask('/api/comfyui/connection');
  assert.equal(localComfyUrl, 'http://127.0.0.1:18188');
  await startByHand();
  const data = { title: 'Fox', status: 'idle', slots: [], currentSlotIndex: 0, aspectRatio: '3:2' };
  const place = { position: { x: 0, y: 0 }, size: { width: 350, height: 300 } };
  const initialDocument = { nodes: [{ id: 'fox', type: 'image', ...place, data }], edges: [] };
  await server.ask('/api/projects', { projectId: 'own', initialDocument });
  const preflight = { ...request, sourceNodeId: 'fox' };
  const { ok, mode, error } = await server.ask('/api/comfyui/runs/preflight', preflight);
  assert.deepEqual([ok, mode], [true, 'live'], error);
  // What is left beside the run's id is kept for the message, where it explains a run that was not
  // accepted.
  const { runId, ...run } = await queue();
  assert.ok(runId, JSON.stringify(run));
  assert.equal((await wait(runId)).status, 'succeeded');

  // The node keeps what the person has set.
  await server.ask('/api/comfyui/outputs/promote', { projectId: 'own', runId });
  const [fox] = (await server.ask('/api/projects/own')).document.nodes;
  assert.deepEqual([fox.data.status, fox.data.title, fox.data.aspectRatio], ['ready', 'Fox', '3:2']);
});

test(
  'a run whose ComfyUI has gone can be cancelled, and is known to be lost once it is back',
  options,
  async () => {
    // Slow steps keep both runs unfinished until ComfyUI is killed.
    await comfyBehaviour(PORT, { stepMs: 5000 });
    const [cancelled, lost] = [await queue(), await queue()];
    await endByHand();
    const cancel = ({ runId }: Answer) =>
      server.ask(`/api/comfyui/runs/${runId}/cancel`, { projectId: 'own', allowGlobalInterrupt: true });
    // Cancelled while nothing listens on the port, so the server must settle this without an
    // answer from ComfyUI.
    const { status, error } = await cancel(cancelled);
    assert.equal(status, 'cancelled', error);
    await startByHand();
    const asked = performance.now();
    // The new process has never heard of the run. The answer has to come before the 30 seconds of
    // the wait are over, which shows that the loss was noticed and not merely timed out.
    assert.deepEqual(
      [(await wait(lost.runId)).status, performance.now() - asked < 30_000],
      ['unknown', true],
    );
    assert.equal((await cancel(lost)).status, 'cancelled');
  },
);

test('one that is too old to name its version is called so', options, async () => {
  await comfyBehaviour(PORT, { version: '' });
  assert.equal((await queue()).code, 'COMFY_RUNTIME_TOO_OLD');
  // The same process serves the next test, so it gets a version again.
  await comfyBehaviour(PORT, { version: '0.3.68' });
});

test('the one that the server has started makes room once it is idle', options, async () => {
  // Until here no folder was set; now the server can start a ComfyUI of its own, on 18188, beside
  // the one on 8188.
  await server.ask('/api/comfyui/managed-root', { root });
  const own = await server.ask('/api/runtime/ensure', { kind: 'comfyui', port: 18188 });
  assert.equal(own.ownership, 'managed', own.error);
  // As long as the server's own ComfyUI is in use, a run for the other one is refused.
  assert.equal((await queue()).code, 'MANAGED_RUNTIME_ACTIVE');
  await server.ask('/api/runtime/release', { kind: 'comfyui' });
  // After the release the same request is accepted, and the process that the server had started is
  // gone by the end.
  const { runId, message } = await queue();
  assert.equal((await wait(runId)).status, 'succeeded', message);
  assert.equal(isProcessAlive(own.pid), false);
});
