// A stored project as a project file. Reads and never writes.

import { lstatSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { extname, resolve } from 'node:path';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import { defaultNodeSize } from '../../../config/canvas-model/kinds/kinds.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import {
  MAX_PORTABLE_CHAT_CONVERSATIONS,
  summarizePortableConversations,
} from '../../../config/contracts/agents/portable-chat-summary.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isWholeNumber, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { MAX_PROJECT_FILE_BYTES } from '../../../config/contracts/limits.ts';
import type { ProjectFileExport } from '../../../config/contracts/project-answers.ts';
import { isInside, passesLink } from '../../files/contained-path.ts';
import { unlessDamaged } from '../agents/conversation-checkpoints.ts';
import { readModels } from '../assets/asset-views.ts';
import { type CanvasDirectoryIndex, indexPath } from '../canvases/canvas-directory.ts';
import { soundIndex } from '../canvases/canvas-directory-repair.ts';
import { currentCanvasId, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { readMeta } from '../database/meta-table.ts';
import { OTHER_WRITERS, signedFile } from '../projects/own-signature.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { nameInFiles } from './name-in-files.ts';
import {
  DEFAULT_CANVAS_NAME,
  isViewport,
  MAX_TEXT_ASSET_BYTES,
  normalizeProjectFile,
  PROJECT_FILE_FORMAT,
  PROJECT_FILE_VERSION,
  pluginValueReferences,
  TEXT_EXTENSIONS,
} from './project-file-codec.ts';

export interface ProjectExportOptions {
  /** The revision that the caller last saw. */
  expectedRevision?: unknown;
  /**
   * Left undefined, the canvas that the database shows counts as the active one. Any other value
   * is turned into a string and must name the default canvas or one in the index.
   */
  activeCanvasId?: unknown;
  /** Of the active canvas. */
  viewport?: unknown;
}

/** What plug-ins keep of their runs and their view, and can make again. */
const PASSING_KEY = /checkpoint|runtime|session|receipt|cache|history|preview/i;
const EXPORTED_KINDS: readonly unknown[] = ['image', 'video', 'audio', 'file'];

/**
 * Collects canvases, plug-in values, assets and chats from the store, then hands the draft to
 * normalizeProjectFile, the same check that an import passes. A bad part throws, so a caller gets
 * either a complete file or an error code.
 */
export function exportProjectFile(
  store: ProjectStore,
  options: ProjectExportOptions = {},
): ProjectFileExport {
  const { projectId } = store;
  const { revision, document: activeInDatabase } = requireSnapshot(store);
  const { expectedRevision, viewport } = options;
  // Strict comparison: a revision sent as the text "7" conflicts with the number 7. Without an
  // expected revision, whatever is stored now is exported.
  if (expectedRevision !== undefined && expectedRevision !== revision) {
    throw new Error('project_file_revision_conflict');
  }
  // Has to precede soundIndex, so that a link or an oversized file ends the export before the
  // index is put to use.
  requirePlainIndex(store);
  const index = soundIndex(store);
  const activeCanvasId = requireActiveCanvas(store, index, revision, options.activeCanvasId);
  if (viewport !== undefined && !isViewport(viewport)) throw new Error('project_file_viewport_invalid');

  // Only the active canvas takes the caller's viewport, and only its three numbers. The spread
  // makes a new document, so the one from the store keeps its own viewport.
  const documentOf = (canvasId: string): CanvasDocument => {
    const document = soundCanvas(scopedCanvasStore(store, canvasId));
    if (canvasId !== activeCanvasId || viewport === undefined) return document;
    const { x, y, zoom } = viewport;
    return { ...document, viewport: { x, y, zoom } };
  };
  const canvases = index.canvases.map(({ canvasId, displayName, pinned, createdAt }) => {
    // The id is tested before documentOf opens a store scoped to it.
    if (!PROJECT_ID.test(canvasId)) throw new Error('project_file_canvas_invalid');
    // The codec refuses a blank name, so a canvas with an empty one goes out under its id.
    const entry = { canvasId, displayName: displayName || canvasId, pinned: pinned === true, createdAt };
    return { ...entry, document: documentOf(canvasId) };
  });
  const document = documentOf(projectId);
  // The default canvas comes first and the others follow in index order. If two canvases share a
  // node id, the Map below keeps the later node, which is also the one the codec judges plug-in
  // values by.
  const nodes = [document, ...canvases.map((canvas) => canvas.document)].flatMap((canvas) => canvas.nodes);
  const pluginDocuments = pluginDocumentsOf(store, new Map(nodes.map((node) => [node.id, node])));
  const references = [
    ...nodes.flatMap(collectProjectMediaReferences),
    ...pluginDocuments.flatMap(({ value }) => pluginValueReferences(value)),
  ];
  // Used twice: to choose which assets go out, and further down to find texts that go out although
  // nothing names them.
  const referenced = new Set(references.map(({ assetId }) => assetId));
  const { conversations, omittedChatCount, unreadableChatCount } = exportedConversations(store);
  const file = normalizeProjectFile({
    format: PROJECT_FILE_FORMAT,
    version: PROJECT_FILE_VERSION,
    createdAt: Date.now(),
    defaultCanvasId: projectId,
    activeCanvasId,
    defaultCanvas: index.defaultCanvas ?? { displayName: DEFAULT_CANVAS_NAME },
    document,
    canvases,
    assets: exportedAssets(store, referenced),
    chatSummaries: summarizePortableConversations(conversations),
    pluginDocuments,
  });
  // The signature is made over the finished JSON text, so nothing in the file may change after
  // this line.
  const content = signedFile(readMeta(store.image.db, OTHER_WRITERS), JSON.stringify(file));
  // Counted after signing and in bytes, since the limit is in bytes: "画布1" has 3 characters but
  // takes 7 bytes in UTF-8.
  const bytes = Buffer.byteLength(content);
  // These got in by their 'independent' lifecycle alone. Their labels are returned, because the
  // canvases give no hint that the contents travel along.
  const unseen = file.assets.filter(
    ({ assetId, contentText }) => contentText !== undefined && !referenced.has(assetId),
  );
  if (bytes > MAX_PROJECT_FILE_BYTES) throw new Error('project_file_size_invalid');
  // Media contents are not in the file, so an asset without contentText counts as missing: two
  // images and one embedded text give 2. An empty text file has '' and does not count. The
  // optional fields are left out rather than sent as false or 0.
  return {
    ok: true,
    projectId,
    revision,
    fileName: `${nameInFiles(activeInDatabase.title, 'Fabrio工程')}.fbos`,
    content,
    bytes,
    missingAssetCount: file.assets.filter(({ contentText }) => contentText === undefined).length,
    ...(file.chatSummaries.some(({ inputs }) => inputs.length > 0) && { holdsChats: true }),
    ...(unseen.length > 0 && { unseenTexts: unseen.map(({ label }) => label) }),
    ...(omittedChatCount > 0 && { omittedChatCount }),
    ...(unreadableChatCount > 0 && { unreadableChatCount }),
  };
}

/** The list of canvases lies beside the database, where a link could lead elsewhere. */
function requirePlainIndex({ projectsRoot, projectId }: ProjectStore): void {
  // lstat looks at the link itself, so a link is not a plain file and is refused even if its
  // target is one. An index that does not exist yet passes.
  const found = lstatSync(indexPath(projectsRoot, projectId), { throwIfNoEntry: false });
  if (found && (!found.isFile() || found.size > MAX_PROJECT_FILE_BYTES)) {
    throw new Error('project_file_source_invalid');
  }
}

/** While a switch between canvases is under way, only the canvas that the database shows can be exported as the active one. */
function requireActiveCanvas(
  store: ProjectStore,
  index: CanvasDirectoryIndex,
  revision: number,
  wanted: unknown,
): string {
  const current = currentCanvasId(store);
  // Two ways to tell that a switch is unfinished. If identity is required, it lasts until the
  // database shows the canvas that the index names, whatever the revision. Otherwise revisions
  // decide: with transitionRevision 8, revision 8 is still pending and 9 is not.
  const { transitionRevision, transitionIdentityRequired, currentCanvasId: next } = index;
  const isPending =
    isWholeNumber(transitionRevision) &&
    (transitionIdentityRequired ? next !== current : revision <= transitionRevision);
  const active = wanted === undefined ? current : String(wanted);
  if (active !== current && isPending) throw new Error('project_file_canvas_transition_pending');
  // The default canvas goes by the project id and needs no entry in the list. The current canvas
  // is checked too, even when the caller asked for none.
  const isListed = active === store.projectId || index.canvases.some(({ canvasId }) => canvasId === active);
  if (!isListed) throw new Error('canvas_not_found');
  return active;
}

/** With a place and a size for nodes that earlier versions stored without. */
function soundCanvas(view: ProjectStore): CanvasDocument {
  const { document } = requireSnapshot(view);
  const nodes = document.nodes.map((node) =>
    node.size ? node : { ...node, size: { ...defaultNodeSize(node.type) } },
  );
  // Each node filled in above gets its own size object through the spread, so no two of them share
  // one. The nodes that already have a size pass unchanged.
  return settledCanvas({ ...document, nodes });
}

/** A value whose node is gone would keep the whole project from being exported. */
function pluginDocumentsOf(store: ProjectStore, nodes: ReadonlyMap<string, CanvasDocument['nodes'][number]>) {
  // The plug-in's id is stored once per node in the scopes table, hence the join. The fixed order
  // gives the same list for the same data.
  return store.image.db
    .all<{ nodeId: string; pluginId: string; key: string; value: string }>(
      `SELECT node_id AS nodeId, plugin_id AS pluginId, storage_key AS key, value_json AS value
       FROM plugin_node_storage_entries JOIN plugin_node_storage_scopes USING (node_id)
       ORDER BY node_id, storage_key`,
    )
    .filter(({ nodeId, pluginId, key }) => {
      // The codec throws for a value whose node is absent or belongs to another plug-in, so such
      // rows are dropped here, before their JSON is parsed. PASSING_KEY matches anywhere in a key
      // and in either case: "lastSessionId" is left out.
      const node = nodes.get(nodeId);
      return !PASSING_KEY.test(key) && isPluginFile(node) && node?.data.pluginId === pluginId;
    })
    .map(({ nodeId, pluginId, key, value }) => ({
      nodeId,
      pluginId: `plugin:${pluginId}`,
      key,
      value: JSON.parse(value) as unknown,
    }));
}

function exportedAssets(store: ProjectStore, referenced: ReadonlySet<string>): JsonObject[] {
  // The key in the read model stands in for an assetId that the record lacks. Deleted assets and
  // other kinds are dropped; the rest need a reference or an independent life. Text content is
  // laid over the record last, so its lower-case extension wins.
  return Object.entries(readModels(store).assets)
    .map(([assetId, asset]) => ({ ...asset, assetId: asset.assetId ?? assetId }) as JsonObject)
    .filter(
      ({ tombstoned, kind, lifecycle, assetId }) =>
        !tombstoned &&
        EXPORTED_KINDS.includes(kind) &&
        (lifecycle === 'independent' || referenced.has(String(assetId))),
    )
    .map((asset) => ({ ...asset, ...controlledTextAsset(store, asset) }));
}

/** The content of a small text file that lies in the project; nothing for any other file. */
function controlledTextAsset(store: ProjectStore, { kind, artifactPath, label }: JsonObject) {
  if (kind !== 'file' || typeof artifactPath !== 'string') return undefined;
  // The path decides, and the label only helps if the path has no extension. Lower case is needed
  // because TEXT_EXTENSIONS holds only that: "Notes.TXT" gives ".txt".
  const extension = (extname(artifactPath) || extname(textOf(label))).toLowerCase();
  const path = resolve(artifactPath);
  // Compares written paths only, and the asset directory itself does not count as inside. Links
  // are dealt with below, once the disk may be asked.
  const isOwn = path !== store.assetDirectory && isInside(store.assetDirectory, path);
  if (!TEXT_EXTENSIONS.has(extension) || !isOwn) return undefined;
  let size: number;
  try {
    // Its folder may be a link, too.
    if (passesLink(store.projectDirectory, path) || !statSync(path).isFile()) return undefined;
    // Compares the real places, with links on both sides followed, since the earlier test saw only
    // the written path.
    if (!isInside(realpathSync(store.assetDirectory), realpathSync(path))) return undefined;
    ({ size } = statSync(path));
  } catch {
    // A file that is gone or cannot be looked at goes out as a description without content and
    // does not stop the export.
    return undefined;
  }
  // Stands outside both try blocks on purpose of control flow: thrown inside one, the error would
  // be swallowed and the text would go missing without a word.
  if (size > MAX_TEXT_ASSET_BYTES) throw new Error('project_file_text_asset_size_invalid');
  try {
    // With fatal set, bytes that are not UTF-8 throw instead of turning into replacement
    // characters, and the asset then goes out without content.
    const contentText = new TextDecoder('utf-8', { fatal: true }).decode(readFileSync(path));
    // The codec refuses a text with a NUL character, which would fail the whole export, so such a
    // file is treated like any other binary one.
    return contentText.includes('\0') ? undefined : { contentText, extension };
  } catch {
    return undefined;
  }
}

/** A project file holds so many chats at most, and none that is damaged: a project that has them must still be kept. */
function exportedConversations({ image, payloadFiles }: ProjectStore) {
  // Newest first, so that the limit leaves out the chats that have rested longest.
  const columns = image.db
    .all<{ column: string }>(
      'SELECT conversation_json AS column FROM agent_conversations ORDER BY updated_at DESC',
    )
    .map(({ column }) => column);
  const conversations: unknown[] = [];
  // Counts the rows tried, while conversations counts those kept, so a damaged chat does not use
  // up a place. With a limit of 3 and five chats, the second damaged, four are read: three kept,
  // one unreadable, one omitted.
  let read = 0;
  for (; read < columns.length && conversations.length < MAX_PORTABLE_CHAT_CONVERSATIONS; read += 1) {
    // The summary is made for each chat alone and thrown away. It shows whether this chat can be
    // summarized, before the whole list is summarized at once and one bad chat could fail the
    // export.
    const readable = () => {
      const conversation = payloadFiles.readConversation(columns[read]!);
      summarizePortableConversations([conversation]);
      return [conversation];
    };
    conversations.push(...unlessDamaged(readable, []));
  }
  return {
    conversations,
    omittedChatCount: columns.length - read,
    unreadableChatCount: read - conversations.length,
  };
}
