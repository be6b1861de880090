// Models of this machine at work, as clients of the server have them make something.
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { installWorkers, speakingAdapter } from '../stand-ins/workers/worker-resources.ts';
import { startTestServer } from './test-server.ts';

async function setUp(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-talk-'));
  const resources = installWorkers();
  const [log, pids] = [join(home, 'log'), join(home, 'pids')];
  const server = await startTestServer({
    QUILLION_RESOURCE_ROOT: resources.root,
    ...{ SPEAKING_WORKER_LOG: log, SPEAKING_WORKER_PIDS: pids },
  });
  t.after(() => {
    server.remove();
    resources.remove();
    rmSync(home, { recursive: true, force: true });
  });
  const models = join(home, 'models');
  mkdirSync(join(models, 'tts'), { recursive: true });
  writeFileSync(join(models, 'tts/talker-1.safetensors'), Buffer.alloc(1024));
  const { config } = await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const register = (manifest: object, more = {}) =>
    server.ask('/api/model-adapters/register', { manifest, ...more });
  const registered = await register(speakingAdapter(resources.worker));
  assert.equal(registered.ok, true, JSON.stringify(registered));
  const listed = await server.ask('/api/models');
  const modelId = listed.models[0].id;
  const projectId = 'film';
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  const generate = (prompt: string, more = {}) =>
    server.ask('/api/model-adapters/generate', { projectId, modelId, input: { prompt }, ...more });
  const canvas = () => server.ask(`/api/projects/${projectId}`);
  const project = join(dirname(dirname(config.audioClone.file)), 'projects', projectId);
  const startedProcesses = () =>
    existsSync(pids) ? readFileSync(pids, 'utf8').trim().split(/\s+/).map(Number) : [];
  const runs = () => readdirSync(join(project, '.adapter-runs'));
  const cancel = async () => {
    const [task] = (await server.ask(`/api/media/local-inference/activity?projectId=${projectId}`)).tasks;
    return server.ask('/api/media/local-inference/cancel', { taskId: task.taskId });
  };
  return {
    ...{ server, register, registered, modelId, generate, canvas, project, projectId },
    ...{ startedProcesses, runs, cancel, worker: resources.worker },
  };
}

async function until(holds: () => boolean): Promise<void> {
  while (!holds()) await new Promise((resolve) => setTimeout(resolve, 20));
}

test('a local model speaks onto the canvas, and says by what', async (t) => {
  const { generate, canvas, modelId, server, runs } = await setUp(t);
  const check = (more = {}) => server.ask('/api/model-adapters/preflight', { modelId, ...more });
  assert.deepEqual((await check({ runProbe: false })).adapter, { id: 'speaker', family: 'speakers' });
  assert.equal((await check()).compatibility.runtimeVerified, true);
  const { compatibility } = await server.ask('/api/model-adapters/inspect', { modelId });
  assert.equal(compatibility.status, 'runtime-configured');
  const answer = await generate('hello world');
  assert.equal(answer.ok, true, JSON.stringify(answer));
  const [node, ...others] = (await canvas()).document.nodes;
  assert.deepEqual([node.id, node.type, others.length], [answer.nodeId, 'audio', 0]);
  assert.ok(answer.metadata.duration > 0.3);
  const headers = { 'X-Quillion-Token': server.token };
  const sound = await fetch(server.origin + answer.mediaUrl, { headers });
  assert.equal(Buffer.from(await sound.arrayBuffer()).toString('latin1', 0, 4), 'RIFF');
  const { source, modelId: by, generationRequestId } = node.data.provenance;
  assert.deepEqual([source, by, generationRequestId], ['model-adapter', modelId, answer.generationRequestId]);
  assert.deepEqual(runs(), []);
});

test('what a worker names as its output counts only as a real file of its own folder', async (t) => {
  const { generate, canvas, runs, project } = await setUp(t);
  const faults: [string, RegExp][] = [
    ['link:', /^model_adapter_output_invalid$/],
    ['empty:', /^model_adapter_output_invalid$/],
    ['elsewhere:hello', /^model_adapter_output_outside_run_directory$/],
    ['refuse', /^model_adapter_generation_failed:TEXT_REFUSED: no voice in \[local-path\]$/],
    ['exit:token=abc', /^model_adapter_failed:3:/],
  ];
  for (const [prompt, code] of faults) {
    const { error } = await generate(prompt);
    assert.match(error, code, prompt);
    assert.doesNotMatch(error, /abc/);
    assert.deepEqual(runs(), [], prompt);
  }
  assert.deepEqual((await canvas()).document.nodes, []);
  const record = join(project, '.quillion/runtime-diagnostics/model-adapter-last-failure.json');
  assert.equal(JSON.parse(readFileSync(record, 'utf8')).code, 'TEXT_REFUSED');
});

