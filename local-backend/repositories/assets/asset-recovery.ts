// Canvas nodes keep copies of their media's addresses in many places. These functions re-point the copies at the
// asset's current record. They read and write no storage and change none of their inputs.
import {
  MEDIA_ASSET_ID_FIELDS,
  OPAQUE_MEDIA_RECIPE_FIELDS,
} from '../../../config/canvas-model/kinds/asset-fields.ts';
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { recoverStoredNativeImageActionSettings } from '../../../config/contracts/media/stored-image-settings.ts';

export type AssetRecord = Record<string, unknown>;

const MAX_DEPTH = 48;
const MEDIA_FACTS = ['duration', 'width', 'height', 'codec'];
const ADDRESS_FIELDS = ['videoUrl', 'audioUrl', 'fileUrl', 'previewImageUrl', 'sourceAudioUrl'];
const ADDRESS_NAME = /(url|uri|href|path)$/i;
const VIEW_ADDRESS_FIELDS: ReadonlyMap<unknown, string> = new Map([
  ['front', 'frontViewUrl'],
  ['side', 'sideViewUrl'],
  ['back', 'backViewUrl'],
]);
/** A copy of a value in which every record that names the asset shows where it is now. */
export function recoverReferencedValue(value: unknown, assetId: string, asset: AssetRecord): unknown {
  return recoverValue(value, assetId, asset, 0, true);
}

/** The very same node when it does not refer to the asset. */
export function recoverAssetNode(
  node: CanvasNode,
  assetId: string,
  asset: AssetRecord,
  assets: ReadonlyMap<string, AssetRecord>,
  { replaceLabel = false }: { replaceLabel?: boolean } = {},
): CanvasNode {
  const referenced = collectProjectMediaReferences(node).map((reference) => reference.assetId);
  if (!referenced.includes(assetId)) return node;
  const former: JsonObject = node.data ?? {};
  const data = recoverReferencedValue(former, assetId, asset) as JsonObject;
  if (isAvailable(asset)) recoverSlots(data, former, assetId);
  recoverEditorSettings(node, data);

  // Of several results the node shows the chosen one; its own id may still be that of an earlier choice.
  const shown = objectOf(listOf(former.slots)[Number(former.currentSlotIndex) || 0]);
  const primaryId = shown.assetId || node.assetId || former.assetId || former.assetSourceId;
  const missing = referenced.filter((id) => isMissing(id === assetId ? asset : assets.get(id)));
  if (primaryId === assetId) showAsset(node, data, asset, replaceLabel);
  if (wasMissing(former) || !isAvailable(asset)) showMissing(node, data, missing);
  else if (primaryId === assetId && !Object.hasOwn(former, 'status')) {
    const status = readyStatusOf(node) ?? asset.status;
    if (status !== undefined) data.status = status;
  }
  if (node.type === 'asset') showViews(data, assetId, asset);
  return { ...node, data };
}

export const referencedIn = ({ nodes }: CanvasDocument): string[] =>
  nodes.flatMap((node) => collectProjectMediaReferences(node).map(({ assetId }) => assetId));

/** Points the nodes at the files that their assets have now. */
export function withCurrentMedia(
  document: CanvasDocument,
  records: Readonly<Record<string, AssetRecord>>,
): CanvasDocument {
  const assets = new Map(Object.entries(records));
  const usable = [...assets].filter(
    ([, asset]) => asset.available !== false && !asset.tombstoned && asset.status !== 'missing',
  );
  const recover = (node: CanvasNode) => {
    const named = new Set(collectProjectMediaReferences(node).map(({ assetId }) => assetId));
    return usable
      .filter(([assetId]) => named.has(assetId))
      .reduce((recovered, [assetId, asset]) => recoverAssetNode(recovered, assetId, asset, assets), node);
  };
  return usable.length === 0 ? document : { ...document, nodes: document.nodes.map(recover) };
}

function recoverValue(
  value: unknown,
  assetId: string,
  asset: AssetRecord,
  depth: number,
  mayWrite: boolean,
): unknown {
  if (depth > MAX_DEPTH) return value;
  if (Array.isArray(value))
    return value.map((item) => recoverValue(item, assetId, asset, depth + 1, mayWrite));
  if (!isObject(value)) return value;
  const copy: JsonObject = {};
  for (const [name, member] of Object.entries(value)) {
    const mayWriteInside = mayWrite && !OPAQUE_MEDIA_RECIPE_FIELDS.has(name);
    copy[name] = recoverValue(member, assetId, asset, depth + 1, mayWriteInside);
  }
  if (mayWrite && namesAsset(value, assetId)) recoverRecord(copy, assetId, asset);
  return copy;
}

function recoverRecord(record: JsonObject, assetId: string, asset: AssetRecord): void {
  const has = (name: string) => Object.hasOwn(record, name);
  if (isFiniteNumber(asset.contentVersion)) record.contentVersion = asset.contentVersion;
  if (typeof record.view === 'string') {
    // A lore view shows its media through its node; the record only says which content it is.
    if (asset.sha256) record.sha256 = asset.sha256;
    return;
  }
  const available = isAvailable(asset);
  const url = urlOf(asset);
  const path = asset.artifactPath || undefined;
  const wasPlaceholder = record.isPlaceholder === true;
  record.available = available;
  if (path) record.artifactPath = path;
  if (path && record.canvasAssetId === assetId) record.canvasPath = path;
  if (url) {
    record.url = url;
    if (has('src')) record.src = url;
    if (has('isPlaceholder')) record.isPlaceholder = !available;
  }
  for (const name of listOf(record.assetUrlFields)) {
    if (typeof name !== 'string' || !(name === 'src' || ADDRESS_NAME.test(name))) continue;
    const address = /path$/i.test(name) ? path : url;
    if (address) record[name] = address;
  }
  // A readable asset never turns a cancelled or running operation into a finished one.
  const showsStatus = has('status') || has('round');
  const isSettled = has('status') && record.status !== 'missing' && !wasPlaceholder;
  if (showsStatus && (!isSettled || !available)) record.status = available ? 'ready' : 'error';
  if (url) for (const name of ADDRESS_FIELDS) if (has(name)) record[name] = url;
}

