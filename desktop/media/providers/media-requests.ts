// The host's one road to cloud providers. A submit may cost money: it is sent once, whatever becomes of it. The page gets
// the result, or the task to ask for, and never a key.
import type {
  CloudMediaRoute,
  CloudTaskContext,
  MediaProviderQueryResult,
  MediaProviderSubmitRequest,
  MediaProviderSubmitResult,
  MediaProviderTaskQuery,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { isVeskTaskSource } from '../../../config/contracts/cloud-media/provider-requests.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { createCredentialedFetch } from '../../../local-backend/network/credentialed-fetch.ts';
import {
  findMediaBase64,
  findMediaUrl,
  MAX_RESPONSE_BYTES,
  readAsset,
  readBody,
  readProviderJson,
  readText,
  redact,
} from './answers.ts';
import { planMediaProviderRequest, planMediaProviderStatusRequest } from './plans/plan.ts';
import {
  assertBusinessResult,
  at,
  authorizeAsyncProfile,
  prepareAsyncInputs,
  projectAsyncResult,
} from './protocol-tasks.ts';
import type { ProviderCalls } from './provider-calls.ts';
import { isWithin, VEO_DOMAIN } from './provider-places.ts';
import type { MediaProviderProfile, MediaProviderSettings } from './provider-settings.ts';
import type { MediaProviderRequestPlan, ProviderForm, ProviderUploadFile } from './request-plan.ts';
import { projectCloudWorkflowResult, runningHubTaskState } from './workflow-requests.ts';

const BUDGETS = { audio: 780_000, image: 300_000, video: 30_000, '3d': 30_000 } as const;
const QUERY_MS = 60_000;
const MUST_ANSWER_AT_ONCE = ['openai-image', 'openai-compatible', 'custom'];
const OUTPUT_MISSING = 'MEDIA_PROVIDER_COMPLETED_OUTPUT_MISSING';

type Profiles = Pick<MediaProviderSettings, 'provider'>;

/** One call, with one time for all that it sends. */
interface Exchange {
  /** Follows a redirect only where a key may go. */
  send(url: string, init: RequestInit): Promise<Response>;
  /** Carries no key. */
  fetchOpenly(url: string, init?: RequestInit): Promise<Response>;
  calls: ProviderCalls;
  /** From now on the time counts no more; `stop` ends what is under way. */
  untimed(): void;
  stop(): void;
}

async function exchange<Answer>(
  fetchImpl: typeof fetch,
  timeoutMs: number,
  work: (exchange: Exchange) => Promise<Answer>,
): Promise<Answer> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  const { signal } = abort;
  const credentialed = createCredentialedFetch(fetchImpl);
  const send = (url: string, init: RequestInit) => credentialed(url, { ...init, signal });
  const fetchOpenly = (url: string, init: RequestInit = {}) => fetchImpl(url, { ...init, signal });
  const calls: ProviderCalls = {
    requestJson: async (url, init) => readProviderJson(await send(url, init)),
    upload: async (url, file, headers) =>
      readProviderJson(
        await send(url, { method: 'POST', headers, body: formOf({ fields: {}, files: [file] }) }),
      ),
    async uploadForm(url, fields, file, rawOnly = true) {
      const body = formOf({ fields, files: [file] });
      const response = await fetchOpenly(url, { method: 'POST', body, redirect: 'error' });
      if (!response.ok) throw new Error(`MEDIA_PROVIDER_UPLOAD_HTTP_${response.status}`);
      if (!rawOnly) return readProviderJson(response);
      await response.body?.cancel();
      return undefined;
    },
  };
  const untimed = () => clearTimeout(timer);
  try {
    return await work({ send, fetchOpenly, calls, untimed, stop: () => abort.abort() });
  } finally {
    clearTimeout(timer);
  }
}

