// The clips of a canvas are generated once each, whoever asks again: also after a restart, and when the answer was a refusal.
import { comfyClipRunId } from '../../../config/contracts/comfy/comfy-clip-run-identity.ts';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { ComfyRunRepository } from './run-repository.ts';

const UNREAD = /^comfy_(?:code|nodes)_unread$/;

export function createClipSubmissions(
  runRepository: ComfyRunRepository,
  queueRun: (request: JsonObject, runId: string) => Promise<JsonObject>,
) {
  // Holds the submissions under way in this process, by run id; what outlasts them is the receipt
  // in the repository.
  const submissions = new Map<string, Promise<JsonObject>>();

  async function queueClip(request: JsonObject): Promise<JsonObject> {
    const projectId = projectIdFrom(request);
    const { clipTaskId, sourceNodeId, canvasId } = request;
    // Ties the task to its node: for node "n1" the id has to begin with "node:n1:run:".
    if (!isNonEmptyText(sourceNodeId) || !textOf(clipTaskId).startsWith(`node:${sourceNodeId}:run:`)) {
      throw new Error('comfy_clip_task_id_invalid');
    }
    // Derived from project and task alone, so asking again for the same clip leads to the same
    // receipt.
    const runId = comfyClipRunId(projectId, textOf(clipTaskId));
    // Starting ComfyUI may take minutes: who asks for the same clip meanwhile gets what became of it.
    while (submissions.has(runId)) await submissions.get(runId)?.catch(() => {});
    // Nothing is awaited between the end of the loop above and `submissions.set` below, so two
    // callers can't both start this clip. Looking for a receipt and queueing happen inside one
    // callback, in that order.
    const submission = runRepository.withClipSubmission(runId, async () => {
      const known = await runRepository.get(projectId, runId).catch((error) => {
        // Only a receipt that doesn't exist permits a new run. After any other error the clip
        // might already be queued, so the error goes to the caller.
        if (failureOf(error).code !== 'comfy_run_not_found') throw error;
        return undefined;
      });
      if (known) {
        const isSame =
          known.clipTaskId === clipTaskId &&
          known.sourceNodeId === sourceNodeId &&
          known.canvasId === canvasId;
        // The id alone isn't trusted to mean the same request: a receipt for another node or
        // canvas is an error, not an answer.
        if (!isSame) throw new Error('comfy_clip_run_identity_mismatch');
        // A stored refusal is given back as it was; any other receipt, finished or not, is
        // reported as the accepted run.
        return known.submissionPhase === 'rejected' && known.rejection
          ? known.rejection
          : { ok: true, ...known };
      }
      const answer = await queueRun(request, runId);
      const isRefused = answer.submitted === false || answer.error === 'comfy_preflight_failed';
      // Its user reads it, and asks again.
      const isUnread = UNREAD.test(textOf(answer.code));
      // A refusal is stored only if the run wasn't submitted. `comfy_preflight_failed` is
      // remembered, while `comfy_code_unread` isn't, because the same clip must be able to run
      // once the code was read.
      if (answer.ok === false && isRefused && !isUnread) {
        await rememberRejection({ projectId, runId, sourceNodeId, canvasId, clipTaskId }, answer);
      }
      return answer;
    });
    submissions.set(runId, submission);
    // Removed after failure too, or the waiters in the loop would go round forever on a settled
    // promise.
    return submission.finally(() => submissions.delete(runId));
  }

  /** A repeated submission gets the same answer. */
  async function rememberRejection(identity: JsonObject, rejection: JsonObject): Promise<void> {
    const { projectId, runId } = identity as { projectId: string; runId: string };
    const now = Date.now();
    const rejected = {
      submissionPhase: 'rejected' as const,
      status: 'failed' as const,
      error: textOf(rejection.code) || textOf(rejection.error),
      rejection,
      outputs: [],
      updatedAt: now,
    };
    // Queueing may have stored a receipt before it was refused, so both cases occur: create one or
    // update it.
    const isStored = await runRepository.get(projectId, runId).then(
      () => true,
      () => false,
    );
    if (!isStored) {
      await runRepository.create(projectId, {
        ...({ schemaVersion: 1, ...identity, createdAt: now } as unknown as ComfyRunReceipt),
        ...rejected,
      });
      return;
    }
    await runRepository.update(projectId, runId, (stored) => {
      // Checked inside the update, against the receipt as stored then. Past "prepared", or with a
      // `promptId`, the run was accepted, and a refusal mustn't overwrite it.
      if (stored.submissionPhase !== 'prepared' || stored.promptId)
        throw new Error('comfy_run_already_accepted');
      return { ...stored, ...rejected };
    });
  }

  return queueClip;
}
