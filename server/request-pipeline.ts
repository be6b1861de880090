// Who answers a request: the first row of this table that claims it.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { refusal } from '../config/contracts/failure.ts';
import { PLUGIN_FILE_ROUTES } from '../config/contracts/operations/plugins.ts';
import { ROUTES, type RouteTable } from '../config/contracts/operations/route-table.ts';
import { WEB_PAGE_ROUTES } from '../config/contracts/operations/web-pages.ts';
import { mimeEssence } from '../config/contracts/values/mime-essence.ts';
import { isWebPageFrameHost, WEB_PAGE_FRAME_PATH } from '../config/contracts/web-page.ts';
import type { AgentRuns } from '../local-backend/agents/turns/agent-runs.ts';
import {
  createAgentBridgeStatus,
  readRuntimeActivity,
} from '../local-backend/runtime/agent-bridge-status.ts';
import type { AgentProviders } from './agent-providers.ts';
import { AGENT_RUN_ROUTES } from './agent-runs.ts';
import { isBinaryFile, sendLocalBinary } from './binary-response.ts';
import type { BridgeRequestBoundary } from './bridgeBrowserOrigins.ts';
import type { LocalBackendFacade } from './composition/local-backend-facade.ts';
import type { MediaStreamController } from './controllers/project-media-streams-controller.ts';
import type { RemoteMobileController } from './controllers/remote-mobile-controller.ts';
import { INTEGRATION_PATH } from './integration-api.ts';
import { json } from './json-answer.ts';
import type { LocalBackendRouter, RouteResult } from './local-backend-router.ts';
import { sendPageFile } from './page-files.ts';
import type { PluginStaticDiagnostic } from './plugin-static-diagnostic.ts';
import { readBody } from './read-body.ts';
import { phoneOf } from './remote-mobile/phone-mark.ts';
import { BACKEND_PATH, type BridgeRequest, PLUGIN_STATIC_PATH, readTarget } from './request-target.ts';
import type { WorkspaceRoutes } from './workspace-routes.ts';

/**
 * Answers each HTTP request by walking an ordered table of stages: the first one whose `claims`
 * returns true gives the answer. `createRequestPipeline` builds the table from the services it is
 * handed. `createRequestHandler` makes it the server's listener, which reads the target once,
 * finds the stage and turns a thrown error into a 500. The order carries the access rules: host
 * and origin come first, then rows that need no session token here, then the token row, then the
 * rest. The last row claims whatever is left, so a request is not left without an answer.
 */
export interface PipelineServices {
  host: string;
  port: number;
  boundary: BridgeRequestBoundary;
  backend: Pick<LocalBackendFacade, 'answer'> & {
    runtimeService: { status(): unknown };
  };
  router: LocalBackendRouter;
  remoteMobile: RemoteMobileController;
  mediaStreams: MediaStreamController;
  /** The routes that the router serves, to know how a body is read. */
  routes?: RouteTable;
  agentProviders: AgentProviders;
  agentRuns: AgentRuns;
  workspace: WorkspaceRoutes;
  /** For other programs of this machine. It has tokens of its own. */
  integration(request: BridgeRequest): Promise<void>;
  /** The folder of the built page. */
  pageRoot: string;
  pluginStaticDiagnostic?: PluginStaticDiagnostic;
}

/**
 * `claims` is synchronous, so a row decides by method, path and headers and never by the body.
 * Once it returns true, `answer` owns the response and no later row is asked.
 */
export interface Stage {
  name: string;
  claims(request: BridgeRequest): boolean;
  answer(request: BridgeRequest): void | Promise<void>;
}

/**
 * 52,428,800 bytes, used where the route names no `maxBodyBytes` of its own.
 */
const ROUTER_BODY_BYTES = 50 * 1024 * 1024;

/**
 * Said both for a file that is missing and for an address that cannot be decoded, so the two look
 * alike to the caller.
 */
const NO_PLUGIN_FILE = 'Plugin static file not found';
/** A plug-in's page gets no origin: as one of the server's own it could read whatever the workspace may. */
const PLUGIN_PAGE_POLICY =
  'sandbox allow-scripts allow-forms allow-modals allow-downloads allow-pointer-lock';

