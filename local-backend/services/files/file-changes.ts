// The files behind a project's assets, as files: read, written, renamed, deleted into the project's trash and brought back.
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import type {
  AlreadyDone,
  AssetUpdateAnswer,
  FileChangeAnswer,
  FileContent,
  ManagedAssetUpdate,
  ProjectFileEntry,
} from '../../../config/contracts/asset-operations.ts';
import type {
  FileChange,
  FileListing,
  FileReading,
  FileRelinking,
  FileRenaming,
  FileWriting,
} from '../../../config/contracts/asset-requests.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, isWrittenDigest, objectOf, pick } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { discardFile, flushNames, renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { sha256 as digestOf } from '../../files/catalog-files.ts';
import { safeName } from '../../files/safe-file-name.ts';
import { mimeFor, UNKNOWN_TYPE } from '../../media/delivery/mime-for.ts';
import { canonicalAssetCatalog } from '../../repositories/assets/asset-rows.ts';
import { bytesFromBase64 } from './base64.ts';
import {
  type FileServiceContext,
  liveAsset,
  type NamedAsset,
  namedAsset,
  nameOf,
  nextVersion,
  releaseStaged,
  undoingUnlessTaken,
} from './project-asset-access.ts';
import { relinkAsset } from './relink-asset.ts';

const MEDIA_KINDS = ['image', 'video', 'audio'];

/**
 * The changes share nothing but the context, and each reads the asset anew. They end in
 * `updateManagedAsset` with the revision the caller expects, so a change based on an outdated
 * project can be turned down there; what was done to the files before is then undone.
 */
