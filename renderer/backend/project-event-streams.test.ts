/*
 * Drives the project streams through a fake socket, a mocked setTimeout and a scripted list of
 * snapshots, so that breaks, replays and waits happen without a server. A test sends frames as the
 * server would, then checks the collected notices and the sockets that were opened. A step that
 * leads to a new socket needs settle before its result can be seen.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ProjectSnapshot } from '../../config/contracts/project-answers.ts';
import { createProjectEventStreams, type ProjectNotice } from './project-event-streams.ts';

/**
 * Mocked timers don't run promise callbacks, and a socket is opened only after the token has been
 * awaited, so the pending promises need turns of their own.
 */
const settle = async () => {
  for (let turn = 0; turn < 12; turn += 1) await Promise.resolve();
};

/** Plays the server's side of the socket. */
function follow(t: TestContext, snapshots: ProjectSnapshot[] = []) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const sockets: { address: string; socket: WebSocket }[] = [];
  const notices: ProjectNotice[] = [];
  const streams = createProjectEventStreams({
    url: 'ws://test/api/events',
    authenticate: async () => 'token',
    // A read that the test didn't plan for fails, which makes the stream close its socket.
    readSnapshot: async () => snapshots.shift() ?? Promise.reject(new Error('no snapshot')),
    notify: (notice) => notices.push(notice),
    shouldNotifyReplay: (event) => event.kind !== 'canvas.focus',
    createSocket: (address) => {
      // close calls onclose at once, so the timer for the next connection is already set when
      // close returns.
      const socket = { close: () => socket.onclose?.() } as unknown as WebSocket & { onclose?: () => void };
      sockets.push({ address, socket });
      return socket;
    },
  });
  const send = (frame: object) =>
    sockets
      .at(-1)
      ?.socket.onmessage?.({ data: JSON.stringify({ projectId: 'p', ...frame }) } as MessageEvent);
  const event = (sequence: number, more: object = {}) =>
    send({ type: 'project.event', kind: 'document', sequence, ...more });
  return {
    streams,
    sockets,
    notices,
    send,
    event,
    seen: () => notices.map((one) => one.kind + (one.revision ?? '')),
  };
}

const document = (title: string) => ({ title, nodes: [], edges: [] });

test('resumes after the last event it handled, without repeating a focus', async (t) => {
  const { streams, sockets, send, event, notices } = follow(t);
  const release = streams.retain('p');
  // A second holder that lets go at once must not end the stream, since the first still holds it.
  streams.retain('p')();
  await settle();
  send({ type: 'project.hello', epoch: 'e1', currentSequence: 0 });
  event(1);
  sockets[0]?.socket.close();
  t.mock.timers.tick(250);
  await settle();
  assert.match(sockets[1]?.address ?? '', /projectId=p&after=1&epoch=e1&documentDeltas=1$/);
  // Events up to 3 now count as replays: 1 was handled before the break, the focus at 2 is
  // withheld, and 3 is told. The focus at 4 is live, so it gets through.
  send({ type: 'project.hello', epoch: 'e1', currentSequence: 3 });
  event(1);
  event(2, { kind: 'canvas.focus' });
  event(3);
  event(4, { kind: 'canvas.focus' });
  assert.deepEqual(
    notices.map((notice) => 'sequence' in notice && notice.sequence),
    [1, 3, 4],
  );
  release();
  t.mock.timers.tick(60_000);
  await settle();
  assert.equal(sockets.length, 2);
});

test('a delta that does not fit is replaced by a fresh read, and nothing is told twice', async (t) => {
  const snapshot = { projectId: 'p', revision: 8, document: document('read'), updatedAt: 1 };
  const { streams, send, event, notices, seen } = follow(t, [snapshot]);
  streams.retain('p');
  await settle();
  send({ type: 'project.hello', epoch: 'e1', currentSequence: 0 });
  event(1, { revision: 5, document: document('five') });
  const delta = (baseRevision: number, title: string) => ({
    version: 1,
    baseRevision,
    operations: [{ op: 'set', path: ['title'], value: title }],
  });
  event(2, { revision: 6, documentDelta: delta(5, 'six') });
  // Revision 7 was never seen, so this delta starts the read, and events 4 and 5 wait in the
  // queue. The snapshot's revision 8 covers event 4, and the delta of event 5 fits on top of it.
  event(3, { revision: 8, documentDelta: delta(7, 'eight') });
  event(4, { revision: 8, document: document('already in the snapshot') });
  event(5, { revision: 9, documentDelta: delta(8, 'nine') });
  await settle();
  assert.deepEqual(seen(), ['document5', 'document6', 'resume-reset8', 'document9']);
  assert.equal(notices.at(-1)?.document?.title, 'nine');
  streams.dispose();
});

test('waits twice as long after each failed connection, until a hello', async (t) => {
  const { streams, sockets, send } = follow(t);
  streams.retain('p');
  await settle();
  for (const wait of [250, 500, 1000, 2000, 4000, 8000, 8000]) {
    const before = sockets.length;
    sockets.at(-1)?.socket.close();
    t.mock.timers.tick(wait - 1);
    await settle();
    assert.equal(sockets.length, before, `before ${wait} ms`);
    t.mock.timers.tick(1);
    await settle();
    assert.equal(sockets.length, before + 1, `after ${wait} ms`);
  }
  // Unless there is a reason to try at once.
  sockets.pop()!.socket.close();
  // The pop left seven sockets in the list, so the one opened here without a wait makes eight.
  streams.hurry();
  await settle();
  assert.equal(sockets.length, 8);
  send({ type: 'project.hello', epoch: 'e', currentSequence: 0 });
  sockets.at(-1)?.socket.close();
  t.mock.timers.tick(250);
  await settle();
  assert.equal(sockets.length, 9);
  streams.dispose();
});
