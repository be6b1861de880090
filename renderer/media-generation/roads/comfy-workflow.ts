// The road over ComfyUI: the run is checked, queued once, followed to its end, and its result written onto the canvas.
import type { ComfyRunRefusal } from '../../../config/contracts/comfy/run-requests.ts';
import {
  type GenerationRoad,
  markNotSubmitted,
  markSubmitted,
  pageUpdate,
  placeBeside,
} from '../executor/generation-run.ts';
import { untilAnswered } from '../executor/until-answered.ts';
import { blockingIssues, refusedRun } from '../failures/comfy-refusals.ts';
import { comfyWorkflowPreflightError } from '../failures/generation-errors.ts';
import { readNimbraRun } from '../nimbra/run-prompts.ts';
import { cancelComfyRun } from '../operations/cancel-operation.ts';
import { awaitComfyRun, comfyRunUpdate, promoteComfyRun } from './comfy-run.ts';
import { comfyRunRequest } from './comfy-run-request.ts';
import { promotedResult } from './promoted-result.ts';
import { queueComfyRun } from './queue-comfy-run.ts';

/**
 * Answers undefined for any other provider before the backend is asked for anything. Past that
 * point it either returns a result or throws. The state of the run is updated along the way, so it
 * still tells how far things got when a later step throws.
 */
export const comfyWorkflowRoad: GenerationRoad = async (run) => {
  const { backend, request, route, state } = run;
  if (route.providerId !== 'comfyui') return undefined;
  const { projectId, canvasId, node, kind, signal, onOperation } = request;
  const { comfyRunPreflight } = backend;
  onOperation?.(pageUpdate(node.id, 'preparation'));
  const given = await comfyRunRequest(run);
  const nimbra = await readNimbraRun(run, given);
  // The check sees the request as it was given. What nimbra writes comes only after the check has
  // passed, so a run with blocking issues throws before anything is written or marked as
  // submitted.
  const issues = blockingIssues(await comfyRunPreflight(given));
  if (issues.length > 0) throw comfyWorkflowPreflightError(issues);
  const asked = nimbra ? await nimbra.written(given) : given;

  // Marked before the call, because a call that fails on its way may still have queued the run.
  // The mark is taken back only for a refusal that proves otherwise.
  markSubmitted(run, route);
  // A clip may be asked for again: its task has one run.
  const queue = () => queueComfyRun(backend, asked);
  const queued = await (request.clip ? untilAnswered(queue) : queue());
  if (!queued.ok) {
    if (wasNotTaken(queued)) markNotSubmitted(state);
    throw refusedRun(queued);
  }
  const { runId, promptId } = queued;
  // Noted before the long wait, so that the run can still be named from the state if following it
  // throws.
  Object.assign(state, { runId, ...(promptId && { promptId }) });
  onOperation?.(comfyRunUpdate(runId));
  // ComfyUI may have had to start first: whoever cancelled meanwhile means this run.
  if (signal?.aborted) await cancelComfyRun({ projectId, canvasId }, runId, () => backend).catch(() => {});

  const followed = { backend, projectId, runId };
  // Throws for every end but success, so the settlement phase below is reached only with outputs
  // to bring in.
  const ended = await awaitComfyRun(followed);
  state.phase = 'settlement';
  onOperation?.(comfyRunUpdate(runId, 'committing'));
  const promoted = await promoteComfyRun(
    followed,
    placeBeside(request),
    request.clip && { attachClipId: node.id },
  );
  // A preview is handed on as it is, without the asset that promotedResult would describe.
  if ('preview' in promoted) {
    return { backend: 'comfyui-workflow', status: 'succeeded', runId, preview: promoted.preview };
  }
  return promotedResult(promoted, kind, { runId, promptId: ended.promptId });
};

/**
 * Only an explicit false counts: a refusal that leaves `submitted` out keeps the mark, unless its
 * error is the failed preflight.
 */
const wasNotTaken = ({ submitted, error }: ComfyRunRefusal): boolean =>
  submitted === false || error === 'comfy_preflight_failed';
