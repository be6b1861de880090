// Takes a canvas over from another project, with its media, its steps of undo and what plug-ins keep with its nodes: all of
// it in one save, or nothing. Runs under the locks of both projects.

import { constants, copyFileSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, extname, join, relative } from 'node:path';
import { textDocumentId } from '../../../config/canvas-model/document/text-document-id.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { keptOutputPathOfNode } from '../../../config/contracts/media/kept-output.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import { discardFile, flushFileSync, flushFolder } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { ensureContained, isInside } from '../../files/contained-path.ts';
import { hashFile } from '../../files/file-identity.ts';
import { rewriteProjectPaths } from '../../files/project-paths.ts';
import { type AssetRecord, recoverAssetNode, referencedIn } from '../assets/asset-recovery.ts';
import { readAssetRow, registerAssetBlob } from '../assets/asset-rows.ts';
import { readCanvasAssets, spokenLinesOf } from '../assets/asset-views.ts';
import { STEPS_FOLDER } from '../database/packed-steps.ts';
import { savedTogether, savedWrite } from '../database/saved-write.ts';
import { importAssets } from '../imports/asset-import.ts';
import { importKindOf } from '../imports/import-items.ts';
import { readPluginStorage, writePluginStorage } from '../plugins/plugin-node-storage.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { takeOverTextDocument } from '../texts/canvas-text-documents.ts';
import { transact } from '../writes/transact.ts';
import { withAssetIds } from './asset-id-mapping.ts';
import { marksOfStep, readableSteps, type StoredHistoryEntry, writeCanvasHistory } from './canvas-history.ts';
import {
  assertCanvasIdle,
  assertNoRunIsSought,
  type CanvasInspection,
  canvasFingerprint,
  canvasSnapshotLifecycle,
  canvasTargetBasis,
} from './canvas-lifecycle.ts';
import { scopedCanvasStore } from './canvas-snapshots.ts';
import { type FileContentVersion, fileContentVersionPath } from './file-content-versions.ts';
import { requireSnapshot } from './snapshots.ts';

/** What the caller saw of both projects; each of them may have changed since. */
export interface CanvasCopyRequest {
  canvasId: string;
  /**
   * Either this number matches the source, or the canvas revision and the document hash below both
   * do. The same pair of ways holds for the three target fields.
   */
  expectedSourceRevision: number;
  expectedSourceCanvasRevision: number;
  expectedSourceDocumentHash: string;
  sourceMetadataFingerprint?: string;
  expectedTargetRevision: number;
  expectedTargetCanvasRevision: number;
  /**
   * Compared strictly with the hash that the target basis reports, so null passes only when the
   * basis has null as well.
   */
  expectedTargetSnapshotHash: string | null;
  /**
   * Left out, the fingerprint of the target isn't compared at all.
   */
  targetMetadataFingerprint?: string;
}

/** What of an asset's record names its place in the project that it leaves. */
const OF_THE_FORMER_PROJECT = ['artifactPath', 'url', 'webAssetKey', 'blobId', 'sourceNodeId', 'assetId'];

/**
 * One stored key of one plug-in on one node. The value is held as it was read and is relocated
 * only when it is written.
 */
interface PluginValue {
  nodeId: string;
  pluginId: string;
  key: string;
  value: unknown;
}

/**
 * A step of undo or redo as read from the source, before ids and paths are changed. `movedEntry`
 * turns it into the entry that the target stores.
 */
interface CopiedStep {
  document: CanvasDocument;
  versions: FileContentVersion[];
  marks: ReturnType<typeof marksOfStep>;
}
type History = Record<'past' | 'future', CopiedStep[]>;

/**
 * Everything is read and checked first, so that a refusal there leaves the target as it was. The
 * writes then run inside `savedTogether`, in an order where each step finds what it needs: the
 * canvas, its assets, the relocation built on their new ids, the texts, the document, and last the
 * history and the plug-in values.
 */
