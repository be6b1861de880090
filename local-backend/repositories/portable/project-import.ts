// Makes a new project of a project file. It is built out of sight; see `installProject`.

import { hash, randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import { textDocumentId } from '../../../config/canvas-model/document/text-document-id.ts';
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import { hydratePortableConversations } from '../../../config/contracts/agents/portable-chat-summary.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isCanvasDirectoryName } from '../../../config/contracts/identifiers.ts';
import { isFiniteNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { writeFlushedFileSync } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { registerAssetBlob, writeAssetRow } from '../assets/asset-rows.ts';
import { canvasesDirectory, writeIndex } from '../canvases/canvas-directory.ts';
import { scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { writeSnapshot } from '../canvases/snapshots.ts';
import { requireCanonicalForm } from '../database/canonical-form.ts';
import { savedWrite } from '../database/saved-write.ts';
import { writePluginStorage } from '../plugins/plugin-node-storage.ts';
import { bootstrap } from '../projects/project-metadata.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { namespaceCanvasTextDocuments } from '../texts/canvas-text-documents.ts';
import { writeTextDocument } from '../texts/text-document-storage.ts';
import { appendLedger } from '../writes/ledger.ts';
import type { ProjectFileAssetDescriptor } from './portable-nodes.ts';
import type { PortableProjectFile } from './project-file-codec.ts';

export interface ImportedCanvases {
  /**
   * An id of the new project, which may differ from the one in the file; see `assignCanvasIds`.
   */
  currentCanvasId: string;
  /** Those beside the project's own. */
  canvases: { canvasId: string; displayName: string; pinned: boolean; createdAt: number }[];
  /**
   * Assets listed in the file that still have no content here.
   */
  missingAssetCount: number;
}

/**
 * Asset ids are taken over from the file, so references in the nodes hold without translation.
 */
type ImportedAsset = JsonObject & { assetId: string; available: boolean };
type Assets = ReadonlyMap<string, ImportedAsset>;

/**
 * Fills a project that has no first document yet, and that nobody else can see: it gives way to other work between
 * canvases and between texts. `directory` is where it will stand.
 */
export async function fillFromProjectFile(
  store: ProjectStore,
  file: PortableProjectFile,
  directory: string,
): Promise<ImportedCanvases> {
  const { projectId, projectsRoot } = store;
  const now = Date.now();
  const assets = new Map<string, ImportedAsset>();
  // Assets come first, because linking the nodes needs to know which of them are available. Only
  // those with a text write a file, so only they yield beforehand.
  for (const descriptor of file.assets) {
    if (descriptor.contentText !== undefined) await pause();
    assets.set(descriptor.assetId, importedAsset(store, descriptor, directory, now));
  }
  // Decided once for the whole file: the documents, the index and the current canvas must agree on
  // the new ids.
  const canvasIds = assignCanvasIds(file, projectId);
  // From the inside out: nodes are linked to their assets, text documents get ids of their own
  // canvas, and the result is checked for its canonical form last, as it will be stored.
  const imported = (document: CanvasDocument, canvasId: string) =>
    requireCanonicalForm(store, namespaceCanvasTextDocuments(withOwnTexts(document, assets), canvasId));
  // The project's own canvas is filed under the project id, whatever `defaultCanvasId` the file
  // gives.
  const documents = new Map([[projectId, imported(file.document, projectId)]]);
  for (const canvas of file.canvases) {
    const canvasId = canvasIds.get(canvas.canvasId)!;
    await pause();
    documents.set(canvasId, imported(canvas.document, canvasId));
  }
  const isDefaultActive = !file.activeCanvasId || file.activeCanvasId === file.defaultCanvasId;
  // Relies on the file having been checked: an active canvas that it does not list would have no
  // entry in the map.
  const currentCanvasId = isDefaultActive ? projectId : canvasIds.get(file.activeCanvasId)!;
  const current = documents.get(currentCanvasId)!;
  // The open canvas becomes the project's first document, even if it is not the project's own
  // canvas. The loop below therefore skips it when it writes snapshots.
  bootstrap(store, current);

  const canvases = file.canvases.map(({ canvasId, displayName, pinned, createdAt }) => ({
    canvasId: canvasIds.get(canvasId)!,
    displayName,
    pinned,
    createdAt,
  }));
  const { createdAt } = file.defaultCanvas;
  writeIndex(projectsRoot, projectId, {
    defaultCanvas: { ...file.defaultCanvas, createdAt: isFiniteNumber(createdAt) ? createdAt : now },
    canvases: canvases.map((canvas) => ({ ...canvas, isDefault: false, updatedAt: now })),
    currentCanvasId,
  });

  const { db } = store.image;
  // One transaction for each canvas, with a pause before it, so that other work waits for one
  // canvas at most. This is acceptable because nobody can see the project half filled.
  for (const [canvasId, document] of documents) {
    await pause();
    if (canvasId !== currentCanvasId) {
      db.transaction(() => writeSnapshot(scopedCanvasStore(store, canvasId), 1, document, now));
    }
    // The copies beside the database; the project's own canvas needs one only while another is open.
    if (canvasId !== projectId || currentCanvasId !== projectId) {
      // With the own canvas open and `c1` beside it, only `c1.json` is written. With `c1` open,
      // both are.
      const path = join(canvasesDirectory(projectsRoot, projectId), `${canvasId}.json`);
      writeFlushedFileSync(path, requireDocument(document), 'wx');
    }
  }
  // The remaining rows go in together and without a pause, as the callback is synchronous.
  savedWrite(store, () => {
    for (const asset of assets.values()) {
      writeAssetRow(db, asset.assetId, registerAssetBlob(db, asset, now), now);
    }
    storeConversations(store, file, now);
    // Text documents are made here only for the open canvas; a node without text gets an empty
    // one.
    for (const node of current.nodes.filter(({ type }) => type === 'text')) {
      const text = node.data.text ?? '';
      writeTextDocument(db, { documentId: textDocumentId(node), nodeId: node.id, text, origin: 'initial' });
    }
    storePluginDocuments(store, file);
    appendLedger(store, 1, 'project.file.import', '导入轻量工程文件', {
      canvasCount: documents.size,
      assetCount: assets.size,
    });
  });
  const missingAssetCount = [...assets.values()].filter(({ available }) => !available).length;
  return { currentCanvasId, canvases, missingAssetCount };
}

/** A small text becomes a file of the new project; any other asset waits for its content. */
function importedAsset(
  store: ProjectStore,
  { contentText, ...descriptor }: ProjectFileAssetDescriptor,
  directory: string,
  now: number,
): ImportedAsset {
  const times = { createdAt: now, updatedAt: now };
  // `contentText` was taken out by the parameter list, so the text does not end up in the asset's
  // record as well.
  const record = { ...descriptor, lifecycle: 'independent', tombstoned: false, ...times };
  // Compares with undefined, so an empty text is still a text and becomes a file of 0 bytes.
  if (contentText === undefined) return record;
  const bytes = Buffer.from(contentText);
  // The name comes from a hash of the id, 32 hex digits and the extension. No character of an id
  // from the file reaches the path, and two assets with the same text keep separate files.
  const name = `${hash('sha256', descriptor.assetId).slice(0, 32)}${descriptor.extension}`;
  mkdirSync(store.assetDirectory, { recursive: true });
  writeFlushedFileSync(join(store.assetDirectory, name), bytes, 'wx');
  // The file is written where the project is being built, but the record names the place where it
  // will stand. Using `store.assetDirectory` here would leave a dead path once the project has
  // moved.
  const artifactPath = join(directory, 'assets', name);
  return {
    ...record,
    artifactPath,
    url: pathToFileURL(artifactPath).href,
    status: 'ready',
    available: true,
    size: bytes.length,
    sha256: sha256(bytes),
  };
}

/** A canvas keeps its id, unless the new project or another canvas has it. */
function assignCanvasIds(file: PortableProjectFile, projectId: string): ReadonlyMap<string, string> {
  // The project id counts as taken from the start, as it already names the project's own canvas.
  const taken = new Set([projectId]);
  return new Map(
    file.canvases.map(({ canvasId }) => {
      // In project `film`, a canvas `film` gets a new id of `canvas_` and 32 hex digits, while
      // `scene` keeps its own. Names that canvas directories use are replaced as well.
      const isFree = !taken.has(canvasId) && !isCanvasDirectoryName(canvasId);
      const id = isFree ? canvasId : `canvas_${randomUUID().replaceAll('-', '')}`;
      taken.add(id);
      return [canvasId, id];
    }),
  );
}

/** Links the nodes again to the assets whose content came with the file. */
function withOwnTexts(document: CanvasDocument, assets: Assets): CanvasDocument {
  return { ...document, nodes: document.nodes.map((node) => withOwnText(node, assets)) };
}

function withOwnText(node: CanvasNode, assets: Assets): CanvasNode {
  const isAvailable = (assetId: unknown) => assets.get(String(assetId))?.available === true;
  // A node that refers to nothing available is returned as it is, with its marks for missing
  // assets intact.
  if (!collectProjectMediaReferences(node).some(({ assetId }) => isAvailable(assetId))) return node;
  // With `a` and `b` missing and only `a` brought as a text, `b` remains and the node still counts
  // as missing an asset.
  const missing = (dataOf(node).assetMissingIds ?? []).filter((assetId) => !isAvailable(assetId));
  const data: JsonObject = {
    ...node.data,
    assetMissingIds: missing,
    assetMissing: missing.length > 0,
    available: missing.length === 0,
  };
  const asset = assets.get(String(data.assetId || node.assetId));
  // Only plain file nodes get the new address and the status `ready`. Other nodes, and those of
  // plugins, have just their marks corrected.
  if (asset?.available && node.type === 'file' && !isPluginFile(node)) {
    const { url, artifactPath, size, mimeType } = asset;
    Object.assign(data, { status: 'ready', fileUrl: url, url, artifactPath, path: artifactPath, size });
    if (mimeType !== undefined) data.mimeType = mimeType;
  }
  return { ...node, data };
}

function storeConversations(store: ProjectStore, file: PortableProjectFile, now: number): void {
  // The file holds summaries, from which whole conversations are made again for this project id.
  // The row gets the column that `putConversation` answers, not the conversation itself.
  for (const conversation of hydratePortableConversations(file.chatSummaries, {
    projectId: store.projectId,
    now,
  })) {
    store.image.db.run(
      'INSERT INTO agent_conversations (conversation_id, conversation_json, updated_at) VALUES (?, ?, ?)',
      String(conversation.id),
      store.payloadFiles.putConversation(conversation),
      Number(conversation.updatedAt),
    );
  }
}

function storePluginDocuments(store: ProjectStore, file: PortableProjectFile): void {
  // Storage is revised per node, not per key: the first entry of a node expects 0, and the next
  // one expects the revision that the first was answered. A fixed 0 would make a second key on the
  // same node conflict.
  const revisions = new Map<string, number>();
  for (const { nodeId, pluginId, key, value } of file.pluginDocuments) {
    const answer = writePluginStorage(store.image.db, {
      nodeId,
      pluginId: pluginId.slice('plugin:'.length),
      key,
      value,
      expectedStorageRevision: revisions.get(nodeId) ?? 0,
    });
    // Throwing inside `savedWrite` ends the import, so a project is not finished with part of its
    // plugin data.
    if (!answer.ok) throw new Error(answer.error);
    revisions.set(nodeId, answer.revision);
  }
}
