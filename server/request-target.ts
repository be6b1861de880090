// A request and its target, which is read once, so that every check decides on the very path that is then served.
import type { IncomingMessage, ServerResponse } from 'node:http';

export interface RequestTarget {
  readonly url: URL;
  /** Dot segments and backslashes resolved. Empty for a target that is no path. */
  readonly path: string;
  /** Whether the target was written as this path and nothing else. */
  readonly isExact: boolean;
}

export interface BridgeRequest extends RequestTarget {
  req: IncomingMessage;
  res: ServerResponse;
  method: string;
}

export const PLUGIN_STATIC_PATH = /^\/api\/plugins\/([^/]+)\/static\/(.+)$/;
export const BACKEND_PATH = /^\/(?:api|files|agent|workspace)\//;

const ORIGIN = 'http://127.0.0.1';

export function readTarget(raw = ''): RequestTarget {
  // Appended, not resolved: a target of two slashes would name a host.
  const url = raw.startsWith('/') ? URL.parse(ORIGIN + raw) : null;
  if (!url) return { url: new URL(ORIGIN), path: '', isExact: false };
  return { url, path: url.pathname, isExact: raw === url.pathname };
}