/** Everything below the row "session-token" needs the token; what stands above it is public or has checks of its own. */
export function createRequestPipeline(services: PipelineServices): readonly Stage[] {
  // The table decides only how a body is read. The router finds its route by itself, so both must
  // describe the same routes.
  const { boundary, routes = ROUTES } = services;
  /** A frame without an origin passed the door with anything that looks like a token: here it must be the right one. */
  const mayReadStatus = ({ req }: BridgeRequest) =>
    req.headers.origin !== 'null' || boundary.validBridgeToken(req);
  // A path that the table does not know gives undefined, which is not 'stream', so it falls to the
  // rows that read JSON.
  const takesStream = ({ method, path }: BridgeRequest) =>
    routes.find(method, path)?.operation.takes === 'stream';
  // Frozen, so rows cannot be added or reordered later. Moving a row changes who may reach it.
  return Object.freeze([
    {
      name: 'host',
      // A host that the boundary refuses still passes when the frame check accepts it, and that
      // check looks at host and path together.
      claims: ({ req, path }) => !boundary.hostAllowed(req) && !isWebPageFrameHost(req.headers.host, path),
      answer: refuse(403, 'bridge_host_invalid'),
    },
    {
      name: 'origin',
      // Runs before any row that answers, because headers can no longer be set once they are sent.
      claims: ({ req, res }) => !boundary.applyLoopbackCors(req, res),
      answer: refuse(403, 'bridge_origin_refused'),
    },
    {
      name: 'preflight',
      // A browser's preflight does not carry the token header itself. Below the token row it would
      // get a 401, and the real request would never follow.
      claims: ({ method }) => method === 'OPTIONS',
      answer: ({ res }) => void res.writeHead(204).end(),
    },
    {
      name: 'unreadable-target',
      // `readTarget` leaves the path empty for a target such as `*`. Without this row a GET of
      // that kind would be claimed by "page", since an empty path is no backend path.
      claims: ({ path }) => path === '',
      answer: refuse(400, 'request_address_invalid'),
    },
    {
      name: 'project-media-streams',
      claims: ({ path }) => services.mediaStreams.claims(path),
      answer: (request) => services.mediaStreams.answer(request),
    },
    {
      name: 'integration-api',
      claims: ({ path }) => path.startsWith(INTEGRATION_PATH),
      answer: (request) => services.integration(request),
    },
    {
      name: 'health',
      // `/agent/health?x=1` is not exact and is passed on. So is a frame without an origin that
      // has a wrong token, and the token row then answers it with 401.
      claims: (request) =>
        request.method === 'GET' &&
        request.path === '/agent/health' &&
        request.isExact &&
        mayReadStatus(request),
      answer: ({ res }) => answerHealth(res, services),
    },
    {
      name: 'status',
      // Exactness is not asked for here, because `?provider=` is part of a proper call.
      claims: (request) =>
        request.method === 'GET' && request.path === '/agent/status' && mayReadStatus(request),
      answer: ({ res, url }) => answerStatus(res, url, services),
    },
    {
      name: 'public-plugin-files',
      // A HEAD is not claimed and goes on to the token row. The pattern has no `g` flag, so
      // testing it here leaves no position behind for the `exec` in the answer.
      claims: ({ method, path }) => method === 'GET' && PLUGIN_STATIC_PATH.test(path),
      answer: (request) => answerPluginFile(request, services),
    },
    {
      name: 'public-web-page-frames',
      // Above the token row because a browser that loads a frame cannot add a header of its own.
      // The key in the path is what finds the page.
      claims: ({ method, path, isExact }) => method === 'GET' && WEB_PAGE_FRAME_PATH.test(path) && isExact,
      answer: (request) => answerWebPageFrame(request, services),
    },
    {
      // A client that sends a token is no browser opening the workspace: it gets a plain "not found".
      name: 'page',
      // The backend pattern wants a slash after the first segment: `/api/x` is kept from the page,
      // `/api` is not. A token header that is present but empty still counts as sent.
      claims: ({ method, path, req }) =>
        (method === 'GET' || method === 'HEAD') &&
        !BACKEND_PATH.test(path) &&
        req.headers['x-quillion-token'] === undefined,
      answer: ({ req, res, path }) => sendPageFile(req, res, services.pageRoot, path),
    },
    {
      name: 'session-token',
      // A claim here means failure: a valid token makes this row step aside.
      claims: ({ req }) => !boundary.validBridgeToken(req),
      answer: refuse(401, 'bridge_token_invalid'),
    },
    {
      name: 'remote-mobile',
      claims: ({ method, path }) => services.remoteMobile.claims(method, path),
      answer: (request) => services.remoteMobile.answer(request),
    },
    {
      name: 'event-socket-path',
      // These paths start with `/api/` too, so below the router rows a plain request would end up
      // in the router. The prefix has no closing slash and also catches `/api/events-x`.
      claims: ({ path }) => path.startsWith('/api/events'),
      answer: refuse(426, 'event_socket_upgrade_required'),
    },
    {
      name: 'stream-content-type',
      // The stream rows stand before "router-content-type", which would refuse a binary body for
      // not being JSON.
      claims: (request) => takesStream(request) && !brings(request, 'application/octet-stream'),
      answer: refuse(415, 'rendered_stream_required'),
    },
    {
      name: 'stream',
      claims: takesStream,
      answer: (request) => answerFromRouter(request, services.router, () => streamOf(request)),
    },
    {
      name: 'router-content-type',
      // DELETE counts as a write, so it needs the JSON content type even when its body is empty.
      claims: (request) => isRouterPath(request) && isWrite(request) && !bringsJson(request),
      answer: refuse(415, 'write_json_required'),
    },
    {
      name: 'router',
      claims: isRouterPath,
      answer: (request) => answerFromRouter(request, services.router, () => readJsonBody(request, routes)),
    },
    {
      name: 'post-content-type',
      // Router paths are gone by now, so this guards the POSTs of the rows below.
      claims: (request) => request.method === 'POST' && !bringsJson(request),
      answer: refuse(415, 'post_json_required'),
    },
    {
      name: 'workspace',
      claims: ({ method, path, isExact }) => services.workspace.claims(method, path, isExact),
      answer: ({ req, res, path }) => services.workspace.answer(req, res, path),
    },
    {
      name: 'agent-runs',
      // `Object.hasOwn` admits only the table's own entries, which is what the `!` in the answer
      // relies on.
      claims: ({ method, path, isExact }) =>
        method === 'POST' && isExact && Object.hasOwn(AGENT_RUN_ROUTES, path),
      answer: ({ req, res, path }) => AGENT_RUN_ROUTES[path]!(req, res, services.agentRuns),
    },
    {
      name: 'not-found',
      claims: () => true,
      answer: refuse(404, 'Not Found'),
    },
  ] satisfies Stage[]);
}

