// One node of a canvas as a project file holds it: its media by asset id, and in the state of a node whose media are not
// there.
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { validAssetId } from '../../../config/canvas-model/kinds/asset-fields.ts';
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import { mediaKindOf } from '../../../config/canvas-model/kinds/kinds.ts';
import {
  collectProjectMediaReferences,
  type MediaReference,
} from '../../../config/canvas-model/kinds/media-references.ts';
import type { MediaKind } from '../../../config/canvas-model/kinds/node-kind.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { type MediaIdentityContext, missingAssetId, outsideMediaLibrary } from './media-identity.ts';
import { holdsLocation, portableMediaTree } from './portable-media-tree.ts';
import { isMediaLocation, portableValue } from './portable-values.ts';

/** An asset as a project file names it. Only small texts bring their content. */
export interface ProjectFileAssetDescriptor {
  assetId: string;
  kind: MediaKind;
  label: string;
  status: 'missing';
  available: false;
  mimeType?: string;
  sha256?: string;
  extension?: string;
  size?: number;
  width?: number;
  height?: number;
  duration?: number;
  contentVersion?: number;
  /**
   * Its presence decides whether an asset counts as missing: describeMissing compares with
   * undefined, so an empty text still counts as content.
   */
  contentText?: string;
  writtenByAgent?: true;
  ofOthers?: true;
}

/**
 * By asset id. describeMissing adds to the map it is given, so nodes exported with the same map
 * share one descriptor for each asset.
 */
export type AssetDescriptors = Map<string, ProjectFileAssetDescriptor>;

const MAX_LABEL = 256;
/** That of a node's data, below the root of its document. */
const DATA_DEPTH = 3;
const UNFINISHED = ['generating', 'queued', 'rendering', 'running', 'pending'];
const VIEWS = ['front', 'side', 'back'];
/**
 * The status by node type once media are missing. A type that isn't listed keeps the status it
 * had.
 */
const MISSING_STATUS: Readonly<Record<string, string>> = {
  audio: 'idle',
  asset: 'missing',
  file: 'missing',
  output: 'failed',
  image: 'error',
  image_edit: 'error',
  video: 'error',
  clip: 'error',
  audio_edit: 'error',
  voice_change: 'error',
};

/**
 * What the steps need of the original node. The copy has already lost its addresses, so whether a
 * medium was there can only be read from the source.
 */
interface Target {
  id: string;
  type: string;
  /** Of the media that nodes of this type show. */
  kind: MediaKind | undefined;
  isLauncher: boolean;
  /** The node as it stands in the file. */
  source: JsonObject;
  context: MediaIdentityContext;
}

/**
 * The order of steps matters. Slots get their asset ids first, because the node may take its own
 * from the current slot; references are collected after that, from the finished node, and the
 * state follows from them. Throws where the value is no object or has no data.
 */
export function portableNode(
  value: unknown,
  descriptors: AssetDescriptors,
  context: MediaIdentityContext,
): JsonObject {
  if (!isObject(value)) throw new Error('project_file_node_invalid');
  const { data: _, ...rest } = value;
  // Data is left out here because portableData copies it by rules of its own. The rest lies one
  // level above it, hence the depth of 2.
  const node = portableValue(rest, DATA_DEPTH - 1) as JsonObject;
  const target: Target = {
    id: String(value.id),
    type: String(value.type),
    kind: mediaKindOf(textOf(value.type)),
    isLauncher: isPluginFile(value),
    source: objectOf(value.data),
    context: outsideMediaLibrary(context),
  };
  const data = portableData(value.data, target);
  if (!data) throw new Error('project_file_node_invalid');
  // The node holds the same object that the steps below change, so describeReferences finds their
  // ids through the node.
  node.data = data;
  if (isObject(node.meta)) {
    delete node.meta.webAssetKey;
    delete node.meta.projectId;
  }
  if (!isObject(data)) return node;
  // No address leaves, and by that alone it would be known.
  if (isTheirs(value as unknown as CanvasNode)) data.ofOthers = true;
  if (target.type === 'asset') nameViews(data, target);
  if (Array.isArray(target.source.slots)) {
    // Replaces the slots that portableData copied. Here a missing id is made from the slot's own
    // id, so it survives a change of order; only a slot without an id goes by its index.
    data.slots = target.source.slots.map((slot, index) => portableSlot(slot, index, target));
  }
  nameMedium(node, data, target);
  settleState(data, target, describeReferences(node, data, descriptors));
  return node;
}

function portableData(data: unknown, { id, type, kind, isLauncher, context }: Target): unknown {
  // Texts and tables are filtered only: an address in them is dropped without an asset id or a
  // list of lost fields in its place.
  if (type === 'text' || type === 'table') return portableValue(data, DATA_DEPTH);
  const place = {
    identity: `${id}:data`,
    fallbackKind: kind ?? 'file',
    depth: DATA_DEPTH,
    skipRoot: type === 'asset' || isLauncher,
  };
  return portableMediaTree(data, place, context);
}

function nameViews(data: JsonObject, { id, source }: Target): void {
  for (const view of VIEWS) {
    // The copy no longer has these members, as their names end in Url. Node n1 with a web address
    // in frontViewUrl and no valid front entry gets one whose id is made from "n1:view:front".
    if (!isMediaLocation(source[`${view}ViewUrl`])) continue;
    const views = listOf(data.assetViews);
    const isNamed = views.some(
      (entry) => isObject(entry) && entry.view === view && validAssetId(entry.assetId),
    );
    if (!isNamed) data.assetViews = [...views, { view, assetId: missingAssetId(`${id}:view:${view}`) }];
  }
}

