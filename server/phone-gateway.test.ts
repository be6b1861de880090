/*
 * Plays a phone against the gateway, over real connections to a free port of this machine. One
 * media server, which gets the gateway's address and token from its environment, is shared by all
 * tests; they open the pairing on the server's own side and then talk to the gateway's port by
 * fetch or by bare socket. State carries over between tests: once a token has been renewed, later
 * pairings hand out the new one, so the check of the configured token has to come first. The last
 * test runs the gateway as a separate program against the same server, which it stops and starts
 * again.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { freePort } from '../local-backend/processes/free-port.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { dataOf, streamRun } from './test-agent-stream.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { TestServer } from './test-server.ts';

const TOKEN_OF_USER = 'u'.repeat(43);
let host: TestMediaServer;
let server: TestServer;
let port = 0;
before(async () => {
  // Chosen before the server starts, because the server reads it from its environment.
  port = await freePort();
  host = await startTestMediaServer({
    QUILLION_REMOTE_HOST: '127.0.0.1',
    QUILLION_REMOTE_PORT: String(port),
    QUILLION_REMOTE_TOKEN: TOKEN_OF_USER,
  });
  ({ server } = host);
});
after(async () => {
  await server.stop();
  host.remove();
});

/**
 * Opens the gateway if it is closed and answers the token for phones. The token stays the same
 * unless rotateToken asks for another.
 */
const pair = async (options: object = {}) => server.ask('/api/remote-mobile/open-pairing', options);

/** Sends the bytes as they are, and answers the head of what comes back. */
async function raw(text: string, ms = 60_000): Promise<string> {
  // A bare socket, because fetch would resolve dots in a path and refuse to send a malformed
  // request line.
  const socket = connect(port, '127.0.0.1');
  let answer = '';
  // The empty line ends the head; a body that is still on its way is not waited for.
  const isAnswered = new Promise<void>((resolve) => {
    socket.on('data', (chunk) => {
      answer += chunk;
      if (answer.includes('\r\n\r\n')) resolve();
    });
  });
  // Without a listener, a connection reset by the gateway would be thrown as an uncaught error.
  // The close that follows ends the wait.
  socket.on('error', () => {});
  socket.write(text);
  // Whichever comes first: a full head, the end of the connection or the time limit. The timer
  // does not keep the process alive.
  await Promise.race([isAnswered, once(socket, 'close'), sleep(ms, undefined, { ref: false })]);
  socket.destroy();
  return answer;
}

/**
 * Gives NaN where no status line came back, which equals none of the expected numbers.
 */
const statusOf = (answer: string): number => Number(/^HTTP\/1\.1 (\d+)/.exec(answer)?.[1]);

test('a phone reaches what the list names, with its own token only, and nothing odd ends the server', async () => {
  const { token } = await pair();
  assert.equal(token, TOKEN_OF_USER);
  // Each extra header brings its own line end, since the last one written here closes the head.
  const head = (line: string, more = '') => `${line} HTTP/1.1\r\nHost: phone.test:${port}\r\n${more}\r\n`;
  const paired = `X-Quillion-Token: ${token}\r\n`;
  // Even the server's own token is refused at this door. A route off the list gets 403 despite a
  // good token, also when its dots and slashes are encoded: %2e%2e is '..' and %2f is '/'. A
  // second view in the query must not slip past behind an allowed first one. A stream's path is
  // looked up without a token, hence 404 for an unknown one, but not with a query added. An
  // undecodable path still loads the page.
  const cases: [status: number, line: string, headers?: string][] = [
    [200, 'GET /api/projects', paired],
    [401, 'GET /api/projects'],
    [401, 'GET /api/projects', `X-Quillion-Token: ${server.token}\r\n`],
    [403, 'PATCH /api/projects', paired],
    [403, 'GET /api/remote-mobile/status', paired],
    [403, 'POST /api/remote-mobile/open-pairing', paired],
    [403, 'GET /api/remote-mobile/node-action-host', paired],
    [403, 'GET /workspace/permissions/audit', paired],
    [403, 'POST /api/comfyui/runs/%2e%2e/cancel', paired],
    [403, 'POST /api/comfyui/runs/a%2f..%2fb/cancel', paired],
    [403, 'GET /api/models', paired],
    [403, 'GET /api/models?view=node-picker&view=all', paired],
    [200, 'GET /api/models?view=node-picker', paired],
    [401, `GET /files/project-streams/${'0'.repeat(64)}?x`],
    [404, `GET /files/project-streams/${'0'.repeat(64)}`],
    [204, 'OPTIONS /api/projects'],
    [200, 'GET /%E0%A4%A'],
    [403, 'GET /..%2f..%2fpackage.json'],
    [400, 'GET *'],
    [400, 'GET http://evil.test/api/projects', paired],
    // A body that says its length, and whose first byte never comes.
    [403, 'POST /api/projects', `${paired}Content-Length: 99999999999\r\n`],
  ];
  for (const [status, line, headers] of cases) {
    const answer = await raw(head(line, headers));
    assert.equal(statusOf(answer), status, `${line}\n${answer.slice(0, 400)}`);
  }
  // What comes back to these does not matter, so 50 ms are enough; the status asked for afterwards
  // shows that the gateway has survived them.
  for (const odd of [
    '\0\0\0',
    'GET',
    head('CONNECT evil.test:80'),
    head('GET /x', 'Upgrade: h2c\r\nConnection: Upgrade\r\n'),
  ]) {
    await raw(odd, 50);
  }
  assert.equal((await server.ask('/api/remote-mobile/status')).running, true);
});

