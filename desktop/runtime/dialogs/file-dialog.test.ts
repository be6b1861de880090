/*
 * Runs the host's half of the save dialog without a window. A small registry catches the handlers
 * that `fileRequest` connects, and each test calls `save` as the page would, in a temporary folder
 * of its own. An answer of null means that the path went to `finish` and so into `saved`; a string
 * means that nothing was taken.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileRequest } from './file-dialog.ts';

async function saving(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-dialog-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const saved: string[] = [];
  const calls = new Map<string, (...args: unknown[]) => unknown>();
  const channels = { handle: (name: string, call: (...args: unknown[]) => unknown) => calls.set(name, call) };
  const { channels: connect } = await fileRequest('save', { title: 'Save', path: folder });
  connect?.(channels as never, (paths) => saved.push(...paths));
  return { folder, saved, save: (...args: unknown[]) => calls.get('save')?.(undefined, folder, ...args) };
}

test('a file gets its ending, whatever dots its name has', async (t) => {
  const { folder, saved, save } = await saving(t);
  // In "cut v1.2" the last dot is followed by digits alone, in "Dr. No" by a space: neither counts
  // as an ending.
  const names = ['cut', 'cut v1.2', '第1.2集', 'Dr. No', 'cut.JSON', 'cut.txt'];
  for (const name of names) assert.equal(await save(name, 'json'), null);
  const expected = ['cut.json', 'cut v1.2.json', '第1.2集.json', 'Dr. No.json', 'cut.JSON', 'cut.txt'];
  assert.deepEqual(
    saved,
    expected.map((name) => join(folder, name)),
  );
});

test('only the file that the user was asked about is replaced', async (t) => {
  const { folder, saved, save } = await saving(t);
  for (const name of ['a.json', 'b.json']) writeFileSync(join(folder, name), '');
  assert.equal(await save('a', 'json'), 'a.json');
  // Consent to replace a.json doesn't cover b.json, so the question comes back.
  assert.equal(await save('b', 'json', 'a.json'), 'b.json');
  assert.deepEqual(saved, []);
  assert.equal(await save('b', 'json', 'b.json'), null);
  assert.deepEqual(saved, [join(folder, 'b.json')]);
});
