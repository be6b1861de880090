// Whether the project has what an action was to do, whatever became of the answer: each write names its action in the ledger.

import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { isGeneratedOutputAuditAction } from '../../../config/contracts/audit-actions.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LedgerEntry } from '../../../config/contracts/project-answers.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ActionStep } from './action-record.ts';
import { isMediaOrder } from './ordered-media.ts';

/** As far back as the ledger can be read at once. */
const ENTRIES = 500;

export const newestEntries = async (
  backend: LocalBackend,
  projectId: string,
): Promise<readonly LedgerEntry[]> =>
  // A phone has none.
  backend.offers('projectLedger')
    ? (listOf(await backend.projectLedger({ projectId, limit: ENTRIES })) as LedgerEntry[])
    : [];

/** The step that settles an action, with the proof that the project will judge; nothing for one that it knows no write of. */
export function evidenceOf(
  { actionId, projectId, method }: AgentAction,
  entries: readonly LedgerEntry[],
): ActionStep | undefined {
  // What stands on the canvas before an order leaves is no proof of what came of it.
  if (isMediaOrder(method)) return undefined;
  const entry = entries.find(({ payload }) => {
    const written = objectOf(payload);
    // Records of the action itself name it as well. Whether the write is its proof is up to the project.
    return written.actionId === actionId && written.requestId !== actionId;
  });
  return entry && provenStep(entry, projectId);
}

/** Whether the project still holds what it held with that entry. */
export async function isUnchangedSince(
  backend: LocalBackend,
  projectId: string,
  ledgerId: number,
): Promise<boolean> {
  const entries = await newestEntries(backend, projectId);
  const later = entries.filter(({ id }) => id > ledgerId);
  return later.length < entries.length && later.every(({ action }) => isGeneratedOutputAuditAction(action));
}

function provenStep({ id: ledgerId, revision, payload }: LedgerEntry, projectId: string): ActionStep {
  const { contentHash } = objectOf(payload);
  const historyRef = `project-ledger:${ledgerId}`;
  return {
    status: 'succeeded',
    canonicalState: 'completed',
    result: {
      ok: true,
      recovered: true,
      projectId,
      revision,
      canonicalRevision: revision,
      ledgerId,
      historyRef,
      // Of a text that was changed.
      ...(contentHash !== undefined && { contentHash }),
    },
    surfaceHistoryRef: historyRef,
    surfaceCanonicalRevision: revision,
    error: undefined,
  };
}
