// What the host itself does to exit: write and close the store, stop the processes it owns, or take that back.
import { failure } from '../../../config/contracts/failure.ts';
import type { BoundedWait } from './bounded-wait.ts';
import type { ExitSteps, StoppedStates, StoreClosing } from './save-handshake-types.ts';

export const STORE_DRAIN_FAILED = 'project_queue_unconfirmed';
const STORE_CLOSE_FAILED = 'project_store_close_unconfirmed';
const RUNTIME_STOP_FAILED = 'background_stop_unconfirmed';

const HURRIED_STEP_MS = 3000;
const HURRIED_STORE_MS = 1500;

export type Report = (code: string, error: unknown) => void;

export function assertStopped(states: StoppedStates): void {
  const failed = [states ?? []].flat().some((state) => state.errorCode === 'TERMINATION_FAILED');
  if (failed) throw failure(RUNTIME_STOP_FAILED);
}

export function createExitSteps(
  options: StoreClosing & ExitSteps,
  bounded: BoundedWait,
  timeoutMs: number,
  report: Report,
) {
  let storeClosing = false;

  const wait = <Result>(work: () => Promise<Result> | Result, code: string, ms = timeoutMs) =>
    bounded(work, { ms: Math.min(ms, timeoutMs), code });

  /** The code is for the user, the cause for the diagnostics. */
  async function waitForStore(work: () => Promise<unknown>, code: string, ms?: number): Promise<void> {
    try {
      await wait(work, code, ms);
    } catch (cause) {
      throw failure(code, {}, { cause });
    }
  }

  async function closeStore(ms?: number): Promise<void> {
    storeClosing = true;
    await waitForStore(options.closeStore, STORE_CLOSE_FAILED, ms);
  }

  async function stopOwned(ms?: number): Promise<void> {
    assertStopped(await wait(options.stopOwned, RUNTIME_STOP_FAILED, ms));
  }

  async function reported(code: string, work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      report(code, error);
    }
  }

  async function closeStoreHurriedly(): Promise<void> {
    try {
      if (!storeClosing) await waitForStore(options.drain, STORE_DRAIN_FAILED, HURRIED_STORE_MS);
      await closeStore(HURRIED_STORE_MS);
    } catch (error) {
      reported('PROJECT_INCOMPLETE_EXIT_ABORT_FAILED', () => options.abortStore?.());
      throw error;
    }
  }

  async function resumeStore(): Promise<void> {
    await wait(() => options.restoreStore?.(), STORE_CLOSE_FAILED);
    storeClosing = false;
  }

  return {
    drainStore: () => waitForStore(options.drain, STORE_DRAIN_FAILED),
    closeStore,
    stopOwned,

    /** After an earlier attempt that could not open the store again. */
    async reopenStore(): Promise<void> {
      if (storeClosing) await resumeStore();
    },

    /** The application works on: the store opens again, and the host hears of it. */
    async workOn(): Promise<void> {
      await reported('PROJECT_SHUTDOWN_RECOVERY_FAILED', async () => {
        if (!storeClosing) return;
        await wait(() => options.abortStore?.(), STORE_CLOSE_FAILED);
        await resumeStore();
      });
      await reported('PROJECT_SHUTDOWN_RECOVERY_FAILED', () => options.afterCancelled?.());
    },

    /** Within seconds, whatever fails: for an exit that no longer waits for windows. */
    async hurry(): Promise<void> {
      const within = (work: () => unknown) => wait(work, RUNTIME_STOP_FAILED, HURRIED_STEP_MS);
      await reported('PROJECT_INCOMPLETE_EXIT_PREPARE_FAILED', () => within(() => options.beforeStop?.()));
      await Promise.all([
        reported('PROJECT_INCOMPLETE_EXIT_STOP_FAILED', () => stopOwned(HURRIED_STEP_MS)),
        reported('PROJECT_INCOMPLETE_EXIT_STORE_FAILED', () => within(closeStoreHurriedly)),
      ]);
      await reported('PROJECT_INCOMPLETE_EXIT_COMMIT_FAILED', () => within(() => options.beforeCommit?.()));
    },
  };
}
