// How a person keeps order among the assets of a canvas: what is hidden, and in which folder each one lies. All of it
// stands in the canvas document, so each change can be undone.
import type { CanvasWriteAnswer } from '../../../config/contracts/asset-operations.ts';
import type {
  AssetFiling,
  AssetHiding,
  FolderDeletion,
  FolderNaming,
} from '../../../config/contracts/asset-requests.ts';
import type { AssetFolder, CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { hasControlCharacter, isObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { handOver } from '../canvases/stored-documents.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { revisionConflict } from '../writes/revisioned-write.ts';
import { transact } from '../writes/transact.ts';
import { readAssetRow } from './asset-rows.ts';

const MAX_NAME_LENGTH = 80;

/**
 * What a change hands to changeDocument. The members replace those of the document whole, so a
 * list must be given complete; the other three go on to transact as the description of the write.
 */
interface DocumentChange {
  members: Partial<CanvasDocument>;
  action: string;
  summary: string;
  payload: object;
}

/**
 * Hiding is a list of ids in the document, but the asset's row carries the state as well, and both
 * are looked at.
 */
export function setAssetHidden(
  store: ProjectStore,
  { assetId, hidden, expectedRevision }: AssetHiding,
): CanvasWriteAnswer {
  return changeDocument(store, expectedRevision, ({ document }) => {
    const asset = readAssetRow(store.image.db, assetId);
    // Something on the canvas without an asset row can be hidden too, under "node:" and the id of
    // its node.
    if (!asset && !document.nodes.some(({ id }) => `node:${id}` === assetId))
      throw new Error('asset_not_found');
    const ids = new Set(listOf(document.hiddenAssetIds) as string[]);
    // Nothing is to be done only if both places agree with the request. If the list has the id but
    // the row still says visible, hiding goes through and writes again.
    if (ids.has(assetId) === hidden && (!asset || asset.hidden === hidden)) return undefined;
    if (hidden) ids.add(assetId);
    else ids.delete(assetId);
    return {
      members: { hiddenAssetIds: [...ids] },
      action: hidden ? 'asset.hide' : 'asset.restore',
      summary: `${hidden ? '隐藏' : '恢复'}资产 ${assetId}`,
      payload: { assetId, hidden },
    };
  });
}

/**
 * Only the id has to be new; two folders may have the same name.
 */
export function createAssetFolder(store: ProjectStore, request: FolderNaming): CanvasWriteAnswer {
  return changeDocument(store, request.expectedRevision, ({ document, now }) => {
    const { folderId } = request;
    const name = folderName(request.name);
    const folders = foldersOf(document);
    if (folders.some((folder) => folder.folderId === folderId)) throw new Error('asset_folder_exists');
    return {
      members: { assetFolders: [...folders, { folderId, name, createdAt: now }] },
      action: 'asset.folder.create',
      summary: `新建素材文件夹 ${name}`,
      payload: { folderId, name },
    };
  });
}

/**
 * Keeps the folder's place in the list and its createdAt. Giving the name it already has is still
 * written, as updatedAt changes.
 */
export function renameAssetFolder(store: ProjectStore, request: FolderNaming): CanvasWriteAnswer {
  return changeDocument(store, request.expectedRevision, ({ document, now }) => {
    const { folderId } = request;
    const name = folderName(request.name);
    const renamed = (folder: AssetFolder) =>
      folder.folderId === folderId ? { ...folder, name, updatedAt: now } : folder;
    return {
      members: { assetFolders: foldersWith(document, folderId).map(renamed) },
      action: 'asset.folder.rename',
      summary: `重命名素材文件夹 ${name}`,
      payload: { folderId, name },
    };
  });
}

/**
 * Takes the folder and the assignments to it in one write, so no asset is left pointing to a
 * folder that is gone, and one undo brings both back. The assets themselves stay.
 */
export function deleteAssetFolder(
  store: ProjectStore,
  { folderId, expectedRevision }: FolderDeletion,
): CanvasWriteAnswer {
  return changeDocument(store, expectedRevision, ({ document }) => ({
    members: {
      assetFolders: foldersWith(document, folderId).filter((folder) => folder.folderId !== folderId),
      assetFolderAssignments: Object.fromEntries(
        Object.entries(assignmentsOf(document)).filter(([, assigned]) => assigned !== folderId),
      ),
    },
    action: 'asset.folder.delete',
    summary: `删除素材文件夹 ${folderId}`,
    payload: { folderId },
  }));
}

export function setAssetFolder(
  store: ProjectStore,
  { assetId, folderId, expectedRevision }: AssetFiling,
): CanvasWriteAnswer {
  return changeDocument(store, expectedRevision, ({ document }) => {
    // Called only for the error it throws when the folder does not exist. Null means taking the
    // asset out of its folder and needs no such check.
    if (folderId !== null) foldersWith(document, folderId);
    // Drops this asset's entry first: with null the others are the result, otherwise the new
    // folder is added to them.
    const { [assetId]: _, ...others } = assignmentsOf(document);
    return {
      members: { assetFolderAssignments: folderId === null ? others : { ...others, [assetId]: folderId } },
      action: 'asset.folder.assign',
      summary: '移动素材到文件夹',
      payload: { assetId, folderId },
    };
  });
}

/** Nothing to change answers the project as it is. */
function changeDocument(
  store: ProjectStore,
  expectedRevision: number,
  change: (moment: { document: CanvasDocument; now: number }) => DocumentChange | undefined,
): CanvasWriteAnswer {
  // The revision is compared before change runs, so its checks and errors always concern the
  // document that the caller has seen.
  const current = requireSnapshot(store);
  if (expectedRevision !== current.revision) return revisionConflict(store, current);
  const { document } = current.stored;
  // One moment for the whole change, so that a new folder's createdAt equals the document's
  // lastModified.
  const now = Date.now();
  const changed = change({ document, now });
  if (!changed) return unchanged(store, current);
  const { members, ...entry } = changed;
  // A new object over the stored one: the stored document is not altered, and members that the
  // change does not name are taken over as they are.
  const next = { ...document, ...members, lastModified: now };
  handOver(next);
  return transact(store, { expectedRevision, document: next, ...entry });
}

/**
 * Carries the revision and updatedAt of the snapshot as it was, so the caller can go on with the
 * revision it already has.
 */
export function unchanged(
  store: ProjectStore,
  { revision, stored, updatedAt }: StoredSnapshot,
): CanvasWriteAnswer {
  const { projectId } = store;
  return { ok: true, idempotent: true, projectId, revision, document: stored.document, updatedAt };
}

/**
 * Normalised before it is measured, so an e followed by a combining accent counts as one character
 * of the 80. Blanks and line breaks at the ends are cut off; a control character further in is
 * refused.
 */
function folderName(value: unknown): string {
  const name = typeof value === 'string' ? value.normalize('NFC').trim() : '';
  if (name === '' || name.length > MAX_NAME_LENGTH || hasControlCharacter(name)) {
    throw new Error('asset_folder_name_invalid');
  }
  return name;
}

/**
 * All or nothing: a list that is missing, or that holds even one entry without a text folderId,
 * counts as no folders.
 */
function foldersOf({ assetFolders }: CanvasDocument): AssetFolder[] {
  const isFolder = (entry: unknown) => isObject(entry) && typeof entry.folderId === 'string';
  return Array.isArray(assetFolders) && assetFolders.every(isFolder) ? assetFolders : [];
}

/**
 * Returns the whole list, not the one folder, once it is certain that the folder is in it.
 */
function foldersWith(document: CanvasDocument, folderId: unknown): AssetFolder[] {
  const folders = foldersOf(document);
  if (!folders.some((folder) => folder.folderId === folderId)) throw new Error('asset_folder_not_found');
  return folders;
}

/**
 * Maps an asset id to a folder id, so an asset lies in one folder at most.
 */
const assignmentsOf = ({ assetFolderAssignments }: CanvasDocument) =>
  objectOf(assetFolderAssignments) as Record<string, string>;
