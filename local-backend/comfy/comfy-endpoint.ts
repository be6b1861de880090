/*
 * The one gate for requests to the ComfyUI that a run uses. It is on this machine, or at an address that the user typed
 * in: no names are looked up, no redirect is followed, and only what runs need can be asked for.
 */
import { createHash } from 'node:crypto';
import { isIP } from 'node:net';
import { isNonEmptyText, textOf } from '../../config/contracts/json-values.ts';
import { assertLoopbackUrl } from '../../config/contracts/values/loopback-url.ts';
import { addressClass } from '../network/address-class.ts';
import { environmentWithKeys } from '../processes/own-keys.ts';

export type ComfyEndpoint = LocalComfyEndpoint | RemoteComfyEndpoint;

export interface LocalComfyEndpoint {
  mode: 'local-comfyui';
  /** Scheme, host and port. */
  origin: string;
  /** Under which the connection settings keep it. */
  serviceId?: string;
}

export interface RemoteComfyEndpoint {
  mode: 'remote-comfyui';
  origin: string;
  serviceId?: string;
  ip: string;
  port: number;
  tls: boolean;
  /** Of a private network. */
  private: boolean;
  /** The environment variable with the token for the server, or for a proxy before it. */
  remoteComfyTokenEnv?: string;
}

export interface RemoteComfySettings {
  remoteComfyIp?: unknown;
  remoteComfyPort?: unknown;
  remoteComfyHttps?: unknown;
  remoteComfyTokenEnv?: unknown;
}

/** How a remote ComfyUI has to be started, for the user to read. */
export interface RemoteConnectionPlan {
  origin: string;
  websocketUrl: string;
  listenArgs: string[];
  directTlsFilesRequired: boolean;
  tlsMayTerminateAtReverseProxy: boolean;
  requiresAlreadyRunningServer: true;
  remoteExecutionAvailable: false;
}

export const COMFY_API_PATH =
  /^\/(?:system_stats|object_info(?:\/[^/]{1,1024})?|queue|prompt|interrupt|view|upload\/image|history(?:\/[A-Za-z0-9_-]{1,256})?)$/;
const TOKEN_VARIABLE = /^(?:COMFY_PROXY_|FABRIO_COMFY_)[A-Z0-9_]{1,96}$/;
/** Some clients of Node's `fetch` bring their own connection, which would leave these rules behind. */
const CONNECTION_OPTIONS = ['dispatcher', 'agent', 'rejectUnauthorized'];
const DEFAULT_PORTS = { https: 443, http: 80 };

export function classifyRemoteIp(text: unknown): { ip: string; family: 4 | 6; private: boolean } {
  const address = textOf(text)
    .trim()
    .replace(/^\[(.*)\]$/, '$1');
  const family = isIP(address);
  if (family === 0) throw new Error('REMOTE_COMFY_LITERAL_IP_REQUIRED');
  const kind = addressClass(address);
  const isBroadcast = family === 4 && address.endsWith('.255');
  if (kind === 'special' || isBroadcast) throw new Error('REMOTE_COMFY_IP_FORBIDDEN');
  const ip = family === 6 ? new URL(`http://[${address}]`).hostname.slice(1, -1) : address;
  return { ip, family: family as 4 | 6, private: kind === 'private' };
}

export function remoteEndpoint(settings: RemoteComfySettings): RemoteComfyEndpoint {
  const { ip, family, private: isPrivate } = classifyRemoteIp(settings.remoteComfyIp);
  const port = Number(settings.remoteComfyPort);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new Error('REMOTE_COMFY_PORT_INVALID');
  const tls = settings.remoteComfyHttps === true;
  if (!tls && !isPrivate) throw new Error('REMOTE_COMFY_PUBLIC_HTTPS_REQUIRED');
  const host = family === 6 ? `[${ip}]` : ip;
  const origin = `${tls ? 'https' : 'http'}://${host}:${port}`;
  return { mode: 'remote-comfyui', origin, ip, port, tls, private: isPrivate };
}

