/*
 * Plays through what becomes of a call that was waiting for approval when its window closed. A
 * stored run is built by hand and given to a run log, settleLeft settles it against the receipts
 * of the project, and nextStep then tells how the run would go on. What the receipts say decides
 * whether the call counts as unknown, may be made again or ends the run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { DECLINED } from '../actions/action-approval.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { settleLeft } from './left-at-work.ts';
import { nextStep } from './next-step.ts';
import { createRunLog } from './run-log.ts';

const CALL = { callId: 'film', method: 'video.generate', params: { prompt: 'Waves' } };

/** A film was asked about when its window closed; `live` waits for it within the turn. */
async function taken(live: boolean, receipts: readonly ToolReceipt[]) {
  const replied = { type: 'provider.turn.completed', detail: { text: '', toolCalls: [CALL] } };
  const begun = [
    { type: 'tool.started', detail: CALL },
    { type: 'tool.awaiting-approval', detail: CALL },
  ];
  // The reply with the call is logged only when the turn had ended. In a live turn it is missing,
  // and this alone makes the next steps differ below.
  const events = [{ type: 'run.started' }, { type: 'route.selected' }, ...(live ? [] : [replied]), ...begun];
  const left = {
    ...{ kind: 'agent-controller', requestId: 'r', projectId: 'film', threadKey: 'chat', stage: 'executor' },
    ...{ status: 'waiting-approval', pending: CALL, sequence: events.length, toolResults: [] },
    events: events.map((event, index) => ({ stage: 'executor', at: 1, sequence: index + 1, ...event })),
  } as unknown as AgentControllerRun;
  // Saving is played by an answer that repeats the sequence it was given, so each event counts as
  // stored.
  const log = createRunLog(
    left,
    async ({ sequence }) => ({ ok: true, projectId: 'film', sequence }) as never,
  );
  const goesOn = await settleLeft(log, receipts, () => false);
  const { status, toolResults } = log.run();
  return {
    goesOn,
    status,
    known: toolResults?.map((result) => result.status),
    next: nextStep(log.run())?.do,
  };
}

test('what was asked about when a window closed is made anew only where the project tells that it never ran', async () => {
  const receipt = (status: ToolReceipt['status'], error?: ToolReceipt['error']) =>
    ({ actionId: 'action', callId: 'film', method: CALL.method, status, ...(error && { error }) }) as const;
  // Without a receipt nobody can tell whether the film was made, so the call is closed as unknown,
  // not left open to be made twice.
  const unknown = { goesOn: true, status: 'running', known: ['outcome-unknown'] };
  const anew = { goesOn: true, status: 'running', known: [] };
  assert.deepEqual(await taken(false, []), { ...unknown, next: 'call' });
  assert.deepEqual(await taken(true, []), { ...unknown, next: 'resume' });
  // An invalidated receipt leaves no result behind, and the call is free to be made anew.
  assert.deepEqual(await taken(false, [receipt('invalidated')]), { ...anew, next: 'call' });
  assert.deepEqual(await taken(true, [receipt('invalidated')]), { ...anew, next: 'make up for' });
  for (const live of [false, true]) {
    // A refusal by the user ends the whole run, whether or not the turn was still live.
    const { goesOn, status } = await taken(live, [receipt('rejected', DECLINED)]);
    assert.deepEqual([goesOn, status], [false, 'cancelled']);
  }
});
