// A 3D model that an agent has described can be on the stage although nobody could confirm it. Then exactly one step of the
// canvas has added it and nothing else, and it is still there as it was made.
import { hash } from 'node:crypto';
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import {
  ACTION_IDENTITY,
  type AgentActionRecord,
  type ProviderRequestRecord,
} from '../../../../config/contracts/agents/run-records.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  hasOnly,
  isDigest,
  isObject,
  isText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { canonicalPluginStateJSON as canonical } from '../../../../config/contracts/values/plugin-state-json.ts';
import { readStoredHistory } from '../../canvases/canvas-history.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import type { StoredDocument } from '../../canvases/stored-documents.ts';
import type { PayloadFileReference } from '../../database/payload-files.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { getAgentRun } from '../stored-runs.ts';

/**
 * Ties one action to the ledger entry and the canvas state that carry its model. payloadHash is
 * the digest of the entry's payload file, commitSnapshotHash that of the stored document right
 * after the step.
 */
export interface CommittedCodeModelProof {
  readonly kind: typeof KIND;
  readonly actionId: string;
  readonly commitLedgerId: number;
  readonly commitRevision: number;
  readonly payloadHash: string;
  readonly commitSnapshotHash: string;
  /**
   * The payload file of the run's row as it was read for this proof, before any settlement.
   */
  readonly priorCheckpoint: PayloadFileReference['filePayload'];
  readonly originalError: unknown;
}

/**
 * Either the run was settled this way before, or there is a new proof. A refusal is no value of
 * this type but an error.
 */
export type CommittedCodeModel =
  { prior: AgentActionRecord; already: true } | { prior: AgentActionRecord; proof: CommittedCodeModelProof };

const KIND = 'committed-code-model-audit.v1';
const STAGE = '3d-director-stage';
/**
 * More unsettled runs than this are refused, not partly searched, since each one found costs the
 * reading of a payload.
 */
const MAX_UNSETTLED = 500;
const MAX_STEPS = 100;
const MAX_PARTS = 50;
const PART = ['id', 'primitive', 'dimensions', 'material'];

/**
 * Being an assertion, it also narrows the type, so the callers use the row or request afterwards
 * without a null check. The message ends with the reason, as in
 * committed_model_recovery_action_missing.
 */
function refuseUnless(condition: unknown, reason: string): asserts condition {
  if (!condition) throw new Error(`committed_model_recovery_${reason}`);
}

/**
 * Goes from the run's own record to its provider request, then to rival runs, the ledger and the
 * canvas history, and throws at the first thing that doesn't hold. It only gathers evidence: the
 * run's row is not updated here.
 */
