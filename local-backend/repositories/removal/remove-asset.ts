// A canvas without one of its assets: nodes that only showed it are gone, all others forget it. Pure.
import { withoutLooseEnds } from '../../../config/canvas-model/edits/loose-ends.ts';
import { FIXED_KIND_FIELDS, MEDIA_ASSET_ID_FIELDS } from '../../../config/canvas-model/kinds/asset-fields.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { showMissing } from '../assets/asset-recovery.ts';
import { namedFile } from './named-files.ts';

/**
 * A record that holds the id under one of these names is the asset's own record: arrays drop it
 * whole and nodes may go with it. Under other names the id is a mere mention.
 */
const OWNING_FIELDS = ['assetId', 'assetSourceId'];
const OUTPUT_FIELDS = new Set([
  'artifactPath',
  'fileUrl',
  'url',
  'imageUrl',
  'videoUrl',
  'audioUrl',
  'previewImageUrl',
]);
/**
 * A node that gets another slot to show has these rewritten only where it already had them; its
 * url is set in any case.
 */
const SLOT_ADDRESSES = ['fileUrl', 'imageUrl', 'videoUrl', 'audioUrl'];

/** The very same document when it doesn't know the asset. */
export function removeAsset(document: CanvasDocument, assetId: string): CanvasDocument {
  // An empty array drops the node. The untouched node goes along because the cleaned one no longer
  // lists the id among the missing.
  const nodes = document.nodes.flatMap((node) => {
    const left = withoutAsset(node, assetId);
    return left ? withoutMissing(left, node, assetId) : [];
  });
  const isHidden = listOf(document.hiddenAssetIds).includes(assetId);
  const isFiled = Object.hasOwn(objectOf(document.assetFolderAssignments), assetId);
  // Identity is enough here, as clean hands back the same object where it changed nothing.
  const isSame =
    nodes.length === document.nodes.length && nodes.every((node, at) => node === document.nodes[at]);
  if (isSame && !isHidden && !isFiled) return document;
  const { [assetId]: _, ...assignments } = objectOf(document.assetFolderAssignments) as Record<
    string,
    string
  >;
  return withoutLooseEnds({
    ...document,
    nodes,
    hiddenAssetIds: (listOf(document.hiddenAssetIds) as string[]).filter((id) => id !== assetId),
    assetFolderAssignments: assignments,
  });
}

/** The files in which the canvas shows the asset, or with no id given, any asset. */
export function outputPaths(document: CanvasDocument, assetId?: string): Set<string> {
  const paths = new Set<string>();
  // Ownership passes from a node to its data and no further. Entries of an array must own the
  // asset themselves: a node of asset A with a slot of asset B yields A's file, not B's.
  const walk = (value: unknown, inherits: boolean): void => {
    if (Array.isArray(value)) for (const entry of value) walk(entry, false);
    if (!isObject(value)) return;
    const isOwned = assetId === undefined || inherits || owns(value, assetId);
    for (const [name, member] of Object.entries(value)) {
      const file = isOwned && OUTPUT_FIELDS.has(name) ? namedFile(member) : undefined;
      if (file) paths.add(file);
      else walk(member, isOwned && name === 'data');
    }
  };
  // An asset can also be named after its node; such a node owns it without any field that says so.
  for (const node of document.nodes) walk(node, `node:${node.id}` === assetId);
  return paths;
}

/**
 * Undefined means that the node goes. An owning node survives only if it has slots of other
 * assets; one that doesn't own the asset goes when its last slot is lost.
 */
