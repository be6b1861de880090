// The models of this machine, as clients of the server find and set them up.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type Answer, startTestServer } from './test-server.ts';

/**
 * Writes a file together with its folders and hands back its path, so a call can stand inside a
 * list of roots or a link. Content and time are fixed by default, so what the catalogue derives
 * from a file does not vary from run to run.
 */
function place(file: string, content: string | Buffer = Buffer.alloc(1024)): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  utimesSync(file, 1, 1);
  return file;
}

/**
 * Starts a server with a home of its own. The models folder is only named here and comes into
 * being when a test places a file in it; a root that does not exist would be refused. The given
 * environment comes last and so wins over the resource root.
 */
async function open(context: TestContext, env: NodeJS.ProcessEnv = {}) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  const resources = resolve(import.meta.dirname, '..');
  const server = await startTestServer({ QUILLION_RESOURCE_ROOT: resources, ...env });
  // Registered with the test and not called at its end, so it also runs when an assertion fails.
  context.after(() => {
    server.remove();
    rmSync(home, { recursive: true, force: true });
  });
  // Sets the roots and answers with the models found in them. Tests also call it again with the
  // same roots to have changed folders read anew.
  const configure = (roots: unknown) => server.ask('/api/models/config', { roots }, 'PUT');
  return { home, models: join(home, 'models'), server, configure };
}

test('models are listed from the folders of the user, who keeps them when a change is refused', async (context) => {
  const { home, models, server, configure } = await open(context);
  place(join(models, 'checkpoints/a.safetensors'));
  assert.equal((await configure([models])).ok, true);
  // One case for each rule: at least one root, an absolute path, something that exists, and a
  // folder. None of them may replace the root saved before.
  const refused: [unknown, string][] = [
    [[], 'invalid_model_roots'],
    [['models'], 'model_root_must_be_absolute'],
    [[join(home, 'nowhere')], 'model_root_not_found'],
    [[place(join(home, 'file'))], 'model_root_not_directory'],
  ];
  for (const [roots, error] of refused) assert.equal((await configure(roots)).error, error);
  // After a restart the roots can only come from disk, so this shows that the good ones were
  // stored and the refused ones were not.
  await server.stop();
  await server.start();
  const { config, models: listed } = await server.ask('/api/models');
  assert.deepEqual(config.roots, [models]);
  // The id is a fixed text although the folder has a random name in each run, so it can't depend
  // on the full path.
  assert.deepEqual(
    listed.map(({ id, category }: Answer) => [id, category]),
    [['local:1bbd382d273bf7b7e91f10f9', 'checkpoint']],
  );
  mkdirSync(join(models, 'loras'));
  // A rename keeps content and time. The model has to be known again by its id, while its category
  // follows the new folder and its old path is remembered.
  renameSync(join(models, 'checkpoints/a.safetensors'), join(models, 'loras/a.safetensors'));
  const [moved] = (await configure([models])).models;
  assert.deepEqual(
    [moved.id, moved.category, moved.formerPaths],
    [listed[0].id, 'lora', [join(models, 'checkpoints/a.safetensors')]],
  );
});

test('an adapter of the user runs the model that it names, and two of them are told apart', async (context) => {
  const { models, server, configure } = await open(context);
  place(join(models, 'song-1.safetensors'));
  const { config } = await configure([models]);
  // The adapters lie in a folder next to the one that holds this file: from base/a/b.json the path
  // leads to base/model-adapters.
  const adapters = join(dirname(dirname(config.audioClone.file)), 'model-adapters');
  // Writes a manifest straight into the folder, without telling the server, so the next listing
  // has to notice it. The pattern song-* fits song-1.safetensors, and the command is the running
  // Node, a program that surely exists.
  const declare = (id: string) => {
    const manifest = {
      $schema: 'fabrio.model-adapter.v1',
      id,
      family: 'songs',
      kind: 'audio',
      formats: ['safetensors'],
      operations: ['generate'],
      match: { filePatterns: ['song-*'] },
      runtime: { transport: 'stdio-json', command: process.execPath },
    };
    writeFileSync(join(adapters, `${id}.adapter.json`), JSON.stringify(manifest));
  };
  const compatibility = async () => (await server.ask('/api/models')).models[0].compatibility;
  assert.equal((await compatibility()).status, 'unrecognized');
  declare('one');
  assert.equal((await compatibility()).status, 'runtime-configured');
  declare('two');
  // A manifest that can't be parsed must not hide the others: the conflict below still names just
  // one and two.
  writeFileSync(join(adapters, 'three.adapter.json'), '{');
  const { status, adapterIds } = await compatibility();
  assert.deepEqual([status, adapterIds], ['adapter-conflict', ['one', 'two']]);
});

