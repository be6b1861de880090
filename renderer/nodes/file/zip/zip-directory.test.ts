/*
 * Checks the ZIP directory reader and the folder tree built from its entries. The archives come
 * from testZip, where a case can set sizes, flags, extra fields and the values of the end record.
 * The tree cases pass plain path lists, and outline turns nodes into nested arrays that deepEqual
 * can compare.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testZip } from './test-zip.ts';
import { readZipDirectory } from './zip-directory.ts';
import { buildZipTree, countZipItems, type ZipTreeNode } from './zip-tree.ts';

const outline = (nodes: readonly ZipTreeNode[]): unknown[] =>
  nodes.map(({ name, isFolder, size, children }) =>
    isFolder ? [name, outline(children)] : `${name} ${size}`,
  );

test('names and sizes are read, whatever wrote them', () => {
  // After the owner of the file.
  const large = new Uint8Array(18);
  // The owner field takes 4 bytes of header and 2 of data, so the size field starts at 6 and its
  // 8-byte value at 10.
  const fields = new DataView(large.buffer);
  fields.setUint16(0, 0x7875, true);
  fields.setUint16(2, 2, true);
  fields.setUint16(6, 1, true);
  fields.setUint16(8, 8, true);
  fields.setBigUint64(10, 2n ** 33n, true);
  const zip = testZip(
    [
      { name: './a\\b.txt', size: 3 },
      { name: '海.png', flags: 1 << 11 },
      { name: Uint8Array.of(0xba, 0xa3), size: 1 },
      { name: 'film', size: 0xffffffff, extra: large },
      { name: '/' },
    ],
    { comment: 'made by hand' },
  );
  assert.deepEqual(
    readZipDirectory(zip).map(({ path, size }) => [path, size]),
    [
      ['a/b.txt', 3],
      ['海.png', 0],
      ['海', 1],
      ['film', 2 ** 33],
    ],
  );
  assert.deepEqual(readZipDirectory(testZip([])), []);
});

test('a damaged directory is refused before anything beyond it is read', () => {
  const one = [{ name: 'a' }];
  const cases: [Uint8Array, string][] = [
    [new Uint8Array(10), 'zip_end_of_central_directory_missing'],
    [testZip(one, { count: 2 }), 'zip_central_directory_truncated'],
    [testZip(one, { count: 30_000 }), 'zip_entry_count_exceeded'],
    [testZip(one, { offset: testZip(one).length }), 'zip_central_directory_out_of_range'],
    [testZip(one, { offset: 1 }), 'zip_central_directory_signature_invalid'],
  ];
  // Given an object, throws compares the message exactly, so one refusal can't pass for another.
  for (const [zip, message] of cases) assert.throws(() => readZipDirectory(zip), { message });
});

test('entries become folders, in whatever order they come', () => {
  const tree = (...paths: string[]) =>
    outline(buildZipTree(paths.map((path) => ({ path, isFolder: path.endsWith('/'), size: 1 }))));
  assert.deepEqual(tree('a/b.txt', 'a/'), [['a', ['b.txt 1']]]);
  assert.deepEqual(tree('a/', 'a/b.txt'), [['a', ['b.txt 1']]]);
  // Folders come before files, and numbers count by value: a2 before a10.
  assert.deepEqual(tree('a10', 'a2', 'z/y/x'), [['z', [['y', ['x 1']]]], 'a2 1', 'a10 1']);
  // A folder entry doesn't turn an existing file into a folder.
  assert.deepEqual(tree('x', 'x/'), ['x 1']);
  // 32,001 names become 31 folders and one node that holds the rest.
  const [top] = buildZipTree([{ path: `${'a/'.repeat(32_000)}b`, isFolder: false, size: 1 }]);
  assert.equal(countZipItems([top!]), 32, 'folders without end would stop the page');
});
