/*
 * Drives the generation operations against a test project and reads the stored records back. The
 * helpers supply a task, an asset and the current revision, so each case states only what differs.
 * Accepted steps are checked by the task they leave, refused ones by their error code and by the
 * unchanged contents of the project. The steps within a test build on each other, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { getAsset } from '../assets/asset-records.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { canvas, contentsOf, openTestProject, textNode } from '../database/test-project.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  generationCreate,
  generationFail,
  generationFinalize,
  generationStart,
  generationTransition,
  upsertGenerationTask,
} from './generation-tasks.ts';
import { readTask } from './task-rows.ts';

/**
 * With never as its request, the type accepts operations whose requests differ; the helper casts
 * its request to match.
 */
type Operation = (store: ProjectStore, request: never) => { ok: boolean };

function openGenerations(context: TestContext) {
  const shot = { ...textNode('shot', { status: 'idle', slots: [] }), type: 'image' };
  const store = openTestProject(context, canvas(shot));
  const run = (operation: Operation, request: object) => {
    // Taken just before the call, so a case fails for its own reason and not for a stale revision.
    const { revision } = readSnapshot(store)!;
    const answer = operation(store, {
      taskId: 't',
      assetId: 'v',
      expectedRevision: revision,
      ...request,
    } as never);
    assert.equal(answer.ok, true);
    // Always the task t, even if the request named another one.
    return readTask(store.image.db, 't')!;
  };
  /** A refusal leaves no trace. */
  const refuses = (operation: Operation, request: object, code: string) => {
    // Compares the whole contents, so a half-finished write to either record would show.
    const before = contentsOf(store);
    assert.throws(() => run(operation, request), { message: code });
    assert.deepEqual(contentsOf(store), before);
  };
  return {
    store,
    run,
    refuses,
    moveTo: (status: string, state = {}) => run(generationTransition, { status, state }),
  };
}

test('a generation and its asset begin and end together', (context) => {
  const { store, run, refuses } = openGenerations(context);
  const start = { sourceNodeId: 'shot' };
  const task = run(generationStart, start);
  assert.deepEqual([task.status, task.recoveryStage, task.assetId], ['queued', 'not_submitted', 'v']);
  assert.deepEqual([getAsset(store, 'v')?.status, getAsset(store, 'v')?.available], ['created', false]);
  // The task id u is free, but the asset v is taken, and one of the two is enough.
  refuses(generationStart, { ...start, taskId: 'u' }, 'lifecycle_identity_already_exists');
  // Both ids are new and well formed here, so only the kind can be what is refused.
  refuses(generationStart, { taskId: 'u', assetId: 'w', kind: 'image', ...start }, 'lifecycle_id_invalid');
  refuses(generationFinalize, {}, 'lifecycle_finalize_state_invalid');
  refuses(generationFail, { assetId: 'w' }, 'lifecycle_fail_target_missing');

  run(generationTransition, { status: 'running' });
  // The date and the status are there to be overruled: the asset must end as ready with its first
  // date, while the url is kept.
  const metadata = { url: 'file:///v.mp4', createdAt: 1, status: 'failed' };
  assert.equal(run(generationFinalize, { state: { progress: 100 }, metadata }).status, 'completed');
  const asset = getAsset(store, 'v')!;
  assert.deepEqual([asset.status, asset.url, asset.createdAt], ['ready', metadata.url, task.createdAt]);
  refuses(generationFinalize, {}, 'lifecycle_finalize_state_invalid');

  // Queued again, the task can fail although its asset is ready by now, and both records take the
  // error as text.
  run(generationTransition, { status: 'queued' });
  assert.equal(run(generationFail, { error: 404 }).error, '404');
  assert.deepEqual([getAsset(store, 'v')?.status, getAsset(store, 'v')?.error], ['failed', '404']);
});

test('a task moves only where its run allows', (context) => {
  const { run, refuses, moveTo } = openGenerations(context);
  const refusesMove = (status: unknown) =>
    refuses(generationTransition, { status }, 'generation_transition_invalid');
  // The status in the state loses to queued, which the refusal of a move to queued and the later
  // move to running bear out. Other members, such as canvasId, are kept.
  const { createdAt } = run(generationCreate, { state: { status: 'running', canvasId: 'film' } });
  for (const status of ['queued', 'completed', 'unheard', null]) refusesMove(status);
  moveTo('running');
  const done = moveTo('completed', { createdAt: 1, lifecycle: 'projection' });
  assert.deepEqual(
    [done.recoveryStage, done.createdAt, done.lifecycle, done.canvasId],
    ['materialized', createdAt, 'independent', 'film'],
  );
  refusesMove('running');
  // Going back to the queue does not reset the recovery stage.
  assert.equal(moveTo('queued').recoveryStage, 'materialized');

  // The upsert replaces the whole record, so what creation had set is gone, and the move to
  // running that was allowed before is now refused.
  run(upsertGenerationTask, { state: { status: 'queued' } });
  refusesMove('running');
  refuses(generationTransition, { taskId: 'gone', status: 'running' }, 'generation_task_not_found');
  // The canvas node shot already has a task under this id, although no operation created one.
  refuses(generationCreate, { taskId: 'node:shot' }, 'generation_task_already_exists');
  refuses(generationTransition, { taskId: 'node:shot', status: 'queued' }, 'generation_transition_invalid');
});

test('a run that was submitted can always be found again', (context) => {
  const { run, refuses, moveTo } = openGenerations(context);
  run(generationCreate, {});
  const unknown = (state: object) => ({ status: 'status_unknown', state });
  refuses(generationTransition, unknown({}), 'generation_unknown_locator_required');
  // The first one that is set decides.
  refuses(
    generationTransition,
    unknown({ queueId: ' ', comfyRunId: 'r' }),
    'generation_unknown_locator_required',
  );
  assert.equal(moveTo('status_unknown', { comfyRunId: 'r' }).recoveryStage, 'status_unknown');
  // Another value, an empty one and null are all refused: once stored, the locator can be neither
  // changed nor cleared.
  for (const comfyRunId of ['s', '', null]) {
    refuses(
      generationTransition,
      { status: 'running', state: { comfyRunId } },
      'generation_locator_rewrite_forbidden',
    );
  }
  // A second kind of locator may still be added beside the first.
  assert.equal(moveTo('running', { cloudTaskId: 'c' }).comfyRunId, 'r');
});

test('a stale basis is answered before the id is looked at', (context) => {
  const { store } = openGenerations(context);
  // Both the id and the revision are wrong here. The conflict wins because creation looks at the
  // id only inside the write.
  const stale = generationCreate(store, { taskId: '-', expectedRevision: '1' });
  assert.equal(!stale.ok && stale.error, 'revision_conflict');
  // The upsert checks its id before the write begins, so here the id is reported whatever the
  // revision.
  const blank = () => upsertGenerationTask(store, { taskId: ' ', expectedRevision: 0 });
  assert.throws(blank, { message: 'generation_task_id_invalid' });
});
