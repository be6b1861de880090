// What a run that failed says of itself, held against the project's own records. Each check answers, or refuses with its code;
// none writes anything.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { recordedToolResult } from '../../../../config/contracts/agents/provider-feedback.ts';
import {
  type AgentActionRecord,
  isSettledRun,
  type ProviderRequestRecord,
  type ProviderRequestStatus,
} from '../../../../config/contracts/agents/run-records.ts';
import {
  canonical,
  sameSupplement,
  settledDirectClaim,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import {
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { type StoredRecord, storedRecord } from '../controllers/controller-objects.ts';
import { ledgerRow } from '../proofs/action-claim.ts';
import { getAgentRun } from '../stored-runs.ts';

/**
 * The pair comes from one ledger row: the id says which entry it is, the revision is the one
 * written in that same row. Don't combine an id with a revision read elsewhere.
 */
export interface LedgerBoundary {
  readonly ledgerId: number;
  readonly revision: number;
}

/** Where the word came from that the work is done. */
export interface DirectClaimBasis extends LedgerBoundary {
  readonly providerRequestId: string;
}

/**
 * A code becomes the tail of the error's message in refusal, and the tests compare that message
 * whole, so renaming a code changes what callers see.
 */
export type SupplementRefusal =
  | 'INVALID'
  | 'MODEL_REQUIRED'
  | 'IDENTITY'
  | 'INELIGIBLE'
  | 'ALREADY_AUTHORIZED'
  | 'MODEL_MISMATCH'
  | 'UNSETTLED'
  | 'COMMIT_INVALID'
  | 'REFUSAL_REQUIRED'
  | 'CLAIM_BASIS_REQUIRED'
  | 'CANONICAL_CHANGED'
  | 'SOURCE_CHANGED'
  | 'HISTORY_INVALID'
  | 'SCOPE'
  | 'EXHAUSTED'
  | 'DUPLICATE_DISPATCH'
  | 'PROTOCOL_CORRECTION_REQUIRED'
  | 'EVIDENCE_UNAVAILABLE';

export const refusal = (why: SupplementRefusal): Error => new Error(`AGENT_VERIFIER_SUPPLEMENT_${why}`);

/**
 * Equality of digests means equality of what canonical makes of the values. Where it gives null or
 * undefined the value is still hashed, and all such values share one digest.
 */
export const digestOf = (value: unknown): string => sha256Hex(canonical(value) ?? '');

/** Of what a card is and holds; where it lies doesn't count. */
export const fingerprint = ({ id, type, parentId, data }: JsonObject): string =>
  digestOf({ id, type, parentId: parentId || null, data });

export function controllerIndex({ image }: ProjectStore, requestId: string): StoredRecord {
  const index = storedRecord(image.db, requestId);
  if (!index) throw refusal('IDENTITY');
  return index;
}

/** The entry with which the project took the present state of a request. */
export function providerTerminalBoundary(
  store: ProjectStore,
  { requestId, status }: ProviderRequestRecord,
): LedgerBoundary | undefined {
  // Only the newest entry with this summary is looked at. The summary is matched letter for
  // letter, so the text here has to stay the same as the one under which the entry was written.
  const row = ledgerRow(
    store,
    "id = (SELECT max(id) FROM ledger WHERE action = 'agent.run.upsert' AND summary = ?)",
    `更新 Agent 请求 ${requestId}`,
  );
  // The summary alone proves too little, so the payload must name the same request and status. If
  // the newest entry says running while the record says completed, the result is undefined, and
  // directClaimBasis refuses.
  const isOwn = row?.payload?.requestId === requestId && row.payload.status === status;
  return isOwn ? { ledgerId: row.id, revision: row.revision } : undefined;
}

/** The requests that were sent for a run, of another run of the conversation none. */
export function ownedProviders(
  store: ProjectStore,
  { requestId, threadKey }: AgentControllerRun,
  status?: ProviderRequestStatus,
): ProviderRequestRecord[] {
  // The query narrows by conversation, which may hold requests of several runs. Taking the status
  // out of the JSON lets unwanted rows drop out before their whole record is loaded.
  const rows = store.image.db.all<{ request_id: string; status: string }>(
    `SELECT request_id, json_extract(run_json, '$.status') AS status FROM agent_runs
     WHERE json_extract(run_json, '$.kind') = 'provider-request' AND json_extract(run_json, '$.threadKey') = ?`,
    threadKey,
  );
  // Without a status each row stays in. The owner is compared last, on the loaded record; a
  // request without a dispatchRoot belongs to no run and falls out here.
  return rows
    .filter((row) => status === undefined || row.status === status)
    .map((row) => getAgentRun(store, row.request_id) as ProviderRequestRecord)
    .filter(({ dispatchRoot }) => dispatchRoot?.requestId === requestId);
}

/**
 * The same request id isn't enough: the budget policy that the request carries must also equal the
 * run's, so a request sent under other limits doesn't count as this run's.
 */
export const isPaidBy = (
  { dispatchRoot, threadKey, projectId, provider }: ProviderRequestRecord,
  run: AgentControllerRun,
): boolean =>
  dispatchRoot?.requestId === run.requestId &&
  sameSupplement(dispatchRoot.policy, run.dispatchBudgetPolicy) &&
  threadKey === run.threadKey &&
  projectId === run.projectId &&
  provider === run.provider;

/** One request alone must have said it, word for word. */
export function directClaimBasis(
  store: ProjectStore,
  run: AgentControllerRun,
  providerRequestId?: string,
): DirectClaimBasis {
  // Undefined when the run holds no settled claim. Then isText fails for each candidate below and
  // the call ends in CLAIM_BASIS_REQUIRED.
  const said = settledDirectClaim(run, true)?.detail?.text;
  // A named request skips the search but not the tests: it goes through the same filter, which
  // also drops the null of a lookup that found nothing.
  const candidates =
    providerRequestId === undefined
      ? ownedProviders(store, run, 'completed')
      : [getAgentRun(store, providerRequestId) as ProviderRequestRecord | null];
  // Two completed requests with the same outputPreview leave one in others, and the basis is
  // refused as ambiguous instead of taking the first.
  const [found, ...others] = candidates.filter(
    (record) =>
      record?.kind === 'provider-request' &&
      record.status === 'completed' &&
      isPaidBy(record, run) &&
      isText(said) &&
      record.outputPreview === said,
  );
  const boundary = found && others.length === 0 ? providerTerminalBoundary(store, found) : undefined;
  if (!found || !boundary) throw refusal('CLAIM_BASIS_REQUIRED');
  return { ...boundary, providerRequestId: found.requestId };
}

/** Nothing else is under way in the conversation. */
export function assertNoActiveDispatch(
  store: ProjectStore,
  threadKey: string,
  ignored: readonly string[],
  recoveryRunId?: string,
): void {
  // The conversation's key stands in one of two places: at the top of runs and requests, or under
  // identity, as in the records of actions. Leaving out either would overlook work under way.
  const rows = store.image.db.all<{ request_id: string; status: string | null }>(
    `SELECT request_id, json_extract(run_json, '$.status') AS status FROM agent_runs
     WHERE json_extract(run_json, '$.threadKey') = ?1 OR json_extract(run_json, '$.identity.threadKey') = ?1`,
    threadKey,
  );
  // The callers put their own run and the request just being admitted into ignored; both are open
  // at that moment and would otherwise block themselves.
  const isActive = ({ request_id: id, status }: (typeof rows)[number]) =>
    status !== null && !isSettledRun(status) && !ignored.includes(id);
  // Asked only for rows already found active, so the full record is loaded just for those. Without
  // a recoveryRunId nothing is tolerated.
  const isTolerated = (id: string) =>
    recoveryRunId !== undefined &&
    isNeverSent(getAgentRun(store, id) as ProviderRequestRecord, recoveryRunId);
  if (rows.some((row) => isActive(row) && !isTolerated(row.request_id))) throw refusal('UNSETTLED');
}

/** Refused before anybody could have been asked, though its record stayed open. */
const isNeverSent = (record: ProviderRequestRecord, runId: string): boolean =>
  record.kind === 'provider-request' &&
  record.status === 'outcome-unknown' &&
  record.conversationId === undefined &&
  record.failure?.code === 'AGENT_PROVIDER_MODEL_NOT_ENABLED' &&
  record.dispatchRoot?.requestId === runId;

/** Each edit is the one that the project has committed. */
export function assertCommittedSupplementLedger(store: ProjectStore, run: AgentControllerRun): void {
  for (const receipt of run.toolResults ?? []) {
    // Only an exact true in validateOnly exempts an edit. Any other value there, even the text
    // "true", leaves it a write that must be found in the ledger.
    const isWrite = receipt.method === 'canvas.edit' && objectOf(receipt.data).validateOnly !== true;
    if (isWrite && !isInLedger(store, run, receipt)) throw refusal('COMMIT_INVALID');
  }
}

/**
 * The receipt names its ledger entry, and the entry must agree in action, revision and actionId.
 * After that the cards whose text was touched must be the same in the entry's patch and in the
 * document that the receipt reports.
 */
function isInLedger(
  store: ProjectStore,
  { events }: AgentControllerRun,
  { actionId, callId, data }: ControllerToolResult,
): boolean {
  const { ledgerId, canonicalRevision, document } = objectOf(data);
  // These values come out of a tool's result, so their form is tested before the lookup; a
  // fraction or a text as ledgerId never reaches the query.
  if (!Number.isSafeInteger(ledgerId) || !isNonEmptyText(actionId)) return false;
  const row = ledgerRow(store, 'id = ?', Number(ledgerId));
  const { payload } = row ?? {};
  const isOwn =
    row?.action === 'agent.canvas.edit' &&
    row.revision === canonicalRevision &&
    payload?.actionId === actionId &&
    Array.isArray(payload.patch);
  if (!isOwn) return false;
  const [saved, told] = [nodesIn(savedNodes(payload.patch as unknown[])), nodesIn(objectOf(document).nodes)];
  const started = events.find(({ type, detail }) => type === 'tool.started' && detail?.callId === callId);
  // For an operation on nodeId "a" with a new text, card "a" must be present on both sides with
  // equal fingerprints. A different position doesn't matter, as fingerprint leaves it out.
  return touchedTexts(started?.detail?.params).every((id) => {
    const [one, other] = [saved.get(id), told.get(id)];
    return one !== undefined && other !== undefined && fingerprint(one) === fingerprint(other);
  });
}

/**
 * With the same id twice the later card wins, so a patch that writes one card twice is judged by
 * its last state.
 */
const nodesIn = (nodes: unknown): Map<unknown, JsonObject> =>
  new Map(
    listOf(nodes)
      .map(objectOf)
      .map((node) => [node.id, node]),
  );

/** A write sends the whole canvas, its list of cards, or just the cards that it touches. */
function savedNodes(patch: readonly unknown[]): unknown[] {
  // "/nodes/0" and the appending "/nodes/-" yield the value itself. A deeper path such as
  // "/nodes/0/data/text" yields nothing, and neither does a removal; a touched card written only
  // that way is then missing in isInLedger, which refuses.
  return patch.map(objectOf).flatMap(({ op, path, value }) => {
    if (op !== 'add' && op !== 'replace') return [];
    if (path === '') return listOf(objectOf(value).nodes);
    if (path === '/nodes') return listOf(value);
    return isText(path) && /^\/nodes\/(?:\d+|-)$/.test(path) ? [value] : [];
  });
}

function touchedTexts(params: unknown): unknown[] {
  return listOf(objectOf(params).operations).flatMap((operation) => {
    const { node, nodeId, data } = objectOf(operation);
    // A whole node counts by its own id; a change by nodeId counts only if it carries data.text,
    // and an empty text does count. An operation that merely moves a card gives no id and isn't
    // compared.
    const id = objectOf(node).id ?? (objectOf(data).text === undefined ? undefined : nodeId);
    return id === undefined ? [] : [id];
  });
}

/** Each result is that of an action which the project knows as done. */
export function assertSettledDirectActions(store: ProjectStore, run: AgentControllerRun): void {
  for (const { actionId, callId, method, data } of run.toolResults ?? []) {
    // Without a usable actionId there is no lookup, record stays null and the result is refused
    // like one whose action is unknown.
    const record = isNonEmptyText(actionId)
      ? (getAgentRun(store, actionId) as AgentActionRecord | null)
      : null;
    const { identity, action } = record ?? {};
    // Both results go through the same conversion before they are compared, and whether the action
    // mutates is taken from the project's record, not from the run's own account.
    const recorded = (result: unknown) => recordedToolResult(result, action?.mutates === true);
    const isDone =
      record?.kind === 'agent-action' &&
      record.status === 'succeeded' &&
      record.canonicalState === 'completed' &&
      isObject(identity) &&
      (['requestId', 'projectId', 'threadKey', 'provider'] as const).every(
        (name) => identity[name] === run[name],
      ) &&
      identity.callId === callId &&
      action?.method === method &&
      sameSupplement(recorded(action.result), recorded(data));
    if (!isDone) throw refusal('COMMIT_INVALID');
  }
}
