// Chooses the moments in which projects pack their steps of undo, and get rid of payload files that nothing names any more.
import { readdir } from 'node:fs/promises';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { removeUnusedPayloads, roomOfPayloads } from '../database/payload-cleanup.ts';
import { packSteps } from '../database/step-packing.ts';
import type { ProjectFileLock } from '../projects/project-lock.ts';
import type { ProjectAccess } from './project-access.ts';

const REST_MS = 10 * 60 * 1000;
/** In bytes: a project that has grown by this much has its turn at once. Each edit of a large canvas takes some ten million. */
const MUCH = 256 * 1024 * 1024;

export interface PayloadUpkeep {
  noteCall(projectId: string): void;
  /**
   * To be called every minute. Looks after the projects, loaded or not, that nobody called since the last time. One that
   * is never left alone gets its turn a little later all the same, or as soon as it has grown by much: an hour of steady
   * work would fill a disk.
   */
  run(): Promise<void>;
}

/** `isBusy` tells whether any call waits for this thread. */
export function createPayloadUpkeep(
  access: ProjectAccess,
  lock: ProjectFileLock,
  isBusy: () => boolean,
): PayloadUpkeep {
  const called = new Set<string>();
  const nextRuns = new Map<string, number>();
  /** What each project took when it had last been looked after. */
  const rooms = new Map<string, number>();
  const began = Date.now();
  let isRunning = false;

  async function lookAfter(projectId: string): Promise<void> {
    const exclusively = async (work: () => void) => {
      const release = await lock.acquire([projectId]);
      try {
        work();
      } finally {
        release();
      }
    };
    let isDone = true;
    // Each by itself: on a full disk nothing can be packed, and there it matters most that the rest goes.
    for (const work of [packSteps, removeUnusedPayloads]) {
      try {
        if (!access.projectExists(projectId)) return;
        const isAtItsEnd = await work(access.projectDirectory(projectId), { exclusively, isWanted: isBusy });
        isDone &&= isAtItsEnd;
      } catch (error) {
        console.error('PROJECT_PAYLOAD_CLEANUP_FAILED', projectId, error);
      }
    }
    if (!isDone) return;
    nextRuns.set(projectId, Date.now() + REST_MS);
    rooms.set(projectId, await roomOf(projectId));
  }

  const roomOf = (projectId: string) => roomOfPayloads(access.projectDirectory(projectId)).catch(() => 0);
  const hasGrown = async (projectId: string) =>
    (await roomOf(projectId)) > (rooms.get(projectId) ?? 0) + MUCH;

  return {
    noteCall: (projectId) => called.add(projectId),
    async run() {
      const busy = new Set(called);
      called.clear();
      if (isRunning) return;
      isRunning = true;
      for (const projectId of await readdir(access.projectsRoot).catch(() => [])) {
        const next = nextRuns.get(projectId) ?? began;
        if (!PROJECT_ID.test(projectId)) continue;
        const wasCalled = busy.has(projectId);
        const isDue =
          Date.now() >= (wasCalled ? next + REST_MS : next) || (wasCalled && (await hasGrown(projectId)));
        if (isDue) await lookAfter(projectId);
      }
      isRunning = false;
    },
  };
}