export function copyCanvasSnapshot(
  target: ProjectStore,
  source: ProjectStore,
  request: CanvasCopyRequest,
): StoreWriteResult {
  const { canvasId } = request;
  const inspection = requireSource(source, request);
  requireTarget(target, request);
  const history = readHistory(scopedCanvasStore(source, canvasId));
  const pluginValues = readPluginValues(source, target, inspection.document);
  const steps = [...history.past, ...history.future];
  const documents = [inspection.document, ...steps.map(({ document }) => document)];
  // Only what the present document refers to is in here. `requireAssets` refuses the copy when one
  // of these is gone, and passes over the same loss in a step or a plug-in value.
  const shown = new Set(referencedIn(inspection.document));
  const assets = requireAssets(source, target, shown, [
    ...documents.flatMap(referencedIn),
    ...steps.flatMap(({ versions }) => versions.map(({ assetId }) => assetId)),
    ...pluginValues.flatMap(({ value }) => referencesOf(value)),
    ...spokenLinesOf(source, new Set(documents.flatMap(({ nodes }) => nodes.map(({ id }) => id)))),
  ]);

  // Files lie outside the database, so undoing the save wouldn't remove them. Each function that
  // puts a new file into the target adds its path here, and the catch below discards them.
  const created: string[] = [];
  try {
    return savedTogether(target, () => {
      const view = scopedCanvasStore(target, canvasId);
      createEmptyCanvas(target, inspection);
      // Maps each id in the source to the id in the target. The two are mostly equal, but differ
      // where the import had to give a new one.
      const ids = new Map(
        [...assets].map(([assetId, asset]) => [assetId, takeOverAsset(view, assetId, asset, created)]),
      );
      // Has to wait for the ids, because it reads the target's own records of the assets just
      // taken over.
      const relocation = relocationTo(target, source, canvasId, ids);
      savedWrite(target, () => takeOverTexts(target, source, documents));
      takeOverKeptOutputs(target, source, documents, created);
      const answer = writeDocument(view, source, inspection.document, relocation);
      savedWrite(target, () => {
        writeCanvasHistory(view, {
          past: history.past.map((entry) => movedEntry(target, source, entry, relocation, ids, created)),
          future: history.future.map((entry) => movedEntry(target, source, entry, relocation, ids, created)),
        });
        for (const value of pluginValues) writePluginValue(target, value, relocation);
      });
      flushFolder(target.assetDirectory);
      // The document is read again from the store, so the answer shows what was saved rather than
      // what was handed in.
      return { ...answer, document: requireSnapshot(view).document };
    });
  } catch (error) {
    for (const path of created) discardFile(path);
    throw error;
  }
}

function requireSource(source: ProjectStore, request: CanvasCopyRequest): CanvasInspection {
  const { canvasId, sourceMetadataFingerprint: metadataFingerprint } = request;
  const found = canvasSnapshotLifecycle(source, { action: 'inspect', canvasId, metadataFingerprint });
  // Other canvases may have moved the project on without touching this one. With project revision
  // 10 expected and 12 found, the copy still goes ahead if the canvas revision and the document
  // hash are as the caller saw them.
  const isCurrent =
    found.revision === request.expectedSourceRevision ||
    (found.canvasRevision === request.expectedSourceCanvasRevision &&
      found.documentHash === request.expectedSourceDocumentHash);
  if (!isCurrent) throw new Error('revision_conflict');
  assertNoRunIsSought(source, canvasId, found.document);
  return found;
}

