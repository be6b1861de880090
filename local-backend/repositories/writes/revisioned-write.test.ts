/*
 * Exercises the write path against a real database file: a disk that fails at each call in turn, a
 * file replaced during the write, and the kinds of result a write callback can return. The stored
 * contents are compared before and after, so a partly kept write shows up even where the revision
 * looks right.
 */
import assert from 'node:assert/strict';
import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { readSnapshot } from '../canvases/snapshots.ts';
import { Unchanged } from '../database/saved-write.ts';
import {
  canvas,
  contentsOf,
  openAgain,
  openTestProject,
  textNode,
  withFailingDisk,
} from '../database/test-project.ts';
import { revisionedWrite } from './revisioned-write.ts';
import { canonicalPatch } from './transact.ts';

const rename = (title: string) => [{ op: 'replace' as const, path: '/title', value: title }];

test('a write is whole or absent, wherever the disk fails, and the next one works', (t) => {
  const store = openTestProject(t);
  let failures = 0;
  // Round nth lets the nth disk call fail. The loop ends with the first write that makes fewer
  // calls than that, so every call of a write has had its turn.
  for (let nth = 1; nth < 100; nth += 1) {
    const before = contentsOf(store);
    const { revision } = readSnapshot(store)!;
    let failed = false;
    const reached = withFailingDisk(nth, () => {
      try {
        canonicalPatch(store, { expectedRevision: revision, patch: rename(`take ${nth}`) });
      } catch {
        failed = true;
      }
    });
    if (failed) {
      failures += 1;
      assert.deepEqual(contentsOf(store), before, `call ${nth}`);
    }
    const now = readSnapshot(store)!;
    // A failed call need not fail the write. If nothing was thrown, the write must count in full.
    assert.equal(now.revision, failed ? revision : revision + 1);
    // Runs with the disk working again, to show that the failure left the store usable.
    const next = canonicalPatch(store, { expectedRevision: now.revision, patch: rename(`after ${nth}`) });
    assert.equal(next.ok, true);
    if (!reached) break;
  }
  // Without this the loop could pass with hardly any failure having been tried.
  assert.ok(failures > 8, `only ${failures} calls were fatal`);
  assert.equal(readSnapshot(openAgain(t, store))!.document.title, readSnapshot(store)!.document.title);
});

test('a file that another program replaced in mid-write is neither overwritten nor mixed with ours', (t) => {
  const store = openTestProject(t);
  const other = openAgain(t, store);
  canonicalPatch(other, { expectedRevision: 1, patch: rename('theirs') });
  const theirs = readFileSync(store.databasePath);
  const original = readSnapshot(store)!;
  assert.throws(
    () =>
      revisionedWrite(store, original.revision, () => {
        writeFileSync(store.databasePath, theirs);
        // A time one second after the epoch sets the file apart from any recent write.
        utimesSync(store.databasePath, 1, 1);
        return { ledger: { action: 'test' }, document: canvas(textNode('ours')) };
      }),
    /project_database_changed_during_write/,
  );
  assert.deepEqual(readFileSync(store.databasePath), theirs);
  assert.equal(readSnapshot(store)!.document.title, 'theirs');
  // Their write made revision 2 and the refused one took none, so 2 is still the right basis.
  assert.equal(canonicalPatch(store, { expectedRevision: 2, patch: rename('ours') }).ok, true);
});

test('a write may leave the canvas alone, add to its answer, or find that nothing is to be done', (t) => {
  const store = openTestProject(t);
  const mark = (key: string) => store.image.db.run("INSERT INTO meta (key, value) VALUES (?, '1')", key);
  // No document is returned, so the canvas keeps its two nodes, yet the revision still goes from 1
  // to 2.
  const answer = revisionedWrite(store, 1, () => {
    mark('kept');
    return { ledger: { action: 'x'.repeat(130), summary: 'y'.repeat(1200) }, detail: { extra: 7 } };
  });
  assert.ok(answer.ok);
  assert.deepEqual([answer.revision, answer.extra, answer.document.nodes.length], [2, 7, 2]);
  const entry = store.image.db.get('SELECT * FROM ledger WHERE id = ?', answer.ledgerId!);
  assert.deepEqual([String(entry?.action).length, String(entry?.summary).length], [120, 1000]);

  const before = contentsOf(store);
  const unchanged = revisionedWrite(store, 2, () => {
    // This row is inserted before the write reports no change, so the equal contents below prove
    // an undo.
    mark('dropped');
    return new Unchanged('as it was');
  });
  assert.equal(unchanged, 'as it was');
  assert.deepEqual(contentsOf(store), before);
});
