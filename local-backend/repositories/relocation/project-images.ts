// The images of a project's database, rewritten for another folder or id: each is verified before anything on disk changes.
import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import {
  DATABASE_NAME,
  isProjectRecoverySnapshot,
  openProjectDatabase,
  RECOVERY_FOLDER,
  verifyDatabaseBytes,
  verifyForOpening,
} from '../database/database-image.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { isWrittenHere, signWritten } from '../projects/own-signature.ts';
import { type ProjectRelocation, rewriteProjectDatabasePaths } from './database-paths.ts';

/** `storage` is the folder in which the project's payload files lie now. */
export function relocatedImage(
  bytes: Uint8Array,
  storage: string,
  relocation: ProjectRelocation,
  finish: (db: ProjectDatabase) => void = () => {},
): Uint8Array {
  const db = openProjectDatabase(bytes);
  let image: Uint8Array;
  try {
    const payloadFiles = new ProjectPayloadFiles(storage);
    db.payloadFiles = payloadFiles;
    const isOwn = isWrittenHere(db);
    db.transaction(() => {
      rewriteProjectDatabasePaths(db, payloadFiles, relocation);
      finish(db);
      if (isOwn) signWritten(db);
    });
    image = db.serialize();
    payloadFiles.flush();
    const hasSnapshot = db.get('SELECT 1 FROM snapshots WHERE id = 1') !== undefined;
    // No stricter than opening is: a canvas that is damaged there is put right when it is read.
    if (hasSnapshot) verifyForOpening(image, relocation.nextProjectId, storage);
    else verifyDatabaseBytes(image, relocation.nextProjectId, false);
  } finally {
    db.close();
  }
  return image;
}

/** The copies that stand by for a damaged database, and the database itself as the last. */
export function projectImages(storage: string): string[] {
  const folder = join(storage, RECOVERY_FOLDER);
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (found?.isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
  const copies = found ? readdirSync(folder).filter(isProjectRecoverySnapshot) : [];
  return [...copies.map((name) => join(folder, name)), join(storage, DATABASE_NAME)];
}

export function readImage(path: string): Uint8Array {
  if (lstatSync(path).isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
  return readFileSync(path);
}
