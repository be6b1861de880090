/*
 * Starts one real server on a folder of its own and checks over HTTP and the event socket what
 * clients of it see. The tests share that server and the page folder made beside it, and they run
 * in the order written: the canvas test creates the project 'film' and restarts the server
 * halfway. Requests go through send(), which returns the status as it is, or through call(), which
 * maps a method name to its route and insists on 200. Bare fetch stands for a client without the
 * token.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { LedgerEntry, ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { until } from '../journeys/until.ts';
import { validateAgentBridgeReadiness } from '../local-backend/runtime/agent-bridge-status.ts';
import { routeFor } from '../renderer/backend/local-backend-routes.ts';
import { createProjectEventStreams, type ProjectNotice } from '../renderer/backend/project-event-streams.ts';
import { startTestServer, type TestServer } from './test-server.ts';

/**
 * Covers success and refusal in one shape. A refused change has ok false, a code in error and the
 * project's present state in current, so these three are optional.
 */
type Answer = ProjectSnapshot & { ok?: boolean; error?: string; current?: ProjectSnapshot };

/**
 * Made while the module loads, so the folder exists before the hook below fills it and passes it
 * to the server.
 */
const pageRoot = mkdtempSync(join(tmpdir(), 'fabrio-page-'));
let server: TestServer;

// The files are written before the server starts. The title serves as a mark by which the tests
// recognise the page, and the script's name carries a hash-like part because the test of caching
// expects an immutable answer for it.
before(async () => {
  mkdirSync(join(pageRoot, 'assets'));
  writeFileSync(join(pageRoot, 'index.html'), '<title>Fabrio</title>');
  writeFileSync(join(pageRoot, 'assets', 'main-1a2b.js'), 'start()');
  server = await startTestServer({ QUILLION_RENDERER_DIST: pageRoot });
});

// The server goes first, so the page folder is not taken away from under a running process.
after(() => {
  server.remove();
  rmSync(pageRoot, { recursive: true });
});

/**
 * Leaves the status to the caller, which lets tests look at refusals. The answer is parsed as JSON
 * without a check, so a route that sends the page would make this throw.
 */
async function send(
  method: string,
  path: string,
  body?: unknown,
): Promise<{ status: number; body: unknown }> {
  const headers = { 'x-quillion-token': server.token, 'content-type': 'application/json' };
  // Only undefined means no body. An empty array is still sent, as the last check in this suite
  // needs.
  const options = body === undefined ? {} : { body: JSON.stringify(body) };
  const answer = await fetch(server.origin + path, { method, headers, ...options });
  return { status: answer.status, body: await answer.json() };
}

/** A backend method over the very route that the workspace page uses. */
async function call<Result = Answer>(name: string, payload: Record<string, unknown> = {}): Promise<Result> {
  const { method, path, body } = routeFor(name, payload);
  const answer = await send(method, path, body);
  // A refused change passes here too: the revision conflict further down comes with status 200 and
  // ok false. Tests that expect another status have to use send().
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
  const health = await fetch(`${server.origin}/agent/health`);
  assert.equal(health.headers.get('cache-control'), 'no-store');
  assert.equal(validateAgentBridgeReadiness(await health.json(), server.pid).ready, true);
  // The mask drops the file type bits: a regular file's mode 0o100600 becomes 0o600, readable and
  // writable by its owner alone. Windows has no such bits to compare, so it is left out.
  if (process.platform !== 'win32') assert.equal(statSync(server.credentialPath).mode & 0o777, 0o600);
  assert.equal((await fetch(`${server.origin}/api/projects`)).status, 401);
  const { body } = await send('GET', '/api/local-backend/status?x=1');
  const { capabilities, domains } = body as { capabilities: string[]; domains: string[] };
  // A fixed count, so adding or removing a capability fails here until the number is changed on
  // purpose.
  assert.equal(capabilities.length, 42);
  // A set drops duplicates, so equal sizes prove that no domain is listed twice.
  assert.deepEqual([domains[0], new Set(domains).size], ['project', domains.length]);
});

test('a plain browser gets the page, and nothing beside it', async () => {
  // Unknown routes, a missing script, an encoded null character and a path of 5001 characters all
  // get the same page with status left unchecked, and it must not be cached.
  for (const path of ['/', '/mobile', '/some/route', '/assets/missing.js', '/%00', `/${'x'.repeat(5000)}`]) {
    const page = await fetch(server.origin + path);
    assert.equal(await page.text(), '<title>Fabrio</title>', path);
    assert.equal(page.headers.get('cache-control'), 'no-store');
    assert.match(page.headers.get('content-security-policy')!, /script-src 'self';/);
  }
  const script = await fetch(`${server.origin}/assets/main-1a2b.js`);
  assert.match(script.headers.get('cache-control')!, /immutable/);
  assert.match(script.headers.get('content-type')!, /^text\/javascript/);
  // The slashes are encoded so that fetch does not resolve the dots itself: '..%2fdata%2fx' is one
  // segment to the URL parser and reaches the server unchanged. Unlike the paths above, it gets a
  // refusal instead of the page.
  assert.equal((await fetch(`${server.origin}/..%2fdata%2fx`)).status, 403);
});