export async function submitMediaProviderRequest(
  settings: Profiles,
  payload: MediaProviderSubmitRequest,
  fetchImpl: typeof fetch = fetch,
): Promise<MediaProviderSubmitResult> {
  const { source, kind, input = {}, timeoutMs } = payload;
  if (!isVeskTaskSource(source)) throw new Error('media_request_source_invalid');
  const stored = settings.provider(payload.providerId);
  const route: CloudMediaRoute = { ...payload.route, kind };
  const budget = Math.min(900_000, Math.max(5000, Number(timeoutMs) || (BUDGETS[kind] ?? BUDGETS.video)));
  return withoutKeys(stored, (know) =>
    exchange(fetchImpl, budget, async (running) => {
      const profile = know(await authorizeAsyncProfile(stored, running.calls.requestJson));
      const prepared = await prepareAsyncInputs(profile, route, input, running.calls);
      const plan = planMediaProviderRequest(profile, route, prepared);
      const response = await running.send(plan.url, requestOf(plan));
      const { status } = response;
      const { providerId } = profile;
      const common = { ok: true, providerId, source, status } as const;
      if (plan.responseType === 'binary') {
        return { ...common, taskField: null, response: await binaryAnswer(response) };
      }
      const body = await readBody(response);
      if (plan.asyncProtocol) assertBusinessResult(body);
      if (!plan.taskField && (kind === 'image' || kind === 'audio')) {
        const media = await immediateMedia(running, plan, body, kind);
        if (media) body._media = media;
        else if (plan.asyncProtocol || MUST_ANSWER_AT_ONCE.includes(providerId)) {
          throw new Error('media_provider_response_invalid');
        }
      }
      const task =
        projectCloudWorkflowResult(providerId, body, plan.context, true) ??
        projectAsyncResult(providerId, body, plan.context, true);
      if (task) body._cloudTask = task;
      return { ...common, taskField: plan.taskField ?? null, response: redacted(body) };
    }),
  );
}

export async function queryMediaProviderTask(
  settings: Profiles,
  payload: MediaProviderTaskQuery,
  fetchImpl: typeof fetch = fetch,
): Promise<MediaProviderQueryResult> {
  const stored = settings.provider(payload.providerId);
  return withoutKeys(stored, (know) =>
    exchange(fetchImpl, QUERY_MS, async (running) => {
      const profile = know(await authorizeAsyncProfile(stored, running.calls.requestJson));
      const plan = planMediaProviderStatusRequest(profile, payload);
      const { providerId } = profile;
      const response = await running.send(plan.url, requestOf(plan));
      const body = await readBody(response);
      assertBusinessResult(body);
      const plain = providerId === 'runninghub' && !plan.context ? runningHubOutput(body) : undefined;
      const task =
        projectCloudWorkflowResult(providerId, body, plan.context) ??
        projectAsyncResult(providerId, body, plan.context);
      if (task?.complete) {
        const located = await locatedOutput(running, profile, plan, body, payload.taskId);
        if (located !== undefined) task.outputUrl = located;
      }
      if (task) body._cloudTask = task;
      const outputUrl = task ? task.outputUrl : providerId === 'runninghub' ? plain : findMediaUrl(body);
      if (task?.complete && !outputUrl) throw new Error(OUTPUT_MISSING);
      if (outputUrl) body._media = await downloaded(running, profile, plan, outputUrl);
      return { ok: true, providerId, status: response.status, response: redacted(body) };
    }),
  );
}

/** What goes wrong is told without the keys, wherever a provider may have repeated them. */
async function withoutKeys<Answer>(
  stored: MediaProviderProfile,
  work: (know: (profile: MediaProviderProfile) => MediaProviderProfile) => Promise<Answer>,
): Promise<Answer> {
  const secrets = new Set<string>();
  const know = (profile: MediaProviderProfile) => {
    for (const secret of [profile.apiKey, ...Object.values(profile.credentialFields ?? {})]) {
      if (secret) secrets.add(String(secret));
    }
    return profile;
  };
  know(stored);
  try {
    return await work(know);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    const clean = [...secrets].reduce((text, secret) => text.replaceAll(secret, '[REDACTED]'), message);
    if (clean === message) throw error;
    throw new Error(clean);
  }
}

