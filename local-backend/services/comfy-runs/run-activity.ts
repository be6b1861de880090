// Shows each run on this machine among the models at work there, with a way to cancel it.
import {
  type ComfyRunReceipt,
  isLongAgo,
  isLongLostRun,
  isTerminalRun,
} from '../../../config/contracts/comfy/comfy-run.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { FinishedStatus } from '../../../config/contracts/models/inference-activity.ts';
import { COMFY_ROUTE } from '../../inference/inference-task.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
import { comfyRunActivityTelemetry, comfyRunExecutionDetails } from './run-details.ts';
import type { ComfyRunTelemetry } from './run-telemetry.ts';

export type RunActivity = ReturnType<typeof createRunActivity>;

const LABEL = '本地媒体生成';
export const taskOf = (runId: string) => `comfy:${runId}`;

export function createRunActivity(
  activity: LocalInferenceActivity,
  cancel: (run: ComfyRunReceipt) => Promise<unknown>,
) {
  /** Since when ComfyUI has told nothing of a run. */
  const silent = new Map<string, number>();
  const isLongSilent = (runId: string) => isLongAgo(silent.get(runId) ?? Date.now());

  return Object.freeze({
    show(run: ComfyRunReceipt, telemetry?: ComfyRunTelemetry): void {
      const taskId = taskOf(run.runId);
      if (isTerminalRun(run)) {
        activity.finish(taskId, run.status as FinishedStatus);
        return;
      }
      // Nobody could take it off the list: ComfyUI has nothing left to cancel.
      if (isLongLostRun(run) || isLongSilent(run.runId)) {
        activity.finish(taskId, run.status === 'cancelling' ? 'cancelled' : 'failed');
        return;
      }
      const { projectId, sourceNodeId, runId, status } = run;
      const executionDetails = comfyRunExecutionDetails(run, telemetry);
      activity.begin(
        {
          taskId,
          projectId,
          sourceNodeId,
          runId,
          kind: 'media',
          route: COMFY_ROUTE,
          label: executionDetails?.modelLabel ?? LABEL,
        },
        () => cancel(run),
      );
      activity.update(taskId, {
        status,
        observationLost: status === 'unknown',
        ...(executionDetails && { executionDetails, label: executionDetails.modelLabel }),
      });
    },
    progress(telemetry: ComfyRunTelemetry, nodeClasses: ReadonlyMap<string, string>) {
      const executionTelemetry = comfyRunActivityTelemetry(telemetry, nodeClasses);
      activity.update(taskOf(telemetry.runId), { executionTelemetry });
      return executionTelemetry;
    },
    lose(runId: string): void {
      if (!silent.has(runId)) silent.set(runId, Date.now());
      activity.update(taskOf(runId), { observationLost: true });
    },
    hear(runId: string): void {
      silent.delete(runId);
    },
    /** As far as the list tells: their records may say more, or be gone. */
    shown: () =>
      activity
        .snapshot()
        .tasks.filter(({ route, runId }) => route === COMFY_ROUTE && runId)
        .map(({ projectId, runId }) => ({ projectId: textOf(projectId), runId: textOf(runId) })),
    drop(runId: string): void {
      activity.finish(taskOf(runId), 'failed');
    },
    /** Nobody in this process can cancel it any more. */
    abandon(runId: string): void {
      activity.update(taskOf(runId), { observationLost: true, cancel: undefined });
    },
  });
}
