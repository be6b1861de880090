/*
 * Runs the audit on real folders with a clock that the tests move by hand, and checks both what it
 * answers and which files remain. All audits opened in one test share folder and clock, so a
 * second one behaves like a server after a restart. The cases cover the order of reading, the
 * limits of size and age, and when a policy is recorded again.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { normalizeAuthorization } from './authorization-policy.ts';
import { createWorkspacePermissionAudit, type PermissionAuditOptions } from './permission-audit.ts';

const DAY = 86_400_000;

function newAudit(t: TestContext, options: PermissionAuditOptions = {}) {
  // The audit's folder lies one below the temporary one and doesn't exist yet, so the first
  // reading and the first record have to cope without it.
  const directory = join(mkdtempSync(join(tmpdir(), 'fabrio-audit-')), 'audit');
  t.after(() => rmSync(join(directory, '..'), { recursive: true }));
  const clock = { now: Date.UTC(2026, 5, 30) };
  const open = () => {
    const audit = createWorkspacePermissionAudit(directory, { now: () => clock.now, ...options });
    t.after(audit.close);
    return audit;
  };
  return { directory, clock, open, files: () => readdirSync(directory).sort() };
}

test('the newest records are read first, and a line that was cut off costs only itself', (t) => {
  const { directory, clock, open, files } = newAudit(t);
  const audit = open();
  assert.deepEqual(audit.recent().events, []);
  for (let index = 0; index < 40; index += 1) audit.record('user-decision', { index });
  appendFileSync(join(directory, files()[0]!), '{"id":"torn","at":');
  clock.now += DAY;
  audit.record('user-decision', { index: 40 });
  clock.now -= DAY;
  // This audit remembers no segment, finds the one of the first day and appends behind the torn
  // line. Reading goes by file, then backwards by line: 40 from the later day, then 41 and 39,
  // although 41 was written last.
  open().record('user-decision', { index: 41 });
  const indexes = (limit?: number) => audit.recent(limit).events.map(({ index }) => index);
  assert.deepEqual(indexes(3), [40, 41, 39]);
  assert.deepEqual([indexes().length, indexes(500).length], [30, 42]);
  assert.equal(files().length, 2);
  assert.throws(() => audit.record('x', { text: 'a'.repeat(4096) }), /RECORD_TOO_LARGE/);
});

test('the oldest records make room, and what is too old goes', (t) => {
  const { directory, clock, open, files } = newAudit(t, { maxBytes: 4000, segmentBytes: 1000 });
  mkdirSync(directory);
  writeFileSync(join(directory, '2026-05-01-00000000.jsonl'), '{}\n');
  writeFileSync(join(directory, 'notes.txt'), 'kept');
  const audit = open();
  // A line takes about 196 bytes, so five fill a segment of 1000. Whenever a new segment begins,
  // 1000 bytes are reserved for it, which leaves room for three older ones within 4000.
  for (let index = 0; index < 40; index += 1) audit.record('x', { index, text: 'a'.repeat(100) });
  const segments = files().filter((name) => name.endsWith('.jsonl'));
  assert.ok(segments.length <= 4 && !segments.some((name) => name.includes('-05-')));
  assert.equal(audit.recent(1).events[0]?.index, 39);
  clock.now += 31 * DAY;
  audit.prune();
  assert.deepEqual(files(), ['notes.txt']);
});

test('a change of the permissions is recorded once, with who has made it', (t) => {
  const { directory, open, files } = newAudit(t);
  const audit = open();
  const policy = normalizeAuthorization({});
  const id = '00000000-0000-4000-8000-000000000000';
  audit.observe('one', undefined, policy);
  audit.observe('one', undefined, policy);
  audit.observe('two', { id, digest: 'two', source: 'settings' }, policy);
  open().observe('two', { id, digest: 'two', source: 'settings' }, policy);
  // The marker still names the digest 'two', so it doesn't vouch for 'three', and the change
  // counts as made by hand. Five calls leave three lines.
  audit.observe('three', { id, digest: 'two', source: 'settings' }, policy);
  const lines = readFileSync(join(directory, files()[0]!), 'utf8').trim().split('\n');
  assert.deepEqual(
    lines.map((line) => JSON.parse(line).source),
    ['initial', 'settings', 'external-json'],
  );
});