function requireTarget(target: ProjectStore, request: CanvasCopyRequest): void {
  const { canvasId, targetMetadataFingerprint } = request;
  const { revision } = requireSnapshot(target);
  // A mismatch here is reported apart from `revision_conflict`: it concerns the entry in the list
  // of canvases, not the content.
  if (
    targetMetadataFingerprint !== undefined &&
    targetMetadataFingerprint !== canvasFingerprint(target, canvasId)
  ) {
    throw new Error('canvas_directory_conflict');
  }
  // The project's revision alone may have moved for reasons that don't concern this canvas id, so
  // an unchanged basis for the id is enough, as it is for the source.
  const basis = canvasTargetBasis(target, canvasId);
  const isCurrent =
    revision === request.expectedTargetRevision ||
    (basis.canvasRevision === request.expectedTargetCanvasRevision &&
      basis.snapshotHash === request.expectedTargetSnapshotHash);
  if (!isCurrent) throw new Error('revision_conflict');
  assertCanvasIdle(target, canvasId, { nodes: [] });
}

/** Without the steps whose earlier texts are lost: nobody can take these. */
function readHistory(view: ProjectStore): History {
  // They share what they have in common: a hundred steps of a large canvas would hardly fit into memory.
  const near = requireSnapshot(view).stored.document;
  const { past, future } = readableSteps(view, (entry) => ({
    document: view.documents.readNear(JSON.stringify(entry), near),
    versions: ('filePayload' in entry && (entry.fileContentVersions as FileContentVersion[])) || [],
    marks: marksOfStep(entry),
  }));
  // A step without file versions counts as whole, since `every` is true for an empty list. One
  // missing file drops the entire step, because `movedVersion` would have nothing to copy.
  const isWhole = ({ versions }: History['past'][number]) =>
    versions.every((version) => existsSync(fileContentVersionPath(view, version)));
  return { past: past.filter(isWhole), future: future.filter(isWhole) };
}

/**
 * Goes through the nodes of the present document only; nodes that appear just in a step bring no
 * plug-in values along. Both databases are read, but nothing is written yet.
 */
function readPluginValues(
  source: ProjectStore,
  target: ProjectStore,
  { nodes }: CanvasDocument,
): PluginValue[] {
  return nodes.flatMap(({ id: nodeId }) => {
    const scope = source.image.db.get<{ pluginId: string }>(
      'SELECT plugin_id AS pluginId FROM plugin_node_storage_scopes WHERE node_id = ?',
      nodeId,
    );
    if (!scope) return [];
    const { pluginId } = scope;
    // Node ids are kept by the copy, so keys already stored under the same node and plug-in would
    // be mixed with the ones coming in. The copy is refused instead.
    if (readPluginStorage(target.image.db, { nodeId, pluginId }).keys.length > 0) {
      throw new Error('canvas_move_plugin_identity_conflict');
    }
    // Without a key the read lists the keys; with one it gives the value. Hence one further read
    // for each key.
    return readPluginStorage(source.image.db, { nodeId, pluginId }).keys.map((key) => ({
      nodeId,
      pluginId,
      key,
      value: readPluginStorage(source.image.db, { nodeId, pluginId, key }).value,
    }));
  });
}

/**
 * The collector expects a node, so the value is dressed up as the data of a file node. That lets
 * media inside any plug-in value be found in the same way as media on the canvas.
 */
const referencesOf = (value: unknown): string[] =>
  collectProjectMediaReferences({ type: 'file', data: value }).map(({ assetId }) => assetId);

/**
 * Each with its content as the project knows it: nothing is taken over that was altered behind its back. What is lost has to
 * be there only where the canvas shows it: nobody can remove it from a step of undo, or from what a plug-in keeps.
 */
