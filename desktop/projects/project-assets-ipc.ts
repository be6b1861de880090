// What pages ask of the files behind a project's assets: their bytes, their place on this machine, other files in their
// stead. A record's path is never taken for granted: the storage confines it first.
import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { mkdir, open, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { assetImportBatchFrom } from '../../config/contracts/asset-import-request.ts';
import { requirePayload, requireProjectId } from '../../config/contracts/identifiers.ts';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { isCount, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { MAX_WHOLE_ASSET_BYTES } from '../../config/contracts/limits.ts';
import { ASSET_FILES } from '../../config/contracts/operations/assets.ts';
import { createMediaProbeService } from '../../local-backend/assets/media-probe-service.ts';
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import { mediaFileVersion, mediaIdentity } from '../../local-backend/media/delivery/media-identity.ts';
import { UNKNOWN_TYPE } from '../../local-backend/media/delivery/mime-for.ts';
import type { WorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import { answerOperation } from '../app/ipc/answer-operation.ts';
import type { DesktopRuntime, IpcRegistry } from '../runtime/desktop-runtime.ts';
import { resolveProjectAssetForReveal } from './asset-place.ts';
import { MAX_GIVEN_BYTES, relinkFromPath } from './relink-from-path.ts';

export interface ProjectAssetsIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  projectStore: WorkerProjectStoreManager;
  /** The folder that directly holds the project folders. */
  projectsRoot: string;
  shell: Pick<DesktopRuntime['shell'], 'revealFile'>;
}

const MIB = 1024 ** 2;
/**
 * Both the default and the upper limit of one chunk; assetInfo tells it to the page as chunkBytes.
 */
const CHUNK_BYTES = MIB;
const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/;

export function registerProjectAssetsIpc(collaborators: ProjectAssetsIpcCollaborators): void {
  const { ipc, projectStore, projectsRoot, shell } = collaborators;
  const storage = createProjectFileStorage(undefined, { projectsRoot });

  // Looks the asset up anew for each request, so a chunk is read from wherever the record points
  // at that moment. With previewOnly true the lookup goes through getProjectCoverAsset instead of
  // getAsset.
  async function readableFile(payload: unknown): Promise<{ path: string; mimeType: string }> {
    const { projectId, assetId } = mediaIdentity(payload);
    const { previewOnly } = objectOf(payload);
    // A string such as "false" is truthy and would pick the cover lookup, so anything but a
    // boolean or a left-out flag is refused.
    if (previewOnly !== undefined && typeof previewOnly !== 'boolean') {
      throw new Error('PROJECT_ASSET_PREVIEW_FLAG_INVALID');
    }
    const asset = await projectStore[previewOnly ? 'getProjectCoverAsset' : 'getAsset'](projectId, assetId);
    if (!asset?.artifactPath) throw new Error('PROJECT_ASSET_NOT_FOUND');
    const path = storage.resolveAsset(projectId, String(asset.artifactPath));
    return { path, mimeType: textOf(asset.mimeType) || UNKNOWN_TYPE };
  }

  ipc.handle(CHANNELS.assetInfo, async (_sender, payload) => {
    const { path, mimeType } = await readableFile(payload);
    const status = await stat(path);
    const version = versionOf(status);
    return { name: basename(path), mimeType, size: status.size, version, chunkBytes: CHUNK_BYTES };
  });

  // The page passes back the version it got from assetInfo, so chunks of two different states of a
  // file are not joined. The default length does not shrink at the end: in a file of 2,621,440
  // bytes, offset 2,097,152 leaves 524,288, and the page must ask for no more than that.
  ipc.handle(CHANNELS.assetChunk, async (_sender, payload) => {
    const { offset, length = CHUNK_BYTES, version } = requirePayload(payload);
    if (!isCount(offset) || !isCount(length) || length < 1 || length > CHUNK_BYTES) {
      throw new Error('PROJECT_ASSET_RANGE_INVALID');
    }
    const { path } = await readableFile(payload);
    const file = await open(path);
    try {
      // Asks the open handle, not the path, so the status belongs to the very file being read even
      // if another one takes its place.
      const requireUnchanged = async () => {
        const status = await file.stat();
        if (versionOf(status) !== version) throw new Error('PROJECT_ASSET_CHANGED');
        return status;
      };
      const { size } = await requireUnchanged();
      // The first test keeps size - offset above zero for the second.
      if (offset >= size || length > size - offset) throw new Error('PROJECT_ASSET_RANGE_INVALID');
      // This memory is not cleared. The loop below fills all of it or throws, so no leftover bytes
      // reach the page.
      const bytes = Buffer.allocUnsafe(length);
      // One read may bring fewer bytes than asked. If 600 of 1000 arrive, the next turn asks for
      // 400 at offset + 600.
      for (let read = 0; read < length; ) {
        const { bytesRead } = await file.read(bytes, read, length - read, offset + read);
        // The file ended before the size just seen. Without this the loop would never finish.
        if (bytesRead === 0) throw new Error('PROJECT_ASSET_CHANGED');
        read += bytesRead;
      }
      // A write during the loop could have mixed old and new bytes, so the version is compared
      // once more before they are answered.
      await requireUnchanged();
      return { offset, size: length, base64: bytes.toString('base64') };
    } finally {
      await file.close();
    }
  });

  ipc.handle(CHANNELS.projectReadAssetBytes, async (_sender, payload) => {
    const { path, mimeType } = await readableFile(payload);
    const status = await stat(path);
    // Called only for its throw: folders and empty files stop here.
    versionOf(status);
    // Judged by the status, before anything is loaded into memory.
    if (status.size > MAX_WHOLE_ASSET_BYTES) throw new Error('PROJECT_ASSET_SIZE_INVALID');
    const bytes = await readFile(path);
    if (bytes.length !== status.size) throw new Error('PROJECT_ASSET_CHANGED');
    return { base64: bytes.toString('base64'), name: basename(path), mimeType, size: bytes.length };
  });

  answerOperation(ipc, ASSET_FILES.projectRevealAsset, async ({ projectId, assetId }) => {
    const found = await resolveProjectAssetForReveal({ projectStore, storage }, projectId, assetId);
    await shell.revealFile(found.path);
    return { opened: true, assetId: found.asset.assetId };
  });

  // Writes the given bytes to staging files, so that the store imports them by path. One bad item
  // ends the whole request before the store is called.
  ipc.handle(CHANNELS.projectImportAssetsBytes, async (_sender, payload) => {
    const request = requirePayload(payload);
    const projectId = requireProjectId(request.projectId);
    const { items } = request;
    if (!Array.isArray(items) || items.length === 0) throw new Error('asset_import_invalid');
    const folders: string[] = [];
    try {
      const staged = [];
      for (const given of items) {
        const { dataBase64, name, ...item } = objectOf(given);
        const bytes = bytesOf(dataBase64, 'asset_import_invalid', 'asset_import_size_invalid');
        // A folder for each item lets two items carry the same name.
        const folder = join(storage.projectsRoot, '_import-staging', randomUUID());
        // Noted before it is made, so the cleanup also covers a step that fails halfway.
        folders.push(folder);
        await mkdir(folder, { recursive: true });
        const sourcePath = join(folder, stagedName(name));
        await writeFile(sourcePath, bytes, { flag: 'wx' });
        // sourcePath comes after the spread and so replaces one that the page sent.
        staged.push({ ...item, sourcePath });
      }
      // The await matters: without it the cleanup would delete the staged files while the store
      // still needs them.
      return await projectStore.importAssets(projectId, assetImportBatchFrom({ ...request, items: staged }));
    } finally {
      // A failed removal is swallowed, so it hides neither the answer nor the first error.
      for (const folder of folders) await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  });

  const relinking = { repository: projectStore, storage, mediaProbe: createMediaProbeService() };

  ipc.handle(CHANNELS.relinkAssetFromPath, async (_sender, payload) => {
    const { sourcePath, name } = requirePayload(payload);
    return relinkFromPath(relinking, { ...relinkedAsset(payload), sourcePath, name: textOf(name) });
  });

  ipc.handle(CHANNELS.projectRelinkAssetBytes, async (_sender, payload) => {
    const target = relinkedAsset(payload);
    const { dataBase64, name } = requirePayload(payload);
    const bytes = bytesOf(dataBase64, 'ASSET_RELINK_BASE64_INVALID', 'ASSET_RELINK_SIZE_INVALID');
    const folder = join(storage.projectsRoot, '_relink-staging');
    // The extension is taken from the given name: "Photo.JPG" is staged as a random name with
    // .jpg, while "photo" or no name gets .png.
    const fileName = basename(textOf(name)) || 'cover.png';
    const sourcePath = join(folder, `${randomUUID()}${extname(fileName).toLowerCase() || '.png'}`);
    await mkdir(folder, { recursive: true });
    try {
      await writeFile(sourcePath, bytes, { flag: 'wx' });
      // Awaited so that the staged file outlives the relinking. Only the file is removed
      // afterwards, since other requests share the folder.
      return await relinkFromPath(relinking, { ...target, sourcePath, name: textOf(name) });
    } finally {
      await rm(sourcePath, { force: true }).catch(() => {});
    }
  });
}

/**
 * Shared by both ways of relinking. Only the project id is checked here; a missing asset id
 * becomes an empty string and a missing revision NaN.
 */
function relinkedAsset(payload: unknown) {
  const { projectId, assetId, expectedRevision } = requirePayload(payload);
  return {
    projectId: requireProjectId(projectId),
    assetId: String(assetId ?? ''),
    expectedRevision: Number(expectedRevision),
  };
}

/**
 * Gives the token that chunks are compared by, and refuses whatever is not a file with at least
 * one byte.
 */
function versionOf(status: Stats): string {
  if (!status.isFile() || status.size < 1) throw new Error('PROJECT_ASSET_SIZE_INVALID');
  return mediaFileVersion(status);
}

/**
 * Node skips characters that are not base64 instead of failing, so the text is checked first.
 * "QUI=" gives 2 bytes; "QUI" is malformed by its length; an empty text passes the pattern and
 * fails on size.
 */
function bytesOf(value: unknown, malformed: string, wrongSize: string): Buffer {
  const text = textOf(value);
  if (text.length % 4 !== 0 || !BASE64.test(text)) throw new Error(malformed);
  const bytes = Buffer.from(text, 'base64');
  if (bytes.length < 1 || bytes.length > MAX_GIVEN_BYTES) throw new Error(wrongSize);
  return bytes;
}

/** The store reads the kind of file from it. */
function stagedName(given: unknown): string {
  // "my photo(1).png" becomes "my_photo_1_.png", so the extension survives.
  const name = basename(textOf(given)).replaceAll(/[^A-Za-z0-9._-]/g, '_');
  // An empty name, "." or ".." would point at the staging folder or its parent instead of a file.
  return /^\.{0,2}$/.test(name) ? 'asset.bin' : name;
}
