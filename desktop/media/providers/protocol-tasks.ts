// Around a request of the table's protocols: a token before it, references that must be up first, and afterwards what the
// answer says of the task.
import { createHmac, randomUUID } from 'node:crypto';
import {
  assertProviderReferences,
  mediaProviderProtocol,
  providerParameterValues,
} from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudMediaRoute,
  CloudMediaTask,
  CloudReference,
  CloudTaskContext,
  MediaProviderTaskQuery,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { providerWords } from '../../../config/contracts/cloud-media/provider-words.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { protocolFor } from './plans/protocol-plan.ts';
import { TEXT_AND_IMAGE } from './plans/three-d-protocols.ts';
import type { ProviderCalls, RequestJson } from './provider-calls.ts';
import { isWithin, UPLOAD_REGIONS, UPLOAD_STORAGE_DOMAIN } from './provider-places.ts';
import type { MediaProviderProfile } from './provider-settings.ts';
import { imageFile, requireReferenceRoleCombination, validateReferenceMedia } from './reference-media.ts';
import {
  bearer,
  joined,
  keyHeader,
  type MediaProviderRequestPlan,
  pathSegments,
  required,
  taskName,
} from './request-plan.ts';
import { prepareCloudWorkflowInputs } from './workflow-requests.ts';

/**
 * Compared with the state as lower-case text, so a number 8 in an answer matches '8' here just as
 * "FAILED" matches 'failed'.
 */
const TERMINAL = ['failed', 'failure', 'error', 'cancelled', 'canceled', 'expired', '8', '7'];
const MISMATCH = 'MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH';

/** The value at a dotted path; a number counts in a list. */
export function at(value: unknown, path = ''): unknown {
  // Once a step finds null or undefined, the rest of the path gives undefined instead of throwing.
  // For { data: [{ url: 'u' }] }, the path 'data.0.url' gives 'u' and 'data.1.url' gives
  // undefined.
  return path
    .split('.')
    .reduce(
      (found: unknown, step) => (found === null || found === undefined ? undefined : Object(found)[step]),
      value,
    );
}

/** Some providers take a signed or a fetched token in place of the stored key. */
export async function authorizeAsyncProfile(
  profile: MediaProviderProfile,
  requestJson: RequestJson,
): Promise<MediaProviderProfile> {
  // The result is a copy with another apiKey; the profile that came in stays as it was. A kling
  // profile without a secretKey passes both conditions and keeps its stored key.
  const { providerId, credentialFields = {} } = profile;
  if (providerId === 'kling' && credentialFields.secretKey) {
    return { ...profile, apiKey: signedToken(credentialFields) };
  }
  if (providerId !== 'hi3d' || !credentialFields.clientId) return profile;
  const secret = required(credentialFields.clientSecret, 'client_secret');
  const basic = Buffer.from(`${credentialFields.clientId}:${secret}`).toString('base64');
  const answer = await requestJson(joined(profile, '/open-api/v1/auth/token'), {
    method: 'POST',
    headers: { Authorization: `Basic ${basic}`, 'Content-Type': 'application/json' },
    body: '{}',
  });
  // A refusal may come inside a successful HTTP answer, so it is thrown here, before the token is
  // looked for.
  assertBusinessResult(answer);
  return { ...profile, apiKey: required(at(answer, 'data.accessToken'), 'access_token') };
}

/**
 * Builds a JWT: header and claims as base64url, then an HMAC over exactly that text. Times are in
 * seconds. With now = 1000 the token holds from 995 to 1300; the five seconds back allow for a
 * provider whose clock runs a little behind.
 */
function signedToken({ accessKey, secretKey }: Record<string, string>): string {
  const now = Math.floor(Date.now() / 1000);
  const claims = { iss: required(accessKey, 'access_key'), nbf: now - 5, exp: now + 300 };
  const parts = [{ alg: 'HS256', typ: 'JWT' }, claims];
  const text = parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
  return `${text}.${createHmac('sha256', secretKey!).update(text).digest('base64url')}`;
}