/** Checks a stored endpoint by the same rules as on the day it was saved. */
export function assertComfyEndpoint(endpoint: ComfyEndpoint): ComfyEndpoint {
  if (endpoint.mode !== 'remote-comfyui') {
    const origin = assertLoopbackUrl(endpoint.origin, 'comfy_origin');
    return { ...endpoint, mode: 'local-comfyui', origin };
  }
  const invalid = () => new Error('REMOTE_COMFY_ORIGIN_INVALID');
  const url = URL.parse(endpoint.origin);
  if (!url || url.username || url.password || url.pathname !== '/' || url.search || url.hash) throw invalid();
  const scheme = url.protocol.slice(0, -1);
  if (scheme !== 'http' && scheme !== 'https') throw invalid();
  const rebuilt = remoteEndpoint({
    remoteComfyIp: url.hostname,
    remoteComfyPort: url.port || DEFAULT_PORTS[scheme],
    remoteComfyHttps: scheme === 'https',
  });
  if (new URL(rebuilt.origin).origin !== url.origin) throw invalid();
  const { ip, port, tls, private: isPrivate } = rebuilt;
  return { ...endpoint, origin: url.origin, ip, port, tls, private: isPrivate };
}

/** The id under which the connection settings keep an endpoint. */
export function comfyServiceId({ serviceId: _, ...endpoint }: ComfyEndpoint): string {
  return createHash('sha256').update(JSON.stringify(endpoint)).digest('hex');
}

export function assertTokenVariable(name: unknown): string {
  if (!TOKEN_VARIABLE.test(textOf(name))) throw new Error('REMOTE_COMFY_TOKEN_ENV_INVALID');
  return textOf(name);
}

export function endpointHeaders(
  endpoint: ComfyEndpoint,
  environment: NodeJS.ProcessEnv = environmentWithKeys(),
): { Authorization?: string } {
  if (endpoint.mode !== 'remote-comfyui' || !endpoint.remoteComfyTokenEnv) return {};
  const token = environment[assertTokenVariable(endpoint.remoteComfyTokenEnv)];
  if (!isNonEmptyText(token) || /[\r\n]/.test(token)) {
    throw new Error('REMOTE_COMFY_PROXY_CREDENTIAL_UNCONFIGURED');
  }
  return { Authorization: `Bearer ${token}` };
}

/** Sends nothing when a rule is broken. The caller bounds the time and what it reads. */
export async function comfyFetch(
  send: typeof fetch,
  endpoint: ComfyEndpoint,
  path: string,
  options: RequestInit = {},
): Promise<Response> {
  const checked = assertComfyEndpoint(endpoint);
  const { origin } = checked;
  if (origin.startsWith('https:') && process.env.NODE_TLS_REJECT_UNAUTHORIZED === '0') {
    throw new Error('REMOTE_COMFY_TLS_VERIFICATION_REQUIRED');
  }
  if (CONNECTION_OPTIONS.some((name) => name in options)) {
    throw new Error('REMOTE_COMFY_TLS_OVERRIDE_FORBIDDEN');
  }
  if (typeof path !== 'string' || !/^\/(?!\/)[^\\\r\n]*$/.test(path)) {
    throw new Error('COMFY_REQUEST_PATH_INVALID');
  }
  const url = new URL(origin + path);
  if (url.origin !== origin) throw new Error('COMFY_REQUEST_ORIGIN_MISMATCH');
  const asked = path.split('?', 1)[0] as string;
  if (path.includes('#') || url.pathname !== asked || !COMFY_API_PATH.test(asked)) {
    throw new Error('COMFY_REQUEST_PATH_FORBIDDEN');
  }
  const headers = new Headers(options.headers);
  for (const [name, value] of Object.entries(endpointHeaders(checked))) headers.set(name, value);
  return send(url, { ...options, headers, redirect: 'error' });
}

export function remoteConnectionPlan(
  settings: RemoteComfySettings,
  { keyfile, certfile }: { keyfile?: string; certfile?: string } = {},
): RemoteConnectionPlan {
  const { origin, ip, port, tls } = remoteEndpoint(settings);
  if (Boolean(keyfile) !== Boolean(certfile)) throw new Error('REMOTE_COMFY_TLS_PAIR_REQUIRED');
  const files = keyfile && certfile ? ['--tls-keyfile', keyfile, '--tls-certfile', certfile] : [];
  return {
    origin,
    websocketUrl: `${origin.replace(/^http/, 'ws')}/ws`,
    listenArgs: ['main.py', '--listen', ip, '--port', String(port), '--disable-auto-launch', ...files],
    directTlsFilesRequired: tls && files.length === 0,
    tlsMayTerminateAtReverseProxy: tls,
    requiresAlreadyRunningServer: true,
    remoteExecutionAvailable: false,
  };
}
