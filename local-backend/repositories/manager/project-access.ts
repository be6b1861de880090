// The open projects of one projects root: which folder is a project, and the one store that each has in memory.
import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { DEFAULT_PROJECT_ID, requireProjectId } from '../../../config/contracts/identifiers.ts';
import { discardFile } from '../../files/atomic-file.ts';
import { databaseFile, reloadIfStale } from '../database/database-image.ts';
import { closeProjectStore, openProjectStore } from '../database/open-store.ts';
import { openOwnProjects } from '../projects/own-projects.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { formerFolder, relocateProject } from '../relocation/relocate-project.ts';

export interface OpenOptions {
  /** For the operation that itself holds the project under maintenance. */
  allowMaintenance?: boolean;
}

export interface ProjectAccess {
  readonly projectsRoot: string;
  /** The open stores by project id. */
  readonly stores: Map<string, ProjectStore>;
  /** Projects that an operation on their whole folder holds. */
  readonly maintenance: Set<string>;
  /** Opens a project, and creates it when it is missing. */
  get(projectId?: string, options?: OpenOptions): ProjectStore;
  requireExisting(projectId: string, options?: OpenOptions): ProjectStore;
  /** Closes a project's store and forgets it, also when it can't be closed any more. */
  discard(projectId: string): void;
  /** Only the default project comes into being by being used. */
  accessProject(projectId: string): ProjectStore;
  projectDirectory(projectId: string): string;
  projectExists(projectId: string): boolean;
  /** Its presence keeps a deleted project's id from being opened by any process. */
  fencePath(projectId: string): string;
  assertNoMaintenance(projectId: string): void;
}

export function createProjectAccess(projectsRoot: string): ProjectAccess {
  openOwnProjects(projectsRoot);
  const stores = new Map<string, ProjectStore>();
  const maintenance = new Set<string>();

  const projectDirectory = (projectId: string) => join(projectsRoot, requireProjectId(projectId));
  const fencePath = (projectId: string) =>
    join(projectsRoot, '.locks', `${requireProjectId(projectId)}.deleted`);

  const assertNoMaintenance = (projectId: string) => {
    if (maintenance.has(requireProjectId(projectId))) throw new Error('project_maintenance_in_progress');
  };

  const get = (projectId = DEFAULT_PROJECT_ID, options: OpenOptions = {}) => {
    // Before the cache: a project that another process deleted may still be loaded here.
    if (existsSync(fencePath(projectId))) {
      // A deletion leaves no folder beside its fence: this one came with somebody else's projects, or the folder came back.
      if (!projectExists(projectDirectory(projectId))) throw new Error('project_not_found');
      discardFile(fencePath(projectId));
    }
    if (!options.allowMaintenance) assertNoMaintenance(projectId);
    const open = stores.get(projectId);
    if (open && isUpToDate(open)) return open;
    discard(projectId);
    const store = openedWhereItLies(projectsRoot, projectId);
    stores.set(projectId, store);
    return store;
  };

  const discard = (projectId: string) => {
    const store = stores.get(projectId);
    stores.delete(projectId);
    try {
      if (store) closeProjectStore(store);
    } catch {
      // What it held is on disk, or goes away with the project's folder.
    }
  };

  const requireExisting = (projectId: string, options: OpenOptions = {}) => {
    if (!options.allowMaintenance) assertNoMaintenance(projectId);
    if (!projectExists(projectDirectory(projectId))) throw new Error('project_not_found');
    return get(projectId, options);
  };

  return Object.freeze({
    projectsRoot,
    stores,
    maintenance,
    get,
    requireExisting,
    discard,
    accessProject: (projectId: string) =>
      projectId === DEFAULT_PROJECT_ID ? get(projectId) : requireExisting(projectId),
    projectDirectory,
    projectExists: (projectId: string) => projectExists(projectDirectory(projectId)),
    fencePath,
    assertNoMaintenance,
  });
}

function openedWhereItLies(projectsRoot: string, projectId: string): ProjectStore {
  const store = openProjectStore(projectsRoot, projectId);
  const source = formerFolder(store);
  if (source === undefined) return store;
  closeProjectStore(store);
  const target = store.projectDirectory;
  try {
    relocateProject(target, { source, target, projectId, nextProjectId: projectId });
  } catch (error) {
    // Its texts are there all the same.
    console.error('PROJECT_RELOCATION_FAILED', error);
  }
  return openProjectStore(projectsRoot, projectId);
}

/** Not when the file alone is gone or damaged: opening the project anew brings it back from its newest copy. */
function isUpToDate(store: ProjectStore): boolean {
  if (!existsSync(store.databasePath) && databaseFile(store.projectDirectory) !== undefined) return false;
  try {
    reloadIfStale(store);
    return true;
  } catch (error) {
    if (error instanceof Error && error.message === 'project_database_corrupt') return false;
    throw error;
  }
}

/** A real folder, of exactly this name, that holds a database or a copy to restore it from. */
function projectExists(directory: string): boolean {
  return (
    lstatSync(directory, { throwIfNoEntry: false })?.isDirectory() === true &&
    databaseFile(directory) !== undefined &&
    // Some file systems find "Demo" under the name "demo": that is another project.
    basename(realpathSync.native(directory)) === basename(directory)
  );
}