const redacted = (body: JsonObject) => {
  const { _media, _cloudTask, ...rest } = body;
  // The media is long, and ours.
  return {
    ...(redact(rest) as JsonObject),
    ...(_media !== undefined && { _media }),
    ...(_cloudTask !== undefined && { _cloudTask }),
  };
};

function requestOf({ method, headers, body, formData, multipart }: MediaProviderRequestPlan): RequestInit {
  if (formData) return { method, headers, body: formOf(formData) };
  if (multipart) {
    const form = new FormData();
    form.append('audio', blobOf(multipart.audio), multipart.filename);
    form.append('model_id', multipart.model_id);
    form.append('voice_settings', multipart.voice_settings);
    return { method, headers, body: form };
  }
  return { method, headers, ...(body && { body: JSON.stringify(body) }) };
}

function formOf({ fields, files }: ProviderForm): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, String(value));
  for (const { field, bytes, mimeType, filename } of files as ProviderUploadFile[]) {
    form.append(field, blobOf(bytes, mimeType), filename);
  }
  return form;
}

const blobOf = (bytes: Buffer, type = '') => new Blob([new Uint8Array(bytes)], { type });

async function binaryAnswer(response: Response): Promise<JsonObject> {
  if (!response.ok) {
    const detail = (await readText(response)).slice(0, 2000);
    throw new Error(`media_provider_http_${response.status}:${detail}`);
  }
  const bytes = await wholeBody(response, 'media_provider_response_too_large');
  const contentType = response.headers.get('content-type') ?? 'application/octet-stream';
  return { contentType, bytes: bytes.length, base64: bytes.toString('base64') };
}

async function wholeBody(response: Response, tooLarge: string): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_RESPONSE_BYTES) throw new Error(tooLarge);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function safeOutputUrl(text: string): URL {
  const url = new URL(text);
  if (url.protocol !== 'https:' || url.username || url.password) {
    throw new Error('MEDIA_PROVIDER_OUTPUT_URL_INVALID');
  }
  return url;
}

/** What a provider of pictures or sounds sends along with its first answer. */
async function immediateMedia(
  { fetchOpenly }: Exchange,
  { asyncProtocol }: MediaProviderRequestPlan,
  body: JsonObject,
  kind: 'image' | 'audio',
) {
  const usualType = kind === 'image' ? 'image/png' : 'audio/mpeg';
  const inline = asyncProtocol === 'gemini-image' ? geminiImage(body) : undefined;
  const url = declaredOutput(asyncProtocol, body) ?? (inline ? undefined : findMediaUrl(body));
  if (url) {
    const response = await fetchOpenly(safeOutputUrl(url).href);
    if (!response.ok) throw new Error(`media_provider_output_http_${response.status}`);
    const bytes = await wholeBody(response, 'media_provider_output_size_invalid');
    if (!bytes.length) throw new Error('media_provider_output_size_invalid');
    return {
      base64: bytes.toString('base64'),
      contentType: response.headers.get('content-type') ?? usualType,
    };
  }
  const base64 = textOf(inline?.data) || findMediaBase64(body);
  if (!base64) return undefined;
  const size = Buffer.byteLength(base64, 'base64');
  if (size < 1 || size > MAX_RESPONSE_BYTES) throw new Error('media_provider_output_size_invalid');
  const declared = at(body, 'data.0.mime_type');
  const contentType = textOf(inline?.mimeType) || (typeof declared === 'string' ? declared : usualType);
  return { base64, contentType };
}

function geminiImage(body: JsonObject): JsonObject | undefined {
  const parts = listOf(at(body, 'candidates.0.content.parts')).map((part) =>
    objectOf(objectOf(part).inlineData),
  );
  return parts.find(({ mimeType }) => textOf(mimeType).startsWith('image/'));
}

function declaredOutput(protocol: string | undefined, body: JsonObject): string | undefined {
  const output = () => {
    if (protocol === 'qwen-image') {
      const content = listOf(at(body, 'output.choices.0.message.content')).map(objectOf);
      return content.find(({ image }) => image)?.image;
    }
    if (protocol === 'orvex-image') return at(body, 'data.image_urls.0');
    return protocol === 'orvex-tts' || protocol === 'orvex-music' ? at(body, 'data.audio') : undefined;
  };
  const found = output();
  return isNonEmptyText(found) ? found : undefined;
}

