/*
 * Runs the Qwen adapter code against a tiny model that each test writes into a temporary folder of
 * its own. `openModel` prepares that folder, a contract that admits the tiny model, a one-line
 * worker script and the form, and the tests pass these on to the functions that build, inspect,
 * rebind and invoke an adapter. Tests share only constants, so each may cut, rename or overwrite
 * its files. Within a test the order of steps matters, because later assertions rest on what
 * earlier steps left on disk or in the invoker.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { StdioRuntime } from '../../../../config/contracts/models/adapter-manifest.ts';
import { bindModelCatalogRoots } from '../../../../config/contracts/models/catalog-roots.ts';
import { describeModelFile } from '../../catalogue/model-classification.ts';
import { QWEN_TTS_CLONE_RUNTIME_SCHEMA, readQwenCloneContract } from './clone-contract.ts';
import { createQwenEnvironmentInvocation } from './environment-evidence.ts';
import { migrateQwenModelBinding } from './model-binding.ts';
import { inspectQwenTtsModel } from './model-package.ts';
import { buildQwenTtsAdapterManifest, qwenTtsRuntimeConfiguration } from './runtime-configuration.ts';
import { testWeights, writeTestModel } from './test-model.ts';

/**
 * Resolved from the folder of this test and not from the working directory, so the tests can be
 * started from anywhere.
 */
const CONFIG = resolve(import.meta.dirname, '../../../../config');

function openModel(context: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fq-'));
  // Registered straight after the folder is made, so it is removed also when a later step of the
  // setup throws.
  context.after(() => rmSync(home, { recursive: true, force: true }));
  const shipped = readQwenCloneContract(CONFIG);
  // No speaker of the model is called `nobody`, which makes the voice catalogue fall back to the
  // first one, `Ada`. The size `small` has to be known to the task here and to
  // `supportedModelSizes` below, whose `0.1B` ends up in the label.
  const custom = { ...shipped.tasks.custom_voice, modelSizes: ['small'], defaultVoice: 'nobody' };
  const contract = {
    ...shipped,
    supportedModelSizes: { small: '0.1B' },
    tasks: { ...shipped.tasks, custom_voice: custom },
  };
  const modelRoot = join(home, 'models/voices');
  const config = {
    tts_model_type: 'custom_voice',
    tts_model_size: 'small',
    talker_config: { spk_id: { Ada: 1, Bo: 2 } },
  };
  const { file, write } = writeTestModel(modelRoot, config);
  const resources = { contract, workerRoot: join(home, 'workers') };
  mkdirSync(resources.workerRoot);
  writeFileSync(join(resources.workerRoot, 'qwen_tts_clone_worker.py'), 'print()');
  // Validation wants an absolute path to an existing file and starts nothing, so Node's own binary
  // will do as the interpreter.
  const form = { $schema: QWEN_TTS_CLONE_RUNTIME_SCHEMA, python: process.execPath, modelRoot };
  return { home, resources, modelRoot, file, write, form };
}

test('a whole model becomes an adapter, which reads as the same form again', (context) => {
  const { resources, modelRoot, form } = openModel(context);
  const manifest = buildQwenTtsAdapterManifest(resources, form);
  assert.equal(manifest.label, 'Qwen3-TTS 0.1B 内置音色');
  assert.deepEqual(
    manifest.voiceCatalog?.voices.map(({ id }) => id),
    ['Ada', 'Bo'],
  );
  assert.equal(manifest.voiceCatalog?.defaultVoiceId, 'Ada');
  // The form had no device, precision or language. They come back because building writes the
  // filled-in values into the worker's arguments, and this reads them from there.
  assert.deepEqual(qwenTtsRuntimeConfiguration(resources, manifest), {
    ...form,
    modelRoot,
    device: 'cpu',
    dtype: 'float32',
    language: 'Auto',
  });
  // A custom voice adapter has five flags with their values, so ten arguments after the worker.
  // The eleventh is enough for it to be no form any more.
  const runtime = { ...manifest.runtime, args: [...(manifest.runtime as StdioRuntime).args, '--more'] };
  assert.equal(qwenTtsRuntimeConfiguration(resources, { ...manifest, runtime } as never), undefined);
  // Everything else in this form is valid, so the check of device and precision is the one that it
  // reaches.
  const half = { ...form, device: 'cpu', dtype: 'float16' };
  assert.throws(() => buildQwenTtsAdapterManifest(resources, half), {
    message: 'QWEN_TTS_DEVICE_DTYPE_INVALID',
  });
});

