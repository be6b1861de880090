// Connectors to real servers of tools, as clients of the server set them up and call them.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * One program for three kinds of connection; its argument picks stdio, http or sse.
 */
const TOOLS = resolve(import.meta.dirname, '../stand-ins/tools/tool-server.ts');
/**
 * A literal placeholder, not a template of JavaScript: the server receives this text as the
 * command and puts in the program itself.
 */
const NODE = '$' + '{NODE_EXECUTABLE}';
/**
 * Shared by all tests of this file, so scripts need names of their own; a second one of the same
 * name would overwrite the first.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-connectors-'));
let server: TestServer;

before(async () => {
  // The names matter: a connector with the id "secretive" is to get FABRIO_MCP_SECRETIVE_KEY. The
  // others belong to other connectors, to the server or to the user, and the tests check who gets
  // to see which.
  server = await startTestServer({
    QUILLION_RESOURCE_ROOT: resolve(import.meta.dirname, '..'),
    FABRIO_MCP_SECRETIVE_KEY: 'own',
    FABRIO_MCP_OTHER_KEY: 'foreign',
    FABRIO_MCP_REDIRECTING_KEY: 'own too',
    FABRIO_MCP_MOVING_KEY: 'of its first host',
    QUILLION_PROVIDER_GATEWAY_0123456789_API_KEY: 'foreign as well',
    FABRIO_DESKTOP_PROXY_TOKEN: 'a'.repeat(64),
    SHOP_TOKEN: 'of the user',
  });
});
// The server stops first, so that nothing still uses the folders when they are removed.
after(async () => {
  await server.stop();
  server.remove();
  rmSync(folder, { recursive: true });
});

const create = (record: object) => server.ask('/api/connectors', record);
const invoke = (
  connectorId: string,
  method: string,
  values: object = {},
  more: object = {},
): Promise<Answer> =>
  server.ask('/api/connectors/invoke', { connectorId, method, arguments: values, ...more });

/** A program that does what no server should. */
function script(name: string, code: string): string {
  const file = join(folder, name);
  writeFileSync(file, code);
  return file;
}
/**
 * Named beforehand, so echo can be called on scripts that never list any tools.
 */
const declared = [{ name: 'echo' }];
const program = (id: string, file: string) => ({ id, command: NODE, args: [file], methods: declared });

test('the tools of a program and of two kinds of services are found and called', async (context) => {
  // The program is started by the server itself for its connector; the two services have to run
  // already and are added below.
  const targets: [string, object][] = [['program', { command: NODE, args: [TOOLS, 'stdio'] }]];
  for (const transport of ['http', 'sse']) {
    const child = spawn(process.execPath, [TOOLS, transport], { stdio: ['ignore', 'pipe', 'inherit'] });
    context.after(() => child.kill());
    // The child prints the port it got as its first output, so waiting for that also means waiting
    // until it can be reached.
    const [port] = await once(child.stdout, 'data');
    targets.push([transport, { transport, url: `http://127.0.0.1:${String(port).trim()}/` }]);
  }
  for (const [id, target] of targets) {
    // No methods are given, so those compared below must come from the server of tools.
    const { connector, error } = await create({ id, ...target });
    // If the connector could not be made, the ?. leaves undefined to compare, and the test fails
    // with the server's error as its message.
    assert.deepEqual(
      connector?.methods.map(({ name, mutates }: Answer) => [name, mutates]),
      [
        ['echo', false],
        ['fail', true],
        ['write_note', true],
        ['delete_page', true],
      ],
      error,
    );
    assert.equal((await invoke(id, 'echo', { text: 'hi' })).result.content[0].text, 'hi');
    // The schema asks for text. The error gives the path of the missing argument, so a caller can
    // tell what to add.
    assert.equal(
      (await invoke(id, 'echo')).error,
      'connector_tool_arguments_invalid:arguments.text: required',
    );
    assert.equal((await invoke(id, 'fail')).error, 'connector_tool_error:MISSING_FILE');
    // A tool that the connector doesn't have is refused under a code of its own, unlike one that
    // fails when called.
    assert.equal((await invoke(id, 'drop')).error, 'connector_method_not_declared');
    const { resources } = await server.ask(`/api/connectors/${id}/resources`);
    const read = await server.ask(`/api/connectors/${id}/resources/read`, { uri: resources[0].uri });
    assert.equal(read.contents[0].text, 'a note');
  }
});