function requireAssets(
  source: ProjectStore,
  target: ProjectStore,
  shown: ReadonlySet<string>,
  references: readonly string[],
): ReadonlyMap<string, JsonObject> {
  const records = readCanvasAssets(source, new Set(references));
  const assets = new Map<string, JsonObject>();
  for (const assetId of new Set(references)) {
    const asset = records[assetId];
    // A clone may name the node that it was made from: that is no file.
    if (assetId.startsWith('node:') && typeof asset?.artifactPath !== 'string') continue;
    // Only an explicit false makes an asset unavailable; a record that says nothing about it
    // counts as there.
    const isThere = asset && !asset.tombstoned && asset.available !== false;
    if (!isThere || typeof asset.artifactPath !== 'string') {
      if (shown.has(assetId)) throw new Error('canvas_move_asset_missing');
      continue;
    }
    // The file itself is hashed, not just its record compared, and a path that leads out of the
    // asset folder is not followed.
    const found = hashFile(ensureContained(source.assetDirectory, asset.artifactPath));
    if (!isSameContent(asset, found)) throw new Error('canvas_move_asset_identity_invalid');
    // A tombstoned row in the target is no conflict here: `takeOverAsset` imports the asset under
    // another id in that case.
    const present = readAssetRow(target.image.db, assetId);
    if (present && !present.tombstoned && !isSameContent(present, found)) {
      throw new Error('canvas_move_asset_identity_conflict');
    }
    assets.set(assetId, asset);
  }
  return assets;
}

/**
 * The record comes first, the measured file second. A record may hold its hash in capitals or its
 * size as text: "2048" equals 2048 here. A record without a hash never matches.
 */
const isSameContent = (asset: JsonObject, found: { sha256: string; size: number }): boolean =>
  String(asset.sha256).toLowerCase() === found.sha256 && Number(asset.size) === found.size;

/** Title, settings and view come along; nodes follow once their media are there. */
function createEmptyCanvas(target: ProjectStore, { document }: CanvasInspection): void {
  // The canvas keeps its id in the new project, which is why the target was checked for exactly
  // this id.
  const canvasId = document.canonicalCanvasId!;
  const empty = { ...document, nodes: [], edges: [], stickers: [], hiddenAssetIds: [] };
  canvasSnapshotLifecycle(target, {
    action: 'create',
    canvasId,
    document: empty,
    expectedRevision: requireSnapshot(target).revision,
  });
}

/** Answers the id that the asset has in the target. */
function takeOverAsset(view: ProjectStore, assetId: string, asset: JsonObject, created: string[]): string {
  // A live row under the same id is reused, and anything else is imported. `requireAssets`
  // compared only the row with the source; here the target's file is hashed too, since the row may
  // no longer tell the truth about it.
  const present = readAssetRow(view.image.db, assetId);
  if (present && !present.tombstoned) {
    const path = readCanvasAssets(view, [assetId])[assetId];
    if (path?.available === false || typeof present.artifactPath !== 'string') {
      throw new Error('canvas_move_target_asset_unavailable');
    }
    if (!isSameContent(asset, hashFile(ensureContained(view.assetDirectory, present.artifactPath)))) {
      throw new Error('canvas_move_asset_identity_conflict');
    }
    // The file was there before, so it isn't added to `created`: a failure later on must not
    // delete it.
    return assetId;
  }
  // The import gives the asset a new place and identity; the old ones would point back into the
  // project it came from.
  const metadata = Object.fromEntries(
    Object.entries(asset).filter(([name]) => !OF_THE_FORMER_PROJECT.includes(name)),
  );
  // The revision is read anew for each asset, as an earlier import may have raised it. The old id
  // is asked for only if it starts with `asset:` and the target has no row for it, not even a
  // tombstoned one. The node id is derived from the asset id, so the same asset gives the same one
  // each time.
  const answer = importAssets(view, {
    expectedRevision: requireSnapshot(view).revision,
    items: [
      {
        ...(!present && assetId.startsWith('asset:') && { assetId }),
        nodeId: `canvas_asset_${sha256(assetId).slice(0, 24)}`,
        kind: importKindOf(asset.kind, String(asset.artifactPath)),
        sourcePath: String(asset.artifactPath),
        attachOnly: true,
        forceCopy: true,
        label: typeof asset.label === 'string' ? asset.label : undefined,
        metadata,
      },
    ],
  });
  if (!answer.ok) throw new Error(answer.error || 'canvas_move_asset_import_failed');
  const nextId = answer.placements[0]?.assetId;
  if (!nextId) throw new Error('canvas_move_asset_import_receipt_missing');
  // With `forceCopy` the target gets a file of its own, which has to go again if a later step
  // fails.
  created.push(String(readAssetRow(view.image.db, nextId)?.artifactPath));
  return nextId;
}

