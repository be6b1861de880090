// The contents of text files that an undo entry pins, so that a step brings them back with the canvas. Every version
// of such a file stays in the asset folder; an entry holds only which one it was.
import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isClicked, READ } from '../../../config/contracts/values/clicked-names.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { type FileIdentity, hashFile } from '../../files/file-identity.ts';
import { type AssetRecord, recoverAssetNode } from '../assets/asset-recovery.ts';
import { registerAssetBlob } from '../assets/asset-rows.ts';
import type { ProjectStore } from '../projects/project-store.ts';

export interface FileContentVersion {
  assetId: string;
  blobId: string;
  sha256: string;
  size: number;
  /** Relative to the project's asset folder, with "/" between its parts. */
  path: string;
  mimeType?: string;
}

const BLOB_ID = /^blob:sha256:[a-f0-9]{64}$/;
const ABSOLUTE_PATH = /^([/\\]|[a-zA-Z]:)/;

const VERSIONS = Symbol('file content versions');
type Versioned = CanvasDocument & { [VERSIONS]?: FileContentVersion[] };

/** Attaches versions to a document of the history, outside its JSON. */
export function withFileContentVersions(document: CanvasDocument, versions: unknown): CanvasDocument {
  if (versions === undefined) return document;
  if (!Array.isArray(versions)) throw failure('file_history_invalid');
  if (versions.length > 0) Object.defineProperty(document, VERSIONS, { value: versions, configurable: true });
  return document;
}

export function fileContentVersions(document: CanvasDocument): FileContentVersion[] | undefined {
  return (document as Versioned)[VERSIONS];
}

/** What the named text files hold at this moment. Runs inside the caller's transaction. */
export function captureFileContentVersions(
  store: ProjectStore,
  assetIds: readonly string[],
): FileContentVersion[] {
  return assetIds.map((assetId) => {
    const asset = requireTextFile(readAsset(store, assetId));
    const path = ensureContained(store.assetDirectory, String(asset.artifactPath ?? ''));
    const { sha256, size } = hashFile(path);
    const isOtherDigest = Boolean(asset.sha256) && String(asset.sha256).toLowerCase() !== sha256;
    if (isOtherDigest || (asset.size != null && asset.size !== size)) throw failure('file_history_altered');
    const { blobId } = registerAssetBlob(store.image.db, { ...asset, sha256, size }) as { blobId: string };
    return {
      assetId,
      blobId,
      sha256,
      size,
      path: relative(store.assetDirectory, path).replaceAll('\\', '/'),
      ...(typeof asset.mimeType === 'string' && { mimeType: asset.mimeType }),
    };
  });
}

/**
 * Points the files at the given versions and the document's nodes at the files. Nothing is written unless every
 * version proves to be intact.
 */
export function restoreFileContentVersions(
  store: ProjectStore,
  document: CanvasDocument,
  versions: unknown,
  now: number,
): CanvasDocument {
  if (versions === undefined) return document;
  if (!Array.isArray(versions)) throw failure('file_history_invalid');
  if (versions.length === 0) return document;
  const assets = readAssets(store);
  const restored = new Map<string, AssetRecord>();
  for (const version of versions) {
    if (restored.has(version?.assetId)) throw failure('file_history_repeated');
    const path = fileContentVersionPath(store, version);
    const asset = requireTextFile(assets.get(version.assetId));
    requireIntactVersion(store, version, path);
    const next = assetAtVersion(asset, version, path, now);
    restored.set(version.assetId, next);
    assets.set(version.assetId, next);
  }
  for (const [assetId, asset] of restored) {
    store.image.db.run(
      'UPDATE assets SET metadata_json = ?, updated_at = ? WHERE asset_id = ?',
      JSON.stringify(asset),
      now,
      assetId,
    );
  }
  const recover = (node: CanvasDocument['nodes'][number]) =>
    [...restored].reduce(
      (current, [assetId, asset]) => recoverAssetNode(current, assetId, asset, assets),
      node,
    );
  return { ...document, nodes: document.nodes.map(recover) };
}

function assetAtVersion(
  asset: AssetRecord,
  version: FileContentVersion,
  path: string,
  now: number,
): AssetRecord {
  const isOtherContent = asset.sha256 !== version.sha256 || asset.size !== version.size;
  const contentVersion = Number(asset.contentVersion) || 1;
  return {
    ...asset,
    artifactPath: path,
    url: pathToFileURL(path).href,
    sha256: version.sha256,
    size: version.size,
    blobId: version.blobId,
    mimeType: version.mimeType ?? asset.mimeType,
    available: true,
    status: 'ready',
    contentVersion: isOtherContent ? contentVersion + 1 : asset.contentVersion,
    previousBlobId: isOtherContent ? asset.blobId : asset.previousBlobId,
    updatedAt: now,
  };
}

/** Where the project keeps this version; refuses one that names no file of its asset folder. */
export function fileContentVersionPath(store: ProjectStore, version: unknown): string {
  if (!isVersion(version)) throw failure('file_history_invalid');
  const path = ensureContained(store.assetDirectory, join(store.assetDirectory, ...version.path.split('/')));
  // With an archive from another computer it may have come under a name by which it is only read.
  return isClicked(path) && !existsSync(path) && existsSync(path + READ) ? path + READ : path;
}

function isVersion(value: unknown): value is FileContentVersion {
  const { assetId, blobId, sha256, size, path } = (value ?? {}) as Record<string, unknown>;
  return (
    typeof assetId === 'string' &&
    typeof blobId === 'string' &&
    BLOB_ID.test(blobId) &&
    blobId === `blob:sha256:${sha256}` &&
    Number.isSafeInteger(size) &&
    (size as number) >= 0 &&
    typeof path === 'string' &&
    !ABSOLUTE_PATH.test(path) &&
    !path.split(/[/\\]/).includes('..')
  );
}

function requireIntactVersion({ image }: ProjectStore, version: FileContentVersion, path: string): void {
  let file: FileIdentity;
  try {
    file = hashFile(path);
  } catch (cause) {
    throw failure('file_history_altered', {}, { cause });
  }
  if (file.sha256 !== version.sha256 || file.size !== version.size) throw failure('file_history_altered');
  // A content is listed with one of its files: a clean-up that removed that one has taken it off the list.
  registerAssetBlob(image.db, { kind: 'file', artifactPath: path, ...file });
}

function requireTextFile(asset: AssetRecord | undefined): AssetRecord {
  if (asset?.kind !== 'file' || asset.tombstoned) throw failure('file_history_of_deleted');
  return asset;
}

function readAsset(store: ProjectStore, assetId: string): AssetRecord | undefined {
  const row = store.image.db.get<{ metadata_json: string }>(
    'SELECT metadata_json FROM assets WHERE asset_id = ?',
    assetId,
  );
  return row && JSON.parse(row.metadata_json);
}

function readAssets(store: ProjectStore): Map<string, AssetRecord> {
  const rows = store.image.db.all<{ asset_id: string; metadata_json: string }>(
    'SELECT asset_id, metadata_json FROM assets WHERE json_valid(metadata_json)',
  );
  return new Map(rows.map((row) => [row.asset_id, JSON.parse(row.metadata_json)]));
}
