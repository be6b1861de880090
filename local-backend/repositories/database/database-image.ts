// The database of an open project lives in memory and exists on disk as one file, which is always replaced whole.
// These functions save it, read it with the copies that stand by for a damaged one, and notice another writer.
import { randomUUID } from 'node:crypto';
import {
  constants,
  copyFileSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import {
  discardFile,
  flushNames,
  renameSyncWithSharingRetry,
  writeFlushedFileSync,
} from '../../files/atomic-file.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { isAccessError } from '../../files/error-code.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import { noteUnknownWriter, signWritten } from '../projects/own-signature.ts';
import { buildProjectSidecar, SCHEMA_VERSION, writeProjectSidecar } from '../projects/project-sidecar.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { ProjectDatabase } from './engine.ts';
import { readMeta } from './meta-table.ts';
import { isPayloadReference } from './payload-files.ts';

export const RECOVERY_BACKUP_LIMIT = 2;
export const DATABASE_NAME = 'project.sqlite';
export const RECOVERY_FOLDER = '.recovery';
const LEFTOVER = /^project\.(?:json|sqlite)\.(?:tmp|recover|move)-/;

export interface FlushAnswer {
  ok: true;
  projectId: string;
  revision: number;
  document: CanvasDocument;
  updatedAt: number;
  flushedAt: number;
}

/** Saves the image. Nothing on disk changes before its bytes are verified. */
export function persist(store: ProjectStore): void {
  const { image, projectId, projectDirectory, payloadFiles } = store;
  if (image.isSavedLater) return;
  if (signatureOf(store.databasePath) !== image.persistedSignature) {
    throw new Error('project_database_changed_during_write');
  }
  const hasSnapshot = image.db.get('SELECT 1 FROM snapshots WHERE id = 1') !== undefined;
  signWritten(image.db);
  const bytes = image.db.serialize();
  image.db.examine(bytes, (db) => {
    verifyStructure(db, projectId);
    const column = hasSnapshot && activeColumn(db);
    // A canvas that this store didn't write is no matter of this save, which may be one of another canvas.
    if (column && isInline(column)) verifySnapshot(db, payloadFiles, true);
    else if (column && payloadFiles.holdsValidDocument(column)) payloadFiles.proveDocument(column);
  });
  if (hasSnapshot && !image.isSavedWithoutCopy) writeVerifiedRecoveryBackup(store, bytes);
  replaceDatabaseFile(store, bytes);
  if (hasSnapshot) {
    try {
      writeProjectSidecar(
        projectDirectory,
        buildProjectSidecar(image.db, projectId, image.persistedSignature),
      );
    } catch {
      // The list reads the database's pages until the next save writes the sidecar again.
    }
  }
  try {
    payloadFiles.commitSessionIndex(image.db);
  } catch (error) {
    console.error('PROJECT_SESSION_INDEX_REPAIR_PENDING', error);
  }
}

/** Keeps verified bytes beside the database, and of older such copies the latest. */
export function writeVerifiedRecoveryBackup(store: ProjectStore, bytes: Uint8Array): void {
  const folder = ensureContained(store.projectsRoot, join(store.projectDirectory, RECOVERY_FOLDER));
  mkdirSync(folder, { recursive: true });
  const older = recoveryImages(folder);
  // The newest copy must sort first even after the clock was set back.
  const stamp = Math.max(Date.now(), ...older.map((name) => stampOf(name) + 1));
  const path = join(folder, `project-${String(stamp).padStart(16, '0')}-${randomUUID()}.sqlite`);
  try {
    writeFileSync(path, bytes, { flag: 'wx' });
  } catch (error) {
    discardFile(path);
    throw error;
  }
  for (const name of older.slice(RECOVERY_BACKUP_LIMIT - 1)) discardFile(join(folder, name));
}

/** Puts other bytes in place of the database in memory. */
export function restoreDatabase(store: ProjectStore, bytes: Uint8Array): void {
  replaceDatabase(store, openProjectDatabase(bytes));
}

function replaceDatabase(store: ProjectStore, db: ProjectDatabase): void {
  const previous = store.image.db;
  db.payloadFiles = store.payloadFiles;
  store.image.db = db;
  previous.close();
}

/** Takes over what another process saved since this store last looked. A damaged file leaves the store as it was. */
export function reloadIfStale(store: ProjectStore): void {
  const { image, databasePath } = store;
  const signature = signatureOf(databasePath);
  if (image.persistedSignature !== null) {
    if (signature === null) throw new Error('project_not_found');
    if (signature === image.persistedSignature) return;
    const db = openSoundDatabase(readFileSync(databasePath), store.projectId);
    noteUnknownWriter(db, () => false);
    replaceDatabase(store, db);
  }
  image.persistedSignature = signature;
}

function openSoundDatabase(bytes: Uint8Array, projectId: string): ProjectDatabase {
  const db = openProjectDatabase(bytes);
  try {
    verifyStructure(db, projectId);
    return db;
  } catch (cause) {
    db.close();
    throw new Error('project_database_corrupt', { cause });
  }
}

/** Saves on request, and answers the state that is now on disk. */
export function flush(store: ProjectStore): FlushAnswer {
  reloadIfStale(store);
  if (!readSnapshotRow(store.image.db)) throw new Error('project_not_bootstrapped');
  persist(store);
  const { revision, document_json, updated_at } = readSnapshotRow(store.image.db)!;
  return {
    ok: true,
    projectId: store.projectId,
    revision,
    document: store.payloadFiles.read(document_json) as CanvasDocument,
    updatedAt: updated_at,
    flushedAt: Date.now(),
  };
}

/**
 * The image that a project's database becomes once its folder has the name of `projectId`. It is written before the
 * folder gets that name, and counts from then on: no crash leaves a project that no id opens.
 */
export const movedDatabase = (projectDirectory: string, projectId = basename(projectDirectory)): string =>
  join(projectDirectory, `${DATABASE_NAME}.move-${projectId}`);

/** The database of a project folder, or while that is missing the newest copy, which the next opening puts in place. */
export function databaseFile(projectDirectory: string): string | undefined {
  const moved = movedDatabase(projectDirectory);
  if (isThere(moved)) return moved;
  const file = join(projectDirectory, DATABASE_NAME);
  if (isThere(file)) return file;
  return recoveryCopies(projectDirectory)[0];
}

/** The copies that stand by for a project's database, newest first. */
export function recoveryCopies(projectDirectory: string): string[] {
  const folder = join(projectDirectory, RECOVERY_FOLDER);
  return recoveryImages(folder).map((name) => join(folder, name));
}

/** Modification time and size of a file as one text; null when it can't be examined. */
export function signatureOf(path: string): string | null {
  try {
    const { mtimeMs, size } = statSync(path);
    return `${mtimeMs}:${size}`;
  } catch {
    return null;
  }
}

/** Opens an image of a project, or an empty database; bytes that hold no database are refused at once. */
export function openProjectDatabase(bytes?: Uint8Array): ProjectDatabase {
  let db: ProjectDatabase | undefined;
  try {
    db = new ProjectDatabase(bytes);
    db.get('SELECT count(*) FROM sqlite_master');
    return db;
  } catch (error) {
    db?.close();
    throw new Error('project_database_corrupt', { cause: error });
  }
}

/**
 * Whether these bytes are a sound database of this project, and with `requireSnapshot` one whose canvas document can
 * be read. Answers true or fails. Documents of older versions are not validated: opening the project repairs them.
 */
export function verifyDatabaseBytes(
  bytes: Uint8Array,
  projectId: string,
  requireSnapshot = true,
  projectDirectory?: string,
): true {
  return withDatabase(bytes, (db) => {
    verifyStructure(db, projectId);
    if (requireSnapshot) {
      const payloadFiles =
        projectDirectory === undefined ? undefined : new ProjectPayloadFiles(projectDirectory);
      verifySnapshot(db, payloadFiles, isCurrentVersion(db));
    }
    return true;
  });
}

/** The revision that a sound image holds, whatever the state of its canvas document; null without a snapshot. */
export function readSnapshotRevision(bytes: Uint8Array, projectId: string): number | null {
  return withDatabase(bytes, (db) => {
    verifyStructure(db, projectId);
    return readSnapshotRow(db)?.revision ?? null;
  });
}

/**
 * Whether a project can be opened from these bytes. A canvas whose file is damaged is put right when it is read, and
 * keeps nobody from the others; only a database of an older version must have its canvas for the way to the present one.
 */
export function verifyForOpening(bytes: Uint8Array, projectId: string, projectDirectory: string): void {
  withDatabase(bytes, (db) => {
    verifyStructure(db, projectId);
    const isCurrent = isCurrentVersion(db);
    if (isCurrent && readSnapshotRow(db) && !isInline(activeColumn(db))) return;
    verifySnapshot(db, new ProjectPayloadFiles(projectDirectory), isCurrent);
  });
}

/**
 * The bytes to open: those of "project.sqlite", or when they are damaged those of the newest good copy, which then
 * takes the file's place. A file that can't be read at the moment is no damaged file: that error passes unchanged.
 * Nothing for a new project, which has neither file nor copy. `onRecovered` learns why a copy was needed.
 */
export function readDatabaseWithRecovery(
  projectDirectory: string,
  databasePath: string,
  projectId: string,
  onRecovered: (reason: string) => void = () => {},
): Uint8Array | undefined {
  removeLeftovers(databasePath);
  if (!isThere(databasePath)) {
    const copy = recoverDatabase(projectDirectory, databasePath, projectId);
    if (copy) onRecovered('project_database_missing');
    return copy;
  }
  const bytes = readFileSync(databasePath);
  let failure: unknown;
  try {
    verifyForOpening(bytes, projectId, projectDirectory);
    return bytes;
  } catch (error) {
    // What this version can't read of a later one's database is no damage either: opening it will say so.
    if (isAccessError(error)) throw error;
    if (isOfLaterVersion(bytes)) return bytes;
    failure = error;
  }
  const code = failure instanceof Error ? failure.message : '';
  const recovered = recoverDatabase(projectDirectory, databasePath, projectId);
  if (recovered) {
    onRecovered(code);
    return recovered;
  }
  // A project that has no first document yet opens as it is.
  if (code === 'project_not_bootstrapped') return bytes;
  if (code.startsWith('project_')) throw failure;
  throw new Error('project_database_corrupt', { cause: failure });
}

/** Whether a name in ".recovery" is that of a recovery image. */
export function isProjectRecoverySnapshot(name: string): boolean {
  return /^project-[0-9]+-[0-9a-f-]+\.sqlite$/i.test(name);
}

function replaceDatabaseFile({ databasePath, image, payloadFiles }: ProjectStore, bytes: Uint8Array): void {
  const temporary = `${databasePath}.tmp-${randomUUID()}`;
  try {
    writeFlushedFileSync(temporary, bytes, 'wx');
    payloadFiles.flush();
    makeNewerThan(databasePath, temporary);
    renameSyncWithSharingRetry(temporary, databasePath);
  } catch (error) {
    image.persistenceFailed = true;
    discardFile(temporary);
    throw error;
  }
  image.persistedSignature = signatureOf(databasePath);
  image.persistenceFailed = false;
  flushNames(dirname(databasePath));
}

/**
 * Other processes know a new image by its time and size: two saves within one tick of the clock must differ. The tick
 * of some file systems is two seconds long.
 */
function makeNewerThan(replaced: string, file: string): void {
  const before = statSync(replaced, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  for (let ahead = 1; ahead <= 4096 && statSync(file).mtimeMs <= before; ahead *= 2) {
    utimesSync(file, new Date(), (Math.ceil(before) + ahead) / 1000);
  }
}

function recoverDatabase(
  projectDirectory: string,
  databasePath: string,
  projectId: string,
): Uint8Array | undefined {
  const folder = join(projectDirectory, RECOVERY_FOLDER);
  for (const name of recoveryImages(folder)) {
    const bytes = readSoundCopy(join(folder, name), projectId, projectDirectory);
    if (!bytes) continue;
    // A full disk fails here: an older copy that is small enough to fit must not take the place of a newer one.
    replaceDamagedDatabase(databasePath, bytes);
    return bytes;
  }
  return undefined;
}

function readSoundCopy(path: string, projectId: string, projectDirectory: string): Uint8Array | undefined {
  try {
    if (lstatSync(path).isSymbolicLink()) return undefined;
    const bytes = readFileSync(path);
    verifyForOpening(bytes, projectId, projectDirectory);
    return bytes;
  } catch {
    // The next older copy may do.
    return undefined;
  }
}

/** Keeps a damaged file under another name. It is copied, so that no crash leaves the project without a file. */
function replaceDamagedDatabase(databasePath: string, bytes: Uint8Array): void {
  const setAside = `${databasePath}.corrupt-${Date.now()}-${randomUUID()}`;
  const temporary = `${databasePath}.recover-${randomUUID()}`;
  try {
    writeFlushedFileSync(temporary, bytes, 'wx');
    if (isThere(databasePath)) copyFileSync(databasePath, setAside, constants.COPYFILE_EXCL);
    makeNewerThan(databasePath, temporary);
    renameSyncWithSharingRetry(temporary, databasePath);
  } catch (error) {
    discardFile(temporary);
    discardFile(setAside);
    throw error;
  }
  flushNames(dirname(databasePath));
}

/** The names of the recovery images in a folder, newest first. */
const recoveryImages = (folder: string): string[] =>
  optionalNames(folder).filter(isProjectRecoverySnapshot).sort().reverse();

function stampOf(recoveryImage: string): number {
  return Number(recoveryImage.split('-')[1]);
}

/** What a process that was killed in mid-save left behind. No save takes an hour. */
function removeLeftovers(databasePath: string): void {
  const folder = dirname(databasePath);
  for (const name of readdirSync(folder)) {
    if (!LEFTOVER.test(name)) continue;
    const path = join(folder, name);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (found && Date.now() - found.mtimeMs > 3600_000) discardFile(path);
  }
}

function withDatabase<T>(bytes: Uint8Array, work: (db: ProjectDatabase) => T): T {
  const db = new ProjectDatabase(bytes);
  try {
    return work(db);
  } finally {
    db.close();
  }
}

function verifyStructure(db: ProjectDatabase, projectId: string): void {
  const [verdict] = Object.values(db.get('PRAGMA integrity_check(1)') ?? {});
  if (verdict !== 'ok') throw new Error('project_database_integrity_failed');
  if (!hasTable(db, 'meta')) throw new Error('project_database_schema_missing');
  if (!hasTable(db, 'project_info')) return;
  const info = db.get('SELECT project_id FROM project_info WHERE id = 1');
  if (info?.project_id !== projectId) throw new Error('project_database_identity_mismatch');
}

function verifySnapshot(
  db: ProjectDatabase,
  payloadFiles: ProjectPayloadFiles | undefined,
  mustBeValid: boolean,
): void {
  const column = readSnapshotRow(db)?.document_json;
  if (!column) throw new Error('project_not_bootstrapped');
  const text = payloadFiles ? payloadFiles.readText(column) : column;
  if (mustBeValid && payloadFiles?.holdsValidDocument(column)) return;
  const document: unknown = JSON.parse(text);
  if (mustBeValid) requireDocument(document);
}

/** Documents of older versions may break rules that came later: opening the project repairs them. */
export function isCurrentVersion(db: ProjectDatabase): boolean {
  return (
    Number(readMeta(db, 'schema_version')) === SCHEMA_VERSION && readMeta(db, 'file_payloads_version') === '2'
  );
}

/** Fails when the system doesn't say. */
function isThere(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false }) !== undefined;
}

function isOfLaterVersion(bytes: Uint8Array): boolean {
  try {
    return withDatabase(bytes, (db) => Number(readMeta(db, 'schema_version')) > SCHEMA_VERSION);
  } catch {
    return false;
  }
}

function activeColumn(db: ProjectDatabase): string {
  return readSnapshotRow(db)?.document_json ?? 'null';
}

/** Whether a canvas lies in the database itself, and not in a file beside it. */
function isInline(column: string): boolean {
  return !isPayloadReference(JSON.parse(column));
}

function readSnapshotRow(db: ProjectDatabase) {
  if (!hasTable(db, 'snapshots')) return undefined;
  return db.get<{ revision: number; document_json: string; updated_at: number }>(
    'SELECT revision, document_json, updated_at FROM snapshots WHERE id = 1',
  );
}

function hasTable(db: ProjectDatabase, name: string): boolean {
  return db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", name) !== undefined;
}
