/*
 * Builds small runs out of method and text pairs and asks reusableSettledTool which earlier result
 * may stand for a new call. A table covers goal rounds, later changes, media, shell commands and
 * exports, with a ledger that reports no change; a last check lets the ledger report one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { reusableSettledTool } from './settled-results.ts';

const isRead = (method: string) => method === 'canvas.get';

/** Each call by its method and its text, all of them made in the first round. */
function runOf(round: number, ...calls: readonly (readonly [method: string, text: string])[]) {
  // Call number 1 becomes c1, with sequences 2 and 3 and ledgerId 1, so the callId found tells
  // which call was reused.
  const events = calls.flatMap(([method, text], at) => {
    const callId = `c${at}`;
    const result = { callId, method, status: 'succeeded', data: { ledgerId: at } };
    return [
      { sequence: 2 * at, at: 0, type: 'tool.started', detail: { callId, method, params: { text } } },
      { sequence: 2 * at + 1, at: 0, type: 'tool.result', detail: result },
    ];
  });
  // The round starts at the count of events: two calls end at sequence 3 and the start is 4, so
  // both belong to an earlier round once round is 2.
  const goalLoop = { round, roundStartSequence: events.length };
  return { events, goalLoop, sequence: events.length } as unknown as AgentControllerRun;
}

test('what an earlier round has done is not done again, unless something was changed since', async () => {
  const [a, b] = [
    ['canvas.edit', 'A'],
    ['canvas.edit', 'B'],
  ] as const;
  const boat = ['image.generate', 'A'] as const;
  const film = ['project.export', 'A'] as const;
  const cases: [why: string, run: AgentControllerRun, method: string, found: string | undefined][] = [
    ['the last change', runOf(2, b, a), 'canvas.edit', 'c1'],
    ['set to A, to B, and to A again', runOf(2, a, b), 'canvas.edit', undefined],
    ['in the same round', runOf(1, a), 'canvas.edit', undefined],
    ['a picture, whatever came after it', runOf(2, boat, b), 'image.generate', 'c0'],
    [
      'a command may mean something else each time',
      runOf(2, ['workspace.shell', 'A']),
      'workspace.shell',
      undefined,
    ],
    ['a film that was just exported', runOf(1, film, ['canvas.get', 'A']), 'project.export', 'c0'],
    ['a film before a change', runOf(1, film, b), 'project.export', undefined],
  ];
  // The new call has the text A in each case. After A and then B the last write is B, so A isn't
  // reused, while a picture is looked for among all the writes.
  for (const [why, run, method, found] of cases) {
    const settled = await reusableSettledTool(
      run,
      { method, params: { text: 'A' } },
      isRead,
      async () => true,
    );
    assert.equal(settled?.callId, found, why);
  }
  const byHand = await reusableSettledTool(
    runOf(1, film),
    { method: 'project.export', params: { text: 'A' } },
    isRead,
    async () => false,
  );
  assert.equal(byHand, undefined);
});