export function createFileChanges(context: FileServiceContext) {
  const { repository, storage } = context;

  const update = (
    { projectId, assetId }: NamedAsset,
    change: Omit<ManagedAssetUpdate, 'assetId'> & { canvasId?: string },
  ): Promise<AssetUpdateAnswer> => repository.updateManagedAsset(projectId, { assetId, ...change });

  // The answer for a deletion or restoring that finds its work done. It carries the current
  // revision, so that the caller can go on from it.
  const alreadyDone = async (projectId: string): Promise<AlreadyDone> => {
    const { revision } = await repository.openProject(projectId);
    return { ok: true, projectId, revision, idempotent: true };
  };

  return {
    async list({
      projectId: named,
      type,
    }: FileListing): Promise<{ projectId: string; files: ProjectFileEntry[] }> {
      // An empty project name is handed on as undefined, so that it is treated like one that was
      // left out.
      const projectId = projectIdFrom({ projectId: named || undefined });
      const assets = canonicalAssetCatalog(
        await repository.listAssets(projectId),
      ) as unknown as ProjectAsset[];
      // Deleted assets keep their record and are left out here. Without a type, all kinds are
      // listed.
      const files = assets
        .filter(({ tombstoned, kind }) => !tombstoned && (!type || kind === type))
        .map(fileEntry);
      return { projectId, files };
    },

    async readContent(request: FileReading): Promise<FileContent> {
      const named = namedAsset(request);
      const asset = await liveAsset(context, named);
      const path = storage.resolveAsset(named.projectId, String(asset.artifactPath ?? ''));
      return { ...named, content: storage.readText(path), sha256: storage.hashFile(path).sha256 };
    },

    // Writes the text as a new file and points the asset to it, instead of overwriting the old
    // one. Until the record changes, the asset still has its former content.
    async writeContent(request: FileWriting) {
      const named = namedAsset(request);
      const asset = await liveAsset(context, named);
      const current = storage.resolveAsset(named.projectId, String(asset.artifactPath ?? ''));
      const { actionId, expectedSha256, expectedRevision, canvasId, fileWriteBasis } = request;
      // A change with an action id has stricter terms: it may touch only assets of kind `file`,
      // and must name the digest of the text it was based on.
      if (actionId && (asset.kind !== 'file' || !isWrittenDigest(expectedSha256)))
        throw new Error('file_content_action_identity_invalid');
      // Without an action id and without an expected digest, the content isn't compared and just
      // the revision guards the change.
      const isCompared = Boolean(actionId) || expectedSha256 !== undefined;
      const previousSha256 = isCompared ? storage.hashFile(current).sha256 : undefined;
      // The expected digest is lowered first, so `AB…` and `ab…` count as the same. A malformed
      // digest is treated like one that doesn't match.
      if (
        isCompared &&
        !(isWrittenDigest(expectedSha256) && expectedSha256.toLowerCase() === previousSha256)
      ) {
        throw new Error('file_content_changed');
      }

      const contentVersion = nextVersion(asset);
      const stem = `asset_${digestOf(named.assetId)}`;
      // The id goes in as a digest, so none of its characters have to suit a file name. Version 3
      // of a text gives `asset_<digest>.v3-<uuid>.txt`; the random part keeps two writers of the
      // same version from meeting in one file.
      const target = join(dirname(current), `${stem}.v${contentVersion}-${randomUUID()}${extname(current)}`);
      const { temporary } = storage.replaceText(target, request.content);
      // The file gets its final name before the record points to it. If the update isn't accepted,
      // the new file is discarded and the old one is still what the asset names.
      const answer = await undoingUnlessTaken(
        async () => {
          renameSyncWithSharingRetry(temporary, target);
          // The folder's entry must be on the disk before the record is, or a power cut could
          // leave a record that points to a name nobody finds.
          flushNames(dirname(target));
          // Size and digest are taken from the file itself, so the record describes the bytes as
          // they were stored.
          const { sha256, size } = storage.hashFile(target);
          const patch = {
            artifactPath: target,
            size,
            sha256,
            contentVersion,
            previousBlobId: asset.blobId,
            mimeType: mimeFor(target, asset.mimeType),
            ...(actionId && { writtenByAgent: true }),
          };
          return update(named, {
            ...(canvasId !== undefined && { canvasId }),
            ...(actionId && { actionId, previousSha256, fileWriteBasis }),
            expectedRevision,
            patch,
            action: 'file.content.write',
            summary: `修改文件 ${nameOf(asset)}`,
          });
        },
        () => {
          // The failure may come before the rename or after it, so both names are cleared.
          for (const path of [temporary, target]) discardFile(path);
        },
      );
      return answer.ok && actionId ? { ...answer, assetId: named.assetId, actionId, previousSha256 } : answer;
    },

    // Changes the label and the type in the record. The file keeps its name on the disk, which is
    // why restoring goes by `artifactPath` before the label.
    async rename(request: FileRenaming): Promise<AssetUpdateAnswer> {
      const named = namedAsset(request);
      const asset = await liveAsset(context, named);
      const label = safeName(request.newName);
      // The path isn't used afterwards. Resolving it here lets a refusal stop the renaming before
      // the record is touched.
      storage.resolveAsset(named.projectId, String(asset.artifactPath ?? ''));
      return update(named, {
        expectedRevision: request.expectedRevision,
        patch: { label, mimeType: renamedType(asset, label) },
        action: 'file.rename',
        summary: `重命名文件 ${nameOf(asset)}`,
      });
    },

    // Marks the record first and moves the file second. A process that dies in between leaves a
    // deleted asset whose file is still in its place, where `deletedFile` can find it.
    async delete(request: FileChange): Promise<FileChangeAnswer> {
      const named = namedAsset(request);
      const { projectId, assetId } = named;
      const asset = await repository.getAsset(projectId, assetId);
      if (!asset || asset.tombstoned) return alreadyDone(projectId);
      const file = asset.artifactPath ? storage.assetFileState(projectId, asset.artifactPath) : undefined;
      const { trash } = storage.roots(projectId);
      // The random part keeps files of the same name apart in the trash. For a file that is
      // already gone null is recorded, and restoring such an asset is refused.
      const trashPath = file?.present ? join(trash, `${randomUUID()}-${basename(file.path)}`) : null;
      const answer = await update(named, {
        expectedRevision: request.expectedRevision,
        patch: { available: false, tombstoned: true, status: 'deleted', trashPath },
        action: 'file.delete',
        summary: `删除文件 ${nameOf(asset)}`,
      });
      // The file stays in place when another asset names it too, although the record has a trash
      // path.
      if (answer.ok && trashPath && !(await sharesItsFile(context, projectId, asset))) {
        moveToTrash(file!.path, trashPath);
        // Somebody may have taken the deletion back before the file had moved.
        const now = await repository.getAsset(projectId, assetId);
        // A restoring in that gap clears the trash path, and a further deletion writes another
        // one. In both cases the record no longer knows this place in the trash, so the file goes
        // back.
        if (now && now.trashPath !== trashPath) moveBack(trashPath, file!.path);
      }
      return answer;
    },

    // The reverse order of deleting: the file is put in place first, then the record says it is
    // available. If the update isn't accepted, the file returns to the trash.
    async restore(request: FileChange): Promise<FileChangeAnswer> {
      const named = namedAsset(request);
      const { projectId, assetId } = named;
      const asset = await repository.getAsset(projectId, assetId);
      if (!asset) throw new Error('asset_not_found');
      if (!asset.tombstoned) return alreadyDone(projectId);
      if (!isNonEmptyText(asset.trashPath)) throw new Error('asset_trash_file_unavailable');
      // The stored name is preferred, as the label may have been changed since. The label serves
      // where no path was recorded.
      const name = safeName(asset.artifactPath ? basename(asset.artifactPath) : asset.label);
      const target = join(storage.roots(projectId).assets, name);
      const trashed = deletedFile(context, projectId, asset, target);
      // Equal paths mean that the file never left its place, so there is nothing to move, and
      // nothing to move back either.
      if (trashed !== target) {
        // Another file may have taken the name in the meantime; a rename could replace it without
        // a word.
        if (existsSync(target)) throw new Error('file_target_exists');
        renameSyncWithSharingRetry(trashed, target);
        flushNames(dirname(target));
      }
      return undoingUnlessTaken(
        () =>
          update(named, {
            expectedRevision: request.expectedRevision,
            patch: {
              available: true,
              tombstoned: false,
              status: 'ready',
              trashPath: null,
              artifactPath: target,
            },
            action: 'file.restore',
            summary: `恢复文件 ${nameOf(asset)}`,
          }),
        () => trashed !== target && moveBack(target, trashed),
      );
    },

    async relink(request: FileRelinking): Promise<AssetUpdateAnswer> {
      const named = namedAsset(request);
      const { name, mimeType, expectedRevision, canvasId } = request;
      const asset = await liveAsset(context, named);
      // An empty name falls through to the label like a missing one. The extension is lowered, so
      // `Scene.MP4` gives `.mp4`.
      const label = safeName(name || asset.label || 'relinked.bin');
      const extension = extname(label).toLowerCase();
      // The text is decoded before anything is staged, so an invalid one throws with nothing to
      // release.
      const staged = storage.stage(named.projectId, label, bytesFromBase64(request.dataBase64));
      try {
        // The `await` matters: without it `finally` would release the staged file while it is
        // still being read. Just three marks are taken from the metadata of the request, so it
        // can't set a path or a label that way.
        return await relinkAsset(context, {
          ...named,
          expectedRevision,
          canvasId,
          content: { sourcePath: staged.absolutePath, label, extension, mimeType },
          origin: pick(objectOf(request.metadata), ['webPage', 'ofOthers', 'writtenByAgent']),
          withoutFacts: 'refuse',
        });
      } finally {
        // Runs after success and after failure alike.
        releaseStaged(context, named.projectId, [staged.path]);
      }
    },
  };
}

