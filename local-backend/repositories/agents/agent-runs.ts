// Turns with providers and actions of agents, one record each. What is settled stays as it was settled.
import type {
  AgentAction,
  AgentActionRecord,
  AgentActionSettlement,
  AgentRunRecord,
  RunWriteAnswer,
} from '../../../config/contracts/agents/run-records.ts';
import {
  hasOnly,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
  listOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { noteOtherWriter } from '../projects/other-writers.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite, revisionConflict } from '../writes/revisioned-write.ts';
import { actionRules } from './agent-action-rules.ts';
import { requireNotDeleted } from './agent-conversations.ts';
import {
  type CommittedCodeModelProof,
  committedCodeModelActionEvidence,
} from './proofs/committed-code-model.ts';
import { providerRequestRules } from './provider-request-rules.ts';
import { getAgentRun, type JudgedWrite } from './stored-runs.ts';

/**
 * What one ordinary write brings: the record, and optionally the project revision that its writer
 * last saw.
 */
export interface RunWrite {
  run: AgentRunRecord;
  /** Left out where the record alone is the basis: what others write to the project meanwhile is none of its business. */
  expectedRevision?: unknown;
}

/** Asks for what became of a model whose making nobody could confirm. */
export interface ModelRecovery {
  /**
   * Id of the action, not of the run. The presence of this member alone sends a request down the
   * recovery path.
   */
  reconcileActionId: string;
  expectedRevision: unknown;
  projectId?: string;
}

/**
 * A stale revision is answered as a value, while bad input and broken rules are thrown, so callers
 * have to handle both.
 */
type RunAnswer = RunWriteAnswer | RevisionConflict;

const MAX_ACTION_ID = 240;
/**
 * 2,097,152 bytes, measured on the UTF-8 text of the record as it was sent.
 */
const MAX_RUN_BYTES = 2 * 1024 ** 2;

/**
 * Chosen by the presence of the member, not by its value: `{ reconcileActionId: undefined }` still
 * goes to recovery and is refused there.
 */
export function upsertAgentRun(store: ProjectStore, request: RunWrite | ModelRecovery): RunAnswer {
  return 'reconcileActionId' in request ? recoverCommittedModel(store, request) : writeRun(store, request);
}

/**
 * Turns an unconfirmed action into a succeeded one on the strength of evidence found in the
 * project, then sends it through the same writeRun as other records. The caller supplies only an
 * id and a revision, never the outcome itself.
 */
function recoverCommittedModel(store: ProjectStore, request: ModelRecovery): RunAnswer {
  const { reconcileActionId: actionId, expectedRevision } = request;
  const isRequest =
    hasOnly(request, ['reconcileActionId', 'expectedRevision', 'projectId']) &&
    isNonEmptyText(actionId) &&
    isTextUpTo(actionId, MAX_ACTION_ID);
  if (!isRequest) throw new Error('committed_model_recovery_request_invalid');
  const current = requireSnapshot(store);
  const evidence = committedCodeModelActionEvidence(store, actionId);
  const { prior } = evidence;
  // Asking again is harmless: the settlement on record is answered and nothing is written. This
  // comes before the revision check, so a repeat with an old revision still gets its answer.
  if ('already' in evidence) {
    const { settlement } = prior;
    const { projectId } = store;
    const { revision } = current;
    const ledgerId = settlement!.ledgerId;
    return { ok: true, idempotent: true, projectId, revision, ledgerId, settlement: settlement! };
  }
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const { proof } = evidence;
  // The old error is dropped, because an action that now counts as succeeded must not carry it
  // along.
  const { error: _, ...stored } = prior.action;
  const settled = { status: 'succeeded', canonicalState: 'completed' } as const;
  // Order matters: `settled` comes after the stored members and so replaces their status and
  // canonicalState.
  const action: AgentAction = {
    ...(stored as AgentAction),
    ...settled,
    surfaceHistoryRef: `project-ledger:${proof.commitLedgerId}`,
    surfaceCanonicalRevision: proof.commitRevision,
    recovery: proof,
    updatedAt: Date.now(),
  };
  // Appended to the earlier recovery events, so none of them is lost.
  const events = [...listOf((prior as unknown as JsonObject).recoveryEvents), proof];
  const run = { ...prior, ...settled, action, recoveryEvents: events };
  // The proof as third argument is what makes `judge` treat this write as a recovery; a run sent
  // by a caller cannot set that flag.
  return writeRun(store, { run, expectedRevision }, proof);
}

/** With a recovery the project itself has found out what became of an action. */
function writeRun(
  store: ProjectStore,
  { run, expectedRevision }: RunWrite,
  recovery?: CommittedCodeModelProof,
): RunAnswer {
  if (!isObject(run) || !isNonBlank(run.requestId)) throw new Error('agent_run_invalid');
  // Stands in below as the expected revision when the writer named none.
  const { revision: newest } = requireSnapshot(store);
  const { identity } = run as JsonObject;
  // The conversation may be named on the run or within its identity. A run of a deleted
  // conversation is refused before anything is looked up or stored.
  requireNotDeleted(store, run.threadKey ?? (isObject(identity) ? identity.threadKey : undefined));
  const prior = getAgentRun(store, run.requestId) as AgentRunRecord | null;
  // The rules may throw, answer at once, or hand back the record to store. From here on
  // `judged.store` counts, not `run`, since the rules may have changed it.
  const judged = judge(store, prior, run, recovery !== undefined);
  if ('answer' in judged) return judged.answer;
  // Bytes, not characters: a Chinese character takes three bytes in UTF-8, so such text reaches
  // the limit sooner.
  if (Buffer.byteLength(JSON.stringify(run)) > MAX_RUN_BYTES) throw new Error('agent_run_too_large');

  const action = isObject(judged.store.action) ? judged.store.action : undefined;
  // Reached only by a record that passed its rules and the size limit. Actions that do not mutate
  // are not noted.
  if (action?.mutates === true) noteOtherWriter(store, 'agent');
  const isDone = action?.canonicalState === 'completed' && action.mutates === true;
  // The page that keeps the kinds of card has settled it; the project only notes its receipt.
  const isAudit = isDone && action.method === 'custom_node.save';
  // Exactly one kind of entry results. A completed mutating action gives `settle`, the same with
  // method `custom_node.save` gives `audit`, and one still running gives `upsert`. Only `settle`
  // produces a settlement.
  const isSettled = isDone && !isAudit;
  const ledger = ledgerEntry(
    judged.store,
    action,
    isAudit ? 'audit' : isSettled ? 'settle' : 'upsert',
    recovery,
  );
  // Filled inside the callback, because the revision and ledger id it quotes are known only there,
  // and read again once the write has answered.
  let settlement: AgentActionSettlement | undefined;
  const answer = recordedWrite(
    store,
    expectedRevision ?? newest,
    () => ledger,
    ({ ledgerId, revision }, { now }) => {
      settlement = isSettled ? settlementOf(action, revision, ledgerId) : undefined;
      // Only a recovery carries these. They name the revision and ledger entry of this very write
      // as the authority for the outcome.
      const authority = recovery && {
        authorityRevision: revision,
        authorityLedgerId: ledgerId,
        ledgerAuthority: 'project',
      };
      // The settlement is stored twice, on the run and on its action, so either can be read alone.
      // Without one the judged record is stored as it is.
      const record = settlement
        ? { ...judged.store, settlement, action: { ...action, ...authority, settlement } }
        : judged.store;
      // One row for each request id: a later write replaces the text and the time. The column
      // takes what `putRun` answers for the record.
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

/**
 * Both the stored and the new kind are asked, so a record cannot escape its rules by changing or
 * dropping its kind: a stored `agent-action` sent again without a kind still meets the action
 * rules. Controllers are refused here, as they are written by checkpoints.
 */
function judge(
  store: ProjectStore,
  prior: AgentRunRecord | null,
  run: AgentRunRecord,
  isRecovery: boolean,
): JudgedWrite {
  const kinds: readonly unknown[] = [prior?.kind, run.kind];
  if (kinds.includes('agent-controller')) throw new Error('agent_controller_checkpoint_required');
  if (kinds.includes('provider-request')) return providerRequestRules(store, prior, run);
  if (kinds.includes('agent-action')) {
    return actionRules(store, prior, run as AgentActionRecord, isRecovery);
  }
  // A record of another kind has no rules of its own and is stored as a shallow copy.
  return { store: { ...run } };
}

/**
 * `audit` and `upsert` share their summary, so only the action name tells them apart in the
 * ledger.
 */
const ENTRIES = {
  audit: { action: 'agent.custom-node-registry.audit', summary: '更新 Agent 请求' },
  settle: { action: 'agent.action.settle', summary: '结算 Agent 写操作' },
  upsert: { action: 'agent.run.upsert', summary: '更新 Agent 请求' },
} as const;

/**
 * Builds the entry before the write begins. A run without an action simply has no action members
 * in its payload, and the registry's receipt appears only in an audit.
 */
function ledgerEntry(
  run: JsonObject,
  action: JsonObject | undefined,
  kind: keyof typeof ENTRIES,
  recovery: CommittedCodeModelProof | undefined,
) {
  const { requestId, status } = run;
  const { actionId, pluginId, nodeId, surfaceId, registrySettlement } = action ?? {};
  const registryReceipt = kind === 'audit' ? registrySettlement : undefined;
  const entry = ENTRIES[kind];
  return {
    action: entry.action,
    summary: `${entry.summary} ${requestId}`,
    payload: withoutAbsent({
      requestId,
      status,
      actionId,
      pluginId,
      nodeId,
      surfaceId,
      registryReceipt,
      recovery,
    }),
  };
}

/**
 * Binds the result to the entry that recorded it: with ledger id 12, `auditHistoryRef` is
 * `project-ledger:12`, while `historyRef` stays what the action itself brought. A surface revision
 * that is not a whole number is left out.
 */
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
