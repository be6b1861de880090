// The projects of one root as this thread serves them. Other threads and processes serve the same folder: every call
// holds the project's lock from its first look at the file to its last write.
import { join } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { removeAbandonedMedia } from '../../assets/shown-media.ts';
import { discardFile } from '../../files/atomic-file.ts';
import { errorCode, isWriteRefusal } from '../../files/error-code.ts';
import { closeProjectStore } from '../database/open-store.ts';
import { createProjectFileLock } from '../projects/project-lock.ts';
import { SIDECAR_NAME } from '../projects/project-sidecar.ts';
import { openReturnedProjects, removeDeletedRemains } from './delete-project.ts';
import {
  createProjectMemoryLifecycle,
  type PresenceAnswer,
  type ProjectMemoryOptions,
  type ProjectMemoryState,
  type ProjectPresence,
} from './memory-lifecycle.ts';
import {
  createProjectStoreManagerFacade,
  type ProjectChangeListener,
  type ProjectMethods,
} from './method-table.ts';
import { createPayloadUpkeep } from './payload-upkeep.ts';
import { type PreparedImport, prepareImport } from './prepare-import.ts';
import { createProjectAccess } from './project-access.ts';
import { holdOf } from './project-hold.ts';

const SWEEP_INTERVAL_MS = 60_000;

/** The operations on projects that every holder of a manager has, whichever thread does the work. */
export interface ProjectStoreManager extends ProjectMethods {
  setProjectPresence(presence: ProjectPresence): Promise<PresenceAnswer>;
  /** Releases the projects that have been idle for long enough and answers their ids. */
  collectIdleProjects(): Promise<string[]>;
  memoryState(): Promise<ProjectMemoryState>;
}

export type LocalProjectStoreManager = ProjectStoreManager & { close(): void };

export interface ProjectStoreManagerOptions {
  /** Names this manager as the owner of its lock markers. */
  workerToken?: string;
  memoryLifecycle?: Pick<ProjectMemoryOptions, 'idleMs' | 'onReleased' | 'isAwaited'>;
}

export function createProjectStoreManager(
  projectsRoot: string,
  { workerToken, memoryLifecycle }: ProjectStoreManagerOptions = {},
): LocalProjectStoreManager {
  const access = createProjectAccess(projectsRoot);
  const listeners = new Set<ProjectChangeListener>();
  const lock = createProjectFileLock(projectsRoot, workerToken);
  const memory = createProjectMemoryLifecycle({
    ...access,
    ...memoryLifecycle,
    closeStore: closeProjectStore,
  });
  const methods = createProjectStoreManagerFacade({
    access,
    listeners,
    hold: (projectId) => lock.acquire([projectId]),
  });

  const upkeep = createPayloadUpkeep(access, lock, () => memory.snapshot().busyProjects > 0);

  const timer = setInterval(async () => {
    // This thread may end with the last project that is released.
    await upkeep.run();
    try {
      memory.sweep();
    } catch (error) {
      console.error('PROJECT_MEMORY_COLLECTION_FAILED', error);
    }
  }, SWEEP_INTERVAL_MS);
  timer.unref();
  openReturnedProjects(access);
  void removeDeletedRemains(projectsRoot);
  removeAbandonedMedia();

  /** Runs a call on a project while the project stays in memory and no other call works on it. */
  const guarded = (name: string, operation: AnyOperation): AnyOperation => {
    const hold = holdOf(operation);
    return async (...args) => {
      const [projectId, other] = args;
      if (!isProjectId(projectId) || hold === 'none') return operation(...args);
      const endLease = memory.begin(projectId);
      upkeep.noteCall(projectId);
      let prepared: PreparedImport | undefined;
      try {
        prepared = await prepareImport(access, name, args);
        const release = await lock
          .acquire(hold === 'both projects' && isProjectId(other) ? [projectId, other] : [projectId])
          .catch((error) => {
            if (hold === 'removing' && errorCode(error) === 'ENOSPC') {
              // The database tells the same.
              discardFile(join(access.projectDirectory(projectId), SIDECAR_NAME));
              return lock.acquire([projectId]);
            }
            if (hold !== 'reading' || !isWriteRefusal(error)) throw error;
            return () => {};
          });
        try {
          return await operation(...(prepared?.args ?? args));
        } finally {
          release();
        }
      } finally {
        prepared?.end();
        endLease();
      }
    };
  };

  const { onChanged, ...operations } = methods;
  const guardedOperations = Object.fromEntries(
    Object.entries(operations).map(([name, operation]) => [name, guarded(name, operation as AnyOperation)]),
  ) as unknown as Omit<ProjectMethods, 'onChanged'>;
  return Object.freeze({
    ...guardedOperations,
    onChanged,
    setProjectPresence: async (presence: ProjectPresence) => memory.setPresence(presence),
    collectIdleProjects: async () => memory.sweep(),
    memoryState: async () => memory.snapshot(),
    close() {
      clearInterval(timer);
      memory.dispose();
      for (const projectId of [...access.stores.keys()]) access.discard(projectId);
      listeners.clear();
      lock.dispose();
    },
  });
}

type AnyOperation = (...args: unknown[]) => Promise<unknown>;

function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && PROJECT_ID.test(value);
}
