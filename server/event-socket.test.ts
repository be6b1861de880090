/*
 * Runs the event socket on a real HTTP server with real `ws` clients, and checks what arrives on
 * the wire. Events are published on a project bus, the socket code turns them into frames, and
 * each client collects its own. The tests cover catching up after an absence, documents sent as
 * differences, slow readers, admission, shutdown and holds on conversations. `open` gives each
 * test a server of its own, so sequences and holds don't carry over. Wait for a first frame before
 * relying on a client being connected.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { WebSocket } from 'ws';
import { HELD_ELSEWHERE } from '../config/contracts/agents/conversation-holds.ts';
import { applyJSONDelta, type JsonStateDeltaOperation } from '../config/contracts/transfer/json-delta.ts';
import {
  createProjectEventBus,
  type ProjectEvent,
} from '../local-backend/services/projects/project-event-bus.ts';
import { attachLocalBackendWebSocket } from './event-socket.ts';

/**
 * A document comes whole in `document`, or as `documentDelta`, which applies to the document of
 * `baseRevision`.
 */
interface Frame {
  type: string;
  kind?: string;
  revision?: number;
  document?: unknown;
  documentDelta?: { version: 1; baseRevision: number; operations: JsonStateDeltaOperation[] };
  [member: string]: unknown;
}

/**
 * Port 0 lets the system pick a free one. A test may bring its own bus, and the clean-up is
 * registered here, so it also runs when the test fails.
 */
async function open(context: TestContext, bus = createProjectEventBus()) {
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const sockets = attachLocalBackendWebSocket(server, bus, {
    isAllowedOrigin: ({ headers }) => headers.origin !== 'http://evil.test',
    validateToken: (token) => token === 'right',
  });
  context.after(() => {
    sockets.close();
    server.close();
  });

  /** Collects the frames of one client; `frames(n)` waits until there are n. */
  const connect = (target: string, protocols: string[] = ['foo', 'ql-token.right'], headers = {}) => {
    // A client's token travels among its subprotocols, as 'ql-token.right'.
    const socket = new WebSocket(`ws://127.0.0.1:${port}${target}`, protocols, { headers });
    const received: Frame[] = [];
    // Collecting starts with the socket, so frames that arrive before `frames` is called are not
    // lost.
    socket.on('message', (data) => received.push(JSON.parse(String(data))));
    const frames = async (count: number) => {
      // Checks the count first and again after each message, as several may already have come.
      while (received.length < count) await once(socket, 'message');
      return received;
    };
    return { socket, frames };
  };
  return { bus, sockets, connect };
}

/**
 * The 500 characters of notes make the whole document long, so a small change of text is shorter
 * as a difference.
 */
const canvas = (text: string) => ({
  nodes: [{ id: 'a', data: { text, notes: 'n'.repeat(500) } }],
  edges: [],
});

test('a client gets the hello, what it missed, and then each document as its difference', async (context) => {
  const { bus, connect } = await open(context);
  bus.publish('film', 'document', { revision: 1, document: canvas('one') });
  // The event of another project must neither arrive nor count: `currentSequence` stays 1.
  bus.publish('other', 'document', { revision: 8, document: canvas('not yours') });
  const { socket, frames } = connect('/api/events?projectId=film&documentDeltas=1');
  const [hello, first] = await frames(2);
  assert.equal(socket.protocol, 'ql-token.right');
  const stand = { epoch: bus.epoch, currentSequence: 1, resetRequired: false, documentDeltas: 1 };
  assert.deepEqual(hello, { type: 'project.hello', projectId: 'film', ...stand });
  assert.deepEqual([first?.revision, first?.document], [1, canvas('one')]);

  const later = [canvas('two'), canvas('two'), canvas('x'.repeat(70_000)), canvas('four'), canvas('five')];
  for (const [index, document] of later.entries()) {
    bus.publish('film', 'document', { revision: index + 2, document });
  }
  bus.publish('film', 'canvas.focus', { revision: 6 });
  // Eight frames are the hello, the first document, five later ones and the focus event; the first
  // two are already checked.
  const received = (await frames(8)).slice(2);
  // One document is too different from the last, one would be longer as a difference.
  const isDelta = received.map(({ documentDelta }) => documentDelta !== undefined);
  // The second true is a document that didn't change. The last false is the focus event, which
  // carries no document.
  assert.deepEqual(isDelta, [true, true, false, true, true, false]);
  let document: unknown = first?.document;
  for (const [index, expected] of later.entries()) {
    const { documentDelta, document: whole } = received[index]!;
    // The document at `index` has revision index + 2, so its difference starts from index + 1.
    if (documentDelta) assert.equal(documentDelta.baseRevision, index + 1);
    // Rebuilds the canvas as a page would: a whole document replaces what is held, and the next
    // difference builds on it.
    document = documentDelta ? applyJSONDelta(document, documentDelta.operations) : whole;
    assert.deepEqual(document, expected);
  }
});

test('a client from before a restart is told to read the project again, and follows what comes', async (context) => {
  const { bus, connect } = await open(context);
  bus.publish('film', 'document', { revision: 1 });
  // The sequence alone would fit, but it was counted in another epoch, so it says nothing about
  // this bus.
  const { frames } = connect('/api/events?projectId=film&after=1&epoch=earlier');
  assert.equal((await frames(1))[0]?.resetRequired, true);
  bus.publish('film', 'document', { revision: 2, document: canvas('two') });
  assert.deepEqual((await frames(2))[1]?.document, canvas('two'));
});

