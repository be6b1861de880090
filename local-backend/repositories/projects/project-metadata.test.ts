/*
 * Checks how a project gets its first document, how its name and group change, and which paths
 * count as its managed files. The tests work on stores from the shared test helpers and look at
 * answers, ledger rows and snapshots rather than at internals. In the test of names the steps
 * build on each other: each expected revision depends on the writes before it.
 */
import assert from 'node:assert/strict';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { canvasHistoryState } from '../canvases/canvas-history.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import {
  canvas,
  openEmptyProject,
  openTestProject,
  textNode,
  withFailingDisk,
} from '../database/test-project.ts';
import {
  bootstrap,
  isManagedWorkspaceTarget,
  projectMetadata,
  updateProjectMetadata,
} from './project-metadata.ts';

test('a first document that could not be saved is not there on the second attempt either', (t) => {
  const store = openEmptyProject(t);
  // Each pass lets a later disk operation fail, until bootstrap gets through without meeting the
  // failure.
  for (let nth = 1; nth < 100; nth += 1) {
    let created: boolean | undefined;
    withFailingDisk(nth, () => {
      try {
        created = bootstrap(store, canvas(textNode('a'))).created;
      } catch {}
    });
    if (created !== undefined) {
      assert.equal(created, true);
      // At least five failures came before the success, so the loop really hit several steps of
      // the save.
      assert.ok(nth > 5);
      break;
    }
    assert.equal(readSnapshot(store), undefined);
  }
  // The empty canvas is ignored: the answer is the stored document with its one node.
  const again = bootstrap(store, canvas());
  assert.deepEqual([again.created, again.revision, again.document.nodes.length], [false, 1, 1]);
});

test('names and groups are tidied, bounded and stored as one revision', (t) => {
  // The bell becomes a space, NFC joins "e" and the combining accent into one character, and the
  // outer spaces go.
  const store = openTestProject(t, { ...canvas(textNode('a')), title: ' Cafe\u0301\u0007 ' });
  assert.deepEqual(
    [projectMetadata(store).displayName, projectMetadata(store).groupName],
    ['Caf\u00e9', null],
  );
  const ledger = () => store.image.db.get('SELECT action, summary FROM ledger ORDER BY id DESC');

  const renamed = updateProjectMetadata(store, {
    displayName: ' 新片 ',
    groupName: 'A',
    expectedRevision: 1,
  });
  assert.ok(renamed.ok);
  assert.deepEqual(
    [renamed.revision, renamed.title, renamed.document.title, renamed.groupName],
    [2, '新片', '新片', 'A'],
  );
  assert.deepEqual({ ...ledger() }, { action: 'project.rename', summary: '重命名项目' });
  // A rename adds no step that undo could take back.
  assert.equal(canvasHistoryState(store).pastCount, 0);

  // Nothing changes, so the revision stays at 2 and the next call may still expect 2.
  const same = updateProjectMetadata(store, { displayName: '新片', expectedRevision: 2 });
  assert.deepEqual([same.ok && same.idempotent, same.ok && same.revision], [true, 2]);
  updateProjectMetadata(store, { groupName: '', expectedRevision: 2 });
  assert.deepEqual({ ...ledger() }, { action: 'project.group', summary: '移出项目分组' });

  // Here control characters are refused, whereas bootstrap replaces them with spaces.
  for (const change of [{ displayName: 'a\nb' }, { groupName: 'a\u001b[2J' }]) {
    assert.throws(
      () => updateProjectMetadata(store, { ...change, expectedRevision: 3 }),
      /project_name_blocked/,
    );
  }
  assert.throws(
    () => updateProjectMetadata(store, { displayName: '  ', expectedRevision: 3 }),
    /project_name_invalid/,
  );
  assert.throws(
    () => updateProjectMetadata(store, { groupName: 'g'.repeat(81), expectedRevision: 3 }),
    /project_group_invalid/,
  );
  // The store is at revision 3 by now. An outdated expectation is answered, not thrown.
  assert.equal(updateProjectMetadata(store, { displayName: 'late', expectedRevision: 2 }).ok, false);
});

test('a managed file and the folders above it are known', (t) => {
  const store = openTestProject(t);
  const file = join(store.assetDirectory, 'shots', 'a.png');
  // Only the row counts; the file itself is never created.
  store.image.db.run(
    "INSERT INTO asset_blobs (blob_id, sha256, byte_size, artifact_path, created_at) VALUES ('b', 's', 1, ?, 1)",
    file,
  );
  const isManaged = (target: string, includeDescendants?: boolean) =>
    isManagedWorkspaceTarget(store, { target, includeDescendants });
  // The folder counts only with descendants, and the sibling "shots-2" doesn't count merely
  // because its path begins with the same letters.
  assert.deepEqual(
    [
      isManaged(file),
      isManaged(dirname(file)),
      isManaged(dirname(file), true),
      isManaged(`${dirname(file)}-2`, true),
    ],
    [true, false, true, false],
  );
});
