// The state of a clip editor, which its card holds. There is one way to write it: whoever does names the canvas and the state
// that they started from, and learns what stands now when either has changed.
import { buildCanvasDelta, type CanvasDelta } from '../../../config/canvas-model/document/canvas-delta.ts';
import { remembered } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isNodeId } from '../../../config/contracts/identifiers.ts';
import {
  isCount,
  isDigest,
  isObject,
  isText,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type {
  PluginStateCommitAnswer,
  PluginSurfaceBaseline,
} from '../../../config/contracts/plugin-answers.ts';
import type { RevisionConflict, StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import { applyJSONDelta } from '../../../config/contracts/transfer/json-delta.ts';
import { canonicalPluginStateJSON } from '../../../config/contracts/values/plugin-state-json.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { documentHash } from '../canvases/canvas-snapshots.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { CLIP_STATE_AUDIT_GUARD, withAuditAuthorization } from '../writes/host-write-guards.ts';
import { revisionConflict } from '../writes/revisioned-write.ts';
import { transact } from '../writes/transact.ts';
import { isPluginEnabled } from './plugin-states.ts';

const CLIP_STUDIO = 'clip-studio';
/**
 * Nodes and commits name the plugin "clip-studio"; drafts and the check for an enabled plugin use
 * "plugin:clip-studio". The two can't stand in for each other.
 */
const LIFECYCLE_ID = `plugin:${CLIP_STUDIO}`;

/**
 * Takes undefined as well, so the result of a search can be passed straight in.
 */
export function isClipStudioNode(node: CanvasNode | undefined): node is CanvasNode {
  return node?.type === 'file' && node.data.model === 'plugin' && node.data.pluginId === CLIP_STUDIO;
}

export const clipStateOf = ({ data }: CanvasNode): JsonObject => objectOf(data.legacyPluginState);

export function clipStateBaseline(store: ProjectStore, payload: JsonObject): PluginSurfaceBaseline {
  // What an editor gets here it sends back as the baseline of its commit.
  return baselineFor(store, requireSnapshot(store), requireNodeId(payload, CLIP_STUDIO));
}

/** `onWritten` is called once for a canvas that has changed. */
export function commitClipState(
  store: ProjectStore,
  payload: JsonObject,
  onWritten: (answer: StoreWriteResult, update: CanvasDelta) => void,
): PluginStateCommitAnswer {
  // A malformed request throws before the store is read. A stale one gets a conflict as its
  // answer, so that the caller can go on from what stands now.
  const { baseline, audit, summary, actionId } = payload;
  const nodeId = requireNodeId(payload, CLIP_STUDIO);
  requireBaseline(baseline, store.projectId, nodeId);
  // A delta makes sense only against a known state, so it needs the compact baseline with its
  // state digest. With a whole canvas as baseline, the whole state has to come too.
  requireChange(payload, isCompact(baseline));
  if (audit !== undefined && !isObject(audit)) throw new Error('plugin_surface_audit_invalid');

  const current = requireSnapshot(store);
  const before = current.stored.document;
  // Comes before the lock check, so a stale caller learns of the conflict even when the canvas is
  // locked.
  if (!isSameCanvas(store, current, baseline)) return revisionConflict(store, current);
  if (before.canvasLocked === true) throw new Error('canvas_locked');
  const node = requireClipNode(before, nodeId);
  const state = clipStateOf(node);
  // Only the compact form names a state digest; for the other, the comparison of the canvas has to
  // do.
  if (isCompact(baseline) && baseline.pluginStateHash !== stateHash(state)) {
    return revisionConflict(store, current);
  }
  if (!isPluginEnabled(store, LIFECYCLE_ID)) throw new Error('plugin_disabled');

  const document = withClipState(before, nodeId, newState(state, payload));
  store.documents.keep(document, before);
  // The write expects the current revision, not that of the baseline, which may be lower: started
  // from 5, with the same canvas now at 7, it expects 7. The caller's audit fields are spread
  // first, so they can't replace nodeId or pluginId.
  const answer = transact(
    store,
    withAuditAuthorization(
      {
        expectedRevision: current.revision,
        document,
        action: 'plugin.clip-studio.state.commit',
        summary: isText(summary) ? summary : '保存剪辑工程',
        payload: {
          ...(audit as JsonObject | undefined),
          nodeId,
          pluginId: CLIP_STUDIO,
          ...(isText(actionId) && { actionId }),
        },
      },
      CLIP_STATE_AUDIT_GUARD,
    ),
  );
  // A refused write returns here, so onWritten isn't called for it.
  if (!answer.ok) return answer;
  onWritten(answer, buildCanvasDelta(before, document));
  // The snapshot is read again because the write moved the revision. With this baseline the editor
  // can commit its next change without asking for one.
  return { ...answer, stateBaseline: baselineFor(store, requireSnapshot(store), nodeId) };
}

/** A draft that came as the difference to the committed state, as the whole that is stored. */
export function expandClipDraft<Payload extends object>(
  store: ProjectStore,
  payload: Payload,
): { request: Payload; refused?: undefined } | { request?: undefined; refused: RevisionConflict } {
  const { draftStateDelta, ...rest } = payload as JsonObject;
  // A draft without a delta goes through as the same object, unchecked by this function.
  if (draftStateDelta === undefined) return { request: payload };
  const nodeId = requireNodeId(rest);
  const { draft, pluginId, expectedRevision } = rest;
  const { version, baseline, operations } = objectOf(draftStateDelta);
  // The draft may not bring a state of its own, since the delta is what produces it. Its
  // expectedRevision must repeat that of the baseline, so the two can't tell different stories
  // about where it started.
  const isSound =
    pluginId === LIFECYCLE_ID &&
    version === 1 &&
    Array.isArray(operations) &&
    isBaseline(baseline, store.projectId, nodeId) &&
    isCompact(baseline) &&
    isObject(draft) &&
    !Object.hasOwn(draft, 'state') &&
    expectedRevision === baseline.revision;
  if (!isSound) throw new Error('plugin_draft_delta_invalid');
  const current = requireSnapshot(store);
  // Stricter than a commit: the revision must match exactly. With a baseline of 5 and an unchanged
  // canvas at 6, a commit goes on but this draft is refused.
  const isCurrent = current.revision === baseline.revision && isSameCanvas(store, current, baseline);
  if (!isCurrent) return { refused: revisionConflict(store, current) };
  const committed = clipStateOf(requireClipNode(current.stored.document, nodeId));
  if (baseline.pluginStateHash !== stateHash(committed)) return { refused: revisionConflict(store, current) };
  const state = changed(committed, operations, 'plugin_draft_delta_invalid');
  if (!isObject(state)) throw new Error('plugin_draft_delta_invalid');
  // The delta is gone from the request and the full state stands in its draft, so later steps see
  // an ordinary draft.
  return { request: { ...rest, draft: { ...draft, state } } as Payload };
}

export function withClipState(
  document: CanvasDocument,
  nodeId: string,
  state: JsonObject,
  marks: { readonly ofOthers?: boolean } = {},
): CanvasDocument {
  // Builds new objects along the path to the node and leaves the given document as it was; a
  // commit still needs that one to work out its delta. The other nodes stay the same objects.
  const nodes = document.nodes.map((node) =>
    node.id === nodeId
      ? {
          ...node,
          data: { ...node.data, ...marks, legacyPluginNodeType: 'clip_studio', legacyPluginState: state },
        }
      : node,
  );
  // An id that no node has still yields a new document with a new time, so callers make sure of
  // the node first.
  return { ...document, nodes, lastModified: Date.now() };
}

function requireNodeId({ nodeId, pluginId }: JsonObject, expected?: string): string {
  // Drafts leave out the expected plugin, because they carry the prefixed name and check it
  // themselves.
  if (expected !== undefined && pluginId !== expected) throw new Error('plugin_surface_state_plugin_invalid');
  if (!isNodeId(nodeId)) throw new Error('plugin_surface_node_id_invalid');
  return nodeId;
}

function requireClipNode({ nodes }: CanvasDocument, nodeId: string): CanvasNode {
  const node = nodes.find(({ id }) => id === nodeId);
  // A missing node and one of another kind fail with the same code.
  if (!isClipStudioNode(node)) throw new Error('plugin_surface_state_node_mismatch');
  return node;
}

/** With the digests of what its holder started from, or with the whole canvas. */
type Baseline = PluginSurfaceBaseline | { projectId: string; revision: number; document: unknown };

/**
 * The mere presence of the key decides. A document that is present but empty of value is then
 * turned down by isBaseline.
 */
const isCompact = (baseline: Baseline): baseline is PluginSurfaceBaseline => !('document' in baseline);

function isBaseline(value: unknown, projectId: string, nodeId: string): value is Baseline {
  if (!isObject(value) || value.projectId !== projectId) return false;
  if (!isCount(value.revision) || value.revision < 1) return false;
  // A whole canvas is only required to be there; whether it matches is settled by its digest in
  // isSameCanvas.
  if ('document' in value) return Boolean(value.document);
  return value.nodeId === nodeId && isDigest(value.documentHash) && isDigest(value.pluginStateHash);
}

function requireBaseline(value: unknown, projectId: string, nodeId: string): asserts value is Baseline {
  if (!isBaseline(value, projectId, nodeId)) throw new Error('plugin_surface_state_baseline_invalid');
}

function requireChange(payload: JsonObject, isDeltaAllowed: boolean): void {
  const { state, stateDelta } = payload;
  const [isWhole, isDelta] = [Object.hasOwn(payload, 'state'), Object.hasOwn(payload, 'stateDelta')];
  const { version, operations } = objectOf(stateDelta);
  // Exactly one of the two forms must be present. With both, the final comparison of the flags
  // throws; with neither, isSound is already false.
  const isSound = isDelta
    ? isDeltaAllowed && version === 1 && Array.isArray(operations)
    : isWhole && isObject(state);
  if (!isSound || isWhole === isDelta) throw new Error('plugin_surface_state_invalid');
}

/** A canvas that only its project moved on is still the same. */
function isSameCanvas(
  store: ProjectStore,
  { revision, stored }: StoredSnapshot,
  baseline: Baseline,
): boolean {
  const { projectId } = store;
  const known = isCompact(baseline) ? baseline.documentHash : documentHash(baseline.document, projectId);
  // A baseline at 3 fits a canvas at 5 if the digests agree. One at 6 is refused, since this store
  // never reached it.
  return baseline.revision <= revision && known === store.documents.hashOf(stored.document, projectId);
}

function newState(before: JsonObject, { state: whole, stateDelta }: JsonObject): JsonObject {
  const { operations } = objectOf(stateDelta);
  // requireChange has ruled out a request with both forms, so a missing whole state means there is
  // a delta. A delta can also yield undefined, which stringify doesn't turn into text; it becomes
  // null below and is refused.
  const state = whole ?? changed(before, operations, 'plugin_surface_state_delta_invalid');
  // As the store will write it: what JSON can't hold is gone.
  const kept = JSON.parse(JSON.stringify(state) ?? 'null');
  if (!isObject(kept)) throw new Error('plugin_surface_state_invalid');
  return kept;
}

function changed(state: JsonObject, operations: unknown, code: string): unknown {
  // The caller chooses the code, so commits and drafts fail under their own names, with the
  // original error kept as the cause.
  try {
    return applyJSONDelta(state, operations);
  } catch (error) {
    throw new Error(code, { cause: error });
  }
}

function baselineFor(
  { projectId, documents }: ProjectStore,
  { revision, stored }: StoredSnapshot,
  nodeId: string,
): PluginSurfaceBaseline {
  // Uses the same digest functions that a commit compares with, so a baseline from here matches
  // for as long as canvas and state stay the same.
  const state = clipStateOf(requireClipNode(stored.document, nodeId));
  return {
    projectId,
    nodeId,
    revision,
    documentHash: documents.hashOf(stored.document, projectId),
    pluginStateHash: stateHash(state),
    stateDeltaVersion: 1,
  };
}

/**
 * Keyed by the object itself: an equal copy is hashed anew, and an entry can go when its state
 * does. Changing a state in place would leave its old digest here.
 */
const stateHashes = new WeakMap<JsonObject, string>();

/** What is stored is never changed in its place, and each edit asks for the same digests several times. */
const stateHash = (state: JsonObject): string =>
  remembered(stateHashes, state, () => sha256(canonicalPluginStateJSON(state)!));
