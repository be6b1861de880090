/*
 * Builds a temporary model folder with a nested weight, a text file, a link back to the root and a
 * file below the depth limit, then checks which files scanModels returns and how it classifies
 * them.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { scanModels } from './scan-models.ts';

test('model files are found however the folder is nested, and links are not followed', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  t.after(() => rmSync(folder, { recursive: true }));
  // Its name says something about the models in it.
  const root = join(folder, 'models');
  // The root has depth 0, so last.gguf lies at depth 24, the deepest still read, and beyond.gguf
  // at 25.
  const deep = join(root, ...Array<string>(24).fill('d'));
  for (const path of [join(root, 'loras'), join(deep, 'd')]) {
    mkdirSync(path, { recursive: true });
  }
  const files = [
    join(root, 'loras', 'style.safetensors'),
    join(root, 'readme.txt'),
    join(deep, 'last.gguf'),
    join(deep, 'd', 'beyond.gguf'),
  ];
  for (const file of files) writeFileSync(file, 'weights');
  symlinkSync(root, join(root, 'loras', 'again'));

  const models = await scanModels(root, []);
  // Sorting removes the dependence on readdir order; "d" comes before "loras".
  assert.deepEqual(models.map(({ filePath, category }) => [filePath, category]).sort(), [
    [files[2], 'llm'],
    [files[0], 'lora'],
  ]);
  assert.equal(
    models.find(({ name }) => name === 'style.safetensors')?.relativePath,
    'loras/style.safetensors',
  );
  assert.deepEqual(await scanModels(join(root, 'gone'), []), []);
});
