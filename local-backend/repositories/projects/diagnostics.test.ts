/*
 * Checks the read-only views of a project against stores opened for the test. Most tests write
 * rows straight into the database of the store, or files into its asset folder, and then compare
 * what the views answer. That way they can set up states such as a missing file or a conversation
 * without an owner. Each test opens stores of its own, so no state passes from one to the next.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { readCanvasAssets, readModels } from '../assets/asset-views.ts';
import { canvas, openEmptyProject, openTestProject, textNode } from '../database/test-project.ts';
import { launcher } from '../manager/test-film.ts';
import { appendLedger } from '../writes/ledger.ts';
import { diagnostics, exportDocument, listAgentConversations, listLedger } from './diagnostics.ts';
import type { ProjectStore } from './project-store.ts';

/**
 * `data` is spread after the default status, so a caller can turn the idle node into a ready one.
 */
function videoNode(id: string, data: object = {}): CanvasNode {
  return { ...textNode(id), type: 'video', data: { status: 'idle', ...data } };
}

/**
 * The metadata comes last, so a test may override the lifecycle as well. A second call with the
 * same id replaces the row.
 */
function insertAsset({ image }: ProjectStore, assetId: string, metadata: object): void {
  const text = JSON.stringify({ assetId, lifecycle: 'independent', ...metadata });
  image.db.run('INSERT OR REPLACE INTO assets VALUES (?, ?, 0)', assetId, text);
}

test('a project without a first document can be diagnosed, and nothing more', (context) => {
  const store = openEmptyProject(context);
  const { revision, ledgerEntries, updatedAt } = diagnostics(store);
  // The size can be read before there is a canvas, while the two views below need one and throw.
  assert.deepEqual([revision, ledgerEntries, updatedAt], [0, 0, undefined]);
  assert.throws(() => readModels(store), /^Error: project_not_bootstrapped$/);
  assert.throws(() => exportDocument(store), /^Error: project_not_bootstrapped$/);
});

test('the ledger lists its newest entries, as many as asked for within bounds', (context) => {
  const store = openTestProject(context);
  // Appends 119 entries, yet 120 are expected below: the opened project already has one.
  for (let entry = 2; entry <= 120; entry += 1) appendLedger(store, entry, 'test', `${entry}`, { entry });
  // Absent, 0 and unreadable limits fall back to 100. The limit -5 is raised to 1, and 1000 is cut
  // to 500, which is still more than the 120 rows there are.
  const counts = [undefined, 0, 'many', 7, -5, 1000].map((limit) => listLedger(store, limit).length);
  assert.deepEqual(counts, [100, 100, 100, 7, 1, 120]);
  const [newest] = listLedger(store);
  assert.deepEqual([newest?.summary, newest?.payload], ['120', { entry: 120 }]);
});

test('open conversations are those of this project', (context) => {
  const store = openTestProject(context);
  const insert = (id: string, conversation: object, updatedAt: number) =>
    store.image.db.run(
      'INSERT INTO agent_conversations (conversation_id, conversation_json, updated_at) VALUES (?, ?, ?)',
      id,
      store.payloadFiles.putConversation({ id, messages: [], ...conversation }),
      updatedAt,
    );
  insert('old', { projectId: 'film' }, 1);
  insert('new', { projectId: 'film', status: 'open' }, 2);
  insert('closed', { projectId: 'film', status: 'closed' }, 3);
  // Names no project and so belongs to the default one, not to "film". It is the newest row, so
  // only the check of the owner can keep it out.
  insert('ownerless', {}, 4);
  assert.deepEqual(
    listAgentConversations(store).map(({ id }) => id),
    ['new', 'old'],
  );
});

test('an asset whose file is gone, empty, a link or elsewhere is shown as missing', (context) => {
  const store = openTestProject(
    context,
    canvas(videoNode('v', { assetId: 'good' }), videoNode('w', { assetId: 'good' })),
  );
  const inAssets = (name: string) => join(store.assetDirectory, name);
  mkdirSync(store.assetDirectory, { recursive: true });
  writeFileSync(inAssets('good.mp4'), 'x');
  writeFileSync(inAssets('empty.mp4'), '');
  // Leads to a good file inside the folder, and still has to count as missing because it is a
  // link.
  symlinkSync(inAssets('good.mp4'), inAssets('link.mp4'));
  for (const name of ['good', 'empty', 'link', 'gone']) {
    insertAsset(store, name, { artifactPath: inAssets(`${name}.mp4`) });
  }
  insertAsset(store, 'outside', { artifactPath: store.databasePath });
  insertAsset(store, 'folder', { artifactPath: store.assetDirectory });
  // Its file is gone as well, but a tombstoned asset must not turn up among the missing ones.
  insertAsset(store, 'deleted', { artifactPath: inAssets('gone.mp4'), tombstoned: true });
  const { assets } = readModels(store);
  const missing = Object.keys(assets).filter((id) => assets[id]!.status === 'missing');
  assert.deepEqual(missing.sort(), ['empty', 'folder', 'gone', 'link', 'outside']);
  // Both video nodes name this asset.
  assert.equal(assets.good!.referenceCount, 2);
  // An unknown id is left out without an error, and the answer doesn't follow the order of the ids
  // asked for.
  assert.deepEqual(Object.keys(readCanvasAssets(store, ['gone', 'good', 'unknown'])), ['good', 'gone']);
});

test('a task that mirrors a node goes with the node, an independent one stays', (context) => {
  const store = openTestProject(context, canvas(videoNode('v'), textNode('t')));
  // Neither projection shows up under its own id, not even "a", whose node still exists. The video
  // node brings the entry "node:v" by itself, and "c" stays though its source is gone.
  for (const [id, lifecycle, sourceNodeId] of [
    ['a', 'projection', 't'],
    ['b', 'projection', 'gone'],
    ['c', 'independent', 'gone'],
  ]) {
    const task = JSON.stringify({ lifecycle, sourceNodeId });
    store.image.db.run(
      'INSERT INTO generation_tasks (task_id, state_json, updated_at) VALUES (?, ?, 0)',
      id!,
      task,
    );
  }
  assert.deepEqual(Object.keys(readModels(store).generation), ['node:v', 'c']);
});

test('a canvas is exported with the media that the project holds, and refused with any other', (context) => {
  const ready = (artifactPath?: string) =>
    canvas(videoNode('v', { status: 'ready', assetId: 'a', url: 'file:///a.mp4', artifactPath }));
  const idle = openTestProject(context, canvas(videoNode('v'), launcher('board')));
  assert.equal(JSON.parse(exportDocument(idle)).nodes.length, 2);
  // Each path fails another condition: it is no string, not absolute, outside the asset folder, or
  // that folder itself.
  for (const path of [undefined, 'relative.mp4', '/etc/hostname', idle.assetDirectory]) {
    const store = openTestProject(context, ready(path));
    assert.throws(() => exportDocument(store), /^Error: project_export_uncontrolled_asset$/);
  }
});
