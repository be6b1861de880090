// Lets a configuration tool on this machine read and change the settings of the host. It finds the way in a file that only
// this user can read.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { messageOf } from '../../config/contracts/failure.ts';
import { objectOf, parsedJson } from '../../config/contracts/json-values.ts';
import { replacePrivateFileSync } from '../../local-backend/files/atomic-file.ts';
import type { DesktopConfigurationResources } from './desktop-resources.ts';

/**
 * The content of the pointer file. A tool needs `origin` and `token` to get in; `close` uses
 * `token` and `pid` to recognise its own file.
 */
export interface ConfigurationToolSession {
  app: 'FabrioDesktopPreferences';
  protocol: 1;
  pid: number;
  origin: string;
  token: string;
}

export interface DesktopPreferenceToolBridge {
  origin: string;
  /** The path of the file that names the way in. */
  pointer: string;
  close(): void;
}

const ABOUT = { app: 'FabrioDesktopPreferences', protocol: 1, pid: process.pid } as const;
const HEADERS = {
  'content-type': 'application/json; charset=utf-8',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
};
const PREFIX = '/configuration/v1/';
/**
 * Refusals by `update` that have a status of their own; the others are sent as 400.
 */
const STATUSES: Readonly<Record<string, number>> = {
  CONFIGURATION_TOOL_CONFLICT: 409,
  CONFIGURATION_TOOL_BODY_TOO_LARGE: 413,
};

/**
 * Listens first and writes the pointer afterwards, so that a tool which finds the file also finds
 * a server behind it.
 */
export async function createDesktopPreferenceToolBridge({
  directory,
  resources,
}: {
  directory: string;
  resources: DesktopConfigurationResources;
}): Promise<DesktopPreferenceToolBridge> {
  // Made anew for each bridge: 32 random bytes, written as 64 hex characters.
  const token = randomBytes(32).toString('hex');
  const pointer = join(directory, 'configuration-tool-session.json');
  let origin = '';

  // The order of the checks matters: host and origin, then the open health route, then the token,
  // and only then the name and the method. Without the token nobody learns which resources exist.
  async function route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url = '', headers } = request;
    const send = (status: number, body: object) => {
      if (response.headersSent) return;
      response.writeHead(status, HEADERS).end(JSON.stringify(body));
    };
    const refuse = (status: number, error: string) => send(status, { ok: false, error });
    // A page in a browser sends an `Origin` with its requests to other origins, and one that
    // reaches this port under another name sends that name as `Host`. Both are turned away before
    // anything else is looked at.
    if (headers.host !== origin.slice('http://'.length) || headers.origin !== undefined) {
      return refuse(403, 'CONFIGURATION_TOOL_ORIGIN_REJECTED');
    }
    if (method === 'GET' && url === `${PREFIX}health`) return send(200, ABOUT);
    if (!isToken(headers['x-fabrio-configuration-token'], token)) {
      return refuse(401, 'CONFIGURATION_TOOL_SESSION_REQUIRED');
    }
    const name = url.startsWith(PREFIX) ? url.slice(PREFIX.length) : '';
    if (!resources.has(name)) return refuse(404, 'CONFIGURATION_TOOL_ROUTE_UNKNOWN');
    if (method !== 'GET' && method !== 'PUT') return refuse(405, 'CONFIGURATION_TOOL_METHOD_REJECTED');
    try {
      if (method === 'GET') return send(200, resources.read(name));
      const text = await bodyOf(request, resources.limit(name));
      if (text === undefined) {
        // The rest of the body is still unread on this connection, so it can't serve another
        // request.
        response.setHeader('connection', 'close');
        return refuse(413, 'CONFIGURATION_TOOL_BODY_TOO_LARGE');
      }
      // `agent` stays false here: whoever holds the token may write secret fields, though no
      // answer gives them back.
      const answer = await resources.update(name, JSON.parse(text));
      send(answer.ok === false ? (STATUSES[String(answer.error)] ?? 400) : 200, answer);
    } catch (error) {
      // Also reached when the body is no JSON or when a save throws; the tool gets the message as
      // its error.
      refuse(400, messageOf(error));
    }
  }

  const server = createServer((request, response) => {
    // A failure outside the inner `try` would otherwise be an unhandled rejection, with the
    // request left open.
    route(request, response).catch(() => response.destroy());
  });
  // Port 0 lets the system choose a free one, which is known only after `listening`. The address
  // keeps the server to this machine.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const close = () => {
    server.close();
    // `close` alone refuses new connections but leaves those in use open.
    server.closeAllConnections();
  };
  try {
    mkdirSync(directory, { recursive: true });
    const session: ConfigurationToolSession = { ...ABOUT, origin, token };
    replacePrivateFileSync(pointer, `${JSON.stringify(session)}\n`);
  } catch (error) {
    // Without a pointer no tool could find the server, so it doesn't stay behind when the file
    // can't be written.
    close();
    throw error;
  }

  return {
    origin,
    pointer,
    close() {
      try {
        // A later host may have put its own there.
        const stored = objectOf(parsedJson(readFileSync(pointer, 'utf8')));
        if (stored.token === token && stored.pid === process.pid) rmSync(pointer, { force: true });
      } catch {
        // Whoever follows it finds nobody.
      }
      // Stands outside the `try`, so that the server also stops when the pointer is gone or
      // unreadable.
      close();
    },
  };
}

function isToken(given: unknown, token: string): boolean {
  const [one, other] = [Buffer.from(String(given)), Buffer.from(token)];
  // `timingSafeEqual` throws when the lengths differ, so they are compared first. A missing header
  // becomes the text `undefined` and fails there.
  return one.length === other.length && timingSafeEqual(one, other);
}

/** Nothing when there is more than that. */
async function bodyOf(request: IncomingMessage, maxBytes: number): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving the loop early would normally destroy the request and its socket with it, and the 413
  // could not be sent.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    // Exactly `maxBytes` still passes. The check comes before the push, so no more than the limit
    // is kept.
    if (size > maxBytes) return undefined;
    chunks.push(chunk);
  }
  // Decoded only when joined, because a character may be split between two chunks.
  return Buffer.concat(chunks).toString('utf8');
}
