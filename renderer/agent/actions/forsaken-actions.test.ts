/*
 * Settles the same lost action twice, with the project once confirming the model and once not, and
 * compares the resulting statuses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { settleForsakenActions } from './forsaken-actions.ts';

test('a model of which an earlier version knew no end is found on its stage by the project itself', async () => {
  // Method and error code together open the way to the project's own answer; with another of
  // either it wouldn't be asked.
  const lost = {
    ...{ actionId: 'made', requestId: 'turn', projectId: 'film', method: 'model.generate', mutates: true },
    ...{ status: 'outcome-unknown', canonicalState: 'unknown-after-dispatch' },
    error: { code: 'SURFACE_SETTLEMENT_UNVERIFIED', message: '' },
  } as unknown as AgentAction;
  const found = { ...lost, status: 'succeeded', canonicalState: 'completed', error: undefined } as const;
  const statusWhere = async (isThere: boolean) => {
    const ledger = {
      recordAction: async () => ({ authoritative: true }),
      reconcileCommittedModelAction: async () => isThere,
      readAction: async () => found,
    };
    // No entries here, so the two runs differ only in what the reconciliation answers.
    const backend = testBackend({ projectLedger: async () => [] } as never);
    const [outcome] = await settleForsakenActions(ledger as never, backend, [lost]);
    return outcome?.status;
  };
  // When confirmed, the action read back is already completed and is reported as it stands.
  // Otherwise it keeps its unknown outcome.
  assert.deepEqual([await statusWhere(true), await statusWhere(false)], ['succeeded', 'outcome-unknown']);
});
