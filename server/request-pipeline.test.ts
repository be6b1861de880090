import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import {
  createServer,
  request as httpRequest,
  type IncomingHttpHeaders,
  type OutgoingHttpHeaders,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { callService } from '../config/contracts/operations/carry-out.ts';
import { until } from '../journeys/until.ts';
import { createAgentProviders } from './agent-providers.ts';
import { createBridgeRequestBoundary } from './bridgeBrowserOrigins.ts';
import { json } from './json-answer.ts';
import { createPluginStaticDiagnostic } from './plugin-static-diagnostic.ts';
import { createRequestHandler, createRequestPipeline, type PipelineServices } from './request-pipeline.ts';

const TOKEN = 'a'.repeat(43);
/**
 * Ends in 64 hex digits. The last 32 of them also serve as a subdomain in the cases below, where a
 * frame is asked for under a host of its own.
 */
const FRAME = `/api/web-pages/frame/${'0f'.repeat(32)}`;
const BYTES = { 'content-type': 'application/octet-stream' };
const JSON_BODY = { 'content-type': 'application/json; charset=utf-8' };

/**
 * Operations find only the services handed in here, so a test names just the one it needs.
 */
const backendOf = (services: Record<string, object> = {}): PipelineServices['backend'] => ({
  answer: async (operation, payload) => callService(operation, services, payload),
  runtimeService: { status: () => ({ helpers: [], leases: {} }) },
});

/**
 * Stays 0 until the hook below has run. Whatever puts the port into a host or a boundary has to be
 * built inside a test, not while the module loads.
 */
let port = 0;
const server = createServer();
before(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
});
after(() => server.close());

/**
 * The given services are spread last and so replace the defaults. Called anew by each test, once
 * the port is known.
 */
function pipeline(services: Partial<PipelineServices> = {}) {
  return createRequestPipeline({
    host: '127.0.0.1',
    port,
    boundary: createBridgeRequestBoundary({
      port,
      browserOrigins: undefined,
      token: TOKEN,
      isPublicRead: () => false,
    }),
    backend: backendOf(),
    router: {
      // Answers any path with the word "secret" in its body. The test of disguised paths looks for
      // that word to tell whether a request got as far as the router.
      route: async (_method, url) => ({ status: 200, body: { secret: url.pathname } }),
    },
    remoteMobile: { claims: (_method, path) => path.endsWith('/status'), answer: async () => {} },
    mediaStreams: { claims: (path) => path === '/api/media/project-streams', answer: async () => {} },
    agentProviders: createAgentProviders(import.meta.dirname),
    agentRuns: {} as PipelineServices['agentRuns'],
    workspace: {
      // Claims nothing unless isExact is set, which is why the audit path is expected here and the
      // same path with "?limit=1" is expected at not-found.
      claims: (_method, path, isExact) => isExact && path.startsWith('/workspace/'),
      answer: async () => {},
    },
    integration: async () => {},
    pageRoot: import.meta.dirname,
    ...services,
  });
}

/** Sends the target as it is written: a browser's own client would tidy it up first. */
async function send(method: string, path: string, headers: OutgoingHttpHeaders = {}, body?: string) {
  // Without a shared agent each request has a connection of its own, and none is kept for the
  // next.
  const sent = httpRequest({ port, host: '127.0.0.1', method, path, headers, agent: false });
  sent.end(body);
  // Also rejects when the request fails, so a broken connection fails the test instead of leaving
  // it waiting.
  const [answer] = await once(sent, 'response');
  // The encoding is set before reading, so that a character split between two chunks still arrives
  // whole.
  const text = (await answer.setEncoding('utf8').toArray()).join('');
  return { status: answer.statusCode as number, headers: answer.headers as IncomingHttpHeaders, text };
}

