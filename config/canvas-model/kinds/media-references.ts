// Which project media a canvas node refers to, and of what kind. Nodes hold asset ids in many places: of their
// own, in their data, in generation slots and views, and buried in editing recipes and drafts.
import { isNonBlank, isObject, type JsonObject, objectOf, textOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { ASSET_ID_LISTS, FIXED_KIND_FIELDS, MEDIA_ASSET_ID_FIELDS, validAssetId } from './asset-fields.ts';
import { isModelFile } from './file.ts';
import { mediaKindOf, nodeKind } from './kinds.ts';
import type { MediaKind } from './node-kind.ts';

export interface MediaReference {
  assetId: string;
  kind: MediaKind;
  /**
   * The name of the owner, or else its title; left out, not empty, when it has neither.
   */
  label?: string;
}

/** What these rules read of a canvas node; its content may be anything. */
export interface MediaNode {
  id?: string;
  type?: string;
  assetId?: unknown;
  data?: unknown;
  meta?: unknown;
}

/**
 * Each object and each array on the way down counts as one step.
 */
const MAX_DEPTH = 48;
/**
 * Read in this order, and the first that names a family decides: `kind: 'video'` wins over an
 * image mimeType.
 */
const TYPE_HINTS = ['kind', 'mediaType', 'mimeType', 'type', 'assetMediaKind'];
const NAME_HINTS = ['name', 'label', 'title', 'url', 'src', 'filePath', 'path', 'artifactPath'];
const DATA_URL = /^data:(image|video|audio)\//i;
/**
 * kindByName tells the kind by the number of the group, so pictures, films and sound must keep
 * this order.
 */
const MEDIA_EXTENSION =
  /\.(?:(png|jpe?g|webp|gif|avif|bmp)|(mp4|mov|mkv|webm)|(wav|mp3|m4a|aac|ogg|flac))(?:$|[?#])/i;
const SUBTITLE_TYPES = new Set(['application/x-subrip', 'text/vtt']);

/**
 * What lies below these members is taken for a file unless it says otherwise of itself.
 */
const FOREGROUND_RECIPES = new Set([
  'foregroundSelection',
  'foregroundContinuation',
  'foregroundEditingDraft',
  'foregroundEdgeRefinement',
]);

const MATERIAL_ADDRESSES = [
  'url',
  'videoUrl',
  'audioUrl',
  'finalVideoUrl',
  'previewImageUrl',
  'fileUrl',
  'path',
  'artifactPath',
];

export function mediaKind(value: unknown): MediaKind;
export function mediaKind<Fallback extends string>(value: unknown, fallback: Fallback): MediaKind | Fallback;
/**
 * All type hints are read before any name. The fallback is for a value that tells nothing, and for
 * one that is no object.
 */
export function mediaKind(value: unknown, fallback = 'file'): string {
  if (!isObject(value)) return fallback;
  // Only noted, because a later hint may say more: `kind: 'file'` with the name `a.png` is an
  // image.
  let declaredFile = false;
  for (const member of TYPE_HINTS) {
    const hint = textOf(value[member]).toLowerCase();
    const [family] = hint.split('/', 1);
    if (family === 'image' || family === 'video' || family === 'audio') return family;
    if (hint === 'file') declaredFile = true;
    // Returns at once, so that a misleading name has no say.
    if (SUBTITLE_TYPES.has(hint)) return 'file';
  }
  for (const member of NAME_HINTS) {
    const kind = kindByName(textOf(value[member]));
    if (kind) return kind;
  }
  return declaredFile ? 'file' : fallback;
}

/** Every asset the node refers to, each once, in the order found. */
export function collectProjectMediaReferences(node: MediaNode): MediaReference[] {
  if (nodeKind(node.type)?.isFreeOfMedia) return [];
  const references = new Map<string, MediaReference>();
  // Also the starting point for a node of unknown kind, whose assets are still collected.
  const ownKind = mediaKindOf(node.type) ?? 'file';

  function add(assetId: unknown, owner: unknown, kind: MediaKind) {
    // The first finding keeps its kind and label; later ones of the same asset change nothing.
    if (!validAssetId(assetId) || references.has(assetId)) return;
    const label = isObject(owner) ? textOf(owner.name) || textOf(owner.title) : '';
    // The kind passed in is just the fallback: what the owner says of itself goes first.
    references.set(assetId, { assetId, kind: mediaKind(owner, kind), ...(label && { label }) });
  }

  function walk(value: unknown, depth: number, inheritedKind: MediaKind) {
    // The limit also ends the walk through data that contains itself.
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
    if (Array.isArray(value)) {
      for (const element of value) walk(element, depth + 1, inheritedKind);
      return;
    }
    const kind = mediaKind(value, inheritedKind);
    for (const [member, content] of Object.entries(value)) {
      const fixedKind = FIXED_KIND_FIELDS.get(member);
      // No owner is passed, so neither its hints nor its name can change the fixed kind, and the
      // reference has no label.
      if (fixedKind) add(content, undefined, fixedKind);
      else if (MEDIA_ASSET_ID_FIELDS.has(member)) add(content, value, kind);
      else if (ASSET_ID_LISTS.has(member) && Array.isArray(content)) {
        // The ids share the object that holds the list as their owner, and so its kind and label.
        for (const assetId of content) add(assetId, value, kind);
      } else walk(content, depth + 1, kindByMember(member) ?? kind);
    }
  }

  // Must come before the walk, so that the node's own asset leads the list and keeps the kind
  // found here.
  add(node.assetId, node.data, ownKind);
  walk(node.data, 0, ownKind);
  return [...references.values()];
}

/** The material the node shows now, never an earlier slot or an ancestor's; empty text when there is none. */
export function currentProjectMediaAssetId(node: MediaNode): string {
  // The sources are joined by `||` because assetIdOf gives empty text for a missing or blank id,
  // and the next one must then be asked. Of the slots only the current one is read.
  const data = dataOf(node);
  return (
    assetIdOf(data.slots?.[data.currentSlotIndex ?? 0]) ||
    assetIdOf(data) ||
    assetIdOf(node) ||
    data.assetViews?.map(assetIdOf).find(Boolean) ||
    ''
  );
}

/** What a clone of the node names as the source of its asset; none for an empty media node. */
export function cloneProjectMediaAssetSourceId(
  node: MediaNode,
  declaredAssetId?: unknown,
): string | undefined {
  if (typeof declaredAssetId === 'string' && declaredAssetId !== '') return declaredAssetId;
  const kind = mediaKindOf(node.type);
  const isMedia = kind === 'image' || kind === 'video' || kind === 'audio';
  // A file node isn't counted as media here, so it names itself even when it is empty.
  return isMedia && !hasLegacyMaterial(node) ? undefined : `node:${node.id}`;
}

/** What a person may upload into the node while it is empty. */
export function emptyMediaUploadKind(node: MediaNode): MediaKind | undefined {
  // Of the file nodes only a model takes an upload; the condition below turns all others away.
  if (isModelFileNode(node)) return 'file';
  const { catalog, media } = nodeKind(node.type) ?? {};
  return catalog?.acceptsFiles && media?.kind !== 'file' ? media?.kind : undefined;
}

export const isModelFileNode = (node: MediaNode): boolean =>
  node.type === 'file' && isModelFile(dataOf(node));

function kindByName(name: string): MediaKind | undefined {
  const dataUrl = DATA_URL.exec(name);
  // Tried before the extension, since a data URL needs none.
  if (dataUrl) return dataUrl[1]!.toLowerCase() as MediaKind;
  const extension = MEDIA_EXTENSION.exec(name);
  if (!extension) return undefined;
  // `b.MP4?c=d` fills the second group and is a video.
  return extension[1] ? 'image' : extension[2] ? 'video' : 'audio';
}

function kindByMember(member: string): MediaKind | undefined {
  if (FOREGROUND_RECIPES.has(member)) return 'file';
  // Stands before the video test, so `videoThumbnail` is an image.
  if (/assetViews|image|picture|thumbnail/i.test(member)) return 'image';
  if (/audio/i.test(member)) return 'audio';
  if (/video/i.test(member)) return 'video';
  return undefined;
}

function hasLegacyMaterial(node: MediaNode): boolean {
  // This key is enough by itself, without any address in the data.
  if (objectOf(node.meta).webAssetKey) return true;
  const data = dataOf(node);
  // Unlike currentProjectMediaAssetId, this looks at every slot and view: an address in an earlier
  // slot counts as material too.
  const holders: readonly JsonObject[] = [data, ...(data.slots ?? []), ...(data.assetViews ?? [])];
  return holders.some((holder) => MATERIAL_ADDRESSES.some((member) => isNonBlank(holder[member])));
}

/**
 * Trimming turns a blank id into empty text, which the callers pass over.
 */
function assetIdOf(holder: unknown): string {
  return textOf(objectOf(holder).assetId).trim();
}
