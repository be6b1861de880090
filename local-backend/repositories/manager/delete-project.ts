// Removes a project for good. Its fence stays, so that a process which still has it in memory can't write it again.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { ProjectDeletion } from '../../../config/contracts/project-answers.ts';
import {
  discardFile,
  flushNames,
  renameSyncWithSharingRetry,
  writeFlushedFileSync,
} from '../../files/atomic-file.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { stampOf } from '../../files/path-facts.ts';
import { ARCHIVES, UNFINISHED_ARCHIVE } from '../archives/archive-format.ts';
import { readSnapshotRevision } from '../database/database-image.ts';
import { openOwnProjects } from '../projects/own-projects.ts';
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
    access.discard(projectId);
    // In one step: while any file of the project can't be moved, all of it stays. From here on it is deleted, whatever
    // happens: a folder beside a fence was put back by somebody.
    renameSyncWithSharingRetry(directory, remains);
    flushNames(projectsRoot);
    raiseFence(access.fencePath(projectId), projectId);
    openOwnProjects(projectsRoot).forget(projectId);
    await removeRemains(remains);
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

/** Its presence is what counts: on a full disk it stays empty. */
function raiseFence(fence: string, projectId: string): void {
  try {
    mkdirSync(dirname(fence), { recursive: true });
    writeFlushedFileSync(fence, projectId, 'w');
  } catch {
    // The project is gone all the same, and whoever still has it in memory finds no file to replace.
  }
  flushNames(dirname(fence));
}

/** What can't be removed now is tried again at the next start. */
const removeRemains = (path: string) => rm(path, { ...REMOVAL, force: true }).catch(() => {});

/** Whoever puts a deleted project's folder back wants it back. A deletion never leaves a folder beside its fence. */
export function openReturnedProjects({ projectsRoot, projectExists, fencePath }: ProjectAccess): void {
  for (const name of optionalNames(join(projectsRoot, '.locks'))) {
    const projectId = name.endsWith('.deleted') ? name.slice(0, -'.deleted'.length) : '';
    if (PROJECT_ID.test(projectId) && projectExists(projectId)) discardFile(fencePath(projectId));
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
  for (const name of await readdir(projectsRoot).catch(() => [])) {
    const path = join(projectsRoot, name);
    const purpose = REMAINS.exec(name)?.[1];
    if (purpose === 'delete' || (purpose && isOld(path))) await removeRemains(path);
  }
  for (const name of await readdir(archives).catch(() => [])) {
    const path = join(archives, name);
    if (name.endsWith(UNFINISHED_ARCHIVE) && isOld(path)) await removeRemains(path);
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
