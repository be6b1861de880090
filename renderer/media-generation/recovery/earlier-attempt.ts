/*
 * What an earlier attempt of a node has left comes before anything new: a kept file, a task that a provider still works on,
 * a run whose end nobody has heard. Only an end that is proved lets a new generation begin.
 */
import { isForgottenRun, isTerminalRun } from '../../../config/contracts/comfy/comfy-run.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { keptOutputPathOfNode } from '../../../config/contracts/media/kept-output.ts';
import { dataOf, type NodeData, withData } from '../../../config/contracts/node-data/node-data.ts';
import { type GenerationRun, pageUpdate, placeBeside } from '../executor/generation-run.ts';
import { comfyRunExecutionError } from '../failures/generation-errors.ts';
import { isOutcomeUnknown } from '../failures/node-failure.ts';
import type { MediaGenerationResult } from '../generation-request.ts';
import { followCloudTask, isOver, type KnownCloudTask, takeUpCloudOrder } from '../roads/cloud-provider.ts';
import { codexOperationOf, recoverCodexImage } from '../roads/codex-image.ts';
import { awaitComfyRun, comfyRunUpdate, type FollowedRun, promoteComfyRun } from '../roads/comfy-run.ts';
import { isNativeEdit } from '../roads/native-action.ts';
import { promotedResult } from '../roads/promoted-result.ts';
import { importRetainedOutput } from './retained-output.ts';

type EarlierRun = Omit<GenerationRun, 'route'>;
type Recovered = Promise<MediaGenerationResult | undefined>;

const LOOK_MS = 1000;
/** A sound belongs to what its node said when it was asked for. */
const NODE_CHANGED = ['generated_output_basis_invalid', 'generated_output_recipe_changed'];
/** Each request is on record before the tool hears of it. */
const NEVER_BEGUN = 'CODEX_IMAGE_OPERATION_RECORD_UNAVAILABLE';
const NO_KEPT_FILE = 'media_recovery_preserved_file_unavailable';

export async function recoverEarlierAttempt(run: EarlierRun): Recovered {
  const path = keptOutputPathOfNode(run.request.node.data);
  const kept = path === undefined ? undefined : await recoverKeptOutput(run, path);
  if (kept) return kept;
  const data = dataOf(run.request.node);
  const { generationFailure: failure = {} } = data;
  // What the tools of this machine do repeats nothing that a model was asked for.
  if (!run.request.recoveryOnly && isNativeEdit(run.request)) return undefined;
  const ordered = await recoverCloudOrder(run);
  if (ordered) return ordered;
  if (failure.retryGeneration !== false) return undefined;
  if (failure.providerId === 'codex-cli-image') return recoverCodexOperation(run);
  if (failure.cloudTask) return recoverCloudTask(run, failure.cloudTask);
  if (!isOutcomeUnknown(data)) return undefined;
  const runId = failure.runId ?? failure.nodeFailure?.runId ?? (await awaitedRunOf(run));
  return runId ? recoverComfyRun(run, runId) : undefined;
}

/** The answer to a submission may be lost, but its run is on record before ComfyUI hears of it. */
async function awaitedRunOf({ backend, request }: EarlierRun): Promise<string | undefined> {
  const { projectId, node } = request;
  const listed = await backend.comfyRunList({ projectId, awaited: true });
  return listed?.runs.find(({ sourceNodeId }) => sourceNodeId === node.id)?.runId;
}

async function recoverKeptOutput(run: EarlierRun, path: string): Recovered {
  const { backend, request, state } = run;
  const { projectId, canvasId, node, kind, recoveryOnly, onOperation } = request;
  const told = { status: 'recoverable-output', recoverableOutputPath: path, retryGeneration: false };
  const failure: NonNullable<NodeData['generationFailure']> = dataOf(node).generationFailure ?? told;
  state.phase = 'settlement';
  state.retainedFailure = failure;
  onOperation?.(pageUpdate(node.id, 'committing'));
  try {
    const result = await importRetainedOutput(backend, projectId, node, kind, path, canvasId);
    const { status } = result;
    if (status === 'succeeded') return { ...result, status };
    const isOfTask = status === 'recovered-only' && (failure.cloudTask || failure.taskId);
    if (recoveryOnly || isOfTask) return { ...result, status: 'recovered' };
  } catch (error) {
    // A file that isn't there, or isn't the project's, was never kept.
    if (failureOf(error).code !== NO_KEPT_FILE) throw error;
  }
  forgetFailure(run);
  return undefined;
}

