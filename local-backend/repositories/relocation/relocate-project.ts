// One project whose folder lies elsewhere than its records say.
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync } from 'node:fs';
import { join, sep } from 'node:path';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { isInside } from '../../files/contained-path.ts';
import { isAccessError } from '../../files/error-code.ts';
import { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import { usableArtifact } from '../assets/own-files.ts';
import { DATABASE_NAME, openProjectDatabase } from '../database/database-image.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { prepareCanvasFilesMove } from './canvas-files-move.ts';
import type { ProjectRelocation } from './database-paths.ts';
import { projectImages, readImage, relocatedImage } from './project-images.ts';

/**
 * Where the project lay before somebody copied or moved the projects folder by hand, such as back from a backup: its files
 * are here, and its records name them there.
 */
export function formerFolder(store: ProjectStore): string | undefined {
  const { projectId, projectDirectory, assetDirectory, image } = store;
  const assets = `${sep}${projectId}${sep}assets${sep}`;
  for (const { path } of image.db.all<{ path: string }>('SELECT artifact_path AS path FROM asset_blobs')) {
    const end = path.lastIndexOf(assets);
    if (end < 0 || isInside(projectDirectory, path)) continue;
    if (usableArtifact(store, join(assetDirectory, path.slice(end + assets.length)))) {
      return path.slice(0, end + sep.length + projectId.length);
    }
  }
  return undefined;
}

/**
 * Each file holds its old or its new content at any moment. A damaged database stays as it is, as long as there is a copy:
 * the next opening puts that in its place, and says so.
 */
export function relocateProject(storage: string, relocation: ProjectRelocation): void {
  const database = join(storage, DATABASE_NAME);
  if (!existsSync(database)) return;
  if (lstatSync(storage).isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
  prepareCanvasFilesMove(storage, relocation).apply();
  const known: ProjectRelocation = { rewritten: new Map(), ...relocation };
  const failures = projectImages(storage).map((path) => failureToRelocate(path, storage, known));
  const failure = failures.pop();
  if (!failure) commitJournals(storage);
  else if (failures.every((each) => each !== undefined)) throw failure;
}

/** Damage is answered; what can't be done only for the moment is thrown. */
function failureToRelocate(path: string, storage: string, relocation: ProjectRelocation): Error | undefined {
  const bytes = readImage(path);
  let image: Uint8Array;
  try {
    image = relocatedImage(bytes, storage, relocation);
  } catch (error) {
    if (isAccessError(error) || !(error instanceof Error)) throw error;
    return error;
  }
  replaceFileSync(path, image, `${path}.relocate-${randomUUID()}`);
  return undefined;
}

/** The journals of conversations and runs name the checkpoints that the database now has. */
function commitJournals(storage: string): void {
  const payloadFiles = new ProjectPayloadFiles(storage);
  const db = openProjectDatabase(readImage(join(storage, DATABASE_NAME)));
  try {
    const ids = (sql: string) => db.all<{ id: string }>(sql).map(({ id }) => id);
    for (const id of ids('SELECT conversation_id AS id FROM agent_conversations')) {
      payloadFiles.pendingConversationIds.add(id);
    }
    for (const id of ids('SELECT request_id AS id FROM agent_runs')) payloadFiles.pendingRunIds.add(id);
    payloadFiles.commitSessionIndex(db);
  } finally {
    db.close();
  }
}
