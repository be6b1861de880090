// The projects of a whole projects folder that moves to another place. Runs before anything serves them.
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { isAccessError } from '../../files/error-code.ts';
import { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import { DATABASE_NAME, openProjectDatabase } from '../database/database-image.ts';
import { DELETION_RECEIPT } from '../manager/deleted-projects.ts';
import { prepareCanvasFilesMove } from './canvas-files-move.ts';
import type { ProjectRelocation } from './database-paths.ts';
import { projectImages, readImage, relocatedImage } from './project-images.ts';

export type ProjectStorageRelocator = (staging: string, sourceRoot: string, targetRoot: string) => void;

/**
 * Rewrites every project in `staging` that lay in `sourceRoot` and will lie in `targetRoot`. Each file holds its old or
 * its new content at any moment, and what was cut short is completed by running it again.
 */
export const relocateProjectStorage: ProjectStorageRelocator = (staging, sourceRoot, targetRoot) => {
  const relocate = (storage: string, projectId: string) =>
    relocateProject(storage, {
      source: join(sourceRoot, projectId),
      target: join(targetRoot, projectId),
      projectId,
      nextProjectId: projectId,
    });
  for (const entry of readdirSync(staging, { withFileTypes: true })) {
    if (!PROJECT_ID.test(entry.name)) continue;
    if (entry.isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
    if (entry.isDirectory()) relocate(join(staging, entry.name), entry.name);
  }
  for (const { storage, projectId } of deletedProjects(join(staging, '_deleted'))) {
    relocate(storage, projectId);
  }
};

/** Loads the database engine first: where that fails, nothing has been touched. */
export function prepareProjectStorageRelocator(): ProjectStorageRelocator {
  openProjectDatabase().close();
  return relocateProjectStorage;
}

function relocateProject(storage: string, relocation: ProjectRelocation): void {
  const database = join(storage, DATABASE_NAME);
  if (!existsSync(database)) return;
  if (lstatSync(storage).isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
  prepareCanvasFilesMove(storage, relocation).apply();
  for (const path of projectImages(storage)) {
    const image = path === database ? relocatedImage(readImage(path), storage, relocation) : copyOf(path);
    if (image) replaceFileSync(path, image, `${path}.relocate-${randomUUID()}`);
  }
  commitJournals(storage);

  /** A copy that can't be read is none: it must not keep the whole library in its old place. */
  function copyOf(path: string): Uint8Array | undefined {
    const bytes = readImage(path);
    try {
      return relocatedImage(bytes, storage, relocation);
    } catch (error) {
      if (isAccessError(error)) throw error;
      return undefined;
    }
  }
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

/** Projects that an earlier version put aside when they were deleted; their paths name where they lay before. */
function deletedProjects(folder: string): { storage: string; projectId: string }[] {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (found?.isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
  if (!found?.isDirectory()) return [];
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const storage = join(folder, entry.name);
    const receipt = join(storage, DELETION_RECEIPT);
    if (!entry.isDirectory() || !existsSync(receipt)) return [];
    const { projectId } = objectOf(JSON.parse(readFileSync(receipt, 'utf8')));
    if (typeof projectId !== 'string' || !PROJECT_ID.test(projectId)) {
      throw new Error('project_relocation_invalid_id');
    }
    return [{ storage, projectId }];
  });
}