export function committedCodeModelActionEvidence(store: ProjectStore, actionId: string): CommittedCodeModel {
  const { db } = store.image;
  const row = db.get<{ run_json: string }>('SELECT run_json FROM agent_runs WHERE request_id = ?', actionId);
  refuseUnless(row, 'action_missing');
  // The raw column gives the file reference, while the read below gives the full record. An inline
  // row has no reference and is refused later, when its digest is checked.
  const { filePayload: priorCheckpoint } = JSON.parse(row.run_json) as PayloadFileReference;
  const prior = store.payloadFiles.read(row.run_json) as AgentActionRecord;
  // Must come before the check of eligibility, which demands an unknown outcome: a settled run is
  // completed, and a repeated call would be refused there.
  if (isRecovered(store, prior, actionId)) return { prior, already: true };

  const { action } = prior;
  refuseUnless(isEligible(store, prior, actionId), 'not_eligible');
  const [params, result] = [objectOf(action.params), objectOf(action.result)];
  const { revision } = result;
  // The result must lie beyond the revision the action started from: with authorityRevision 7, a
  // result at 8 passes and one at 7 doesn't. A missing number becomes NaN and fails the comparison
  // too.
  const isDeclared =
    hasOwnIdentity(prior) &&
    isDigest(priorCheckpoint?.sha256) &&
    Number.isSafeInteger(revision) &&
    Number(revision) > Number(action.authorityRevision) &&
    result.ok === true &&
    requestedPartsMatch(params, result);
  refuseUnless(isDeclared, 'identity_or_declaration');
  const request = getAgentRun(store, action.requestId) as ProviderRequestRecord | null;
  // A request that isn't found gives null, which fails the first comparison and is refused like
  // one that hasn't completed.
  const isEnded =
    request?.kind === 'provider-request' &&
    request.status === 'completed' &&
    request.projectId === store.projectId &&
    (['requestId', 'threadKey', 'provider'] as const).every((name) => request[name] === action[name]);
  refuseUnless(isEnded, 'provider_not_terminal');
  requireNoOther(store, prior);

  const commit = commitOf(store, prior, Number(revision));
  // The time of the ledger entry is the upper limit for the canvas step, so the entry has to be
  // found first.
  const { snapshotHash } = stepOf(store, prior, commit.createdAt);
  const proof: CommittedCodeModelProof = {
    kind: KIND,
    actionId,
    commitLedgerId: commit.id,
    commitRevision: commit.revision,
    payloadHash: commit.payloadHash,
    commitSnapshotHash: snapshotHash,
    priorCheckpoint,
    originalError: action.error,
  };
  return { prior, proof };
}

/**
 * canvasId is exempt from the comparison. A record without an identity fails as soon as its action
 * has a value for one of the other names.
 */
const hasOwnIdentity = ({ identity, action }: AgentActionRecord): boolean =>
  ACTION_IDENTITY.filter((name) => name !== 'canvasId').every((name) => identity?.[name] === action[name]);

function isRecovered({ projectId }: ProjectStore, record: AgentActionRecord, actionId: string): boolean {
  const { action, settlement } = record;
  const recovery = objectOf(action?.recovery);
  // The id has to agree in all four places, and the settlement must point to the same history
  // entry as the action, so a completed run that ended in another way doesn't count.
  return (
    record.canonicalState === 'completed' &&
    [record.requestId, action.actionId, recovery.actionId, settlement?.actionId].every(
      (id) => id === actionId,
    ) &&
    action.projectId === projectId &&
    action.method === 'model.generate' &&
    recovery.kind === KIND &&
    hasOwnIdentity(record) &&
    settlement?.historyRef === action.surfaceHistoryRef
  );
}

function isEligible({ projectId }: ProjectStore, record: AgentActionRecord, actionId: string): boolean {
  const { action } = record;
  return (
    record.kind === 'agent-action' &&
    [record.requestId, action.actionId].every((id) => id === actionId) &&
    [record, action].every(
      ({ canonicalState, status }) =>
        canonicalState === 'unknown-after-dispatch' && status === 'outcome-unknown',
    ) &&
    action.method === 'model.generate' &&
    action.pluginId === `plugin:${STAGE}` &&
    action.projectId === projectId &&
    action.mutates === true &&
    action.error?.code === 'SURFACE_SETTLEMENT_UNVERIFIED'
  );
}

/** Whether the saved parts are those that were described; a saved material may say more. */
export function requestedPartsMatch(params: JsonObject, result: JsonObject): boolean {
  const { id, label, parts } = params;
  // The saved parts are matched by position, so the same parts in another order are refused.
  const saved = listOf(result.partDetails).map(objectOf);
  const isSame = (one: unknown, other: unknown) => canonical(one) === canonical(other);
  return (
    hasOnly(params, ['id', 'label', 'parts']) &&
    isText(id) &&
    isText(label) &&
    id === result.id &&
    label === result.label &&
    Array.isArray(parts) &&
    parts.length >= 1 &&
    parts.length <= MAX_PARTS &&
    parts.length === saved.length &&
    isSame(
      result.parts,
      saved.map((part) => part.id),
    ) &&
    parts.every((part, index) => {
      const own = saved[index]!;
      // Each described material field must be saved with an equal value, but not the reverse: a
      // described { color } matches a saved { color, roughness }, while a described roughness
      // missing from the saved part is refused. The index is in range because the lengths were
      // compared first.
      const material = objectOf(own.material);
      return (
        hasOnly(part, PART) &&
        part.id === own.id &&
        part.primitive === own.primitive &&
        isSame(part.dimensions, own.dimensions) &&
        isObject(part.material) &&
        Object.entries(part.material).every(
          ([name, value]) => Object.hasOwn(material, name) && isSame(value, material[name]),
        )
      );
    })
  );
}

