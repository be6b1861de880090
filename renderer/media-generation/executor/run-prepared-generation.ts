// Takes a request as far as its road: what an earlier attempt has left comes first, and only then is anything made anew.
import {
  audioGenerationRecipe,
  audioOutputBinding,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { isModelFileNode } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { isFarRoute, type MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasScope, LocalBackend } from '../../backend/local-backend.ts';
import { resolveRepairedNodeTarget, untilCancelled } from '../../media-actions/products/route-repair.ts';
import { bringsWorkflow } from '../../model-routes/brought-workflow.ts';
import { normalizeComfyProductRoute } from '../../model-routes/media-routes.ts';
import { isGenerationError } from '../failures/generation-errors.ts';
import { recordGenerationFailure } from '../failures/generation-failures.ts';
import type { GenerationRouteState, MediaGenerationResult } from '../generation-request.ts';
import { isNativeEdit } from '../roads/native-action.ts';
import {
  aborted,
  type GenerationRoad,
  type GenerationRun,
  isMissingService,
  markNotSubmitted,
  type PreparedGenerationRequest,
} from './generation-run.ts';
import { prepareEdit } from './prepare-edit.ts';

/**
 * What a run needs from outside. recoverEarlier is asked first, prepareVoice shortly before the
 * roads, and rememberLastUsedMediaRoute after a result is there.
 */
export interface PreparationCollaborators {
  backendOf(scope: CanvasScope): LocalBackend;
  /** Brings back what an earlier attempt has left; nothing when there is nothing. */
  recoverEarlier(run: Omit<GenerationRun, 'route'>): Promise<MediaGenerationResult | undefined>;
  /** Has ready what a voice is imitated from. */
  prepareVoice?(
    backend: LocalBackend,
    request: PreparedGenerationRequest,
  ): Promise<PreparedGenerationRequest>;
  /** Tried in this order. */
  roads: readonly GenerationRoad[];
  /**
   * Nobody waits for this. A rejected promise ends as a warning in the console and leaves the
   * result as it is.
   */
  rememberLastUsedMediaRoute(
    kind: CloudMediaKind,
    route: MediaRoute,
    forPhone?: boolean,
  ): Promise<unknown> | undefined;
}

/**
 * Matches the end of the path in either case: `a.PTH` is a voice file, `a.pth.bak` isn't.
 */
const VOICE_FILE = /\.pth$/i;
/**
 * Takes the place of whatever route the request had when a voice is changed by such a file.
 */
const VOICE_ROUTE: MediaRoute = { source: 'local', providerId: 'local-adapter', modelId: 'local:rvc' };
const IDENTITIES = ['runId', 'promptId', 'taskId', 'operationId'] as const;

/**
 * Holds the state of one run and turns whatever is thrown on the way into an error that says how
 * far the work had come. The work itself is in runRoads.
 */
export async function runPreparedGeneration(
  given: PreparedGenerationRequest,
  collaborators: PreparationCollaborators,
): Promise<MediaGenerationResult> {
  const { projectId, canvasId, node } = given;
  const route = given.route && normalizeComfyProductRoute(node, given.route);
  const request = { ...given, ...(route && { route }) };
  // One object for the whole run, shared by reference. markSubmitted changes it in place, and the
  // catch below reads the phase from it; a copy handed to a road would leave that phase at
  // preparation.
  const state: GenerationRouteState = { phase: 'preparation' };
  try {
    // Inside the try, so that a backend that can't be had is explained and recorded like other
    // failures.
    const backend = collaborators.backendOf({ projectId, canvasId });
    if (request.signal?.aborted) throw aborted();
    const result = await runRoads(request, backend, state, collaborators);
    rememberRoute(request, state, result, collaborators);
    return result;
  } catch (error) {
    // Must come before `explained`, which records the phase: a service that isn't there has taken
    // nothing, so the failure is noted under preparation and not as submitted.
    if (state.phase === 'submitted' && isMissingService(error)) markNotSubmitted(state);
    throw explained(error, request, state);
  }
}

/**
 * Goes from the cheapest answer to the dearest: an earlier result, then an edit on this machine,
 * then the roads. Each step works on the request that the one before it gave back, and the first
 * result ends the run.
 */
async function runRoads(
  given: PreparedGenerationRequest,
  backend: LocalBackend,
  state: GenerationRouteState,
  collaborators: PreparationCollaborators,
): Promise<MediaGenerationResult> {
  const { node, kind, operation, recoveryOnly, workflowVoicePreview } = given;
  if (workflowVoicePreview) requireVoicePreview(given);
  if (!backend.offers('projectOpen')) throw failure('MEDIA_BACKEND_UNAVAILABLE');
  const shared = { backend, state, ...scopeOf(given) };
  // Gets the request as given and needs no route, so a result can be brought back even when the
  // node's route is gone.
  const recovered = await collaborators.recoverEarlier({ ...shared, request: given });
  if (recovered) return recovered;
  // Nothing new may be made for such a request. The node's old failure is put on the state for
  // `explained` to hand on; where there was none, the empty object still counts as retained, so no
  // new failure is recorded over it.
  if (recoveryOnly) {
    state.retainedFailure = dataOf(given.node).generationFailure ?? {};
    throw failure('MEDIA_RECOVERY_NOT_AVAILABLE', { text: '原任务没有可恢复的成品。' });
  }

  const isVoiceFile =
    kind === 'audio' && operation === 'voice-change' && VOICE_FILE.test(dataOf(node).speakerVoicePath ?? '');
  // A voice file needs no look at products. For the rest that look can be cut short by the signal.
  let request = isVoiceFile
    ? { ...given, route: VOICE_ROUTE }
    : await untilCancelled(withProduct(given, backend), given.signal);
  if (operation === 'edit') {
    const edited = await prepareEdit({ ...shared, request });
    if (edited.result) return edited.result;
    request = edited.request;
  }
  const { route } = request;
  // Asked this late because an edit on this machine needs no route, and prepareEdit may have found
  // one.
  if (!route) throw failure('MEDIA_ROUTE_REQUIRED', { kind });
  const voiced = (await collaborators.prepareVoice?.(backend, request)) ?? request;
  for (const road of collaborators.roads) {
    // The scope is worked out again, since the edit and the voice may have changed the node from
    // which it is read. A road that answers undefined passes the request to the next.
    const result = await road({ ...shared, ...scopeOf(voiced), request: voiced, route });
    if (result) return result;
  }
  throw failure('MEDIA_ROUTE_UNSUPPORTED', { provider: route.providerId });
}

/** An older route may name a model that has become part of a product since. */
async function withProduct(request: PreparedGenerationRequest, backend: LocalBackend) {
  const { route, workflowVoicePreview } = request;
  // isNativeEdit can throw on settings that it can't read, so it is asked last, when the other
  // conditions hold.
  const isAlias = route && !route.productId && !workflowVoicePreview && !isNativeEdit(request);
  return isAlias ? resolveRepairedNodeTarget(backend, request) : request;
}

/**
 * Checked before the backend is touched. A preview needs a ComfyUI workflow that isn't a product,
 * and a node to belong to.
 */
function requireVoicePreview({ kind, operation, route, sourceNodeId }: PreparedGenerationRequest): void {
  const isWorkflow = route?.providerId === 'comfyui' && !route.productId;
  if (kind !== 'audio' || operation !== 'generate' || !isWorkflow || !sourceNodeId) {
    throw failure('AUDIO_VOICE_PREVIEW_REQUEST_INVALID');
  }
}

/**
 * What a result is tied to: its node, the agent's request and, for sound, how it comes back. Keys
 * without a value are left out. A voice preview gets no `audio`.
 */
function scopeOf(
  request: PreparedGenerationRequest,
): Pick<GenerationRun, 'sourceNodeId' | 'agentScope' | 'audio'> {
  const { node, kind, operation, requestSource, agentRequestId, workflowVoicePreview } = request;
  const sourceNodeId = sourceNodeOf(request);
  const { audioTextSourceNodeIds = [], deriveAudioVoice } = dataOf(node);
  // The recipe belongs to a node, so an agent's placeholder gets none.
  const recipe = sourceNodeId === undefined ? undefined : audioGenerationRecipe(node);
  return {
    ...(sourceNodeId !== undefined && { sourceNodeId }),
    agentScope: requestSource === 'agent' && agentRequestId ? { agentRequestId } : {},
    ...(kind === 'audio' &&
      !workflowVoicePreview && {
        audio: {
          outputBinding: audioOutputBinding(operation, deriveAudioVoice === true ? 'derive' : undefined),
          ...(recipe && { generationRecipe: recipe }),
          ...(audioTextSourceNodeIds.length > 0 && { audioTextSourceNodeIds }),
        },
      }),
  };
}

/**
 * A generation starts from its own node. 3D is the exception: unless that node is a model file,
 * the source must be named, or there is none. An edit falls back to its node.
 */
function sourceNodeOf({
  node,
  kind,
  operation,
  sourceNodeId,
}: PreparedGenerationRequest): string | undefined {
  if (operation === 'generate' && (kind !== '3d' || isModelFileNode(node))) {
    // The id of a placeholder is made from the kind, such as `agent_image_generation_request` for
    // an image.
    return node.id === `agent_${kind}_generation_request` ? undefined : node.id;
  }
  return sourceNodeId ?? (operation === 'generate' ? undefined : node.id);
}

function rememberRoute(
  { kind, operation, recoveryOnly, requestSource, forPhone }: PreparedGenerationRequest,
  { route }: GenerationRouteState,
  { status, assetId }: MediaGenerationResult,
  { rememberLastUsedMediaRoute }: PreparationCollaborators,
): void {
  // Taken from the state, where markSubmitted notes it, and not from the request. Edits,
  // recoveries and results without an asset say nothing about what somebody likes to generate
  // with.
  if (status !== 'succeeded' || !assetId || !route || recoveryOnly || operation !== 'generate') return;
  // Else whoever tries the card of somebody has all of his own pictures made there from then on.
  if (bringsWorkflow(kind, route)) return;
  // He would pay with the next card of his own, or send away what is on it, for a model that he hasn't chosen.
  if (requestSource === 'agent' && isFarRoute(route)) return;
  rememberLastUsedMediaRoute(kind, route, forPhone)?.catch((error: unknown) =>
    console.warn('最近使用的媒体模型保存失败', error),
  );
}

/** Says on the error what exists of the generation, and keeps how far it had come. */
function explained(error: unknown, request: PreparedGenerationRequest, state: GenerationRouteState): unknown {
  const { retainedFailure, cloudTask, generationRecipe, phase } = state;
  const thing = isExtensible(error) ? error : undefined;
  if (thing) {
    // The recipe is added where an output was left behind and the error has none of its own, so
    // that a later import can know what the sound was made from.
    if (thing.recoverableOutputPath && !thing.generationRecipe && generationRecipe) {
      thing.generationRecipe = generationRecipe;
    }
    if (cloudTask) thing.cloudTask = cloudTask;
    // Fills gaps only: a runId that the error already has stays, even if the state names another.
    for (const name of IDENTITIES) if (state[name] !== undefined) thing[name] ??= state[name];
  }
  // The provider has ended this task, so it is recorded as submitted whatever the phase says, with
  // the route named by the error. This comes before the retained failure, so it is recorded during
  // a recovery too.
  if (isGenerationError(error, 'CloudMediaTaskTerminalError')) {
    const { providerId, modelId } = error;
    recordGenerationFailure(
      { ...request, route: { source: 'cloud', providerId, modelId } },
      error,
      'submitted',
    );
    return error;
  }
  // An attempt to recover doesn't replace what the node already says of its failure; that is
  // carried along on the error. A thrown text, or a frozen error, is first wrapped in a new Error.
  if (retainedFailure) {
    const kept = thing ?? (new Error(String(error)) as unknown as JsonObject);
    kept.retainedGenerationFailure = retainedFailure;
    return kept;
  }
  const isRecorded = !request.recoveryOnly && !request.workflowVoicePreview && !isNative(request);
  if (isRecorded) recordGenerationFailure(request, error, phase);
  return error;
}

/** Its own error says what it left; settings that can't be read are the failure itself. */
function isNative(request: PreparedGenerationRequest): boolean {
  try {
    return isNativeEdit(request);
  } catch {
    return true;
  }
}

/**
 * Modules run in strict mode, where adding a field to a frozen object throws a TypeError that
 * would hide the first error.
 */
const isExtensible = (error: unknown): error is JsonObject =>
  typeof error === 'object' && error !== null && Object.isExtensible(error);