test('a canvas is edited, followed live, and after a restart is what the last answer said', async (context) => {
  await call('projectCreate', { projectId: 'film', initialDocument: { nodes: [], edges: [] } });
  const notices: ProjectNotice[] = [];
  // The page's own stream code is used as the client. It reads the token and the snapshot through
  // callbacks, so after the restart below it asks the server object again instead of holding on to
  // old values.
  const streams = createProjectEventStreams({
    url: `${server.origin.replace('http', 'ws')}/api/events`,
    authenticate: async () => server.token,
    readSnapshot: (projectId) => call('projectOpen', { projectId }),
    notify: (notice) => notices.push(notice),
  });
  // Registered at once, so the socket is also given up when a later assertion fails.
  context.after(() => streams.dispose());
  streams.retain('film');
  // Searches the notices from the beginning, so one that came before the wait started is found as
  // well. The first match wins, which is why callers ask for something as particular as a
  // revision.
  const noticed = async (isIt: (notice: ProjectNotice) => boolean) =>
    (await until(() => notices.find(isIt), 'the news of a change'))!;

  let { revision } = await call('projectOpen', { projectId: 'film' });
  // The shared revision is sent as the expected one and replaced by the answer's, so edits have to
  // run one after another. Each edit then waits for the notice with that revision and compares its
  // document with a fresh read, which ties answer, event and stored state together.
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
  // Claims a base one step old: if the last answer said 5, this says 4. It must be refused with
  // the present snapshot at 5, and the ledger must not grow. It goes through call() because edit()
  // insists on success.
  const stale = await call('projectCanonicalPatch', {
    projectId: 'film',
    expectedRevision: revision - 1,
    patch: [{ op: 'add', path: '/nodes/-', value: node('c') }],
  });
  assert.deepEqual([stale.ok, stale.error, stale.current?.revision], [false, 'revision_conflict', revision]);
  assert.equal((await ledger()).length, entries);

  // Undo takes back the second node and leaves 'a'; redo brings 'b' back. Both go through edit(),
  // so they hand out a revision and a notice like other changes.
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

  // A clean stop exits with 0 and takes the credential file away. The stream stays retained across
  // the restart, which is what makes it report a reset afterwards.
  assert.equal(await server.stop(), 0);
  assert.equal(existsSync(server.credentialPath), false);
  await server.start();
  assert.deepEqual((await call('projectOpen', { projectId: 'film' })).document, last.document);
  // The reset must carry the revision and document of the last answer before the stop, so a
  // follower that lost its connection ends up with the same state.
  const reset = await noticed(({ kind }) => kind === 'resume-reset');
  assert.deepEqual([reset.revision, reset.document], [revision, last.document]);
});

test('paths decide over bodies, and what is no route is not found', async () => {
  await call('projectCreate', { projectId: 'deleted', initialDocument: { nodes: [], edges: [] } });
  // The body names another project on purpose: the answer must be about 'deleted', the one in the
  // path.
  const rename = { projectId: 'film', displayName: '新片', expectedRevision: 1 };
  const renamed = await send('POST', '/api/projects/deleted/rename', rename);
  const { projectId, title } = renamed.body as { projectId: string; title: string };
  assert.deepEqual([projectId, title], ['deleted', '新片']);
  const exported = await send('GET', '/api/projects/deleted/export');
  assert.equal(typeof exported.body, 'string');
  assert.equal((await send('GET', '/api/projects/deleted/open')).status, 200);
  // The cases cover a wrong method on a known path, a malformed id and an unknown action.
  // 'constructor' is a name that plain objects inherit, so a table lookup that did not check for
  // own keys would find something there.
  for (const [method, path] of [
    ['POST', '/api/projects/deleted'],
    ['GET', '/api/projects/film/canvases/film/rename'],
    ['GET', '/api/projects/-x'],
    ['PUT', '/api/canvas'],
    ['GET', '/api/projects/film/constructor'],
  ] as const) {
    // GET is sent without a body because fetch throws when given one.
    const { status, body } = await send(method, path, method === 'GET' ? undefined : {});
    assert.deepEqual([status, body], [404, { ok: false, error: 'LocalBackend route not found' }], path);
  }
  // An array is valid JSON but not a payload with named fields, so the route exists and answers
  // 400 rather than 404.
  const list = await send('POST', '/api/projects', []);
  assert.deepEqual(list, { status: 400, body: { ok: false, error: 'project_authority_payload_invalid' } });
});
