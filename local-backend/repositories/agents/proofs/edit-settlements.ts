// Proofs of edits: that what was committed is the very edit that was approved and sent out.
import {
  type AgentAction,
  type AgentActionRecord,
  begunAt,
} from '../../../../config/contracts/agents/run-records.ts';
import {
  isCount,
  isDigest,
  isObject,
  isSameText,
  isText,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { canvasTextEditRequestHash, hashText } from '../../../text/canvas-text.ts';
import { getAsset } from '../../assets/asset-records.ts';
import { scopedCanvasStore } from '../../canvases/canvas-snapshots.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import {
  type ActionClaim,
  isDerived,
  isLive,
  isOfCanvas,
  type LedgerRow,
  ledgerRow,
  nodeOf,
  placementOf,
} from './action-claim.ts';

const MAX_EDITS = 100;

/** As it was sent out, and not settled since. */
export function isSentOut(prior: AgentActionRecord | null, action: AgentAction): prior is AgentActionRecord {
  // An action whose outcome was unknown after dispatch can still be settled. Any other state
  // fails, and so does a missing prior, which makes this a guard against null for the callers.
  return (
    prior?.kind === 'agent-action' &&
    prior.action.method === action.method &&
    (prior.canonicalState === 'dispatched' || prior.canonicalState === 'unknown-after-dispatch')
  );
}

/** The result names the entry as what it has committed, and the entry is younger than the action. */
function isCommittedBy({ store, prior, action, result, ledgerId }: ActionClaim, row: LedgerRow): boolean {
  // Both revision and canonicalRevision must be in the result and equal the entry's; one of the
  // two is not enough. An entry from the same moment as the start of the action still counts.
  return (
    result.ok === true &&
    result.projectId === store.projectId &&
    result.ledgerId === ledgerId &&
    result.revision === row.revision &&
    result.canonicalRevision === row.revision &&
    result.historyRef === action.surfaceHistoryRef &&
    prior !== null &&
    row.createdAt >= begunAt(prior.action)
  );
}

/** What the store wrote when the action was sent out, if that was the write right before this one. */
function isWrittenAfterDispatch({ store, action }: ActionClaim, row: LedgerRow): boolean {
  // For an edit at revision 8, the entry at revision 7 must be the upsert of this running action.
  // Any other write in between makes the proof fail, as the edit could then no longer be tied to
  // the action.
  const audit = ledgerRow(store, 'revision = ?', row.revision - 1);
  const { payload } = audit ?? {};
  return (
    audit?.action === 'agent.run.upsert' &&
    payload?.status === 'running' &&
    payload.requestId === action.actionId &&
    payload.actionId === action.actionId &&
    payload.pluginId === action.pluginId &&
    payload.nodeId === action.nodeId &&
    payload.surfaceId === action.surfaceId
  );
}

/**
 * Holds the ledger entry against the action, then the text on the card against the entry's hash.
 * An entry that names its action is proven by the hash of the request; one that doesn't has to
 * pass isWrittenAfterDispatch and isInsertedInto.
 */
export function isTextEditSettled(claim: ActionClaim): boolean {
  const { store, prior, action, params, result } = claim;
  const row = claim.ledger();
  const { payload } = row ?? {};
  const { field = 'text', nodeId, expectedContentHash } = params;
  const isOwn =
    isSentOut(prior, action) &&
    action.pluginId === 'core-canvas' &&
    isOfCanvas(action.nodeId) &&
    action.projectId === store.projectId &&
    isSameText(action.params, prior.action.params);
  if (!isOwn || !row || !payload || row.action !== 'canvas.text.delta.apply') return false;
  // A missing card or field gives undefined here, which isText turns down below. The text must
  // hash to what the entry recorded, so a text that differs from the committed one proves nothing.
  const text = objectOf(nodeOf(claim, nodeId)?.data)[String(field)];
  const isThere =
    isCommittedBy(claim, row) &&
    payload.nodeId === nodeId &&
    payload.field === field &&
    payload.previousContentHash === expectedContentHash &&
    isDigest(payload.contentHash) &&
    result.contentHash === payload.contentHash &&
    isText(text) &&
    hashText(text) === payload.contentHash;
  if (!isThere) return false;
  // An entry that names an action is judged by that alone: with another actionId or other edits it
  // fails, and does not fall through to the weaker proof below.
  if (payload.actionId !== undefined) {
    return payload.actionId === action.actionId && payload.editsHash === canvasTextEditRequestHash(params);
  }
  return (
    isWrittenAfterDispatch(claim, row) && isInsertedInto(text, params.edits, payload.previousContentHash)
  );
}

