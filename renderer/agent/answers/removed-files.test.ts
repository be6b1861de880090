/*
 * Checks that a removal plan yields its targets only with a full fingerprint, and how such targets
 * are grouped by directory.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { byFolder, removedFiles } from './removed-files.ts';

const file = (directory: string, name: string) => ({
  path: `${directory}${name}`,
  name,
  directory,
  kind: 'file' as const,
});

test('what a removal would take away stands by its folders, and only as it was planned', () => {
  const targets = [file('D:\\film\\', 'a.txt'), file('/home/me/', 'b.txt'), file('D:\\film\\', 'c.txt')];
  assert.deepEqual(removedFiles({ fingerprint: 'A'.repeat(64), targets }), targets);
  assert.deepEqual(removedFiles({ fingerprint: 'A', targets }), []);
  // For 'D:\film\' the parent is cut down to 'D:', then gets its backslash back as a drive root.
  assert.deepEqual(
    byFolder(targets).map(({ name, parent, files }) => [name, parent, files.length]),
    [
      ['film', 'D:\\', 2],
      ['me', '/home', 1],
    ],
  );
});