test('the models of a ComfyUI are listed for as long as the settings name its folder', async (context) => {
  const { home, server } = await open(context, { QUILLION_COMFY_ROOT: '' });
  const folder = join(home, 'comfy/ComfyUI/models');
  place(join(folder, 'checkpoints/a.safetensors'));
  // The order counts, as both steps go to the same server: the folder has to appear first, so that
  // its absence afterwards means that it was taken out.
  for (const [root, isListed] of [
    [join(home, 'comfy'), true],
    ['', false],
  ] as const) {
    await server.ask('/api/comfyui/managed-root', { root }, 'PUT');
    const { config } = await server.ask('/api/models');
    // The folder shows up among the roots although no test step ever saved it there; it follows
    // from the ComfyUI setting alone.
    assert.equal(config.roots.includes(folder), isListed, root);
  }
});

test('ComfyUI is told of saved model folders, and its Python is offered beside those of the adapters', async (context) => {
  // The ComfyUI folder must exist before the server starts, as its path is handed over in the
  // environment. The home that open makes comes too late for that.
  const home = mkdtempSync(join(tmpdir(), 'fabrio-pythons-'));
  context.after(() => rmSync(home, { recursive: true, force: true }));
  const comfy = join(home, 'comfy');
  place(join(comfy, 'ComfyUI/main.py'));
  const managed = place(join(comfy, 'python_embeded/python.exe'));
  place(join(comfy, 'python_embeded/Lib/site-packages/torch/a.py'));
  const own = place(join(home, 'far/away/python.exe'));
  const foreign = place(join(home, 'theirs/python.exe'));
  // This Python has the same package as the adapter's own, so if it is left out below, that is not
  // for want of packages.
  place(join(home, 'theirs/Lib/site-packages/numpy/a.py'));
  place(join(home, 'far/away/Lib/site-packages/numpy/a.py'));
  const { models, server, configure } = await open(context, { QUILLION_COMFY_ROOT: comfy });
  place(join(models, 'a.safetensors'));
  // Saving the roots also writes them for ComfyUI, and the outcome of that second step is reported
  // in a field of its own.
  const { config, comfyModelPathsSync } = await configure([models]);
  assert.equal(comfyModelPathsSync.ok, true, JSON.stringify(comfyModelPathsSync));
  assert.ok(readFileSync(join(comfy, 'ComfyUI/extra_model_paths.yaml'), 'utf8').includes(`'${models}'`));
  const manifest = {
    $schema: 'fabrio.model-adapter.v1',
    id: 'one',
    family: 'songs',
    kind: 'audio',
    formats: ['safetensors'],
    operations: ['generate'],
    match: { filePatterns: ['song-*'] },
    runtime: { transport: 'stdio-json', command: own },
  };
  const adapters = join(dirname(dirname(config.audioClone.file)), 'model-adapters');
  const theirs = { ...manifest, id: 'two', runtime: { ...manifest.runtime, command: foreign } };
  // This manifest is put into the folder by hand, while the other one is registered through the
  // server. Only the command of the registered one may be offered.
  writeFileSync(join(adapters, 'two.adapter.json'), JSON.stringify(theirs));
  await server.ask('/api/model-adapters/register', { manifest });
  // What came in a folder would be started to see what it can do.
  const { candidates } = await server.ask('/api/models/runtime-candidates');
  // The whole list is compared, so a third entry for the Python of the unregistered adapter would
  // fail the test.
  assert.deepEqual(
    candidates.map(({ executable, source, packages }: Answer) => [executable, source, packages]),
    [
      [managed, 'managed-comfyui', ['torch']],
      [own, 'configured-root', ['numpy']],
    ],
  );
});

