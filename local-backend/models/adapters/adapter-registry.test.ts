/*
 * Runs the adapter registry against temporary folders that hold a copy of the application's
 * configuration. The tests write manifests, workers and scripts to disk and then ask the same
 * registry again, which works because it reads the manifests anew on each call. They cover the
 * status a model gets, the matching of patterns, shared Python workers, a broken table of
 * families, and the marks that tell whether a program has been read. The last test also moves the
 * project folder and builds new registries on the new place.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { StdioRuntime } from '../../../config/contracts/models/adapter-manifest.ts';
import { openTestHome } from '../../files/test-home.ts';
import { isFolderKnown } from '../../repositories/projects/known-folder.ts';
import { openOwnProjects } from '../../repositories/projects/own-projects.ts';
import { relocateProjectStorage } from '../../repositories/relocation/storage-relocation.ts';
import { createModelAdapterRegistry } from './adapter-registry.ts';
import { createAdapterResources } from './adapter-resources.ts';

const CONFIG = resolve(import.meta.dirname, '../../../config');

/**
 * Each test gets a home of its own, deleted afterwards. The configuration is copied because some
 * tests write into it. The `workers` folder is only named here, not made, and by default no
 * managed Python is found.
 */
function open(context: TestContext, findManagedPython: () => string | undefined = () => undefined) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-registry-'));
  context.after(() => rmSync(home, { recursive: true, force: true }));
  const configRoot = join(home, 'config');
  mkdirSync(configRoot);
  for (const name of ['model-audio-clone.json', 'model-audio-speech.json', 'model-adapters']) {
    cpSync(join(CONFIG, name), join(configRoot, name), { recursive: true });
  }
  const modelAdapterRoot = join(configRoot, 'model-adapters');
  const folders = { configRoot, modelAdapterRoot, workerRoot: join(home, 'workers') };
  const registry = createModelAdapterRegistry(
    join(home, 'projects'),
    createAdapterResources(folders),
    findManagedPython,
  );
  // Writes a manifest that is valid as it stands. `change` replaces whole top-level fields, so a
  // new `runtime` has to be complete. A second call with the same id and folder overwrites the
  // first.
  const declare = (id: string, change: object = {}, root = registry.adapterRoot) => {
    const manifest = {
      $schema: 'fabrio.model-adapter.v1',
      id,
      family: 'own',
      kind: 'audio',
      formats: ['safetensors'],
      operations: ['generate'],
      match: { filePatterns: ['song-*'] },
      runtime: { transport: 'stdio-json', command: process.execPath, args: [] },
      ...change,
    };
    writeFileSync(join(root, `${id}.adapter.json`), JSON.stringify(manifest));
  };
  return { ...folders, registry, declare };
}

/**
 * Builds just the fields that matching looks at, hence the cast. No file exists at `filePath`.
 */
function model(relativePath: string, category = 'checkpoint') {
  const name = relativePath.split('/').at(-1)!;
  const format = name.split('.').at(-1)!;
  return { name, format, category, relativePath, filePath: `/models/${relativePath}` } as never;
}

test('a model is told what it still needs, and who runs it', (context) => {
  const { registry, declare, modelAdapterRoot } = open(context);
  const status = (path: string, category?: string) => {
    const { status, familyId } = registry.inspect(model(path, category));
    return [status, familyId];
  };
  // The name alone shows the family, but nothing runs it yet. Under another category the same name
  // is not recognised.
  assert.deepEqual(status('kokoro-v1.0.onnx'), ['adapter-required', 'kokoro-onnx']);
  assert.deepEqual(status('kokoro-v1.0.onnx', 'vae'), ['unrecognized', null]);
  assert.deepEqual(status('x/tiny-sd/taesd3_decoder.safetensors'), ['unrecognized', null]);
  assert.deepEqual(status('Song-1.safetensors'), ['unrecognized', null]);
  declare('one');
  // The pattern is "song-*" and the file starts with a capital, so case doesn't count. The command
  // is the running Node binary, which surely exists.
  assert.deepEqual(status('Song-1.safetensors'), ['runtime-configured', 'own']);
  declare('one', { runtime: { transport: 'stdio-json', command: '/nowhere/python', args: [] } });
  assert.deepEqual(status('Song-1.safetensors'), ['runtime-missing', 'own']);
  declare('two');
  // Two matches make a conflict, whatever their runtimes; the ids come in the order of the file
  // names.
  assert.deepEqual(registry.inspect(model('Song-1.safetensors')).adapterIds, ['one', 'two']);
  // One of the application's under the same id gives way to the user's.
  declare('two', { match: { filePatterns: ['*'] } }, modelAdapterRoot);
  assert.equal(registry.adapters().accepted.length, 2);
  // `llm` is a valid kind for a manifest, so this one passes validation and fails only when it is
  // compared with the kind of the built-in family.
  declare('wrong', { family: 'kokoro-onnx', kind: 'llm' });
  assert.deepEqual(
    registry.adapters().rejected.map(({ error }) => error),
    ['model_adapter_family_contract_mismatch'],
  );
});

