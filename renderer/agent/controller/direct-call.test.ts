/*
 * Checks what becomes of a direct picture request once its only tool call has failed: either the
 * model is told how to go on, or the run ends and its user reads why. Each case builds an error
 * with the failure helpers, turns it into a failed receipt and sends that through the real
 * dispatch, run log and request end, with stubs around them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import {
  codexImageGenerationError,
  mediaGenerationSettlementError,
} from '../../media-generation/failures/generation-errors.ts';
import {
  describeGenerationFailure,
  recordGenerationFailure,
} from '../../media-generation/failures/generation-failures.ts';
import { type DirectCallHost, dispatchOwnedMediaGeneration } from './direct-call.ts';
import { createRequestEnd } from './request-end.ts';
import { createRunLog } from './run-log.ts';

/** What a request for a picture goes on with, or how it ends, once its only call has failed with this. */
async function after(error: Error) {
  const run = {
    ...{
      requestId: 'r',
      projectId: 'film',
      status: 'running',
      stage: 'executor',
      userText: '画一只红色的船',
    },
    ...{ sequence: 0, events: [], route: { routeOwner: 'direct', artifact: 'image.generate' } },
  };
  // Each checkpoint resolves with an empty object, so nothing is stored and the outcome is read
  // from the log itself.
  const log = createRunLog(run as unknown as AgentControllerRun, async () => ({}) as never);
  const actions = { stopped: () => undefined };
  const toolCalls = { unsettled: () => undefined, declined: () => undefined };
  // Details, code and message all derive from the one error, so a case differs from the others by
  // its error alone.
  const receipt = {
    ...{ actionId: 'a', callId: 'c', method: 'image.generate', status: 'failed' },
    data: describeGenerationFailure(error),
    error: { code: failureOf(error).code, message: messageOf(error) },
  };
  // Shares the log with the dispatch, so an end written here shows in the status and text read
  // below.
  const ends = createRequestEnd({ log, actions, toolCalls, stageFailed: async () => {} });
  const found = await dispatchOwnedMediaGeneration({
    ...{ log, actions, toolCalls, ends, standsAlone: true },
    batches: { invokeTool: async () => receipt },
    // With no stop and no added words, only the receipt can decide the outcome.
    isWanted: () => true,
    hasPendingSteering: () => false,
  } as unknown as DirectCallHost);
  return { told: found?.next, status: log.run().status, said: log.run().finalText ?? '' };
}

test('of a picture that was made and could not be saved nobody says that it was never ordered', async () => {
  const recoverableOutputPath = '/kept/boat.png';
  const kept = await after(
    codexImageGenerationError('CODEX_IMAGE_UNSAVED', { operationId: 'o', recoverableOutputPath }),
  );
  // The s flag lets the pattern run across line breaks.
  assert.match(kept.told ?? '', /was carried out, .* Make nothing again.*\/kept\/boat\.png/s);
  // Nobody but its user can bring this one back: he reads where it is.
  const cloud = await after(
    mediaGenerationSettlementError('GENERATED_MEDIA_SETTLEMENT_FAILED', recoverableOutputPath),
  );
  // No next instruction and a failed status: the run ended without going back to its model.
  assert.deepEqual([cloud.told, cloud.status], [undefined, 'failed']);
  assert.match(cloud.said, /boat\.png/);

  const unsent = failure('MEDIA_ROUTE_REQUIRED');
  const node = { id: 'card', type: 'image', position: { x: 0, y: 0 }, data: {} };
  const request = { projectId: 'film', node, kind: 'image', operation: 'generate' } as const;
  // Recorded on the same error object before the helper describes it.
  recordGenerationFailure(request as never, unsent, 'preparation');
  assert.match((await after(unsent)).told ?? '', /rejected image\.generate before dispatch/);
});
