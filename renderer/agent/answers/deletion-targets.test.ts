/*
 * Checks which names a waiting removal shows, and how its files are gathered by folder. The
 * targets go in by hand, and a small callback stands for the lookup that names cards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { byFolder, deletionLabels } from './deletion-targets.ts';

const file = (directory: string, name: string) => ({
  path: `${directory}${name}`,
  name,
  directory,
  kind: 'file' as const,
});

test('what a removal would take away stands by its folders, and only as it was planned', () => {
  const targets = [file('D:\\film\\', 'a.txt'), file('/home/me/', 'b.txt'), file('D:\\film\\', 'c.txt')];
  const pending = {
    method: 'workspace.remove',
    status: 'waiting',
    data: { fingerprint: 'A'.repeat(64), targets },
  };
  const label = (domain: string, id: string) => `${domain} ${id}`;
  assert.deepEqual(deletionLabels(pending, label), ['a.txt', 'b.txt', 'c.txt']);
  // The same targets with a fingerprint of one character instead of 64 give no labels at all.
  assert.deepEqual(deletionLabels({ ...pending, data: { fingerprint: 'A', targets } }, label), []);
  // The two files of one folder are joined though another stands between them.
  assert.deepEqual(
    byFolder(targets).map(({ name, parent, files }) => [name, parent, files.length]),
    [
      ['film', 'D:\\', 2],
      ['me', '/home', 1],
    ],
  );
  // Cards need no fingerprint here.
  const cards = {
    method: 'canvas.edit',
    status: 'waiting',
    data: { deletionTargets: [{ domain: 'node', id: 'a' }] },
  };
  assert.deepEqual(deletionLabels(cards, label), ['node a']);
});