/** Slots that failed only because this asset was missing are good again. */
function recoverSlots(data: JsonObject, former: JsonObject, assetId: string): void {
  const hasMissingList = Array.isArray(former.assetMissingIds);
  const declaredMissing = hasMissingList
    ? (former.assetMissingIds as unknown[]).includes(assetId)
    : former.assetMissing === true;
  if (!declaredMissing || !Array.isArray(data.slots) || !Array.isArray(former.slots)) return;
  const formerSlots: unknown[] = former.slots;
  data.slots = data.slots.map((slot: unknown, index) => {
    const before = formerSlots[index];
    if (!isObject(slot) || !isObject(before) || before.status !== 'error' || !namesAsset(before, assetId))
      return slot;
    const wasMissingItself = hasMissingList || before.available === false || before.isPlaceholder === true;
    return wasMissingItself && slot.available === true && slot.url ? { ...slot, status: 'ready' } : slot;
  });
}

function recoverEditorSettings(node: CanvasNode, data: JsonObject): void {
  if (node.type !== 'image' || !Object.hasOwn(data, 'editorSettings')) return;
  const actionId = [data.editorRecipeActionId, data.mediaActionId].find((id) => typeof id === 'string');
  if (actionId) data.editorSettings = recoverStoredNativeImageActionSettings(actionId, data.editorSettings);
}

/** Writes into the node's new data what it lacks, or that it is whole again. */
export function showMissing(node: CanvasNode, data: JsonObject, missing: string[]): void {
  data.assetMissing = missing.length > 0;
  data.assetMissingIds = [...new Set(missing)];
  data.available = missing.length === 0;
  if (missing.length > 0) {
    data.status = nodeKind(node.type)?.media?.missingStatus ?? 'error';
    return;
  }
  data.status = wholeStatus(node, data);
  delete data.errorMessage;
  delete data.errorReason;
}

/** One that only works with the media of others may have nothing to show yet. */
function wholeStatus(node: CanvasNode, data: JsonObject): unknown {
  const kind = nodeKind(node.type);
  const status = readyStatusOf(node) ?? 'ready';
  const isReady = kind?.isValidData?.({ ...data, status }) ?? true;
  if (isReady) return status;
  // Without media of its own a card stands for a generation, and a new one would seem to run.
  return (kind?.media && kind.newData?.().status) ?? data.status;
}

function showAsset(node: CanvasNode, data: JsonObject, asset: AssetRecord, replaceLabel: boolean): void {
  if (asset.label) {
    // A name that the user gave on the canvas stays, and a shot has its own.
    const isNamed = (name: string) => isNonBlank(data[name]) || isNonBlank(data.clipTitle);
    for (const name of ['title', 'name']) if (replaceLabel || !isNamed(name)) data[name] = asset.label;
  }
  if (asset.artifactPath) {
    data.artifactPath = asset.artifactPath;
    data.path = asset.artifactPath;
  }
  if (asset.mimeType) data.mimeType = asset.mimeType;
  if (isFiniteNumber(asset.size)) data.size = asset.size;
  // A timeline that goes by the length of an earlier file cuts wrongly; null says that it isn't known any more.
  const kind = nodeKind(node.type);
  for (const fact of MEDIA_FACTS) {
    // What a card can't be without is as in a new one.
    const known = asset[fact] === null ? kind?.newData?.()[fact] : asset[fact];
    if (known !== undefined) data[fact] = known;
    else if (asset[fact] === null) delete data[fact];
  }
  const url = urlOf(asset);
  if (!url) return;
  data.url = url;
  const ownField = kind?.media?.addressField;
  if (ownField && !isPluginFile(node)) data[ownField] = url;
}

function showViews(data: JsonObject, assetId: string, asset: AssetRecord): void {
  const url = urlOf(asset);
  if (!url || !Array.isArray(data.assetViews)) return;
  for (const entry of data.assetViews) {
    const field = isObject(entry) && namesAsset(entry, assetId) && VIEW_ADDRESS_FIELDS.get(entry.view);
    if (field) data[field] = url;
  }
}

function namesAsset(record: JsonObject, assetId: string): boolean {
  for (const field of MEDIA_ASSET_ID_FIELDS) if (record[field] === assetId) return true;
  return false;
}

function wasMissing(data: JsonObject): boolean {
  const ids = data.assetMissingIds;
  return data.assetMissing === true || (Array.isArray(ids) && ids.length > 0) || data.status === 'missing';
}

function isAvailable(asset: AssetRecord): boolean {
  return asset.available !== false && !asset.tombstoned && asset.status !== 'deleted';
}

export function isMissing(asset: AssetRecord | undefined): boolean {
  return !asset || !isAvailable(asset) || asset.status === 'missing';
}

const readyStatusOf = ({ type }: CanvasNode) => nodeKind(type)?.media?.readyStatus;

function urlOf(asset: AssetRecord): string | undefined {
  return typeof asset.url === 'string' && asset.url !== '' ? asset.url : undefined;
}
