// The light exchange form of a whole project: every canvas, text and name, and its media by identity only. What comes from
// outside and what is about to leave pass the same checks here, so that every exported file can be imported.
import { setImmediate as pause } from 'node:timers/promises';
import { portableProjectDocument } from '../../../config/canvas-model/document/canonical-document.ts';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import { withCurrentIdentities } from '../../../config/canvas-model/document/node-identity.ts';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { validAssetId } from '../../../config/canvas-model/kinds/asset-fields.ts';
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import {
  hydratePortableConversations,
  type PortableChatSummary,
} from '../../../config/contracts/agents/portable-chat-summary.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { NODE_ID, PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { MAX_PROJECT_FILE_BYTES } from '../../../config/contracts/limits.ts';
import { isByAgent } from '../../../config/contracts/project-asset.ts';
import { utf8LengthExceeds } from '../../../config/contracts/values/utf8-length.ts';
import { isMissingAssetId, type MediaIdentityContext, mediaIdentityContext } from './media-identity.ts';
import { assetKind, portableMediaTree } from './portable-media-tree.ts';
import {
  type AssetDescriptors,
  describeMissing,
  type ProjectFileAssetDescriptor,
  portableNode,
} from './portable-nodes.ts';
import { portableValue } from './portable-values.ts';

export const PROJECT_FILE_FORMAT = 'fabrio-project';
export const PROJECT_FILE_VERSION = 1;
/**
 * One text may be as large as a whole project file; the limit on the finished file still applies
 * to everything together.
 */
export const MAX_TEXT_ASSET_BYTES = MAX_PROJECT_FILE_BYTES;
/**
 * With the dot and in lower case, so an extension has to be lowered before it is looked up.
 */
export const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  '.txt .md .markdown .json .csv .tsv .yaml .yml .xml .srt .ass .vtt .log'.split(' '),
);
export const DEFAULT_CANVAS_NAME = '画布1';

export interface PortableCanvas {
  canvasId: string;
  displayName: string;
  pinned: boolean;
  createdAt: number;
  document: CanvasDocument;
}

export interface PortablePluginDocument {
  nodeId: string;
  /** With "plugin:". */
  pluginId: string;
  key: string;
  value: unknown;
}

/**
 * What normalizing returns, for an import and an export alike. Fields that a draft may leave out,
 * such as chatSummaries, are filled in here.
 */
export interface PortableProjectFile {
  format: typeof PROJECT_FILE_FORMAT;
  version: typeof PROJECT_FILE_VERSION;
  createdAt: number;
  defaultCanvasId: string;
  activeCanvasId: string;
  defaultCanvas: JsonObject & { displayName: string };
  document: CanvasDocument;
  canvases: PortableCanvas[];
  assets: ProjectFileAssetDescriptor[];
  chatSummaries: PortableChatSummary[];
  pluginDocuments: PortablePluginDocument[];
}

/**
 * Holds for each list by itself: assets, canvases and plug-in values.
 */
const MAX_ENTRIES = 10000;
/**
 * Too long a name is cut to this length, while a plug-in key beyond MAX_KEY is refused: two cut
 * keys could become the same.
 */
const MAX_NAME = 120;
const MAX_KEY = 240;
const MAX_ID = 64;
const MAX_DESCRIPTION = 160;
const MAX_LABEL = 256;
/**
 * The byte order mark that some editors put before a text. JSON.parse does not accept it, so one
 * is taken off.
 */
const FIRST_CHARACTER = '\uFEFF';
/**
 * The number is the length at which each text is cut.
 */
const TEXT_FACTS = { mimeType: MAX_DESCRIPTION, sha256: 64, extension: MAX_DESCRIPTION };
const NUMBER_FACTS = ['size', 'width', 'height', 'duration', 'contentVersion'] as const;

/** Gives way to other work between canvases. */
export async function parseProjectFile(content: unknown): Promise<PortableProjectFile> {
  // Measured before parsing, so that an oversized text costs no parsing.
  if (!isNonEmptyText(content) || utf8LengthExceeds(content, MAX_PROJECT_FILE_BYTES)) {
    throw new Error('project_file_size_invalid');
  }
  let payload: unknown;
  try {
    payload = JSON.parse(content.startsWith(FIRST_CHARACTER) ? content.slice(1) : content);
  } catch (cause) {
    throw new Error('project_file_invalid', { cause });
  }
  const steps = normalizing(payload);
  // Each step runs the generator up to its next yield, and the pause lets waiting work of the
  // event loop run. An error thrown while normalizing comes out of next() and rejects the promise.
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    await pause();
  }
}

