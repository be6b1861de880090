// On what leave to check again rests: the words, the results and the canvas that it was given for. It is looked at anew whenever
// the leave is used, and when the run is to be completed under it.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type {
  AgentControllerRun,
  VerifierSupplementGrant,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  sameSupplement,
  settledDirectClaim,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import { isGeneratedOutputAuditAction } from '../../../../config/contracts/audit-actions.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import type { StoredSnapshot } from '../../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { recoverySourceBinding } from '../controllers/recovery-hints.ts';
import { getAgentRun } from '../stored-runs.ts';
import { amendmentSourceBinding } from './grant-chains.ts';
import { controllerIndex, digestOf, directClaimBasis, fingerprint, refusal } from './run-evidence.ts';

/**
 * Decides whether a grant still rests on the state it was given for, and hands back the current
 * snapshot with the nodes that the grant names. assertCanonicalSupplement chooses the test by
 * mode: the source binding alone within the original budget, hashes and ledger positions for
 * settled-direct, node fingerprints otherwise. A mismatch throws, so a basis that is returned has
 * passed. hasChangedSince scans the ledger, both for these tests and while a new settled-direct
 * grant is being built.
 */
export interface CanonicalBasis {
  readonly snapshot: StoredSnapshot;
  /** As the canvas in use has them, in the order of the leave. */
  readonly nodes: readonly CanvasNode[];
}

/**
 * Rows of these actions name the grant by grantId, while the authorizing ones carry the whole
 * authorization, so the id is read from another place.
 */
const GRANT_ACTIONS: readonly string[] = [
  'agent.verifier.supplement.amend',
  'agent.verifier.supplement.dispatch',
];

/**
 * An empty canonicalCanvasId counts as missing, and the project id is used.
 */
export const canvasIdOf = ({ projectId }: ProjectStore, { canonicalCanvasId }: CanvasDocument): string =>
  canonicalCanvasId || projectId;

/**
 * Leaves out status, sequence and events, which change when a grant is written. Another member in
 * this digest would keep claim hashes already stored from matching.
 */
export const directClaimHash = (run: AgentControllerRun): string => {
  const { requestId, projectId, threadKey, provider, userText, executionContext, route } = run;
  const claim = settledDirectClaim(run, true);
  return digestOf({ requestId, projectId, threadKey, provider, userText, executionContext, route, claim });
};

/**
 * With root the run needn't be loaded again. allowStaleSource has an effect in settled-direct mode
 * only.
 */
export function assertCanonicalSupplement(
  store: ProjectStore,
  grant: VerifierSupplementGrant,
  { root, allowStaleSource = false }: { root?: AgentControllerRun; allowStaleSource?: boolean } = {},
): CanonicalBasis {
  const snapshot = requireSnapshot(store);
  if (grant.mode === 'within-original-budget') {
    // Nothing of the canvas is recorded in this mode, so a canvas edited since doesn't end the
    // grant.
    if (grant.sourceBinding !== recoverySourceBinding()) throw refusal('SOURCE_CHANGED');
    return { snapshot, nodes: [] };
  }
  if (grant.mode === 'settled-direct') {
    const run = root ?? (getAgentRun(store, grant.requestId) as AgentControllerRun | null);
    if (!run) throw refusal('CANONICAL_CHANGED');
    assertSettledBasis(store, grant, run, snapshot, allowStaleSource);
    return { snapshot, nodes: [] };
  }
  const { document } = snapshot.stored;
  // Nodes that are gone drop out, and the length check catches them: 3 ids with one node deleted
  // leave 2. The order of nodeIds is kept, so the hashes can be compared by index. A grant without
  // nodeIds fails too, as 0 isn't undefined.
  const nodes = (grant.nodeIds ?? []).flatMap((id) => nodesById(document).get(id) ?? []);
  const isSame =
    canvasIdOf(store, document) === grant.canvasId &&
    nodes.length === grant.nodeIds?.length &&
    nodes.every((node, index) => fingerprint(objectOf(node)) === grant.nodeHashes?.[index]);
  if (!isSame) throw refusal('CANONICAL_CHANGED');
  return { snapshot, nodes };
}

function assertSettledBasis(
  store: ProjectStore,
  grant: VerifierSupplementGrant,
  run: AgentControllerRun,
  { revision, stored }: StoredSnapshot,
  allowStaleSource: boolean,
): void {
  const basis = directClaimBasis(store, run, grant.claimProviderRequestId);
  // While a grant is being built there is no record, and its own binding counts. Afterwards the
  // stored authorization must equal the grant, and the amendments decide which binding is in
  // force.
  const record = controllerIndex(store, run.requestId).controllerStorage?.verifierSupplement;
  if (record && !sameSupplement(record.authorization, grant)) throw refusal('HISTORY_INVALID');
  const binding = record ? amendmentSourceBinding(run, record) : grant.sourceBinding;
  if (!allowStaleSource && binding !== recoverySourceBinding()) throw refusal('SOURCE_CHANGED');
  const { canonicalRevision } = grant;
  // The project's revision may have gone on as long as the document hash is the same and the
  // ledger shows no foreign change: a claim at revision 30 can still hold at 32.
  const isSame =
    run.projectId === store.projectId &&
    directClaimHash(run) === grant.claimHash &&
    digestOf(run.toolResults) === grant.toolHash &&
    canvasIdOf(store, stored.document) === grant.canvasId &&
    basis.ledgerId === grant.claimLedgerId &&
    basis.revision === canonicalRevision &&
    canonicalRevision <= revision &&
    digestOf(stored.document) === grant.documentHash &&
    !hasChangedSince(store, Number(grant.claimLedgerId), revision, grant);
  if (!isSame) throw refusal('CANONICAL_CHANGED');
}

/** Something was written that isn't mere book-keeping, nor of the leave itself. */
export function hasChangedSince(
  { image, payloadFiles }: ProjectStore,
  ledgerId: number,
  revision: number,
  grant?: VerifierSupplementGrant,
): boolean {
  // Starts behind the claim's own row and stops at the snapshot's revision, so later rows don't
  // count.
  const rows = image.db.all<{ action: string; payload_json: string }>(
    'SELECT action, payload_json FROM ledger WHERE id > ? AND revision <= ?',
    ledgerId,
    revision,
  );
  return rows.some(({ action, payload_json }) => {
    if (isGeneratedOutputAuditAction(action)) return false;
    // With a grant, supplement rows are passed over only when both request and grant id are its
    // own; a row of another grant is a change.
    if (!grant || !action.startsWith('agent.verifier.supplement.')) return true;
    const { requestId, authorization, grantId } = objectOf(payloadFiles.read(payload_json));
    const id = GRANT_ACTIONS.includes(action) ? grantId : objectOf(authorization).id;
    return requestId !== grant.requestId || id !== grant.id;
  });
}
