// The page's way to a ComfyUI: a few of its routes, each bounded. ComfyUI itself is closed to pages.
import type { ProxiedRequest } from '../../../config/contracts/comfy/run-requests.ts';
import { isNonEmptyText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { comfyFetch } from '../../comfy/comfy-endpoint.ts';
import { readNodeDefinitions } from '../../comfy/node-definitions.ts';
import { boundedBytes, boundedJson } from '../../network/bounded-body.ts';
import type { ConnectionPort } from './run-endpoints.ts';

/**
 * Matched against path and query together and anchored at both ends. A history id is a single
 * segment without dots, so /history/../free does not match.
 */
const READS = /^\/(?:system_stats|object_info|queue|history(?:\/[A-Za-z0-9_-]{1,256})?|view)(?:\?[^#]*)?$/;
/**
 * Compared as whole strings: a query or a trailing slash makes a write path unknown.
 */
const WRITES = ['/prompt', '/queue', '/interrupt', '/upload/image'];
const REQUEST_MS = 60_000;
const MAX_BODY_BYTES = 10 * 1024 ** 2;
/**
 * Counts base64 characters, not bytes: 16 Mi characters decode to at most 12 MiB of picture.
 */
const MAX_UPLOAD_CHARACTERS = 16 * 1024 ** 2;

export type ProxyAnswer =
  { serviceId?: string; json: unknown } | { serviceId?: string; dataBase64: string; mimeType: string };

/**
 * A request passes the selection check, the route check and the body check in that order, and only
 * then reaches ComfyUI. The endpoint is resolved anew for each request.
 */
export function createComfyProxyService({
  connectionStore,
  fetchImpl = fetch,
}: {
  connectionStore: Pick<ConnectionPort, 'resolve'>;
  fetchImpl?: typeof fetch;
}) {
  return Object.freeze({
    async request(request: ProxiedRequest): Promise<ProxyAnswer> {
      const { path, serviceId: wanted, expectedMode, expectedOrigin, method = 'GET', nodeTypes } = request;
      const endpoint = connectionStore.resolve(isNonEmptyText(wanted) ? wanted : undefined);
      // An expectation that the page leaves out is not checked. One that it gives must equal the
      // endpoint resolved now, so a page that still shows one ComfyUI cannot send its work to
      // another.
      const isChanged =
        (expectedMode && expectedMode !== endpoint.mode) ||
        (expectedOrigin && expectedOrigin !== endpoint.origin);
      if (isChanged) throw new Error('COMFY_PROXY_SELECTION_CHANGED');
      // Reads are matched by pattern and writes by list; a method other than GET and POST is
      // refused whatever the path.
      const isRoute = method === 'GET' ? READS.test(path) : method === 'POST' && WRITES.includes(path);
      if (!isRoute) throw new Error('COMFY_PROXY_ROUTE_FORBIDDEN');

      // Built before the first fetch, so a bad or oversized body fails without ComfyUI being
      // asked.
      const sent =
        method === 'GET' ? {} : path === '/upload/image' ? upload(request.upload) : jsonBody(request.body);
      // Callers only ever get a successful response, since other statuses throw with their number
      // in the code. Each call starts its own 60-second limit.
      const ask = async (place: string): Promise<Response> => {
        const response = await comfyFetch(fetchImpl, endpoint, place, {
          method,
          ...sent,
          headers: { Accept: 'application/json', ...sent.headers },
          signal: AbortSignal.timeout(REQUEST_MS),
        });
        if (response.ok) return response;
        // The error text is not read, so the body is cancelled to let go of the connection.
        await response.body?.cancel();
        throw new Error(`COMFY_PROXY_HTTP_${response.status}`);
      };
      const { serviceId } = endpoint;
      // This holds only for the bare path and a list of types; otherwise the whole catalogue is
      // fetched below.
      if (path === '/object_info' && Array.isArray(nodeTypes)) {
        const askJson = async (place: string) => boundedJson(await ask(place));
        return { serviceId, json: await readNodeDefinitions(askJson, nodeTypes.map(textOf)) };
      }
      const response = await ask(path);
      if (!path.startsWith('/view?')) return { serviceId, json: await boundedJson(response) };
      const bytes = await boundedBytes(response);
      const mimeType = response.headers.get('content-type') ?? 'application/octet-stream';
      return { serviceId, dataBase64: Buffer.from(bytes).toString('base64'), mimeType };
    },
  });
}

interface Sent {
  body?: string | FormData;
  headers?: Record<string, string>;
}

/**
 * The limit applies to the serialized UTF-8 bytes, so a text with many non-ASCII characters
 * reaches it sooner than its length suggests. A missing body is sent as an empty object.
 */
function jsonBody(value: unknown): Sent {
  const body = JSON.stringify(value ?? {});
  if (Buffer.byteLength(body) > MAX_BODY_BYTES) throw new Error('COMFY_PROXY_REQUEST_TOO_LARGE');
  return { body, headers: { 'Content-Type': 'application/json' } };
}

function upload(value: unknown): Sent {
  const { dataBase64, name, subfolder = '' }: JsonObject = objectOf(value);
  // The name must be a bare file name with a picture extension: start.png passes, a/start.png does
  // not. The subfolder may hold slashes, but no double dot, backslash or line break, which keeps
  // it from climbing out with dots. Each failure gives the same code.
  const isValid =
    typeof dataBase64 === 'string' &&
    dataBase64.length <= MAX_UPLOAD_CHARACTERS &&
    /^[A-Za-z0-9+/]*={0,2}$/.test(dataBase64) &&
    /^[\w.-]+\.(png|jpe?g|webp)$/i.test(textOf(name)) &&
    typeof subfolder === 'string' &&
    !/\.\.|[\\\r\n]/.test(subfolder);
  if (!isValid) throw new Error('COMFY_PROXY_UPLOAD_INVALID');
  const body = new FormData();
  body.append('image', new Blob([Buffer.from(dataBase64, 'base64')]), textOf(name));
  body.append('subfolder', subfolder);
  body.append('type', 'input');
  body.append('overwrite', 'false');
  // No Content-Type is set, because fetch must write it itself with the boundary of the form.
  return { body };
}