test('each request is answered by one row of the table', async () => {
  // Only the answers are replaced, each by the stage's own name. The conditions and their order
  // stay real, so the body tells which stage took the request.
  const stages = pipeline().map((stage) => ({
    ...stage,
    answer: ({ res }: Parameters<typeof stage.answer>[0]) => json(res, 200, stage.name),
  }));
  server.removeAllListeners('request').on('request', createRequestHandler(stages));
  const token = { 'x-quillion-token': TOKEN };
  // The first entry is the stage expected to answer. Many neighbours differ in one detail:
  // "/agent/health" is open, while "/agent/health?" already needs the token. Wrong tokens come
  // both in the right length and one character short.
  const cases: [row: string, method: string, path: string, headers?: OutgoingHttpHeaders][] = [
    ['host', 'GET', '/agent/health', { host: `evil.test:${port}` }],
    ['origin', 'GET', '/agent/health', { origin: 'http://localhost:5173/' }],
    ['preflight', 'OPTIONS', '/api/projects'],
    ['unreadable-target', 'GET', '*'],
    ['project-media-streams', 'POST', '/api/media/project-streams'],
    ['integration-api', 'GET', '/api/integration/v1/projects'],
    ['health', 'GET', '/agent/health'],
    ['session-token', 'GET', '/agent/health?'],
    ['session-token', 'GET', '/agent/health', { origin: 'null', 'x-quillion-token': 'b'.repeat(43) }],
    ['not-found', 'GET', '/agent/health?x=1', token],
    ['status', 'GET', '/agent/status?provider=codex-cli'],
    ['session-token', 'GET', '/agent/status', { origin: 'null', 'x-quillion-token': 'b'.repeat(43) }],
    ['status', 'GET', '/agent/status', { origin: 'null', ...token }],
    ['public-plugin-files', 'GET', '/api/plugins/x/static/index.html?v=2'],
    ['session-token', 'GET', '/api/plugins/x/static/'],
    ['session-token', 'GET', '/api/plugins/x/data/state.json'],
    ['public-web-page-frames', 'GET', FRAME],
    ['public-web-page-frames', 'GET', FRAME, { host: `${FRAME.slice(-32)}.localhost:1` }],
    ['host', 'GET', FRAME, { host: `${'1e'.repeat(16)}.localhost:1` }],
    ['host', 'GET', '/api/projects', { host: `${FRAME.slice(-32)}.localhost:1`, ...token }],
    ['session-token', 'GET', `${FRAME}?x`],
    ['session-token', 'GET', FRAME.toUpperCase().replace('/API/WEB-PAGES/FRAME', '/api/web-pages/frame')],
    ['page', 'GET', '/'],
    ['page', 'HEAD', '/projects/film'],
    ['session-token', 'GET', '/api/projects'],
    ['session-token', 'GET', '/api/projects', { 'x-quillion-token': 'b'.repeat(43) }],
    ['session-token', 'GET', '/api/projects', { 'x-quillion-token': 'a'.repeat(42) }],
    ['session-token', 'POST', '/anything'],
    ['stream-content-type', 'POST', '/api/clip/finalize-rendered?projectId=p', { ...token, ...JSON_BODY }],
    ['stream', 'POST', '/api/director/finalize-rendered?projectId=p', { ...token, ...BYTES }],
    ['remote-mobile', 'GET', '/api/remote-mobile/status', token],
    ['event-socket-path', 'GET', '/api/events?projectId=p', token],
    ['router-content-type', 'DELETE', '/api/assets', token],
    ['router-content-type', 'POST', '/api/projects', { ...token, 'content-type': 'text/plain' }],
    ['router', 'POST', '/api/projects', { ...token, ...JSON_BODY }],
    ['router', 'GET', '/files/id/x', token],
    ['post-content-type', 'POST', '/anything', { ...token, 'content-type': 'text/plain' }],
    ['workspace', 'GET', '/workspace/permissions/audit', token],
    ['not-found', 'GET', '/workspace/permissions/audit?limit=1', token],
    ['agent-runs', 'POST', '/agent/run', { ...token, ...JSON_BODY }],
    ['agent-runs', 'POST', '/agent/compact', { ...token, ...JSON_BODY }],
    ['not-found', 'POST', '/agent/run?x', { ...token, ...JSON_BODY }],
    ['not-found', 'GET', '/anything', token],
  ];
  for (const [row, method, path, headers] of cases) {
    const { text } = await send(method, path, headers);
    // An answer to HEAD carries no body that could name its stage, so for that case it is enough
    // that an answer comes.
    if (method !== 'HEAD') assert.equal(JSON.parse(text), row, `${method} ${path}`);
  }
  // The other direction: a stage that no case names fails the test, so a new stage needs a case of
  // its own.
  const named = new Set(cases.map(([row]) => row));
  assert.deepEqual(
    stages.map(({ name }) => name).filter((name) => !named.has(name)),
    [],
  );
});

test('no spelling of a public path reaches a private route without the token', async () => {
  server.removeAllListeners('request').on('request', createRequestHandler(pipeline()));
  // Ways to write a step up: plain, escaped in full or in part, with a backslash, or mixed with
  // extra characters. "%252e" is escaped twice and turns into "%2e" after one decoding.
  const climbs = [
    '../',
    '%2e%2e/',
    '.%2E/',
    '..\\',
    '..%2f',
    '..%5c',
    '%252e%252e/',
    './../',
    '..;/',
    '..//',
  ];
  // Starting points that begin like public paths, at different depths. With ten climbs, three
  // goals and five depths this makes 750 requests.
  const bases = [
    '/api/plugins/x/static/',
    '/api/plugins/x/static/a/',
    '/api/web-pages/frame/',
    '/assets/',
    '/',
  ];
  const goals = ['projects', 'api/projects', 'agent/conversations'];
  for (const climb of climbs) {
    for (const base of bases) {
      for (const goal of goals) {
        for (const depth of [1, 2, 3, 4, 5]) {
          // The depths matter because each base needs its own number of steps: from
          // "/api/plugins/x/static/" three steps up and "projects" give "/api/projects", and so do
          // four steps and "api/projects".
          const path = base + climb.repeat(depth) + goal;
          const { text } = await send('GET', path);
          // The status is left open, since a page, a refusal or a 404 are all fine as long as the
          // router didn't answer.
          assert.ok(!text.includes('secret'), path);
        }
      }
    }
  }
  // These reach for the route without climbing: a doubled slash, a backslash, an escaped letter
  // ("%61" is "a") and a target with the whole origin in it.
  for (const path of [
    '//api/projects',
    '/\\api/projects',
    '/%61pi/projects',
    `http://127.0.0.1:${port}/api/projects`,
  ]) {
    assert.ok(!(await send('GET', path)).text.includes('secret'), path);
  }
});

