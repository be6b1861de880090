// Where the result of a generation lies, and how it is fetched: from https addresses only, and with the key only where it
// belongs.
import { setTimeout as sleep } from 'node:timers/promises';
import { MAX_RESPONSE_BYTES } from '../../../config/contracts/cloud-media/answer-sizes.ts';
import type { CloudTaskContext } from '../../../config/contracts/cloud-media/provider-requests.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { validateRemoteUrl } from '../../../local-backend/network/remote-url.ts';
import { type FetchedAsset, findMediaBase64, findMediaUrl, readAsset } from './answers.ts';
import { at } from './protocol-tasks.ts';
import type { Exchange } from './provider-calls.ts';
import { isWithin, VEO_DOMAIN } from './provider-places.ts';
import type { MediaProviderProfile } from './provider-settings.ts';
import type { MediaProviderRequestPlan } from './request-plan.ts';

const MAX_REDIRECTS = 5;
const RESTS_MS = [1000, 3000];
const PASSING_STATUS = /_http_(?:404|408|429|5\d\d)$/;

/** A result may lie in a private network only where the provider itself is, whose address the user gave. */
function safeOutputUrl(text: string, { baseUrl }: MediaProviderProfile): URL {
  const url = new URL(text);
  const invalid = () => new Error('MEDIA_PROVIDER_OUTPUT_URL_INVALID');
  if (url.protocol !== 'https:' || url.username || url.password) throw invalid();
  if (url.origin === URL.parse(baseUrl)?.origin) return url;
  try {
    return validateRemoteUrl(url.href);
  } catch {
    throw invalid();
  }
}

/** Without a key. What holds for an address holds for all that it redirects to. */
async function fetchOutput({ fetchOpenly }: Exchange, profile: MediaProviderProfile, first: URL) {
  let url = first;
  for (let hop = 0; ; hop += 1) {
    const response = await fetchOpenly(url.href, { redirect: 'manual' });
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || !location || hop === MAX_REDIRECTS) return response;
    await response.body?.cancel();
    url = safeOutputUrl(URL.parse(location, url)?.href ?? location, profile);
  }
}

async function readOutput({ untimed, stop }: Exchange, response: Response): Promise<FetchedAsset> {
  if (!response.ok) throw new Error(`media_provider_output_http_${response.status}`);
  untimed();
  return readAsset(response, stop);
}

/** What a provider of pictures or sounds sends along with its first answer. */
export async function immediateMedia(
  exchange: Exchange,
  profile: MediaProviderProfile,
  { asyncProtocol }: MediaProviderRequestPlan,
  body: JsonObject,
  kind: 'image' | 'audio',
) {
  const usualType = kind === 'image' ? 'image/png' : 'audio/mpeg';
  const inline = asyncProtocol === 'gemini-image' ? geminiImage(body) : undefined;
  const url = declaredOutput(asyncProtocol, body) ?? (inline ? undefined : findMediaUrl(body));
  if (url) {
    const { base64, contentType } = await fetchedWithRetries(exchange, profile, safeOutputUrl(url, profile));
    return { base64, contentType: contentType ?? usualType };
  }
  const base64 = textOf(inline?.data) || findMediaBase64(body);
  if (!base64) return undefined;
  const size = Buffer.byteLength(base64, 'base64');
  if (size < 1 || size > MAX_RESPONSE_BYTES) throw new Error('media_provider_output_size_invalid');
  const declared = at(body, 'data.0.mime_type');
  const contentType = textOf(inline?.mimeType) || (typeof declared === 'string' ? declared : usualType);
  return { base64, contentType };
}

/** Nobody can ask for it later, as for the result of a task: a fault on the way must not cost what was paid for. */
async function fetchedWithRetries(exchange: Exchange, profile: MediaProviderProfile, url: URL) {
  for (let attempt = 0; ; attempt += 1) {
    try {
      const response = await fetchOutput(exchange, profile, url);
      const { base64 } = await readOutput(exchange, response);
      return { base64, contentType: response.headers.get('content-type') };
    } catch (error) {
      // A broken connection is a TypeError.
      const isPassing = error instanceof TypeError || PASSING_STATUS.test((error as Error).message);
      const rest = RESTS_MS[attempt];
      if (!isPassing || rest === undefined) throw error;
      await sleep(rest);
    }
  }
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

/** Some providers tell where the result lies only when asked once more. */
export async function locatedOutput(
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

export async function downloaded(
  exchange: Exchange,
  profile: MediaProviderProfile,
  { asyncProtocol, context }: MediaProviderRequestPlan,
  outputUrl: string,
) {
  const url = safeOutputUrl(outputUrl, profile);
  const headers = keyForOutput(url, profile, asyncProtocol);
  const response = headers
    ? await exchange.fetchOpenly(url.href, { headers, redirect: 'error' })
    : await fetchOutput(exchange, profile, url);
  const { base64, firstBytes } = await readOutput(exchange, response);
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