/** Takes a project file, the draft of one with the records of its assets, or a bare canvas of earlier versions. */
export function normalizeProjectFile(payload: unknown): PortableProjectFile {
  // The same steps without pauses, for callers that need the answer at once; the export is one.
  const steps = normalizing(payload);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Yields between canvases. */
function* normalizing(payload: unknown): Generator<void, PortableProjectFile> {
  if (!isObject(payload)) throw new Error('project_file_invalid');
  // A bare canvas has nodes and edges at the top and no format. Having any format, even a wrong
  // one, sends the payload to requireFormat.
  const isLegacy =
    payload.format === undefined && Array.isArray(payload.nodes) && Array.isArray(payload.edges);
  const file: JsonObject = isLegacy
    ? { document: withCurrentIdentities(payload), assets: [], canvases: [] }
    : payload;
  if (!isLegacy) requireFormat(file);
  const now = Date.now();
  const assets = requireEntries(file.assets, 'project_file_assets_invalid');
  const descriptors: AssetDescriptors = new Map();
  for (const asset of assets) {
    const descriptor = portableAsset(asset);
    // Descriptors are keyed by assetId, so a second one would silently replace the first.
    if (descriptors.has(descriptor.assetId)) throw new Error('project_file_asset_duplicate');
    descriptors.set(descriptor.assetId, descriptor);
  }
  // Built from the records as they came in, not from the descriptors: those no longer hold a url,
  // which is needed to recognize media by their place.
  const context = mediaIdentityContext(assets);
  // The descriptors are shared by all canvases and grow on the way, as each document adds assets
  // that it names and nobody has described.
  const document = portableDocument(file.document, descriptors, context);
  const canvases = yield* portableCanvases(file.canvases, descriptors, context, now);
  const chatSummaries = (file.chatSummaries ?? []) as PortableChatSummary[];
  // Called for the errors it can raise. Its result is dropped, and the summaries in the answer are
  // the array that came in.
  hydratePortableConversations(chatSummaries, { projectId: 'portable-validation', now });
  const documents = [document, ...canvases.map((canvas) => canvas.document)];
  // Needs all canvases, as a value can belong to a node on any of them, and must precede
  // dropUnused, as a value may be the only one to name a missing asset.
  const pluginDocuments = portablePluginDocuments(file.pluginDocuments, documents, descriptors, context);
  dropUnused(descriptors, documents, pluginDocuments);
  return {
    format: PROJECT_FILE_FORMAT,
    version: PROJECT_FILE_VERSION,
    createdAt: isFiniteNumber(file.createdAt) ? file.createdAt : now,
    ...requireActiveCanvas(file, canvases),
    defaultCanvas: requireDefaultCanvas(file.defaultCanvas),
    document,
    canvases,
    assets: [...descriptors.values()],
    chatSummaries,
    pluginDocuments,
  };
}

export function portableAsset(value: unknown): ProjectFileAssetDescriptor {
  if (!isObject(value) || !validAssetId(value.assetId)) throw new Error('project_file_asset_invalid');
  const kind = assetKind(value);
  const name = textOf(value.label) || textOf(value.name) || kind;
  // Built field by field, so places such as url or artifactPath stay behind. Status and
  // availability are fixed because no media come along. The label keeps the part after the last
  // slash or backslash: "/home/me/still.png" becomes "still.png".
  const descriptor: ProjectFileAssetDescriptor = {
    assetId: value.assetId,
    kind,
    label: name.split(/[/\\]/).at(-1)!.slice(0, MAX_LABEL),
    status: 'missing',
    available: false,
    ...(isByAgent(value) && { writtenByAgent: true }),
    ...(isTheirs({ type: 'file', data: value }) && { ofOthers: true }),
  };
  for (const [fact, length] of Object.entries(TEXT_FACTS)) {
    const text = value[fact];
    if (typeof text === 'string') Object.assign(descriptor, { [fact]: text.slice(0, length) });
  }
  // A negative or non-finite number is left out without an error, since these facts only describe
  // the asset.
  for (const fact of NUMBER_FACTS) {
    const number = value[fact];
    if (isFiniteNumber(number) && number >= 0) descriptor[fact] = number;
  }
  const { contentText } = value;
  // Content is optional, but once given it must pass every test below. An empty string counts as
  // given.
  if (contentText === undefined) return descriptor;
  const isText =
    kind === 'file' &&
    typeof contentText === 'string' &&
    !utf8LengthExceeds(contentText, MAX_TEXT_ASSET_BYTES) &&
    !contentText.includes('\0') &&
    TEXT_EXTENSIONS.has(textOf(value.extension).toLowerCase());
  if (!isText) throw new Error('project_file_text_asset_invalid');
  return { ...descriptor, contentText };
}

/** Adds the assets that the document names and nobody has described yet. */
export function portableDocument(
  value: unknown,
  descriptors: AssetDescriptors,
  context: MediaIdentityContext = mediaIdentityContext([...descriptors.values()]),
): CanvasDocument {
  if (!isObject(value) || !Array.isArray(value.nodes) || !Array.isArray(value.edges)) {
    throw new Error('project_file_document_invalid');
  }
  // Nodes go a way of their own, because they can add descriptors; the rest of the document is
  // only made portable as plain values.
  const { nodes, ...rest } = value;
  const document = portableProjectDocument({
    ...(portableValue(rest) as JsonObject),
    nodes: (nodes as unknown[]).map((node) => portableNode(node, descriptors, context)),
  });
  // Fills whatever is falsy, not only what is absent: a version of 0 becomes 10. The defaults must
  // be in place before the checks below.
  document.settings ||= {};
  document.viewport ||= { x: 0, y: 0, zoom: 1 };
  document.title ||= '';
  document.version ||= 10;
  document.lastModified ||= Date.now();
  // Place and size are read from the nodes as they came in, and one bad node refuses the whole
  // document.
  if (!isViewport(document.viewport) || !(nodes as unknown[]).every(hasPlace)) {
    throw new Error('project_file_document_geometry_invalid');
  }
  // Comes last, when the defaults are filled in and the media replaced, so it judges the document
  // that is returned.
  requireDocument(document);
  return document;
}

/**
 * Any finite x and y will do, negative ones too, but a zoom of 0 or less is refused.
 */
export function isViewport(value: unknown): value is { x: number; y: number; zoom: number } {
  return (
    isObject(value) &&
    isFiniteNumber(value.x) &&
    isFiniteNumber(value.y) &&
    isFiniteNumber(value.zoom) &&
    value.zoom > 0
  );
}

/** The media that a plug-in's value names, as those of a file on the canvas. */
export const pluginValueReferences = (value: unknown) =>
  collectProjectMediaReferences({ type: 'file', data: value });

function requireFormat({ format, version }: JsonObject): void {
  // Asked before the version, so that a foreign JSON file is called invalid and not a project of
  // an unsupported version.
  if (format !== PROJECT_FILE_FORMAT) throw new Error('project_file_invalid');
  if (version !== PROJECT_FILE_VERSION) throw new Error('project_file_version_unsupported');
}

function requireEntries(value: unknown, code: string): unknown[] {
  // An absent list fails as well; a caller for whom it is optional passes an empty one instead.
  if (!Array.isArray(value) || value.length > MAX_ENTRIES) throw new Error(code);
  return value;
}

/**
 * The position may be anywhere, but width and height must be above 0: a node of 200 by 0 has no
 * place.
 */
function hasPlace(node: unknown): boolean {
  const { position, size } = objectOf(node);
  const { width, height } = objectOf(size);
  return (
    isObject(position) &&
    isFiniteNumber(position.x) &&
    isFiniteNumber(position.y) &&
    isFiniteNumber(width) &&
    isFiniteNumber(height) &&
    width > 0 &&
    height > 0
  );
}

function* portableCanvases(
  value: unknown,
  descriptors: AssetDescriptors,
  context: MediaIdentityContext,
  now: number,
): Generator<void, PortableCanvas[]> {
  const taken = new Set<string>();
  const canvases: PortableCanvas[] = [];
  for (const entry of requireEntries(value, 'project_file_canvases_invalid')) {
    // Yields before the work on each canvas, so three canvases give three pauses and none gives no
    // pause.
    yield;
    const { canvasId, displayName, pinned, createdAt, document } = objectOf(entry);
    // Ids have to be unique among the listed canvases, since activeCanvasId picks one by its id.
    const isValid = typeof canvasId === 'string' && PROJECT_ID.test(canvasId) && !taken.has(canvasId);
    if (!isValid || !isNonBlank(displayName)) throw new Error('project_file_canvas_invalid');
    taken.add(canvasId);
    canvases.push({
      canvasId,
      displayName: displayName.slice(0, MAX_NAME),
      pinned: pinned === true,
      createdAt: isFiniteNumber(createdAt) ? createdAt : now,
      document: portableDocument(document, descriptors, context),
    });
  }
  return canvases;
}

function portablePluginDocuments(
  value: unknown,
  documents: readonly CanvasDocument[],
  descriptors: AssetDescriptors,
  context: MediaIdentityContext,
): PortablePluginDocument[] {
  // Grouped, because the same node id may occur on several canvases.
  const nodes = Map.groupBy(
    documents.flatMap((document) => document.nodes),
    ({ id }) => id,
  );
  const taken = new Set<string>();
  return requireEntries(value ?? [], 'project_file_plugin_documents_invalid').map((entry) => {
    const { nodeId, pluginId, key, value: stored } = objectOf(entry);
    const shown = typeof nodeId === 'string' && NODE_ID.test(nodeId) ? nodes.get(nodeId) : undefined;
    // The last node with the id decides whether the value belongs, in line with the Map that the
    // export builds from the same order.
    const node = shown?.at(-1);
    const isValid =
      node &&
      isPluginFile(node) &&
      pluginId === `plugin:${node.data.pluginId}` &&
      isNonEmptyText(key) &&
      isTextUpTo(key, MAX_KEY) &&
      !taken.has(`${nodeId}:${key}`);
    if (!isValid) throw new Error('project_file_plugin_document_invalid');
    // A node has one value for each key, so a second entry with the same pair is refused above.
    taken.add(`${node.id}:${key}`);
    const place = { identity: `${node.id}:${key}`, fallbackKind: 'file', depth: 0 } as const;
    // JSON leaves out a field that is undefined, so a value with nothing left becomes null and
    // keeps its entry whole.
    const portable = portableMediaTree(stored, place, context) ?? null;
    const missing = describeMissing(pluginValueReferences(portable), descriptors);
    // All nodes with this id are marked, not just the one that was checked, as the value belongs
    // to the id.
    if (missing.length > 0) markMissing(shown!, missing);
    return { nodeId: node.id, pluginId, key, value: portable };
  });
}

function markMissing(nodes: readonly CanvasNode[], missing: readonly string[]): void {
  for (const { data } of nodes) {
    // Adds to the ids already there without doubling them: ['a'] and ['a', 'b'] give ['a', 'b'].
    // The data are changed in place, so the marks appear in the documents that are about to be
    // returned.
    const assetMissingIds = [...new Set([...listOf(data.assetMissingIds), ...missing])];
    Object.assign(data, { assetMissing: true, available: false, assetMissingIds });
  }
}

/** An id made up for lost media says nothing once nobody shows them. */
function dropUnused(
  descriptors: AssetDescriptors,
  documents: readonly CanvasDocument[],
  pluginDocuments: readonly PortablePluginDocument[],
): void {
  // The same two sources that the export looks through: nodes of every canvas and plug-in values.
  const references = [
    ...documents.flatMap(({ nodes }) => nodes.flatMap(collectProjectMediaReferences)),
    ...pluginDocuments.flatMap(({ value }) => pluginValueReferences(value)),
  ];
  const used = new Set(references.map(({ assetId }) => assetId));
  for (const assetId of descriptors.keys()) {
    // Only made-up ids go. An asset that was really described stays even if nothing names it, as
    // an independent one may. A Map allows the current key to be deleted while its keys are
    // walked.
    if (isMissingAssetId(assetId) && !used.has(assetId)) descriptors.delete(assetId);
  }
}

function requireActiveCanvas(file: JsonObject, canvases: readonly PortableCanvas[]) {
  const defaultCanvasId = textOf(file.defaultCanvasId).slice(0, MAX_ID);
  const activeCanvasId = textOf(file.activeCanvasId).slice(0, MAX_ID);
  // An empty active id is accepted and means that none was named. With default "p1" and one canvas
  // "c2", "c3" throws.
  const known = ['', defaultCanvasId, ...canvases.map(({ canvasId }) => canvasId)];
  if ((defaultCanvasId && !PROJECT_ID.test(defaultCanvasId)) || !known.includes(activeCanvasId)) {
    throw new Error('project_file_active_canvas_invalid');
  }
  return { defaultCanvasId, activeCanvasId };
}

function requireDefaultCanvas(value: unknown): PortableProjectFile['defaultCanvas'] {
  // The record loses its canvasId, as defaultCanvasId already names this canvas; its other fields
  // are kept. An absent record gets the default name, but one with a blank name is refused.
  const { canvasId: _, ...record } = objectOf(portableValue(value ?? { displayName: DEFAULT_CANVAS_NAME }));
  const { displayName } = record;
  if (!isNonBlank(displayName)) throw new Error('project_file_default_canvas_invalid');
  return { ...record, displayName: displayName.slice(0, MAX_NAME) };
}
