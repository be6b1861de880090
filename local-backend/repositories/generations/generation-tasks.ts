// The record of each generation: begun, moved on step by step, and ended together with the asset that it makes.
import { randomUUID } from 'node:crypto';
import { isNonBlank, isNonEmptyText, objectOf } from '../../../config/contracts/json-values.ts';
import type { RecordedWrite, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { RECORD_ID } from '../assets/asset-records.ts';
import { readAssetRow, writeAssetRow } from '../assets/asset-rows.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite } from '../writes/revisioned-write.ts';
import { movedTask } from './task-moves.ts';
import { readTask, writeTask } from './task-rows.ts';

/**
 * The members are unknown because they arrive unchecked; each operation has to test or convert
 * what it uses.
 */
type Request<Members extends string> = { expectedRevision: unknown; taskId: unknown } & {
  [Member in Members]?: unknown;
};
type Answer = RecordedWrite | RevisionConflict;

/**
 * A queued task can fail but not finish, and one in status_unknown can finish but not fail.
 * Completed and failed are in neither list, so such a task must first be moved on by a transition.
 */
const FAILING_TASK: readonly unknown[] = [
  'queued',
  'running',
  'loading',
  'queue_paused',
  'recoverable_error',
];
/**
 * Ready is included for a task that was queued again after its asset had been finished.
 */
const FAILING_ASSET: readonly unknown[] = ['created', 'ready'];
const FINISHING_TASK: readonly unknown[] = ['running', 'loading', 'recoverable_error', 'status_unknown'];
/**
 * Only a created asset can be finished, so the same asset is not finished twice.
 */
const FINISHING_ASSET: readonly unknown[] = ['created'];

/** Replaces the whole record: what the new one leaves out is gone. */
export function upsertGenerationTask(
  store: ProjectStore,
  request: Request<'state'> & { action?: string; summary?: string },
): Answer {
  const { taskId, state, expectedRevision, action, summary } = request;
  // Any text that is not blank will do here, while creation demands a well-formed record id.
  if (!isNonBlank(taskId)) throw new Error('generation_task_id_invalid');
  return recordedWrite(store, expectedRevision, ({ now }) => {
    writeTask(store.image.db, taskId, objectOf(state), now);
    // An empty action or summary counts as not given, and the default from entryFor stands.
    return { ...entryFor(taskId, action || 'generation.upsert'), ...(summary && { summary }) };
  });
}

export function generationCreate(
  store: ProjectStore,
  { taskId, state, expectedRevision }: Request<'state'>,
): Answer {
  return recordedWrite(store, expectedRevision, ({ now }) => {
    const { db } = store.image;
    // Inside the write, so that a stale revision is answered as a conflict before the id is
    // judged.
    if (!isRecordId(taskId)) throw new Error('generation_task_id_invalid');
    if (readTask(db, taskId)) throw new Error('generation_task_already_exists');
    // Spread after the caller's state, so a state with status running still begins as queued, with
    // the time of this write.
    const own = { taskId, lifecycle: 'independent', status: 'queued', createdAt: now, updatedAt: now };
    writeTask(db, taskId, { ...objectOf(state), ...own }, now);
    return entryFor(taskId, 'generation.create');
  });
}

export function generationTransition(
  store: ProjectStore,
  { taskId, status, state, expectedRevision }: Request<'status' | 'state'>,
): Answer {
  return recordedWrite(store, expectedRevision, ({ now }) => {
    const { db } = store.image;
    // A blank id is not looked up and ends in the same error as an unknown one.
    const stored = isNonBlank(taskId) && readTask(db, taskId);
    if (!stored) throw new Error('generation_task_not_found');
    // Laid over the result of movedTask, so a state cannot give the task another id, lifecycle or
    // date of creation.
    const own = { taskId, lifecycle: 'independent', createdAt: stored.createdAt, updatedAt: now };
    writeTask(db, taskId, { ...movedTask(stored, status, objectOf(state)), ...own }, now);
    return entryFor(taskId, 'generation.transition');
  });
}

/** Begins a generation and the catalogue's record of the video that it will make. */
export function generationStart(
  store: ProjectStore,
  request: Request<'assetId' | 'sourceNodeId' | 'kind'>,
): Answer {
  // The default covers only an undefined kind; null stays null and is refused below.
  const { taskId, assetId, sourceNodeId, kind = 'video', expectedRevision } = request;
  return recordedWrite(store, expectedRevision, ({ now }) => {
    const { db } = store.image;
    const isValid = isRecordId(taskId) && isRecordId(assetId) && isNonEmptyText(sourceNodeId);
    if (!isValid || kind !== 'video') throw new Error('lifecycle_id_invalid');
    // Both ids must be free before either record is written, or the write could replace a record
    // that belongs to another generation.
    if (readTask(db, taskId) || readAssetRow(db, assetId)) {
      throw new Error('lifecycle_identity_already_exists');
    }
    // Shared by both records, so the task and its asset carry exactly the same times.
    const times = { createdAt: now, updatedAt: now };
    const task = {
      taskId,
      assetId,
      sourceNodeId,
      generationAttemptId: randomUUID(),
      status: 'queued',
      recoveryStage: 'not_submitted',
      lifecycle: 'independent',
      ...times,
    };
    // Created but not yet available, because there is no file so far. The label is the source
    // node's id until metadata brings another.
    const asset = {
      assetId,
      sourceNodeId,
      kind,
      label: sourceNodeId,
      available: false,
      hidden: false,
      lifecycle: 'independent',
      status: 'created',
      ...times,
    };
    writeTask(db, taskId, task, now);
    writeAssetRow(db, assetId, asset, now);
    const payload = { taskId, assetId, sourceNodeId };
    return { action: 'generation.start', summary: `开始生成任务 ${taskId}`, payload };
  });
}

export function generationFail(store: ProjectStore, request: Request<'assetId' | 'error'>): Answer {
  return recordedWrite(store, request.expectedRevision, ({ now }) => {
    const { taskId, assetId, task, asset } = pairOf(store.image.db, request, 'lifecycle_fail_target_missing');
    // Both records must be in a fitting state before either is touched.
    if (!FAILING_TASK.includes(task.status) || !FAILING_ASSET.includes(asset.status)) {
      throw new Error('lifecycle_fail_state_invalid');
    }
    // The error is stored as text: 404 becomes '404', and a missing one the empty string. The
    // remaining members of both records are kept.
    const failure = { status: 'failed', error: String(request.error ?? ''), updatedAt: now };
    writeTask(store.image.db, taskId, { ...task, ...failure }, now);
    writeAssetRow(store.image.db, assetId, { ...asset, ...failure }, now);
    return { action: 'generation.fail', summary: `生成任务失败 ${taskId}`, payload: { taskId, assetId } };
  });
}

export function generationFinalize(
  store: ProjectStore,
  request: Request<'assetId' | 'state' | 'metadata'>,
): Answer {
  return recordedWrite(store, request.expectedRevision, ({ now }) => {
    const { taskId, assetId, task, asset } = pairOf(
      store.image.db,
      request,
      'lifecycle_finalize_target_missing',
    );
    if (!FINISHING_TASK.includes(task.status) || !FINISHING_ASSET.includes(asset.status)) {
      throw new Error('lifecycle_finalize_state_invalid');
    }
    // The status comes after the caller's state, so whatever that says, the task ends as
    // completed.
    const finishedTask = { ...task, ...objectOf(request.state), status: 'completed', updatedAt: now };
    // Put back after the metadata, which may carry a date of its own: with createdAt 1 in the
    // metadata the asset still keeps the date of its start.
    const { createdAt } = asset;
    const finishedAsset = {
      ...asset,
      ...objectOf(request.metadata),
      status: 'ready',
      createdAt,
      updatedAt: now,
    };
    writeTask(store.image.db, taskId, finishedTask, now);
    writeAssetRow(store.image.db, assetId, finishedAsset, now);
    return { action: 'generation.finalize', summary: `完成生成任务 ${taskId}`, payload: { taskId, assetId } };
  });
}

/** The task and its asset, which end together. */
function pairOf(db: ProjectDatabase, { taskId, assetId }: Request<'assetId'>, missing: string) {
  // Each lookup gives false for a blank id, so blank and unknown ids end in the one error that the
  // caller chose.
  const task = isNonBlank(taskId) && readTask(db, taskId);
  const asset = isNonBlank(assetId) && readAssetRow(db, assetId);
  if (!task || !asset) throw new Error(missing);
  // The casts hold because both ids have passed the check for non-blank text above.
  return { taskId: taskId as string, assetId: assetId as string, task, asset };
}

function isRecordId(value: unknown): value is string {
  return typeof value === 'string' && RECORD_ID.test(value);
}

/**
 * The entry for operations that touch only the task; those that also write an asset build their
 * own, with both ids in the payload.
 */
function entryFor(taskId: string, action: string) {
  return { action, summary: `更新生成任务 ${taskId}`, payload: { taskId } };
}
