// The last steps of a project's change of id, which also the next opening can do: see `moveProject`.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { flushNames, renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { DATABASE_NAME, movedDatabase, openProjectDatabase } from '../database/database-image.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import { prepareCanvasFilesMove } from './canvas-files-move.ts';

const MOVED_FROM = 'moved_from';
const FORMER_IDS = 'former_ids';

export function noteMovedFrom(db: ProjectDatabase, projectId: string): void {
  writeMeta(db, FORMER_IDS, JSON.stringify([projectId, ...formerIds(db).filter((id) => id !== projectId)]));
  writeMeta(db, MOVED_FROM, projectId);
}

/** What is still to come for those belongs to the project that it is a copy of. */
export const forgetFormerIds = (db: ProjectDatabase): void => writeMeta(db, FORMER_IDS, '[]');

/** The last comes first. */
export function formerIds(db: ProjectDatabase): string[] {
  const last = readMeta(db, MOVED_FROM);
  return JSON.parse(readMeta(db, FORMER_IDS) ?? JSON.stringify(last === undefined ? [] : [last]));
}

/** The same database, for the way back from another id. */
export function imageMovedFrom(bytes: Uint8Array, projectId: string): Uint8Array {
  const db = openProjectDatabase(bytes);
  try {
    noteMovedFrom(db, projectId);
    return db.serialize();
  } finally {
    db.close();
  }
}

/** Does nothing unless an image waits for this id. Everything before its renaming may be repeated. */
export function completeMove(projectsRoot: string, projectId: string): void {
  const directory = join(projectsRoot, projectId);
  const image = movedDatabase(directory, projectId);
  if (!existsSync(image)) return;
  const previousId = movedFrom(readFileSync(image)) ?? projectId;
  prepareCanvasFilesMove(directory, {
    source: join(projectsRoot, previousId),
    target: directory,
    projectId: previousId,
    nextProjectId: projectId,
  }).apply();
  renameSyncWithSharingRetry(image, join(directory, DATABASE_NAME));
  flushNames(directory);
}

function movedFrom(image: Uint8Array): string | undefined {
  const db = openProjectDatabase(image);
  try {
    return readMeta(db, MOVED_FROM);
  } finally {
    db.close();
  }
}
