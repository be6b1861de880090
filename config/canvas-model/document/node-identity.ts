// Older canvases named a media node after its material: the node's id was its asset id, a clone was called
// "<asset id>~<clone id>" and an empty placeholder "empty-…". These rules give such nodes an id of their own. They are for
// canvases that come from earlier versions alone: whoever holds an id that changes has lost its node.
import { isNonEmptyText, isObject, type JsonObject, objectOf } from '../../contracts/json-values.ts';
import { randomUUID } from '../../contracts/values/random-uuid.ts';

export const ASSET_BACKED_NODE_TYPES: readonly string[] = ['image', 'video', 'audio', 'text', 'file'];
/**
 * In one of these states a node without asset id, name and path is a draft, and nodeNeedsMigration
 * leaves its id alone.
 */
export const DRAFT_PROTECTED_GENERATION_STATUSES: readonly string[] = [
  'pending',
  'generating',
  'loading',
  'error',
  'recoverable_error',
  'status_unknown',
  'queue_paused',
];
export const EMPTY_PLACEHOLDER_PREFIX = 'empty-';

const TASK_FIELDS = ['generationAttemptId', 'cloudTaskId', 'providerTaskId'];

/**
 * What was read from a node before any node is changed. `newId` equals `id` when the node keeps
 * its name.
 */
interface LegacyNode {
  node: JsonObject;
  id: unknown;
  newId: unknown;
  hadEmptyPrefix: boolean;
  isLegacyClone: boolean;
  /** Its asset id is only its own id written twice: it never had material. */
  hasBogusAssetId: boolean;
  assetId: unknown;
}

/** A canvas of an earlier version, when it is opened or imported. */
export const withCurrentIdentities = <Canvas extends JsonObject>(canvas: Canvas): Canvas =>
  hasLegacyCanvasIdentityMarkers(canvas) ? normalizeCanvasFileNodeIds(canvas) : canvas;

/** Without a marker a document is left alone: its own nodes may name their material in their data only. */
export function hasLegacyCanvasIdentityMarkers(canvas: unknown): boolean {
  if (!isObject(canvas) || !Array.isArray(canvas.nodes)) return false;
  return canvas.nodes.some((node) => {
    const id = isObject(node) ? node.id : undefined;
    // An entry without a usable id is a marker too, also one that is no object.
    if (!isNonEmptyText(id)) return true;
    // A marker only opens the gate for the whole canvas; nodeNeedsMigration then judges each node.
    // An image with a name but no asset id keeps its id in an unmarked canvas, yet gets a new one
    // if some other node is called `x~y`.
    return isEmptyPlaceholderId(id) || id.includes('~') || (isAssetBackedNode(node) && node.assetId === id);
  });
}

/**
 * The order of the checks decides. The exceptions for plugin files, empty nodes and drafts come
 * before the look at the id's form, so an `empty-1` with `isEmpty: true` keeps its name.
 */
export function nodeNeedsMigration(node: unknown): boolean {
  if (!isObject(node)) return false;
  if (node.type === 'file' && isNonEmptyText(objectOf(node.data).pluginId)) return false;
  if (!isNonEmptyText(node.id)) return true;
  if (node.isEmpty === true) return false;
  const isAssetBacked = isAssetBackedNode(node);
  // Null counts as no asset id, the same as a missing field.
  const hasAssetId = (node.assetId ?? undefined) !== undefined;
  if (isAssetBacked && !hasAssetId && !isMaterialised(node) && isUnmaterialisedDraft(node)) return false;
  if (isEmptyPlaceholderId(node.id) || node.id.includes('~')) return true;
  // With an asset id, only one equal to the node's own id calls for a new name; without one, a
  // name or path in the data does.
  return isAssetBacked && (hasAssetId ? node.assetId === node.id : isMaterialised(node));
}

