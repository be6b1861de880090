/*
 * Writes segments of permission records by hand and checks which events `recent` picks, and in
 * which order. The clock is fixed, so the limit of 30 days falls at the same moment in each run.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createPermissionRecords } from './permission-records.ts';

test('the newest records are read first, over all files, and nothing that is too old or cut off', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-permissions-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const now = Date.UTC(2026, 5, 30);
  const day = 86_400_000;
  const records = createPermissionRecords(join(folder, 'desktop-preferences.json'), () => now);
  // Before anything was recorded the folder doesn't exist, which must read as no events.
  assert.deepEqual(records.recent().events, []);

  const { directory } = records.recent();
  mkdirSync(directory);
  const line = (id: number, at: number) => `${JSON.stringify({ id: `${id}`, at, kind: 'user-decision' })}\n`;
  const write = (name: string, text: string) => writeFileSync(join(directory, name), text);
  write('2026-05-01-00000000.jsonl', line(0, now - 31 * day));
  write('2026-06-29-00000000.jsonl', line(1, now - day) + line(2, now - day));
  // The torn half line must not cost the whole record before it.
  write('2026-06-29-00000001.jsonl', `${line(3, now - day)}{"id":"torn","at":`);
  write('notes.jsonl', line(4, now));
  const ids = () => records.recent().events.map(({ id }) => id);
  assert.deepEqual(ids(), ['3', '2', '1']);
  write(
    '2026-06-30-00000000.jsonl',
    Array.from({ length: 40 }, (_, index) => line(100 + index, now)).join(''),
  );
  // Of ids 100 to 139 the last 30 are shown, newest first: 139 down to 110. That fills the list,
  // so older segments add nothing.
  assert.deepEqual([ids().length, ids()[0], ids().at(-1)], [30, '139', '110']);
});