test('texts beside a model can be read, and nothing else through them', async (context) => {
  const { home, models, server, configure } = await open(context);
  place(join(models, 'm/a.safetensors'));
  place(join(models, 'm/config.json'), '{"a":1}');
  // One byte more than 256 KiB, which is 262,144, so the file is just past a limit at that size.
  place(join(models, 'm/large.txt'), ' '.repeat(262145));
  // The link lies inside the folder of the model, but its target does not. A check of the written
  // path alone would let it pass, so the target has to be resolved first.
  symlinkSync(place(join(home, 'private.txt'), 'secret'), join(models, 'm/notes.txt'));
  const modelId = (await configure([models])).models[0].id;
  const read = (path: string) => server.ask('/api/models/read-text', { modelId, path });
  assert.equal((await read('config.json')).content, '{"a":1}');
  // This path would still be inside the models root. It is refused all the same, because reading
  // is bound to the folder of the model itself.
  assert.equal((await read('../config.json')).error, 'model_read_path_escape');
  assert.equal((await read('notes.txt')).error, 'model_read_path_escape');
  assert.equal((await read('large.txt')).error, 'model_read_file_too_large');
});

test("a damaged catalogue is put aside at the start, and the application's own folder is listed", async (context) => {
  const { models, server, configure } = await open(context);
  place(join(models, 'a.safetensors'));
  const { config } = await configure([models]);
  const file = join(dirname(config.audioClone.file), 'models.json');
  // The server has to be stopped first, or it could write its own state over the damage.
  await server.stop();
  // The first hundred bytes are kept, so the file is there and not empty, but its JSON breaks off.
  truncateSync(file, 100);
  // Read before the start, because the start moves the file away.
  const broken = readFileSync(file);
  await server.start();
  const fresh = await server.ask('/api/models');
  assert.deepEqual([fresh.models.length, fresh.config.manualRoots], [0, []]);

  // The name carries the SHA-256 of the damaged content, so the test can work it out beforehand.
  const aside = `models.corrupt-${createHash('sha256').update(broken).digest('hex')}.json`;
  assert.deepEqual(readFileSync(join(dirname(file), aside)), broken);
  // The new catalogue is not just empty but usable: saving the root again brings the model back.
  assert.equal((await configure([models])).models.length, 1);
});

test('ComfyUI is set up within its rules, from what the writer has seen', async (context) => {
  const { server } = await open(context);
  const put = (path: string, body: object) => server.ask(`/api/comfyui/${path}`, body, 'PUT');
  assert.equal(
    (await put('launch-args', { text: '--listen 0.0.0.0' })).error,
    'COMFY_LAUNCH_ARG_NOT_ALLOWED:--listen',
  );
  // The expected text is what the writer last read. This write agrees with what is stored; the
  // next one repeats the same expectation after the text has become --cpu, and is refused instead
  // of overwriting it.
  assert.equal((await put('launch-args', { text: '--cpu', expectedText: '' })).text, '--cpu');
  assert.equal(
    (await put('launch-args', { text: '', expectedText: '' })).error,
    'COMFY_LAUNCH_ARGS_CHANGED_RECHECK',
  );
  // A public address without HTTPS. The check after it shows that the refused connection was not
  // stored either.
  const remote = { inferenceServiceMode: 'remote-comfyui', remoteComfyIp: '8.8.8.8' };
  assert.equal((await put('connection', remote)).error, 'REMOTE_COMFY_PUBLIC_HTTPS_REQUIRED');
  assert.equal((await server.ask('/api/comfyui/connection')).configured, false);
});