test('a pattern covers a whole name, and a hard one costs no time', (context) => {
  const { registry, declare } = open(context);
  // `?` stands for exactly one character and `*` for any run of them. "*v2" fails because the
  // extension is left over. The last pattern ends in "a" while the name ends in "s"; a matcher
  // that tried every split of 200 letters among 40 stars would hardly come to an end.
  const cases: [pattern: string, name: string, isClaimed: boolean][] = [
    ['s?ng*v?.safe*', 'Song-live-v2.safetensors', true],
    ['*v2', 'song-v2.safetensors', false],
    ['song.safetensors?', 'song.safetensors', false],
    ['*a'.repeat(40), `${'a'.repeat(200)}.safetensors`, false],
  ];
  for (const [pattern, name, isClaimed] of cases) {
    declare('one', { match: { filePatterns: [pattern] } });
    assert.equal(registry.inspect(model(name)).familyId === 'own', isClaimed, pattern);
  }
});

test("the application's own worker runs on the managed Python, once both are there", (context) => {
  // The registry gets a function that reads this variable, so setting it later changes the answer
  // without a new registry.
  let python: string | undefined;
  const { registry, declare, workerRoot } = open(context, () => python);
  mkdirSync(workerRoot);
  // Kind and operations agree with what `declare` writes; otherwise the manifest would be rejected
  // as going beyond its worker.
  const contract = {
    schemaVersion: 1,
    kind: 'audio',
    operations: ['generate'],
    conditioning: [],
    capabilities: {},
  };
  writeFileSync(join(workerRoot, 'sing.contract.json'), JSON.stringify(contract));
  writeFileSync(join(workerRoot, 'sing.py'), '');
  declare('sing', { runtime: { transport: 'shared-python', worker: 'sing.py', version: 1 } });
  const song = model('song-1.safetensors');
  assert.equal(registry.inspect(song).status, 'runtime-missing');
  python = process.execPath;
  assert.equal(registry.inspect(song).status, 'runtime-configured');
  // The runtime has been turned into an ordinary process. `-s` leaves out the user's own Python
  // packages, `-B` writes no bytecode, and `-X utf8` sets UTF-8 mode.
  assert.deepEqual(registry.adapters().accepted[0]?.runtime, {
    transport: 'stdio-json',
    engine: 'independent',
    command: python,
    args: ['-s', '-B', '-X', 'utf8', join(workerRoot, 'sing.py')],
  });
});

test('a broken table of families fails the models, not the start of the program', (context) => {
  const { registry, modelAdapterRoot } = open(context);
  // The registry already exists and has not asked for the families yet. Had it done so, the stored
  // list would hide this change.
  writeFileSync(join(modelAdapterRoot, 'builtinFamilies.json'), '["unknown"]');
  assert.throws(() => registry.inspect(model('a.safetensors')), {
    message: 'model_family_undeclared:unknown',
  });
  assert.ok(readFileSync(join(CONFIG, 'model-adapters/builtinFamilies.json')));
});

test('a model’s program that lies among the projects is read again once it is another one, or something lies beside it', (context) => {
  const { registry, declare } = open(context);
  // The manifests lie two levels below the project root, so this folder is a neighbour of the
  // hidden one, among the projects.
  const folder = join(registry.adapterRoot, '../../film');
  mkdirSync(folder);
  const script = join(folder, 'wrapper.py');
  writeFileSync(script, 'print(1)');
  declare('one', { runtime: { transport: 'stdio-json', command: process.execPath, args: [script] } });
  // `unread` is worked out while the manifests are read, so each check needs a fresh reading.
  const read = () => registry.adapters().accepted.find(({ id }) => id === 'one')!;
  registry.noteOwn(read());
  assert.equal(read().unread, undefined);
  for (const [name, text] of [
    ['wrapper.py', 'print(2)'],
    ['json.py', 'print(3)'],
  ] as const) {
    writeFileSync(join(folder, name), text);
    const changed = read();
    assert.ok(changed.unread);
    assert.throws(() => registry.requireRead(changed), { code: 'model_program_unread' });
    // Handing back the mark says that the user has read this state; it is noted, and the next
    // reading carries no mark.
    registry.requireRead(changed, [changed.unread]);
    assert.equal(read().unread, undefined);
  }
  writeFileSync(join(folder, 'notes.txt'), 'Nobody runs this');
  assert.equal(read().unread, undefined);
});

test('a model’s program that lies among the projects goes with them when they move, and is asked about no more', (context) => {
  using _home = openTestHome();
  const { registry, declare, ...folders } = open(context);
  // Two levels up from the manifests is the project root itself.
  const first = resolve(registry.adapterRoot, '../..');
  const second = `${first}-moved`;
  assert.ok(isFolderKnown(first));
  openOwnProjects(first);
  const script = join(first, 'wrapper.py');
  writeFileSync(script, 'print(1)');
  declare('one', { runtime: { transport: 'stdio-json', command: process.execPath, args: [script] } });
  registry.noteOwn(registry.adapters().accepted.find(({ id }) => id === 'one')!);
  cpSync(first, second, { recursive: true });
  relocateProjectStorage(second, first, second);
  assert.ok(isFolderKnown(second));
  // A new registry is built on each call, so the answer comes from what lies on disk and not from
  // the memory of the one before the move.
  const moved = () =>
    createModelAdapterRegistry(second, createAdapterResources(folders), () => undefined)
      .adapters()
      .accepted.find(({ id }) => id === 'one')!;
  const { runtime, unread } = moved();
  // The argument now points into the new folder, yet the program still counts as read, because
  // marks are taken over places relative to the root.
  assert.deepEqual([(runtime as StdioRuntime).args, unread], [[join(second, 'wrapper.py')], undefined]);
  writeFileSync(join(second, 'wrapper.py'), 'print(2)');
  assert.ok(moved().unread);
});
