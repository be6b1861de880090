// One action of an agent: it stays the same action, goes on only as actions do, and says that it changed something only with
// the proof.
import {
  ACTION_IDENTITY,
  ACTION_TRANSITIONS,
  type AgentActionRecord,
  type AgentRunRecord,
  isTerminal,
  STATUS_OF_STATE,
} from '../../../config/contracts/agents/run-records.ts';
import { isSameText, isWholeNumber } from '../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { requireSettlementProof } from './proofs/settlement-proofs.ts';
import type { JudgedWrite } from './stored-runs.ts';

const LEFT_AS_SENT = ['method', 'params', 'result', 'createdAt', 'mutates', 'authorityDocumentHash'] as const;

const CALL = ['method', 'params'] as const;

const BEGUN: readonly unknown[] = ['dispatched', 'unknown-after-dispatch'];

/** A model that was made, and of which the canvas may know nothing: only the project itself may say what became of it. */
function requireRecoveryAuthority(
  { action: prior }: AgentActionRecord,
  { action, canonicalState }: AgentActionRecord,
): void {
  if (prior.method !== 'model.generate' || prior.error?.code !== 'SURFACE_SETTLEMENT_UNVERIFIED') return;
  const isClaimed =
    canonicalState === 'completed' ||
    LEFT_AS_SENT.some((name) => !isSameText(prior[name], action?.[name])) ||
    (canonicalState === 'unknown-after-dispatch' && !isSameText(prior.error, action.error));
  if (isClaimed) throw new Error('committed_model_recovery_authority_required');
}

export function actionRules(
  store: ProjectStore,
  prior: AgentRunRecord | null,
  record: AgentActionRecord,
  /** The project itself has found out what became of it. */
  isRecovery = false,
): JudgedWrite {
  if (prior && prior.kind !== 'agent-action') throw new Error('agent_action_kind_mismatch');
  if (prior && !isRecovery) requireRecoveryAuthority(prior, record);
  const { identity, action, canonicalState: state, status } = record;
  const isConsistent =
    identity &&
    action &&
    record.requestId === action.actionId &&
    status === action.status &&
    state === action.canonicalState &&
    ACTION_IDENTITY.every((name) => identity[name] === action[name]);
  if (!isConsistent) throw new Error('agent_action_record_identity_mismatch');
  if (prior) {
    if (ACTION_IDENTITY.some((name) => prior.identity[name] !== identity[name])) {
      throw new Error('agent_action_identity_mismatch');
    }
    // Its user has agreed to what he was shown, or is about to.
    if (CALL.some((name) => !isSameText(prior.action[name], action[name]))) {
      throw new Error('agent_action_call_changed');
    }
    if (isTerminal(prior.canonicalState)) return repeated(store, prior, record);
    const from = prior.canonicalState;
    // Only what was never begun can be withdrawn: whoever says so of another has an older view of it.
    const isWithdrawn = status === 'invalidated' && BEGUN.includes(from);
    if (isWithdrawn || (from && from !== state && !ACTION_TRANSITIONS[from].includes(state))) {
      throw new Error('agent_action_transition_invalid');
    }
  }
  if (!Object.hasOwn(STATUS_OF_STATE, state) || !STATUS_OF_STATE[state].includes(status)) {
    throw new Error('agent_action_status_state_mismatch');
  }
  const known = prior?.action.authorityRevision;
  const { authorityRevision } = action;
  if (isWholeNumber(known) && !(isWholeNumber(authorityRevision) && authorityRevision >= known)) {
    throw new Error('agent_action_authority_cursor_regressed');
  }
  if (state === 'completed') requireSettlementProof(store, prior, record);
  const recordedAt = prior ? prior.action.recordedAt : Date.now();
  return { store: { ...record, action: { ...action, ...(recordedAt !== undefined && { recordedAt }) } } };
}

/** Whoever lost the answer to his last write gets it again. */
function repeated(store: ProjectStore, prior: AgentActionRecord, record: AgentActionRecord): JudgedWrite {
  const isSame =
    prior.canonicalState === record.canonicalState && isSameText(prior.action.result, record.action.result);
  if (!isSame) throw new Error('agent_action_terminal_immutable');
  const { settlement } = prior;
  const { revision } = requireSnapshot(store);
  const { projectId } = store;
  const ledgerId = settlement?.ledgerId ?? 0;
  return {
    answer: { ok: true, idempotent: true, projectId, revision, ledgerId, ...(settlement && { settlement }) },
  };
}
