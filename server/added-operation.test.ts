// An operation that is declared once, with its service and nothing else, is reached on every way: from the desktop's
// pages through the host, over HTTP, and by the client of a page without a host.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { test } from 'node:test';
import { operation, serverOperation } from '../config/contracts/operations/operation.ts';
import { createRouteTable } from '../config/contracts/operations/routes.ts';
import { registerForwardedIpc } from '../desktop/app/ipc/forwarded-ipc.ts';
import {
  createAgentBridgeRequestAuthority,
  type RequestAuthorityOptions,
} from '../desktop/app/server-process/server-requests.ts';
import { createLocalBackendClient } from '../renderer/backend/local-backend-client.ts';
import { createOperationCalls } from '../window-bridge/window-bridge-api.ts';
import { createAgentProviders } from './agent-providers.ts';
import { createBridgeRequestBoundary } from './bridgeBrowserOrigins.ts';
import { createLocalBackendFacade } from './composition/local-backend-facade.ts';
import type { LocalBackendServices } from './composition/local-backend-services.ts';
import { createLocalBackendHttpRouter } from './local-backend-router.ts';
import { createRequestHandler, createRequestPipeline, type PipelineServices } from './request-pipeline.ts';

/**
 * Two services are named here, but only `forecastService` is given to the backend below, so
 * `stormWarn` shows what a caller gets when a service is absent.
 */
const OPERATIONS = {
  forecastRead: operation({
    channel: 'forecast:read',
    route: 'GET /api/forecasts/:place/days/*day?in=unit',
    service: 'forecastService.read',
  }),
  forecastCorrect: operation({
    channel: 'forecast:correct',
    route: 'PATCH /api/forecasts/:place',
    service: 'forecastService.correct',
    statuses: { forecast_unknown: 404 },
  }),
  stormWarn: operation({ channel: 'storm:warn', route: 'POST /api/storms', service: 'stormService.warn' }),
};
/**
 * These are in the route table only, not among the operations of the two clients, and so they are
 * called with plain requests at the end.
 */
const ROUTES = {
  map: serverOperation({
    route: 'GET /files/forecasts/:place',
    service: 'forecastService.map',
    sends: 'file',
  }),
  measure: serverOperation({
    route: 'POST /api/forecasts/:place/measurements',
    service: 'forecastService.measure',
    takes: 'stream',
  }),
};
/**
 * The server's boundary, the desktop's requests and the address of the page all have to carry the
 * same token.
 */
const TOKEN = 'a'.repeat(43);