function withoutAsset(node: CanvasNode, assetId: string): CanvasNode | undefined {
  const data = objectOf(node.data);
  const slots = Array.isArray(data.slots) ? (data.slots as unknown[]) : undefined;
  const isRoot = `node:${node.id}` === assetId || owns(node, assetId) || owns(data, assetId);
  const keptSlots = slots?.filter((slot) => !owns(slot, assetId));
  if (isRoot && !keptSlots?.length) return undefined;
  const cleaned = clean(node, assetId) as CanvasNode;
  const lostSlots = slots && keptSlots ? slots.length - keptSlots.length : 0;
  if (!keptSlots || (!isRoot && lostSlots === 0)) return cleaned;
  if (keptSlots.length === 0) return undefined;
  const before = Number(data.currentSlotIndex) || 0;
  // The selected slot is found again by identity. Of slots A, B, C with index 2, losing A gives
  // index 1, still C. Losing C finds nothing, and min(2, 1) selects B.
  const same = keptSlots.indexOf(slots?.[before]);
  const index = same >= 0 ? same : Math.min(Math.max(before, 0), keptSlots.length - 1);
  const next: CanvasNode = { ...cleaned, data: { ...objectOf(cleaned.data), currentSlotIndex: index } };
  return isRoot ? showingSlot(next, node, assetId) : next;
}

/** What showed the asset now shows the slot that has taken its place. */
function showingSlot(node: CanvasNode, before: CanvasNode, assetId: string): CanvasNode {
  const { artifactPath: _, ...data } = node.data;
  const slot = objectOf(listOf(data.slots)[Number(data.currentSlotIndex)]);
  // An empty address replaces the old one, so that a slot without media doesn't leave the removed
  // file on show.
  const url = slot.url ?? '';
  const own = Object.fromEntries(
    SLOT_ADDRESSES.filter((name) => Object.hasOwn(data, name)).map((name) => [name, url]),
  );
  const shown: CanvasNode = {
    ...node,
    data: { ...data, ...own, url, ...(data.path !== undefined && { path: namedFile(url) ?? '' }) },
  };
  if (typeof slot.assetId === 'string') {
    Object.assign(shown.data, { assetId: slot.assetId, assetSourceId: slot.assetId });
    // Asked of the node as it was, since cleaning may have taken the id from this one.
    if (before.assetId === assetId) shown.assetId = slot.assetId;
  } else {
    delete shown.data.assetId;
    delete shown.data.assetSourceId;
    // A slot that never got its media can't be shown as finished.
    shown.data.status = 'idle';
  }
  return shown;
}

/** A node that missed the asset misses it no more. */
function withoutMissing(node: CanvasNode, before: CanvasNode, assetId: string): CanvasNode {
  // Read from the earlier node: clean drops the id from arrays, this list included.
  const missed = dataOf(before).assetMissingIds ?? [];
  if (!missed.includes(assetId)) return node;
  const data = { ...node.data };
  const stillMissed = missed.filter((id) => id !== assetId);
  showMissing(node, data, stillMissed);
  return { ...node, data };
}

function owns(record: unknown, assetId: string): boolean {
  return isObject(record) && OWNING_FIELDS.some((field) => record[field] === assetId);
}

/** Every mention goes, wherever it stands; what doesn't mention the asset is shared. */
function clean(value: unknown, assetId: string): unknown {
  if (Array.isArray(value)) {
    // In an array the bare id goes whatever the array is called, and so does a record that owns
    // the asset.
    const kept = value.filter((entry) => entry !== assetId && !owns(entry, assetId));
    const cleaned = kept.map((entry) => clean(entry, assetId));
    return cleaned.length === value.length && cleaned.every((entry, at) => entry === value[at])
      ? value
      : cleaned;
  }
  if (!isObject(value)) return value;
  let cleaned: JsonObject | undefined;
  for (const [name, member] of Object.entries(value)) {
    // Outside arrays the id goes only under known names. A title that happens to equal it stays.
    const isMention = member === assetId && (MEDIA_ASSET_ID_FIELDS.has(name) || FIXED_KIND_FIELDS.has(name));
    const next = isMention ? undefined : clean(member, assetId);
    if (next === member) continue;
    // Copied at the first change only, so the document given in is never altered.
    cleaned ??= { ...value };
    if (isMention) delete cleaned[name];
    else cleaned[name] = next;
  }
  return cleaned ?? value;
}
