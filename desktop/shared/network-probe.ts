// Bounded requests on the desktop's own way to the network, and whether given services answer on it.
import { messageOf } from '../../config/contracts/failure.ts';
import { listOf } from '../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';
import type { Network } from '../runtime/system/network.ts';

export interface NetworkResource {
  status: number;
  body?: string;
}

export type NetworkProbeResult =
  { url: string; reachable: true; status: number } | { url: string; reachable: false; error: string };

const PROBE_LIMIT = 12;
const PROBE_MS = 5000;

/** One GET. Without `maxBodyBytes` the body is not read. */
export async function getDesktopNetworkResource(
  network: Pick<Network, 'fetch'>,
  url: string,
  options: { timeoutMs: number; maxBodyBytes?: number; denyRedirects?: boolean },
): Promise<NetworkResource> {
  const { timeoutMs, maxBodyBytes = 0, denyRedirects = false } = options;
  const request = new AbortController();
  const timer = setTimeout(() => request.abort(new Error('DESKTOP_NETWORK_TIMEOUT')), timeoutMs);
  try {
    const redirect = denyRedirects ? 'error' : 'follow';
    const answer = await network.fetch(url, { redirect, signal: request.signal });
    if (maxBodyBytes === 0) return { status: answer.status };
    return { status: answer.status, body: await readBounded(answer, maxBodyBytes) };
  } catch (error) {
    if (request.signal.aborted) throw request.signal.reason;
    if (error instanceof Error && error.name === 'AbortError') throw new Error('DESKTOP_NETWORK_ABORTED');
    throw reasonOf(error);
  } finally {
    clearTimeout(timer);
    // Ends what was not read to its end.
    request.abort();
  }
}

export async function probeNetworkServices(
  values: unknown,
  request: (url: string) => Promise<NetworkResource>,
): Promise<NetworkProbeResult[]> {
  const given = listOf(values).filter(Boolean);
  const urls = [...new Set(given.map(normalizeProbeUrl))].slice(0, PROBE_LIMIT);
  return Promise.all(
    urls.map(async (url): Promise<NetworkProbeResult> => {
      try {
        return { url, reachable: true, status: (await request(url)).status || 0 };
      } catch (error) {
        const message = messageOf(error);
        return { url, reachable: false, error: message.slice(0, 300) };
      }
    }),
  );
}

/** For the channel "settings:network-probe". */
export function probeThroughDesktop(network: Pick<Network, 'fetch'>, urls: unknown) {
  return probeNetworkServices(urls, (url) =>
    getDesktopNetworkResource(network, url, { timeoutMs: PROBE_MS }),
  );
}

export function normalizeProbeUrl(value: unknown): string {
  const url = new URL(String(value).trim());
  const isAllowed = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url.hostname));
  if (!isAllowed) throw new Error('network_probe_url_not_allowed');
  url.username = '';
  url.password = '';
  return url.href;
}

async function readBounded(answer: Response, maxBytes: number): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of answer.body ?? []) {
      size += chunk.length;
      if (size > maxBytes) break;
      chunks.push(chunk);
    }
  } catch (cause) {
    throw new Error('DESKTOP_NETWORK_RESPONSE_ABORTED', { cause });
  }
  if (size > maxBytes) throw new Error('DESKTOP_NETWORK_RESPONSE_TOO_LARGE');
  return Buffer.concat(chunks).toString('utf8');
}

/** "fetch failed" tells nobody anything; its cause does. */
function reasonOf(error: unknown): unknown {
  if (!(error instanceof TypeError) || !(error.cause instanceof Error)) return error;
  const { cause } = error;
  return cause.message === 'unexpected redirect' ? new Error('DESKTOP_NETWORK_REDIRECTED', { cause }) : cause;
}