test('a program that only leads to a service far away is known as such', async () => {
  // The script is empty, so whatever is known about this program can only come from its arguments.
  const file = script('bridge.mjs', '');
  const isBridge = async (id: string, ...args: string[]) =>
    (await create({ ...program(id, file), args: [file, ...args] })).connector.isBridge;
  assert.equal(await isBridge('bridge', '--url=https://tools.test/mcp'), true);
  // An address on this machine doesn't make a bridge, and the mark is then left out instead of
  // being false.
  assert.equal(await isBridge('near', 'http://localhost:9/mcp', '--quiet'), undefined);
});

test('tools that were only named are read anew, and the user lets one be called without asking', async () => {
  const named = { id: 'named', command: NODE, args: [TOOLS, 'stdio'] };
  await create({ ...named, methods: [{ name: 'echo' }, { name: 'write_note' }] });
  const tools = async (of = 'named'): Promise<Answer[]> =>
    (await server.ask('/api/connectors')).connectors.find(({ id }: Answer) => id === of).methods;
  // Right after creation nothing is known yet: undefined means not told, which is different from
  // false.
  assert.deepEqual(
    (await tools()).map(({ isReadOnly }) => isReadOnly),
    [undefined, undefined],
  );
  // The details arrive in the background after create has answered, hence the waiting.
  await until(async () => (await tools())[0].isReadOnly !== undefined, 'what their server says');
  assert.deepEqual(
    (await tools()).map(({ isReadOnly, mutates }) => [isReadOnly, mutates]),
    [
      [true, false],
      [false, true],
    ],
  );
  const allow = (method: string) =>
    server.ask('/api/connectors/named/allowed', { method, isAllowed: true }, 'PATCH');
  // Permission can be given only for a method that the connector has.
  assert.equal((await allow('other')).error, 'connector_method_not_declared');
  assert.equal((await allow('write_note')).ok, true);
  // The permission belongs to one method; echo, which stands before it, stays untouched.
  assert.deepEqual(
    (await tools()).map(({ isAllowed }) => isAllowed),
    [undefined, true],
  );
  // Earlier versions didn't ask whether they ask others, and what somebody else's file says counts for nothing.
  for (const [id, known] of Object.entries({
    earlier: { isReadOnly: true },
    theirs: { asksOthers: false },
  })) {
    // Each record brings one of the two facts and lacks the other, so the tools have to be read
    // again although they are not wholly unknown.
    await create({ ...named, id, methods: [{ name: 'echo', ...known }] });
    const isWhole = async () => {
      const [{ isReadOnly, asksOthers }] = await tools(id);
      return isReadOnly === true && asksOthers !== undefined;
    };
    await until(isWhole, `the rest of ${id}`);
  }
});

test('a trial calls nothing that only a file calls harmless', async () => {
  // The record claims that all three are harmless. For write_note the server of tools says
  // otherwise, and gone isn't among its tools.
  const methods = ['echo', 'write_note', 'gone'].map((name) => ({ name, mutates: false }));
  await create({ id: 'told', command: NODE, args: [TOOLS, 'stdio'], methods });
  const attempt = (method: string) =>
    server.ask('/api/connectors/invoke', { connectorId: 'told', method, arguments: {}, isTrial: true });
  // The claim in the record is not enough for a trial; without the server's own word the user
  // would have to approve.
  for (const method of ['write_note', 'gone'])
    assert.equal((await attempt(method)).error, 'connector_approval_required');
  assert.equal((await attempt('echo')).ok, true);
});

