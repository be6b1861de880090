// One request to a provider as plain data: what goes where, and how its answer is read. The runner sends it.
import type {
  CloudReference,
  CloudTaskContext,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaProviderProfile } from './provider-settings.ts';

export interface ProviderUploadFile {
  field: string;
  bytes: Buffer;
  mimeType: string;
  filename: string;
}

export interface ProviderForm {
  fields: JsonObject;
  files: ProviderUploadFile[];
}

export interface MediaProviderRequestPlan {
  url: string;
  method: 'POST' | 'GET';
  headers: Record<string, string>;
  body?: JsonObject;
  formData?: ProviderForm;
  /** Of the voice changer: a form with three parts of its own. */
  multipart?: { audio: Buffer; filename: string; model_id: string; voice_settings: string };
  responseType?: 'binary';
  taskField?: string;
  asyncProtocol?: string;
  context?: CloudTaskContext;
}

/** Trimmed text that a request can't do without. */
export function required(value: unknown, name: string): string {
  const text = String(value ?? '').trim();
  if (!text) throw new Error(`${name}_required`);
  return text;
}

/** A provider's name for a task goes into addresses that get the key: one that climbs would lead to another of them. */
export function taskName(value: unknown): string {
  const name = required(value, 'task');
  if (name.split('/').some((part) => /^(?:\.|%2e){1,2}$/i.test(part))) {
    throw new Error('MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH');
  }
  return name;
}

export function joined(
  { baseUrl }: Pick<MediaProviderProfile, 'baseUrl'>,
  path: string,
  version?: string,
): string {
  const base = baseUrl.replace(/\/+$/, '');
  // Users paste addresses with and without the version.
  const isRepeated = version && base.toLowerCase().endsWith(version) && path.startsWith(version);
  return base + (isRepeated ? path.slice(version.length) : path);
}

const JSON_BODY = { 'Content-Type': 'application/json' };

export function bearer(apiKey: string, scheme = 'Bearer'): Record<string, string> {
  return { Authorization: `${scheme} ${required(apiKey, 'credential')}`, ...JSON_BODY };
}

export function keyHeader(name: string, apiKey: string): Record<string, string> {
  return { [name]: required(apiKey, 'credential'), ...JSON_BODY };
}

export function dataUri({ mimeType, base64 }: CloudReference): string {
  return `data:${mimeType};base64,${base64}`;
}

export const pathSegments = (text: string) => text.split('/').map(encodeURIComponent).join('/');

/** The members that have a value. */
export function present(fields: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null));
}

export function numberOr(value: unknown, otherwise: number): number {
  return Number(value) || otherwise;
}