/** With two of them on one stage, nobody could tell which of them a step belongs to. */
function requireNoOther(
  { image, payloadFiles, projectId }: ProjectStore,
  { action }: AgentActionRecord,
): void {
  // Kind and status stand in the column beside the file reference, so SQLite can filter without
  // opening a payload. The limit is one above the maximum: a 501st row shows that the list is
  // incomplete.
  const rows = image.db.all<{ run_json: string }>(
    `SELECT run_json FROM agent_runs WHERE request_id <> ? AND json_extract(run_json, '$.kind') = 'agent-action'
       AND json_extract(run_json, '$.status') IN ('running', 'outcome-unknown') LIMIT ${MAX_UNSETTLED + 1}`,
    action.actionId,
  );
  refuseUnless(rows.length <= MAX_UNSETTLED, 'active_scan_bound');
  const isOther = rows.some(({ run_json }) => {
    // Method and node are not among the fields that putRun copies into the column, so the payload
    // has to be read for them.
    const { action: other } = payloadFiles.read(run_json) as AgentActionRecord;
    return (
      other.method === 'model.generate' && other.nodeId === action.nodeId && other.projectId === projectId
    );
  });
  refuseUnless(!isOther, 'another_unsettled_generation');
}

function commitOf({ image, payloadFiles }: ProjectStore, { action }: AgentActionRecord, revision: number) {
  // Revision and time only narrow the search; which action an entry belongs to is known from its
  // payload.
  const rows = image.db.all<{ id: number; payload_json: string; created_at: number }>(
    "SELECT id, payload_json, created_at FROM ledger WHERE revision = ? AND action = 'canvas.node.update' AND created_at >= ?",
    revision,
    action.createdAt,
  );
  const own = rows.flatMap(({ id, payload_json, created_at: createdAt }) => {
    const { filePayload } = JSON.parse(payload_json) as PayloadFileReference;
    const payload = objectOf(payloadFiles.read(payload_json));
    const isOwn =
      payload.actionId === action.actionId &&
      payload.nodeId === action.nodeId &&
      payload.source === 'director.manual' &&
      isDigest(filePayload?.sha256);
    // An entry with an inline payload has no digest to cite and is left out, even if it names the
    // action.
    return isOwn ? [{ id, revision, createdAt, payloadHash: filePayload.sha256 }] : [];
  });
  // No entry and two entries are refused alike, since neither points to one commit.
  refuseUnless(own.length === 1, 'commit_not_unique');
  return own[0]!;
}

