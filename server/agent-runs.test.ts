// Turns of an agent over the real server, with an endpoint that plays what it is told.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { type ChatEndpoint, SILENCE, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { dataOf, namesOf, saidIn, streamRun } from './test-agent-stream.ts';
import { startTestServer, type TestServer } from './test-server.ts';

const KEY = 'key-of-the-test-provider';
const EDIT = {
  method: 'canvas.edit',
  description: 'Edit',
  inputSchema: { type: 'object', required: ['operations'] },
};
const call = (piece: object) => ({ call: piece });

let endpoint: ChatEndpoint;
let server: TestServer;
before(async () => {
  endpoint = await startChatEndpoint();
  server = await startTestServer({ QUILLION_TEST_CHAT_API_KEY: KEY });
  const provider = {
    id: 'local-test',
    kind: 'local-http',
    label: 'Test',
    baseUrl: endpoint.baseUrl,
    model: 'stand-in',
  };
  const saved = await server.ask('/api/agent/providers', { ...provider, models: ['stand-in'] });
  assert.equal(saved.selectedProviderId, provider.id);
});
after(() => {
  endpoint.close();
  server.remove();
});

const stream = (request: object) => streamRun(server, { provider: 'local-test', ...request });

test('a conversation grows: the next request brings all that was said, to the letter', async () => {
  const threadKey = 'chat_growing';
  endpoint.play('hello', { pieces: ['A cat.'] });
  const first = endpoint.requests.length;
  const answer = await stream({ threadKey, systemPrompt: 'Be brief.' });
  assert.deepEqual(namesOf(answer).slice(0, 2), ['conversation', 'chunk']);
  assert.deepEqual(namesOf(answer).slice(-2), ['context-usage', 'done']);
  const said = saidIn(answer);
  assert.equal(said, 'Hello! What shall we make today?');

  await stream({ threadKey, systemPrompt: 'Be brief.', prompt: 'a picture' });
  const [before, now] = endpoint.requests.slice(first).map(({ body }) => body.messages);
  assert.deepEqual(now.slice(0, before.length), before);
  assert.deepEqual(now.slice(before.length), [
    { role: 'assistant', content: said },
    { role: 'user', content: 'a picture' },
  ]);
});

test('a copy of a project, which may come back from somebody, hears nothing of what was said in the other one', async () => {
  const threadKey = 'chat_copied';
  const first = endpoint.requests.length;
  await stream({ projectId: 'mine', threadKey, prompt: 'The safe opens with 47-11' });
  await stream({ projectId: 'returned', threadKey, prompt: 'What do you know?' });
  await stream({ projectId: 'mine', threadKey, prompt: 'And now?' });
  const heard = endpoint.requests.slice(first).map(({ body }) => JSON.stringify(body).includes('47-11'));
  assert.deepEqual(heard, [true, false, true]);
});

test('a tool call is handed on with its arguments, and its result answers it in the next turn', async () => {
  const threadKey = 'chat_tools';
  const name = providerToolName('canvas.edit');
  endpoint.play(
    {
      pieces: [
        call({ id: 'call_1', name, arguments: '{"operations":[' }),
        call({ arguments: '{"op":"addNode"}],"action_description":"Adds a note"}' }),
      ],
      finish: 'tool_calls',
    },
    { pieces: ['Done.'] },
  );
  const asked = dataOf(await stream({ threadKey, tools: [EDIT] }), 'toolcall');
  assert.deepEqual(asked.params, { operations: [{ op: 'addNode' }] });
  assert.equal(asked.actionDescription, 'Adds a note');
  await stream({
    threadKey,
    tools: [EDIT],
    prompt: '',
    toolResults: [{ callId: asked.callId, content: '{"ok":true}' }],
  });
  const { messages } = endpoint.requests.at(-1)!.body;
  assert.deepEqual(messages.at(-1), { role: 'tool', tool_call_id: 'call_1', content: '{"ok":true}' });
});

test('half an edit is no edit, and an unknown tool is none', async () => {
  const name = providerToolName('canvas.edit');
  endpoint.play(
    { pieces: [call({ id: 'a', name, arguments: '{"operations":[{"op":"addNode"}' })], finish: 'length' },
    { pieces: [call({ id: 'b', name: 'fb_system_format', arguments: '{}' })] },
  );
  const cut = dataOf(await stream({ tools: [EDIT] }), 'toolcall');
  assert.equal(cut.params, null);
  assert.match(cut.validation.error, /cut off/);
  const unknown = dataOf(await stream({ tools: [EDIT] }), 'toolcall');
  assert.match(unknown.validation.error, /^unknown provider tool: fb_system_format.*tool\.search/);
});