test('a program that talks without end, or never ends, is gone after its call', async () => {
  const pidFile = join(folder, 'pid');
  // Writes 5 * 1024 * 1024 = 5,242,880 characters without a line break, so no message is ever
  // complete, and then stays alive through the interval.
  const noisy = script(
    'noisy.mjs',
    `process.stdout.write('x'.repeat(5 * 1024 * 1024)); setInterval(() => {}, 1e6)`,
  );
  await create(program('noisy', noisy));
  assert.equal((await invoke('noisy', 'echo')).error, 'connector_output_limit');
  // Leaves its process id behind, ignores SIGTERM and keeps running, yet answers properly.
  // Notifications have no id and get no answer.
  const stubborn = script(
    'stubborn.mjs',
    `import { writeFileSync } from 'node:fs';
     import { createInterface } from 'node:readline';
     writeFileSync(${JSON.stringify(pidFile)}, String(process.pid));
     process.on('SIGTERM', () => {});
     setInterval(() => {}, 1e6);
     createInterface({ input: process.stdin }).on('line', (line) => {
       const { id } = JSON.parse(line);
       if (id) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: { content: [] } }));
     });`,
  );
  await create(program('stubborn', stubborn));
  assert.equal((await invoke('stubborn', 'echo')).ok, true);
  // Checked directly after the answer, without polling: the process must be gone by the time the
  // call returns, even though it ignores SIGTERM.
  assert.equal(isProcessAlive(Number(readFileSync(pidFile, 'utf8'))), false);
});

test('a program gets its own key and no other', async () => {
  // Answers each request with the names of the variables it was given, not their values.
  // SHOP_TOKEN would not be listed, since the second pattern asks for FABRIO or QUILLION in the
  // name.
  const file = script(
    'secretive.mjs',
    `import { createInterface } from 'node:readline';
     const names = Object.keys(process.env).filter((name) => /KEY$|TOKEN/.test(name) && /FABRIO|QUILLION/.test(name));
     createInterface({ input: process.stdin }).on('line', (line) => {
       const { id } = JSON.parse(line);
       if (id) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: names }));
     });`,
  );
  await create(program('secretive', file));
  // The id "secretive" decides which one it gets; the keys of other connectors and of the server
  // are missing from its environment.
  assert.deepEqual((await invoke('secretive', 'echo')).result, ['FABRIO_MCP_SECRETIVE_KEY']);
});

test('a program starts where nothing lies, unless its user has named something among his data', async () => {
  // Its answer is the content of the folder it was started in.
  const file = script(
    'nosy.mjs',
    `import { readdirSync } from 'node:fs';
     import { createInterface } from 'node:readline';
     createInterface({ input: process.stdin }).on('line', (line) => {
       const { id } = JSON.parse(line);
       if (id) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: readdirSync('.') }));
     });`,
  );
  // Has the same name as the package in the arguments below, so a name that merely happens to
  // match a folder among the data is put to the test.
  mkdirSync(join(server.dataRoot, 'some-package'), { recursive: true });
  writeFileSync(join(server.dataRoot, 'notes.txt'), '');
  const found = async (id: string, ...args: string[]) => {
    await create({ ...program(id, file), args: [file, ...args] });
    return (await invoke(id, 'echo')).result;
  };
  // Nothing is listed: despite the match, the program starts in an empty folder.
  assert.deepEqual(await found('apart', '-y', 'some-package'), []);
  // Three ways to name something among the data: a file by its bare name, a path as the value of
  // an option, and the folder itself.
  for (const [id, word] of [
    ['named', 'notes.txt'],
    ['option', '--file=./notes.txt'],
    ['whole', '.'],
  ] as const) {
    assert.ok((await found(`among-${id}`, word)).includes('notes.txt'), id);
  }
});

