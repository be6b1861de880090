// Requests to the local server: time-outs that say what they waited for, and answers read the same way everywhere.
import { failure, thrown } from '../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { RenderedClip, RenderedFilm } from '../../config/contracts/local-backend-api.ts';
import { queryOf } from '../../config/contracts/operations/routes.ts';
import { bridgeFetch } from './bridge-session.ts';
import { routeFor } from './local-backend-routes.ts';
import { serverFetch } from './server-fetch.ts';

export const DEFAULT_HTTP_TIMEOUT_MS = 120_000;

export type HttpSender = (url: string, options: RequestInit) => Promise<Response>;

/** A sender that ends with the caller's signal or after `timeoutMs`, whichever comes first. */
export function createLocalBackendHttpRequest(base: string) {
  return async (
    url: string,
    options: RequestInit,
    timeoutMs: number,
    send: HttpSender = serverFetch,
  ): Promise<Response> => {
    const timeout = AbortSignal.timeout(timeoutMs);
    const signal = options.signal ? AbortSignal.any([options.signal, timeout]) : timeout;
    try {
      return await send(url, { ...options, signal });
    } catch (error) {
      if (!timeout.aborted || options.signal?.aborted) throw error;
      throw failure('local_backend_timeout', { timeoutMs, path: url.slice(base.length) });
    }
  };
}

/**
 * The answer's record; a status outside 200 to 299 fails with the server's own error text. An answer that breaks off
 * fails too: it says nothing about what the server did.
 */
export async function readJsonAnswer(answer: Response): Promise<unknown> {
  const refused = `local_backend_http_${answer.status}`;
  const value = parsed(await answer.text(), { error: refused });
  if (answer.ok) return value;
  throw Object.assign(thrown(textOf(objectOf(value).error) ? value : refused), { status: answer.status });
}

function parsed(text: string, otherwise: unknown): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return otherwise;
  }
}

/** For what a page has recorded: a clip of the clip editor, or a film of the 3D stage. */
function createRenderedFinalizer<Film extends { blob: Blob; signal?: AbortSignal }>(
  route: string,
  send: HttpSender,
) {
  return async ({ blob, signal, ...film }: Film): Promise<unknown> => {
    const headers = { 'Content-Type': 'application/octet-stream' };
    const sent = {
      method: 'POST',
      body: blob,
      cache: 'no-store',
      headers,
      ...(signal && { signal }),
    } as const;
    return readJsonAnswer(await send(`${route}${queryOf(film)}`, sent));
  };
}

export const createClipRenderedFinalizer = (send: HttpSender) =>
  createRenderedFinalizer<RenderedClip>('/api/clip/finalize-rendered', send);
export const createDirectorRenderedFinalizer = (send: HttpSender) =>
  createRenderedFinalizer<RenderedFilm>('/api/director/finalize-rendered', send);

const sendFromDesktop: HttpSender = (url, options) =>
  createLocalBackendHttpRequest('')(url, options, DEFAULT_HTTP_TIMEOUT_MS, bridgeFetch);
export const createDesktopClipRenderedFinalizer = () => createClipRenderedFinalizer(sendFromDesktop);
export const createDesktopDirectorRenderedFinalizer = () => createDirectorRenderedFinalizer(sendFromDesktop);

/** A method that the host's bridge lacks, answered by the server. */
export async function callServer(name: string, payload: Record<string, unknown>): Promise<unknown> {
  const { method, path, body } = routeFor(name, payload);
  const request = createLocalBackendHttpRequest('');
  const sent = { method, body: JSON.stringify(body) };
  return readJsonAnswer(await request(path, sent, DEFAULT_HTTP_TIMEOUT_MS, bridgeFetch));
}