test('a model that is cut short or another one is refused by its headers', (context) => {
  const { resources, modelRoot, file, write } = openModel(context);
  const inspect = (type?: 'base') => inspectQwenTtsModel(resources.contract, modelRoot, type);
  // This has to come first, while the file is whole: the refusal is then about the type,
  // `custom_voice` where `base` is expected.
  assert.throws(() => inspect('base'), { message: 'QWEN_TTS_BASE_REQUIRED' });
  // The header promises eight bytes of data, and now seven are left.
  truncateSync(file, testWeights().length - 1);
  assert.throws(() => inspect(), { message: 'QWEN_TTS_WEIGHT_INCOMPLETE' });
  // 65 tensors in 65 different files. The weights are still cut short at this point, so the other
  // message shows that the index is judged before them.
  const shards = Array.from({ length: 65 }, (_, index) => [`t${index}`, `s${index}.safetensors`]);
  write('model.safetensors.index.json', { weight_map: Object.fromEntries(shards) });
  assert.throws(() => inspect(), { message: 'QWEN_TTS_WEIGHT_INDEX_INVALID' });
  // A shard name may not lead out of the model's folder.
  write('model.safetensors.index.json', { weight_map: { a: '../a.safetensors' } });
  assert.throws(() => inspect(), { message: 'QWEN_TTS_WEIGHT_INDEX_INVALID' });
});

test('an adapter follows its model to another folder, unless two could be it', (context) => {
  const { home, resources, modelRoot, file, form } = openModel(context);
  const adapter = buildQwenTtsAdapterManifest(resources, form);
  // Describes the weights at their new place as the catalogue would. `formerPaths` holds the path
  // from before the move, the one link back to what the adapter still names.
  const catalogued = (folder: string) => {
    const relativePath = `${folder}/model.safetensors`;
    const filePath = join(home, 'models', relativePath);
    const root = join(home, 'models');
    const facts = { root, filePath, relativePath, name: 'model.safetensors', size: 1, mtimeMs: 1 };
    return { ...describeModelFile(facts)!, formerPaths: [file] };
  };
  // Moved only after the adapter was built, so its match paths and its `--model-root` both point
  // to a folder that is gone.
  const moved = join(home, 'models/speech');
  renameSync(modelRoot, moved);
  const models = [catalogued('speech')];
  bindModelCatalogRoots(models, [join(home, 'models')]);
  const bound = migrateQwenModelBinding(resources, adapter, models);
  assert.deepEqual(bound.match.pathPatterns, [join(moved, 'model.safetensors')]);
  assert.equal(qwenTtsRuntimeConfiguration(resources, bound)?.modelRoot, moved);
  // Strict equality compares identity here: an adapter that already fits is handed back as the
  // same object, not as an equal copy.
  assert.equal(migrateQwenModelBinding(resources, bound, models), bound);
});

test('the proof of an environment is asked for once, and again when it failed', async (context) => {
  const { home, resources, form } = openModel(context);
  const adapter = buildQwenTtsAdapterManifest(resources, form);
  const digest = 'a'.repeat(64);
  // Taken from the contract, so the proof stays complete when the list of required packages
  // changes.
  const packages = Object.fromEntries(resources.contract.requiredPackages.map((name) => [name, '1']));
  const runtime = {
    qwenApiSha256: digest,
    workerSha256: digest,
    pythonExecutableSha256: digest,
    packages,
    packageMetadataSha256: Object.fromEntries(Object.keys(packages).map((name) => [name, digest])),
    generationParameters: [],
  };
  // One entry for each call that reaches the worker: whether it was given an environment that is
  // already proved.
  const seen: boolean[] = [];
  let ok = false;
  const invoke = createQwenEnvironmentInvocation(resources, async (_, __, input, ___: object) => {
    seen.push('checkedEnvironment' in input);
    return { ok, metadata: { runtime } };
  });
  await invoke(adapter, 'generate', {}, {});
  ok = true;
  // The first call failed and left no proof, so one of these two has to go without it. The other
  // gets what that one proved, hence false, false, true. `splice(0)` also empties the list for the
  // second half.
  await Promise.all([invoke(adapter, 'generate', {}, {}), invoke(adapter, 'generate', {}, {})]);
  assert.deepEqual(seen.splice(0), [false, false, true]);

  // Two environments of one Python, each with its own packages.
  const ask = async (name: string) => {
    const python = join(home, name, 'bin/python');
    const metadata = join(home, name, 'lib/python3.12/site-packages', 'torch-1.dist-info');
    // Made on the first visit only, since `symlinkSync` throws when the path exists. Both links
    // lead to the same binary, so the environments differ by their path and packages alone.
    if (!existsSync(python)) {
      mkdirSync(dirname(python), { recursive: true });
      symlinkSync(process.execPath, python);
      mkdirSync(metadata, { recursive: true });
    }
    // The count changes with every call: `one` gets 0, `other` gets 1, and `one` gets 2 on its
    // second turn, which makes its earlier proof stale.
    writeFileSync(join(metadata, 'METADATA'), `${seen.length}`);
    await invoke(buildQwenTtsAdapterManifest(resources, { ...form, python }), 'generate', {}, {});
  };
  await ask('one');
  await ask('other');
  await ask('one');
  assert.deepEqual(
    seen,
    [false, false, false],
    'each is proved by itself, and anew once it has other packages',
  );
});
