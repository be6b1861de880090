// What a model gets to read of a whole canvas: its cards without their connections, where both are too much. Drawings that it
// has asked for by name come whole, or it would ask again and again.
import { isDrawingAnimationNode } from '../drawing/drawing-scene.ts';
import { normalizeDrawingScene } from '../drawing/normalize-scene.ts';
import { isNonBlank, isTextUpTo, type JsonObject, listOf, objectOf, withoutAbsent } from '../json-values.ts';

const SUMMARY = 'canvas-node-summary';
const MAX_NODES = 20;
const MAX_NODE_ID = 160;
const KEPT = [
  'id',
  'type',
  'assetId',
  'status',
  'sourceNodeId',
  'sourceAssetId',
  'duration',
  'speakerVoiceName',
];
const INSTRUCTION =
  'Only node identities, source assets and text read handles are retained; edge records are omitted. Never infer missing global connections from this subset or omitted edges. Read specific nodes before editing omitted metadata.';

/**
 * Matches the object under `result` in what compactedCanvas returns, not the envelope with `ok`
 * around it.
 */
export const isCanvasSummary = ({ projection, nodes }: JsonObject): boolean =>
  projection === SUMMARY && Array.isArray(nodes);

/**
 * True only for a targeted read: 1 to 20 non-blank ids, no view or the full one, and a result
 * marked partial that holds no node beyond those asked for. One unasked node makes the whole
 * answer false.
 */
export function isDrawingRead({ partial, nodes }: JsonObject, params: JsonObject = {}): boolean {
  const wanted = listOf(params.nodeIds);
  const isTargeted =
    wanted.length > 0 &&
    wanted.length <= MAX_NODES &&
    wanted.every((id) => isNonBlank(id) && isTextUpTo(id, MAX_NODE_ID)) &&
    (params.view === undefined || params.view === 'full');
  const found = listOf(nodes).map(objectOf);
  // With no nodes found this holds trivially; the check for at least one scene further down is
  // what turns an empty result away.
  const isAsked = found.every((node) => wanted.some((id) => id === node.id));
  if (!isTargeted || partial !== true || !isAsked) return false;
  // Drawing nodes that carry no scene are passed over, but a single scene that fails to normalize
  // spoils the read for all of them.
  const scenes = found
    .filter(isDrawingAnimationNode)
    .map((node) => objectOf(node.data).drawingScene)
    .filter((scene) => scene !== undefined);
  return scenes.length > 0 && scenes.every(isScene);
}

function isScene(scene: unknown): boolean {
  try {
    // The normalized scene is thrown away: all that counts is whether normalizing throws.
    normalizeDrawingScene(scene);
    return true;
  } catch {
    return false;
  }
}

export function compactedCanvas(summary: JsonObject): string {
  const { title, revision, view, partial, totalNodeCount, totalEdgeCount, missingNodeIds } = summary;
  const { edges, nodeCount, nodes, readText } = summary;
  // Used only where the summary names no edgeScope itself and has an edge list. Three edges in a
  // partial read give 'between-selected-nodes' and a returnedEdgeCount of 3, though the edges
  // themselves are left out.
  const told = partial === true ? 'between-selected-nodes' : 'full-canvas';
  const compacted = withoutAbsent({
    projection: SUMMARY,
    compacted: true,
    title,
    revision,
    view,
    partial,
    totalNodeCount,
    totalEdgeCount,
    missingNodeIds,
    edgeScope: summary.edgeScope ?? (Array.isArray(edges) ? told : 'not-returned'),
    edgesIncluded: false,
    returnedEdgeCount: Array.isArray(edges) ? edges.length : undefined,
    nodeCount,
    nodes: listOf(nodes).map(objectOf).map(identityOf),
    readText,
    instruction: INSTRUCTION,
  });
  return JSON.stringify({ ok: true, result: compacted });
}

function identityOf(node: JsonObject): JsonObject {
  const data = objectOf(node.data);
  // The node's own member wins; one that is null or missing there is looked up in its data.
  const kept = KEPT.map((name) => [name, node[name] ?? data[name]]);
  return withoutAbsent({ ...Object.fromEntries(kept), textFields: node.textFields });
}
