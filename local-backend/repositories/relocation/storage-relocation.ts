// The projects of a whole projects folder that moves to another place. Runs before anything serves them.
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { openProjectDatabase } from '../database/database-image.ts';
import { DELETION_RECEIPT } from '../manager/deleted-projects.ts';
import { relocateProject } from './relocate-project.ts';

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
