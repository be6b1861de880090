/*
 * Runs the plug-in storage, the drafts and the on/off state against a test project whose canvas
 * has one director node, one comfyui node and one text node. Most writes go through a helper that
 * first reads the newest project and storage revisions, so a test makes a write stale or wrong by
 * overriding just one field. The cases cover conflicts and unchanged writes, the exact size and
 * key limits, draft envelopes, and what happens to values when a node is cloned, removed or owned
 * by another plug-in. Some steps go straight to the database or to the lower storage layer, which
 * takes plug-in ids without "plugin:".
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { canvas, contentsOf, openTestProject, textNode } from '../database/test-project.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { transact } from '../writes/transact.ts';
import { copyPluginStorageScope } from './plugin-node-storage.ts';
import {
  readPluginDraft,
  readPluginStorage,
  requirePluginNode,
  writePluginDraft,
  writePluginStorage,
} from './plugin-nodes.ts';
import { pluginState, setPluginEnabled } from './plugin-states.ts';

const MIB = 1024 * 1024;
const pluginId = 'plugin:director';
const node = { nodeId: 'stage', pluginId };

function pluginNode(id: string, plugin: string): CanvasNode {
  const surface = { pluginEntry: 'index.html', pluginDisplayMode: 'launcher', viewMode: 'preview' };
  const data = {
    status: 'ready',
    name: id,
    model: 'plugin',
    pluginId: plugin,
    pluginVersion: '1',
    ...surface,
  };
  // The type comes after the spread to replace the text node's own. With model "plugin" and the
  // bare plug-in id it makes a node that requirePluginNode accepts.
  return { ...textNode(id, data), type: 'file' };
}

/**
 * "stage" belongs to director and "flow" to comfyui, so a request that pairs one node with the
 * other's plug-in is a mismatch.
 */
const openStage = (...[test]: Parameters<typeof openTestProject>) =>
  openTestProject(
    test,
    canvas(pluginNode('stage', 'director'), pluginNode('flow', 'comfyui'), textNode('a')),
  );

/** A write by someone who knows the newest state, unless `change` says otherwise. */
function write(store: ProjectStore, key: string, value: unknown, change: Record<string, unknown> = {}) {
  const target = { ...node, ...change };
  const expectedRevision = requireSnapshot(store).revision;
  const expectedStorageRevision = readPluginStorage(store, target).revision;
  // The target is spread last, so a revision, digest or node given in `change` wins over the
  // values read here.
  return writePluginStorage(store, { expectedRevision, expectedStorageRevision, key, value, ...target });
}

/** A value whose JSON text has this many bytes. */
const ofSize = (bytes: number) => 'x'.repeat(bytes - 2);

test('a value is written by whoever knows the newest state', (t) => {
  const store = openStage(t);
  const written = write(store, 'camera', { x: 1 });
  assert.ok(written.ok);
  // The storage revision goes from 0 to 1 and the project from 1 to 2. The total is 7 because
  // {"x":1} has seven bytes.
  assert.deepEqual([written.revision, written.projectRevision, written.totalBytes], [1, 2, 7]);
  assert.ok(!('document' in written));

  // None of the calls up to the next comparison may change the stored contents, whether they are
  // refused or accepted as unchanged.
  const before = contentsOf(store);
  const stale = write(store, 'camera', 2, { expectedStorageRevision: 0 });
  assert.deepEqual(stale, {
    ok: false,
    error: 'storage_revision_conflict',
    current: readPluginStorage(store, node),
  });
  // The project is at 2 by now, so expecting 1 is refused although the storage revision is right.
  assert.equal(write(store, 'camera', 2, { expectedRevision: 1 }).ok, false);
  // The stored text is {"x":1}, so the digest of "null" does not fit it. Further down the same
  // digest fits "light", because a missing key counts as null.
  const expectedValueSha256 = sha256Hex('null');
  const other = write(store, 'camera', 2, { expectedValueSha256 });
  assert.equal(!other.ok && other.error, 'storage_value_conflict');
  const same = write(store, 'camera', { x: 1 });
  assert.deepEqual(same.ok && [same.idempotent, same.revision, same.projectRevision], [true, 1, 2]);
  // Deleting a key that is not there succeeds without a new revision.
  assert.equal(write(store, 'light', null, { deleteKey: true }).ok, true);
  assert.deepEqual(contentsOf(store), before);

  assert.equal(write(store, 'light', undefined, { expectedValueSha256 }).ok, true);
  assert.deepEqual(readPluginStorage(store, { ...node, key: 'light' }).value, null);
  const [entry] = store.image.db.all<{ action: string; summary: string }>(
    'SELECT action, summary FROM ledger ORDER BY id DESC',
  );
  // The row is copied into a plain object because the strict deepEqual compares prototypes as
  // well.
  assert.deepEqual(
    { ...entry },
    { action: 'plugin.storage.write', summary: '保存插件节点存储 plugin:director/stage/light' },
  );
});

