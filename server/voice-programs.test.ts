// Fabrio's own programs speak with what people have installed. Small libraries that hum stand for the large ones.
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
import { after, before, test } from 'node:test';
import { writeTestModel } from '../local-backend/models/adapters/qwen/test-model.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { placePython } from '../stand-ins/python/python-with-packages.ts';
import {
  installPublicCosyVoice,
  placeCosyModel,
  placeSound,
} from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { startTestServer, type TestServer } from './test-server.ts';

// In a network of its own, where nobody else has the port of the speech worker.
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['voices.test', '127.0.0.1']] }) };

let server: TestServer;
let home: string;
let models: string;
let runtime: Awaited<ReturnType<typeof installPublicCosyVoice>>;
before(async () => {
  home = mkdtempSync(join(tmpdir(), 'fabrio-voice-programs-'));
  models = join(home, 'models');
  runtime = await installPublicCosyVoice(join(models, 'CosyVoice'));
  // For Qwen3-TTS: what is there before the first start is the user's own.
  const packages = join(import.meta.dirname, '../stand-ins/python/packages');
  placePython(
    join(home, 'runtimes/speech/bin/python3'),
    ...readdirSync(packages).map((name) => join(packages, name)),
  );
  const env = { TMPDIR: home, STAND_IN_CALLS: join(home, 'calls'), FABRIO_MODEL_FOLDER: models };
  server = await startTestServer(env);
  await server.ask('/api/projects', { projectId: 'spoken', initialDocument: { nodes: [], edges: [] } });
});
after(() => {
  server.remove();
  rmSync(home, { recursive: true, force: true });
});

test(
  'a sentence is spoken in the voice of a recording, by a CosyVoice as it is published',
  options,
  async () => {
    const { root, calls } = runtime;
    placeCosyModel(join(models, 'cosy'));
    await server.ask('/api/models/config', { roots: [models] }, 'PUT');
    const { status, voices, voicePacks, capabilities, ...more } = await server.ask('/api/media/voices', {
      modelId: 'local:cosyvoice',
    });
    assert.deepEqual(
      [status, voices[0].id, voicePacks.map(({ name }: { name: string }) => name)],
      ['ready', 'Anna', ['Ben']],
      JSON.stringify(more),
    );
    assert.equal(capabilities.emotion.options.length, 6);

    const speak = (prompt: string, input: object = {}, request: object = {}) =>
      server.ask('/api/model-adapters/generate', {
        ...{ projectId: 'spoken', modelId: 'local:cosyvoice', input: { prompt, ...input } },
        ...request,
      });
    // A voice as a telephone records it.
    const voicePath = join(home, 'phone.wav');
    await placeSound(voicePath, 3);
    const cloned = await speak('Good evening.|Good night.', { voicePath, voiceText: 'Hello.' });
    assert.equal(cloned.ok, true, JSON.stringify(cloned));
    assert.deepEqual(calls().at(-1), {
      call: 'zero-shot',
      text: 'Good evening.|Good night.',
      words: 'Hello.',
      voice: '',
    });
    await speak('Look!', { voicePath, voiceText: 'Hello.', emotion: 'happy' });
    assert.match(calls().at(-1).instruction, /<\|endofprompt\|>$/);
    const packed = await speak('From a pack.', { voice: voicePacks[0].id });
    assert.equal(packed.ok, true, JSON.stringify(packed));
    assert.equal(calls().at(-1).voice, voicePacks[0].id);
    const changed = { operation: 'voice-change', sourceNodeId: cloned.nodeId };
    const converted = await speak('', { sourceAssetId: cloned.assetId, voicePath }, changed);
    assert.equal(converted.ok, true, JSON.stringify(converted));

    writeFileSync(join(root, 'older'), '');
    const older = await speak('As before.', { voicePath, voiceText: 'Hello.' });
    assert.equal(older.ok, true, JSON.stringify(older));
    assert.equal(calls().at(-1).samples, 3 * 16_000);

    // A model comes from anybody, and its description calls what it names.
    const described = (name: string, given: unknown, tag = '!apply') =>
      writeFileSync(join(models, 'cosy/cosyvoice2.yaml'), `seed: ${tag}:${name} ${JSON.stringify([given])}`);
    described('random.seed', 1986);
    assert.equal((await speak('With a seed.')).ok, true);
    const mark = join(home, 'ran');
    described('os.mkdir', mark);
    assert.match((await speak('Its own code.')).message, /COSYVOICE_MODEL_NAMES_CODE: os\.mkdir/);
    described('cosyvoice.cli.cosyvoice.wave.builtins.exec', `import os; os.mkdir(${JSON.stringify(mark)})`);
    assert.match((await speak('By another way.')).message, /COSYVOICE_MODEL_NAMES_CODE/);
    described('os.mkdir', mark, '!!python/object/apply');
    assert.match((await speak('By a tag of Python.')).message, /COSYVOICE_MODEL_NAMES_CODE: os\.mkdir/);
    // Parts of the libraries themselves fetch, copy and write any file to any place.
    const helpers = ['whisper.py', 'cosyvoice/utils/train_utils.py', 'matcha/hifigan/env.py'];
    for (const file of helpers) {
      const named = `${file.slice(0, -3).replaceAll('/', '.')}.write`;
      mkdirSync(dirname(join(root, file)), { recursive: true });
      writeFileSync(join(root, file), 'import os\ndef write(place): os.mkdir(place)\n');
      described(named, mark);
      assert.match((await speak(`By ${named}.`)).message, /COSYVOICE_MODEL_NAMES_CODE/);
    }
    // What models are made of may be named, wherever it lies among its like.
    mkdirSync(join(root, 'cosyvoice/flow'));
    writeFileSync(
      join(root, 'cosyvoice/flow/decoder.py'),
      'class Decoder:\n    def __init__(self, size): pass\n',
    );
    described('cosyvoice.flow.decoder.Decoder', 80, '!apply');
    assert.equal((await speak('With its own parts.')).ok, true);
    assert.equal(existsSync(mark), false);

    writeFileSync(join(root, 'broken'), '');
    const broken = await speak('Never.');
    assert.match(broken.message, /^COSYVOICE_MODEL_STARTUP_FAILED:RuntimeError: CUDA out of memory/);
  },
);

