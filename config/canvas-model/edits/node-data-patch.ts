// Lays a patch over a node's data; the nodes of the built-in editors keep a history of such edits.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson, isObject, listOf, objectOf } from '../../contracts/json-values.ts';
import { nodesById } from '../document/document-index.ts';
import {
  canvasModeOf,
  fitGroupsToChildren,
  nodePosition,
  resizeCanvasNode,
} from '../geometry/node-geometry.ts';
import { autoNodeSize } from '../kinds/auto-node-size.ts';

type Data = Record<string, unknown>;

const EDITORS_WITH_HISTORY = ['director_stage', 'clip_studio'];
const PLAYBACK_STATE = ['currentTime', 'isPlaying', 'selectedClipIds', 'selectedTrackIds'];
/**
 * A patch that touches nothing but these keys leaves no history entry; in a mixed patch they are
 * left out of the recorded part.
 */
const UNRECORDED = new Set([...PLAYBACK_STATE, 'operationHistory', 'popoverDraft', 'displayContentHeight']);
const MAX_HISTORY = 100;

/** The document with the patch laid over a node's data; the same document where nothing changes. */
export function withNodeData(document: CanvasDocument, id: string, patch: Data): CanvasDocument {
  const node = nodesById(document).get(id);
  // The caller can tell by identity that nothing happened. An empty patch ends here too.
  if (!node || holdsAlready(node.data, patch)) {
    return document;
  }
  const updated: CanvasNode = { ...node, data: mergeNodeDataPatch(node, patch) };
  const nodes = document.nodes.with(document.nodes.indexOf(node), updated);
  const next = { ...document, nodes, lastModified: Date.now() };
  // The size that follows from the content belongs to the same step back.
  const mode = canvasModeOf(document);
  // Measured on the patched node, since the new content decides the size; without a size the node
  // keeps its own.
  const size = autoNodeSize(updated, { mode });
  const rect = size && { ...nodePosition(updated, mode), ...size };
  return fitGroupsToChildren(rect ? resizeCanvasNode(next, id, rect, 'auto') : next);
}

export const holdsAlready = (data: Data, patch: Data): boolean =>
  Object.entries(patch).every(([name, value]) => equalJson(data[name], value));

export function mergeNodeDataPatch(node: CanvasNode, patch: Data, time = Date.now()): Data {
  const data: Data = { ...node.data, ...patch };
  // Asks for the key and not the value: a patch that names the draft with null clears it, one that
  // doesn't mention it leaves it alone.
  if (Object.hasOwn(patch, 'popoverDraft')) {
    const draft = mergedDraft(node.data.popoverDraft, patch.popoverDraft);
    if (draft === undefined) delete data.popoverDraft;
    else data.popoverDraft = draft;
  }
  // Also drops playback state that the node had stored before, not just what the patch brings.
  if (node.type === 'clip_studio') for (const key of PLAYBACK_STATE) delete data[key];
  const recorded = Object.keys(patch).filter((key) => !UNRECORDED.has(key));
  if (!EDITORS_WITH_HISTORY.includes(node.type) || recorded.length === 0) return data;

  // The patch values are cloned, so that later changes to the patch can't alter the recorded step.
  const entry = {
    id: `ui_tx_${time}_${Math.random().toString(36).slice(2, 8)}`,
    createdAt: time,
    beforeRevision: time,
    afterRevision: time,
    summary: `ui.update: ${recorded.join(', ')}`,
    operations: [
      {
        type: 'ui.update',
        patch: Object.fromEntries(recorded.map((key) => [key, structuredClone(patch[key])])),
      },
    ],
  };
  // Reads the merged data, so a history that comes with the patch is the one that gets extended.
  // At 100 entries the next one pushes out the oldest.
  return { ...data, operationHistory: [...listOf(data.operationHistory), entry].slice(-MAX_HISTORY) };
}

/** An emptied draft is none. */
function mergedDraft(before: unknown, after: unknown): unknown {
  if (!isObject(after)) return after ?? undefined;
  // Merged one level deep, and null removes a key: { a: 1, b: 2 } with { b: null } leaves { a: 1
  // }, and with { a: null, b: null } leaves no draft.
  const merged = { ...objectOf(before), ...after };
  const entries = Object.entries(merged).filter(([, value]) => value !== undefined && value !== null);
  return entries.length ? Object.fromEntries(entries) : undefined;
}