export async function prepareAsyncInputs(
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
  calls: ProviderCalls,
): Promise<CloudMediaInput> {
  // Comes before the lookup of a protocol, so these routes get none of the checks and uploads
  // below.
  if (profile.providerId === 'liblib' || route.workflowApi) {
    return prepareCloudWorkflowInputs(profile, route, input, calls);
  }
  const declaration = protocolFor(profile, route);
  if (!declaration) return input;
  const references = input.images ?? [];
  // All checks stand before the first upload, so input that they refuse sends no file. The values
  // that providerParameterValues returns are not used here.
  assertProviderReferences(declaration, references);
  providerParameterValues(declaration, input.controls);
  for (const reference of references) validateReferenceMedia(declaration, reference);
  const { protocol } = declaration;
  // A reference without a kind counts as an image. With images alone, wan3 falls through to the
  // return of the unchanged input below.
  if (protocol === 'wan3' && references.some(({ kind = 'image' }) => kind !== 'image')) {
    return { ...input, images: await toTemporaryStorage(profile, route.modelId, references, calls) };
  }
  // Only the first reference is uploaded for tripo and pixverse. Without one, the input goes on as
  // it came.
  const [first] = references;
  if (!first || (protocol !== 'tripo' && protocol !== 'pixverse')) return input;
  // Thrown before the upload. A prompt of nothing but spaces counts as no prompt.
  if (protocol === 'tripo' && textOf(input.prompt).trim()) throw new Error(TEXT_AND_IMAGE);
  return { ...input, uploadedImage: await uploadedImage(profile, protocol, first, calls) };
}

async function uploadedImage(
  profile: MediaProviderProfile,
  protocol: 'tripo' | 'pixverse',
  image: CloudReference,
  { upload }: ProviderCalls,
): Promise<string> {
  // The two protocols differ in the form field, the headers, the path and the place of the token
  // in the answer; the order of steps is the same for both.
  const isTripo = protocol === 'tripo';
  const file = imageFile(image, isTripo ? 'file' : 'image');
  const headers: Record<string, string> = isTripo
    ? { Authorization: `Bearer ${profile.apiKey}` }
    : { 'API-KEY': profile.apiKey, 'Ai-trace-id': randomUUID() };
  const path = isTripo ? '/v3/files' : '/openapi/v2/image/upload';
  const answer = await upload(joined(profile, path), file, headers);
  assertBusinessResult(answer);
  // Tripo's token is taken from inside data first and from the top level of the answer only when
  // data has none.
  const token = isTripo ? (at(answer, 'data.file_token') ?? answer.file_token) : at(answer, 'Resp.img_id');
  return required(token, 'uploaded_image');
}

async function toTemporaryStorage(
  profile: MediaProviderProfile,
  model: string,
  references: readonly CloudReference[],
  { requestJson, uploadForm }: ProviderCalls,
): Promise<CloudReference[]> {
  // One policy is fetched for the whole list, then each video or audio is sent with it, one after
  // the other. The result keeps the order and length of the list: images pass unchanged, the
  // others gain a temporaryUrl.
  requireReferenceRoleCombination(references);
  const host = new URL(profile.baseUrl).hostname;
  // The saved address decides which endpoint gives the policy, and so where the key is sent. A
  // host such as x.cn-beijing.maas.aliyuncs.com leads to the first region; a host of neither
  // region is refused before any request.
  const region = UPLOAD_REGIONS.find(({ api, services }) => host === api || isWithin(host, services));
  if (!region) throw new Error('MEDIA_PROVIDER_UPLOAD_REGION_UNSUPPORTED');
  const query = `?action=getPolicy&model=${encodeURIComponent(model)}`;
  const answer = await requestJson(`${region.endpoint}/api/v1/uploads${query}`, {
    headers: { Authorization: `Bearer ${profile.apiKey}` },
  });
  assertBusinessResult(answer);
  const policy = objectOf(answer.data);
  const uploadHost = required(policy.upload_host, 'upload_host');
  // The address comes out of an answer, and files and signed fields will go there, so it is
  // checked first. URL.parse gives null for text that is no address, which then fails the check
  // like a wrong protocol does. The domain counts by whole labels: x.aliyuncs.com passes,
  // xaliyuncs.com doesn't.
  const target = URL.parse(uploadHost);
  const isStorage =
    target?.protocol === 'https:' &&
    isWithin(target.hostname, UPLOAD_STORAGE_DOMAIN) &&
    !target.username &&
    !target.password;
  if (!isStorage) throw new Error('MEDIA_PROVIDER_UPLOAD_HOST_INVALID');
  const uploaded: CloudReference[] = [];
  for (const reference of references) {
    if ((reference.kind ?? 'image') === 'image') {
      uploaded.push(reference);
      continue;
    }
    const { mimeType } = reference;
    const bytes = Buffer.from(reference.base64, 'base64');
    // The limit is compared with the decoded bytes, not with the longer base64 text. A policy of
    // 100 allows up to and including 104857600 bytes. Without a number in the policy the limit is
    // NaN, and the file is refused rather than sent unmeasured.
    const limit = Number(policy.max_file_size_mb ?? Number.NaN) * 1024 * 1024;
    if (!Number.isFinite(limit) || bytes.length > limit)
      throw new Error('MEDIA_PROVIDER_REFERENCE_UNSUPPORTED');
    // Whatever is neither video nor wav gets the ending mp3.
    const extension = reference.kind === 'video' ? 'mp4' : mimeType.includes('wav') ? 'wav' : 'mp3';
    const filename = `${randomUUID()}.${extension}`;
    const key = `${required(policy.upload_dir, 'upload_dir').replace(/\/$/, '')}/${filename}`;
    // These fields stand in for a login: the storage gets the signed policy, and the provider key
    // is not among them.
    const fields = {
      OSSAccessKeyId: required(policy.oss_access_key_id, 'oss_key'),
      Signature: required(policy.signature, 'oss_signature'),
      policy: required(policy.policy, 'oss_policy'),
      'x-oss-object-acl': required(policy.x_oss_object_acl, 'oss_acl'),
      'x-oss-forbid-overwrite': required(policy.x_oss_forbid_overwrite, 'oss_overwrite'),
      key,
      success_action_status: '200',
    };
    await uploadForm(target.href, fields, { field: 'file', bytes, mimeType, filename });
    uploaded.push({ ...reference, temporaryUrl: `oss://${key}` });
  }
  return uploaded;
}

