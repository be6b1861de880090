// Copies what an import brings into the project's folder before the import takes the project's lock. Others go on working
// meanwhile; under the lock a finished file only gets its name.
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { AssetImportBatch, AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import { MAX_IMPORTED_ASSET_BYTES } from '../../assets/media-types.ts';
import { inspectModel } from '../../assets/owned-model.ts';
import { discardFile, flushFileSync } from '../../files/atomic-file.ts';
import { isBrowserImportStagedFile, stageBrowserImportBlob } from '../../files/browser-import-staging.ts';
import type { FileIdentity } from '../../files/file-identity.ts';
import { copyHashed, hashInBlocks } from '../../files/metered-copy.ts';
import { RECOVERY_FILE } from '../../files/work-folders.ts';
import { reusableAssetByContent } from '../assets/asset-rows.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { isPreservedOutput } from './recovered-audio.ts';

export interface StagedContent extends FileIdentity {
  /** Its temporary file, and the stored one once the import has given it its name. */
  path: string;
  isStored: boolean;
  /** Where its name doesn't say what it is. */
  extension?: string;
}

/** By the path that the items name. */
export type StagedContents = ReadonlyMap<string, StagedContent>;

const NAME = /^\.import-[0-9a-f-]{36}$/;
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000;
const UPLOADS_ABANDONED_AFTER_MS = 7 * ABANDONED_AFTER_MS;

// They belong to the payload for as long as its call runs.
const ofPayload = new WeakMap<object, StagedContents>();

export const stagedContentsOf = (payload: object): StagedContents => ofPayload.get(payload) ?? new Map();

/** For a payload that is made from another one. */
export function shareStagedContents(from: object, to: object): void {
  ofPayload.set(to, stagedContentsOf(from));
}

export interface ImportFolder {
  projectsRoot: string;
  assetDirectory: string;
  /** The project as this thread has it in memory: it may be behind, so it only spares work. */
  store?: ProjectStore;
}

/**
 * Takes the payload of an import of one or of several files. What can't be copied is left to the import, which has a
 * code for each fault. Answers what removes the copies that were not used.
 */
export async function stageImport(payload: unknown, folder: ImportFolder): Promise<() => void> {
  const staged = new Map<string, StagedContent>();
  const discard = () => {
    for (const { path, isStored } of staged.values()) if (!isStored) discardFile(path);
  };
  if (!isObject(payload) || isBehind(payload, folder.store)) return discard;
  const items = payload.items === undefined ? [payload] : listOf(payload.items);
  if (items.length > 100) return discard;
  for (const item of items as Partial<AssetImportItem>[]) {
    const { sourcePath } = item ?? {};
    if (typeof sourcePath !== 'string' || staged.has(sourcePath) || isStoredAlready(item, folder.store))
      continue;
    const path = join(folder.assetDirectory, `.import-${randomUUID()}`);
    try {
      mkdirSync(folder.assetDirectory, { recursive: true });
      const identity = await copyContent(item, sourcePath, path, folder.projectsRoot);
      if (!identity) continue;
      const type = isUntypedOutput(item) ? await typeByContent(item, path) : {};
      staged.set(sourcePath, { ...identity, ...type, path, isStored: false });
    } catch {
      discardFile(path);
    }
  }
  ofPayload.set(payload, staged);
  return discard;
}

/** A project that was copied from somebody may have a link in its place, which leads to anything. */
const isOwnFolder = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

/** What a process that died in the middle of an import left behind. */
export function removeAbandonedImports(assetDirectory: string): void {
  if (!isOwnFolder(assetDirectory)) return;
  for (const name of readdirSync(assetDirectory)) {
    const path = join(assetDirectory, name);
    const found = NAME.test(name) && lstatSync(path, { throwIfNoEntry: false });
    if (found && Date.now() - found.mtimeMs > ABANDONED_AFTER_MS) discardFile(path);
  }
}

/**
 * Uploads that nobody committed. What was staged last week may still be asked for, and finished work that could not be saved
 * stays.
 */
export function removeAbandonedUploads(stagingDirectory: string): void {
  if (!isOwnFolder(stagingDirectory)) return;
  for (const name of readdirSync(stagingDirectory)) {
    const path = join(stagingDirectory, name);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found || Date.now() - found.mtimeMs < UPLOADS_ABANDONED_AFTER_MS) continue;
    if (existsSync(join(path, RECOVERY_FILE))) continue;
    try {
      rmSync(path, { recursive: true, force: true });
    } catch {
      // Another program holds it: it goes another day.
    }
  }
}

/** Only a download of a browser import may be larger than other files, and need not be copied. */
export function isBrowserDownload(item: Partial<AssetImportItem>, projectsRoot: string): boolean {
  const provenance = item.metadata?.provenance;
  const isDeclared = isObject(provenance) && provenance.source === 'browser-extension';
  return isDeclared && isBrowserImportStagedFile(projectsRoot, String(item.sourcePath));
}

/** People write in texts and tables: what equals another one today is a file of its own tomorrow. */
export const sharesContent = ({ kind, forceCopy }: Partial<AssetImportItem>): boolean =>
  !forceCopy && kind !== 'file';

/** A generation that broke off leaves its work under a name that says nothing of its kind. */
export const isUntypedOutput = ({ metadata, sourcePath }: Partial<AssetImportItem>): boolean =>
  isPreservedOutput(objectOf(metadata)) && extname(textOf(sourcePath)).toLowerCase() === '.bin';

async function typeByContent(
  { kind }: Partial<AssetImportItem>,
  path: string,
): Promise<{ extension: string }> {
  const { extension } =
    kind === 'file' ? await inspectModel(path) : await createMediaProbeService().inspect(path, kind);
  return { extension };
}

async function copyContent(
  item: Partial<AssetImportItem>,
  sourcePath: string,
  path: string,
  projectsRoot: string,
): Promise<FileIdentity | undefined> {
  const found = statSync(sourcePath);
  if (!found.isFile() || found.size === 0) return undefined;
  if (isBrowserDownload(item, projectsRoot)) {
    stageBrowserImportBlob(sourcePath, path);
    flushFileSync(path);
    return hashInBlocks(path);
  }
  if (found.size > MAX_IMPORTED_ASSET_BYTES) return undefined;
  return copyHashed(sourcePath, path);
}

/** A basis older than the project's revision will be refused: nothing needs to be copied for that. */
function isBehind(payload: Partial<AssetImportBatch>, store: ProjectStore | undefined): boolean {
  if (payload.onAnyRevision) return false;
  const revision = store?.image.db.get<{ revision: number }>(
    'SELECT revision FROM snapshots WHERE id = 1',
  )?.revision;
  return revision !== undefined && !(Number(payload.expectedRevision) >= revision);
}

function isStoredAlready(item: Partial<AssetImportItem>, store: ProjectStore | undefined): boolean {
  const { sha256, byteSize } = item;
  return (
    sharesContent(item) &&
    store !== undefined &&
    reusableAssetByContent(store.image.db, sha256, byteSize) !== null
  );
}
