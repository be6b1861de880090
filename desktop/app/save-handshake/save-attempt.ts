// What every attempt to close or reload is made of: the state that it moves, the pages it asks, the calls it waits for.
import type { Failure } from '../../../config/contracts/failure.ts';
import { createBoundedWait } from './bounded-wait.ts';
import { createExitSteps, type Report, STORE_DRAIN_FAILED } from './exit-steps.ts';
import { createPageOperations, type Scope } from './page-operations.ts';
import type {
  Clock,
  NotifyAnswer,
  PersistenceLifecycleOptions,
  SavePurpose,
  SavingWindow,
} from './save-handshake-types.ts';
import { nextState, type SaveEvent, type SaveState } from './save-states.ts';
import { createWindowPreparations, type Reason } from './window-preparations.ts';

export type SaveAttempts = ReturnType<typeof createSaveAttempts>;

export const alive = (windows: Iterable<SavingWindow>): SavingWindow[] =>
  [...windows].filter((window) => !window.destroyed);

export function createSaveAttempts(options: PersistenceLifecycleOptions) {
  const { timeoutMs = 30_000, notify } = options;
  const clock: Clock = {
    setTimer: options.setTimer ?? ((run, ms) => setTimeout(run, ms)),
    clearTimer: options.clearTimer ?? ((timer) => clearTimeout(timer as NodeJS.Timeout)),
  };
  const report: Report = options.diagnostics ?? ((code, error) => console.error(code, error));
  const bounded = createBoundedWait(clock);
  const preparations = createWindowPreparations(clock, timeoutMs);
  const operations = createPageOperations();
  let state: SaveState = { name: 'idle' };
  const hasCrashed = () => state.name === 'crashed';

  /** A crash of the host stops every attempt at its next step. */
  async function step<Result>(work: Promise<Result> | Result): Promise<Result> {
    const result = await work;
    if (hasCrashed()) throw new Error('the host has crashed');
    return result;
  }

  return {
    report,
    steps: createExitSteps(options, bounded, timeoutMs, report),
    preparations,
    operations,
    state: () => state,
    hasCrashed,
    step,

    move(event: SaveEvent): void {
      state = nextState(state, event);
    },

    async inspect(windows: readonly SavingWindow[], reason: Reason, pages: Scope) {
      const results = await step(
        Promise.allSettled(windows.map((window) => preparations.inspect(window, reason))),
      );
      const isAnyDirty = results.some((result) => result.status === 'fulfilled' && result.value);
      return {
        dirty: isAnyDirty || operations.hasWrites(pages),
        unverified: results.some((result) => result.status === 'rejected'),
      };
    },

    /** Waits for the calls of the pages, and for what has to follow them. */
    settle: (pages: Scope, andThen?: () => Promise<void>) =>
      bounded(
        async () => {
          await operations.settle(pages);
          await andThen?.();
        },
        { ms: timeoutMs, code: STORE_DRAIN_FAILED },
      ),

    /** A message that can't be shown is one that nobody agreed to, and nobody refused. */
    async tell(
      window: SavingWindow | undefined,
      message: string,
      purpose?: SavePurpose,
      reason?: Failure,
    ): Promise<NotifyAnswer | 'unheard'> {
      try {
        return (await notify?.(window, message, purpose, reason)) ?? 'cancel';
      } catch (error) {
        report('PROJECT_SHUTDOWN_DIALOG_FAILED', error);
        return 'unheard';
      }
    },
  };
}