test('a client that never reads is let go before it fills the memory, and catches up later', async (context) => {
  const { bus, connect } = await open(context);
  const deaf = connect('/api/events?projectId=film');
  await deaf.frames(1);
  // The client stops reading, so what it is sent piles up on the server's side.
  deaf.socket.pause();
  // Nine megabytes each.
  const text = '片'.repeat(3_000_000);
  const memory = process.memoryUsage().arrayBuffers;
  for (let revision = 1; revision <= 14; revision += 1) {
    bus.publish('film', 'document', { revision, document: { ...canvas(text), revision } });
    // Gives the sockets a chance to work between two documents.
    await new Promise(setImmediate);
  }
  const grown = process.memoryUsage().arrayBuffers - memory;
  // Fourteen documents would be about 126 million bytes, so the limit is kept only if the client
  // is dropped on the way.
  assert.ok(grown < 100_000_000, `${grown} bytes wait for a client that doesn't read`);
  // A paused socket wouldn't notice its end. The 1006 that follows means that the line was cut
  // without a closing frame.
  deaf.socket.resume();
  const [code] = await once(deaf.socket, 'close');
  assert.equal(code, 1006);

  const resumed = (after: number) =>
    connect(`/api/events?projectId=film&after=${after}&epoch=${bus.epoch}`).frames;
  // After 13 just one document is missing, and that is sent on. After 5 it would be nine, some 81
  // million bytes, and the client is told to start anew.
  const [hello, missed] = await resumed(13)(2);
  assert.deepEqual([hello?.resetRequired, missed?.revision], [false, 14]);
  // All that it missed would be too much again; the canvas as it is now is not.
  const frames = resumed(5);
  assert.equal((await frames(1))[0]?.resetRequired, true);
  bus.publish('film', 'document', { revision: 15, document: canvas('short') });
  assert.equal((await frames(2))[1]?.revision, 15);
});

test('an event is written out once, however many listen', async (context) => {
  const bus = createProjectEventBus();
  let written = 0;
  // The bus with `textsOf` counted, which is where an event becomes text.
  const counting = Object.freeze({
    ...bus,
    textsOf(event: ProjectEvent) {
      written += 1;
      return bus.textsOf(event);
    },
  });
  const { connect } = await open(context, counting);
  const clients = Array.from({ length: 30 }, () => connect('/api/events?projectId=film&documentDeltas=1'));
  // All thirty must be listening before the first event, which their hellos prove.
  await Promise.all(clients.map(({ frames }) => frames(1)));
  for (const revision of [1, 2, 3]) {
    bus.publish('film', 'document', { revision, document: canvas(`${revision}`) });
  }
  const received = await Promise.all(clients.map(({ frames }) => frames(4)));
  // The hello is left out of the comparison; the events must be the same for all.
  for (const frames of received) assert.deepEqual(frames.slice(1), received[0]!.slice(1));
  assert.ok(received[0]![3]!.documentDelta);
  // Three events for thirty clients are written three times, not ninety.
  assert.equal(written, 3);
});

test('who is not admitted is cut off without an answer', async (context) => {
  const { connect } = await open(context);
  // Where a case names no protocols, the valid default token is used, so it is refused for its
  // address alone. The second case has a valid token among its protocols and a wrong one in the
  // header, and the wrong one decides.
  const refused: [string, string[]?, object?][] = [
    ['/api/events?projectId=film', ['ql-token.wrong']],
    ['/api/events?projectId=film', ['ql-token.right'], { 'x-quillion-token': 'wrong' }],
    ['/api/events?projectId=film', ['ql-token.right'], { origin: 'http://evil.test' }],
    ['/api/events'],
    ['/api/events?projectId=../film'],
    ['/api/other?projectId=film'],
  ];
  for (const [target, protocols, headers] of refused) {
    const [error] = await once(connect(target, protocols, headers).socket, 'error');
    // ECONNRESET shows that the connection was dropped; an HTTP refusal would reach the client as
    // a different error.
    assert.equal((error as NodeJS.ErrnoException).code, 'ECONNRESET', target);
  }
});

test('clients hear that the server is going', async (context) => {
  const { sockets, connect } = await open(context);
  const { socket, frames } = connect('/api/events?projectId=film');
  await frames(1);
  sockets.close();
  const [code, reason] = await once(socket, 'close');
  // 1001 is the standard code for an endpoint that is going away.
  assert.deepEqual([code, String(reason)], [1001, 'server shutdown']);
});

test('one page at a time holds a conversation, until its line ends', async (context) => {
  const { connect } = await open(context);
  const hold = (conversation: string, holder: string) =>
    connect(`/api/events?projectId=film&holds=${conversation}&holder=${holder}`);
  const refused = async () => once(hold('one', 'phone').socket, 'close');
  const [first, besides] = [hold('one', 'desktop'), hold('two', 'phone')];
  await Promise.all([first.frames(1), besides.frames(1)]);
  assert.equal((await refused())[0], HELD_ELSEWHERE);
  // It lets go and takes hold at once.
  const again = hold('one', 'desktop');
  await again.frames(1);
  // The first line ends after `again` has taken over the hold. Its end must not free the
  // conversation, so the phone is still refused below.
  first.socket.terminate();
  await once(first.socket, 'close');
  assert.equal((await refused())[0], HELD_ELSEWHERE);
  again.socket.terminate();
  // The server may notice the terminated line a little later, so a refused phone tries again until
  // a frame tells it that it holds the conversation.
  const next = async (): Promise<unknown> => {
    const { socket, frames } = hold('one', 'phone');
    return Promise.race([frames(1), once(socket, 'close').then(next)]);
  };
  await next();
});