/** Of a task from before tasks had a context. */
function runningHubOutput(body: JsonObject): string | undefined {
  if (runningHubTaskState(body.code)) return undefined;
  if (body.code !== 0) throw new Error(`MEDIA_PROVIDER_REJECTED:${body.code ?? 'INVALID_RESPONSE'}`);
  const url = listOf(body.data)
    .map((entry) => objectOf(entry).fileUrl)
    .find((fileUrl) => typeof fileUrl === 'string');
  if (url === undefined) throw new Error(OUTPUT_MISSING);
  return url as string;
}

/** Some providers tell where the result lies only when asked once more. */
async function locatedOutput(
  { calls }: Exchange,
  profile: MediaProviderProfile,
  { url, headers, asyncProtocol }: MediaProviderRequestPlan,
  body: JsonObject,
  taskId: string,
): Promise<string | undefined> {
  const base = profile.baseUrl.replace(/\/+$/, '');
  if (asyncProtocol === 'fal') {
    const answer = await calls.requestJson(url.replace(/\/status$/, ''), { headers });
    return textOf(at(answer, 'model_glb.url'));
  }
  if (asyncProtocol === 'orvex' && body.file_id) {
    const { Authorization = '' } = headers;
    const query = `?file_id=${encodeURIComponent(String(body.file_id))}`;
    const answer = await calls.requestJson(`${base}/v1/files/retrieve${query}`, {
      headers: { Authorization },
    });
    return textOf(at(answer, 'file.download_url'));
  }
  if (asyncProtocol !== 'rodin') return undefined;
  const answer = await calls.requestJson(`${base}/api/v2/download`, {
    method: 'POST',
    headers,
    body: JSON.stringify({ task_uuid: taskId }),
  });
  if (answer.error) throw new Error(`MEDIA_PROVIDER_REJECTED:${String(answer.error).slice(0, 500)}`);
  const isModel = ({ name, url: address }: JsonObject) => /\.glb(?:\?|$)/i.test(textOf(name || address));
  return textOf(listOf(answer.list).map(objectOf).find(isModel)?.url);
}

async function downloaded(
  { fetchOpenly, untimed, stop }: Exchange,
  profile: MediaProviderProfile,
  { asyncProtocol, context }: MediaProviderRequestPlan,
  outputUrl: string,
) {
  const url = safeOutputUrl(outputUrl);
  const headers = keyForOutput(url, profile, asyncProtocol);
  const response = await fetchOpenly(url.href, headers && { headers, redirect: 'error' });
  if (!response.ok) throw new Error(`media_provider_output_http_${response.status}`);
  untimed();
  const { base64, firstBytes } = await readAsset(response, stop);
  return { base64, contentType: outputType(response, firstBytes, context) };
}

function keyForOutput(
  { hostname, origin }: URL,
  { apiKey, baseUrl }: MediaProviderProfile,
  protocol: string | undefined,
): Record<string, string> | undefined {
  if (protocol === 'veo' && isWithin(hostname, VEO_DOMAIN)) return { 'x-goog-api-key': apiKey };
  if (protocol === 'pika' && origin === new URL(baseUrl).origin) return { 'X-API-Key': apiKey };
  return undefined;
}

function outputType(response: Response, firstBytes: Buffer, context: CloudTaskContext | undefined): string {
  if (context?.kind === '3d') {
    if (firstBytes.toString('latin1') !== 'glTF') throw new Error('MEDIA_PROVIDER_GLB_INVALID');
    return 'model/gltf-binary';
  }
  const usual = context?.kind === 'video' ? 'video/mp4' : 'application/octet-stream';
  return response.headers.get('content-type') ?? usual;
}

export { planMediaProviderRequest, planMediaProviderStatusRequest } from './plans/plan.ts';
export { redact };