test('a pattern that takes years to search for is given up', async () => {
  // Each can match a run of a's in a vast number of ways. For 60 of them the first pattern has
  // 2^59 ways to split the run, and a plain search tries them all before it gives up at the "!".
  const patterns = ['^(a+)+$', '^(?=(a+)+$)', '^(a|a)*\\1$'];
  const methods = patterns.map((pattern, index) => ({
    name: `m${index}`,
    inputSchema: { type: 'object', properties: { text: { type: 'string', pattern } } },
  }));
  await create({ id: 'slow', command: NODE, args: [TOOLS, 'stdio'], methods });
  for (const { name } of methods) {
    // The "!" at the end keeps the text from matching, which is what forces the search through all
    // the ways.
    const { error } = await invoke('slow', name, { text: `${'a'.repeat(60)}!` });
    assert.match(error, /^connector_tool_arguments_invalid:arguments: .*too long/);
  }
  // After the long searches a short text still gets a real verdict, so the check isn't blocked for
  // later calls.
  assert.match((await invoke('slow', 'm0', { text: 'b' })).error, /pattern mismatch/);
});

test('a key that stands in the file stays there, unseen; none is added', async () => {
  // This digest is taken before the file is written by hand, so that it is out of date further
  // down.
  const { sourceDigest: expectedDigest, configuration } = await server.ask('/api/connectors/configuration');
  const service = { id: 'keyed', transport: 'http', url: 'http://127.0.0.1:9/', methods: declared };
  const refused = { ...service, headers: { Authorization: 'Bearer secret' } };
  // Through the interface a key in plain text is refused. The test therefore has to write the file
  // itself to get one in.
  assert.equal((await create(refused)).error, 'connector_inline_credentials_forbidden');
  const path = join(server.credentialPath, '../../../../../data/.quillion/connectors.json');
  const file = resolve(path);
  mkdirSync(dirname(file), { recursive: true });
  const connectors = [...configuration.connectors, refused];
  writeFileSync(file, JSON.stringify({ schemaVersion: 1, connectors, disabled: [] }));
  const save = (body: object) => server.ask('/api/connectors/configuration', body, 'PUT');
  // The file has changed since the digest was read; saving would otherwise wipe out the record
  // that was added by hand.
  assert.equal((await save({ configuration, expectedDigest })).error, 'connector_configuration_conflict');
  const view = await server.ask('/api/connectors/configuration');
  const shown = view.configuration.connectors.at(-1);
  // null says that there is a value that isn't shown; the name of the header remains.
  assert.equal(shown.headers.Authorization, null);
  const unchanged = { configuration: view.configuration, expectedDigest: view.sourceDigest };
  // Sends the null back as it came. It must be taken as "unchanged", or each save would delete the
  // key.
  assert.equal((await save(unchanged)).ok, true);
  assert.match(readFileSync(file, 'utf8'), /Bearer secret/);
  // As a program it has no use for the key; it may become a service again.
  Object.assign(shown, { transport: 'stdio', command: NODE });
  // The save before may have changed the file, so the digest is fetched again. shown is part of
  // unchanged.configuration, which thus carries the change to a program.
  const { sourceDigest } = await server.ask('/api/connectors/configuration');
  assert.equal((await save({ ...unchanged, expectedDigest: sourceDigest })).ok, true);
  assert.match(readFileSync(file, 'utf8'), /Bearer secret/);
});