test('an operation is declared once and reached on every way', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-forecast-'));
  const filePath = join(folder, 'map');
  writeFileSync(filePath, 'clouds');
  const forecastService = {
    // The request comes back as it arrived, so the test can compare it with what the caller passed
    // in.
    read: async (request: object) => ({ read: request }),
    async correct({ place }: { place: string }) {
      // The message is the key under `statuses` of the operation, which turns it into a 404.
      if (place === 'nowhere') throw new Error('forecast_unknown');
      return { corrected: place };
    },
    map: async () => ({ filePath, size: 6, mimeType: 'text/plain', sha256: 'ab' }),
    // The body comes as a stream, and its size is known only after all chunks are read.
    async measure({ place, body }: { place: string; body: Readable }) {
      return { place, size: Buffer.concat(await body.toArray()).length };
    },
  };

  // The server listens before it has a handler, because the pipeline needs the port, and port 0
  // lets the system choose a free one. No request is sent until the handler is attached.
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  context.after(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  const { port } = server.address() as AddressInfo;
  const routes = createRouteTable([...Object.values(OPERATIONS), ...Object.values(ROUTES)]);
  // The cast lets one service stand for the whole set.
  const backend = createLocalBackendFacade({ forecastService } as unknown as LocalBackendServices);
  const pipeline = createRequestPipeline({
    host: '127.0.0.1',
    port,
    boundary: createBridgeRequestBoundary({
      port,
      browserOrigins: undefined,
      token: TOKEN,
      isPublicRead: () => false,
    }),
    backend,
    router: createLocalBackendHttpRouter(backend, routes),
    routes,
    remoteMobile: { claims: () => false, answer: async () => assert.fail() },
    mediaStreams: { claims: (path) => path === '/api/media/project-streams', answer: async () => {} },
    agentProviders: createAgentProviders(import.meta.dirname),
    agentRuns: {} as PipelineServices['agentRuns'],
    workspace: {} as PipelineServices['workspace'],
    // This and the other parts that no request here should reach are empty or do nothing.
    integration: async () => {},
    pageRoot: folder,
  });
  server.on('request', createRequestHandler(pipeline));
  const origin = `http://127.0.0.1:${port}`;

  // The desktop: the page's member, the host's handler, the request to the server.
  const { requestJson } = createAgentBridgeRequestAuthority({
    // The port and an empty environment are all that is provided of the options.
    getPort: () => port,
    env: {},
  } as unknown as RequestAuthorityOptions);
  // Takes the place of Electron's channels: registering stores each handler under its channel, and
  // the desktop's calls below fetch it from there with an empty object as the sender.
  const handlers = new Map<string, (sender: never, ...args: unknown[]) => unknown>();
  registerForwardedIpc(
    {
      ipc: {
        handle(channel, handler) {
          handlers.set(channel, handler);
          return () => {};
        },
        isHandled: (channel) => handlers.has(channel),
      },
      requests: {
        // The token is added on the host's side, so the calls of the page don't contain it.
        invoke: (path, method, body) =>
          requestJson(path, { method, body, headers: { 'X-Quillion-Token': TOKEN } }),
      },
    },
    OPERATIONS,
  );
  const desktop = createOperationCalls(
    { invoke: async (channel, ...args) => handlers.get(channel)!({} as never, ...args) },
    (record) => record,
    OPERATIONS,
  );
  // A plain browser.
  const page = new URL(`${origin}/#fabrio-session=${TOKEN}`);
  // These globals have to exist before the client is created, as it runs in Node and finds no
  // browser around it. The session is in the fragment of the address.
  Object.assign(globalThis, { location: page, history: { replaceState() {} }, addEventListener() {} });
  const browser = (await createLocalBackendClient({ operations: OPERATIONS })) as unknown as typeof desktop;

  // Both clients must give the same answers and the same errors, whichever way the request took.
  for (const localBackend of [desktop, browser]) {
    // The place has letters outside ASCII and the day has slashes, so both show that values
    // survive the way into the path of a URL and back.
    const asked = { place: '上海', day: '2026/12/24', unit: 'C' };
    assert.deepEqual(await localBackend.forecastRead(asked), { read: asked });
    assert.deepEqual(await localBackend.forecastCorrect({ place: 'x', rain: 1 }), { corrected: 'x' });
    // The error crosses HTTP and still has its message and status when it reaches the caller.
    await assert.rejects(localBackend.forecastCorrect({ place: 'nowhere' }), {
      message: 'forecast_unknown',
      status: 404,
    });
    await assert.rejects(localBackend.stormWarn({}), { message: 'STORM_SERVICE_UNAVAILABLE' });
  }

  const headers = { 'X-Quillion-Token': TOKEN, 'Content-Type': 'application/octet-stream' };
  // Both ends of a range are included: bytes 1 to 3 of `clouds` are `lou`, and 206 marks a partial
  // answer.
  const map = await fetch(`${origin}/files/forecasts/x`, { headers: { ...headers, Range: 'bytes=1-3' } });
  assert.deepEqual([map.status, await map.text()], [206, 'lou']);
  // Three million bytes are more than one chunk of a stream, so the size is right only if every
  // chunk arrives.
  const body = Buffer.alloc(3_000_000);
  const measured = await fetch(`${origin}/api/forecasts/x/measurements`, { method: 'POST', headers, body });
  assert.deepEqual(await measured.json(), { place: 'x', size: body.length });
});
