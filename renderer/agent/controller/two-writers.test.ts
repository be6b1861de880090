// What happens at the same moment to one record, or to one turn.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentActionRecord,
  ProviderRequestRecord,
} from '../../../config/contracts/agents/run-records.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { ProjectStoreManager } from '../../../local-backend/repositories/manager/manager.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { createActionRecord } from '../actions/action-record.ts';
import { settleForsakenActions } from '../actions/forsaken-actions.ts';
import { createProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import { createConversation, inProject, openWindow, type Think } from './test-windows.ts';

/**
 * The first two tests start this request; its 'turn' and 'film' are what the later lookups in the
 * manager go by.
 */
const asked = { requestId: 'turn', provider: 'local', prompt: 'Go', threadKey: 'chat', projectId: 'film' };

/**
 * Puts a ledger on top of the test's own manager: what the ledger writes goes into the manager's
 * runs, so a test can read the stored record with getAgentRun and needn't trust what the ledger
 * answers. The project is fixed to 'film', whatever a query names.
 */
function recordsIn(manager: ProjectStoreManager) {
  const backend = testBackend({
    projectAgentRun: async ({ requestId }: { requestId: string }) => manager.getAgentRun('film', requestId),
    projectAgentRuns: async (query: object) => manager.listAgentRuns('film', query as never),
    projectUpsertAgentRun: async (given: object) => manager.upsertAgentRun('film', given as never),
    projectLedger: async () => [],
  } as never);
  const ledger = createProviderRequestLedger(() => backend);
  return { backend, ledger };
}

test('a request that is stopped as it begins keeps the conversation that its provider has opened', async () => {
  await inProject([], async (manager) => {
    const { ledger } = recordsIn(manager);
    await ledger.start(asked);
    // Neither call waits for the other, so two changes to one record overlap. Each sets a
    // different field, and a write made from a stale copy of the whole record would lose the
    // other's: the record would be cancelled without its thread, or keep the thread and not be
    // cancelled.
    await Promise.all([ledger.bindConversation('turn', 'thread', 'film'), ledger.cancel('turn', 'film')]);
    const { status, conversationId } = (await manager.getAgentRun('film', 'turn')) as ProviderRequestRecord;
    assert.deepEqual([status, conversationId], ['cancelled', 'thread']);
  });
});

test('a window with an older view withdraws nothing that another one has begun', async () => {
  await inProject(['a'], async (manager) => {
    const { backend, ledger } = recordsIn(manager);
    await ledger.start(asked);
    // The turn itself is over before its edit is, so the edit's record is left to be settled by
    // itself.
    await ledger.complete('turn', '', 'film');
    const record = createActionRecord(ledger, {
      ...{ actionId: 'edit', callId: 'call', method: 'canvas.edit', params: {}, mutates: true },
      ...{ projectId: 'film', canvasId: 'film', threadKey: 'chat', requestId: 'turn', provider: 'local' },
      ...{ source: 'provider', pluginId: 'core-canvas', nodeId: '$canvas', runtimeGeneration: 1 },
      ...{ status: 'running', canonicalState: 'created', createdAt: 1, updatedAt: 1 },
    });
    // A step that isn't accepted would leave the stored record behind, and the rest would prove
    // nothing; so both advances are asserted.
    assert.ok(await record.advance({ status: 'awaiting-approval', canonicalState: 'approved' }));
    // Taken between the two steps: this view belongs to 'approved', while the store moves on to
    // 'dispatched' right after.
    const older = record.now();
    assert.ok(await record.advance({ status: 'running', canonicalState: 'dispatched' }));
    // The settling is handed the older view, as a second window would have it. By that view the
    // edit could still be withdrawn, but it has been dispatched, so its outcome has to be told as
    // unknown.
    const [outcome] = await settleForsakenActions(ledger, backend, [older]);
    assert.equal(outcome?.status, 'outcome-unknown');
    const stored = (await manager.getAgentRun('film', 'edit')) as AgentActionRecord;
    // The answer alone isn't enough: the stored record must not have been set back either.
    assert.equal(stored.canonicalState, 'dispatched');
  });
});

test('while its user is asked about one call, the others of a turn go on, and it ends with both', async () => {
  const call = (callId: string, method: string, params: object) =>
    ({ callId, method, params, argsDelta: '', validation: { ok: true } }) as unknown as ProviderToolCall;
  const heard: string[] = [];
  // Plays the provider for the whole request. Asked with an output schema, it gives the closing
  // verdict as JSON; asked without one, it makes the two calls and ends its turn once both are
  // answered.
  const think: Think = async ({ outputSchema, answerCall, signal }) => {
    if (outputSchema) {
      const verdict = {
        kind: 'final',
        outcome: 'completed',
        verified: true,
        text: 'Deleted.',
        evidenceIndexes: [0, 1],
      };
      return { text: JSON.stringify(verdict), toolCalls: [] };
    }
    const deletion = { operations: [{ op: 'deleteNode', nodeId: 'b' }] };
    const calls = [call('delete', 'canvas.edit', deletion), call('read', 'canvas.get', {})];
    // Both calls are handed over at once. Answered one after the other, the read would stand
    // behind the deletion for as long as its user is being asked, and the test couldn't tell
    // whether the turn goes on meanwhile.
    await Promise.all(
      calls.map(async (each) => {
        const { success } = await answerCall!(each as never, signal!);
        heard.push(`${each.callId} ${success}`);
      }),
    );
    // Had the turn been stopped while its user was asked, it would end here with an error and not
    // claim that the card was deleted.
    signal!.throwIfAborted();
    return { text: 'Deleted.', toolCalls: [] };
  };
  const { answer, titles } = await inProject(['a', 'b'], async (manager) => {
    await openWindow(manager, createConversation('chat'), think).answer('request');
    return manager.getAgentRun('film', 'request');
  });
  // Of the cards 'a' and 'b' the deletion takes 'b', so one title is left: the approved call was
  // really carried out.
  assert.deepEqual([(answer as { status: string }).status, titles.length], ['completed', 1]);
  // Answers are noted as they come in, and which comes first isn't settled, so they are sorted
  // before they are compared.
  assert.deepEqual(heard.toSorted(), ['delete true', 'read true']);
});