/**
 * One relocation serves the document, each step of undo and the plug-in values, so that all of
 * them name the same new ids and paths.
 */
interface Relocation {
  document(document: CanvasDocument): CanvasDocument;
  value(value: unknown): unknown;
}

function relocationTo(
  target: ProjectStore,
  source: ProjectStore,
  canvasId: string,
  ids: ReadonlyMap<string, string>,
): Relocation {
  // Replaces the folder and the id of the source project by those of the target, wherever they
  // stand in the value.
  const rewrite = <Value>(value: Value): Value =>
    rewriteProjectPaths(
      value,
      source.projectDirectory,
      target.projectDirectory,
      source.projectId,
      target.projectId,
    );
  const assets: ReadonlyMap<string, AssetRecord> = new Map(
    Object.entries(readCanvasAssets(target, ids.values())),
  );
  return {
    value: (value) => withAssetIds(rewrite(value), ids),
    document(document) {
      const moved = rewrite(document);
      const nodes = moved.nodes.map((node) => {
        // What stands in a text or a table is its author's, also when it looks like an id.
        const named = node.type === 'text' || node.type === 'table' ? node : withAssetIds(node, ids);
        // Each node passes through all assets in turn, and the result for one is the input for the
        // next. The ids were exchanged before, so the records are matched by their ids in the
        // target.
        return [...assets].reduce(
          (recovered, [assetId, asset]) => recoverAssetNode(recovered, assetId, asset, assets),
          named,
        );
      });
      // The nodes are taken out first, because exchanging ids in the whole document would also
      // reach into the texts and tables spared above.
      const { nodes: _, ...rest } = moved;
      return { ...withAssetIds(rest, ids), nodes, canonicalCanvasId: canvasId };
    },
  };
}

function writeDocument(
  view: ProjectStore,
  source: ProjectStore,
  document: CanvasDocument,
  relocation: Relocation,
): StoreWriteResult {
  const moved = relocation.document(document);
  // Runs after `takeOverTexts`, so the text shown on the card is written on top of the text
  // document that came along.
  const answer = transact(view, {
    expectedRevision: requireSnapshot(view).revision,
    document: moved,
    action: 'canvas.move.copy',
    summary: '移入画布',
    payload: { sourceProjectId: source.projectId, canvasId: view.canvasScopeId },
    // The text that the card shows is the newest one: a step of undo leaves the document behind it as it was.
    textDocumentWrites: moved.nodes
      .filter(({ type }) => type === 'text')
      .map((node) => ({ documentId: textDocumentId(node), nodeId: node.id, text: dataOf(node).text ?? '' })),
  });
  if (!answer.ok) throw new Error(answer.error || 'canvas_move_copy_failed');
  return answer;
}

/** What a generation had made before it failed lies beside the assets, and its card says where. */
function takeOverKeptOutputs(
  target: ProjectStore,
  source: ProjectStore,
  documents: readonly CanvasDocument[],
  created: string[],
): void {
  // Nodes without a kept output give an empty list and drop out. The steps are searched too, and
  // the set below copies a path named by several of them once.
  const kept = documents.flatMap(({ nodes }) =>
    nodes.flatMap(({ data }) => keptOutputPathOfNode(data) ?? []),
  );
  for (const from of new Set(kept)) {
    if (!isInside(source.projectDirectory, from) || !existsSync(from)) continue;
    // The place within the project stays the same: `<source>/a/b.png` becomes `<target>/a/b.png`,
    // which fits the paths that the relocation rewrites.
    const path = join(target.projectDirectory, relative(source.projectDirectory, from));
    // A file already at that place is left alone and stays out of `created`, so a failure doesn't
    // remove it.
    if (existsSync(path)) continue;
    mkdirSync(dirname(path), { recursive: true });
    copyFileSync(ensureContained(source.projectDirectory, from), path, constants.COPYFILE_EXCL);
    // Noted before the flush, so that the copy is also cleaned up when the flush is what fails.
    created.push(path);
    flushFileSync(path);
  }
}

