/*
 * Checks how chosen files become import items and how these reach the project. The layout tests
 * work on plain values: files, known sizes and a fixed time go in, and kinds, ids and places come
 * out. The sending tests use small fakes that record or refuse what they are given, and then look
 * at what arrived. No test changes anything that another one reads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssetPlacement } from '../../../config/contracts/asset-operations.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { importEach } from './import-batches.ts';
import { fileInPlaceOf, filesAt, type ImportedFile, roomFor, sendFiles } from './imported-files.ts';

const basis = { projectId: 'p', canvasId: 'c', expectedRevision: 1 };

test('files of any name get ids that the store takes, and a place each', () => {
  // The first name keeps only PNG of itself and gets asset:PNG_1_0; the last loses its dot and
  // gets asset:gitignore_1_2.
  const named = ['海边.PNG', 'wind.wav', '.gitignore'].map((name) => new File(['x'], name));
  const files = filesAt(named, { x: 0, y: 0 }, 1);
  assert.deepEqual(
    files.map(({ kind }) => kind),
    ['image', 'audio', 'file'],
  );
  for (const { assetId, nodeId } of files) {
    assert.match(assetId, /^asset:[a-zA-Z0-9]/);
    assert.match(nodeId, /^import_[\w-]+$/);
  }
  assert.equal(new Set(files.map(({ position }) => position.x)).size, 3);
});

test("a node of a user's own kind stays one when its file is a picture", () => {
  const empty = { id: 'n', type: 'file', position: { x: 0, y: 0 }, size: { width: 9, height: 9 } };
  // The same picture is put in place of two nodes that differ in nothing but their data.
  const taken = (data: Record<string, unknown>) =>
    fileInPlaceOf({ ...empty, data }, new File(['x'], 'a.png'));
  const { kind, metadata } = taken({ customNodeTypeId: 'custom-node:1' });
  assert.deepEqual([kind, metadata], ['file', { name: 'a.png' }]);
  assert.equal(taken({}).kind, 'image');
});

test('a tall picture makes room in its own column only', () => {
  const files = Array.from({ length: 11 }, (_, index) => new File(['x'], `${index}.png`));
  const tall = { width: 350, height: 622 };
  const media = files.map((_, index) => (index === 2 ? tall : { width: 350, height: 200 }));
  const placed = filesAt(files, { x: 0, y: 0 }, 1, media);
  assert.deepEqual(placed[2]!.size, tall, 'also before the card measures it');
  // Eleven files lie in 5 columns, 390 apart: 350 of card and 40 of gap. The tall picture fills
  // column 2 down to 622, so the row at 240 passes over it, and the last two files start the row
  // at 480.
  assert.deepEqual(
    placed.map(({ position: { x, y } }) => [x / 390, y]),
    [...[0, 1, 2, 3, 4].map((x) => [x, 0]), ...[0, 1, 3, 4].map((x) => [x, 240]), [0, 480], [1, 480]],
  );
  // The last row ends at 680, below the tall picture's 622, and so sets the height.
  assert.deepEqual(roomFor(files, media), { width: 4 * 390 + 350, height: 480 + 200 });
});

test('what has no path is sent as bytes', async () => {
  const sent: string[] = [];
  const backend = testBackend({
    // An empty path for one file is enough to send its batch as bytes.
    resolveSelectedFilePath: async ({ name }: File) => (name === 'made' ? '' : `/home/${name}`),
    projectImportAssets: async ({ items }: { items: { sourcePath: string }[] }) =>
      sent.push(items[0]!.sourcePath),
    projectImportAssetsBytes: async ({ items }: { items: { dataBase64: string }[] }) =>
      sent.push(items[0]!.dataBase64),
  });
  for (const name of ['picked', 'made']) {
    await sendFiles(backend, basis, filesAt([new File(['hi'], name)], { x: 0, y: 0 }));
  }
  // The second is "hi" in base64.
  assert.deepEqual(sent, ['/home/picked', 'aGk=']);
});

test('a file that the project refuses keeps no other out', async () => {
  const names = Array.from({ length: 40 }, (_, index) => `${index}.png`);
  const files = (wanted: string[]) =>
    filesAt(
      wanted.map((name) => new File(['x'], name)),
      { x: 0, y: 0 },
    );
  // Refuses any batch that holds 7.png, so importEach must halve until that file is alone.
  const send = async (batch: readonly ImportedFile[]) => {
    if (batch.some(({ file }) => file.name === '7.png')) throw new Error('asset_import_size_invalid');
    return { placements: batch.map(({ assetId, nodeId }) => ({ assetId, nodeId }) as AssetPlacement) };
  };
  const { placements, refused } = await importEach(files(names), send);
  assert.deepEqual([placements.length, refused.map(({ name }) => name)], [39, ['7.png']]);
  // With no other file beside it, the refusal itself is thrown.
  await assert.rejects(importEach(files(['7.png']), send), { message: 'asset_import_size_invalid' });
});
