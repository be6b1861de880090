/*
 * Runs whole replies of five equal calls through the real batch code and the real loop guard, with
 * the rest of the host stubbed, and counts the results that come back as ok.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { REPEATED } from '../actions/gates.ts';
import { createToolLoopGuard } from '../actions/tool-loop-guard.ts';
import { refusalOf } from '../actions/tool-receipt.ts';
import { type CallBatchesHost, createCallBatches, type ToolCalls } from './calls.ts';
import type { Call } from './next-step.ts';

test('five pictures of the same words are five pictures; the same read again and again is a circle', async () => {
  const guard = createToolLoopGuard();
  const make: ToolCalls['make'] = async (call, { loopScope }) => {
    const { callId, method, params } = call;
    // A refusal with this code makes `carryOut` leave its loop at once, so the calls after it are
    // never made.
    if (!guard.check(method, params, loopScope).ok) return refusalOf(call, REPEATED);
    return { actionId: callId, callId, method, status: 'succeeded', data: {} };
  };
  const run = { status: 'running', events: [], toolResults: [] };
  const { carryOut, takeResults } = createCallBatches({
    log: { run: () => run },
    actions: { stopped: () => undefined },
    toolCalls: { make, unsettled: () => undefined, wasAsked: () => false },
    films: { expect() {} },
    steering: { hasPending: () => false },
    isWanted: () => true,
  } as unknown as CallBatchesHost);
  const heard = async (method: string) => {
    const calls = [1, 2, 3, 4, 5].map((at) => ({
      ...{ callId: `${method}-${at}`, method, params: { prompt: 'A cat' }, argsDelta: '' },
      validation: { ok: true },
    }));
    await carryOut({ calls: calls as Call[], settled: [] });
    // Taking the results also empties them, so the second reply starts with none of the first.
    return takeResults().filter(({ content }) => JSON.parse(String(content)).ok).length;
  };
  // Pictures two to five get scopes ending in `:2` to `:5`, so none counts as a repeat; the reads
  // share one scope, and the fourth is refused.
  assert.deepEqual([await heard('image.generate'), await heard('canvas.get')], [5, 3]);
});
