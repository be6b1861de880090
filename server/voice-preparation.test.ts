// A speech model that someone puts into a model folder speaks without being set up.
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { writeTestModel } from '../local-backend/models/adapters/qwen/test-model.ts';
import { installWorkers, PYTHON } from '../stand-ins/workers/worker-resources.ts';
import { startTestServer } from './test-server.ts';

const ROOT = join(import.meta.dirname, '..');

const shipped = (path: string) => readFileSync(join(ROOT, path), 'utf8');
const WORKER = shipped('stand-ins/workers/speaking_worker.py');

/** The application's settings form, with one size of model that it can run. */
function settings(): string {
  const form = JSON.parse(shipped('config/model-audio-clone.json'));
  form['x-fabrio'].supportedModelSizes = { small: '0.1B' };
  form['x-fabrio'].tasks.custom_voice.modelSizes = ['small'];
  return JSON.stringify(form);
}

/** A family whose adapter comes with the application and only lacks a Python. */
function sharedFamily(): Record<string, string> {
  const facts = { id: 'kokoro', kind: 'audio', formats: ['onnx'], operations: ['generate'] };
  const family = {
    ...facts,
    label: 'Kokoro',
    file: ['^kokoro'],
    path: [],
    preferredEngine: 'python-worker',
    runtimePreparation: { adapterId: 'kokoro', worker: 'kokoro_worker.py', packages: ['kokoro_onnx'] },
  };
  const speech = { ...JSON.parse(shipped('config/model-audio-speech.json')), modelFamilies: [family] };
  const families = JSON.parse(shipped('config/model-adapters/builtinFamilies.json'));
  const adapter = {
    ...facts,
    $schema: 'fabrio.model-adapter.v1',
    family: 'kokoro',
    match: { filePatterns: ['kokoro*'] },
    voiceCatalog: { voices: [], referenceAudio: false, task: 'speech', discovery: 'metadata' },
    runtime: { transport: 'shared-python', worker: 'kokoro_worker.py', version: 1 },
  };
  return {
    'config/model-audio-speech.json': JSON.stringify(speech),
    'config/model-adapters/builtinFamilies.json': JSON.stringify(['kokoro', ...families]),
    'config/model-adapters/kokoro.json': JSON.stringify(adapter),
    'workers/kokoro_worker.py': WORKER,
    'workers/kokoro_worker.contract.json': shipped('stand-ins/workers/speaking_worker.contract.json'),
  };
}

test('a speech model is made ready on the first Python that has what it needs', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fv-'));
  const resources = installWorkers({
    'config/model-audio-clone.json': settings(),
    'workers/qwen_tts_clone_worker.py': WORKER,
    ...sharedFamily(),
  });
  const placePackages = (python: string) => {
    for (const needed of ['qwen_tts', 'torch', 'kokoro_onnx']) {
      mkdirSync(join(python, 'Lib/site-packages', needed), { recursive: true });
    }
  };
  // What is there before the first start is the user's own, also in his folder of models.
  for (const name of ['broken', 'whole']) {
    const python = join(home, 'models/venv', name);
    placePackages(python);
    symlinkSync(PYTHON, join(python, 'python3'));
  }
  const server = await startTestServer({
    QUILLION_RESOURCE_ROOT: resources.root,
    FABRIO_MODEL_FOLDER: join(home, 'models'),
  });
  t.after(() => {
    server.remove();
    resources.remove();
    rmSync(home, { recursive: true, force: true });
  });
  // What somebody unpacks later may bring a program along, in its folder of models or beside it.
  const mark = join(home, 'started');
  for (const theirs of ['models/voice', 'runtimes'].map((name) => join(home, name))) {
    placePackages(theirs);
    writeFileSync(join(theirs, 'python3'), `#!/bin/sh\ntouch '${mark}'\n`, { mode: 0o755 });
  }
  const config = {
    tts_model_type: 'custom_voice',
    tts_model_size: 'small',
    talker_config: { spk_id: { Ada: 1 } },
  };
  writeTestModel(join(home, 'models/tts/Qwen3-TTS-small-CustomVoice'), config);
  writeFileSync(join(home, 'models/tts/kokoro-v1.0.onnx'), Buffer.alloc(64));
  await server.ask('/api/models/config', { roots: [join(home, 'models')] }, 'PUT');

  const { models } = await server.ask('/api/models');
  const { accepted } = await server.ask('/api/model-adapters');
  const python = join(home, 'models/venv/whole/python3');
  const commands = accepted.map(({ runtime }: { runtime: { command: string } }) => runtime.command);
  assert.deepEqual(commands, [python, python], JSON.stringify(models));
  assert.equal(existsSync(mark), false);
  const projectId = 'film';
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  for (const name of ['kokoro-v1.0.onnx', 'model.safetensors']) {
    const { id: modelId } = models.find((model: { name: string }) => model.name === name);
    const request = { projectId, modelId, input: { prompt: 'hello' } };
    const spoken = await server.ask('/api/model-adapters/generate', request);
    assert.equal(spoken.ok, true, JSON.stringify(spoken));
  }

  const [form] = (await server.ask('/api/model-adapters')).runtimeConfigurations;
  const edit = {
    configuration: { ...form.configuration, language: 'English' },
    expectedSourceDigest: form.sourceDigest,
    expectedAdapterId: form.adapterId,
  };
  const save = () => server.ask('/api/model-adapters/qwen-voice-clone/register', edit);
  const saved = await save();
  assert.deepEqual(
    [saved.configuration?.language, saved.registeringNewDirectory],
    ['English', false],
    saved.error,
  );
  assert.equal((await save()).error, 'model_adapter_configuration_conflict');
});
