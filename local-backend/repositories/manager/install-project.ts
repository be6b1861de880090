// The one way in which a whole project arrives: made, imported or brought back from an archive. It is built out of sight and
// takes its place in one step, so that what is cut short leaves the id free and no half project in the list.
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { flushNames, renameSyncWithSharingRetry, writeFlushedFileSync } from '../../files/atomic-file.ts';
import { noteOtherWriter } from '../projects/other-writers.ts';
import type { Writers } from '../projects/own-signature.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import type { ProjectAccess } from './project-access.ts';

/** Takes a project's lock: answers what lets it go. */
export type HoldProject = (projectId: string) => Promise<() => void>;

interface Arrival<Answer> {
  projectId: string;
  /** Only an archive brings a deleted id back. */
  arrival: 'create' | 'import' | 'restore';
  /** Who may have written in it besides its user, where it doesn't know that itself. */
  writers?: Writers | undefined;
  /** Fills the folder, which is empty and lies in `site` under the project's id. */
  build(directory: string, site: string): void | Promise<void>;
  /** Looks at the project where it will be used. When this fails, the project goes again. */
  open(store: ProjectStore): Answer;
}

/** The caller holds the project's lock. */
export async function installProject<Answer>(
  access: ProjectAccess,
  { projectId, arrival, writers, build, open }: Arrival<Answer>,
): Promise<Answer> {
  const { projectsRoot, maintenance } = access;
  const directory = resolve(access.projectDirectory(projectId));
  if (dirname(directory) !== resolve(projectsRoot)) throw new Error('project_file_target_uncontrolled');
  access.assertNoMaintenance(projectId);
  const fence = access.fencePath(projectId);
  const isFenced = existsSync(fence);
  if (isFenced && arrival !== 'restore') throw new Error('project_not_found');
  const requireFree = () => {
    if (lstatSync(directory, { throwIfNoEntry: false }))
      throw failure('project_target_exists', { projectId });
  };
  requireFree();
  maintenance.add(projectId);
  const site = join(projectsRoot, `.${projectId}.${arrival}-${randomUUID()}`);
  const staged = join(site, projectId);
  try {
    mkdirSync(staged, { recursive: true });
    await build(staged, site);
    requireFree();
    // Before the project is there: one behind a fence could not be opened, and would be in the way of its archive.
    rmSync(fence, { force: true });
    try {
      renameSyncWithSharingRetry(staged, directory);
      flushNames(projectsRoot);
      try {
        const store = access.get(projectId, { allowMaintenance: true });
        // What comes back from an archive tells by its signature whose it is.
        if (writers) noteOtherWriter(store, writers);
        return open(store);
      } catch (error) {
        access.discard(projectId);
        renameSyncWithSharingRetry(directory, staged);
        throw error;
      }
    } catch (error) {
      if (isFenced) writeFlushedFileSync(fence, projectId, 'w');
      throw error;
    }
  } finally {
    maintenance.delete(projectId);
    await rm(site, { recursive: true, force: true }).catch(() => {});
  }
}