/** Answers the same document when no node needs a new id. */
export function normalizeCanvasFileNodeIds<Canvas extends JsonObject>(canvas: Canvas): Canvas {
  if (!Array.isArray(canvas.nodes) || !canvas.nodes.some(nodeNeedsMigration)) return canvas;

  const newIds = new Map<unknown, string>();
  // All nodes are read before the first is changed: a child may stand before its group, and a
  // clone before its original, and both need the finished maps.
  const readings = canvas.nodes.map((node) => (isObject(node) ? readNode(node, newIds) : undefined));
  const origins = new Map<unknown, unknown>();
  for (const reading of readings) {
    // The first node with an asset that isn't itself a clone becomes the origin for that asset's
    // clones.
    if (reading?.assetId && !reading.isLegacyClone && !origins.has(reading.assetId)) {
      origins.set(reading.assetId, reading.newId);
    }
  }
  const nodes = canvas.nodes.map((node, index) => {
    const reading = readings[index];
    return reading ? followNode(migrateNode(reading, origins), newIds) : node;
  });

  const migrated: Canvas = { ...canvas, nodes };
  // Empty when only nodes without a usable id were renamed; no edge or sticker could have named
  // those.
  if (newIds.size === 0) return migrated;
  if (Array.isArray(canvas.edges)) {
    Object.assign(migrated, { edges: followEdges(canvas.edges, newIds) });
  }
  if (Array.isArray(canvas.stickers)) {
    Object.assign(migrated, { stickers: canvas.stickers.map((s) => followMember(s, 'targetId', newIds)) });
  }
  return migrated;
}

/**
 * The last `~` divides, so `a~b~c` gives the asset `a~b` and the clone `c`. Without one the whole
 * id is the asset id and `cloneId` is absent.
 */
export function parseNodeId(id: string): { assetId: string; cloneId?: string } {
  const split = id.lastIndexOf('~');
  return split < 0 ? { assetId: id } : { assetId: id.slice(0, split), cloneId: id.slice(split + 1) };
}

export function deriveEdgeId(sourceId: string, targetId: string): string {
  return `${sourceId}->${targetId}`;
}

export function isEmptyPlaceholderId(id: unknown): boolean {
  return typeof id === 'string' && id.startsWith(EMPTY_PLACEHOLDER_PREFIX);
}

export function isAssetBackedNode(node: unknown): boolean {
  return isObject(node) && ASSET_BACKED_NODE_TYPES.includes(node.type as string);
}

export function isUnmaterialisedGenerationNode(node: unknown): boolean {
  return isObject(node) && DRAFT_PROTECTED_GENERATION_STATUSES.includes(objectOf(node.data).status as string);
}

/**
 * Draws the new id and enters it in `newIds`, so it must run only once per node: a second call
 * would draw another id.
 */
function readNode(node: JsonObject, newIds: Map<unknown, string>): LegacyNode {
  const { id } = node;
  const isUsable = isNonEmptyText(id);
  const isAssetBacked = isAssetBackedNode(node);
  const hadEmptyPrefix = isEmptyPlaceholderId(id);
  const migrating = nodeNeedsMigration(node);
  const newId = migrating ? randomUUID() : id;
  if (migrating && isUsable) newIds.set(id, newId as string);

  // Such a node has a draft in its popover but no name or path. Its asset id is discarded, and
  // migrateNode marks it as empty.
  const hasBogusAssetId =
    isUsable &&
    node.assetId === id &&
    isAssetBacked &&
    !isMaterialised(node) &&
    (objectOf(node.data).popoverDraft ?? undefined) !== undefined;
  let assetId = hasBogusAssetId ? undefined : (node.assetId ?? undefined);
  // The old id is the last trace of the material, so it is read before it is lost: `pic7~c2`
  // yields `pic7`. An id with the empty prefix names no material.
  if (
    !hasBogusAssetId &&
    assetId === undefined &&
    migrating &&
    isAssetBacked &&
    isUsable &&
    !hadEmptyPrefix
  ) {
    assetId = parseNodeId(id).assetId;
  }
  const isLegacyClone = isUsable && id.includes('~') && !hadEmptyPrefix;
  return { node, id, newId, hadEmptyPrefix, isLegacyClone, hasBogusAssetId, assetId };
}

/**
 * Answers the same node when nothing has to change. A clone is rewritten even if it keeps its id,
 * because it must get its `cloneOf`.
 */
