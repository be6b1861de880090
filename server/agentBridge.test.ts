import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { LedgerEntry, ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { validateAgentBridgeReadiness } from '../local-backend/runtime/agent-bridge-status.ts';
import { routeFor } from '../renderer/backend/local-backend-routes.ts';
import { createProjectEventStreams, type ProjectNotice } from '../renderer/backend/project-event-streams.ts';

type Answer = ProjectSnapshot & { ok?: boolean; error?: string; current?: ProjectSnapshot };

const root = mkdtempSync(join(tmpdir(), 'fabrio-server-'));
const dataRoot = join(root, 'data');
const pageRoot = join(root, 'page');
let port = 0;
let origin = '';
let token = '';
let server: ChildProcess;

before(async () => {
  mkdirSync(dataRoot);
  mkdirSync(join(pageRoot, 'assets'), { recursive: true });
  writeFileSync(join(pageRoot, 'index.html'), '<title>Fabrio</title>');
  writeFileSync(join(pageRoot, 'assets', 'main-1a2b.js'), 'start()');
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  ({ port } = probe.address() as AddressInfo);
  probe.close();
  origin = `http://127.0.0.1:${port}`;
  await start();
});

after(() => {
  server.kill('SIGKILL');
  rmSync(root, { recursive: true, force: true });
});

async function start(): Promise<void> {
  server = spawn(process.execPath, [join(import.meta.dirname, 'agentBridge.ts')], {
    cwd: dataRoot,
    env: {
      ...process.env,
      HOME: root,
      LOCALAPPDATA: join(root, '.local', 'state'),
      QUILLION_AGENT_PORT: String(port),
      QUILLION_RENDERER_DIST: pageRoot,
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(server.stdout!, 'data');
  const file = join(root, '.local', 'state', 'Fabrio', 'bridge-sessions', `${port}.json`);
  token = JSON.parse(readFileSync(file, 'utf8')).sessionToken;
}

async function stop(): Promise<number> {
  server.kill('SIGTERM');
  const [code] = await once(server, 'exit');
  return code;
}

async function send(
  method: string,
  path: string,
  body?: unknown,
): Promise<{ status: number; body: unknown }> {
  const headers = { 'x-quillion-token': token, 'content-type': 'application/json' };
  const options = body === undefined ? {} : { body: JSON.stringify(body) };
  const answer = await fetch(origin + path, { method, headers, ...options });
  return { status: answer.status, body: await answer.json() };
}

/** A backend method over the very route that the workspace page uses. */
async function call<Result = Answer>(name: string, payload: Record<string, unknown> = {}): Promise<Result> {
  const { method, path, body } = routeFor(name, payload);
  const answer = await send(method, path, body);
  assert.equal(answer.status, 200, JSON.stringify(answer.body));
  return answer.body as Result;
}

const node = (id: string, text = ''): CanvasNode => ({
  id,
  type: 'text',
  position: { x: 0, y: 0 },
  size: { width: 200, height: 100 },
  data: { title: '', text },
});

test('a server on an empty folder is ready, and asks everyone for the token', async () => {
  const health = await fetch(`${origin}/agent/health`);
  assert.equal(health.headers.get('cache-control'), 'no-store');
  assert.equal(validateAgentBridgeReadiness(await health.json(), server.pid!).ready, true);
  assert.equal((await fetch(`${origin}/api/projects`)).status, 401);
  const { body } = await send('GET', '/api/local-backend/status?x=1');
  const { capabilities, domains } = body as { capabilities: string[]; domains: string[] };
  assert.equal(capabilities.length, 42);
  assert.deepEqual([domains[0], new Set(domains).size], ['project', domains.length]);
});

test('a plain browser gets the page, and nothing beside it', async () => {
  for (const path of ['/', '/mobile', '/some/route', '/assets/missing.js', '/%00', `/${'x'.repeat(5000)}`]) {
    const page = await fetch(origin + path);
    assert.equal(await page.text(), '<title>Fabrio</title>', path);
    assert.equal(page.headers.get('cache-control'), 'no-store');
    assert.match(page.headers.get('content-security-policy')!, /script-src 'self';/);
  }
  const script = await fetch(`${origin}/assets/main-1a2b.js`);
  assert.match(script.headers.get('cache-control')!, /immutable/);
  assert.match(script.headers.get('content-type')!, /^text\/javascript/);
  assert.equal((await fetch(`${origin}/..%2fdata%2fx`)).status, 403);
});

test('a canvas is edited, followed live, and after a restart is what the last answer said', async (context) => {
  await call('projectCreate', { projectId: 'film', initialDocument: { nodes: [], edges: [] } });
  const notices: ProjectNotice[] = [];
  const streams = createProjectEventStreams({
    url: `${origin.replace('http', 'ws')}/api/events`,
    authenticate: async () => token,
    readSnapshot: (projectId) => call('projectOpen', { projectId }),
    notify: (notice) => notices.push(notice),
  });
  context.after(() => streams.dispose());
  streams.retain('film');
  const noticed = async (isIt: (notice: ProjectNotice) => boolean) => {
    for (let wait = 0; wait < 400; wait += 1) {
      const found = notices.find(isIt);
      if (found) return found;
      await sleep(10);
    }
    return assert.fail('The change was not announced.');
  };

  let { revision } = await call('projectOpen', { projectId: 'film' });
  const edit = async (path: string, request: object) => {
    const { body } = await send('POST', path, { projectId: 'film', expectedRevision: revision, ...request });
    const answer = body as Answer;
    assert.equal(answer.ok, true, JSON.stringify(answer));
    revision = answer.revision;
    const seen = await noticed((notice) => notice.revision === revision);
    assert.deepEqual(seen.document, (await call('projectOpen', { projectId: 'film' })).document);
    return answer;
  };
  await edit('/api/canvas/add-node', { node: node('a', 'x'.repeat(2000)) });
  await edit('/api/canvas/add-node', { node: node('b') });

  const ledger = () => call<LedgerEntry[]>('projectLedger', { projectId: 'film' });
  const entries = (await ledger()).length;
  const stale = await call('projectCanonicalPatch', {
    projectId: 'film',
    expectedRevision: revision - 1,
    patch: [{ op: 'add', path: '/nodes/-', value: node('c') }],
  });
  assert.deepEqual([stale.ok, stale.error, stale.current?.revision], [false, 'revision_conflict', revision]);
  assert.equal((await ledger()).length, entries);

  const undone = await edit('/api/canvas/history', { action: 'undo' });
  assert.deepEqual(
    undone.document.nodes.map(({ id }) => id),
    ['a'],
  );
  const last = await edit('/api/canvas/history', { action: 'redo' });
  assert.deepEqual(
    last.document.nodes.map(({ id }) => id),
    ['a', 'b'],
  );

  assert.equal(await stop(), 0);
  await start();
  assert.deepEqual((await call('projectOpen', { projectId: 'film' })).document, last.document);
  const reset = await noticed(({ kind }) => kind === 'resume-reset');
  assert.deepEqual([reset.revision, reset.document], [revision, last.document]);
});

test('paths decide over bodies, and what is no route is not found', async () => {
  await call('projectCreate', { projectId: 'deleted', initialDocument: { nodes: [], edges: [] } });
  const rename = { projectId: 'film', displayName: '新片', expectedRevision: 1 };
  const renamed = await send('POST', '/api/projects/deleted/rename', rename);
  const { projectId, title } = renamed.body as { projectId: string; title: string };
  assert.deepEqual([projectId, title], ['deleted', '新片']);
  const exported = await send('GET', '/api/projects/deleted/export');
  assert.equal(typeof exported.body, 'string');
  assert.equal((await send('GET', '/api/projects/deleted/open')).status, 200);
  for (const [method, path] of [
    ['POST', '/api/projects/deleted'],
    ['GET', '/api/projects/film/canvases/film/rename'],
    ['GET', '/api/projects/-x'],
    ['PUT', '/api/canvas'],
    ['GET', '/api/projects/film/constructor'],
  ] as const) {
    const { status, body } = await send(method, path, method === 'GET' ? undefined : {});
    assert.deepEqual([status, body], [404, { ok: false, error: 'LocalBackend route not found' }], path);
  }
  const list = await send('POST', '/api/projects', []);
  assert.deepEqual(list, { status: 400, body: { ok: false, error: 'project_authority_payload_invalid' } });
});