test('a node holds as much as its limits say, and not a byte more', (t) => {
  const store = openStage(t);
  const flow = { nodeId: 'flow', pluginId: 'plugin:comfyui' };
  const refused = (code: string, key: string, bytes: number, target = node) =>
    assert.throws(() => write(store, key, ofSize(bytes), target), { message: code });
  // 262,145 is one byte over 256 KiB.
  refused('plugin_storage_value_too_large', 'k', 262_145);
  // The workflow draft key brings director no larger limit; comfyui may go up to 5 MiB in the two
  // lines that follow.
  refused('plugin_storage_value_too_large', 'comfyui.workflow-draft.v1', 262_145);
  refused('plugin_storage_value_too_large', 'comfyui.workflow-draft.v1', 5 * MIB + 1, flow);
  write(store, 'comfyui.workflow-draft.v1', ofSize(5 * MIB), flow);
  // Four values of 256 KiB fill the 1 MiB total exactly, so even the three bytes of "x" in quotes
  // are refused next.
  for (const key of ['a', 'b', 'c', 'd']) write(store, key, ofSize(262_144));
  refused('plugin_storage_total_too_large', 'e', 3);

  refused('plugin_storage_value_too_large', 'plugin.draft.v1', 16 * MIB + 1);
  // With the draft stored the total limit is 17 MiB, and 1 MiB of values plus 16 MiB of draft
  // reach it exactly.
  write(store, 'plugin.draft.v1', ofSize(16 * MIB));
  const { value, totalBytes } = readPluginStorage(store, { ...node, key: 'plugin.draft.v1' });
  // The string is two characters shorter than its JSON text, which has the quotes.
  assert.deepEqual([String(value).length, totalBytes], [16 * MIB - 2, 17 * MIB]);
  refused('plugin_storage_total_too_large', 'e', 3);
});

test('a node has at most 256 keys', (t) => {
  const store = openStage(t);
  // This write creates the scope that the direct inserts below refer to, and it counts as the
  // first of the 256 keys.
  write(store, 'k0', 0);
  const { db } = store.image;
  for (let key = 1; key < 256; key += 1) {
    // The columns go by position: node, key, JSON text, its one byte and the time. Going past the
    // write function spares 255 project revisions.
    db.run("INSERT INTO plugin_node_storage_entries VALUES ('stage', ?, '0', 1, 0)", `k${key}`);
  }
  assert.throws(() => write(store, 'k256', 0), { message: 'plugin_storage_too_many_keys' });
  // Replacing a key adds none, so it fits in a full scope. It also shows that the refused 257th
  // key was rolled back, as the count would be exceeded otherwise.
  assert.equal(write(store, 'k255', 1).ok, true);
});

