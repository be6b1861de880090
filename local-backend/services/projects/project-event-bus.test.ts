/*
 * Exercises the event bus from outside, through publish, resume, subscribe and textsOf. The first
 * test fixes what a returning client is told for different cursors, the second what a published
 * event looks like and that it is cut loose from the publisher's objects. The last one uses small
 * limits to show which events give way when documents are large.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createProjectEventBus } from './project-event-bus.ts';

const MEGABYTE = 1024 * 1024;

test('a cursor gets what it missed, or is told that it missed too much', () => {
  const bus = createProjectEventBus();
  assert.equal(bus.resume('film').resetRequired, false);
  // 258 events against a limit of 256 push out numbers 1 and 2. A cursor of 2 has therefore missed
  // nothing that is gone, while a cursor of 1 lacks number 2 and needs a reset. The cursor 2.5 is
  // no whole number and is treated as 0.
  for (let count = 0; count < 258; count += 1) bus.publish('film', 'document', { count });
  bus.publish('other', 'document');
  const cases: [after: number, epoch: string | undefined, resetRequired: boolean, events: number][] = [
    [258, bus.epoch, false, 0],
    [250, undefined, false, 8],
    [2, undefined, false, 256],
    [1, undefined, true, 256],
    [259, undefined, true, 0],
    [258, 'of the server before', true, 0],
    [2.5, undefined, true, 256],
  ];
  for (const [after, epoch, resetRequired, events] of cases) {
    const answer = bus.resume('film', after, epoch);
    assert.deepEqual([answer.resetRequired, answer.events.length], [resetRequired, events], `after ${after}`);
    assert.equal(answer.currentSequence, 258);
  }
});

test('events are copies, and their own members win', () => {
  const bus = createProjectEventBus();
  const document = { nodes: [{ id: 'a' }] };
  const seen: unknown[] = [];
  const unsubscribe = bus.subscribe((event) => seen.push(event));
  const event = bus.publish('film', 'canvas.updated', {
    kind: 'mine',
    sequence: 9,
    gone: undefined,
    document,
  });
  // Changing the document after publishing must not reach the event, which was built from text
  // written at the time of the call.
  document.nodes.pop();
  assert.equal(seen[0], event);
  assert.deepEqual(event.document, { nodes: [{ id: 'a' }] });
  // The bus's own kind and sequence replace those in the payload, and a member that is undefined
  // is lost on the way through JSON.
  assert.deepEqual([event.kind, event.sequence, 'gone' in event], ['canvas.updated', 1, false]);
  assert.deepEqual(JSON.parse(bus.textsOf(event).join('')), JSON.parse(JSON.stringify(event)));
  assert.throws(() => Object.assign(event, { kind: 'other' }));
  unsubscribe();
  bus.publish('film', 'document');
  assert.equal(seen.length, 1);
});

test('large documents push the oldest events out, of their own project first', () => {
  const bus = createProjectEventBus({ perProject: 3 * MEGABYTE, inAll: 5 * MEGABYTE });
  const publish = (projectId: string, count: number) => {
    for (let index = 0; index < count; index += 1) {
      // At about 0.9 MB each, three events fit into the 3 MB of a project and a fourth does not.
      bus.publish(projectId, 'document', { document: { index, text: 'x'.repeat(0.9 * MEGABYTE) } });
    }
  };
  const kept = (projectId: string) => bus.resume(projectId).events.map(({ sequence }) => sequence);
  publish('a', 10);
  assert.deepEqual(kept('a'), [8, 9, 10]);
  // Two events of 'b' bring the total to about 4.5 MB. The third makes it 5.4, over the 5 MB for
  // all, so the oldest event anywhere goes, which is number 8 of 'a'.
  publish('b', 3);
  assert.deepEqual(
    [kept('a'), kept('b')],
    [
      [9, 10],
      [1, 2, 3],
    ],
  );
  // One that is too large to be kept at all still counts as missed.
  bus.publish('b', 'document', { document: 'x'.repeat(4 * MEGABYTE) });
  // The 4 MB event exceeds the project's limit alone, so it drives out the other three and then
  // itself. Number 4 is then the last one forgotten: cursor 3 needs a reset, cursor 4 does not.
  assert.deepEqual(kept('b'), []);
  assert.equal(bus.resume('b', 3).resetRequired, true);
  assert.equal(bus.resume('b', 4).resetRequired, false);
});
