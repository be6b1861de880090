/*
 * Runs the model catalogue against real temporary folders, so that walking, storing and locking
 * all take part. The tests get their folders from `openCatalog`, fill them with `place`, then go
 * through `setRoots`, `scan` or `readIndex` and compare what comes back. Some rewrite the state
 * file on disk between two repositories, because the second one has to read it afresh. Watching
 * and the search for outside folders are off by default, so a result depends on nothing but what
 * the test itself has put there.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import { modelCatalogRootsFor } from '../../../config/contracts/models/catalog-roots.ts';
import type { PackageDeclaration } from './diffusers-package-probe.ts';
import { createModelCatalogRepository, type ModelCatalogOptions } from './model-catalog-repository.ts';

/**
 * Counted from this folder and not from the working directory, so the tests may be started from
 * anywhere.
 */
const CONFIG_ROOT = resolve(import.meta.dirname, '../../../config');

/**
 * A number gives that many zero bytes, a string gives the content itself. `modified` is in
 * milliseconds, but `utimesSync` takes seconds: the default 1000 becomes second 1. The fixed time
 * matters because size and time help to recognise a file that has moved.
 */
function place(file: string, size: number | string = 1024, modified = 1000): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof size === 'string' ? size : Buffer.alloc(size));
  utimesSync(file, modified / 1000, modified / 1000);
  return file;
}

/**
 * Passing `folder` opens a second catalogue over the home of an earlier one. `again` builds
 * another repository on the same disk state but doesn't register its closing, so a test that needs
 * this does it itself. `options` are spread last and win over the defaults.
 */
function openCatalog(context: TestContext, options: Partial<ModelCatalogOptions> = {}, folder?: string) {
  const home = folder ?? mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  const root = join(home, 'models');
  const make = () =>
    createModelCatalogRepository(join(home, 'projects'), {
      configRoot: CONFIG_ROOT,
      declarations: () => [],
      discoverExternalRoots: false,
      watchChanges: false,
      ...options,
    });
  const catalog = make();
  // Closing comes first because it waits for a running scan, which could otherwise still write
  // into the folder being removed. `force` lets the removal pass when two catalogues share one
  // home and it is already gone.
  context.after(async () => {
    await catalog.close();
    rmSync(home, { recursive: true, force: true });
  });
  const stateFile = join(home, 'projects/.quillion/catalogs/models.json');
  return { home, root, catalog, stateFile, again: make };
}

test('a model is known by its place, size and time, and keeps its id when it, or its folder, becomes another', async (context) => {
  const { root, catalog } = openCatalog(context);
  const file = place(join(root, 'checkpoints/a.safetensors'));
  // From here on come four things that must not be listed: a file in a hidden folder, one among
  // installed Python packages, a `.pth` under `voices`, and a link to the file already counted.
  place(join(root, '.hidden/b.safetensors'));
  place(join(root, 'env/site-packages/c.safetensors'));
  place(join(root, 'voices/alice.pth'));
  symlinkSync(file, join(root, 'link.safetensors'));
  const [model, ...others] = await catalog.readIndex(catalog.config());
  assert.equal(others.length, 0);
  // The home folder gets a random name on each run, so a fixed id can only hold if it doesn't
  // depend on the absolute path. Changing how ids are made breaks this line, and ids already
  // stored with it.
  assert.deepEqual([model?.id, model?.category], ['local:1bbd382d273bf7b7e91f10f9', 'checkpoint']);
  assert.deepEqual(modelCatalogRootsFor(model!), [root]);

  // A rename keeps size and time, which leaves the path as the only difference. `readIndex`
  // compares the stored index with the configuration and not with the disk, so it still answers
  // `checkpoint`.
  mkdirSync(join(root, 'loras'));
  renameSync(file, join(root, 'loras/a.safetensors'));
  assert.equal(
    (await catalog.readIndex(catalog.config()))[0]?.category,
    'checkpoint',
    'no walk without need',
  );
  // Setting even the same folders makes the next read walk again. The id stays, the category
  // follows the new folder, and the old path is kept in `formerPaths`.
  await catalog.setRoots([root]);
  const [moved] = await catalog.readIndex(catalog.config());
  assert.deepEqual([moved?.id, moved?.category, moved?.formerPaths], [model?.id, 'lora', [file]]);
  // Another folder is searched, and the same file found.
  await catalog.setRoots([join(root, 'loras')]);
  const [found] = await catalog.readIndex(catalog.config());
  assert.deepEqual(
    [found?.relativePath, found?.id, found?.formerPaths],
    ['a.safetensors', model?.id, [file]],
  );
});