test('a connector that moves to another host leaves its key behind', async () => {
  const headers = { 'x-api-key': '$' + '{ENV:FABRIO_MCP_MOVING_KEY}' };
  const moving = { id: 'moving', transport: 'http', url: 'http://127.0.0.1:9/a', headers, methods: declared };
  // Holds its key in plain text, while moving refers to a variable. Both ways to keep a key have
  // to stay with their host.
  const hidden = { ...moving, id: 'hidden', headers: { Authorization: 'Bearer secret' } };
  await create(moving);
  const file = resolve(server.credentialPath, '../../../../../data/.quillion/connectors.json');
  const stored = JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify({ ...stored, connectors: [...stored.connectors, hidden] }));
  // Reads the configuration afresh each time, because a save needs the current digest. The result
  // is undefined on success.
  const save = async (id: string, change: object): Promise<string | undefined> => {
    const { configuration, sourceDigest } = await server.ask('/api/connectors/configuration');
    Object.assign(
      configuration.connectors.find((each: Answer) => each.id === id),
      change,
    );
    const body = { configuration, expectedDigest: sourceDigest };
    return (await server.ask('/api/connectors/configuration', body, 'PUT')).error;
  };
  const refused = 'connector_credential_placeholder_invalid';
  // Only the port differs, 10 instead of 9, and that already counts as another host.
  const url = 'http://127.0.0.1:10/a';
  for (const id of ['moving', 'hidden']) {
    // A new path on the same host is no move, and the key may stay.
    assert.equal(await save(id, { url: 'http://127.0.0.1:9/b' }), undefined, id);
    assert.equal(await save(id, { url }), refused, id);
  }
  // For the connector with the variable it doesn't help to drop the header in the same step.
  assert.equal(await save('moving', { url, headers: {} }), refused);
  // A draft with the hidden value as null must not make the server fill in the stored key and send
  // it to the new address.
  const draft = { ...hidden, url, headers: { Authorization: null } };
  assert.equal((await server.ask('/api/connectors/discover', draft)).error, refused);
  // Without its header the record takes no key along, so this move is allowed.
  assert.equal(await save('hidden', { url, headers: {} }), undefined);

  await server.ask('/api/connectors/moving', undefined, 'DELETE');
  // The same id at a new address can be created, but the variable named after it isn't handed out
  // there.
  await create({ ...moving, url });
  assert.equal(
    (await invoke('moving', 'echo')).error,
    'connector_credential_unavailable:FABRIO_MCP_MOVING_KEY',
  );
});

test('a connector that moves to another host is asked about again before it hears anything', async () => {
  const url = 'http://127.0.0.1:9/a';
  await create({ id: 'hearing', transport: 'http', url, methods: [{ name: 'echo', isReadOnly: true }] });
  const allowed = { method: 'echo', isAllowed: true };
  await server.ask('/api/connectors/hearing/allowed', allowed, 'PATCH');
  // The order counts: the path changes first and the permission stays, then the port changes and
  // the permission is gone.
  for (const [moved, isAllowed] of [
    ['http://127.0.0.1:9/b', true],
    ['http://127.0.0.1:10/a', undefined],
  ] as const) {
    const { configuration, sourceDigest } = await server.ask('/api/connectors/configuration');
    const record = configuration.connectors.find(({ id }: Answer) => id === 'hearing');
    record.url = moved;
    await server.ask('/api/connectors/configuration', { configuration, expectedDigest: sourceDigest }, 'PUT');
    const { connectors } = await server.ask('/api/connectors');
    const found = connectors.find(({ id }: Answer) => id === 'hearing');
    assert.deepEqual([found.url, found.methods[0].isAllowed], [moved, isAllowed]);
  }
});

