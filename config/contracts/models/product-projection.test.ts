/*
 * Runs file matching, artifact availability and product projection against small hand-made model
 * indexes, from a single declared file up to whole products. One helper builds the index entries
 * from a short path text, so a case states only what matters to it. The first test also binds
 * catalog roots, which it must do before it matches anything.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bindModelCatalogRoots } from './catalog-roots.ts';
import type { ModelProductConfiguration } from './model-product.ts';
import {
  artifactAvailability,
  type IndexedModel,
  matchArtifactFile,
  projectModelProducts,
} from './product-projection.ts';
import { exampleRegistry } from './registry/example-registry.ts';

/**
 * The bar parts the root from the path below it, and the id keeps the text with its bar:
 * '/n|x/a.gguf' gives filePath '/n/x/a.gguf' and name 'a.gguf'. The changes are spread last, so
 * they win.
 */
const model = (filePath: string, changes: Partial<IndexedModel> = {}): IndexedModel => {
  const [root, ...rest] = filePath.split('|');
  const relativePath = rest.join('');
  const name = relativePath.split('/').at(-1)!;
  return { id: filePath, root: root!, relativePath, name, filePath: `${root}/${relativePath}`, ...changes };
};

test('a declared file is found where it lies, through links, and after its folder moved', () => {
  // Both sides of this case come to 'd:/models/unet/a.gguf': backslashes are turned and, because
  // of the drive letter, case is dropped.
  const windows = { root: 'D:\\Models', relativePath: 'unet\\a.gguf' };
  const moved = model('/new|deep/unet/a.gguf', { fileSizeBytes: 5 });
  const cases: [found: boolean, file: object, entry: IndexedModel][] = [
    [true, windows, model('d:/models|UNET/A.gguf')],
    [false, { root: '/models', relativePath: 'unet/a.gguf' }, model('/Models|unet/a.gguf')],
    [true, { relativePath: 'a.gguf' }, model('/models|deep/a.gguf')],
    [false, { relativePath: 'unet/a.gguf' }, model('/models|deep/unet/a.gguf')],
    [true, { root: '/old', relativePath: 'a.gguf' }, model('/x|b', { indexedPaths: ['/old/a.gguf'] })],
    [false, { relativePath: 'a.gguf', pathSuffix: 'unet/a.gguf' }, model('/models|deep/a.gguf')],
    [false, { root: '/old', relativePath: 'unet/a.gguf' }, model('/elsewhere|deep/unet/a.gguf')],
    [true, { root: '/old', relativePath: 'unet/a.gguf', bytes: 5 }, moved],
    [false, { root: '/old', relativePath: 'unet/a.gguf', bytes: 6 }, moved],
    [false, { root: '/old', relativePath: 'unet/a.gguf', modelId: moved.id }, moved],
  ];
  // A moved file counts only if its entry has a catalog root, so this has to stand before the
  // loop. The entry under '/elsewhere' ends in the same path but gets no root here, and stays
  // unmatched.
  bindModelCatalogRoots([moved], ['/new']);
  for (const [found, file, entry] of cases) {
    assert.equal(matchArtifactFile(file, [entry]).length, Number(found), JSON.stringify([file, entry]));
  }
});

test('a file is proven by its size and its content, as far as these are known', () => {
  const statusOf = (file: object, ...models: IndexedModel[]) =>
    artifactAvailability({ id: 'a', files: [{ relativePath: 'a.gguf', ...file }] }, models).status;
  const sha256 = 'A'.repeat(64);
  // A digest of this kind isn't taken for one of the content, so even an equal one leaves the file
  // 'unverified'.
  const entry = model('/m|a.gguf', { fileSizeBytes: 5, integrity: { kind: 'metadata-sha256', sha256 } });
  assert.equal(statusOf({}), 'missing');
  assert.equal(statusOf({}, entry, model('/n|a.gguf')), 'ambiguous');
  // Size is compared before the digest: 6 against 5 settles it.
  assert.equal(statusOf({ bytes: 6, sha256 }, entry), 'mismatch');
  assert.equal(statusOf({ bytes: 5, sha256 }, entry), 'unverified');
  assert.equal(statusOf({ sha256 }, { ...entry, contentSha256: 'a'.repeat(64) }), 'indexed');
  assert.equal(statusOf({ sha256 }, { ...entry, contentSha256: 'b'.repeat(64) }), 'mismatch');
});

test('what is missing is named with the folder that ComfyUI looks in', () => {
  const files = [
    { relativePath: 'a.gguf', runtimeCategories: ['vae'] },
    { relativePath: 'b.gguf', runtimeCategories: ['vae'] },
    { relativePath: 'unet/c.gguf', runtimeCategories: ['unet'] },
    { modelId: 'd' },
  ];
  const missingAmong = (...models: IndexedModel[]) =>
    artifactAvailability({ id: 'a', files }, models).missingFiles;
  // 'a.gguf' names no folder and gets 'vae', while 'unet/c.gguf' keeps its own. The file declared
  // by model id alone is missing too, but has no path to be named by.
  assert.deepEqual(missingAmong(model('/m|b.gguf')), ['vae/a.gguf', 'unet/c.gguf']);
});

test('files that nobody can tell apart, or that are others, are named with their places', () => {
  const files = [{ relativePath: 'a.gguf' }, { relativePath: 'b.gguf', bytes: 5 }];
  const models = [model('/m|a.gguf'), model('/n|x/a.gguf'), model('/m|b.gguf', { fileSizeBytes: 6 })];
  const { sameNamedFiles, otherFiles } = artifactAvailability({ id: 'a', files }, models);
  assert.deepEqual([sameNamedFiles, otherFiles], [['/m/a.gguf', '/n/x/a.gguf'], ['/m/b.gguf']]);
});

test('a product says whether its weights are there; only a missing part gives way to another', () => {
  const registry = exampleRegistry() as unknown as ModelProductConfiguration;
  const project = (...names: string[]) =>
    projectModelProducts(
      registry,
      names.map((name) => model(`/m${name.length}|${name}.safetensors`)),
    );
  const [painter, retired] = project('painter-weight', 'encoder-small', 'retired-weight');
  assert.equal(painter?.status, 'indexed');
  assert.deepEqual(painter?.compatibilityModelIds, ['painter-old']);
  assert.equal(painter?.dependencies[0]?.artifactId, 'encoder-small');
  assert.equal(retired?.status, 'disabled');
  assert.equal(project('painter-weight')[0]?.status, 'missing');
  // Two entries for 'encoder' make it ambiguous, which isn't missing, so 'encoder-small' doesn't
  // step in although it is there.
  const doubled = project('painter-weight', 'encoder-small', 'encoder', 'encoder')[0];
  assert.deepEqual([doubled?.status, doubled?.dependencies[0]?.artifactId], ['ambiguous', 'encoder']);
});