/** Many providers say "200 OK" and mean no. */
export function assertBusinessResult(body: JsonObject): void {
  // Looks at several shapes of refusal at once, since the callers pass answers of different
  // providers. It returns nothing when all is well and throws otherwise.
  const { error, Error: otherError, message, msg, ErrMsg } = body;
  // Turns null into undefined, so { code: null } counts as an answer without a code.
  const [code, ErrCode] = [body.code ?? undefined, body.ErrCode ?? undefined];
  const base = objectOf(body.base_resp);
  const isRefused =
    Boolean(error) ||
    Boolean(otherError) ||
    (base.status_code !== undefined && base.status_code !== null && base.status_code !== 0) ||
    (code !== undefined && ![0, 200, '0', '200', 'SUCCESS'].includes(code as number)) ||
    (ErrCode !== undefined && ErrCode !== 0);
  if (!isRefused) return;
  // The first reason that isn't empty wins, from the most telling to the bare code: { code: 1001,
  // message: 'busy' } ends as MEDIA_PROVIDER_REJECTED:busy, { code: 1001 } as
  // MEDIA_PROVIDER_REJECTED:1001. An error object without a message is written out as JSON. The
  // text is cut at 500 characters.
  const reasons = [objectOf(error).message, error, message, msg, ErrMsg, base.status_msg, code];
  const reason = reasons.find(Boolean);
  const text = isObject(reason) ? JSON.stringify(reason) : String(reason);
  throw new Error(`MEDIA_PROVIDER_REJECTED:${text.slice(0, 500)}`);
}

export function projectAsyncResult(
  providerId: string,
  body: JsonObject,
  context: CloudTaskContext | undefined,
  submitted = false,
): CloudMediaTask | undefined {
  // Undefined means that the answer isn't read here: there is no context, no declaration for its
  // model, or one that sets asyncResult to false.
  const declaration = context && mediaProviderProtocol(providerId, context.modelId, context.kind);
  if (!declaration || declaration.asyncResult === false) return undefined;
  const { protocol, statusPath, outputPath, taskPath, success = [] } = declaration;
  // Has to come before the general check, which would see the same error field and throw a
  // rejected request instead of an ended task.
  if (protocol === 'veo' && !submitted && body.done === true && body.error) {
    throw endedTask('FAILED', body);
  }
  const state = protocol === 'rodin' ? rodinState(body.jobs) : at(body, statusPath);
  // A poll with { status: 'failed', error: 'x' }, where status is the declared path, throws
  // MEDIA_PROVIDER_TASK_FAILED; the same body after a submit throws MEDIA_PROVIDER_REJECTED:x.
  const isTerminal = TERMINAL.includes(String(state ?? '').toLowerCase());
  // To a submit the provider's own words are the answer; a poll ends.
  if (!isTerminal || submitted) assertBusinessResult(body);
  if (isTerminal) throw endedTask(String(state).toUpperCase(), body);
  const taskId = submitted ? at(body, taskPath) : undefined;
  // Tested against undefined, null and empty text one by one, so a numeric id of 0 is still an id.
  if (submitted && (taskId === undefined || taskId === null || taskId === '')) {
    throw new Error('MEDIA_PROVIDER_TASK_ID_MISSING');
  }
  // Compared with the raw state, so case and type must match the declaration, unlike the terminal
  // states above.
  const complete = success.includes(state);
  const output = protocol === 'hunyuan' ? glbIn(at(body, outputPath)) : at(body, outputPath);
  // Kept in the returned context because planAsyncMediaStatus asks for rodin by this key and not
  // by the task id.
  const subscriptionKey = submitted && protocol === 'rodin' ? at(body, 'jobs.subscription_key') : undefined;
  return {
    ...(submitted && { taskId: String(taskId) }),
    context:
      submitted && protocol === 'rodin'
        ? { ...context, subscriptionKey: required(subscriptionKey, 'subscription_key') }
        : context,
    state: state ?? 'queued',
    complete,
    ...(complete && typeof output === 'string' && { outputUrl: output }),
  };
}

