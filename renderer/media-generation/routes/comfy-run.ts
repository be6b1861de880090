// Follows a run on ComfyUI to its end and brings its results onto the canvas, whoever has started it.

import type { Point } from '../../../config/contracts/canvas-document.ts';
import { type ComfyRunReceipt, isTerminalRun } from '../../../config/contracts/comfy/comfy-run.ts';
import type {
  ComfyOutputsPromoted,
  ComfySoundPreview,
} from '../../../config/contracts/comfy/run-requests.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { DEFAULT_LONG_MEDIA_TIMEOUT_MS } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { pause, withRevisionRetries } from '../executor/revision-retries.ts';
import { comfyRunExecutionError } from '../failures/generation-errors.ts';
import type { MediaOperationUpdate } from '../generation-request.ts';
import { comfyOperationId } from '../operations/cancel-operation.ts';

export interface FollowedRun {
  readonly backend: LocalBackend;
  readonly projectId: string;
  readonly runId: string;
}

/** Requests that last longer are cut off on their way. */
const SLICE_MS = 120_000;
/** The server may be restarting. */
const MOST_LOST_ANSWERS = 5;
const REST_MS = 2000;

/** A run as its node shows it; its queue, percentage and end come from the list of what is at work. */
export const comfyRunUpdate = (runId: string, stage = 'comfy-submitted'): MediaOperationUpdate => ({
  ...{ operationId: comfyOperationId(runId), status: 'running', stage, progress: 0, indeterminate: true },
  cancelable: stage === 'comfy-submitted',
});

/** Answers a run that has succeeded, and throws for any other end. */
export async function awaitComfyRun(
  { backend, projectId, runId }: FollowedRun,
  timeoutMs = DEFAULT_LONG_MEDIA_TIMEOUT_MS,
): Promise<ComfyRunReceipt> {
  const { comfyRunWait } = backend;
  if (!comfyRunWait) throw failure('COMFY_RUN_AUTHORITY_UNAVAILABLE');
  const deadline = Date.now() + timeoutMs;
  let lostAnswers = 0;
  for (;;) {
    const left = Math.max(0, deadline - Date.now());
    let run: ComfyRunReceipt | undefined;
    try {
      run = await comfyRunWait({ projectId, runId, timeoutMs: Math.min(SLICE_MS, left) });
      lostAnswers = 0;
    } catch (error) {
      if (failureOf(error).code === 'comfy_run_not_found') throw error;
      lostAnswers += 1;
      if (lostAnswers < MOST_LOST_ANSWERS && left > 0) await pause(REST_MS);
    }
    if (run?.status === 'succeeded') return run;
    const isOver = left === 0 || lostAnswers >= MOST_LOST_ANSWERS;
    if ((run && isTerminalRun(run)) || isOver) {
      throw comfyRunExecutionError(run ?? { projectId, runId, status: 'unknown' });
    }
  }
}

/** Repeated while others edit the canvas: the same run always settles under the same names. */
export async function promoteComfyRun(
  { backend, projectId, runId }: FollowedRun,
  position: Point,
): Promise<ComfyOutputsPromoted | ComfySoundPreview> {
  const { comfyOutputPromote } = backend;
  if (!comfyOutputPromote) throw failure('COMFY_OUTPUT_AUTHORITY_UNAVAILABLE');
  return withRevisionRetries(() => comfyOutputPromote({ projectId, runId, position }));
}