test('a draft comes back as it was written', (t) => {
  const store = openStage(t);
  assert.equal(readPluginDraft(store, node), null);
  const baseSourceSha256 = sha256Hex('source');
  const request = {
    ...node,
    draft: { scene: [1] },
    baseSourceSha256,
    expectedRevision: 1,
    expectedDraftRevision: 0,
  };
  const written = writePluginDraft(store, request);
  assert.ok(written.ok);
  // Apart from these three fields the answer to a write equals what a later read returns.
  const { ok: _ok, revision, ledgerId: _ledgerId, ...record } = written;
  assert.deepEqual(readPluginDraft(store, node), record);
  // The project moves to revision 2 while the draft's own revision is 1.
  assert.deepEqual([revision, record.draftRevision, record.draft], [2, 1, { scene: [1] }]);
  // The project revision is right here, but draft revision 0 holds only while no draft exists.
  const stale = writePluginDraft(store, { ...request, expectedRevision: 2 });
  assert.deepEqual(stale, { ok: false, error: 'draft_revision_conflict', current: record });

  // One that was stored without an envelope.
  write(store, 'plugin.draft.v1', [5]);
  assert.deepEqual(readPluginDraft(store, node)?.draft, [5]);

  // Two writes have brought the project to 3 and the storage to 2, so each refusal below comes
  // from its changed field and not from a stale revision.
  const fresh = { ...request, expectedRevision: 3, expectedDraftRevision: 2 };
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  // The cycle fails only when the storage serializes the value, and that error arrives under its
  // draft name. "flow" is a valid id, but its node belongs to comfyui.
  const refusals: [string, object][] = [
    ['plugin_draft_json_invalid', { draft: undefined }],
    ['plugin_draft_json_invalid', { draft: cycle }],
    ['plugin_draft_source_hash_invalid', { baseSourceSha256: 'abc' }],
    ['plugin_draft_identity_invalid', { nodeId: '../x' }],
    ['plugin_draft_node_mismatch', { nodeId: 'flow' }],
  ];
  for (const [message, change] of refusals) {
    assert.throws(() => writePluginDraft(store, { ...fresh, ...change }), { message });
  }
});

test('values go with their node, and not to another plug-in', (t) => {
  const store = openStage(t);
  write(store, 'camera', 1);
  write(store, 'camera', 2);
  const { db } = store.image;
  // The copy puts director's values on a comfyui node, at revision 2 after the two writes. The
  // second call finds them there and leaves them alone.
  assert.equal(copyPluginStorageScope(db, 'stage', 'flow', 'director'), true);
  assert.equal(copyPluginStorageScope(db, 'stage', 'flow', 'director'), false);
  // The node belongs to another plug-in, which finds nothing and starts anew.
  const flow = { nodeId: 'flow', pluginId: 'plugin:comfyui' };
  assert.deepEqual(readPluginStorage(store, flow).keys, []);
  const written = write(store, 'seed', 5, flow);
  // Revision 1 and a single key show that nothing was carried over from director's scope, which
  // would have led to 3.
  assert.deepEqual(written.ok && [written.revision, written.keys], [1, ['seed']]);

  const { revision, document } = requireSnapshot(store);
  const nodes = document.nodes.filter(({ id }) => id !== 'stage');
  // Saving the canvas without "stage" must also remove its stored values, which the last
  // comparison checks.
  transact(store, { expectedRevision: revision, document: { ...document, nodes } });
  assert.throws(() => requirePluginNode(store, 'stage', pluginId), {
    message: 'plugin_storage_node_mismatch',
  });
  assert.deepEqual(
    db.all('SELECT node_id FROM plugin_node_storage_entries').map((row) => row.node_id),
    ['flow'],
  );
});

test('a plug-in is enabled until it is switched off', (t) => {
  const store = openStage(t);
  assert.equal(pluginState(store, pluginId).enabled, true);
  const set = (enabled: boolean, expectedRevision: number) =>
    setPluginEnabled(store, { pluginId, enabled, expectedRevision });
  // The project is at 1, so expecting 0 is refused even though the plug-in is enabled already.
  assert.equal(set(true, 0).ok, false);
  // Setting the state it already has succeeds and leaves the revision at 1.
  const same = set(true, 1);
  assert.deepEqual(same.ok && [same.idempotent, same.revision], [true, 1]);
  const off = set(false, 1);
  assert.deepEqual(off.ok && [off.idempotent, off.revision, off.enabled], [undefined, 2, false]);
  assert.equal(pluginState(store, pluginId).enabled, false);
  // The id lacks "plugin:", and that is refused.
  assert.throws(() => setPluginEnabled(store, { pluginId: 'director', enabled: true, expectedRevision: 2 }), {
    message: 'plugin_lifecycle_invalid',
  });
});