/** Callers know it by its code alone. */
function endedTask(state: string, body: JsonObject): Error {
  // The code stays the same whether or not the provider said something; its words only travel
  // beside it.
  const code = `MEDIA_PROVIDER_TASK_${state}`;
  const said = providerWords(body);
  return said ? failure(code, { text: code, said }) : new Error(code);
}

/**
 * Folds the states of several jobs into one: a single 'Failed' fails the task, and 'Done' needs
 * all of them. ['Done', 'Waiting'] gives 'running'; an empty list gives 'queued', since every()
 * would call it done.
 */
function rodinState(jobs: unknown): string {
  const states = listOf(jobs).map((job) => objectOf(job).status);
  if (!states.length) return 'queued';
  if (states.includes('Failed')) return 'failed';
  return states.every((state) => state === 'Done') ? 'Done' : 'running';
}

/**
 * Gives undefined when no file is a glb; the result then carries no outputUrl, even if the task is
 * complete.
 */
function glbIn(outputs: unknown): unknown {
  const files = listOf(outputs).map(objectOf);
  return files.find(({ type }) => textOf(type).toLowerCase() === 'glb')?.url;
}

/** Nothing for a task of a provider with a way of its own. */
export function planAsyncMediaStatus(
  profile: MediaProviderProfile,
  { taskId: givenId, context }: MediaProviderTaskQuery,
): MediaProviderRequestPlan | undefined {
  const { providerId, apiKey } = profile;
  if (!context && mediaProviderProtocol(providerId)?.catalog === false) return undefined;
  const declaration = mediaProviderProtocol(providerId, context?.modelId, context?.kind);
  if (!declaration) {
    // A context whose provider is known but whose model or kind has no declaration is an error;
    // with an unknown provider there is simply no plan.
    const isDeclared = mediaProviderProtocol(providerId) ?? mediaProviderProtocol(context?.providerId ?? '');
    if (context && isDeclared) throw new Error(MISMATCH);
    return undefined;
  }
  // Also fails when there is no context at all, so past this check it is present and belongs to
  // this provider, kind and model.
  const isOwn =
    context?.providerId === providerId &&
    context.kind === declaration.kind &&
    declaration.models.includes(context.modelId);
  if (!isOwn) throw new Error(MISMATCH);
  const taskId = taskName(givenId);
  const { submit, imageSubmit, protocol, query = '' } = declaration;
  // The stored endpoint must equal a declared one with the model filled in. It is put into the
  // address below without encoding, so this check has to come first.
  const endpoints = [submit, imageSubmit].map((path) =>
    path?.replaceAll('{model}', pathSegments(context.modelId)),
  );
  if (!endpoints.includes(context.endpoint)) throw new Error(MISMATCH);

  // The common case is a GET with a bearer key. Each branch spreads this plan first, so what it
  // names afterwards replaces the method, address or headers.
  const plan = { method: 'GET' as const, headers: bearer(apiKey), asyncProtocol: protocol, context };
  const path = query
    .replaceAll('{id}', encodeURIComponent(taskId))
    .replaceAll('{endpoint}', context.endpoint);
  const url = joined(profile, path);
  switch (protocol) {
    case 'hunyuan':
      return { ...plan, url, method: 'POST', body: { model: context.modelId, id: taskId } };
    case 'rodin': {
      const subscription_key = required(context.subscriptionKey, 'subscription_key');
      return { ...plan, url, method: 'POST', body: { subscription_key } };
    }
    case 'runway':
      return { ...plan, url, headers: { ...plan.headers, 'X-Runway-Version': '2024-11-06' } };
    case 'vidu':
      return { ...plan, url, headers: bearer(apiKey, 'Token') };
    case 'pixverse':
      return { ...plan, url, headers: { ...keyHeader('API-KEY', apiKey), 'Ai-trace-id': randomUUID() } };
    case 'wan':
    case 'wan3':
      return { ...plan, url: joined(profile, path, '/api/v1') };
    // Here the task id is itself the path below /v1beta, so the declared query plays no part.
    case 'veo': {
      const operation = joined(profile, `/v1beta/${pathSegments(taskId)}`);
      return { ...plan, url: operation, headers: keyHeader('x-goog-api-key', apiKey) };
    }
    case 'pika':
      return { ...plan, url, headers: keyHeader('X-API-Key', apiKey) };
    case 'fal':
      return { ...plan, url, headers: bearer(apiKey, 'Key') };
    case 'bfl':
      return { ...plan, url, headers: keyHeader('x-key', apiKey) };
    default:
      return { ...plan, url };
  }
}
