// Writes the records of a project's generations.
import { thrown } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { onNewestRevision } from '../../backend/on-newest-revision.ts';

/**
 * The authority's methods take different requests; never lets one type stand for them all, at the
 * price of a cast at the call.
 */
type Write = (request: never) => Promise<{ ok: boolean; revision?: number; error?: string }>;

export type LifecycleAuthority = Pick<
  LocalBackend,
  | 'projectGenerationCreate'
  | 'projectGenerationTransition'
  | 'projectGenerationStart'
  | 'projectGenerationFail'
  | 'projectGenerationFinalize'
  | 'projectAssetCreate'
  | 'projectAssetTransition'
  | 'projectReadModels'
  | 'projectDiagnostics'
>;

export interface PendingClipRun {
  readonly taskId: string;
  readonly runId: string;
  readonly assetId?: string;
  readonly queueId?: string;
  readonly serviceId?: string;
}

export interface LifecycleOptions {
  readonly authority: LifecycleAuthority;
  /** Tells the user that a task has ended. */
  readonly announce?: (notice: { kind: 'media'; projectId: string; taskId: string }) => unknown;
}

/**
 * A task in one of these states can still be taken up again. One that is recorded as failed or
 * completed drops out, and the clip is free for a new run.
 */
const UNSETTLED: readonly unknown[] = ['running', 'status_unknown', 'recoverable_error'];

export function createLifecycleClient({ authority, announce }: LifecycleOptions) {
  async function call(projectId: string, method: keyof LifecycleAuthority, fields: JsonObject) {
    // Taken off its object and called alone, so an authority's methods must work without this.
    const write = authority[method] as Write;
    // The revision comes from onNewestRevision and stands after the fields, so no field of that
    // name can replace it.
    const answer = await onNewestRevision(authority, projectId, (expectedRevision) =>
      write({ projectId, ...fields, expectedRevision } as never),
    );
    // A refused write becomes an exception, with the answer's own error if it has one. Callers
    // therefore never need to look at ok.
    if (!answer.ok) throw answer.error ? thrown(answer) : new Error('lifecycle_write_failed');
    return answer;
  }

  // The result of announce is dropped, not awaited: a slow notice does not hold up the write's
  // answer.
  const told = (projectId: string, taskId: string) => void announce?.({ kind: 'media', projectId, taskId });

  return Object.freeze({
    call,

    /** The run that a clip still waits for, also one that another window has begun. */
    async pendingClipRun(
      projectId: string,
      clipNodeId: string,
      canvasId: string | undefined,
    ): Promise<PendingClipRun | undefined> {
      const tasks = objectOf((await authority.projectReadModels({ projectId }))?.generation);
      // The prefix ends in ":run:", so clip "a" does not match a task of clip "ab". A task without
      // a run id is passed over too: a start that broke off between generationStart and the
      // transition that records comfySubmissionRunId is not found again.
      const found = Object.entries(tasks).find(([id, given]) => {
        const task = objectOf(given);
        return (
          id.startsWith(`node:${clipNodeId}:run:`) &&
          task.sourceNodeId === clipNodeId &&
          task.canvasId === canvasId &&
          UNSETTLED.includes(task.status) &&
          runOf(task) !== ''
        );
      });
      if (!found) return undefined;
      const [taskId, task] = [found[0], objectOf(found[1])];
      // Stored records are loosely typed, so each optional field is handed on only if it holds
      // text; otherwise its key is absent.
      const { queueId, comfyServiceId: serviceId, assetId } = task;
      return {
        taskId,
        runId: runOf(task),
        ...(isNonEmptyText(assetId) && { assetId }),
        ...(typeof queueId === 'string' && { queueId }),
        ...(typeof serviceId === 'string' && { serviceId }),
      };
    },

    generationCreate: (projectId: string, taskId: string, state: JsonObject) =>
      call(projectId, 'projectGenerationCreate', { taskId, state }),

    generationStart: (projectId: string, taskId: string, assetId: string, sourceNodeId: string) =>
      call(projectId, 'projectGenerationStart', { taskId, assetId, sourceNodeId, kind: 'video' }),

    fail: (projectId: string, taskId: string, assetId: string, error: string) =>
      call(projectId, 'projectGenerationFail', { taskId, assetId, error }),

    async generationTransition(projectId: string, taskId: string, status: string, state: JsonObject = {}) {
      const answer = await call(projectId, 'projectGenerationTransition', { taskId, status, state });
      // Told only after the write has succeeded, and only for a completed task; a failure recorded
      // through fail is not announced.
      if (status === 'completed') told(projectId, taskId);
      return answer;
    },

    assetCreate: (projectId: string, assetId: string, metadata: JsonObject) =>
      call(projectId, 'projectAssetCreate', { assetId, metadata }),

    assetTransition: (projectId: string, assetId: string, status: string, metadata: JsonObject = {}) =>
      call(projectId, 'projectAssetTransition', { assetId, status, metadata }),

    async finalize(
      projectId: string,
      taskId: string,
      assetId: string,
      state: JsonObject,
      metadata: JsonObject,
    ) {
      const fields = { taskId, assetId, state, metadata };
      const answer = await call(projectId, 'projectGenerationFinalize', fields);
      told(projectId, taskId);
      return answer;
    },
  });
}

/**
 * comfyRunId, which the end of a run records, goes before comfySubmissionRunId from its beginning.
 * With neither, the empty result tells pendingClipRun that there is no run to wait for.
 */
const runOf = ({ comfyRunId, comfySubmissionRunId }: JsonObject): string =>
  textOf(comfyRunId) || textOf(comfySubmissionRunId);
