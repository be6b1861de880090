// Opens a project: reads its database, brings it to the present version and saves it once.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureContained } from '../../files/contained-path.ts';
import { isWriteRefusal } from '../../files/error-code.ts';
import { deletedSessionIds, reconcileDeletedSessions } from '../agents/deleted-sessions.ts';
import { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import { noteAlteredPages } from '../assets/altered-pages.ts';
import { completeCanvasDeletions } from '../canvases/canvas-directory-repair.ts';
import { dropStepsBeyondMost } from '../canvases/canvas-history.ts';
import { createStoredDocuments } from '../canvases/stored-documents.ts';
import { removeAbandonedImports, removeAbandonedUploads } from '../imports/staged-content.ts';
import { openOwnProjects } from '../projects/own-projects.ts';
import { noteUnknownWriter } from '../projects/own-signature.ts';
import { lastSavedRevision } from '../projects/project-sidecar.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { completeMove } from '../relocation/complete-move.ts';
import { deleteRemovedFiles } from '../removal/removed-files.ts';
import { migrateCanvasSnapshots } from './canvas-migration.ts';
import {
  isCurrentVersion,
  openProjectDatabase,
  persist,
  RECOVERY_FOLDER,
  readDatabaseWithRecovery,
  signatureOf,
} from './database-image.ts';
import { migratePayloadFiles, normalizePortableDocuments } from './payload-migration.ts';
import { continueFromCopy } from './restored-state.ts';
import { createCanvasSnapshotSchema, createStoreSchema } from './schema.ts';
import { migrateSchema, requireKnownVersion } from './schema-migrations.ts';

/**
 * The database is read into memory, checked, migrated there and saved once. A failure after the
 * store exists closes it and is passed on, so a caller gets either a usable store or an error.
 */
export function openProjectStore(projectsRoot: string, projectId: string): ProjectStore {
  const projectDirectory = join(projectsRoot, projectId);
  const databasePath = join(projectDirectory, 'project.sqlite');
  const payloadFiles = new ProjectPayloadFiles(projectDirectory);
  // A link would lead every write out of the projects folder.
  for (const folder of ['.', RECOVERY_FOLDER]) ensureContained(projectsRoot, join(projectDirectory, folder));
  mkdirSync(projectDirectory, { recursive: true });
  completeMove(projectsRoot, projectId);
  // Stays undefined unless the reading reports a reason through the callback; `bringUpToDate`
  // takes a defined value as the sign that a copy had to be used.
  let damage: string | undefined;
  const openingBytes = readDatabaseWithRecovery(projectDirectory, databasePath, projectId, (reason) => {
    damage = reason;
  });
  const persistedSignature = signatureOf(databasePath);
  const db = openProjectDatabase(openingBytes);
  db.payloadFiles = payloadFiles;
  // Freezing goes one level deep: the paths are fixed, while the fields of `image`, such as
  // `closed` and `persistenceFailed`, still change.
  const store: ProjectStore = Object.freeze({
    projectId,
    projectsRoot,
    projectDirectory,
    assetDirectory: join(projectDirectory, 'assets'),
    exportDirectory: join(projectDirectory, 'exports'),
    databasePath,
    payloadFiles,
    documents: createStoredDocuments(payloadFiles),
    image: { db, persistedSignature, persistenceFailed: false, closed: false },
  });
  try {
    // Must come before `createStoreSchema`, or tables would be added to a database of a version
    // this code doesn't know. A new project has no bytes and nothing to check.
    if (openingBytes) requireKnownVersion(db);
    createStoreSchema(db);
    let isFromBefore = false;
    // Handed over as a function, so the list of own projects is opened only if it is asked for.
    // Without that call `isFromBefore` stays false.
    const isKnown = () => {
      isFromBefore = openOwnProjects(projectsRoot).has(projectId);
      return isFromBefore;
    };
    if (openingBytes) noteUnknownWriter(db, isKnown);
    const isSigned = bringUpToDate(store, openingBytes, damage);
    // The entry is dropped only after a save went through; when writing was refused it is still
    // there for the next opening.
    if (isFromBefore && isSigned) openOwnProjects(projectsRoot).forget(projectId);
    store.image.db.forgetImage();
  } catch (error) {
    closeProjectStore(store);
    throw error;
  }
  return store;
}

/** Answers false where nothing can be written now: a project of the present version can be looked at all the same. */
function isSaved(store: ProjectStore, wasCurrent: boolean): boolean {
  try {
    persist(store);
    return true;
  } catch (error) {
    // Only a refused write to a project that already had the present version is tolerated. An
    // older one whose migration can't be saved fails to open.
    if (!wasCurrent || !isWriteRefusal(error)) throw error;
    // Set back so that the refusal doesn't leave the store marked as one whose saving failed.
    store.image.persistenceFailed = false;
    return false;
  }
}

/** The save comes after all migrations: nothing of one that failed reaches the file. Answers whether there was one. */
function bringUpToDate(store: ProjectStore, openingBytes: Uint8Array | undefined, damage?: string): boolean {
  createCanvasSnapshotSchema(store.image.db);
  // Asked before `migrateSchema`, since afterwards the answer would no longer tell what the file
  // holds.
  const wasCurrent = isCurrentVersion(store.image.db);
  const { payloadMigrationNeeded } = migrateSchema(store);
  normalizePortableDocuments(store);
  // Gets the bytes as they were read, because the database in memory has already been changed by
  // the steps above.
  migratePayloadFiles(store, openingBytes, payloadMigrationNeeded);
  migrateCanvasSnapshots(store, openingBytes);
  dropStepsBeyondMost(store);
  // Compared with undefined, so that even an empty reason counts as damage.
  if (damage !== undefined) continueFromCopy(store, lastSavedRevision(store.projectDirectory), damage);
  reconcileDeletedSessions(store);
  noteAlteredPages(store);
  markJournalsPending(store);
  // Without a save the file still describes the old state, so the deletions below, which follow
  // from the new one, must not run.
  if (!isSaved(store, wasCurrent)) return false;
  completeCanvasDeletions(store);
  for (const id of deletedSessionIds(store.image.db)) store.payloadFiles.removeSession(id);
  mkdirSync(store.assetDirectory, { recursive: true });
  mkdirSync(store.exportDirectory, { recursive: true });
  deleteRemovedFiles(store);
  removeAbandonedImports(store.assetDirectory);
  removeAbandonedUploads(join(store.projectDirectory, 'staging'));
  return true;
}

/**
 * Marks every stored conversation and run, not only those changed by the migrations.
 */
function markJournalsPending({ image, payloadFiles }: ProjectStore): void {
  for (const { id } of image.db.all<{ id: string }>(
    'SELECT conversation_id AS id FROM agent_conversations',
  )) {
    payloadFiles.pendingConversationIds.add(id);
  }
  for (const { id } of image.db.all<{ id: string }>('SELECT request_id AS id FROM agent_runs')) {
    payloadFiles.pendingRunIds.add(id);
  }
}

export function closeProjectStore(store: ProjectStore): void {
  if (store.image.closed) return;
  // Set before the closing, so a second call returns at once even if the first one threw.
  store.image.closed = true;
  store.image.db.close();
}
