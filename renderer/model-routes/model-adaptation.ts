// How the views of models and whoever prepares a model for use speak with each other: by events of the window.
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import type { ModelNodeFailure } from '../../config/contracts/comfy/model-node-failure.ts';
import type { ModelParameterIntent } from '../../config/contracts/models/parameter-intent.ts';
import type { ModelProductSelection } from '../../config/contracts/models/product-selection.ts';

export const MODEL_AUTO_ADAPTATION_REQUEST_EVENT = 'quillion:model-adaptation-request';
export const MODEL_AUTO_ADAPTATION_CANCEL_EVENT = 'quillion:model-adaptation-cancel';
export const MODEL_AUTO_ADAPTATION_STATUS_EVENT = 'quillion:model-adaptation-status';

/** Of work that only looks whether a sound could be made here. */
export const MODEL_ENVIRONMENT_CHECK_STATUS_EVENT = 'quillion:model-environment-status';

/** Nobody has asked for it: it waits for a word of the user's. */
export const ADAPTATION_OFFERED = 'MODEL_AUTO_ADAPTATION_OFFERED';

export interface ModelAutoAdaptationRequest {
  readonly taskId?: string;
  readonly modelId: string;
  readonly productId?: string;
  readonly kind?: CloudMediaKind;
  readonly providerId?: string;
  readonly workflowId?: string;
  /** Of the node, for a product. */
  readonly selection?: ModelProductSelection;
  readonly projectId?: string;
  /** Of a card whose generation has failed. */
  readonly nodeFailure?: ModelNodeFailure;
  readonly diagnostic?: {
    readonly code: string;
    /** That the product has to take. */
    readonly loraModelId?: string;
    /** Values that the product has to use. */
    readonly parameterIntent?: ModelParameterIntent;
  };
  readonly reason: string;
  readonly retry?: boolean;
  readonly userInitiated?: boolean;
  /** Once a run of an agent works on it. */
  readonly requestId?: string;
  readonly threadId?: string;
}

export type ModelAutoAdaptationStatus = ModelAutoAdaptationRequest & {
  readonly status: 'running' | 'waiting-input' | 'cancelling' | 'ready' | 'failed' | 'blocked' | 'cancelled';
  readonly message: string;
  readonly code?: string;
};

/** False when nobody is there to take it. Who takes a request prevents the default of its event. */
export function requestModelAdaptation(request: ModelAutoAdaptationRequest): boolean {
  return dispatch(MODEL_AUTO_ADAPTATION_REQUEST_EVENT, request);
}

export function cancelModelAdaptation(task: ModelAutoAdaptationStatus): boolean {
  return dispatch(MODEL_AUTO_ADAPTATION_CANCEL_EVENT, task);
}

/** Tells everybody who shows the model. */
export function tellModelAdaptation(status: ModelAutoAdaptationStatus): void {
  const isCheck = status.reason === 'environment-check';
  dispatch(isCheck ? MODEL_ENVIRONMENT_CHECK_STATUS_EVENT : MODEL_AUTO_ADAPTATION_STATUS_EVENT, status);
}

export function onModelAdaptationStatus(listener: (status: ModelAutoAdaptationStatus) => void): () => void {
  const onStatus = (event: Event) => listener((event as CustomEvent).detail);
  window.addEventListener(MODEL_AUTO_ADAPTATION_STATUS_EVENT, onStatus);
  return () => window.removeEventListener(MODEL_AUTO_ADAPTATION_STATUS_EVENT, onStatus);
}

/** What a status leaves out fits every request for its model. */
export const isAboutModel = (
  status: ModelAutoAdaptationStatus,
  wanted: Omit<ModelAutoAdaptationRequest, 'reason'>,
): boolean =>
  status.modelId === wanted.modelId &&
  (['kind', 'providerId', 'workflowId'] as const).every(
    (name) => !status[name] || status[name] === wanted[name],
  );

const dispatch = (name: string, detail: object): boolean =>
  !window.dispatchEvent(new CustomEvent(name, { detail, cancelable: true }));
