// The road over this machine's own media tools: no model is needed, and the result lands beside its source.
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type {
  MediaTransformOperation,
  MediaTransformRequest,
  MediaTransformResult,
} from '../../../config/contracts/media/media-transform.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { imageActionSourceAssetId } from '../../media-actions/edits/action-source.ts';
import { isNativeMediaActionRequest } from '../../media-actions/registry/native-execution.ts';
import { routeCanEdit } from '../../media-actions/workflows/media-product-bundles.ts';
import { pause } from '../../persistence/pause.ts';
import { type GenerationRun, markSubmitted, placeBeside } from '../executor/generation-run.ts';
import { untilAnswered } from '../executor/until-answered.ts';
import type { MediaGenerationRequest, MediaGenerationResult } from '../generation-request.ts';
import { nativeOperationUpdate } from '../operations/cancel-operation.ts';

/**
 * The route is read from the request instead, where it may be absent.
 */
export type NativeActionRun = Omit<GenerationRun, 'route'>;

/**
 * The pause comes on top of the time that each status call takes, so looks are at least this far
 * apart.
 */
const LOOK_MS = 180;
/** Its node holds what is to be shown. */
const WITHOUT_SOURCE = 'video.draw-animation';

export async function runNativeAction(
  run: NativeActionRun,
  actionId: string,
  settings: JsonObject,
): Promise<MediaGenerationResult> {
  const { backend, request, sourceNodeId, agentScope } = run;
  const { projectId, canvasId, route } = request;
  const assetId = sourceAssetOf(run);
  // The source node is needed in every case, the asset in all but one. This throws before the run
  // is marked as submitted, so a missing source leaves no trace of a started run.
  if (!sourceNodeId || !(assetId || actionId === WITHOUT_SOURCE)) {
    throw failure('MEDIA_SOURCE_ASSET_REQUIRED');
  }
  markSubmitted(run, route);
  // An empty asset id is left out of the request altogether, and `byAgent` appears only when an
  // agent asked.
  const asked: MediaTransformRequest = {
    projectId,
    canvasId,
    sourceNodeId,
    actionId,
    settings,
    position: placeBeside(request),
    ...(assetId && { assetId }),
    ...(agentScope.agentRequestId && { byAgent: true }),
  };
  const result = await transformed(run, backend, asked);
  const { nodeId, outputPath, revision, ledgerId } = result;
  return {
    backend: 'native-runtime',
    status: 'succeeded',
    assetId: result.assetId,
    nodeId,
    outputPath,
    canonicalRevision: revision,
    ledgerId,
    historyRef: `project-ledger:${ledgerId}`,
    response: result,
  };
}

/** Whether a request needs no model. Throws for settings that can't be used. */
export const isNativeEdit = ({ kind, operation, node, route }: MediaGenerationRequest): boolean =>
  isNativeMediaActionRequest(kind, operation, dataOf(node), routeCanEdit(route), route !== undefined);

/**
 * A sound is worked on as it stands, so its own asset comes first; other kinds but images prefer
 * the source. With assetId 'a' and sourceAssetId 's', audio gives 'a' and video gives 's'. Empty
 * ids are passed over, and an empty string means that there is none.
 */
function sourceAssetOf({ request: { node, kind } }: NativeActionRun): string {
  if (kind === 'image') return imageActionSourceAssetId(node);
  const { assetId, sourceAssetId } = dataOf(node);
  return (kind === 'audio' ? assetId || node.assetId || sourceAssetId : sourceAssetId || assetId) ?? '';
}

async function transformed(
  run: NativeActionRun,
  backend: LocalBackend,
  asked: MediaTransformRequest,
): Promise<MediaTransformResult> {
  // Both calls are needed, since a started operation can only be followed by its status. Otherwise
  // a single call answers with the finished result; on that way no operation id is noted, no
  // progress is told and the signal isn't looked at.
  if (backend.offers('mediaTransformStart', 'mediaTransformStatus')) {
    const { operation } = await backend.mediaTransformStart(asked);
    return followOperation(run, operation);
  }
  if (!backend.offers('mediaTransform')) throw failure('MEDIA_TRANSFORM_AUTHORITY_UNAVAILABLE');
  return backend.mediaTransform(asked);
}

/** Without a limit: the operation ends by itself, or because somebody cancels it. */
async function followOperation(
  { backend, request, state }: NativeActionRun,
  started: MediaTransformOperation,
): Promise<MediaTransformResult> {
  const { projectId, signal, onOperation } = request;
  const { operationId } = started;
  // Noted before the first look, so the state names the operation even if following it throws.
  state.operationId = operationId;
  onOperation?.(nativeOperationUpdate(started));
  for (;;) {
    // Looked at once per round, so a cancellation is noticed after the current status call and
    // pause. The run ends as cancelled even if the backend can't be told.
    if (signal?.aborted) {
      await backend.mediaTransformCancel({ projectId, operationId }).catch(() => {});
      throw cancelled();
    }
    const { operation } = await untilAnswered(() => backend.mediaTransformStatus({ projectId, operationId }));
    onOperation?.(nativeOperationUpdate(operation));
    const { status, result } = operation;
    // Success counts only together with its result; without one the loop keeps looking.
    if (status === 'succeeded' && result) return result;
    // A cancelled operation may already have finished work, which travels with the error.
    if (status === 'cancelled') throw Object.assign(cancelled(), keptBy(operation));
    if (status === 'failed') throw failed(operation);
    await pause(LOOK_MS);
  }
}

const cancelled = () => failure('SURFACE_ABORTED', { text: 'MEDIA_TRANSFORM_CANCELLED' });

function failed(operation: MediaTransformOperation): Error {
  const { operationId, error = 'MEDIA_TRANSFORM_FAILED', errorCode, errorValues } = operation;
  const told = objectOf((operation as { failure?: unknown }).failure);
  const { code, values } = failureOf(error);
  // The code comes from the first that has one: the explained failure, the operation's errorCode,
  // then what the error text itself yields. Where values share a name, errorValues replace those
  // read from the text.
  const thrown = failure(textOf(told.code) || errorCode || code, { ...values, ...errorValues, text: error });
  const isExplained = Object.keys(told).length > 0;
  // An explained failure also carries the operation id and forbids another generation. Without
  // explanation or recovery, `retryGeneration` stays unset.
  return Object.assign(thrown, keptBy(operation), {
    ...(isExplained && { operationId, nativeTransformFailure: told, retryGeneration: false }),
  });
}

/** Finished work that could not be saved. */
function keptBy({ recovery }: MediaTransformOperation): JsonObject {
  // Nothing to recover adds no fields, so the error keeps its plain form. Otherwise the path of
  // the first output is named, if there is one, and the whole recovery goes along for the rest.
  if (!recovery) return {};
  const path = recovery.outputs[0]?.path;
  return { recovery, retryGeneration: false, ...(path && { recoverableOutputPath: path }) };
}