/** Entries of earlier versions don't name their action: insertions can be taken out again, and leave the text before them. */
function isInsertedInto(text: string, edits: unknown, previousHash: unknown): boolean {
  // An empty list is refused, since it would prove nothing, and one above the limit is refused as
  // a whole, not cut.
  if (!Array.isArray(edits) || edits.length < 1 || edits.length > MAX_EDITS || !edits.every(isObject))
    return false;
  // Starts count in the text before the edit, so they must be taken in rising order for the offset
  // to add up. toSorted makes a copy and leaves the action's params as they were.
  const ordered = edits.toSorted((one, other) => Number(one.start) - Number(other.start));
  let before = '';
  let read = 0;
  let last = -1;
  let offset = 0;
  // Take "aXbYc" with X inserted at 1 and Y at 2. X is found at 1, so before is "a", read 2 and
  // offset 1. Y is found at 2 + 1 = 3, so before is "ab" and read 4. The rest, "c", is added at
  // the end, and "abc" must have the previous hash.
  for (const { start, end, text: inserted } of ordered) {
    // Only pure insertions can be undone, as the words that a replacement took away are not in the
    // text. Two at the same start are refused because their order would be unclear; last begins at
    // -1 so that a start of 0 is allowed.
    if (!isCount(start) || end !== start || start <= last || !isText(inserted)) return false;
    const at = start + offset;
    if (text.slice(at, at + inserted.length) !== inserted) return false;
    before += text.slice(read, at);
    read = at + inserted.length;
    offset += inserted.length;
    last = start;
  }
  return hashText(before + text.slice(read)) === previousHash;
}

/**
 * Needs no neighbouring entry and does not read the card, since the payload itself names the
 * action. The result has to repeat the same names, except for the method.
 */
export function isWorkflowEditSettled(claim: ActionClaim): boolean {
  const { store, prior, action, result } = claim;
  const row = claim.ledger();
  const { payload } = row ?? {};
  return (
    isSentOut(prior, action) &&
    action.pluginId === 'plugin:comfyui' &&
    action.projectId === store.projectId &&
    isSameText(action.params, prior.action.params) &&
    row?.action === 'canvas.node.update' &&
    payload !== undefined &&
    // Others may have written to the project in between: the entry itself names the action.
    (['actionId', 'nodeId', 'pluginId', 'method'] as const).every((name) => payload[name] === action[name]) &&
    (['actionId', 'nodeId', 'pluginId'] as const).every((name) => result[name] === action[name]) &&
    isCommittedBy(claim, row)
  );
}

/**
 * Goes from the ledger entry to the placement it made, then to the canvas, where the film must
 * derive from its source card, and last to both assets: the film and the project file it was
 * rendered from.
 */
export function isMotionRenderSettled(claim: ActionClaim): boolean {
  const { store, action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  if (row?.action !== 'asset.import.batch' || row.revision !== result.canonicalRevision) return false;
  const { assetId, nodeId, sourceNodeId, motionProjectAssetId } = result;
  const isOwn =
    result.projectId === store.projectId &&
    result.ledgerId === ledgerId &&
    result.status === 'succeeded' &&
    result.placedOnCanvas === true &&
    result.backend === 'motion-script-render' &&
    // A drawing that was added for it had no name before.
    sourceNodeId === (params.sourceNodeId ?? sourceNodeId);
  const placement = isOwn && placementOf(row, assetId, nodeId);
  if (!placement) return false;
  // The derivation is looked up on the canvas that the action names, which need not be the one the
  // store is opened on.
  const { document } = requireSnapshot(viewOf(store, action)).stored;
  const video = getAsset(store, String(assetId));
  const project = getAsset(store, String(motionProjectAssetId));
  const provenance = objectOf(video?.provenance);
  // When a second card yields the same bytes, the asset still names the first action and card.
  // isFirst is then false, and only a placement marked as reused lets the film pass.
  const isFirst =
    provenance.agentActionId === action.actionId &&
    provenance.sourceNodeId === sourceNodeId &&
    provenance.motionProjectAssetId === motionProjectAssetId;
  return (
    isDerived(document, sourceNodeId, nodeId) &&
    video?.kind === 'video' &&
    isLive(video) &&
    provenance.source === 'motion-script-render' &&
    // The same film is stored once, and says who made it first.
    (isFirst || placement.reused === true) &&
    project?.kind === 'file' &&
    isLive(project)
  );
}

const viewOf = (store: ProjectStore, { canvasId }: AgentAction): ProjectStore =>
  canvasId === undefined ? store : scopedCanvasStore(store, canvasId);
