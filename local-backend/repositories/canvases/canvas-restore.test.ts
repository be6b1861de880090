/*
 * Damages the payload files of a canvas and opens the project again, each time with less left to
 * go on from: an older step, then only the copy beside the database, then nothing. The damage is
 * done through one store and looked at through a new one, which has to read the files.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { addCanvas, canvas, openAgain, openTestProject, textNode } from '../database/test-project.ts';
import { openProject } from '../manager/open-project.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { canonicalPatch, transact } from '../writes/transact.ts';
import { canvasHistoryStep } from './canvas-history.ts';
import { readActiveSnapshotRow, readCanvasHistoryRow } from './canvas-snapshots.ts';
import { readSnapshot } from './snapshots.ts';

/**
 * Makes one step of history. The revision is read anew for each call, since the patch before has
 * moved it on.
 */
function rename(store: ProjectStore, title: string): void {
  const patch = [{ op: 'replace' as const, path: '/title', value: title }];
  assert.ok(canonicalPatch(store, { expectedRevision: readSnapshot(store)!.revision, patch }).ok);
}

/**
 * The database holds a reference to a file in place of the document; this finds that file.
 */
function fileOf(store: ProjectStore, reference: unknown): string {
  return store.payloadFiles.target((reference as { filePayload: { path: string } }).filePayload.path);
}

test('a damaged canvas goes on from its newest readable step, and keeps nobody from the others', (t) => {
  const store = openTestProject(t);
  const other = addCanvas(store, 'scene');
  transact(other, { expectedRevision: 2, document: canvas(textNode('c')) });
  // Now four is current, and one, two and three are the last steps back. With four and three
  // unreadable, two is the newest left and one is its undo.
  for (const title of ['one', 'two', 'three', 'four']) rename(store, title);
  t.mock.method(console, 'error', () => {});
  const { revision } = readSnapshot(store)!;
  // The current state is gone, the one before it altered.
  rmSync(fileOf(store, JSON.parse(readActiveSnapshotRow(store.image.db)!.document_json)));
  const three = fileOf(store, JSON.parse(readCanvasHistoryRow(store)!.past).at(-1));
  // The altered word has the same length, so the file's size gives nothing away.
  writeFileSync(three, readFileSync(three, 'utf8').replace('three', 'thref'));

  const opened = openAgain(t, store);
  // The other canvas is opened first, while the damaged one has not been restored yet.
  assert.deepEqual(openProject(opened, 'scene').document.nodes[0]?.id, 'c');
  assert.equal(openProject(opened, 'scene').restored, undefined);
  const { projectId, document, restored, ...answer } = openProject(opened);
  assert.equal(document.title, 'two');
  // The restore is a write of its own and takes one revision.
  assert.equal(answer.revision, revision + 1);
  assert.ok(Math.abs(restored!.from! - Date.now()) < 60_000);
  // Whoever opens it next is told as well, until somebody has worked on it.
  assert.deepEqual(openProject(openAgain(t, store)).restored, restored);
  // An undo counts as work on the canvas, so the notice is gone afterwards.
  const undone = canvasHistoryStep(opened, { expectedRevision: revision + 1, action: 'undo' });
  assert.equal(undone.ok && undone.document.title, 'one');
  assert.equal(openProject(opened).restored, undefined);
});

test('without any readable step a canvas goes on from the copy that was made when it was left', (t) => {
  const store = openTestProject(t);
  const { document_json } = readActiveSnapshotRow(store.image.db)!;
  const file = fileOf(store, JSON.parse(document_json));
  const copy = join(store.projectDirectory, 'canvases/film.json');
  mkdirSync(dirname(copy), { recursive: true });
  // Copied while the file is still whole; the next line ruins only the original.
  copyFileSync(file, copy);
  writeFileSync(file, 'x');
  t.mock.method(console, 'error', () => {});
  const { document, restored } = openProject(openAgain(t, store));
  assert.deepEqual(
    document.nodes.map(({ id }) => id),
    ['a', 'b'],
  );
  // Here the time is that of the copy's last change, not of a step.
  assert.ok(Math.abs(restored!.from! - Date.now()) < 60_000);
});

test('a canvas of which nothing can be read is an empty one, and its project opens', (t) => {
  const store = openTestProject(t);
  const reference = JSON.parse(readActiveSnapshotRow(store.image.db)!.document_json);
  writeFileSync(fileOf(store, reference), 'x');
  t.mock.method(console, 'error', () => {});
  const { document, restored } = openProject(openAgain(t, store));
  // A null time tells that the empty canvas stands in for one that could not be found.
  assert.deepEqual([document.nodes, restored], [[], { from: null }]);
});
