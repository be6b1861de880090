// Whether a change that an agent reports has really happened. A method without a proof of its own is never believed.
import type { AgentAction } from '../../../../config/contracts/agents/run-records.ts';
import { AGENT_SETTLEMENT_METHODS } from '../../../../config/contracts/agents/settlement-methods.ts';
import { isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectStore } from '../../projects/project-store.ts';

interface ProofRule {
  proves(method: string): boolean;
  /** Throws the code of what is missing. */
  require(store: ProjectStore, action: AgentAction): void;
}

const LEDGER_REFERENCE = /^project-ledger:(\d+)$/;

/** The first that knows the method decides. */
const RULES: readonly ProofRule[] = [
  {
    proves: (method) => AGENT_SETTLEMENT_METHODS.project.includes(method),
    require(store, action) {
      const { actionId, nodeId } = payloadOf(store, action, 'agent_action_project_evidence_invalid');
      if (actionId !== action.actionId || nodeId !== action.nodeId) {
        throw new Error('agent_action_history_identity_mismatch');
      }
    },
  },
];

export function requireSettlementProof(store: ProjectStore, action: AgentAction): void {
  if (!action.mutates) return;
  if (!isNonEmptyText(action.surfaceHistoryRef)) throw new Error('agent_action_settlement_evidence_missing');
  const rule = RULES.find(({ proves }) => proves(action.method));
  if (!rule) throw new Error('agent_action_method_settlement_unsupported');
  rule.require(store, action);
}

/** Of the ledger entry that the action names. */
function payloadOf(store: ProjectStore, { surfaceHistoryRef }: AgentAction, code: string) {
  const id = LEDGER_REFERENCE.exec(surfaceHistoryRef ?? '')?.[1];
  const row =
    id &&
    store.image.db.get<{ payload_json: string }>('SELECT payload_json FROM ledger WHERE id = ?', Number(id));
  if (!row) throw new Error(code);
  return objectOf(store.payloadFiles.read(row.payload_json));
}
