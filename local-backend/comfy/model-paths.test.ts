/*
 * Drives the sync of the marked block against a copied ComfyUI folder on the real disk and
 * compares the resulting file of model paths byte by byte or section by section. The tests share
 * one root and one file, so each writes the file anew before it syncs, while folders made earlier
 * stay there. Small helpers make folders and weights below that root and return their paths in the
 * form that the sync takes. One step calls the merge directly, with the file read as one character
 * for each byte.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { copyComfyFolder } from '../../stand-ins/comfy/comfy-folder.ts';
import { mergeExtraModelPaths, syncComfyExtraModelPaths } from './model-paths.ts';

const { root, remove } = copyComfyFolder();
after(remove);
const file = join(root, 'ComfyUI', 'extra_model_paths.yaml');
const folder = (...names: string[]) => {
  const path = join(root, ...names);
  mkdirSync(path, { recursive: true });
  return path;
};
const weight = (...names: string[]) => {
  folder(...names.slice(0, -1));
  const filePath = join(root, ...names);
  writeFileSync(filePath, 'weight');
  return { filePath };
};
const linesOf = (text: string) => text.split('\n').map((line) => line.trim());

test('the user keeps every byte of his own lines, wherever the block was', async () => {
  // A name in another encoding than ours, Windows line ends, and a file closed to others.
  const own = Buffer.from(
    'mine:\r\n    base_path: D:/\xc4\xe3\xba\xc3\r\n    loras: |\r\n        a\r\n',
    'latin1',
  );
  // The blank lines at the end are the only ones that may go. The merge also drops the carriage
  // return of the last kept line, hence the comparisons without the last two bytes of `own`.
  writeFileSync(file, Buffer.concat([own, Buffer.from('\r\n\r\n')]));
  chmodSync(file, 0o640);
  // The relative path must be filtered out: it would otherwise be the last section, and the
  // pattern below wants Anna's folder right before the end marker. Her apostrophe is doubled
  // inside the quotes.
  const roots = [folder('models', "Anna's"), 'relative', folder('models', "Anna's")];
  const first = await syncComfyExtraModelPaths({ managedRoot: root, roots });
  assert.ok('changed' in first);
  const written = readFileSync(file);
  assert.ok(written.subarray(0, own.length - 2).equals(own.subarray(0, -2)));
  assert.match(written.toString(), /\n {4}base_path: '[^\n]*\/Anna''s'\n# fabrio-managed:end\n$/);
  assert.equal(statSync(file).mode & 0o777, 0o640);

  const second = await syncComfyExtraModelPaths({ managedRoot: root, roots });
  assert.ok('unchanged' in second && second.signature === first.signature);
  // A line added below the block moves above it: the old block is cut out, and the new one goes to
  // the end.
  const moved = mergeExtraModelPaths(`${written.toString('latin1')}later: 1\n`, 'block\n');
  assert.equal(moved, `${own.subarray(0, -2).toString('latin1')}\nlater: 1\nblock\n`);
});

test('markers that do not pair leave the file as it is', async () => {
  const [begin, end] = ['# fabrio-managed:begin\n', '# fabrio-managed:end\n'];
  // In turn: never closed, never opened, opened twice, closed before it is opened.
  for (const text of [`${begin}mine: 1\n`, `${end}mine: 1\n`, begin + begin + end + end, end + begin]) {
    writeFileSync(file, text);
    const answer = await syncComfyExtraModelPaths({ managedRoot: root, roots: [root] });
    assert.ok('preserved' in answer);
    assert.equal(answer.skipped, 'COMFY_EXTRA_MODEL_PATHS_MARKER_INVALID');
    assert.equal(readFileSync(file, 'utf8'), text);
  }
  // An editor may have put a byte order mark before the first of them.
  writeFileSync(file, `\ufeff${begin}${end}mine: 1\n`);
  assert.ok('changed' in (await syncComfyExtraModelPaths({ managedRoot: root, roots: [root] })));
  // The mark stood on the line of the begin marker, so it goes with the old block.
  assert.ok(readFileSync(file, 'utf8').startsWith(`mine: 1\n${begin}`));
  // The refusal comes before the file is looked at, so the answer names neither file nor roots.
  const nowhere = await syncComfyExtraModelPaths({ managedRoot: join(root, 'models'), roots: [] });
  assert.deepEqual(nowhere, { skipped: 'COMFY_MANAGED_ROOT_UNAVAILABLE' });
});

test('each folder is told to ComfyUI under the categories that lie in it, and only there', async () => {
  writeFileSync(file, '');
  const structured = folder('structured');
  const flat = folder('flat');
  weight('flat', 'a.gguf');
  const declared = weight('structured', 'checkpoints', 'pub', 'one.safetensors');
  const models = [
    declared,
    weight('structured', 'checkpoints', 'two.safetensors'),
    weight('structured', 'loras', 'deep', 'er', 'three.safetensors'),
    weight('elsewhere', 'loras', 'x', 'four.safetensors'),
    weight('structured', 'voices', 'base', 'model.safetensors'),
  ];
  weight('structured', 'voices', 'base', 'config.json');
  // Through the link this model seems to lie in `structured`, but really lies outside every root.
  // No section may name it.
  symlinkSync(join(root, 'elsewhere'), join(structured, 'linked'));
  models.push({ filePath: join(structured, 'linked', 'loras', 'x', 'four.safetensors') });
  // The last three roots hold a line break, a bell and a control character. Each is left out
  // whole; the first would otherwise write an end marker of its own into the block.
  await syncComfyExtraModelPaths({
    managedRoot: root,
    roots: [
      structured,
      flat,
      folder('downloads'),
      `${root}/bad\n# fabrio-managed:end`,
      `${root}/bell\u0007`,
      `${root}/\u0085`,
    ],
    models,
    modelArtifacts: [{ files: [{ runtimeCategories: ['diffusion_models'] }] }],
    // The same file matched twice must still give each category once.
    matchArtifactFile: () => [declared, declared],
    identifyBuiltinFamily: ({ filePath }) =>
      String(filePath).includes('voices') ? { id: 'qwen3-tts-base', kind: 'audio' } : undefined,
  });
  const sections = readFileSync(file, 'utf8').split(/\n(?=fabrio_)/);
  // Keeps the folder relative to the root and the lines with a colon. The end marker has one too,
  // so it shows up in the last section.
  const told = sections.slice(1).map((section) => {
    const [, base = '', ...lines] = linesOf(section);
    return [
      base.replace(`base_path: '${root}/`, '').slice(0, -1),
      lines.filter((line) => line.includes(':')),
    ];
  });
  assert.equal(told.length, 6);
  const [first, second, third, ...indexed] = told;
  assert.deepEqual(first, ['structured', ['checkpoints: checkpoints', 'loras: loras']]);
  // `a.gguf` lies directly in its root, under no folder of a category, and the root is told with
  // 24 lines. The empty `downloads` gets none.
  assert.deepEqual([second?.[0], second?.[1]?.length], ['flat', 24]);
  assert.deepEqual(third, ['downloads', []]);
  assert.deepEqual(indexed, [
    ['structured/checkpoints/pub', ['checkpoints: .', 'diffusion_models: .']],
    ['structured/loras/deep/er', ['loras: .']],
    ['structured/voices', ['TTS: .', '# fabrio-managed:end']],
  ]);
});