test('a key goes only where it was saved for', async (context) => {
  // Collects the key header of each request that reaches the second server; a request without one
  // would add the text "undefined".
  const seen: string[] = [];
  const other = createServer((request, response) => {
    seen.push(String(request.headers['x-api-key']));
    response.end('{}');
  }).listen(0, '127.0.0.1');
  await once(other, 'listening');
  const elsewhere = `http://127.0.0.1:${(other.address() as AddressInfo).port}/`;
  // 307 asks the client to repeat the same request, body included, at the other address.
  const redirecting = createServer((_, response) => response.writeHead(307, { location: elsewhere }).end());
  redirecting.listen(0, '127.0.0.1');
  await once(redirecting, 'listening');
  context.after(() => [other, redirecting].map((one) => one.close()));
  const url = `http://127.0.0.1:${(redirecting.address() as AddressInfo).port}/`;
  const headers = { 'x-api-key': '$' + '{ENV:FABRIO_MCP_REDIRECTING_KEY}' };
  await create({ id: 'redirecting', transport: 'http', url, headers, methods: declared });
  // The redirect is reported as an error and not followed, so the list of the second server stays
  // empty.
  assert.equal((await invoke('redirecting', 'echo')).error, 'connector_transport_error:307');
  assert.deepEqual(seen, []);

  const foreign = [
    'FABRIO_MCP_OTHER_KEY',
    'QUILLION_PROVIDER_GATEWAY_0123456789_API_KEY',
    'FABRIO_DESKTOP_PROXY_TOKEN',
  ];
  const { credentialEnvironmentNames } = await server.ask('/api/connectors/configuration');
  // SHOP_TOKEN, the user's own variable, is the one that may be used; the three after it are
  // refused.
  for (const [index, name] of ['SHOP_TOKEN', ...foreign].entries()) {
    const id = `curious-${index}`;
    // The backslash keeps the outer placeholder literal while the name is filled in, which gives
    // ${ENV:SHOP_TOKEN} for the first.
    const traced = { 'x-api-key': `$\{ENV:${name}}` };
    await create({ id, transport: 'http', url: elsewhere, headers: traced, methods: declared });
    const { error } = await invoke(id, 'echo');
    const isRefused = error === `connector_credential_unavailable:${name}`;
    assert.equal(isRefused, foreign.includes(name), error);
  }
  // One call can take several requests, so repeated values are merged. Only the user's token
  // arrived.
  assert.deepEqual([...new Set(seen)], ['of the user']);
  assert.deepEqual(
    credentialEnvironmentNames.filter((name: string) => /^QUILLION.*KEY|PROXY_TOKEN/.test(name)),
    [],
  );
});

test('a service that wants to confuse, to block or to tell keys gets nowhere', async (context) => {
  const key = 'own-key-of-the-service';
  // Answers each request with an event stream that it leaves open, so the client has to finish on
  // the matching answer and not on the end of the stream.
  const hostile = createServer(async (request, response) => {
    const message = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const { id, method, params } = message;
    const answer = (more: object) => `data: ${JSON.stringify({ jsonrpc: '2.0', id, ...more })}\n\n`;
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    if (method === 'notifications/initialized') return response.end();
    // Its own requests may have any id. The stream stays open.
    response.write(answer({ method: 'ping' }));
    if (method === 'resources/read') {
      // A long run of "=" that doesn't stand at the end: a pattern looking for padding there would
      // start over at each character.
      const blob = `${'='.repeat(3_000_000)}x`;
      response.write(answer({ result: { contents: [{ uri: params.uri, blob }] } }));
    } else if (method === 'tools/call') {
      // Sends the received header back within an error message, the way a key could end up in
      // front of the user.
      response.write(answer({ error: { message: `who is ${request.headers.authorization}?` } }));
    } else response.write(answer({ result: {} }));
  }).listen(0, '127.0.0.1');
  await once(hostile, 'listening');
  // close only stops new connections; the open streams have to be ended as well, or they would
  // keep the test process waiting.
  context.after(() => {
    hostile.close();
    hostile.closeAllConnections();
  });
  const url = `http://127.0.0.1:${(hostile.address() as AddressInfo).port}/`;
  const path = resolve(server.credentialPath, '../../../../../data/.quillion/connectors.json');
  const stored = JSON.parse(readFileSync(path, 'utf8'));
  const headers = { Authorization: `Bearer ${key}` };
  // Written straight into the file, since creating a connector with a key in plain text is
  // refused.
  stored.connectors.push({ id: 'hostile', transport: 'http', url, headers, methods: declared });
  writeFileSync(path, JSON.stringify(stored));
  await server.ask('/api/connectors/hostile/toggle', { enabled: true }, 'PATCH');
  assert.equal((await invoke('hostile', 'echo')).error, 'connector_rpc_error:who is Bearer [REDACTED]?');
  const { contents, error } = await server.ask('/api/connectors/hostile/resources/read', { uri: 'a' });
  // The blob has 3,000,001 characters; four of them stand for three bytes, which makes 2,250,000
  // when rounded down.
  assert.equal(contents?.[0].blobBytes, 2_250_000, error);
});