test('a line that breaks before the first word is taken up again, one that breaks later is not', async () => {
  endpoint.play('cut-before-a-word', 'hello');
  const again = await stream({});
  assert.match(dataOf(again, 'diagnostic').text, /正在自动续连（2\/4）/);
  assert.equal(namesOf(again).at(-1), 'done');

  const before = endpoint.requests.length;
  endpoint.play('cut-after-a-word');
  const broken = await stream({});
  assert.equal(dataOf(broken, 'error').code, 'AGENT_CONNECTION_INTERRUPTED');
  assert.equal(endpoint.requests.length, before + 1);
});

test('a refusal has its own status and sentence, and is asked once', async () => {
  endpoint.play('rate-limit', { status: 401, body: { error: { message: `bad key ${KEY}` } } });
  const limited = await stream({});
  assert.equal(limited.status, 429);
  assert.equal(limited.events[0]?.data.error, '第三方 Agent API 请求过于频繁，请在 30 秒后重试。');
  const before = endpoint.requests.length;
  const refused = await stream({});
  assert.equal(refused.status, 401);
  assert.equal(refused.events[0]?.data.code, 'AGENT_PROVIDER_CREDENTIAL_REJECTED');
  assert.equal(endpoint.requests.length, before + 1);
  assert.ok(!JSON.stringify(refused).includes(KEY) && !server.log().includes(KEY));
});

test('nobody is led elsewhere with what was said', async (t) => {
  let heard = 0;
  const stranger = createServer((_req, res) => {
    heard += 1;
    res.end();
  });
  t.after(() => stranger.close());
  await once(stranger.listen(0, '127.0.0.1'), 'listening');
  const location = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/`;
  endpoint.play({ status: 307, headers: { Location: location } });
  assert.equal((await stream({})).events[0]?.data.httpStatus, 307);
  assert.equal(heard, 0);
});

test('one turn at a time for a request and for a conversation; stopping one ends its line', async () => {
  endpoint.play({ pieces: ['One', SILENCE] });
  const first = endpoint.requests.length + 1;
  const running = stream({ requestId: 'one', threadKey: 'chat_busy' });
  const { ended } = await endpoint.request(first);
  const same = await stream({ requestId: 'one' });
  assert.deepEqual([same.status, same.events[0]?.data.error], [409, 'AGENT_PROVIDER_REQUEST_BUSY']);
  const other = await stream({ threadKey: 'chat_busy' });
  assert.deepEqual([other.status, other.events[0]?.data.error], [409, 'AGENT_PROVIDER_CONVERSATION_BUSY']);
  const nobody = await server.ask('/agent/cancel', { requestId: 'none' });
  assert.deepEqual([nobody.cancelled, nobody.alreadySettled], [false, true]);
  assert.equal((await server.ask('/agent/cancel', { requestId: 'one' })).cancelled, true);
  assert.equal(await ended, false);
  const names = namesOf(await running);
  assert.deepEqual(
    names.filter((name) => ['done', 'cancelled', 'error'].includes(name)),
    ['cancelled'],
  );
});

test('a request that its task can no longer pay for never leaves', async () => {
  const projectId = 'film';
  const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
  let { revision } = await server.ask('/api/projects', { projectId, initialDocument });
  const policy = { providerHttp: 1 };
  const dispatchRoot = { requestId: 'paid', threadKey: 'paid', policy };
  const record = { kind: 'provider-request', requestId: 'paid', projectId, provider: 'local-test' };
  const own = { ...record, threadKey: 'paid', status: 'running', dispatchRoot, dispatchBudgetPolicy: policy };
  const write = (run: object) =>
    server.ask('/api/agent/runs/upsert', { projectId, run, expectedRevision: revision });
  ({ revision } = await write(own));
  const request = { requestId: 'paid', projectId, threadKey: 'paid', dispatchRoot };
  endpoint.play('hello');
  assert.equal((await stream(request)).events.at(-1)?.event, 'done');
  const asked = endpoint.requests.length;
  await server.stop();
  await server.start();
  const { events } = await stream(request);
  assert.equal(events.at(-1)?.data.code, 'AGENT_DISPATCH_BUDGET_EXHAUSTED');
  assert.equal(endpoint.requests.length, asked);
  assert.equal((await write({ ...own, requestId: 'other', providerHttpDispatches: 0 })).ok, false);
});
