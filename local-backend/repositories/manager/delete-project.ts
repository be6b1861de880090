// Removes a project for good. Its fence stays, so that a process which still has it in memory can't write it again.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { ProjectDeletion } from '../../../config/contracts/project-answers.ts';
import { flushNames, renameSyncWithSharingRetry, writeFlushedFileSync } from '../../files/atomic-file.ts';
import { stampOf } from '../../files/path-facts.ts';
import { ARCHIVES, UNFINISHED_ARCHIVE } from '../archives/archive-format.ts';
import { readSnapshotRevision } from '../database/database-image.ts';
import type { ProjectAccess } from './project-access.ts';

/** The folder of a deleted project until its last file is gone, or one in which an arrival was cut short. */
const REMAINS = /^\.[a-zA-Z0-9][a-zA-Z0-9_-]{0,63}\.(delete|create|import|restore)-[0-9a-f-]{36}$/;
/** No arrival takes so long. */
const ARRIVAL_MS = 60 * 60 * 1000;
const REMOVAL = { recursive: true, maxRetries: 3, retryDelay: 50 } as const;

export async function deleteProject(
  access: ProjectAccess,
  projectId: string,
  expectedRevision?: unknown,
): Promise<ProjectDeletion> {
  const { projectsRoot, maintenance } = access;
  access.assertNoMaintenance(projectId);
  if (!access.projectExists(projectId)) throw new Error('project_not_found');
  const directory = resolve(access.projectDirectory(projectId));
  if (dirname(directory) !== resolve(projectsRoot)) throw new Error('project_delete_path_invalid');
  maintenance.add(projectId);
  try {
    const revision = storedRevision(directory, projectId);
    if (Number.isInteger(expectedRevision) && revision !== undefined && revision !== expectedRevision) {
      return { ok: false, error: 'revision_conflict', current: { projectId, revision } };
    }
    const remains = join(projectsRoot, `.${projectId}.delete-${randomUUID()}`);
    const fence = access.fencePath(projectId);
    try {
      mkdirSync(dirname(fence), { recursive: true });
      // A fence that is there already stems from a deletion that was cut short: this one completes it.
      writeFlushedFileSync(fence, projectId, 'w');
      flushNames(dirname(fence));
      access.discard(projectId);
      // In one step: while any file of the project can't be moved, all of it stays.
      renameSyncWithSharingRetry(directory, remains);
      flushNames(projectsRoot);
    } catch (error) {
      if (access.projectExists(projectId)) rmSync(fence, { force: true });
      throw error;
    }
    await rm(remains, REMOVAL);
    return {
      ok: true,
      projectId,
      deletedAt: Date.now(),
      permanent: true,
      ...(revision !== undefined && { revision }),
    };
  } finally {
    maintenance.delete(projectId);
  }
}

/** Removes what earlier deletions had to leave behind, such as a file that was open in another program, and what was cut short. */
export async function removeDeletedRemains(projectsRoot: string): Promise<void> {
  const archives = join(projectsRoot, ARCHIVES);
  const isOld = (path: string) => {
    // Nothing for one that another process has just given its place.
    const [, modified = Number.POSITIVE_INFINITY] = stampOf(path) ?? [];
    return Date.now() - modified > ARRIVAL_MS;
  };
  // What can't be removed now is tried again at the next start.
  const remove = (path: string) => rm(path, { ...REMOVAL, force: true }).catch(() => {});
  for (const name of await readdir(projectsRoot).catch(() => [])) {
    const path = join(projectsRoot, name);
    const purpose = REMAINS.exec(name)?.[1];
    if (purpose === 'delete' || (purpose && isOld(path))) await remove(path);
  }
  for (const name of await readdir(archives).catch(() => [])) {
    const path = join(archives, name);
    if (name.endsWith(UNFINISHED_ARCHIVE) && isOld(path)) await remove(path);
  }
}

/** Nothing for a database that can't be read: a broken project can be deleted all the same. */
function storedRevision(directory: string, projectId: string): number | undefined {
  try {
    return readSnapshotRevision(readFileSync(join(directory, 'project.sqlite')), projectId) ?? undefined;
  } catch {
    return undefined;
  }
}