test('the pages of a plug-in are public, and their delivery can be timed', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-plugin-'));
  // Registered right after the folder is made, so it is removed even when an assertion below
  // fails.
  context.after(() => rmSync(folder, { recursive: true }));
  const log = join(folder, 'log');
  const filePath = join(folder, 'page');
  writeFileSync(filePath, 'editor');
  const asked: unknown[] = [];
  const pluginService = {
    async staticDescriptor(...names: unknown[]) {
      asked.push(names);
      // A descriptor without a file path, which must not be delivered: the loop below expects a
      // 404 for it.
      if (names[1] === 'secret') return { body: 'secret' };
      return { filePath, size: 6, mimeType: 'text/html', sha256: 'ab' };
    },
  };
  // Handed over as an object, so the environment of the test process stays untouched.
  const env = { QL_PLUGIN_STATIC_DIAGNOSTIC: '1', QL_PLUGIN_STATIC_DIAGNOSTIC_PATH: log };
  const pluginStaticDiagnostic = createPluginStaticDiagnostic(env);
  const stages = pipeline({ backend: backendOf({ pluginService }), pluginStaticDiagnostic });
  server.removeAllListeners('request').on('request', createRequestHandler(stages));
  assert.equal((await send('GET', '/api/plugins/clip/static/a%20b/index.html?v=1')).text, 'editor');
  // The service gets decoded names: "%20" has become a space, the query is gone, and the path
  // inside the plug-in stays one string with its slash.
  assert.deepEqual(asked, [['clip', 'a b/index.html']]);
  // "%" can't be decoded and "secret" has no file behind it. Both get the same answer, which
  // doesn't tell them apart.
  for (const path of ['%', 'secret']) {
    const { status, text } = await send('GET', `/api/plugins/clip/static/${path}`);
    const answer = { ok: false, error: 'Plugin static file not found' };
    assert.deepEqual([status, JSON.parse(text)], [404, answer]);
  }
  // The client can have the whole text before the server has logged the close, so the log is
  // watched until that entry is there.
  await until(() => readFileSync(log, 'utf8').includes('"close","request":1,'), 'the end of the request');
  const lines = readFileSync(log, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  // Only the first request counts here, as the later ones may write to the same log. The order of
  // its events is part of what is checked.
  const points = lines.filter(({ request }) => request === 1).map(({ event }) => event);
  assert.deepEqual(points, ['begin', 'headers', 'open', 'data', 'end', 'finish', 'close']);
});

test('bodies are read up to their limit, and errors of a route are its answer', async () => {
  const received: unknown[] = [];
  const router: PipelineServices['router'] = {
    async route(_method, { pathname }, body) {
      // Noted before any outcome is chosen, so the list shows each body as the router got it,
      // after parsing.
      received.push(body);
      if (pathname === '/api/broken') throw new Error('canvas_node_invalid');
      // Null from the router means that it knows no such route and becomes a 404, while a body of
      // null is a proper answer with status 200.
      return pathname === '/api/nothing' ? null : { status: 200, body: null };
    },
  };
  server.removeAllListeners('request').on('request', createRequestHandler(pipeline({ router })));
  const post = async (path: string, body?: string) => {
    const { status, text } = await send('POST', path, { 'x-quillion-token': TOKEN, ...JSON_BODY }, body);
    return [status, JSON.parse(text)];
  };
  assert.deepEqual(await post('/api/x', ' '), [200, null]);
  assert.deepEqual(await post('/api/x', '{"a":"画"}'), [200, null]);
  // A blank body counts as an empty object, and the character of several bytes comes through
  // intact. Checked before the next posts, since those add to the list.
  assert.deepEqual(received, [{}, { a: '画' }]);
  assert.deepEqual(await post('/api/broken'), [400, { ok: false, error: 'canvas_node_invalid' }]);
  assert.deepEqual(await post('/api/nothing'), [404, { ok: false, error: 'LocalBackend route not found' }]);
  // Text that isn't JSON is also a 400.
  assert.equal((await post('/api/x', '{'))[0], 400);

  // One byte over the limit: 50 * 1024 * 1024 is 52428800. Being nothing but spaces, it counts as
  // blank wherever it is let through, so size alone decides.
  const large = ' '.repeat(50 * 1024 * 1024 + 1);
  assert.deepEqual(await post('/api/x', large), [
    400,
    {
      ok: false,
      error: '请求体超过 52428800 字节安全限制',
      failure: { code: 'REQUEST_BODY_TOO_LARGE', values: { maxBytes: 52428800 } },
    },
  ]);
  // The import route has a higher limit: the very body refused above gets to the router here.
  assert.deepEqual(await post('/api/projects/import-file', large), [200, null]);
});