/** The listener of the HTTP server. A fault in one answer costs that answer alone. */
export function createRequestHandler(stages: readonly Stage[]) {
  return async (req: IncomingMessage, res: ServerResponse): Promise<void> => {
    const request = { ...readTarget(req.url), req, res, method: req.method ?? 'GET' };
    try {
      // The `await` brings a stage's later rejection into this `catch`. If no row claimed the
      // request nothing would be sent, so a table must end with a row that claims all.
      await stages.find((stage) => stage.claims(request))?.answer(request);
    } catch (error) {
      console.error(`[agent-bridge] ${request.method} ${request.path} failed:`, error);
      // After the headers the status cannot change. Breaking the connection lets the client see a
      // failed transfer instead of a short answer that looks whole.
      if (res.headersSent) res.destroy();
      else json(res, 500, refusal(error));
    }
  };
}

function refuse(status: number, reason: string): Stage['answer'] {
  // Built once with the table and shared by all answers of the row, so it must not be changed.
  const body = refusal(reason);
  return ({ res }) => json(res, status, body);
}

function answerHealth(res: ServerResponse, { host, port, agentProviders, backend }: PipelineServices): void {
  // Takes what is known already, whereas `answerStatus` waits for a refresh.
  const providers = agentProviders.snapshot();
  res.setHeader('Cache-Control', 'no-store');
  json(res, 200, {
    ...createAgentBridgeStatus({ pid: process.pid, host, port, ...providers }),
    ...configurationErrorOf(providers),
    runtimeActivity: readRuntimeActivity(backend.runtimeService),
  });
}

async function answerStatus(
  res: ServerResponse,
  url: URL,
  { host, port, agentProviders }: PipelineServices,
): Promise<void> {
  // `?provider=` with nothing after it counts as no provider at all.
  const providers = await agentProviders.refresh(url.searchParams.get('provider') || undefined);
  res.setHeader('Cache-Control', 'no-store');
  json(res, 200, {
    ...createAgentBridgeStatus({ pid: process.pid, host, port, ...providers }),
    ...configurationErrorOf(providers),
  });
}

function configurationErrorOf({ configurationError }: { configurationError?: string }) {
  return configurationError === undefined ? {} : { configurationError };
}

