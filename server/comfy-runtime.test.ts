// A ComfyUI that the server starts, frees and ends. Its port is fixed, so the tests have a network of their own.
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { inferenceJournalFile } from '../local-backend/inference/inference-journal.ts';
import { startForsakenInference } from '../local-backend/inference/test-inference.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const { root, remove } = copyComfyFolder();
const dataRoot = join(root, 'data');
const modelPaths = join(root, 'ComfyUI', 'extra_model_paths.yaml');
mkdirSync(dataRoot);
const servers: TestServer[] = [];
// Tests that stop their server start it again, so this finds each one running. The shared folder
// goes last, because the servers' project folders lie in it.
after(async () => {
  for (const server of servers) {
    await server.stop();
    server.remove();
  }
  remove();
});

const PORT = 18188;
const kind = 'comfyui';

/**
 * What a test passes in `env` is spread last and wins over these defaults. The idle time of 1000
 * ms lets a released ComfyUI end well within the wait of `soon`.
 */
async function openServer(env: NodeJS.ProcessEnv = {}): Promise<TestServer> {
  const server = await startTestServer({
    QUILLION_COMFY_ROOT: root,
    QUILLION_COMFY_IDLE_MS: '1000',
    QUILLION_PROJECT_ROOT: dataRoot,
    QUILLION_RESOURCE_ROOT: resolve(import.meta.dirname, '..'),
    ...env,
  });
  servers.push(server);
  return server;
}
/**
 * A refusal comes back as `error` in the answer, so the tests hand it to their assertions as the
 * message.
 */
const ensure = (server: TestServer, request = {}): Promise<Answer> =>
  server.ask('/api/runtime/ensure', { kind, ...request });
const release = (server: TestServer) => server.ask('/api/runtime/release', { kind });

/** Also on a busy machine; without the setting above a ComfyUI would only be idle after minutes. */
async function soon(isDone: () => unknown): Promise<void> {
  // The deadline is only looked at between two checks: one that hangs is not cut off, and one that
  // throws ends the wait at once.
  const deadline = performance.now() + 20_000;
  while (!(await isDone())) {
    assert.ok(performance.now() < deadline, 'not soon');
    await sleep(50);
  }
}

test(
  'the server starts the ComfyUI that it was told of, and ends it when nobody needs it',
  options,
  async () => {
    // A file of the user's own, with Windows line ends, that has to survive what the server adds.
    const own = 'mine:\r\n    base_path: D:/models\r\n    loras: loras\r\n';
    writeFileSync(modelPaths, own);
    const packages = join(root, 'ComfyUI', 'models', 'speech');
    const speech = join(packages, 'qwen3-tts-base');
    mkdirSync(speech, { recursive: true });
    for (const name of ['model.safetensors', 'config.json']) writeFileSync(join(speech, name), '{}');
    const server = await openServer();
    const { status, port, health, pid, error } = await ensure(server);
    assert.deepEqual([status, port, health?.version], ['ready', PORT, '0.3.68'], error);
    const told = readFileSync(modelPaths, 'utf8');
    // The user's text must still come first. `trimEnd` leaves open how its last line ends.
    assert.ok(told.startsWith(own.trimEnd()));
    // The path told is the parent `speech` folder, not the model's own one, and `TTS: .` points at
    // that same folder.
    assert.ok(told.includes(`base_path: '${packages}'\n    TTS: .\n`), told);

    // This goes straight to ComfyUI's port, past the server: a page of another origin must not be
    // able to read the queue.
    const foreign = await fetch(`http://127.0.0.1:${PORT}/queue`, {
      headers: { Origin: 'https://evil.test' },
    });
    assert.equal(foreign.status, 403);
    await release(server);
    await soon(() => !isProcessAlive(pid));
  },
);

