// What came of media that were ordered before a window closed. The workspace brings them to their cards by itself; here an
// action finds its own again, and nothing is ordered for it. Where two orders could be meant, nobody guesses.

import { type AgentAction, begunAt } from '../../../config/contracts/agents/run-records.ts';
import { type ComfyRunReceipt, isForgottenRun } from '../../../config/contracts/comfy/comfy-run.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LedgerEntry } from '../../../config/contracts/project-answers.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { hasPendingCloudTask } from '../../media-generation/failures/node-failure.ts';
import { promotedResult } from '../../media-generation/roads/promoted-result.ts';
import type { ActionStep } from './action-record.ts';

/**
 * The captured group is used again as the kind of media: video.generate gives video.
 */
const MADE = /^(image|video|audio|3d)\.generate$/;
const CODEX = 'codex-cli-native-image';
const PROVIDER = 'provider-direct';

export const isMediaOrder = (method: string): boolean => MADE.test(method);

/** Nothing for what nobody knows; 'under-way' for what is still to come. */
export async function outcomeOfOrder(
  backend: LocalBackend,
  action: AgentAction,
  entries: readonly LedgerEntry[],
): Promise<ActionStep | 'under-way' | undefined> {
  // An action without a canvas belongs to the one that bears its project's id; runs are read by
  // the same rule below.
  const { actionId, projectId, canvasId = projectId, method } = action;
  const createdAt = begunAt(action);
  // An entry can bear the action's id without naming a card, so only one that also has a media
  // node will do. That card takes precedence over the source node in the parameters.
  const own = entries
    .map(({ payload }) => objectOf(payload))
    .find((payload) => payload.actionId === actionId && payload.mediaNodeId !== undefined);
  const nodeId = own?.mediaNodeId ?? objectOf(action.params).sourceNodeId;
  if (!isNonEmptyText(nodeId)) return undefined;
  // Needs a method that isMediaOrder accepts; for another one exec gives null and the index
  // throws.
  const kind = MADE.exec(method)![1]!;

  const listed = (await backend.comfyRunList({ projectId }))?.runs ?? [];
  // A run has to be for the same card and canvas and no older than the action. One without a time
  // counts as 0 and drops out.
  const runs = listed.filter(
    (run) =>
      run.sourceNodeId === nodeId &&
      (run.canvasId ?? projectId) === canvasId &&
      (run.createdAt ?? 0) >= createdAt,
  );
  // Imports onto the card are candidates of their own unless they belong to a run. They are
  // compared with the whole list, not just with the runs that passed the filter: the late import
  // of an earlier run would otherwise pass for a result of this order.
  const landed = entries.flatMap((entry) => {
    const placement = listOf(objectOf(entry.payload).placements).find(
      (each): each is JsonObject => isObject(each) && each.nodeId === nodeId,
    );
    const isLater = entry.action === 'asset.import.batch' && entry.createdAt >= createdAt;
    // It speaks for itself.
    const isOfRun = listed.some(({ runId }) => runId === objectOf(entry.payload).runId);
    return placement && isLater && !isOfRun ? [{ entry, placement }] : [];
  });
  // A single candidate is taken, but two can't be told apart: one run and one import that belongs
  // to no listed run make 2, and the outcome stays open.
  if (runs.length + landed.length > 1) return undefined;
  const [run] = runs;
  if (run) return outcomeOfRun(run, kind, nodeId);
  const [found] = landed;
  if (found) return landedStep(await assetNamed(backend, projectId, found.placement), nodeId, found);
  // Without a candidate, the order is still to come only if its card exists and either a cloud
  // order for this canvas or a pending task on the node vouches for it.
  const opened = await backend.projectOpen({ projectId, canvasId });
  const node = opened?.document.nodes.find(({ id }) => id === nodeId);
  const orders = backend.offers('cloudOrders') ? await backend.cloudOrders({ projectId }) : [];
  const isOrdered = orders.some((order) => order.nodeId === nodeId && order.canvasId === canvasId);
  return node && (isOrdered || hasPendingCloudTask(dataOf(node))) ? 'under-way' : undefined;
}

function outcomeOfRun(
  run: ComfyRunReceipt,
  kind: string,
  nodeId: string,
): ActionStep | 'under-way' | undefined {
  const {
    runId,
    promptId,
    status,
    materializedOutputs = [],
    outputPromotionFailure,
    outputUnavailable,
  } = run;
  // Comes before the look at the outputs, so a run that failed or was cancelled ends the action as
  // failed even if it has some.
  if (status === 'failed' || status === 'cancelled') {
    const error = {
      code: 'MEDIA_RUN_ENDED',
      message: run.error || `The run has ${status}. Nothing was made.`,
    };
    return { status: 'failed', canonicalState: 'failed', error };
  }
  if (materializedOutputs.length > 0) {
    const identity = { runId, ...(promptId && { promptId }) };
    return made(promotedResult({ outputs: materializedOutputs, run }, kind, identity), nodeId);
  }
  // ComfyUI may have forgotten it, and a result that can't be written waits for a person.
  const isLost = isForgottenRun(run) || outputPromotionFailure || outputUnavailable;
  // A run that has succeeded but put nothing down yet is under way as well, not done.
  return isLost ? undefined : 'under-way';
}

async function assetNamed(
  backend: LocalBackend,
  projectId: string,
  { assetId }: JsonObject,
): Promise<JsonObject> {
  const { assets = {} } = (await backend.projectReadModels({ projectId })) ?? {};
  return objectOf(assets[String(assetId)]);
}

function landedStep(
  { provenance, artifactPath: outputPath }: JsonObject,
  sourceNodeId: string,
  { entry, placement }: { entry: LedgerEntry; placement: JsonObject },
): ActionStep | undefined {
  const { source } = objectOf(provenance);
  // Its proof names the turn that drew it.
  if (source === CODEX || !outputPath) return undefined;
  const { assetId, nodeId, sha256, size } = placement;
  const { id: ledgerId, revision: canonicalRevision } = entry;
  const backend = source === PROVIDER ? PROVIDER : 'model-adapter';
  const proof = { ledgerId, canonicalRevision, historyRef: `project-ledger:${ledgerId}` };
  return made(
    { backend, status: 'succeeded', assetId, nodeId, outputPath, sha256, size, ...proof },
    sourceNodeId,
  );
}

/**
 * Without a history reference nothing shows that the result reached the canvas, so it counts as
 * unknown. The order of the spread matters: result may replace ok and recovery, but not
 * placedOnCanvas or sourceNodeId.
 */
function made(result: object, sourceNodeId: string): ActionStep | undefined {
  const { historyRef, canonicalRevision } = result as JsonObject;
  if (!isNonEmptyText(historyRef)) return undefined;
  // The key error is set although it's undefined, so this step, spread over an object, also
  // replaces an error that stood there.
  return {
    status: 'succeeded',
    canonicalState: 'completed',
    result: { ok: true, recovery: true, ...result, placedOnCanvas: true, sourceNodeId },
    surfaceHistoryRef: historyRef,
    surfaceCanonicalRevision: Number(canonicalRevision),
    error: undefined,
  };
}
