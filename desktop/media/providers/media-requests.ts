// The host's one road to cloud providers. A submit may cost money: it is sent once, whatever becomes of it. The page gets
// the result, or the task to ask for, and never a key.
import type {
  CloudMediaInput,
  CloudMediaRoute,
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
import { withoutWhereabouts } from '../../../local-backend/assets/without-whereabouts.ts';
import { identifyMedia } from '../../../local-backend/files/file-identity.ts';
import { createCredentialedFetch } from '../../../local-backend/network/credentialed-fetch.ts';
import { errorWithoutSecrets } from '../../../local-backend/network/without-secrets.ts';
import { findMediaUrl, readBody, readBytes, readProviderJson, readText, redact } from './answers.ts';
import { downloaded, immediateMedia, locatedOutput } from './outputs.ts';
import { planMediaProviderRequest, planMediaProviderStatusRequest } from './plans/plan.ts';
import {
  assertBusinessResult,
  authorizeAsyncProfile,
  prepareAsyncInputs,
  projectAsyncResult,
} from './protocol-tasks.ts';
import type { Exchange, ProviderCalls } from './provider-calls.ts';
import type { MediaProviderProfile, MediaProviderSettings } from './provider-settings.ts';
import type { MediaProviderRequestPlan, ProviderForm, ProviderUploadFile } from './request-plan.ts';
import { projectCloudWorkflowResult, runningHubTaskState } from './workflow-requests.ts';

const BUDGETS = { audio: 780_000, image: 300_000, video: 30_000, '3d': 30_000 } as const;
/** What goes along has to get there over a slow line, too: one that takes a megabit a second. */
const CHARACTERS_PER_MS = 125;
const QUERY_MS = 60_000;
const MUST_ANSWER_AT_ONCE = ['openai-image', 'openai-compatible', 'custom'];
const OUTPUT_MISSING = 'MEDIA_PROVIDER_COMPLETED_OUTPUT_MISSING';

type Profiles = Pick<MediaProviderSettings, 'provider'>;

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
  /** The last moment at which nothing has been ordered. */
  beforeLeaving: () => Promise<void> = async () => {},
): Promise<MediaProviderSubmitResult> {
  const { source, kind, timeoutMs } = payload;
  const input = withoutNotes(payload.input ?? {});
  if (!isVeskTaskSource(source)) throw new Error('media_request_source_invalid');
  const stored = settings.provider(payload.providerId);
  const route: CloudMediaRoute = { ...payload.route, kind };
  const usual = (BUDGETS[kind] ?? BUDGETS.video) + sendingMs(input);
  const budget = Math.min(900_000, Math.max(5000, Number(timeoutMs) || usual));
  return withoutKeys(stored, (know, secrets) =>
    exchange(fetchImpl, budget, async (running) => {
      const profile = know(await authorizeAsyncProfile(stored, running.calls.requestJson));
      const prepared = await prepareAsyncInputs(profile, route, input, running.calls);
      const plan = planMediaProviderRequest(profile, route, prepared);
      await beforeLeaving();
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
        const media = await immediateMedia(running, profile, plan, body, kind);
        if (media) body._media = media;
        else if (plan.asyncProtocol || MUST_ANSWER_AT_ONCE.includes(providerId)) {
          throw new Error('media_provider_response_invalid');
        }
      }
      const task =
        projectCloudWorkflowResult(providerId, body, plan.context, true) ??
        projectAsyncResult(providerId, body, plan.context, true);
      if (task) body._cloudTask = task;
      return { ...common, taskField: plan.taskField ?? null, response: redacted(body, secrets) };
    }),
  );
}

/** A service sees what is shown, not where it was taken, nor by which name its user knows it. */
function withoutNotes(input: CloudMediaInput): CloudMediaInput {
  const plain = (base64: string, kind = 'image') => {
    const bytes = withoutWhereabouts(Buffer.from(base64, 'base64'));
    const name = `reference${identifyMedia(bytes, kind)?.extension ?? ''}`;
    return { base64: bytes.toString('base64'), name };
  };
  const { images, imageBase64, audioBase64 } = input;
  const sound = isNonEmptyText(audioBase64) ? plain(audioBase64, 'audio') : undefined;
  return {
    ...input,
    ...(Array.isArray(images) && {
      images: images.map((image) =>
        isNonEmptyText(image?.base64) ? { ...image, ...plain(image.base64, image.kind) } : image,
      ),
    }),
    ...(isNonEmptyText(imageBase64) && { imageBase64: plain(imageBase64).base64 }),
    ...(sound && { audioBase64: sound.base64, filename: sound.name }),
  };
}

const sendingMs = ({ images }: CloudMediaInput): number =>
  listOf(images).reduce<number>((sum, image) => sum + textOf(objectOf(image).base64).length, 0) /
  CHARACTERS_PER_MS;

export async function queryMediaProviderTask(
  settings: Profiles,
  payload: MediaProviderTaskQuery,
  fetchImpl: typeof fetch = fetch,
): Promise<MediaProviderQueryResult> {
  const stored = settings.provider(payload.providerId);
  return withoutKeys(stored, (know, secrets) =>
    exchange(fetchImpl, QUERY_MS, async (running) => {
      const profile = know(await authorizeAsyncProfile(stored, running.calls.requestJson));
      const plan = planMediaProviderStatusRequest(profile, payload);
      const { providerId } = profile;
      const response = await running.send(plan.url, requestOf(plan));
      const body = await readBody(response);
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
      return { ok: true, providerId, status: response.status, response: redacted(body, secrets) };
    }),
  );
}

/** What goes wrong is told without the keys, wherever a provider may have repeated them. */
async function withoutKeys<Answer>(
  stored: MediaProviderProfile,
  work: (
    know: (profile: MediaProviderProfile) => MediaProviderProfile,
    secrets: ReadonlySet<string>,
  ) => Promise<Answer>,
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
    return await work(know, secrets);
  } catch (error) {
    throw errorWithoutSecrets(error, secrets);
  }
}

/** The media is long, and what a poll must send back stays as it is. */
function redacted({ _media, _cloudTask, ...rest }: JsonObject, secrets: ReadonlySet<string>): JsonObject {
  const task = objectOf(_cloudTask);
  const outputUrl = redact(task.outputUrl, secrets);
  return {
    ...(redact(rest, secrets) as JsonObject),
    ...(_media !== undefined && { _media }),
    ...(_cloudTask !== undefined && {
      _cloudTask: { ...task, ...(outputUrl !== undefined && { outputUrl }) },
    }),
  };
}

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
  const bytes = await readBytes(response, 'media_provider_response_too_large');
  const contentType = response.headers.get('content-type') ?? 'application/octet-stream';
  return { contentType, bytes: bytes.length, base64: bytes.toString('base64') };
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

export { redact };
