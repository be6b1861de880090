// What a worker that runs a model is sent, and what it may answer: one JSON object each.
import { randomUUID } from 'node:crypto';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { AdapterManifest, StdioRuntime } from '../../../config/contracts/models/adapter-manifest.ts';

export const INFERENCE_ADAPTER_PROTOCOL = 'fabrio.inference.v1';

const ACTIONS = ['describe', 'probe', 'generate', 'edit', 'voice-change', 'cancel'] as const;
export type InferenceAction = (typeof ACTIONS)[number];

export interface InferenceRequest extends JsonObject {
  protocol: typeof INFERENCE_ADAPTER_PROTOCOL;
  /** The answer carries it as well. */
  requestId: string;
  action: InferenceAction;
  adapter?: JsonObject;
  /** Load the model and hold it. */
  prepareRuntime?: boolean;
  /** Start, and load nothing. */
  prepareProcess?: boolean;
  /** Give up the loaded model after this request. */
  releaseSpeechRuntime?: boolean;
}

export interface InferenceResponse extends JsonObject {
  protocol: typeof INFERENCE_ADAPTER_PROTOCOL;
  requestId: string;
  ok: boolean;
}

export function requestEnvelope(action: string, payload: JsonObject = {}): InferenceRequest {
  if (!isAction(action)) throw new Error('model_adapter_action_invalid');
  const requestId = payload.requestId ? String(payload.requestId) : randomUUID();
  return { ...payload, protocol: INFERENCE_ADAPTER_PROTOCOL, requestId, action };
}

const isAction = (action: string): action is InferenceAction =>
  (ACTIONS as readonly string[]).includes(action);

/** An answer that reports a failure is a valid one. */
export function validateResponse(value: unknown, requestId: string): InferenceResponse {
  const isValid =
    isObject(value) &&
    value.protocol === INFERENCE_ADAPTER_PROTOCOL &&
    value.requestId === requestId &&
    typeof value.ok === 'boolean';
  if (!isValid) throw new Error('model_adapter_response_invalid');
  return value as InferenceResponse;
}

/** What a model that is chosen by its package wants to know of its own adapter. */
export function adapterFacts({ id, match, capabilities }: AdapterManifest): JsonObject {
  if (!match.package) return {};
  return { adapter: { id, package: match.package, ...(capabilities && { capabilities }) } };
}

/** Calls of the same key can be served by one running worker. */
export function sessionRuntimeKey({ command, args, cwd }: StdioRuntime, request: InferenceRequest): string {
  return JSON.stringify([command, args, cwd ?? null, objectOf(request.model).path ?? null]);
}

export function sessionKeyOf(runtimeKey: string, request: InferenceRequest, owner: string): string {
  const { controls } = objectOf(objectOf(request.adapter).capabilities);
  const device = listOf(controls)
    .map(objectOf)
    .find(({ key }) => key === 'device');
  const chosen = objectOf(objectOf(request.input).controls).device ?? device?.default ?? null;
  return JSON.stringify([runtimeKey, textOf(request.projectId) || null, owner, chosen]);
}
