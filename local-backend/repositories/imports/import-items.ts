// Checks the items of an import one by one, before anything is written, and settles what becomes of each: which content,
// under which id, in which node.
import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { basename, extname, isAbsolute, join } from 'node:path';
import { isModelFileNode } from '../../../config/canvas-model/kinds/media-references.ts';
import { replaceableEmptyMediaNode } from '../../../config/canvas-model/kinds/replaceable-media-node.ts';
import type { AssetImportItem, ImportKind } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isNodeId } from '../../../config/contracts/identifiers.ts';
import {
  isAbsentOr,
  isBoolean,
  isObject,
  isText,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { isPlace } from '../../../config/contracts/values/place.ts';
import { MAX_IMPORTED_ASSET_BYTES, MIME_BY_EXTENSION } from '../../assets/media-types.ts';
import { validateOwnedModel } from '../../assets/owned-model.ts';
import { type FileIdentity, hashFile, identifyMediaFile } from '../../files/file-identity.ts';
import { contentKey, newAssetId, readAssetRow, reusableAssetByContent } from '../assets/asset-rows.ts';
import { usableArtifact } from '../assets/own-files.ts';
import { isGeneratedAudioReplacement } from '../generations/generated-output-basis.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { isPreservedOutput, requireRecoverableAudio } from './recovered-audio.ts';
import {
  isBrowserDownload,
  type StagedContent,
  type StagedContents,
  sharesContent,
} from './staged-content.ts';

/**
 * An item with all decisions taken: the later steps store, record and place from these fields
 * without deciding again.
 */
export interface CheckedItem {
  item: AssetImportItem;
  metadata: JsonObject;
  label: string;
  /** What the caller or the file itself says it is. */
  mimeType?: string;
  /**
   * Digest and size of the content, either hashed or confirmed against a stored asset; both end up
   * in the asset record.
   */
  identity: FileIdentity;
  staged?: StagedContent;
  /**
   * The settled id, which can differ from item.assetId when stored content or an earlier item of
   * the batch is reused.
   */
  assetId: string;
  /** Where the project keeps the content. */
  target: string;
  /** Whether the content has to be stored for this item. */
  isNew: boolean;
  /** The node that showed the same content before. */
  cloneOf?: string;
  /** The node of the canvas that takes the media in. */
  replaced?: CanvasNode;
}

/**
 * After the prefix come 1 to 114 characters, the first a letter or digit, so an id is at most 120
 * long. Colons are allowed here, which is why newTarget rewrites them for the file name.
 */
const ASSET_ID = /^asset:[a-zA-Z0-9][a-zA-Z0-9:_-]{0,113}$/;
/**
 * The keys double as the list of valid kinds in isItem. Undefined for file means that its ending
 * is not restricted.
 */
const EXTENSIONS: Readonly<Record<ImportKind, readonly string[] | undefined>> = {
  video: ['.mp4', '.webm', '.mov', '.mkv'],
  image: ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.avif', '.bmp'],
  audio: ['.mp3', '.wav', '.m4a', '.ogg', '.flac'],
  file: undefined,
};

/** As what a project takes its own file in again: by its ending, which decides what is accepted as a picture, film or sound. */
export function importKindOf(kind: unknown, path: string): ImportKind {
  // 'clip' counts as video. So 'clip' with a.MP4 gives video, while 'image' with a.tiff falls back
  // to file, as does an unknown kind.
  const media = (['image', 'video', 'audio'] as const).find(
    (each) => each === (kind === 'clip' ? 'video' : kind),
  );
  return media && EXTENSIONS[media]?.includes(extname(path).toLowerCase()) ? media : 'file';
}

export interface ImportTarget {
  /**
   * The canvas before the batch; nodes of earlier items are not added, so the checks get those
   * through a separate list.
   */
  nodes: ReadonlyMap<string, CanvasNode>;
  staged: StagedContents;
  /** A clip editor's library takes the media in. */
  hasLibrary: boolean;
}

/**
 * Goes through the items in order, since each may build on the ones before it: as source node, as
 * holder of the same content, or as a name already taken. The first bad item throws and ends the
 * whole check.
 */
export function checkImportItems(store: ProjectStore, items: unknown[], target: ImportTarget): CheckedItem[] {
  const checked: CheckedItem[] = [];
  const byContent = new Map<string, CheckedItem>();
  for (const given of items) {
    const item = requireItem(given, target, checked);
    // Existence and size are checked before identityOf, so a missing or oversized file is refused
    // without being hashed.
    const content = requireContent(store, item, target);
    const replaced = requireNode(store, item, target, checked);
    const identity = identityOf(store, item, content.staged);
    const key = contentKey(identity.sha256, identity.size);
    if (!key) throw new Error('asset_import_identity_invalid');
    // Items that share content meet under digest and size alone. The others get their own asset or
    // node id added, so equal bytes for nodes n1 and n2 are stored twice.
    const dedupeKey = sharesContent(item) ? key : `${key}:${item.assetId ?? item.nodeId}`;
    const reused = usableAsset(store, item, identity);
    // A stored asset goes before an earlier item of the batch. With new shared content on n1, n2
    // and n3, the first is new; the other two take its assetId and target, have isNew false and
    // name n1 in cloneOf.
    const earlier = reused ? undefined : byContent.get(dedupeKey);
    // The caller's own id comes third: it is used only when the content is not there yet, and an
    // id is made up only when none was given.
    const assetId = String(reused?.assetId ?? earlier?.assetId ?? item.assetId ?? newAssetId());
    const isNew = !reused && !earlier;
    const result: CheckedItem = {
      item,
      metadata: objectOf(item.metadata),
      label: item.label?.trim() || nameOf(item.sourcePath, content.staged),
      mimeType: content.mimeType ?? item.mimeType,
      identity,
      staged: content.staged,
      assetId,
      target: isNew
        ? newTarget(store, assetId, content.extension, identity, checked)
        : String(reused?.artifactPath ?? earlier!.target),
      isNew,
      cloneOf: (reused?.promotedNodeId ?? reused?.sourceNodeId ?? earlier?.item.nodeId) as string | undefined,
      replaced,
    };
    checked.push(result);
    // The first item under a key stays, so later ones refer to the one that stores the content and
    // not to one that merely reuses it.
    if (!byContent.has(dedupeKey)) byContent.set(dedupeKey, result);
  }
  return checked;
}

function requireItem(
  given: unknown,
  { nodes, hasLibrary }: ImportTarget,
  earlier: CheckedItem[],
): AssetImportItem {
  if (!isItem(given)) throw new Error('asset_import_invalid');
  const { attachOnly, metadata, sourceNodeId } = given;
  if (!isAbsentOr(attachOnly, isBoolean)) throw new Error('asset_import_attachment_invalid');
  // Attaching only records an asset beside the canvas, so it cannot be combined with filling a
  // node, binding a clip, deriving from a source or entering a library.
  if (attachOnly && (given.replaceEmptyNode || given.bindGeneratedClip || sourceNodeId || hasLibrary)) {
    throw new Error('asset_import_attachment_invalid');
  }
  if (!isAbsentOr(metadata, isObject)) throw new Error('asset_import_metadata_invalid');
  // A source may be on the canvas or come from an earlier item of the same batch, so a source has
  // to stand before what derives from it. Items that are only attached do not count.
  const isKnown = (id: string) =>
    nodes.has(id) || earlier.some(({ item }) => item.nodeId === id && !item.attachOnly);
  if (sourceNodeId !== undefined && !(isNodeId(sourceNodeId) && isKnown(sourceNodeId))) {
    throw new Error('asset_import_source_node_invalid');
  }
  return given;
}

/**
 * Checks shapes only; whether nodes and files exist is found out later. Object.hasOwn keeps
 * inherited names such as 'toString' from passing as a kind, and a relative sourcePath is refused.
 */
function isItem(value: unknown): value is AssetImportItem {
  if (!isObject(value)) return false;
  const { kind, assetId, nodeId, sourcePath, position, forceCopy, label } = value;
  return (
    typeof kind === 'string' &&
    Object.hasOwn(EXTENSIONS, kind) &&
    isAbsentOr(assetId, isAssetId) &&
    isNodeId(nodeId) &&
    typeof sourcePath === 'string' &&
    isAbsolute(sourcePath) &&
    isAbsentOr(position, isPlace) &&
    isAbsentOr(forceCopy, isBoolean) &&
    isAbsentOr(label, isText)
  );
}

/**
 * The type test has to come first, because a regular expression turns its argument into text: an
 * array holding one valid id would match.
 */
const isAssetId = (value: unknown): value is string => typeof value === 'string' && ASSET_ID.test(value);

/**
 * What was found out about the file: mimeType is set only when a picture's content contradicts its
 * ending, and otherwise the caller's type is used.
 */
interface Content {
  extension: string;
  mimeType?: string;
  staged?: StagedContent;
}

/**
 * With a staged extension the last ending is exchanged, so photo.tmp staged as .png is called
 * photo.png; otherwise the file name stays as it is.
 */
const nameOf = (path: string, staged: StagedContent | undefined): string =>
  staged?.extension ? basename(path, extname(path)) + staged.extension : basename(path);

/** The file itself: there, of a size and a type that the project takes. */
function requireContent(
  store: ProjectStore,
  item: AssetImportItem,
  { nodes, staged }: ImportTarget,
): Content {
  // Size and type are read from the staged copy when there is one, so the original need not exist
  // any more.
  const copy = staged.get(item.sourcePath);
  const path = copy?.path ?? item.sourcePath;
  if (!existsSync(path)) throw new Error('asset_import_source_missing');
  const found = statSync(path);
  // The upper limit does not apply to browser downloads, but these too must be a regular file of
  // at least one byte.
  const isTooLarge = found.size > MAX_IMPORTED_ASSET_BYTES && !isBrowserDownload(item, store.projectsRoot);
  if (!found.isFile() || found.size < 1 || isTooLarge) throw new Error('asset_import_size_invalid');

  let extension = copy?.extension ?? extname(item.sourcePath).toLowerCase();
  let mimeType: string | undefined;
  // For pictures the content decides over the ending: a PNG named photo.jpg goes on with the
  // identified extension and type. An ending that already agrees is kept, so .jpeg does not turn
  // into .jpg.
  const actual = item.kind === 'image' ? identifyMediaFile(path, 'image') : undefined;
  if (actual?.kind === 'image' && actual.mimeType !== MIME_BY_EXTENSION.get(extension)) {
    ({ extension, mimeType } = actual);
  }
  // Tested after the correction above, so a picture with a wrong ending can still be accepted.
  // Kind file has no list and passes.
  const isAccepted = EXTENSIONS[item.kind]?.includes(extension) ?? true;
  if (!isAccepted) throw new Error('asset_import_extension_invalid');
  // The source is looked up on the canvas before the batch; the recovery check gets undefined when
  // the item names none or names one from this batch.
  if (item.kind === 'audio' && !item.attachOnly && isPreservedOutput(objectOf(item.metadata))) {
    requireRecoverableAudio(item, item.sourceNodeId === undefined ? undefined : nodes.get(item.sourceNodeId));
  }
  const node = nodes.get(item.nodeId);
  // A model node being filled takes only .glb or .gltf, and the content is validated too; a file
  // for any other node skips this.
  if (item.replaceEmptyNode === true && item.kind === 'file' && node && isModelFileNode(node)) {
    if (extension !== '.glb' && extension !== '.gltf') throw new Error('asset_import_extension_invalid');
    validateOwnedModel(path, extension);
  }
  return { extension, mimeType, staged: copy };
}

/** The node of the canvas that the item fills, if any; a node that shows something is never written over. */
function requireNode(
  store: ProjectStore,
  item: AssetImportItem & { generatedOutputBasis?: unknown },
  { nodes }: ImportTarget,
  earlier: CheckedItem[],
): CanvasNode | undefined {
  // There are three grounds for writing to an existing node: binding a generated clip to its own
  // card, filling a replaceable empty node, or replacing a card's own generated sound. Without one
  // of them an occupied id is refused.
  const { nodeId, sourceNodeId, bindGeneratedClip, replaceEmptyNode, kind } = item;
  const node = nodes.get(nodeId);
  const isOwnResult = sourceNodeId === nodeId;
  const isClip = bindGeneratedClip === true && kind === 'video' && node?.type === 'clip' && isOwnResult;
  // Only leaving the member out avoids this test; an explicit false is refused as well, and
  // replaceEmptyNode below is treated the same way.
  if (bindGeneratedClip !== undefined && !isClip) throw new Error('asset_import_clip_binding_invalid');
  if (!(replaceEmptyNode === undefined || replaceEmptyNode === true))
    throw new Error('asset_import_replace_invalid');
  // Nobody but the guard of generated outputs can make a basis vouch for a node.
  const isOwnSound =
    item.generatedOutputBasis !== undefined &&
    kind === 'audio' &&
    isOwnResult &&
    node !== undefined &&
    isGeneratedAudioReplacement(store, item.generatedOutputBasis, node);
  if (item.generatedOutputBasis !== undefined && !isOwnSound) {
    throw new Error('generated_output_basis_invalid');
  }
  // A card that is its own source is asked about as one that generates, which
  // replaceableEmptyMediaNode takes into account.
  const isFillable =
    node && replaceEmptyNode && replaceableEmptyMediaNode(node, kind, { generates: isOwnResult });
  if (node && !isClip && !isFillable && !isOwnSound) throw new Error('asset_import_identity_exists');
  if (!node && replaceEmptyNode) throw new Error('asset_import_replace_target_missing');
  // Two items cannot name one node, even when the earlier one is only attached; the canvas map
  // does not show this, since it stays as it was before the batch.
  if (earlier.some((other) => other.item.nodeId === nodeId)) throw new Error('asset_import_identity_exists');
  return node;
}

/** A digest that the caller gives spares reading a file that the project has already; what is stored was hashed here. */
function identityOf(
  store: ProjectStore,
  item: AssetImportItem,
  staged: StagedContent | undefined,
): FileIdentity {
  const { sha256, byteSize } = item;
  const given = contentKey(sha256, byteSize) ? { sha256: sha256!.toLowerCase(), size: byteSize! } : undefined;
  // The given digest is taken unread only if there is no staged copy, the size on disk agrees and
  // a usable asset holds that content. Otherwise the staged identity or a fresh hash counts.
  if (given && !staged && statSync(item.sourcePath).size === given.size && usableAsset(store, item, given))
    return given;
  const actual = staged ?? hashFile(item.sourcePath);
  // A caller that gave a digest gets an error when the content is something else, so a file
  // changed in the meantime does not come in under the old identity.
  if (given && contentKey(given.sha256, given.size) !== contentKey(actual.sha256, actual.size)) {
    throw new Error('asset_import_identity_invalid');
  }
  return { sha256: actual.sha256, size: actual.size };
}

/** One whose file is gone is of no use to a new node: then the content is stored again. */
function usableAsset(
  store: ProjectStore,
  item: AssetImportItem,
  { sha256, size }: FileIdentity,
): JsonObject | undefined {
  if (item.forceCopy) return undefined;
  const { db } = store.image;
  // Shared content is searched by digest and size. Otherwise only the asset with the item's own id
  // can be reused, and without an id there is none.
  const asset = sharesContent(item)
    ? reusableAssetByContent(db, sha256, size)
    : item.assetId && readAssetRow(db, item.assetId);
  // The row found by id may hold other content, so digest and size are compared again; a
  // tombstoned asset is not brought back this way.
  const isSame =
    asset && !asset.tombstoned && contentKey(asset.sha256, Number(asset.size)) === contentKey(sha256, size);
  return isSame && usableArtifact(store, asset.artifactPath, size) ? asset : undefined;
}

function newTarget(
  store: ProjectStore,
  assetId: string,
  extension: string,
  identity: FileIdentity,
  earlier: CheckedItem[],
): string {
  // Characters outside letters, digits, underscore and hyphen become underscores: asset:clip:1
  // gives asset_clip_1. Different ids can meet in one name, as asset:a:b and asset:a_b do.
  const name = assetId.replaceAll(/[^a-zA-Z0-9_-]/g, '_');
  const target = join(store.assetDirectory, `${name}${extension}`);
  // Paths are compared besides ids because of such meetings: files of earlier items are not on
  // disk yet, so only this list shows that a name is promised.
  const isTaken =
    earlier.some((other) => other.assetId === assetId || other.target === target) ||
    readAssetRow(store.image.db, assetId) !== undefined;
  if (isTaken) throw new Error('asset_import_identity_exists');
  // An import that died halfway left its file without a record. The same result must still be able to come in.
  const isFree = !existsSync(`${target}.tmp`) && (!existsSync(target) || holdsContent(target, identity));
  // A leftover .tmp or a file with other content is left alone, and the new content gets a random
  // suffix instead; the asset id stays the same.
  return isFree ? target : join(store.assetDirectory, `${name}-${randomUUID()}${extension}`);
}

/**
 * The size is compared first, so a file of another length is ruled out without being read.
 */
function holdsContent(path: string, { sha256, size }: FileIdentity): boolean {
  const found = statSync(path);
  return found.isFile() && found.size === size && hashFile(path).sha256 === sha256;
}
