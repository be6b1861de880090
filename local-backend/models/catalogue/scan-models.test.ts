import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { scanModels } from './scan-models.ts';

test('model files are found however the folder is nested, and links are not followed', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  t.after(() => rmSync(root, { recursive: true }));
  const deep = join(root, ...Array<string>(24).fill('d'));
  for (const folder of ['loras', join(deep, 'd').slice(root.length + 1)]) {
    mkdirSync(join(root, folder), { recursive: true });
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
