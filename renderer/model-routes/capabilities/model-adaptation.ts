// A model that no adapter runs yet can be handed to whoever adapts models. Both sides talk by events of the window.
import { isObject } from '../../../config/contracts/json-values.ts';

export interface ModelAdaptationRequest {
  readonly modelId: string;
  readonly kind: string;
  readonly providerId: string;
  readonly workflowId?: string;
  readonly reason: string;
  readonly retry?: true;
}

export interface ModelAdaptationStatus extends Partial<ModelAdaptationRequest> {
  readonly status: 'running' | 'waiting-input' | 'cancelling' | 'ready' | 'failed' | 'blocked' | 'cancelled';
  readonly message?: string;
  readonly code?: string;
}

/** Whoever takes the request calls `preventDefault` on it. */
export const MODEL_AUTO_ADAPTATION_REQUEST_EVENT = 'fabrio:model-auto-adaptation-request';
export const MODEL_AUTO_ADAPTATION_STATUS_EVENT = 'fabrio:model-auto-adaptation-status';

/** Answers whether somebody took it. */
export const requestModelAdaptation = (request: ModelAdaptationRequest): boolean =>
  !window.dispatchEvent(
    new CustomEvent(MODEL_AUTO_ADAPTATION_REQUEST_EVENT, { detail: request, cancelable: true }),
  );

/** The status, when it is about this model. */
export function adaptationStatusFor(
  event: Event,
  wanted: Pick<ModelAdaptationRequest, 'modelId' | 'kind' | 'providerId' | 'workflowId'>,
): ModelAdaptationStatus | undefined {
  const status: unknown = event instanceof CustomEvent ? event.detail : undefined;
  if (!isObject(status) || status.modelId !== wanted.modelId) return undefined;
  const isMeant = (['kind', 'providerId', 'workflowId'] as const).every(
    (name) => !status[name] || status[name] === wanted[name],
  );
  return isMeant ? (status as unknown as ModelAdaptationStatus) : undefined;
}
