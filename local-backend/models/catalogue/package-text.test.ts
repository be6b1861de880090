/*
 * Builds a small model folder on disk and reads texts from it through the request check and the
 * package reader together, as the catalogue service does. Real files and symbolic links are used
 * because the outcome depends on where a path finally leads. A few readings succeed, then a table
 * pairs each refused path with its error code.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { readPackageText, requireTextRequest } from './package-text.ts';

test('texts are read from the package of a model, and from nowhere else', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-package-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const root = join(home, 'models');
  const place = (path: string, content = '{}') => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), content);
  };
  place('private.txt', 'secret');
  place('models/pipeline/model_index.json', '{"_class_name": "Pipeline"}');
  place('models/pipeline/vae/config.json', '{"vae": true}');
  place('models/pipeline/vae/model.safetensors');
  // One character above the largest size that is read; the next file has exactly that size and
  // must pass.
  place('models/pipeline/large.txt', 'x'.repeat(262145));
  place('models/pipeline/whole.txt', 'x'.repeat(262144));
  place('models/blobs/abc', 'linked');
  symlinkSync(join(home, 'private.txt'), join(root, 'pipeline/notes.txt'));
  // A link out of the package is fine while its target lies below the model root; the link above
  // leaves the root and is refused.
  symlinkSync(join(root, 'blobs/abc'), join(root, 'pipeline/README.md'));
  symlinkSync('loop.txt', join(root, 'pipeline/loop.txt'));
  const model = { id: 'a', filePath: join(root, 'pipeline/vae/model.safetensors') };
  const read = (path: string) =>
    readPackageText(requireTextRequest({ modelId: ' a ', path }), [model], [root]);

  // Paths start at the pipeline folder, not at the folder of the weights, and a backslash
  // separates like a slash.
  assert.equal(read('vae\\config.json').content, '{"vae": true}');
  assert.equal(read('README.md').content, 'linked');
  assert.equal(read('whole.txt').size, 262144);
  const refused = {
    'notes.txt': 'path_escape',
    'vae/../model_index.json': 'path_escape',
    'C:notes.txt': 'path_escape',
    '/etc/passwd': 'path_escape',
    'missing.txt': 'file_missing',
    'a\0b.txt': 'file_missing',
    'loop.txt': 'file_missing',
    [`${'x'.repeat(300)}.txt`]: 'file_missing',
    vae: 'not_a_file',
    'vae/model.safetensors': 'text_unsupported',
    'large.txt': 'file_too_large',
    ' ': 'relative_path_required',
  };
  for (const [path, code] of Object.entries(refused)) {
    assert.throws(() => read(path), { message: `model_read_${code}` }, path);
  }
});
