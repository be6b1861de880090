// One generation on its way: what every road gets, and the one step after which the work is out of the page's hands.
import {
  type AudioOutputBinding,
  audioGenerationRecipe,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type {
  GenerationRouteState,
  MediaGenerationRequest,
  MediaGenerationResult,
  MediaOperationUpdate,
} from '../generation-request.ts';
import type { VoiceConditioning } from '../voices/voice-conditioning.ts';

export interface PreparedGenerationRequest extends MediaGenerationRequest {
  readonly progressId: string;
  /** The recording or pack that the model imitates, as it takes it. */
  readonly voice?: VoiceConditioning;
}

/** How a sound comes back, and from what it is made. */
export interface AudioOutput {
  readonly outputBinding: AudioOutputBinding;
  readonly generationRecipe?: unknown;
  readonly audioTextSourceNodeIds?: readonly string[];
}

export interface GenerationRun {
  readonly backend: LocalBackend;
  readonly request: PreparedGenerationRequest;
  readonly route: MediaRoute;
  /** Whose media or settings the work starts from; an agent's placeholder has neither. */
  readonly sourceNodeId?: string;
  readonly agentScope: { readonly agentRequestId?: string };
  readonly audio?: AudioOutput;
  readonly state: GenerationRouteState;
}

/** Answers nothing for a route that isn't its own. */
export type GenerationRoad = (run: GenerationRun) => Promise<MediaGenerationResult | undefined>;

const BESIDE = 80;

export const generationOperationId = (nodeId: string): string => `generation:${nodeId}`;

export const aborted = () => failure('SURFACE_ABORTED');

/** Where a result goes that needs a node of its own. */
export function placeBeside({
  place,
  node: { position, size },
}: Pick<PreparedGenerationRequest, 'node' | 'place'>): Point {
  return place ?? { x: position.x + (size?.width ?? 0) + BESIDE, y: position.y };
}

/** An update of the page's own, which knows no percentage and can't cancel. */
export const pageUpdate = (nodeId: string, stage: string): MediaOperationUpdate => ({
  operationId: generationOperationId(nodeId),
  status: 'running',
  stage,
  progress: 0,
  cancelable: false,
  indeterminate: true,
});

/**
 * To be called at the moment when the work is handed to a backend, and nowhere else. From here on a failure may leave
 * something behind that must be looked at, so nothing is ever submitted again by itself.
 */
export function markSubmitted(
  { request, state }: Pick<GenerationRun, 'request' | 'state'>,
  route?: MediaRoute,
) {
  const { signal, kind, node, onOperation } = request;
  if (signal?.aborted) throw aborted();
  const recipe = kind === 'audio' ? audioGenerationRecipe(node) : undefined;
  if (recipe) {
    const isRouted = recipe.data.mediaRoute !== undefined;
    state.generationRecipe = isRouted ? { ...recipe, data: { ...recipe.data, mediaRoute: route } } : recipe;
  }
  state.phase = 'submitted';
  state.route = route;
  if (route?.providerId !== 'comfyui') onOperation?.(pageUpdate(node.id, 'model-inference'));
}

/** A service that isn't part of this installation has taken nothing. */
export const isMissingService = (error: unknown): boolean =>
  /^operation_unavailable$|_(?:SERVICE|AUTHORITY)_UNAVAILABLE$/.test(failureOf(error).code);

/** The backend has proved that it took nothing: there is nothing to look for. */
export function markNotSubmitted(state: GenerationRouteState): void {
  state.phase = 'preparation';
  delete state.route;
}
