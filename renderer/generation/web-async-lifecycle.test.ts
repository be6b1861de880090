/*
 * Runs the browser lifecycle against a fake backend whose stored document mirrors a plain data
 * object. Writes to the asset and task records are collected with the revision they expected, and
 * opens of the project are counted. The tests thereby see how often changes are written, in which
 * order, and at which point a refused change stops. Real pauses are used, so the case of a change
 * that is never stored takes about a second.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { testBackend } from '../backend/test-backend.ts';
import { createWebAsyncLifecycle } from './web-async-lifecycle.ts';

/** The stored canvas shows what `data` holds. */
function setUp(data: JsonObject = {}, runtimeKind = 'web-local-backend') {
  const written: [string, JsonObject, number][] = [];
  // Like a real store, each accepted write raises the revision, so a second write that reuses the
  // first one's revision would show in the collected tuples.
  let [reads, revision] = [0, 4];
  const write = (name: string) => async (request: JsonObject) => {
    written.push([name, (request.state ?? request.metadata) as JsonObject, Number(request.expectedRevision)]);
    revision += 1;
    return { ok: true, revision };
  };
  const backend = testBackend({
    runtimeKind,
    async projectOpen() {
      reads += 1;
      // The clone makes the stored values different objects from those in the change, so slots
      // must be compared by content.
      return { revision, document: { nodes: [{ id: 'n', data: structuredClone(data) }] } };
    },
    projectUpsertAsset: write('asset'),
    projectUpsertGenerationTask: write('task'),
  });
  const persist = createWebAsyncLifecycle();
  const change = (partial: JsonObject) => {
    // The stored data changes before the lifecycle is asked, so its first look already finds the
    // new values.
    Object.assign(data, partial);
    return persist(backend, { projectId: 'p', nodeId: 'n', nodeType: 'asset', partial });
  };
  return { persist, backend, change, written, reads: () => reads };
}

test('quick changes of a node are noted once, with what it shows in the end', async () => {
  const { change, written } = setUp();
  const answers = await Promise.all([
    change({ progress: 10 }),
    change({ progress: 20, slots: [{ id: 's' }] }),
  ]);
  // Both calls fall into the same rest period: progress 20 replaces 10, and one write goes out
  // against revision 4.
  assert.deepEqual(written, [['task', { taskId: 'n', nodeId: 'n', progress: 20, slots: [{ id: 's' }] }, 4]]);
  assert.deepEqual(answers, [
    { ok: true, revision: 5 },
    { ok: true, revision: 5 },
  ]);
  await change({ status: 'ready', frontViewUrl: 'front.png' });
  // This change touches both records: the asset is written at 5, and the task at the 6 which that
  // write returned.
  assert.deepEqual(
    written.slice(1).map(([name, , revision]) => [name, revision]),
    [
      ['asset', 5],
      ['task', 6],
    ],
  );
});

test('what the stored canvas never shows is not noted, and neither is what says nothing of the work', async () => {
  const { persist, backend, change, written, reads } = setUp({ status: 'idle' });
  const update = { projectId: 'p', nodeId: 'n', nodeType: 'image', partial: { status: 'ready' } };
  assert.deepEqual(await persist(backend, update), {
    ok: false,
    error: 'CANONICAL_NODE_UPDATE_NOT_OBSERVED',
  });
  // The update bypasses the data, which still says "idle", so all 40 looks are used up.
  assert.equal(reads(), 40);
  assert.deepEqual(await change({ label: 'x' }), { ok: false, error: 'NOT_ASYNC_LIFECYCLE' });
  const desktop = setUp({}, 'desktop');
  assert.deepEqual(await desktop.change({ status: 'ready' }), {
    ok: false,
    error: 'WEB_LIFECYCLE_UNAVAILABLE',
  });
  // The count is unchanged because a change of the label alone is refused before the project is
  // opened.
  assert.equal(reads(), 40);
  assert.deepEqual([written, desktop.reads()], [[], 0]);
});