test('a clone with an environment of its own is started like a portable ComfyUI', options, async () => {
  const clone = join(root, 'clone');
  cpSync(join(root, 'ComfyUI'), clone, { recursive: true });
  // The interpreter is found inside the clone itself here, at `venv/bin/python`, and is only a
  // link to the copied one.
  mkdirSync(join(clone, 'venv', 'bin'), { recursive: true });
  symlinkSync(join(root, 'python_embeded', 'python.exe'), join(clone, 'venv', 'bin', 'python'));
  const server = await openServer({ QUILLION_COMFY_ROOT: clone });
  const { status, pid, error } = await ensure(server);
  assert.equal(status, 'ready', error);
  // The working directory shows which folder was really started; a ready status alone would also
  // fit the shared copy.
  assert.equal(readlinkSync(`/proc/${pid}/cwd`), clone);
  await release(server);
  await soon(() => !isProcessAlive(pid));
});

test('twenty pictures in a row are made by one ComfyUI, also without the desktop', options, async () => {
  const projectId = 'twenty';
  const server = await openServer({
    QUILLION_COMFY_IDLE_MS: '',
    QUILLION_PROJECTS_ROOT: join(root, 'twenty'),
  });
  const initialDocument = { nodes: [], edges: [] };
  await server.ask('/api/projects', { projectId, initialDocument });
  const request = { projectId, canvasId: projectId, workflowId: 'bundled:text-to-image.json' };
  // Holds the process id seen after each picture. A restart anywhere in the row would add a second
  // id, and the size would no longer be 1.
  const processes = new Set<number>();
  for (let made = 0; made < 20; made += 1) {
    const { runId, ...run } = await server.ask('/api/comfyui/runs', request);
    assert.ok(runId, JSON.stringify(run).slice(0, 300));
    const wait = { projectId, timeoutMs: 30_000 };
    assert.equal((await server.ask(`/api/comfyui/runs/${runId}/wait`, wait)).status, 'succeeded');
    const { ok, error } = await server.ask('/api/comfyui/outputs/promote', { projectId, runId });
    assert.ok(ok, error);
    processes.add((await comfyBehaviour(PORT)).pid);
  }
  assert.equal(processes.size, 1);
  // Nothing here released ComfyUI, and the next test needs the same port, so the server is stopped
  // now and started again for the final clean-up.
  await server.stop();
  await server.start();
});

test(
  'whoever asks for ComfyUI gets it from the saved folder, with the saved arguments',
  options,
  async () => {
    // A second copy, apart from the shared one, so that the folder can only be known from what is
    // saved below.
    const saved = copyComfyFolder();
    const server = await openServer({
      QUILLION_COMFY_ROOT: '',
      QUILLION_COMFY_LAUNCH_ARGS_FILE: '',
      QUILLION_PROJECTS_ROOT: join(root, 'saved'),
    });
    // Many name the folder that is called so.
    await server.ask('/api/comfyui/managed-root', { root: join(saved.root, 'ComfyUI') });
    const { args, error: refused } = await server.ask('/api/comfyui/launch-args', { text: '--cpu' });
    assert.deepEqual(args, ['--cpu'], refused);
    // The request names neither folder nor arguments.
    const { status, pid, error } = await ensure(server);
    assert.equal(status, 'ready', error);
    await release(server);
    await soon(() => !isProcessAlive(pid));
    // Only after the process has ended, since it was started from this folder.
    saved.remove();
  },
);

test('under the desktop ComfyUI stays, and only frees its models', options, async () => {
  const server = await openServer({ QUILLION_DESKTOP_COMFY_PREWARM: '1' });
  const { pid, error } = await ensure(server);
  assert.ok(pid, error);
  await release(server);
  // The count comes from the ComfyUI process itself, so it must still be answering after the
  // release.
  await soon(async () => (await comfyBehaviour(PORT)).freed === 1);
  assert.ok(isProcessAlive(pid));
  await server.stop();
  // Checked without `soon`: the process has to be gone by the time `stop` resolves.
  assert.equal(isProcessAlive(pid), false, 'it ends with the server');
  await server.start();
});

