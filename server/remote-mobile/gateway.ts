// The one door that the whole network reaches. It hands a phone the page, and whatever is on the list of allowed requests
// on to the local server, whose own token no phone learns.
import { Agent, createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { isMediaStreamId, mediaStreamIdOf } from '../../config/contracts/media/media-streams.ts';
import { allowsMobileBackendRequest } from '../../config/contracts/remote/allowed-requests.ts';
import { WEB_PAGE_FRAME_PATH } from '../../config/contracts/web-page.ts';
import {
  type AgentBridgeCredential,
  readAgentBridgeCredential,
} from '../../local-backend/runtime/agent-bridge-credential.ts';
import { validSecret } from '../bridgeBrowserOrigins.ts';
import { json } from '../json-answer.ts';
import { MIME_TYPES } from '../page-files.ts';
import { BACKEND_PATH, PLUGIN_STATIC_PATH, type RequestTarget, readTarget } from '../request-target.ts';
import { drawToken, isToken } from './pairing-token.ts';
import { createPhoneClients, type PhoneClientChange, type PhoneClientStats } from './phone-clients.ts';
import { PHONE_MARK, phoneMarkOf } from './phone-mark.ts';
import { WEB_APP_MANIFEST } from './phone-page.ts';
import { createPhonePages } from './phone-pages.ts';
import { proxyTo } from './proxy-request.ts';
import { refuse } from './refuse.ts';
import { createSocketBridge } from './socket-bridge.ts';

export interface RemoteMobileGatewayOptions {
  /** One that has not the form of a token is replaced by a new one. */
  remoteToken?: string;
  /** Where the search for the local server begins. */
  preferredBridgePort?: number;
  distDir: string;
  /** A development server of this machine that has the page in place of the folder. */
  uiUpstreamUrl?: string;
  readCredential?(port: number): AgentBridgeCredential | undefined;
  onClientChange?(change: PhoneClientChange): void;
  isRemoteClient?(req: IncomingMessage): boolean;
}

export interface RemoteMobileGateway {
  /** Not listening yet. */
  readonly server: Server;
  readonly sessionToken: string;
  stats(): PhoneClientStats;
  close(): Promise<void>;
}

const DEFAULT_BRIDGE_PORT = 17331;
const MAX_CONNECTIONS = 512;
const PORTS_TO_TRY = 64;
/** The origin of a pairing program on Android, which looks here whether somebody answers. */
const ANDROID_PAIRING_ORIGIN = 'https://localhost';

export function createRemoteMobileGateway(options: RemoteMobileGatewayOptions): RemoteMobileGateway {
  const { remoteToken, preferredBridgePort, uiUpstreamUrl, isRemoteClient = () => false } = options;
  const sessionToken = isToken(remoteToken) ? remoteToken : drawToken();
  const mark = phoneMarkOf(sessionToken);
  const clients = createPhoneClients(options.onClientChange);
  const agent = new Agent({ keepAlive: true });
  const pages = createPhonePages({ distDir: options.distDir, uiUpstreamUrl, agent });
  const findServer = () => discoverActiveBridgeCredential(preferredBridgePort, options.readCredential);
  const isPaired = (token: unknown) => validSecret(token, sessionToken);

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const target = readTarget(req.url);
    const { path } = target;
    if (path === '') refuse(req, res, 400, 'request_address_invalid');
    else if (req.method === 'GET' && path === '/manifest.webmanifest') {
      res.writeHead(200, { 'Content-Type': MIME_TYPES['.webmanifest'], 'Cache-Control': 'no-cache' });
      res.end(JSON.stringify(WEB_APP_MANIFEST));
    } else if (req.method === 'GET' && path === '/remote-gateway/status') answerStatus(req, res);
    else if (BACKEND_PATH.test(path)) await answerFromBackend(req, res, target);
    else await pages.answer(req, res, target);
  }

  function answerStatus(req: IncomingMessage, res: ServerResponse): void {
    const server = findServer();
    res.setHeader('Vary', 'Origin');
    if (req.headers.origin === ANDROID_PAIRING_ORIGIN) {
      res.setHeader('Access-Control-Allow-Origin', ANDROID_PAIRING_ORIGIN);
    }
    json(res, 200, {
      ok: true,
      bridgeConnected: server !== null,
      bridgePort: server?.port ?? null,
      mode: uiUpstreamUrl ? 'dev-server' : 'static-dist',
    });
  }

  async function answerFromBackend(
    req: IncomingMessage,
    res: ServerResponse,
    target: RequestTarget,
  ): Promise<void> {
    const { method = 'GET' } = req;
    const { url } = target;
    if (method === 'OPTIONS') return answerPreflight(req, res);
    const isOpen = isPublicRead(method, target);
    if (!isOpen && !isPaired(req.headers['x-quillion-token'])) {
      return refuse(req, res, 401, 'phone_token_invalid');
    }
    if (!isOpen && !allowsMobileBackendRequest(method, url)) {
      return refuse(req, res, 403, 'phone_request_refused');
    }
    // A phone never makes the computer search for agents.
    if (url.pathname === '/api/agent/providers') url.searchParams.set('discoverCli', '0');
    if (!isOpen) clients.noteRequest();
    const server = findServer();
    if (!server) return refuse(req, res, 503, 'phone_server_missing');
    const origin = new URL(`http://127.0.0.1:${server.port}`);
    await proxyTo(req, res, {
      origin,
      path: url.pathname + url.search,
      headers: {
        origin: origin.origin,
        'x-quillion-token': isOpen ? undefined : server.sessionToken,
        [PHONE_MARK]: mark,
      },
      agent,
    });
  }

  const server = createServer((req, res) => {
    // Whoever sends something odd gets an answer, or none: the server goes on for the others.
    answer(req, res).catch((error) => {
      console.error(`[phone-gateway] ${req.method} failed:`, error);
      if (res.headersSent) res.destroy();
      else refuse(req, res, 500, 'phone_request_failed');
    });
  });
  // Uploads and agents take their time; only the head of a request has to come at once.
  server.requestTimeout = 0;
  server.keepAliveTimeout = 65_000;
  // Projects are saved by this process as well, and need files of their own.
  server.maxConnections = MAX_CONNECTIONS;
  server.on('error', (error) => {
    if (server.listening) console.error('[phone-gateway] a connection failed:', error.message);
  });
  const bridge = createSocketBridge({ clients, isPaired, findServer, isRemoteClient });
  server.on('upgrade', bridge.upgrade);

  return Object.freeze({
    server,
    sessionToken,
    stats: clients.stats,
    async close() {
      bridge.close();
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      agent.destroy();
      await closed;
    },
  });
}