test('models stay where they are when the projects move, and those put beside these later count too', async (context) => {
  const { home, root } = openCatalog(context);
  place(join(root, 'a.safetensors'));
  const moved = createModelCatalogRepository(join(home, 'disk/projects'), {
    configRoot: CONFIG_ROOT,
    declarations: () => [],
    defaultRoot: root,
    discoverExternalRoots: false,
    watchChanges: false,
  });
  context.after(() => moved.close());
  // The folder beside the moved projects doesn't exist yet, so only the default one is listed. The
  // next line creates it, and the following `config()` call picks it up without a new repository.
  assert.deepEqual(moved.config().roots, [root]);
  place(join(home, 'disk/models/b.safetensors'));
  const found = await moved.readIndex(moved.config());
  assert.deepEqual(found.map(({ filePath }) => basename(filePath)).sort(), [
    'a.safetensors',
    'b.safetensors',
  ]);
});

test('folders are refused before anything is stored', async (context) => {
  const { home, root, catalog, again } = openCatalog(context);
  await catalog.setRoots([root]);
  const file = place(join(home, 'a.txt'));
  const cases: [unknown, string][] = [
    [[], 'invalid_model_roots'],
    [['models'], 'model_root_must_be_absolute'],
    [[join(home, 'nowhere')], 'model_root_not_found'],
    [[file], 'model_root_not_directory'],
  ];
  // A folder was stored beforehand, so the check after the loop, made by a new repository that
  // reads the disk, would show any refused list that had got through.
  for (const [roots, code] of cases) await assert.rejects(catalog.setRoots(roots), { message: code });
  assert.deepEqual(again().config().roots, [root]);
  // What is configured stays so while its drive is away.
  rmSync(root, { recursive: true });
  // `root` is gone but already configured, so its existence isn't checked again; `home` is new and
  // must exist. The first folder of the list never counts as manual, which leaves `[home]`.
  assert.deepEqual((await catalog.setRoots([root, home])).manualRoots, [home]);
});

test('a folder that may not be read hides no other model, unless it held some', (context) => {
  const { home, root } = openCatalog(context);
  place(join(root, 'a.safetensors'));
  place(join(root, 'closed/b.safetensors'));
  place(join(root, 'names-only/c.safetensors'));
  // Mode 0 forbids even listing the folder. Mode 444 lets the names be read but not the files
  // behind them, so the failure comes at a later step of the walk.
  chmodSync(join(root, 'closed'), 0);
  chmodSync(join(root, 'names-only'), 0o444);
  // `mkdtemp` makes a folder for its owner alone; the child process, once it has given up root,
  // must still get through it to the models.
  chmodSync(home, 0o755);
  // A process of its own is needed, since giving up root would hold for all later tests as well.
  // `closed-2` merely begins like `closed`: a model known there must not make the unreadable
  // `closed` an error.
  const script = `
    import { readDirectoryIndex } from '${import.meta.resolve('./model-walk.ts')}';
    // No right stops root from reading; the modules are loaded by now, whoever may read them.
    if (process.getuid?.() === 0) process.setuid(65534);
    const root = ${JSON.stringify(root)};
    for (const held of ['closed-2/b', 'closed/b', 'names-only/c']) {
      const known = [null, { filePath: \`\${root}/\${held}.safetensors\` }];
      await readDirectoryIndex([root], { known, metadataNames: new Set(), checkpoint() {} }).then(
        ({ candidates }) => console.log(candidates.length),
        (error) => console.log(error.code),
      );
    }
  `;
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' });
  // Or only root could remove them.
  for (const closed of ['closed', 'names-only']) chmodSync(join(root, closed), 0o755);
  // With `closed-2/b` known, only `a` is found and the walk succeeds with 1. With a known model
  // inside either closed folder the walk fails, because leaving it out would look like a deletion.
  assert.equal(stdout, '1\nEACCES\nEACCES\n');
});