function migrateNode(reading: LegacyNode, origins: Map<unknown, unknown>): JsonObject {
  const { node, id, newId, hasBogusAssetId, assetId, isLegacyClone } = reading;
  const hadAssetId = (node.assetId ?? undefined) !== undefined;
  const needsAssetId = !hadAssetId && assetId !== undefined;
  const isEmpty = hasBogusAssetId || (reading.hadEmptyPrefix && !hadAssetId && assetId === undefined);
  const needsIsEmpty = isEmpty && node.isEmpty !== true;
  if (newId === id && !needsAssetId && !needsIsEmpty && !isLegacyClone && !hasBogusAssetId) return node;

  const migrated: JsonObject = { ...node, id: newId };
  if (hasBogusAssetId) delete migrated.assetId;
  if (needsAssetId) migrated.assetId = assetId;
  if (needsIsEmpty) migrated.isEmpty = true;
  if (isLegacyClone) {
    // If `pic7` was renamed to `u1`, its clone `pic7~c2` gets `cloneOf: 'u1'`. If no original is
    // on the canvas, the old asset part `pic7` is kept.
    const cloneOf = origins.get(assetId) ?? parseNodeId(id as string).assetId;
    migrated.meta = { ...objectOf(node.meta), cloneOf };
  }
  return migrated;
}

/** A child stays in its group, and a sticker on its node, when that one gets a new id. */
function followNode(node: JsonObject, newIds: Map<unknown, string>): JsonObject {
  const followed = followMember(node, 'parentId', newIds) as JsonObject;
  if (followed.type !== 'sticker') return followed;
  const data = followMember(followed.data, 'targetId', newIds);
  return data === followed.data ? followed : { ...followed, data };
}

/**
 * Answers the very same value when the member names no renamed node; followNode relies on that
 * identity to avoid needless copies.
 */
function followMember(value: unknown, member: string, newIds: Map<unknown, string>): unknown {
  const newId = isObject(value) ? newIds.get(value[member]) : undefined;
  return newId === undefined ? value : { ...(value as JsonObject), [member]: newId };
}

/** Two links may join the same nodes: the second one gets a number. */
function followEdges(edges: unknown[], newIds: Map<unknown, string>): unknown[] {
  const taken = new Set<unknown>();
  return edges.map((edge) => {
    const followed = isObject(edge) ? followEdge(edge, newIds) : edge;
    // The same object back means that neither end was renamed, so the edge keeps its id.
    if (followed === edge) return edge;
    const { id } = followed as JsonObject;
    let own = id;
    // Three links from `a` to `b` become `a->b`, `a->b:2` and `a->b:3`.
    for (let number = 2; taken.has(own); number += 1) own = `${id}:${number}`;
    taken.add(own);
    return { ...(followed as JsonObject), id: own };
  });
}

function followEdge(edge: JsonObject, newIds: Map<unknown, string>): JsonObject {
  // Edges of the oldest form name their ends `source` and `target`.
  const sourceMember = typeof edge.sourceNodeId === 'string' ? 'sourceNodeId' : 'source';
  const targetMember = typeof edge.targetNodeId === 'string' ? 'targetNodeId' : 'target';
  const source = newIds.get(edge[sourceMember]);
  const target = newIds.get(edge[targetMember]);
  // One renamed end is enough for a new edge id, since the id is built from both ends: with `a`
  // now `u1` and `b` unchanged it is `u1->b`.
  if (source === undefined && target === undefined) return edge;
  const ends = { [sourceMember]: source ?? edge[sourceMember], [targetMember]: target ?? edge[targetMember] };
  return { ...edge, ...ends, id: deriveEdgeId(String(ends[sourceMember]), String(ends[targetMember])) };
}

function isMaterialised(node: JsonObject): boolean {
  const { name, path } = objectOf(node.data);
  return isNonEmptyText(name) || isNonEmptyText(path);
}

/**
 * A task id marks a draft as well, whatever the status says: its generation was handed over under
 * the present node id.
 */
function isUnmaterialisedDraft(node: JsonObject): boolean {
  const data = objectOf(node.data);
  return isUnmaterialisedGenerationNode(node) || TASK_FIELDS.some((field) => typeof data[field] === 'string');
}
