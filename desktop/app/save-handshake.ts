// No window closes or reloads, and the application does not end, before every page concerned has saved and said so, its
// calls have settled and the store is closed. One attempt runs at a time; a crash of the host overrides everything.
import { humanMessage } from '../../config/contracts/human-message.ts';
import { createBoundedWait } from './bounded-wait.ts';
import { createExitSteps, STORE_DRAIN_FAILED } from './exit-steps.ts';
import {
  covers,
  createPageOperations,
  isControlChannel,
  isRefusedWhilePreparing,
  NO_PAGES,
  type Scope,
} from './page-operations.ts';
import type {
  Clock,
  CloseResult,
  DesktopPersistenceLifecycle,
  PersistenceLifecycleOptions,
  ReloadResult,
  SavePurpose,
  SavingWindow,
} from './save-handshake-types.ts';
import { createWindowPreparations, type Preparation, SAVE_FAILED } from './window-preparations.ts';

export { assertStopped } from './exit-steps.ts';
export {
  attachPersistenceWindow,
  createPersistenceAwareIpc,
  installPersistenceQuit,
} from './save-handshake-attachments.ts';
export type * from './save-handshake-types.ts';

const CRASH_REFUSAL = '应用正在恢复，请稍后重试。';
const SAVING_REFUSAL = '窗口正在等待保存，请稍后重试。';

/** What is to end: one window, or the application. */
interface Leaving {
  window?: SavingWindow;
  applicationQuit: boolean;
  /** The application starts again; the window that wants it may have lost its page. */
  restart?: { window?: SavingWindow };
  /** An update replaces the program: it may only follow an exit without any doubt. */
  forUpdate?: boolean;
}

interface Selection {
  exiting: boolean;
  windows: SavingWindow[];
}