test('a phone isn’t told where the services are that its user has connected', async () => {
  const { token } = await pair();
  // The address itself carries a key in its query, so showing it would give the key away.
  const url = 'https://tools.test/mcp?key=of-the-user';
  const methods = [{ name: 'look', mutates: false }];
  const { connector } = await server.ask('/api/connectors', {
    ...{ id: 'shop', label: 'Shop', transport: 'http', url, methods },
  });
  // The server's own route still answers the full address; only the way through the gateway leaves
  // it out.
  assert.equal(connector.url, url);
  const answer = await fetch(`http://127.0.0.1:${port}/api/connectors`, {
    headers: { 'x-quillion-token': token },
  });
  const told = await answer.text();
  assert.ok(told.includes('"Shop"') && !told.includes('of-the-user'), told);
});

test('a phone’s page and what is shown in it are kept apart', async () => {
  await pair();
  // A redirect is not followed, so that it would be seen as the answer.
  const ask = (path: string, headers: Record<string, string> = {}) =>
    fetch(`http://127.0.0.1:${port}${path}`, { headers, redirect: 'manual' });
  const page = await ask('/mobile');
  const policy = page.headers.get('content-security-policy')!;
  // The page's policy has to name the gateway's own address, for plain requests and for web
  // sockets.
  assert.match(
    policy,
    new RegExp(`connect-src [^;]* http://127\\.0\\.0\\.1:${port} ws://127\\.0\\.0\\.1:${port}`),
  );
  assert.match(await page.text(), /manifest\.webmanifest/);
  // Only the name and value are sent back, without the attributes behind the first semicolon.
  const cookie = page.headers.get('set-cookie')!.split(';')[0]!;
  // A browser that already has the cookie is not given another, whichever place of the page it
  // opens.
  assert.equal((await ask('/some/place', { Cookie: cookie })).headers.get('set-cookie'), null);
  const manifest = await (await ask('/manifest.webmanifest')).json();
  // The icon's address is relative to the page; without its leading dot it can be appended to the
  // origin.
  assert.equal((await ask(manifest.icons[0].src.slice(1))).headers.get('content-type'), 'image/png');

  // A saved page may bring a script; it gets no origin from which it could read what the phone keeps.
  const html = '<script>fetch("/api/projects")</script>';
  const { framePath } = await server.ask('/api/web-pages/frame', { html });
  const frame = await ask(framePath);
  assert.equal(frame.status, 200);
  const sandbox = frame.headers.get('content-security-policy')!;
  // A sandbox without allow-same-origin gives the frame an origin of its own kind, to which the
  // phone's storage and cookies do not belong.
  assert.match(sandbox, /\bsandbox\b/);
  assert.doesNotMatch(sandbox, /allow-same-origin/);
  // Both climb out of a plugin's static folder, once encoded and once plain, and must meet the
  // demand for a token like any other route.
  for (const path of [
    '/api/plugins/a/static/%2e%2e/%2e%2e/state',
    '/api/plugins/a/static/../../../projects',
  ]) {
    assert.equal(statusOf(await raw(`GET ${path} HTTP/1.1\r\nHost: a\r\n\r\n`)), 401, path);
  }
});

test('a phone that was removed reads no more of the films that it was shown', async () => {
  const { assetId } = await host.imported('video', host.media.film('film.mp4'));
  const { token } = await pair();
  const door = `http://127.0.0.1:${port}`;
  const asked = await fetch(`${door}/api/media/project-streams`, {
    method: 'POST',
    headers: { 'X-Quillion-Token': token, 'Content-Type': 'application/json' },
    body: JSON.stringify({ projectId: host.projectId, assetId }),
  });
  const { streamPath } = await asked.json();
  // Sends no token: the path that was handed out is itself the permission. Ten bytes are asked
  // for, so a good answer is 206.
  const read = async () => (await fetch(door + streamPath, { headers: { Range: 'bytes=0-9' } })).status;
  assert.equal(await read(), 206);
  // Closing and reopening the gateway is no removal, and the old path keeps working. Only the
  // renewed token ends it.
  await server.ask('/api/remote-mobile/stop', {});
  await pair();
  assert.equal(await read(), 206, 'it is still paired');
  const { token: renewed } = await pair({ rotateToken: true });
  assert.equal(await read(), 404);
  await server.ask('/api/remote-mobile/stop', {});
  assert.notEqual(renewed, token);
  // The renewed token outlasts a stop, and the one from the environment does not return.
  assert.equal((await pair()).token, renewed);
});

