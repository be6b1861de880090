// The checks at the door: any page open in a browser, and any local process, can send requests to a loopback port.
import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { BRIDGE_TOKEN } from '../local-backend/runtime/agent-bridge-credential.ts';

export interface BridgeRequestBoundaryOptions {
  port: number;
  /** The text of `QUILLION_ALLOWED_ORIGINS`. */
  browserOrigins: string | undefined;
  token: string;
  /** Whether a request reads what needs no token: media under a handle that is itself the permission, pages of plug-ins. */
  isPublicRead(req: IncomingMessage): boolean;
}

export type BridgeRequestBoundary = ReturnType<typeof createBridgeRequestBoundary>;

/** Ports on which the page is served while it is developed. */
const PAGE_PORTS = [4178, 5173];

export function createBridgeRequestBoundary(options: BridgeRequestBoundaryOptions) {
  const { port, token, isPublicRead } = options;
  const origins = allowedBrowserOrigins(port, options.browserOrigins);

  const hostAllowed = (req: IncomingMessage) => isLoopbackBridgeHost(req.headers.host, port);
  const validBridgeTokenValue = (value: unknown) => validSecret(value, token);
  const isAllowedOrigin = ({ headers: { origin } }: IncomingMessage) =>
    origin === undefined || origins.has(origin);

  return Object.freeze({
    hostAllowed,
    validBridgeTokenValue,
    validBridgeToken: (req: IncomingMessage) => validBridgeTokenValue(req.headers['x-quillion-token']),
    isAllowedOrigin,

    isAllowedProjectEventOrigin(req: IncomingMessage) {
      const { origin } = req.headers;
      return hostAllowed(req) && (isAllowedOrigin(req) || origin === 'file://' || origin === 'null');
    },

    /** Sets the CORS headers of a request that may proceed; answers false for one that may not. */
    applyLoopbackCors(req: IncomingMessage, res: ServerResponse) {
      const { origin } = req.headers;
      const isFromFile = origin === 'null' && (isPublicRead(req) || bringsToken(req));
      if (!isAllowedOrigin(req) && !isFromFile) return false;
      if (origin) {
        res.setHeader('Access-Control-Allow-Origin', origin);
        res.setHeader('Vary', 'Origin');
      }
      res.setHeader('Access-Control-Allow-Headers', 'Content-Type, X-Quillion-Token');
      res.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, PATCH, DELETE, OPTIONS');
      return true;
    },
  });
}

export function allowedBrowserOrigins(port: number, configured = ''): ReadonlySet<string> {
  const built = [...PAGE_PORTS, port].flatMap((page) => [
    `http://127.0.0.1:${page}`,
    `http://localhost:${page}`,
  ]);
  const added = configured.split(',').map((entry) => entry.trim());
  return new Set([...built, ...added.filter((entry) => entry !== '')]);
}

export function isLoopbackBridgeHost(value: string | undefined, port: number): boolean {
  const names = ['127.0.0.1', 'localhost', '[::1]'];
  const hosts = [...names.map((name) => `${name}:${port}`), ...(port === 80 ? names : [])];
  return value !== undefined && hosts.includes(value.toLowerCase());
}

/** Compared in constant time; what hasn't the form of a token is not compared at all. */
export function validSecret(value: unknown, secret: string): boolean {
  return (
    typeof value === 'string' &&
    BRIDGE_TOKEN.test(value) &&
    timingSafeEqual(Buffer.from(value), Buffer.from(secret))
  );
}

/**
 * A page loaded from a file has no origin of its own. One that holds a token passes even when the token is old: it then
 * can read the refusal and fetch a new one.
 */
function bringsToken({ method, headers }: IncomingMessage): boolean {
  const token = headers['x-quillion-token'];
  if (typeof token === 'string' && BRIDGE_TOKEN.test(token)) return true;
  const announced = headers['access-control-request-headers'] ?? '';
  return (
    method === 'OPTIONS' &&
    announced
      .toLowerCase()
      .split(',')
      .some((name) => name.trim() === 'x-quillion-token')
  );
}
