// A generation at a cloud provider, as the page asks for it and as the host answers.
import type { CloudWorkflowConfig } from '../cloud-workflow/binding.ts';
import type { JsonObject } from '../json-values.ts';
import type { OrderPlace, PaintedPart } from './cloud-orders.ts';
import type { CloudMediaKind } from './provider-protocol.ts';

export const VESK_TASK_SOURCES = ['agent', 'canvas'] as const;
export type VeskTaskSource = (typeof VESK_TASK_SOURCES)[number];
export function isVeskTaskSource(value: unknown): value is VeskTaskSource {
  return VESK_TASK_SOURCES.some((source) => source === value);
}

export interface CloudMediaRoute {
  modelId: string;
  kind: CloudMediaKind;
  /** Of providers that address a deployment of a model. */
  deploymentId?: string;
  workflowId?: string;
  workflowApi?: CloudWorkflowConfig;
}

export interface CloudReference {
  kind?: 'image' | 'audio' | 'video';
  role?: string;
  base64: string;
  mimeType: string;
  name?: string;
  /** Where it was uploaded before the request. */
  temporaryUrl?: string;
  uploaded?: string;
}

export interface CloudMediaInput extends JsonObject {
  prompt?: string;
  operation?: string;
  images?: CloudReference[];
  controls?: JsonObject;
  /** Set when the first reference was uploaded. */
  uploadedImage?: string;
}

export interface MediaProviderSubmitRequest {
  source: VeskTaskSource;
  providerId: string;
  kind: CloudMediaKind;
  route: Omit<CloudMediaRoute, 'kind'>;
  input?: CloudMediaInput;
  timeoutMs?: number;
  /** With it the order is on record before it leaves, until it is settled. */
  order?: OrderPlace;
}

/** What a poll must send back, so that it reaches the task that was submitted. */
export interface CloudTaskContext {
  providerId: string;
  modelId: string;
  kind: CloudMediaKind;
  endpoint: string;
  baseUrl?: string;
  subscriptionKey?: string;
}

export interface CloudMediaTask {
  taskId?: string;
  context: CloudTaskContext;
  state: unknown;
  complete: boolean;
  outputUrl?: string;
  /** Where its result belongs. */
  part?: PaintedPart;
}

export interface MediaProviderTaskQuery {
  providerId: string;
  taskId: string;
  context?: CloudTaskContext;
}

export interface MediaProviderQueryResult {
  ok: true;
  providerId: string;
  status: number;
  response: JsonObject;
}

/** Asks the host for the next part of a text that was too long for its answer. */
export interface LongMediaRequest {
  id: string;
  start: number;
}

export interface MediaProviderSubmitResult extends MediaProviderQueryResult {
  source: VeskTaskSource;
  /** Where in the response the task's id stands; null when the answer is final. */
  taskField: string | null;
}

export interface MediaProviderCredentialSave {
  providerId: string;
  apiKey?: string;
  credentialFields?: JsonObject;
  baseUrl?: string;
  clearCredential?: boolean;
}

export interface MediaProviderPublicState {
  configuredProviderIds: string[];
  providerBaseUrls: Record<string, string>;
  storage: string;
}