function answerPreflight(req: IncomingMessage, res: ServerResponse): void {
  const headers = {
    'Access-Control-Allow-Origin': req.headers.origin ?? '*',
    'Access-Control-Allow-Headers': 'Content-Type, X-Quillion-Token',
    'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
  };
  res.writeHead(204, headers).end();
}

/** What an address nobody can guess protects, and what is in every installation. */
function isPublicRead(method: string, { path, isExact }: RequestTarget): boolean {
  if (method !== 'GET' && method !== 'HEAD') return false;
  if (PLUGIN_STATIC_PATH.test(path)) return true;
  return isExact && (isMediaStreamId(mediaStreamIdOf(path)) || WEB_PAGE_FRAME_PATH.test(path));
}

/** Looks each time: a server that was started again has another token. */
export function discoverActiveBridgeCredential(
  preferredPort?: number,
  readCredential: (port: number) => AgentBridgeCredential | undefined = readAgentBridgeCredential,
): AgentBridgeCredential | null {
  const isPort = Number.isInteger(preferredPort) && preferredPort! > 0;
  const first = isPort ? preferredPort! : DEFAULT_BRIDGE_PORT;
  for (let port = first; port < first + PORTS_TO_TRY; port += 1) {
    const found = port < 65535 || port === first ? readCredential(port) : undefined;
    if (found) return found;
  }
  return null;
}