/** What was left of it has come to a node of its own: the one that was meant is still to be made. */
function forgetFailure({ request, state }: EarlierRun): void {
  request.node = withData(request.node, { generationFailure: undefined, errorMessage: undefined });
  delete state.retainedFailure;
  delete state.runId;
  state.phase = 'preparation';
}

async function recoverCodexOperation(run: EarlierRun): Recovered {
  const { backend, request, state } = run;
  const { projectId, node, recoveryOnly } = request;
  const { generationFailure: failure = {} } = dataOf(node);
  // The picture that the card shows has an operation too, and is no reason to make no other one.
  const operationId = failure.operationId || failure.nodeFailure?.operationId;
  if (!(operationId || (recoveryOnly && codexOperationOf(node)))) return undefined;
  state.retainedFailure = failure;
  try {
    return { ...(await recoverCodexImage(backend, projectId, node)), status: 'recovered' };
  } catch (error) {
    if (failureOf(error).code !== NEVER_BEGUN) throw error;
    forgetFailure(run);
    return undefined;
  }
}

/** It left, and its node never heard what became of it. An agent's placeholder stands for another order each time. */
async function recoverCloudOrder(run: EarlierRun): Recovered {
  const { backend, request, sourceNodeId } = run;
  const { projectId, canvasId = projectId, node } = request;
  if (request.operation === 'generate' && sourceNodeId === undefined) return undefined;
  if (!backend.offers('cloudOrders')) return undefined;
  const orders = await backend.cloudOrders({ projectId });
  const order = orders.find((each) => each.nodeId === node.id && each.canvasId === canvasId);
  return order && untilOver(run, () => takeUpCloudOrder(run, order));
}

async function recoverCloudTask(run: EarlierRun, cloudTask: JsonObject): Recovered {
  const { request } = run;
  request.onOperation?.(pageUpdate(request.node.id, 'model-inference'));
  return untilOver(run, () => followCloudTask(run, cloudTask as unknown as KnownCloudTask));
}

async function untilOver(run: EarlierRun, follow: () => Promise<MediaGenerationResult>): Recovered {
  try {
    return await follow();
  } catch (error) {
    // Whoever asks for a new picture gets one.
    if (run.request.recoveryOnly || !isOver(error)) throw error;
    delete run.state.cloudTask;
    delete run.state.taskId;
    return undefined;
  }
}

async function recoverComfyRun(earlier: EarlierRun, runId: string): Recovered {
  const { backend, request, state } = earlier;
  const { projectId, node, kind, recoveryOnly, onOperation } = request;
  const followed: FollowedRun = { backend, projectId, runId };
  const run = await backend.comfyRunWait({ projectId, runId, timeoutMs: LOOK_MS }).catch((error) => {
    if (failureOf(error).code !== 'comfy_run_not_found') throw error;
  });
  if (!run) return undefined;
  if (run.status !== 'succeeded') {
    // A ComfyUI that was restarted since makes nothing of it any more.
    const isEnded = isTerminalRun(run) || isForgottenRun(run);
    if (isEnded && !recoveryOnly) return undefined;
    // Nobody knows where it is: only ComfyUI can prove that it will not come.
    if (isEnded || run.status === 'unknown') throw comfyRunExecutionError(run);
    state.phase = 'submitted';
    state.runId = runId;
    onOperation?.(comfyRunUpdate(runId));
    await awaitComfyRun(followed);
  }
  Object.assign(state, { phase: 'settlement', runId });
  onOperation?.(comfyRunUpdate(runId, 'committing'));
  const place = placeBeside(request);
  const promoted = await promoteComfyRun(followed, place).catch((error) => {
    if (!NODE_CHANGED.includes(failureOf(error).code)) throw error;
    return promoteComfyRun(followed, place, { preserveSource: true });
  });
  if ('preview' in promoted) return undefined;
  const isHere = promoted.outputs.some(({ nodeId }) => nodeId === node.id);
  if (run.outputBinding === 'replace-source' && !isHere && !recoveryOnly) {
    forgetFailure(earlier);
    return undefined;
  }
  const identity = { runId, ...(run.promptId && { promptId: run.promptId }) };
  return { ...promotedResult(promoted, kind, identity), status: 'recovered' };
}