/** Asks the one operation that reads such files: no other route can be reached without a token. */
async function answerPluginFile(
  { req, res, path: address }: BridgeRequest,
  { backend, pluginStaticDiagnostic }: PipelineServices,
): Promise<void> {
  const mark = pluginStaticDiagnostic?.(address, res);
  try {
    // The address is split first and decoded afterwards, so an escaped slash cannot move the
    // split: `/api/plugins/a%2Fb/static/c%20d.js` gives `a/b` and `c d.js`. The row has tested the
    // same pattern, hence the `!`.
    const [pluginId, path] = PLUGIN_STATIC_PATH.exec(address)!.slice(1).map(decodeURIComponent);
    const file = await backend.answer(PLUGIN_FILE_ROUTES.pluginStaticFile, { pluginId, path });
    res.setHeader('Content-Security-Policy', PLUGIN_PAGE_POLICY);
    res.setHeader('X-Content-Type-Options', 'nosniff');
    if (isBinaryFile(file)) sendLocalBinary(req, res, file, mark);
    else json(res, 404, refusal(NO_PLUGIN_FILE));
  } catch (error) {
    // A broken escape such as `%zz` throws a URIError and reads like a missing file. Other
    // failures keep their own reason, also under 404.
    json(res, 404, refusal(error instanceof URIError ? NO_PLUGIN_FILE : error));
  }
}

async function answerWebPageFrame(
  { res, path }: BridgeRequest,
  { backend }: PipelineServices,
): Promise<void> {
  try {
    const key = path.slice(path.lastIndexOf('/') + 1);
    const frame = await backend.answer(WEB_PAGE_ROUTES.webPageFrame, { key });
    const { html, headers } = frame as { html: string; headers: Record<string, string> };
    // Empty `html` stands for a page that is not there: the 404 goes out with the given headers
    // and no text.
    res.writeHead(html ? 200 : 404, headers).end(html);
  } catch (error) {
    json(res, 404, refusal(error));
  }
}

async function answerFromRouter(
  { req, res, method, url }: BridgeRequest,
  router: LocalBackendRouter,
  readBody: () => unknown,
): Promise<void> {
  let result: RouteResult | null;
  try {
    // The body is read inside the `try`, so malformed JSON, a failed read and a throw of the
    // router all become a 400 instead of the handler's 500.
    result = await router.route(method, url, await readBody(), phoneOf(req) !== undefined);
  } catch (error) {
    return json(res, 400, refusal(error));
  }
  if (!result) json(res, 404, refusal('LocalBackend route not found'));
  else if ('binary' in result) {
    // `setHeaders` takes a Map and sends nothing yet, so `sendLocalBinary` can still add to the
    // headers.
    res.setHeaders(new Map(Object.entries(result.headers ?? {})));
    sendLocalBinary(req, res, result.binary);
  } else if ('html' in result) res.writeHead(result.status, { ...result.headers }).end(result.html);
  else json(res, result.status, result.body);
}

async function readJsonBody(request: BridgeRequest, routes: RouteTable): Promise<unknown> {
  if (!isWrite(request)) return {};
  const { req, method, path } = request;
  const text = await readBody(req, routes.find(method, path)?.operation.maxBodyBytes ?? ROUTER_BODY_BYTES);
  // A blank body counts as an empty object, so a write without parameters needs no `{}`.
  return text.trim() === '' ? {} : JSON.parse(text);
}

/** The signal ends the work for a client that has gone. */
function streamOf({ req, res }: BridgeRequest): { body: IncomingMessage; signal: AbortSignal } {
  const gone = new AbortController();
  // 'close' also comes after a complete answer. `writableFinished` tells the two apart, so only a
  // client that left early aborts the work.
  res.once('close', () => {
    if (!res.writableFinished) gone.abort();
  });
  return { body: req, signal: gone.signal };
}

function isRouterPath({ path }: BridgeRequest): boolean {
  return path.startsWith('/api/') || path.startsWith('/files/');
}

function isWrite({ method }: BridgeRequest): boolean {
  return ['POST', 'PUT', 'PATCH', 'DELETE'].includes(method);
}

function bringsJson(request: BridgeRequest): boolean {
  return brings(request, 'application/json');
}

function brings({ req }: BridgeRequest, mediaType: string): boolean {
  // Only the essence is compared, so `application/json; charset=utf-8` passes as JSON.
  return mimeEssence(req.headers['content-type']) === mediaType;
}