test('folders that somebody else has listed stay out, also when his index of the others is right', async (context) => {
  const { home, root, catalog, stateFile, again } = openCatalog(context);
  await catalog.scan();
  // Without this key the index still counts as right but incomplete, so `readIndex` writes the
  // state once more. That write must not turn the foreign folder into one's own.
  const { indexDeclarationsKey: _, ...state } = JSON.parse(readFileSync(stateFile, 'utf8'));
  const theirs = join(home, 'projects/theirs');
  writeFileSync(stateFile, JSON.stringify({ ...state, configuredRoots: [theirs] }));
  const next = again();
  context.after(next.close);
  await next.readIndex(next.config());
  assert.deepEqual(next.config().roots, [root]);
});

test('a file that somebody else has put into the index is no model of one’s own', async (context) => {
  const { home, root, catalog, stateFile, again } = openCatalog(context);
  place(join(root, 'a.safetensors'));
  await catalog.scan();
  const theirs = place(join(home, 'projects/film/assets/a.pt'));
  const state = readFileSync(stateFile, 'utf8');
  writeFileSync(
    stateFile,
    state.replace(`"filePath": "${join(root, 'a.safetensors')}"`, `"filePath": "${theirs}"`),
  );
  // The replacement depends on how the file is laid out, and would silently do nothing if that
  // changed. This makes sure the foreign path really went in.
  assert.notEqual(readFileSync(stateFile, 'utf8'), state);
  const next = again();
  context.after(next.close);
  const names = async (models: Promise<readonly { filePath: string }[]>) =>
    (await models).map(({ filePath }) => basename(filePath));
  // The foreign path lies in no searched folder, so the stored index is dropped and the folders
  // are walked.
  assert.deepEqual(await names(next.readIndex(next.config())), ['a.safetensors']);
  assert.deepEqual(await names(next.scan()), ['a.safetensors']);
});

test('records that somebody damaged by hand are made anew', async (context) => {
  const { root, catalog, stateFile, again } = openCatalog(context);
  place(join(root, 'a.safetensors'));
  await catalog.scan();
  const state = JSON.parse(readFileSync(stateFile, 'utf8'));
  // Two damaged lists and three damaged kinds of file records make six states. Each must neither
  // throw nor leak a broken entry, though the scan receives them as its previous index.
  for (const models of [[null, { filePath: 7 }, { filePath: '/a' }], { a: 1 }]) {
    for (const fileMetadata of [undefined, [7, ['/a']], 'none']) {
      writeFileSync(stateFile, JSON.stringify({ ...state, models, fileMetadata, signature: '' }));
      const catalog = again();
      assert.deepEqual(
        (await catalog.readIndex(catalog.config())).map(({ name }) => name),
        ['a.safetensors'],
      );
      await catalog.close();
    }
  }
});

test('one file under two names is one model', async (context) => {
  const { home, root, catalog } = openCatalog(context);
  place(join(root, 'a.safetensors'));
  const other = join(home, 'other');
  symlinkSync(root, other);
  await catalog.setRoots([root, other]);
  const models = await catalog.scan();
  // Both folders lead to the same file, so the list has one entry, and the path through the second
  // folder is kept in `indexedPaths`.
  assert.deepEqual(
    models.map(({ indexedPaths }) => indexedPaths),
    [[join(other, 'a.safetensors')]],
  );
});

test('a damaged index is put aside, and the folders found automatically serve on', async (context) => {
  const { home, root, catalog, stateFile } = openCatalog(context);
  place(join(root, 'a.safetensors'));
  const elsewhere = join(home, 'elsewhere');
  place(join(elsewhere, 'b.safetensors'));
  await catalog.setRoots([elsewhere]);
  await catalog.scan();
  // A cut after 100 bytes leaves JSON that can't be parsed. Reading for `config` falls back on
  // what was read before, whereas `setRoots` must not build a new state on a broken one and
  // throws.
  truncateSync(stateFile, 100);
  const broken = readFileSync(stateFile, 'utf8');
  assert.deepEqual(catalog.config().roots, [elsewhere], 'who read it whole goes on');
  await assert.rejects(catalog.setRoots([root]), SyntaxError);

  // This repository has never read the file whole, so the choice of `elsewhere` is lost to it and
  // only the default folder is walked: `a` is found, `b` isn't.
  const fresh = openCatalog(context, {}, home).catalog;
  assert.deepEqual(
    (await fresh.readIndex(fresh.config())).map(({ name }) => name),
    ['a.safetensors'],
  );
  const aside = readdirSync(dirname(stateFile)).filter((name) => name.startsWith('models.corrupt-'));
  assert.deepEqual(
    aside.map((name) => readFileSync(join(dirname(stateFile), name), 'utf8')),
    [broken],
  );
});