function portableSlot(slot: unknown, index: number, { id, kind, context }: Target): JsonObject {
  if (!isObject(slot)) throw new Error('project_file_slot_invalid');
  const identity = `${id}:slot:${slot.id ?? index}`;
  const place = { identity, fallbackKind: kind ?? 'file', depth: DATA_DEPTH + 2 };
  const result = portableMediaTree(slot, place, context) as JsonObject;
  // An address directly in the slot has been given an id by portableMediaTree; this covers one
  // that lies deeper within it.
  if (!validAssetId(result.assetId) && holdsLocation(slot)) result.assetId = missingAssetId(identity);
  const hasAsset = validAssetId(result.assetId);
  // A slot without an asset keeps its status and error, unless it claims to be ready or at work:
  // then it becomes idle. One with an asset always becomes an error with an empty url, since the
  // file brings no address.
  if (!hasAsset && !['ready', 'generating', 'queued'].includes(textOf(result.status))) return result;
  const { error: _, ...kept } = result;
  return { ...kept, status: hasAsset ? 'error' : 'idle', url: '' };
}

/** Which asset the node itself shows, from wherever it says so. */
function nameMedium(
  node: JsonObject,
  data: JsonObject,
  { id, type, kind, isLauncher, source }: Target,
): void {
  const isNamed = () => validAssetId(data.assetId || node.assetId);
  // The current slot comes before a made-up id, so that a known asset wins. A missing or
  // unreadable index counts as 0.
  if (kind && !isNamed()) {
    const slot = objectOf(listOf(data.slots)[Number(data.currentSlotIndex) || 0]);
    if (validAssetId(slot.assetId)) data.assetId = slot.assetId;
  }
  if (kind && !isLauncher && type !== 'asset' && !isNamed() && holdsLocation(source)) {
    data.assetId = missingAssetId(id);
  }
  if (!data.assetId && validAssetId(node.assetId)) data.assetId = node.assetId;
  if (kind && !data.assetId && validAssetId(data.assetSourceId)) data.assetId = data.assetSourceId;
}

function describeReferences(node: JsonObject, data: JsonObject, descriptors: AssetDescriptors) {
  const references = collectProjectMediaReferences(
    node as Parameters<typeof collectProjectMediaReferences>[0],
  );
  const title = textOf(data.title) || textOf(data.name);
  return { count: references.length, missing: describeMissing(references, descriptors, title) };
}

/** The references whose content the file doesn't bring; each asset gets its descriptor. */
export function describeMissing(
  references: readonly MediaReference[],
  descriptors: AssetDescriptors,
  title = '',
): string[] {
  for (const { assetId, kind, label } of references) {
    // The first descriptor stays, with any content it brings; later references change neither its
    // label nor its kind.
    if (descriptors.has(assetId)) continue;
    const name = (label || title || '资产').slice(0, MAX_LABEL);
    descriptors.set(assetId, { assetId, kind, label: name, status: 'missing', available: false });
  }
  // Runs after the loop, so assets described just now count as missing. Repeats stay in: for
  // references a, a and b, where only b has content, the answer is a, a. settleState removes the
  // double.
  return references
    .map(({ assetId }) => assetId)
    .filter((assetId) => descriptors.get(assetId)?.contentText === undefined);
}

function settleState(
  data: JsonObject,
  { type, isLauncher, source }: Target,
  { count, missing }: { count: number; missing: string[] },
): void {
  if (missing.length > 0) {
    // Traces of an earlier failure go, so that they don't stand beside a state that only tells of
    // missing media.
    for (const name of [
      'errorMessage',
      'errorReason',
      'refundStatus',
      'refundedCredits',
      'errorReportedAt',
    ]) {
      delete data[name];
    }
    Object.assign(data, {
      assetMissing: true,
      assetMissingIds: [...new Set(missing)],
      available: false,
      progress: 0,
    });
    // The type is stored text, so only the table's own names may match, not inherited ones such as
    // "constructor".
    if (!isLauncher && Object.hasOwn(MISSING_STATUS, type)) data.status = MISSING_STATUS[type];
  } else {
    delete data.assetMissing;
    delete data.assetMissingIds;
    // No run continues in a file. A node with nothing missing that was "queued" becomes idle with
    // progress 0, a placeholder an error.
    if (UNFINISHED.includes(textOf(data.status))) {
      data.status = type === 'placeholder' ? 'error' : 'idle';
      data.progress = 0;
    }
  }
  // These two matter where media are missing: neither type is in MISSING_STATUS, so "generating"
  // would otherwise remain.
  if (type === 'text' && data.status === 'generating') data.status = 'idle';
  if (type === 'placeholder' && data.status === 'generating')
    Object.assign(data, { status: 'error', progress: 0 });
  if (type === 'image' && !Array.isArray(data.slots)) data.slots = [];
  if (type === 'table') {
    // Puts back columns and rows as the source holds them, in place of the filtered copies. They
    // are the same lists, not copies: changing them in the result would change the source.
    for (const name of ['columns', 'rows']) if (Object.hasOwn(source, name)) data[name] = source[name];
  }
  // Its text is in the file; the import makes a new file of it.
  if (type === 'file' && !isLauncher && count > 0 && missing.length === 0) data.status = 'missing';
}