export function createDesktopPersistenceLifecycle(
  options: PersistenceLifecycleOptions,
): DesktopPersistenceLifecycle {
  const { timeoutMs = 30_000, confirm, notify } = options;
  const clock: Clock = {
    setTimer: options.setTimer ?? ((run, ms) => setTimeout(run, ms)),
    clearTimer: options.clearTimer ?? ((timer) => clearTimeout(timer as NodeJS.Timeout)),
  };
  const report = options.diagnostics ?? ((code, error) => console.error(code, error));
  const bounded = createBoundedWait(clock);
  const steps = createExitSteps(options, bounded, timeoutMs, report);
  const preparations = createWindowPreparations(clock, timeoutMs);
  const operations = createPageOperations();

  let scope: Scope = NO_PAGES;
  let preparing = false;
  let sealed = false;
  let committed = false;
  let committedForUpdate = false;
  let incomplete = false;
  let finalised = false;
  let crashed = false;
  let crashExit: Promise<void> | null = null;
  let cancelling: Promise<void> | null = null;
  let pending: { owner: unknown; result: Promise<CloseResult | ReloadResult> } | null = null;
  let lastCommitted: Preparation[] = [];
  const released = new Set<number>();

  const alive = (windows: Iterable<SavingWindow>) => [...windows].filter((window) => !window.destroyed);

  function select({ window, applicationQuit }: Leaving): Selection {
    const open = alive(options.windows());
    const exiting = applicationQuit || open.length <= 1;
    return { exiting, windows: exiting ? open : open.filter((each) => each === window) };
  }

  const scopeOf = ({ exiting, windows }: Selection): Scope =>
    exiting ? 'all' : new Set(windows.map((window) => window.page));

  /** A crash of the host stops every attempt at its next step; its flags then belong to the crash exit. */
  async function step<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work;
    if (crashed) throw new Error(CRASH_REFUSAL);
    return result;
  }

  function begin<Result extends CloseResult | ReloadResult>(owner: unknown, work: () => Promise<Result>) {
    const result = Promise.resolve()
      .then(work)
      .finally(() => {
        pending = null;
      });
    pending = { owner, result };
    return result;
  }

  function attemptEnded(): void {
    if (crashed) return;
    preparing = false;
    if (committed) return;
    sealed = false;
    scope = NO_PAGES;
  }

  async function inspect(windows: SavingWindow[], reason: 'app-quit' | 'window-close', pages: Scope) {
    const results = await step(
      Promise.allSettled(windows.map((window) => preparations.inspect(window, reason))),
    );
    return {
      dirty:
        results.some((result) => result.status === 'fulfilled' && result.value) ||
        operations.hasWrites(pages),
      unverified: results.some((result) => result.status === 'rejected'),
    };
  }

  const settleOperations = (pages: Scope, andThen?: () => Promise<void>) =>
    bounded(
      async () => {
        await operations.settle(pages);
        await andThen?.();
      },
      { ms: timeoutMs, message: STORE_DRAIN_FAILED },
    );

  async function tell(window: SavingWindow | undefined, message: string, purpose?: SavePurpose) {
    try {
      return await notify?.(window, message, purpose);
    } catch (error) {
      report('PROJECT_SHUTDOWN_DIALOG_FAILED', error);
      return 'cancel';
    }
  }

  async function request(leaving: Leaving): Promise<CloseResult> {
    for (;;) {
      if (crashed) return { closed: false };
      if (cancelling) {
        await cancelling;
        return { closed: false, error: SAVE_FAILED };
      }
      if (committed) return { closed: !leaving.forUpdate || committedForUpdate };
      const owner = ownerOf(leaving);
      if (!pending) return begin(owner, () => close(leaving));
      if (pending.owner === owner) return pending.result as Promise<CloseResult>;
      await Promise.allSettled([pending.result]);
    }
  }

  async function close(leaving: Leaving): Promise<CloseResult> {
    const purpose = leaving.forUpdate ? 'update' : undefined;
    const prepared: Preparation[] = [];
    try {
      // Another window that is left alone must not end in place of one that is gone already.
      if (leaving.window?.destroyed && !leaving.applicationQuit) return { closed: false };
      await step(steps.reopenStore());
      const selection = select(leaving);
      const { exiting, windows } = selection;
      const unavailable = windows.find((window) => window === leaving.restart?.window && window.page.crashed);
      const participants = windows.filter((window) => window !== unavailable);
      if (!windows.length && !exiting) return { closed: false };
      const reason = exiting ? 'app-quit' : 'window-close';

      const asksUser = confirm !== undefined && participants.length > 0;
      if (asksUser) {
        const { dirty, unverified } = await inspect(participants, reason, scopeOf(selection));
        const answer = await step(confirm(leaving.window ?? participants[0], dirty, unverified, purpose));
        if (answer === 'discard' && !leaving.forUpdate) return await leaveUnsaved(leaving);
        if (answer !== 'save' && answer !== 'exit') return { closed: false };
      }

      preparing = true;
      scope = scopeOf(selection);
      await step(Promise.all(participants.map((window) => preparations.prepare(window, reason, prepared))));
      const isNew = (window: SavingWindow) => !windows.includes(window);
      if (exiting && alive(options.windows()).some(isNew)) throw new Error(SAVE_FAILED);
      sealed = true;
      await step(settleOperations(scope, exiting ? steps.drainStore : undefined));
      if (exiting) await commitExit(leaving, unavailable !== undefined);

      lastCommitted = prepared;
      for (const window of windows) released.add(window.id);
      preparations.conclude(prepared, { committed: true });
      if (asksUser) for (const window of alive(windows)) window.destroy();
      if (exiting) options.quit();
      else if (!asksUser) for (const window of windows) window.close();
      return { closed: true };
    } catch (error) {
      if (crashed) return { closed: false };
      report('PROJECT_EXIT_SAVE_UNCONFIRMED', error);
      const message = humanMessage(error, SAVE_FAILED);
      preparations.conclude(prepared, { committed: false, error: message });
      const owner = leaving.window ?? alive(options.windows())[0];
      const answer = await tell(owner, message, purpose);
      if (crashed) return { closed: false };
      if (answer === 'exit' && !leaving.forUpdate) return await leaveUnsaved(leaving);
      await steps.workOn();
      return { closed: false, error: message };
    } finally {
      attemptEnded();
    }
  }

  async function commitExit({ restart, forUpdate }: Leaving, withoutOneWindow: boolean): Promise<void> {
    incomplete = false;
    await step(steps.closeStore());
    await step(Promise.try(() => options.beforeStop?.()));
    try {
      await step(steps.stopOwned());
    } catch (error) {
      if (crashed || forUpdate) throw error;
      incomplete = true;
      report('PROJECT_EXIT_RUNTIME_STOP_FAILED', error);
    }
    await step(Promise.try(() => options.beforeCommit?.()));
    if (restart) options.relaunch?.();
    if (withoutOneWindow) incomplete = true;
    committedForUpdate = forUpdate === true;
    committed = true;
  }

  /** Files and recovery copies stay as they are, and the next start learns that the session did not end cleanly. */
  async function leaveUnsaved(leaving: Leaving): Promise<CloseResult> {
    const gone: CloseResult = { closed: true, saved: false };
    if (crashed) return { closed: false };
    if (!leaving.applicationQuit && leaving.window?.destroyed) return gone;
    const selection = select(leaving);
    if (!selection.windows.length && !selection.exiting) return gone;
    preparing = true;
    sealed = true;
    scope = scopeOf(selection);
    if (selection.exiting) {
      await steps.hurry();
      if (crashed) return { closed: false };
      incomplete = true;
      if (leaving.restart) options.relaunch?.();
      committed = true;
    }
    for (const window of selection.windows) released.add(window.id);
    for (const window of alive(selection.windows)) window.destroy();
    if (selection.exiting) options.quit();
    return gone;
  }

  async function requestReload(window: SavingWindow | undefined, isOffer = false): Promise<ReloadResult> {
    if (crashed || cancelling || committed || pending || !window || window.destroyed)
      return { reloaded: false };
    return begin(Symbol('reload'), () => reload(window, isOffer));
  }

  async function reload(window: SavingWindow, isOffer: boolean): Promise<ReloadResult> {
    const pages: Scope = new Set([window.page]);
    const prepared: Preparation[] = [];
    // Nobody waits for the new page: a load that hangs must not hold up a later close.
    const load = (saved: boolean): ReloadResult => {
      window.page.reload().catch((error) => report('PROJECT_RELOAD_FAILED', error));
      return { reloaded: true, saved };
    };
    try {
      const { dirty, unverified } = await inspect([window], 'window-close', pages);
      if (window.destroyed || (isOffer && !unverified)) return { reloaded: false };
      if (!dirty && !unverified) return load(true);
      if (confirm) {
        const answer = await step(confirm(window, dirty, unverified, 'reload'));
        if (answer === 'cancel' || window.destroyed) return { reloaded: false };
        if (answer === 'discard') return load(false);
      }
      preparing = true;
      scope = pages;
      await step(preparations.prepare(window, 'window-close', prepared));
      sealed = true;
      await step(settleOperations(pages));
      if (window.destroyed) return { reloaded: false };
      preparations.conclude(prepared, { committed: true });
      return load(true);
    } catch (error) {
      if (crashed) return { reloaded: false };
      report('PROJECT_RELOAD_SAVE_UNCONFIRMED', error);
      const message = humanMessage(error, SAVE_FAILED);
      preparations.conclude(prepared, { committed: false, error: message });
      const answer = await tell(window, message, 'reload');
      if (answer === 'exit' && !crashed && !window.destroyed) return load(false);
      return { reloaded: false, error: message };
    } finally {
      attemptEnded();
    }
  }

  /** A window that was let go stays after all, so the exit is taken back. */
  async function takeBack(window: SavingWindow): Promise<void> {
    const wasExit = committed;
    committed = false;
    committedForUpdate = false;
    released.clear();
    preparing = true;
    await steps.workOn();
    sealed = false;
    scope = NO_PAGES;
    preparations.conclude(lastCommitted, { committed: false, error: SAVE_FAILED });
    lastCommitted = [];
    const answer = await tell(window, SAVE_FAILED);
    if (answer === 'exit' && !crashed) {
      await leaveUnsaved({ window, applicationQuit: wasExit });
    }
    attemptEnded();
  }

  function finalizeQuit(): void {
    if (!committed || finalised) return;
    finalised = true;
    options.finalQuit?.();
    if (!incomplete) options.markClean?.();
  }

  async function exitAfterCrash(): Promise<void> {
    preparing = true;
    sealed = true;
    scope = 'all';
    incomplete = true;
    if (!committed) await steps.hurry();
    committed = true;
    finalizeQuit();
  }

  return Object.freeze({
    async track(channel, invocation, page) {
      if (crashed) throw new Error(CRASH_REFUSAL);
      if (isControlChannel(channel)) return Promise.try(invocation);
      if (covers(scope, page) && (sealed || (preparing && isRefusedWhilePreparing(channel)))) {
        throw new Error(SAVING_REFUSAL);
      }
      return operations.run(channel, invocation, page);
    },
    reply: preparations.reply,
    request: (window, applicationQuit = false, restartWindow, forUpdate = false) =>
      request({
        window,
        applicationQuit,
        forUpdate,
        ...(restartWindow && { restart: { window: restartWindow } }),
      }),
    requestReload: (window) => requestReload(window),
    offerReload: (window) => requestReload(window, true),
    requestRestart: (window) => request({ applicationQuit: true, restart: { window } }),
    requestUpdate: () => request({ applicationQuit: true, forUpdate: true }),
    isUpdateCommitted: () => committed && committedForUpdate && !incomplete && !crashed,
    prepareCrashExit() {
      crashed = true;
      crashExit ??= exitAfterCrash().catch((error) => report('PROJECT_CLEAN_EXIT_MARKER_FAILED', error));
      return crashExit;
    },
    allowClose: (window) => released.has(window.id),
    isCommitted: () => committed,
    forgetWindow(window) {
      released.delete(window.id);
      if (scope !== 'all') scope = new Set([...scope].filter((page) => page !== window.page));
      lastCommitted = lastCommitted.filter((preparation) => preparation.window !== window);
      preparations.forget(window);
    },
    async cancelNativeClose(window) {
      if (crashed || (!cancelling && !released.has(window.id))) return;
      cancelling ??= takeBack(window).finally(() => {
        cancelling = null;
      });
      await cancelling;
    },
    finalizeQuit,
    snapshot: () => ({
      preparing,
      sealed,
      committed,
      operations: operations.count(),
      requests: preparations.count(),
    }),
  } satisfies DesktopPersistenceLifecycle);
}

interface ProjectStoreClosing {
  drain(): Promise<unknown>;
  close(options: { recoverable: true }): Promise<unknown>;
  abortClose(): Promise<unknown>;
  resume(): Promise<unknown>;
}

/** The same over a project store manager. */
export function createDesktopProjectPersistenceLifecycle({
  projectStore,
  ...options
}: Omit<PersistenceLifecycleOptions, 'drain' | 'closeStore' | 'abortStore' | 'restoreStore'> & {
  projectStore: ProjectStoreClosing;
}): DesktopPersistenceLifecycle {
  return createDesktopPersistenceLifecycle({
    ...options,
    drain: projectStore.drain,
    closeStore: () => projectStore.close({ recoverable: true }),
    abortStore: projectStore.abortClose,
    restoreStore: projectStore.resume,
  });
}

function ownerOf({ window, applicationQuit, restart, forUpdate }: Leaving): unknown {
  if (forUpdate) return 'update';
  if (restart) return 'restart';
  return applicationQuit ? 'app' : window?.id;
}