/**
 * The id stands in for the path as well, so the listing doesn't tell where a file lies on the
 * disk.
 */
function fileEntry(asset: ProjectAsset): ProjectFileEntry {
  const { assetId, label, kind, mimeType, size, sha256, status, updatedAt } = asset;
  return {
    id: assetId,
    name: label ?? '',
    path: assetId,
    type: kind ?? '',
    mimeType,
    size,
    sha256,
    status,
    updatedAt,
  };
}

/** A new name doesn't change the bytes: it counts only where it tells a type that the asset can have. */
function renamedType({ kind = '', mimeType }: ProjectAsset, name: string): string {
  const named = mimeFor(name);
  // Films, sounds and pictures may change their type within their kind: a picture named `a.png`
  // becomes `image/png`, a film named `a.mp3` keeps what it had. Assets of other kinds take any
  // known type.
  const isPossible = named !== UNKNOWN_TYPE && (!MEDIA_KINDS.includes(kind) || named.startsWith(`${kind}/`));
  return isPossible ? named : (mimeType ?? named);
}

/** Pictures of the same content may have one file. It stays in its place, from where each of them can come back. */
async function sharesItsFile(
  { repository }: FileServiceContext,
  projectId: string,
  { assetId, artifactPath }: ProjectAsset,
): Promise<boolean> {
  const assets = await repository.listAssets(projectId);
  // The asset itself is left out by its id, since its own record names the path too.
  return assets.some((other) => other.assetId !== assetId && other.artifactPath === artifactPath);
}

/** In the trash, or still in its place when others need it too, or a process died between the record and the move. */
function deletedFile(
  { storage }: FileServiceContext,
  projectId: string,
  { artifactPath, trashPath }: ProjectAsset,
  place: string,
): string {
  try {
    return storage.resolveTrash(projectId, String(trashPath));
  } catch (error) {
    // Only a file missing from the trash leads to the place it had, and only if the record names
    // exactly that place and a file is there. Any other error is passed on.
    const isMissing = (error as Error).message === 'asset_trash_file_unavailable';
    if (isMissing && artifactPath === place && storage.assetFileState(projectId, place).present) return place;
    throw error;
  }
}

/** After the record says so: a file that can't be moved, or whose process dies here, is found where it was. */
function moveToTrash(path: string, trashPath: string): void {
  try {
    // The trash folder may not exist before the first deletion.
    mkdirSync(dirname(trashPath), { recursive: true });
    renameSyncWithSharingRetry(path, trashPath);
  } catch {
    // It only takes up room among the others.
  }
}

/**
 * Does nothing if the file is gone or its place is taken, so undoing a move doesn't replace a file
 * that came there later.
 */
function moveBack(from: string, to: string): void {
  if (existsSync(from) && !existsSync(to)) renameSyncWithSharingRetry(from, to);
}