test('a request that can’t be met asks no worker, and says so', async (t) => {
  const { generate, startedProcesses, server } = await setUp(t);
  const voice = { configuration: { python: 'python' }, more: 1 };
  const { error } = await server.ask('/api/model-adapters/qwen-voice-clone/register', voice);
  assert.equal(error, 'QWEN_TTS_RUNTIME_CONFIG_INVALID');
  const refused: [object, string][] = [
    [{ modelId: '' }, 'model_adapter_generation_request_invalid'],
    [{ modelId: 'local:unknown' }, 'model_not_found'],
    [{ modelId: 'local:cosyvoice' }, 'COSYVOICE_AUTHORITY_UNAVAILABLE'],
    [{ modelId: 'local:rvc' }, 'RVC_VOICE_CHANGE_REQUIRED'],
    [{ operation: 'edit', sourceNodeId: 'x' }, 'MODEL_OPERATION_UNSUPPORTED'],
    [{ sourceNodeId: 'nowhere' }, 'model_adapter_source_node_missing'],
    [{ voiceAdjustment: { speed: 9 } }, 'AUDIO_VOICE_ADJUSTMENT_INVALID'],
    [{ input: { prompt: 'a', duration: 5 } }, 'AUDIO_FIXED_DURATION_UNSUPPORTED'],
    [{ input: { prompt: 'a', controls: { tone: 1 } } }, 'AUDIO_CONTROL_UNSUPPORTED'],
  ];
  for (const [request, code] of refused) {
    const answer = await generate('slow:', request);
    assert.deepEqual([answer.submitted, answer.code], [false, code]);
  }
  assert.deepEqual(startedProcesses(), []);
});

test('speech is ended by its user or with the program, and leaves no process behind', async (t) => {
  const { generate, server, startedProcesses, cancel, canvas, runs } = await setUp(t);
  const cancelled = generate('slow:');
  await until(() => startedProcesses().length === 2);
  await cancel();
  assert.equal((await cancelled).error, 'model_adapter_cancelled');
  for (const pid of startedProcesses()) assert.ok(!isProcessAlive(pid));
  assert.deepEqual([runs(), (await canvas()).document.nodes], [[], []]);
  assert.equal((await generate('again')).ok, true);

  const forsaken = generate('slow:').catch(() => {});
  await until(() => startedProcesses().length === 4);
  await server.stop();
  await forsaken;
  for (const pid of startedProcesses()) assert.ok(!isProcessAlive(pid));
});

test('a result whose place is gone stays on disk and is named', async (t) => {
  const { generate, server, startedProcesses, canvas, projectId, runs } = await setUp(t);
  const data = { text: 'hello', status: 'idle', duration: 0 };
  const node = {
    id: 'speech',
    type: 'audio',
    position: { x: 0, y: 0 },
    size: { width: 300, height: 80 },
    data,
  };
  const write = async (nodes: object[]) => {
    const { revision: expectedRevision, document } = await canvas();
    const request = {
      projectId,
      expectedRevision,
      document: { ...document, nodes },
      action: 'project.update',
    };
    assert.equal((await server.ask('/api/canvas', request)).ok, true);
  };
  await write([node]);
  const speech = generate('pause:hello', { sourceNodeId: 'speech' });
  await until(() => startedProcesses().length > 0);
  await write([]);
  const kept = await speech;
  assert.deepEqual([kept.ok, kept.status, kept.retryGeneration], [false, 'recoverable-output', false]);
  assert.equal(readFileSync(kept.recoverableOutputPath, 'latin1').slice(0, 4), 'RIFF');
  assert.deepEqual(runs(), []);

  await write([node]);
  const placed = await generate('hello', { sourceNodeId: 'speech' });
  assert.deepEqual([placed.ok, placed.nodeId], [true, 'speech']);
});

test('an edit by hand is never written over by one who has not seen it', async (t) => {
  const { register, registered, server, worker } = await setUp(t);
  const [entry] = (await server.ask('/api/model-adapters')).adapterConfigurations;
  const renamed = { ...speakingAdapter(worker), label: 'Renamed' };
  assert.equal((await register(renamed)).error, 'model_adapter_already_exists');
  const byHand = `${JSON.stringify({ ...entry.configuration, label: 'By hand' })}\n`;
  writeFileSync(registered.file, byHand);
  const expectedSourceDigest = entry.sourceDigest;
  assert.equal(
    (await register(renamed, { expectedSourceDigest })).error,
    'model_adapter_configuration_conflict',
  );
  assert.equal(readFileSync(registered.file, 'utf8'), byHand);
  const [latest] = (await server.ask('/api/model-adapters')).adapterConfigurations;
  assert.equal((await register(renamed, { expectedSourceDigest: latest.sourceDigest })).ok, true);
});
