/*
 * Checks the progress records with a clock set by hand and ids counted from r1, so that times and
 * ids can be compared exactly. Each test builds its own progress, drives it through its methods
 * and reads the records back from the store. The last test takes the default clock and id source
 * instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createGenerationProgress } from './generation-progress.ts';

function progressAt(start: number) {
  const clock = { now: start };
  let last = 0;
  const progress = createGenerationProgress(
    () => clock.now,
    () => {
      last += 1;
      return `r${last}`;
    },
  );
  const read = (id: string) => progress.generationProgressStore.getState().get(id);
  return { ...progress, clock, read };
}
const own = { projectId: 'p', nodeId: 'n', kind: 'image', modelLabel: 'm' } as const;
const asked = { ...own, agentRequestId: 'a' };

test('a generation goes from step to step, and stays as it ended', () => {
  const { clock, read, ...progress } = progressAt(1000);
  const id = progress.beginMediaGenerationProgress(own);
  progress.advanceMediaGenerationProgress(id, 'preparation', 'prepare');
  clock.now = 2000;
  // The same stage again adds no step, only the operation id; the step keeps its start at 1000.
  progress.advanceMediaGenerationProgress(id, 'preparation', 'prepare', 'comfy:1');
  progress.advanceMediaGenerationProgress(id, 'inference', 'draw');
  clock.now = 5000;
  const write = (startedAt: number, endedAt: number) =>
    progress.recordCanvasWriteProgress(id, { writebackTiming: { startedAt, endedAt } }, 'write');
  // With the clock at 5000 all four are left out: 900 is before the record's start at 1000, 1500
  // before the inference step's at 2000, 6001 beyond the tolerated 6000, and 3999 before its own
  // start.
  write(900, 4000);
  write(1500, 4000);
  write(4000, 6001);
  write(4000, 3999);
  assert.equal(read(id)?.steps.length, 2);
  // The latest end that still passes, 5000 + 1000. It is only checked: the write step stays open
  // until the finish, which ends it at 5000.
  write(4000, 6000);
  progress.finishMediaGenerationProgress(id, 'submitted');
  assert.deepEqual([read(id)?.status, read(id)?.endedAt], ['submitted', undefined]);
  progress.finishMediaGenerationProgress(id, 'succeeded');
  clock.now = 9000;
  const ended = read(id);
  progress.finishMediaGenerationProgress(id, 'failed');
  progress.advanceMediaGenerationProgress(id, 'inference', 'again');
  assert.equal(read(id), ended);
  assert.deepEqual(
    ended?.steps.map(({ stage, startedAt, endedAt }) => [stage, startedAt, endedAt]),
    [
      ['preparation', 1000, 2000],
      ['inference', 2000, 4000],
      ['canvas-write', 4000, 5000],
    ],
  );
  assert.equal(ended?.operationId, 'comfy:1');
});

test('the time of an agent counts from its call, and its record becomes that of the node', () => {
  const { clock, read, ...progress } = progressAt(1000);
  progress.markAgentRequestDispatched('p', 'a');
  clock.now = 2000;
  // The first mark counts, so the start stays at 1000.
  progress.markAgentRequestDispatched('p', 'a');
  progress.markAgentDispatchProgress('p', 'a', 'image', 'soon');
  clock.now = 4000;
  const id = progress.beginMediaGenerationProgress(asked);
  assert.deepEqual(read(id), {
    ...asked,
    id: 'r1',
    startedAt: 1000,
    status: 'running',
    steps: [{ stage: 'agent-dispatch', label: 'Agent 回复并调用工具', startedAt: 1000, endedAt: 4000 }],
  });
  clock.now = 6000;
  progress.finishMediaGenerationProgress(id, 'succeeded');
  clock.now = 7000;
  // The finish at 6000 left a new starting point, so this one counts from there and not from 7000.
  assert.equal(read(progress.beginMediaGenerationProgress(asked))?.startedAt, 6000);

  progress.markAgentDispatchProgress('p', 'b', 'image', 'never');
  // A running request leaves the record open; a completed one ends it, as no node was reached.
  progress.settleAgentRequestProgress('p', 'b', 'running');
  progress.settleAgentRequestProgress('p', 'b', 'completed');
  assert.equal([...progress.generationProgressStore.getState().values()].at(-1)?.status, 'not-submitted');
});

test('fifteen ended records are kept, and every open one', () => {
  const { read, ...progress } = progressAt(1000);
  const open = progress.beginMediaGenerationProgress(own);
  const ended = Array.from({ length: 16 }, () => progress.beginMediaGenerationProgress(own));
  for (const id of ended) progress.finishMediaGenerationProgress(id, 'failed');
  // Of 16 ended records, 16 - 15 = 1 goes when the next generation begins: the first one made.
  progress.beginMediaGenerationProgress(own);
  assert.equal(read(ended[0]!), undefined);
  assert.ok(read(ended[1]!) && read(open));
  progress.dismissMediaGenerationProgress(open);
  progress.dismissMediaGenerationProgress(ended[1]!);
  assert.ok(read(open) && !read(ended[1]!));
});

test('a page that is served over plain HTTP can generate too', (context) => {
  // Browsers offer randomUUID only in secure contexts.
  context.mock.property(Object.getPrototypeOf(crypto), 'randomUUID', undefined);
  const { beginMediaGenerationProgress } = createGenerationProgress();
  assert.notEqual(beginMediaGenerationProgress(own), beginMediaGenerationProgress(own));
});
