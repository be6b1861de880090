/*
 * Runs the memory service against real files in temporary folders. The first three tests change or
 * replace its file behind its back, then check both what `read` gives out and what the disk still
 * holds, since the two differ on purpose. Each save has to name the revision that the file shows
 * at that moment, so the numbers in the written files and in the calls belong together. The last
 * test needs no file and puts `normalizeEntries` to work on a list that is too long.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { openTestHome } from '../../files/test-home.ts';
import { createApplicationMemoryService, normalizeEntries } from './application-memory.ts';

test('what a damaged file holds is still there after the next entry', () => {
  const userDataPath = mkdtempSync(join(tmpdir(), 'fabrio-memory-'));
  const memory = createApplicationMemoryService({ userDataPath });
  const texts = { name: 'Tea', description: 'green', body: '' };
  const entry = { id: 'tea', scope: 'user', ...texts, updatedAt: 1 };
  assert.ok(memory.save({ expectedRevision: 0, entries: [entry] }).ok);
  // Nine characters from the end take the closing brackets of the entry, the list and the whole
  // object, so this no longer parses.
  const damaged = readFileSync(memory.file, 'utf8').slice(0, -9);
  writeFileSync(memory.file, damaged);

  assert.deepEqual(memory.read(), { revision: 0, entries: [] });
  // Revision 0 fits again, because a file that can't be parsed counts as one without a revision.
  assert.ok(memory.save({ expectedRevision: 0, entries: [{ ...entry, id: 'late' }] }).ok);
  const folder = dirname(memory.file);
  const kept = readdirSync(folder).filter((name) => name.includes('.damaged-'));
  assert.deepEqual(
    kept.map((name) => readFileSync(join(folder, name), 'utf8')),
    [damaged],
  );
  assert.equal(memory.read().entries[0]?.id, 'late');
  rmSync(userDataPath, { recursive: true });
});

test('what was learned on another computer isn’t heeded here, and stays in its file', () => {
  using home = openTestHome();
  const memory = createApplicationMemoryService({ userDataPath: home.path });
  const entry = (name: string) => ({
    id: name,
    scope: 'user',
    name,
    description: '',
    body: '',
    updatedAt: 1,
  });
  const idsOf = (entries: readonly { id?: unknown }[]) => entries.map(({ id }) => id);
  assert.ok(memory.save({ expectedRevision: 0, entries: [entry('Tea')] }).ok);
  // Ink gets into the file without `save`, so it was never marked as this user's own.
  writeFileSync(memory.file, JSON.stringify({ revision: 1, entries: [entry('Tea'), entry('Ink')] }));
  assert.deepEqual(idsOf(memory.read().entries), ['Tea']);
  assert.ok(memory.save({ expectedRevision: 1, entries: [entry('Jam')] }).ok);
  assert.deepEqual(idsOf(memory.read().entries), ['Jam']);
  // Tea was his own and missing from the new list, so it is gone. Ink was not his to drop and is
  // put before what was saved.
  assert.deepEqual(idsOf(JSON.parse(readFileSync(memory.file, 'utf8')).entries), ['Ink', 'Jam']);
  // However many there are, what an agent learns here is kept.
  const theirs = Array.from({ length: 500 }, (_, at) => entry(`Ink ${at}`));
  writeFileSync(memory.file, JSON.stringify({ revision: 2, entries: theirs }));
  // Foreign entries are left out before the limit of 500 is applied; otherwise Pen, as the one
  // learned by an agent, would be the first to go.
  assert.ok(memory.save({ expectedRevision: 2, entries: [{ ...entry('Pen'), source: 'agent' }] }).ok);
  assert.deepEqual(idsOf(memory.read().entries), ['Pen']);
});

test('memories that can’t be read for a while are neither lost nor forgotten', (context) => {
  using home = openTestHome();
  context.mock.method(console, 'error', () => {});
  const file = join(home.path, 'agent/user-memory.v1.json');
  const whole = join(home.path, 'whole.json');
  const entry = { id: 'tea', scope: 'user', name: 'Tea', description: '', body: '', updatedAt: 1 };
  writeFileSync(whole, JSON.stringify({ revision: 4, entries: [entry] }));
  // As while another program holds the file.
  mkdirSync(file, { recursive: true });
  const memory = createApplicationMemoryService({ userDataPath: home.path });
  assert.deepEqual(memory.read().entries, []);
  // `read` turns the failure into an empty list, but `save` must pass it on: writing now would
  // replace memories that nobody has seen.
  assert.throws(() => memory.save({ expectedRevision: 0, entries: [] }), { code: 'EISDIR' });
  rmSync(file, { recursive: true });
  renameSync(whole, file);
  assert.deepEqual(memory.read(), { revision: 4, entries: [entry] });
});

test('however much an agent learns, it pushes out nothing that its user has written', () => {
  const entry = { scope: 'user', description: '', body: 'Blue', updatedAt: 1 };
  const own = { ...entry, id: 'own', name: 'Brand', source: 'manual' };
  const learned = Array.from({ length: 600 }, (_, at) => ({
    ...entry,
    ...{ id: `learned-${at}`, name: `${at}`, source: 'agent' },
  }));
  // 601 entries are 101 too many, so learned-0 to learned-100 go. The user's own one stays, though
  // it is the oldest by its place in the list.
  const kept = normalizeEntries([own, ...learned]);
  assert.deepEqual([kept.length, kept[0]!.id, kept.at(-1)!.id], [500, 'own', 'learned-599']);
});
