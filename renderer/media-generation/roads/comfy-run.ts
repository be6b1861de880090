// Follows a run on ComfyUI to its end and brings its results onto the canvas, whoever has started it.

import type { Point } from '../../../config/contracts/canvas-document.ts';
import {
  type ComfyRunReceipt,
  isForgottenRun,
  isTerminalRun,
} from '../../../config/contracts/comfy/comfy-run.ts';
import type {
  ComfyOutputsPromoted,
  ComfySoundPreview,
  OutputPromotion,
} from '../../../config/contracts/comfy/run-requests.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import { DEFAULT_LONG_MEDIA_TIMEOUT_MS } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { untilAnswered } from '../executor/until-answered.ts';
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
/** As the server has it for a ComfyUI that it started itself. */
const EXITED = { exceptionType: 'ComfyRuntimeExited', exceptionMessage: '' };

/** A run as its node shows it; its queue, percentage and end come from the list of what is at work. */
export const comfyRunUpdate = (runId: string, stage = 'comfy-submitted'): MediaOperationUpdate => ({
  operationId: comfyOperationId(runId),
  status: 'running',
  stage,
  progress: 0,
  indeterminate: true,
  cancelable: stage === 'comfy-submitted',
});

/** Answers a run that has succeeded, and throws for any other end. */
export async function awaitComfyRun(
  { backend, projectId, runId }: FollowedRun,
  timeoutMs = DEFAULT_LONG_MEDIA_TIMEOUT_MS,
): Promise<ComfyRunReceipt> {
  const { comfyRunWait } = backend;
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const left = Math.max(0, deadline - Date.now());
    const asked = { projectId, runId, timeoutMs: Math.min(SLICE_MS, left) };
    const run = await untilAnswered(() => comfyRunWait(asked)).catch((error) => {
      if (failureOf(error).code === 'comfy_run_not_found') throw error;
      throw Object.assign(comfyRunExecutionError({ projectId, runId, status: 'unknown' }), { cause: error });
    });
    if (run.status === 'succeeded') return run;
    if (isForgottenRun(run)) throw comfyRunExecutionError({ ...run, status: 'failed', failure: EXITED });
    if (isTerminalRun(run) || left === 0) throw comfyRunExecutionError(run);
  }
}

/** Repeated while others edit the canvas: the same run always settles under the same names. */
export async function promoteComfyRun(
  { backend, projectId, runId }: FollowedRun,
  position: Point,
  /** The clip that the film belongs into; and whether the node keeps the sound that it has. */
  more: Pick<OutputPromotion, 'attachClipId' | 'preserveSource'> = {},
): Promise<ComfyOutputsPromoted | ComfySoundPreview> {
  const { comfyOutputPromote } = backend;
  const promote = () => comfyOutputPromote({ projectId, runId, position, ...more });
  // The server reads the project by itself.
  return onNewest(
    () => {},
    () => untilAnswered(promote),
  );
}