test('Qwen3-TTS speaks as a recording, as one of its own voices and as one that is described', async () => {
  const models = join(home, 'qwen');
  const sizes = { base: '0b6', custom_voice: '1b7', voice_design: '1b7' };
  const names = { base: 'Base', custom_voice: 'CustomVoice', voice_design: 'VoiceDesign' };
  for (const [type, size] of Object.entries(sizes)) {
    const folder = join(models, `Qwen3-TTS-12Hz-${names[type as keyof typeof names]}`);
    const voices = type === 'custom_voice' && { talker_config: { spk_id: { ryan: 1, vivian: 2 } } };
    writeTestModel(folder, { tts_model_type: type, tts_model_size: size, ...voices });
  }
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const { models: listed } = await server.ask('/api/models');
  const modelOf = (name: string) =>
    listed.find(({ filePath }: { filePath: string }) => filePath.includes(`${name}/model`));
  const sourcePath = join(home, 'voice.wav');
  await placeSound(sourcePath, 3);
  const { revision } = await server.ask('/api/projects/spoken');
  const item = {
    projectId: 'spoken',
    expectedRevision: revision,
    kind: 'audio',
    nodeId: 'voice',
    sourcePath,
  };
  const { assetId } = await server.ask('/api/assets/import', item);
  const speak = async (name: string, input: object, more: object = {}) => {
    const { id: modelId, compatibility } = modelOf(name);
    const answer = await server.ask('/api/model-adapters/generate', {
      projectId: 'spoken',
      modelId,
      input,
      ...more,
    });
    assert.equal(answer.ok, true, JSON.stringify([answer, compatibility]));
    const calls = readFileSync(join(home, 'calls'), 'utf8').trim().split('\n');
    return calls.map((line) => JSON.parse(line));
  };

  const conditioning = [{ assetId, kind: 'audio', role: 'reference' }];
  const cloned = { conditioning, voiceText: 'Good morning.' };
  const id = '0123abcd-0000-4000-8000-000000000001';
  await speak('Base', { prompt: 'One.', ...cloned }, { audioBatch: { id, last: false } });
  const batch = await speak('Base', { prompt: 'Two.', ...cloned }, { audioBatch: { id, last: true } });
  assert.deepEqual(
    batch.map(({ call }) => call),
    ['load', 'listen', 'clone', 'clone'],
    'a batch loads its model once, and listens once',
  );
  assert.deepEqual([batch[0].device, batch[3].voice], ['cpu', 'Good morning.']);
  assert.equal(batch[0].fetches, false, 'no code that the settings of a model name');
  const custom = await speak('CustomVoice', { prompt: 'Hello.', voice: 'vivian' });
  assert.equal(custom.at(-1).speaker, 'vivian');
  const designed = await speak('VoiceDesign', {
    prompt: 'Hello.',
    controls: { styleInstruction: 'an old sailor' },
  });
  assert.equal(designed.at(-1).instruct, 'an old sailor');
});