test('what ComfyUI may not be given is refused before anything is started', options, async () => {
  const server = await openServer();
  const refused: [launchArgs: string, error: string][] = [
    ['--port 9000', 'COMFY_LAUNCH_ARG_NOT_ALLOWED:--port'],
    ['--lowvram --cpu', 'COMFY_LAUNCH_ARGS_CONFLICT'],
  ];
  for (const [launchArgs, error] of refused) {
    assert.equal((await ensure(server, { launchArgs })).error, error);
  }
  // A begin marker with no end, so it cannot be told which lines are the user's.
  const damaged = '# fabrio-managed:begin\r\nmine: 1\r\n';
  writeFileSync(modelPaths, damaged);
  assert.equal((await ensure(server)).error, 'COMFY_EXTRA_MODEL_PATHS_MARKER_INVALID');
  assert.equal(readFileSync(modelPaths, 'utf8'), damaged);
  // Later tests start from the same folder and would be refused too if the damaged text stayed.
  writeFileSync(modelPaths, '');
  // Refused requests may not keep a lease, or ComfyUI would count as needed.
  const { helpers, leases } = await server.ask('/api/runtime/status');
  assert.deepEqual([helpers.length, leases], [1, { comfyui: 0 }]);
});

test(
  'others are served while the hardware is looked at, and nobody waits for that at the end',
  options,
  async () => {
    const server = await openServer({ TORCH_DELAY: '60' });
    // Not awaited, as the start is still under way when the server stops. The `catch` is attached
    // at once, so a broken request cannot fail the test as an unhandled rejection.
    const starting = ensure(server).catch(() => {});
    const asked = performance.now();
    await soon(async () => (await server.ask('/api/runtime/status')).leases.comfyui === 1);
    // `soon` would accept a status answer that came late but was right; this bounds the whole
    // wait.
    assert.ok(performance.now() - asked < 30_000);
    const stopped = performance.now();
    await server.stop();
    assert.ok(performance.now() - stopped < 30_000);
    await starting;
    await server.start();
  },
);

test('damaged files cost neither the server nor the running tasks of the next one', options, async () => {
  const folder = join(root, 'damaged');
  const journal = inferenceJournalFile(folder, 'bridge');
  mkdirSync(dirname(journal), { recursive: true });
  // An empty journal and a cut-off JSON file: neither can be parsed, yet the server has to open
  // and name both in its log.
  writeFileSync(journal, '');
  writeFileSync(join(folder, 'fabrio-runtime.json'), '{');
  const server = await openServer({ QUILLION_COMFY_ROOT: folder, QUILLION_PROJECT_ROOT: folder });
  assert.match(server.log(), /local_inference_journal_unreadable/);
  assert.match(server.log(), /COMFY_MODEL_RUNTIME_DESCRIPTOR_INVALID/);
  assert.equal((await server.ask('/api/runtime/status')).managedComfyRootReady, false);
  assert.deepEqual((await server.ask('/api/media/local-inference/activity')).tasks, []);
});

test('models that a killed server left at work are shown, and can be ended', options, async () => {
  const folder = join(root, 'killed');
  // Started before the server, which therefore meets work that it did not begin itself.
  const left = await startForsakenInference(folder, 'bridge');
  const server = await openServer({ QUILLION_PROJECT_ROOT: folder });
  const activity = () => server.ask('/api/media/local-inference/activity');
  const [task] = (await activity()).tasks;
  assert.deepEqual([task.status, task.label, task.canCancel], ['outcome-unknown', 'forsaken', true]);
  assert.equal((await server.ask('/api/media/local-inference/cancel', { taskId: task.taskId })).ok, true);
  await soon(async () => (await activity()).tasks.length === 0);
  // An empty task list is not enough: both processes left behind must really have ended.
  assert.deepEqual(left.map(isProcessAlive), [false, false]);
});
