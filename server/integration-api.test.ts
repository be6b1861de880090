// Other programs of this machine, with tokens that allow a little each.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { textNode } from '../local-backend/repositories/database/test-project.ts';
import { type ChatEndpoint, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * The tests below share this project, one server and one endpoint, so what one test changes is
 * there for the next. The token test expects the project list to hold this id alone.
 */
const projectId = 'film';
let endpoint: ChatEndpoint;
let server: TestServer;
// The endpoint starts first because its address goes into the provider. The provider's id, `test`,
// is what the tasks name further down.
before(async () => {
  endpoint = await startChatEndpoint();
  server = await startTestServer();
  const own = { id: 'test', kind: 'local-http', label: 'Test', baseUrl: endpoint.baseUrl, model: 'stand-in' };
  await server.ask('/api/agent/providers', { ...own, models: ['stand-in'] });
  const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
  await server.ask('/api/projects', { projectId, initialDocument });
});
after(() => {
  endpoint.close();
  server.remove();
});

/**
 * The body's members are spread after the HTTP status, so a body with a `status` of its own would
 * replace it. A call without a body sends none, as fetch refuses one on a GET.
 */
async function call(token: string, method: string, path: string, body?: object): Promise<Answer> {
  const answer = await fetch(`${server.origin}/api/integration/v1/${path}`, {
    method,
    headers: { 'X-Quillion-Token': token, 'Content-Type': 'application/json' },
    ...(body && { body: JSON.stringify(body) }),
  });
  return { status: answer.status, ...(await answer.json()) };
}

const tokenFor = async (...scopes: string[]): Promise<string> =>
  (await call(server.token, 'POST', 'tokens', { scopes })).token;

test('a token allows what it was made for, and no more', async () => {
  // `everything` is no known scope and is dropped without an error, so this token holds
  // `canvas:read` alone.
  const reader = await tokenFor('canvas:read', 'everything');
  const { canvas } = await call(reader, 'GET', `canvas?projectId=${projectId}`);
  assert.equal(canvas.document.title, 'Film');
  const refusals: [method: string, path: string, error: string][] = [
    ['POST', 'canvas/transactions', '外部集成令牌缺少 canvas:write 权限'],
    ['GET', 'projects', '外部集成令牌缺少 projects:read 权限'],
    ['POST', 'tokens', '创建作用域令牌需要主会话令牌'],
  ];
  // An empty object is enough for a POST here, because the scope is refused before the body is
  // read.
  for (const [method, path, error] of refusals) {
    const refused = await call(reader, method, path, method === 'POST' ? {} : undefined);
    assert.deepEqual([refused.status, refused.error], [401, error]);
  }
  assert.equal(
    (await server.ask('/api/integration/v1/tokens', { scopes: ['x'] })).error,
    '至少需要一个有效 scope',
  );
  // A wish of 1000 ms is raised to the shortest lifetime, 60,000 ms. Checking for more than 50,000
  // leaves ten seconds for a slow run.
  const brief = await call(server.token, 'POST', 'tokens', { scopes: ['*'], ttlMs: 1000 });
  assert.ok(brief.status === 201 && brief.expiresAt - Date.now() > 50_000);
  const { projects } = await call(brief.token, 'GET', 'projects');
  assert.deepEqual(
    projects.map((project: Answer) => project.projectId ?? project.id),
    [projectId],
  );
});

test('each operation on a canvas is told what became of it', async () => {
  const writer = await tokenFor('canvas:read', 'canvas:write');
  const { revision } = (await call(writer, 'GET', `canvas?projectId=${projectId}`)).canvas;
  const add = (id: string) => ({ type: 'add-node', payload: { node: textNode(id) } });
  // Both operations carry the same expected revision. The first one moves the canvas on, so the
  // second comes too late, and the receipts read true, then false.
  const change = { projectId, expectedRevision: revision, operations: [add('a'), add('b')] };
  const { receipts, error } = await call(writer, 'POST', 'canvas/transactions', change);
  assert.equal(error, undefined);
  assert.deepEqual(
    receipts.map(({ result }: Answer) => result.ok),
    [true, false],
    JSON.stringify(receipts),
  );
  // The unknown type is found before the canvas is touched, so this change needs no expected
  // revision.
  const unknown = { projectId, operations: [{ type: 'burn' }] };
  const refused = await call(writer, 'POST', 'canvas/transactions', unknown);
  assert.deepEqual([refused.status, refused.error], [400, 'INTEGRATION_OPERATION_UNSUPPORTED:burn']);
});

test('a task of the agent is followed to its end, or stopped at the endpoint', async () => {
  const token = await tokenFor('agent:run');
  // The slash in the key is deliberate: the task's id has to travel as `task%2F1` to stay one
  // segment of the path.
  const task = { provider: 'test', projectId, prompt: 'hello', idempotencyKey: 'task/1' };
  const created = await call(token, 'POST', 'agent/tasks', task);
  assert.deepEqual([created.status, created.task.status], [202, 'queued']);
  // The same key finds the first task again, whatever its status is by now, and starts no second
  // run.
  const again = await call(token, 'POST', 'agent/tasks', task);
  assert.deepEqual([again.status, again.idempotent, again.task.id], [200, true, 'task/1']);
  const follow = (path: string) =>
    until(async () => {
      // Undefined means not yet, so `until` asks again while the task is queued or running.
      const found = await call(token, 'GET', path);
      return ['queued', 'running'].includes(found.task.status) ? undefined : found;
    }, 'the end of the task');
  // Being queued is no event: `running` has number 1 and `completed` number 2. With `after=1` the
  // end is therefore the first event in the answer.
  const { events, task: done } = await follow('agent/tasks/task%2F1/events?after=1');
  assert.deepEqual([events[0].type, done.result.text], ['completed', 'Hello from the stand-in.']);

  // The long wait between the pieces keeps the turn open until the cancellation arrives.
  endpoint.play({ pieces: ['One', { wait: 60_000 }, 'two'] });
  // Counted before the task is created, so that it is the number of the request which that task
  // will cause.
  const number = endpoint.requests.length + 1;
  const slow = await call(token, 'POST', 'agent/tasks', { ...task, idempotencyKey: 'slow' });
  // Waiting for the request proves that the run has reached the endpoint. Without it, the task
  // might be cancelled while still queued, and nothing would be there to break off.
  const { ended } = await endpoint.request(number);
  const stopped = await call(token, 'DELETE', `agent/tasks/${slow.task.id}`);
  assert.equal(stopped.task.status, 'cancelled');
  assert.equal(await ended, false);
  assert.equal((await call(token, 'GET', 'agent/tasks/none')).error, '任务不存在');
});