/** Also those of nodes that only a step of undo or redo brings back. */
function takeOverTexts(
  target: ProjectStore,
  source: ProjectStore,
  documents: readonly CanvasDocument[],
): void {
  const texts = documents.flatMap(({ nodes }) => nodes.filter(({ type }) => type === 'text'));
  // The key joins the node and its text document: a node that recurs in many steps is taken over
  // once, but one that had different text documents brings each of them. Of equal keys the last
  // node listed stands.
  const byDocument = new Map(texts.map((node) => [`${node.id} ${textDocumentId(node)}`, node]));
  for (const node of byDocument.values()) {
    takeOverTextDocument(target.image.db, source.image.db, node);
  }
}

function movedEntry(
  target: ProjectStore,
  source: ProjectStore,
  { document, versions, marks }: History['past'][number],
  relocation: Relocation,
  ids: ReadonlyMap<string, string>,
  created: string[],
): StoredHistoryEntry {
  const fileContentVersions = versions.map((version) => movedVersion(target, source, version, ids, created));
  const moved = relocation.document(document);
  // The versions are stored only if there are some; a step without them gets no such field.
  const fields = { ...marks, ...(versions.length > 0 && { fileContentVersions }) };
  // `put` answers with JSON text, and the history takes the parsed entry.
  return JSON.parse(target.payloadFiles.put(moved, STEPS_FOLDER, fields)) as StoredHistoryEntry;
}

/** The earlier content of a text file, which a step of undo brings back. */
function movedVersion(
  target: ProjectStore,
  source: ProjectStore,
  version: FileContentVersion,
  ids: ReadonlyMap<string, string>,
  created: string[],
): FileContentVersion {
  const from = fileContentVersionPath(source, version);
  // The name comes from the content, so steps that share an earlier content with the same
  // extension share one file. The second of them finds it there and skips the copy.
  const path = join(target.assetDirectory, `canvas-history-${version.sha256}${extname(from)}`);
  if (!existsSync(path)) {
    copyFileSync(from, path, constants.COPYFILE_EXCL);
    created.push(path);
    flushFileSync(path);
  }
  // Checked for a file that was already there as well as for a fresh copy, since a matching name
  // doesn't prove matching content.
  if (!isSameContent({ ...version }, hashFile(path))) {
    throw new Error('canvas_move_file_history_identity_invalid');
  }
  const { sha256: digest, size } = version;
  registerAssetBlob(target.image.db, { kind: 'file', artifactPath: path, sha256: digest, size });
  // An asset that was lost and passed over has no new id, so its version keeps the old one. The
  // path is stored relative to the asset folder and with forward slashes on every platform.
  return {
    ...version,
    assetId: ids.get(version.assetId) ?? version.assetId,
    path: relative(target.assetDirectory, path).replaceAll('\\', '/'),
  };
}

function writePluginValue(
  { image }: ProjectStore,
  { value, ...place }: PluginValue,
  relocation: Relocation,
): void {
  // Read right before each write, because writing one key may change the revision that the next
  // one has to expect.
  const { revision } = readPluginStorage(image.db, place);
  const answer = writePluginStorage(image.db, {
    ...place,
    value: relocation.value(value),
    expectedStorageRevision: revision,
  });
  // Throwing here ends the whole save, so the canvas doesn't arrive with only some of its plug-in
  // values.
  if (!answer.ok) throw new Error('canvas_move_plugin_storage_conflict');
}