/** The step that added the model, and all that came after it left it alone. */
function stepOf(store: ProjectStore, { action }: AgentActionRecord, committedAt: number) {
  const { past, future } = readStoredHistory(store);
  // Steps waiting to be redone mean that the canvas has been taken back, so the past no longer
  // leads straight to its latest state.
  refuseUnless(past.length <= MAX_STEPS && future.length === 0, 'history_unavailable');
  const steps = past.map((entry) => store.documents.read(JSON.stringify(entry)));
  // The entries of the past are whole documents. With the present one at the end, each
  // neighbouring pair is the before and after of one step: 100 entries give 100 pairs.
  const documents: StoredDocument[] = [...steps, requireSnapshot(store).stored];
  const candidates = documents.slice(1).flatMap((after, index) => {
    // The slice starts one later, so the same index finds the document before: of A, B and C, B
    // has index 0 here and is paired with A, and its own place is index + 1.
    const before = documents[index]!;
    const model = modelAddedBetween(before.document, after.document, action);
    const { lastModified } = after.document;
    const isInTime =
      isWholeNumber(lastModified) && lastModified >= action.createdAt && lastModified <= committedAt;
    // The action may have recorded either the digest of the stored bytes or the store's own hash
    // of the document, and one match is enough. It must be the state right before the step, so an
    // edit in between rules the step out.
    const isBasis = [
      hash('sha256', before.bytes),
      store.documents.hashOf(before.document, store.projectId),
    ].includes(String(action.authorityDocumentHash));
    return model && isInTime && isBasis
      ? [{ at: index + 1, model, snapshotHash: hash('sha256', after.bytes) }]
      : [];
  });
  const [first] = candidates;
  // Several steps may qualify if they led to the same bytes, because the proof cites only that
  // digest. With none at all, first is undefined and refused.
  refuseUnless(
    first && candidates.every(({ snapshotHash }) => snapshotHash === first.snapshotHash),
    'commit_snapshot_missing',
  );
  // Checked from the step itself up to the present canvas, so a model that was changed or removed
  // and later restored counts as drift as well.
  const kept = documents.slice(first.at).every(({ document }) => {
    const model = modelsOn(stageOf(document, action.nodeId)).find(({ id }) => id === first.model.id);
    return model && canonical(model) === canonical(first.model);
  });
  refuseUnless(kept, 'target_drift');
  return first;
}

function stageOf(document: CanvasDocument, nodeId: unknown): CanvasNode | undefined {
  const node = nodesById(document).get(String(nodeId));
  // The node names the plugin without the prefix that the action's pluginId carries. A card of
  // another kind gives nothing, and so a stage without models.
  return node?.type === 'file' && objectOf(node.data).pluginId === STAGE ? node : undefined;
}

const stateOf = (stage: CanvasNode | undefined) => objectOf(objectOf(stage?.data).legacyPluginState);
const modelsOn = (stage: CanvasNode | undefined) => listOf(stateOf(stage).codeModels).filter(isObject);

/** Nothing when anything else has changed between the two. */
function modelAddedBetween(
  before: CanvasDocument,
  after: CanvasDocument,
  { nodeId, params, result }: AgentActionRecord['action'],
): JsonObject | undefined {
  const { id, label } = objectOf(params);
  const [old, stage] = [stageOf(before, nodeId), stageOf(after, nodeId)];
  const model = modelsOn(stage).find((each) => each.id === id);
  // The id must be new to a stage that already existed, so a step that creates the stage together
  // with the model doesn't count.
  const isNew =
    old &&
    stage &&
    model &&
    !modelsOn(old).some((each) => each.id === id) &&
    canonical(model.parts) === canonical(objectOf(result).partDetails) &&
    model.label === label &&
    objectOf(model.provenance).source === 'model.generate';
  if (!isNew) return undefined;
  // Takes the model out of the later document again; what remains must equal the earlier one.
  const { codeModels, ...state } = stateOf(stage);
  // Removes this very object and not all with its id. A second model with the same id would stay,
  // and the comparison would fail.
  const others = listOf(codeModels).filter((each) => each !== model);
  // An empty list differs from a missing one. If the stage had no codeModels before its first
  // model, the key has to go; if it had [], then [] must remain.
  const hadList = Object.hasOwn(stateOf(old), 'codeModels');
  const legacyPluginState = { ...state, ...(hadList && { codeModels: others }) };
  const without: CanvasNode = { ...stage, data: { ...stage.data, legacyPluginState } };
  const nodes = after.nodes.map((node) => (node === stage ? without : node));
  // The time of change is taken from the earlier document because the step itself moves it. Any
  // other difference, such as another card that was moved, makes the documents unequal.
  return canonical({ ...after, nodes, lastModified: before.lastModified }) === canonical(before)
    ? model
    : undefined;
}
