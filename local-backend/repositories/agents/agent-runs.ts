// Turns with providers and actions of agents, one record each. What is settled stays as it was settled.
import type {
  AgentActionRecord,
  AgentActionSettlement,
  AgentRunRecord,
  RunWriteAnswer,
} from '../../../config/contracts/agents/run-records.ts';
import {
  isNonBlank,
  isObject,
  isWholeNumber,
  type JsonObject,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite } from '../writes/revisioned-write.ts';
import { actionRules } from './agent-action-rules.ts';
import { requireNotDeleted } from './agent-conversations.ts';
import { providerRequestRules } from './provider-request-rules.ts';
import { getAgentRun, type JudgedWrite } from './stored-runs.ts';

export interface RunWrite {
  run: AgentRunRecord;
  expectedRevision: unknown;
}

const MAX_RUN_BYTES = 2 * 1024 ** 2;

export function upsertAgentRun(
  store: ProjectStore,
  { run, expectedRevision }: RunWrite,
): RunWriteAnswer | RevisionConflict {
  if (!isObject(run) || !isNonBlank(run.requestId)) throw new Error('agent_run_invalid');
  requireSnapshot(store);
  const { identity } = run as JsonObject;
  requireNotDeleted(store, run.threadKey ?? (isObject(identity) ? identity.threadKey : undefined));
  const prior = getAgentRun(store, run.requestId) as AgentRunRecord | null;
  const judged = judge(store, prior, run);
  if ('answer' in judged) return judged.answer;
  if (Buffer.byteLength(JSON.stringify(run)) > MAX_RUN_BYTES) throw new Error('agent_run_too_large');

  const action = isObject(judged.store.action) ? judged.store.action : undefined;
  const isSettled = action?.canonicalState === 'completed' && action.mutates === true;
  const ledger = ledgerEntry(judged.store, action, isSettled);
  let settlement: AgentActionSettlement | undefined;
  const answer = recordedWrite(
    store,
    expectedRevision,
    () => ledger,
    ({ ledgerId, revision }, { now }) => {
      settlement = isSettled ? settlementOf(action, revision, ledgerId) : undefined;
      const record = settlement
        ? { ...judged.store, settlement, action: { ...action, settlement } }
        : judged.store;
      store.image.db.run(
        `INSERT INTO agent_runs (request_id, run_json, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (request_id) DO UPDATE SET run_json = excluded.run_json, updated_at = excluded.updated_at`,
        run.requestId,
        store.payloadFiles.putRun(record),
        now,
      );
    },
  );
  return answer.ok && settlement ? { ...answer, settlement } : answer;
}

function judge(store: ProjectStore, prior: AgentRunRecord | null, run: AgentRunRecord): JudgedWrite {
  const kinds: readonly unknown[] = [prior?.kind, run.kind];
  if (kinds.includes('agent-controller')) throw new Error('agent_controller_checkpoint_required');
  if (kinds.includes('provider-request')) return providerRequestRules(store, prior, run);
  if (kinds.includes('agent-action')) return actionRules(store, prior, run as AgentActionRecord);
  return { store: { ...run } };
}

function ledgerEntry(run: JsonObject, action: JsonObject | undefined, isSettled: boolean) {
  const { requestId, status } = run;
  const { actionId, pluginId, nodeId, surfaceId } = action ?? {};
  return {
    action: isSettled ? 'agent.action.settle' : 'agent.run.upsert',
    summary: `${isSettled ? '结算 Agent 写操作' : '更新 Agent 请求'} ${requestId}`,
    payload: withoutAbsent({ requestId, status, actionId, pluginId, nodeId, surfaceId }),
  };
}

function settlementOf(
  action: JsonObject,
  canonicalRevision: number,
  ledgerId: number,
): AgentActionSettlement {
  const { surfaceCanonicalRevision, actionId, pluginId, nodeId, surfaceId, result } = action;
  return withoutAbsent({
    canonicalRevision,
    ledgerId,
    historyRef: action.surfaceHistoryRef,
    auditHistoryRef: `project-ledger:${ledgerId}`,
    surfaceCanonicalRevision: isWholeNumber(surfaceCanonicalRevision) ? surfaceCanonicalRevision : undefined,
    actionId,
    pluginId,
    nodeId,
    surfaceId,
    result,
  }) as AgentActionSettlement;
}
