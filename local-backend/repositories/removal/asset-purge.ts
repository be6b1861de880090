// Removes an asset for good: from every canvas, every step of undo and redo, the catalogue and the disk. Files that anything
// else still names stay, and so do the person's own outside the project.
import { lstatSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { ChangeOfAsset } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isNonBlank, isObject, type JsonObject, parsedJson } from '../../../config/contracts/json-values.ts';
import type { RevisionConflict, StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { isInside } from '../../files/contained-path.ts';
import { isOwnFile, isTrashedFile } from '../assets/own-files.ts';
import { canvasesDirectory } from '../canvases/canvas-directory.ts';
import {
  type CanvasHistory,
  changedStep,
  type HistoryStep,
  readableCanvasHistory,
  readStoredHistory,
  type StoredHistoryEntry,
  writeCanvasHistory,
} from '../canvases/canvas-history.ts';
import {
  currentCanvasId,
  scopedCanvasStore,
  storedCanvasSnapshotRows,
} from '../canvases/canvas-snapshots.ts';
import { fileContentVersionPath, fileContentVersions } from '../canvases/file-content-versions.ts';
import { requireSnapshot, writeSnapshot } from '../canvases/snapshots.ts';
import { lastingForm } from '../database/canonical-form.ts';
import { removalOnFullDisk } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { trackGeneratedAssetChange } from '../writes/generated-output-epochs.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { namedFile } from './named-files.ts';
import { outputPaths, removeAsset } from './remove-asset.ts';
import { deleteRemovedFiles, noteRemovedFiles } from './removed-files.ts';

/**
 * A canvas kept in the database, with its document before and after the removal. Both are the same
 * object if the canvas did not hold the asset, and later steps rely on that. The history holds the
 * steps that could be read.
 */
interface OpenCanvas {
  view: ProjectStore;
  before: CanvasDocument;
  after: CanvasDocument;
  history: CanvasHistory<HistoryStep>;
}

/**
 * A canvas kept as a file. The original bytes are held so that a failed removal can put back
 * exactly what was there, whatever its formatting.
 */
interface SavedCanvas {
  path: string;
  bytes: Uint8Array;
  before: CanvasDocument;
  after: CanvasDocument;
}

interface AssetRow {
  id: string;
  asset: JsonObject;
}

/**
 * The deletion of files is part of what runs within removalOnFullDisk, not just the database
 * write.
 */
export const purgeAsset = (store: ProjectStore, change: ChangeOfAsset): StoreWriteResult | RevisionConflict =>
  removalOnFullDisk(store, () => purge(store, change));

/**
 * Everything is read, checked and worked out before the first change. Then come the canvas files,
 * the histories, the other canvases and the rows, and the asset's files are deleted after the
 * write has succeeded. A failure before that point therefore costs no media.
 */
function purge(
  store: ProjectStore,
  { assetId, expectedRevision }: ChangeOfAsset,
): StoreWriteResult | RevisionConflict {
  // Declared outside the try block, because the catch block needs to know which files were
  // touched.
  const rewritten: SavedCanvas[] = [];
  let answer: StoreWriteResult | RevisionConflict;
  try {
    answer = revisionedWrite(store, expectedRevision, ({ current, revision, now }) => {
      if (!isNonBlank(assetId)) throw new Error('asset_purge_invalid');
      const { db } = store.image;
      const rows = readRows(store);
      // The row may be missing while nodes still show the asset. The purge then goes on, and
      // reports asset_not_found only if no canvas in the database would lose a node either.
      const target = rows.find(({ id }) => id === assetId);
      const canvases = openCanvases(store, current.stored.document, assetId);
      // The first entry has to be the addressed canvas. Its new document is returned to
      // revisionedWrite, while the others are written one by one below.
      const [scoped, ...others] = canvases as [OpenCanvas, ...OpenCanvas[]];
      const removedNodes = nodesLost(scoped);
      if (!target && removedNodes.length === 0 && others.every((canvas) => nodesLost(canvas).length === 0)) {
        throw new Error('asset_not_found');
      }
      const saved = savedCanvases(store, assetId);
      // Nodes of the addressed canvas have rows of their own, named after them: losing the node
      // sound also removes the row node:sound.
      const removedIds = new Set([assetId, ...removedNodes.map((id) => `node:${id}`)]);
      for (const { id, asset } of rows) {
        // Projections made from the asset and clones of it go along with it. Their rows would
        // otherwise remain and keep its files from being removed.
        const isMirror = asset.lifecycle === 'projection' && asset.sourceAssetId === assetId;
        if (isMirror || asset.cloneOf === assetId) removedIds.add(id);
      }
      const remaining = rows.filter(({ id }) => !removedIds.has(id));
      // Has to come before the canvas files and histories are rewritten, as it reads from the old
      // documents which files the asset used.
      const files = filesToRemove(store, assetId, { target, remaining, canvases, saved });

      for (const canvas of saved) {
        if (canvas.after === canvas.before) continue;
        // Noted before the file is replaced, so that a replacement which fails midway is put back
        // as well.
        rewritten.push(canvas);
        replaceFileSync(canvas.path, JSON.stringify(canvas.after));
      }
      for (const canvas of canvases) forgetInHistory(canvas, assetId);
      // The other canvases are stored under the same new revision, and those without the asset are
      // not written at all.
      for (const { view, before, after } of others) {
        if (after !== before) writeSnapshot(view, revision, lastingForm(view, after, before), now);
      }
      const deleteRows = () => {
        for (const id of removedIds) db.run('DELETE FROM assets WHERE asset_id = ?', id);
      };
      trackGeneratedAssetChange(store, assetId);
      deleteRows();
      // The addressed canvas gets its time of change here and is handed back as the answer's
      // document instead of being written in this function.
      const document = lastingForm(store, { ...scoped.after, lastModified: now }, scoped.before);
      syncReadModels(store, document, now);
      // Bringing the rows in step buries those of removed nodes, and so brings them back.
      deleteRows();
      for (const blobId of files.blobIds) db.run('DELETE FROM asset_blobs WHERE blob_id = ?', blobId);
      // The paths are noted within the same write that drops the rows. If the process stops before
      // the files are deleted, the note remains and the next opening of the project can finish.
      noteRemovedFiles(store, files.paths);
      return {
        document,
        ledger: {
          action: 'asset.purge',
          summary: '彻底删除资产',
          payload: { assetId, removedReferences: removedNodes.length },
        },
      };
    });
  } catch (error) {
    // Canvas files lie outside the database, so undoing its write does not restore them. They are
    // put back from their original bytes, and the error is passed on.
    for (const { path, bytes } of rewritten.reverse()) replaceFileSync(path, bytes);
    throw error;
  }
  // A conflict of revisions comes back as an answer that is not ok, and no file may go then.
  if (answer.ok) deleteRemovedFiles(store);
  return answer;
}

/** The addressed canvas first. */
function openCanvases(store: ProjectStore, document: CanvasDocument, assetId: string): OpenCanvas[] {
  // Without a scope the store stands for the project's current canvas. That canvas is left out of
  // the others below, or it would be handled twice.
  const scopedId = store.canvasScopeId ?? currentCanvasId(store);
  const opened = (view: ProjectStore, before: CanvasDocument): OpenCanvas => ({
    view,
    before,
    after: removeAsset(before, assetId),
    history: readableCanvasHistory(view),
  });
  const others = storedCanvasSnapshotRows(store.image.db)
    .filter(({ canvasId }) => canvasId !== scopedId)
    .map(({ canvasId }) => scopedCanvasStore(store, canvasId));
  return [
    opened(store, document),
    ...others.map((view) => opened(view, requireSnapshot(view).stored.document)),
  ];
}

/**
 * A canvas can hold the asset and still lose no node: one that drops a slot but shows another
 * keeps its id and is not counted.
 */
function nodesLost({ before, after }: OpenCanvas): string[] {
  const kept = new Set(after.nodes.map(({ id }) => id));
  return before.nodes.map(({ id }) => id).filter((id) => !kept.has(id));
}

/** Canvases as files: of earlier versions, and of those that nobody has opened since. */
function savedCanvases(store: ProjectStore, assetId: string): SavedCanvas[] {
  const folder = canvasesDirectory(store.projectsRoot, store.projectId);
  // A project without this folder has no saved canvases, which is no error.
  const found = lstatSync(folder, { throwIfNoEntry: false }) ? readdirSync(folder) : [];
  return found
    .filter((name) => name.endsWith('.json') && name !== 'index.json')
    .flatMap((name) => {
      const path = join(folder, name);
      // The entry itself must be a plain file, so a link is refused even if it points into the
      // project. Real paths are compared on both sides, because a folder above may be a link.
      const isControlled =
        lstatSync(path).isFile() && isInside(realpathSync(store.projectDirectory), realpathSync(path));
      if (!isControlled) throw new Error('asset_purge_path_invalid');
      const bytes = readFileSync(path);
      const before: unknown = parsedJson(bytes.toString('utf8'));
      // JSON that is no canvas is left as it is and takes no part in the removal.
      if (!isObject(before) || !Array.isArray(before.nodes)) return [];
      // A file without edges gets an empty list, so that removeAsset can work on it. The same
      // object serves as before, which keeps the comparison by identity valid.
      const document = { ...before, edges: before.edges ?? [] } as CanvasDocument;
      return { path, bytes, before: document, after: removeAsset(document, assetId) };
    });
}

/**
 * The places where a file can be named, gathered before the removal changes them.
 */
interface Mentions {
  target: AssetRow | undefined;
  remaining: readonly AssetRow[];
  canvases: readonly OpenCanvas[];
  saved: readonly SavedCanvas[];
}

/** What only the asset used. Names are compared without regard to case, since some systems keep one file for both. */
function filesToRemove(
  store: ProjectStore,
  assetId: string,
  { target, remaining, canvases, saved }: Mentions,
) {
  // A file goes if something offers it and nothing keeps it, in whatever order the two happen.
  // Kept names are in lower case while candidates keep their spelling for the disk: with A.wav
  // offered and a.wav kept, the file stays.
  const candidates = new Set<string>();
  const kept = new Set<string>();
  const keep = (path: string | undefined) => path && kept.add(resolve(path).toLowerCase());
  const offer = (path: string | undefined) => path && candidates.add(resolve(path));

  const blobs = store.image.db.all<{ id: string; path: string }>(
    'SELECT blob_id AS id, artifact_path AS path FROM asset_blobs',
  );
  const blobPath = (id: unknown) => blobs.find((blob) => blob.id === id)?.path;
  if (target) {
    const { artifactPath, url, blobId, previousBlobId } = target.asset;
    for (const file of [namedFile(artifactPath), namedFile(url), blobPath(blobId), blobPath(previousBlobId)])
      offer(file);
  }
  for (const { asset } of remaining) {
    for (const file of [namedFile(asset.artifactPath), namedFile(asset.url), blobPath(asset.blobId)])
      keep(file);
  }
  // The documents as they were before the removal, undo and redo included, since an old step can
  // name a file that today's canvas no longer shows.
  const documents = [
    ...canvases.flatMap(({ before, history }) => [before, ...stepsOf(history).map((step) => step.document)]),
    ...saved.map(({ before }) => before),
  ];
  for (const document of documents) {
    // The document is asked twice: what belongs to the asset is offered, and what is still named
    // once the asset is taken out is kept. A file that serves both therefore stays.
    for (const file of outputPaths(document, assetId)) offer(file);
    for (const file of outputPaths(removeAsset(document, assetId))) keep(file);
    for (const version of fileContentVersions(document) ?? []) {
      // The path of a content version is worked out from the store and the version, so outputPaths
      // alone would not be enough to judge these files.
      const path = fileContentVersionPath(store, version);
      if (version.assetId === assetId) offer(path);
      else keep(path);
    }
  }

  const free = [...candidates].filter((path) => !kept.has(path.toLowerCase()));
  const freeNames = new Set(free.map((path) => path.toLowerCase()));
  // The asset folder itself and anything outside it are dropped from the list without an error,
  // which is how a person's own file survives the removal of an asset that names it.
  const paths = free.filter((path) => path !== store.assetDirectory && isInside(store.assetDirectory, path));
  for (const path of paths) {
    // A path with nothing on the disk passes, so a lost file does not block the removal. One that
    // exists but is not the project's own stops it.
    if (lstatSync(path, { throwIfNoEntry: false }) && !isOwnFile(store, path)) {
      throw new Error('asset_purge_path_invalid');
    }
  }
  const trashed = namedFile(target?.asset.trashPath);
  // Rows of contents are chosen by all free names, not just by the paths that will be deleted. A
  // row whose file lies outside the asset folder is thus dropped while the file stays.
  return {
    paths: trashed && isTrashedFile(store, trashed) ? [...paths, trashed] : paths,
    blobIds: blobs.filter(({ path }) => freeNames.has(resolve(path).toLowerCase())).map(({ id }) => id),
  };
}

/**
 * Undo and redo in one list, for questions where the direction does not matter.
 */
const stepsOf = <Step>({ past, future }: CanvasHistory<Step>): Step[] => [...past, ...future];

/** Steps that never knew the asset stay as they are stored; what one that can't be read knew, nobody can tell. */
function forgetInHistory({ view, history }: OpenCanvas, assetId: string): void {
  // If fewer steps can be read than are stored, the history counts as changed from the start and
  // is written back without the unreadable ones.
  let changed = stepsOf(history).length < stepsOf(readStoredHistory(view)).length;
  const withoutAsset = (step: HistoryStep): StoredHistoryEntry => {
    const { entry, document } = step;
    const versions = fileContentVersions(document);
    const keptVersions = versions?.filter((version) => version.assetId !== assetId);
    const after = removeAsset(document, assetId);
    // The document and its content versions can each name the asset on their own, so both must be
    // unaffected before the stored entry is used again.
    if (after === document && versions?.length === keptVersions?.length) return entry;
    changed = true;
    return changedStep(view, step, { ...after }, keptVersions);
  };
  const past = history.past.map(withoutAsset);
  const future = history.future.map(withoutAsset);
  // Both lists are mapped before this point, since the mapping is what sets the flag.
  if (changed) writeCanvasHistory(view, { past, future });
}

/**
 * Metadata that is not valid JSON throws here, before anything has been written, so a purge does
 * not go ahead without knowing what each row names.
 */
function readRows(store: ProjectStore): AssetRow[] {
  return store.image.db
    .all<{ id: string; text: string }>('SELECT asset_id AS id, metadata_json AS text FROM assets')
    .map(({ id, text }) => ({ id, asset: JSON.parse(text) as JsonObject }));
}