test('once the phones are removed, no model remembers what was said to it on one', async (context) => {
  const endpoint = await startChatEndpoint();
  context.after(() => endpoint.close());
  const service = { id: 'test', kind: 'local-http', label: 'test', baseUrl: endpoint.baseUrl };
  const saved = await server.ask('/api/agent/providers', { ...service, model: 'm', models: ['m'] });
  assert.equal(saved.selectedProviderId, 'test', saved.error);
  const { token } = await pair();
  // Talks to the server directly and answers what the model was sent last, earlier messages
  // included. That list shows what a conversation remembers.
  const say = async (threadKey: string, prompt: string) => {
    const told = await streamRun(server, { provider: 'test', threadKey, prompt });
    const heard = JSON.stringify(endpoint.requests.at(-1)!.body.messages);
    return { heard, conversationId: dataOf(told, 'conversation')?.conversationId };
  };
  // The same kind of run through the gateway. The answer is read to its end, so the run is over
  // before the next one starts.
  const onPhone = async (request: object) => {
    const answer = await fetch(`http://127.0.0.1:${port}/agent/run-stream`, {
      method: 'POST',
      headers: { 'X-Quillion-Token': token, 'Content-Type': 'application/json' },
      body: JSON.stringify({ provider: 'test', prompt: 'Always make four pictures first', ...request }),
    });
    await answer.text();
  };
  // Both conversations begin on the computer. The phone then joins one by its conversation id and
  // the other by its thread key, so that either way in is covered.
  const { conversationId } = await say('chat_apart', 'Good morning');
  await say('chat_both', 'Good evening');
  await onPhone({ conversationId });
  await onPhone({ threadKey: 'chat_both' });
  // First shows that the phone's words are in the history; otherwise their absence after the
  // renewal would prove nothing.
  assert.match((await say('chat_both', 'Go on')).heard, /four pictures/);
  await pair({ rotateToken: true });
  assert.doesNotMatch((await say('chat_both', 'Go on')).heard, /four pictures/);
  const { heard } = await say('chat_apart', 'Go on');
  // What was said on the computer stays: only the phone's part is forgotten, not the conversation.
  assert.match(heard, /Good morning/);
  assert.doesNotMatch(heard, /four pictures/);
});

test('as a program of its own it finds the server, and a server that started again', async (context) => {
  // The server's own gateway still holds the first port, so this one needs another, and a
  // different token to tell them apart.
  const ownPort = await freePort();
  const token = 'p'.repeat(43);
  // Three levels above the server's credential file. The program gets this folder through its
  // environment and not the server's token, so it has to find that by itself.
  const state = join(server.credentialPath, '..', '..', '..');
  const program = spawn(
    process.execPath,
    [join(import.meta.dirname, '..', 'dist/programs/phoneGateway.js')],
    {
      env: {
        ...process.env,
        HOME: join(state, '..', '..'),
        LOCALAPPDATA: state,
        QUILLION_AGENT_PORT: new URL(server.origin).port,
        QUILLION_REMOTE_HOST: '127.0.0.1',
        QUILLION_REMOTE_PORT: String(ownPort),
        QUILLION_REMOTE_TOKEN: token,
      },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  // Ends the program even if an assertion fails before the orderly end below.
  context.after(() => program.kill('SIGKILL'));
  const [banner] = await once(program.stdout, 'data');
  assert.match(String(banner), new RegExp(`已发现运行中的 Fabrio后端[\\s\\S]*#fabrio-session=${token}`));
  const ask = () =>
    fetch(`http://127.0.0.1:${ownPort}/api/projects`, { headers: { 'X-Quillion-Token': token } });
  assert.equal((await ask()).status, 200);
  // The gateway outlives the server and says 503 meanwhile. After the restart it must reach the
  // server again without being started anew.
  await server.stop();
  assert.equal((await ask()).status, 503);
  await server.start();
  assert.equal((await ask()).status, 200);
  program.kill('SIGTERM');
  // The first value of the exit event is the code. It would be null if the signal itself had ended
  // the program, so 0 shows an orderly end.
  assert.equal((await once(program, 'exit'))[0], 0);
});
