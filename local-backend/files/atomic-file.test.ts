/*
 * These tests run the file writers against real files in a temporary folder that is removed at the
 * end, and one of them against a mounted disk whose power can be cut. Queued writes are started
 * together without awaiting, since order and isolation only show when one waits behind another.
 * Failures are provoked by what stands at the path, not by mocks.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { atomicFile, atomicJson, readJson, replaceFileSync } from './atomic-file.ts';
import { mountDisk } from './test-disk.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-files-'));
after(() => rmSync(folder, { recursive: true, force: true }));

test('writes of one file run in order, and each holds its value as it is when its turn comes', async () => {
  const file = join(folder, 'new', 'settings.json');
  const later = { name: 'before' };
  // Both calls return before either value is serialised, so the change to `later` below still
  // reaches the file.
  const writes = [atomicJson(file, { name: 'first' }), atomicJson(file, later)];
  later.name = 'after';
  await Promise.all(writes);
  assert.equal(readFileSync(file, 'utf8'), '{\n  "name": "after"\n}\n');
  // The folder did not exist before, and no temporary file may remain in it.
  assert.deepEqual(readdirSync(join(folder, 'new')), ['settings.json']);
});

test('after a power cut a file that was written is whole', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  await atomicJson(join(disk.root, 'settings.json'), { name: 'kept' });
  assert.deepEqual(await readJson(join(disk.cut(), 'settings.json'), {}), { name: 'kept' });
});

test('a write that fails tells its own caller only', async () => {
  const blocked = join(folder, 'blocked');
  writeFileSync(blocked, '');
  const file = join(blocked, 'state.json');
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  // The first fails because a plain file stands where its folder should be, the second while
  // serialising, before it touches the disk.
  const failing = [atomicFile(file, 'x'), atomicJson(file, circular)];
  await assert.rejects(failing[0]!, { code: 'EEXIST' });
  await assert.rejects(failing[1]!, TypeError);
  rmSync(blocked);
  await atomicFile(file, 'x');
  assert.equal(readFileSync(file, 'utf8'), 'x');
});

test('a file that is missing or no JSON reads as the fallback', async () => {
  const file = join(folder, 'marked.json');
  // `readJson` does not strip a byte-order mark, and JSON.parse refuses one, so even this file
  // gives the fallback 1.
  writeFileSync(file, '\uFEFF{}');
  assert.deepEqual(await Promise.all([readJson(file, 1), readJson(join(folder, 'none'), 2)]), [1, 2]);
});

test('a replacement that fails leaves the old content and nothing else', () => {
  const target = join(folder, 'kept');
  writeFileSync(target, 'old');
  const before = readdirSync(folder);
  assert.throws(() => replaceFileSync(target, 'new', join(folder, 'no-such-folder', 'temporary')));
  // Here the content is written, and the rename of a file onto a folder is what fails.
  assert.throws(() => replaceFileSync(folder, 'new'));
  assert.equal(readFileSync(target, 'utf8'), 'old');
  assert.deepEqual(readdirSync(folder), before);
});