test('a folder of weights is one model with parts, once all of it is there', async (context) => {
  const facts = {
    schemaVersion: 1 as const,
    metadata: [{ path: 'model_index.json', values: { _class_name: 'Tiny' } }],
    components: [
      { path: 'unet', role: 'model' as const, weights: ['weights.bin'] },
      { path: 'text_encoder', role: 'text-encoder' as const, weights: ['model.safetensors'] },
    ],
  };
  const declarations: PackageDeclaration[] = [{ id: 'tiny', family: 'tiny', match: { package: facts } }];
  const { root, catalog } = openCatalog(context, { declarations: () => declarations });
  place(join(root, 'tiny/unet/weights.bin'));
  place(join(root, 'tiny/text_encoder/model.safetensors'));
  const categories = async () => {
    const models = await catalog.scan(true);
    return models.map(({ name, category, diffusersPackage }) => [name, category, diffusersPackage?.family]);
  };
  // Without `model_index.json` the package isn't recognised: the `.safetensors` file stands alone
  // and the `.bin` file isn't listed at all.
  assert.deepEqual(await categories(), [['model.safetensors', 'text-encoder', undefined]]);
  // The additional key `more` shows that the declared values need only be contained in the file,
  // not equal to it.
  place(join(root, 'tiny/model_index.json'), '{"_class_name":"Tiny","more":1}');
  assert.deepEqual(await categories(), [
    ['model.safetensors', 'text-encoder', 'tiny'],
    ['weights.bin', 'checkpoint', 'tiny'],
  ]);
});

test('with the folders watched, a scan walks again only after a change that matters', async (context) => {
  let report: (name: string | null) => void = () => {};
  const { root, catalog, stateFile } = openCatalog(context, {
    watchChanges: true,
    // The catalogue's own callback is kept in `report`, so the test decides when a change is heard
    // of and needn't wait for the file system.
    watch: (_, { onChange }) => {
      report = onChange;
      return { close() {} };
    },
  });
  place(join(root, 'a.safetensors'));
  const first = await catalog.scan();
  place(join(root, 'b.safetensors'));
  // Strict `equal` compares identity here: the very same array comes back, which a new walk that
  // finds `b` could not give.
  assert.equal(await catalog.scan(), first, 'nothing was reported');
  place(join(root, 'notes.txt'));
  report('notes.txt');
  assert.equal(await catalog.scan(), first, 'no model');
  report('b.safetensors');
  assert.equal((await catalog.scan()).length, 2);
  assert.ok(existsSync(stateFile));
});

test('a write names the voice configuration that it replaces', async (context) => {
  const { catalog } = openCatalog(context);
  const configuration = {
    $schema: 'fabrio.cosyvoice.runtime.v1',
    root: '/opt/voice',
    python: '/usr/bin/python3',
  } as const;
  assert.equal(catalog.audioCloneConfiguration().status, 'unconfigured');
  // `null` as expected digest means that nothing is configured yet. The same call a second time is
  // refused, since by then there is something to replace.
  const { status, sourceDigest } = await catalog.configureAudioClone({ expectedDigest: null, configuration });
  assert.equal(status, 'valid');
  await assert.rejects(catalog.configureAudioClone({ expectedDigest: null, configuration }), {
    message: 'audio_clone_configuration_conflict',
  });
  const relative = { ...configuration, python: 'python3' };
  await assert.rejects(
    catalog.configureAudioClone({ expectedDigest: sourceDigest, configuration: relative }),
    {
      message: 'audio_clone_path_must_be_absolute:python',
    },
  );
  // The digest from the first write still fits, which shows that the two refused writes changed
  // nothing. Writing `null` removes the configuration and its digest.
  assert.equal(
    (await catalog.configureAudioClone({ expectedDigest: sourceDigest, configuration: null })).sourceDigest,
    null,
  );
});
