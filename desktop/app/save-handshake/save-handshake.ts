// No window closes or reloads, and the application does not end, before every page concerned has saved and said so, its
// calls have settled and the store is closed. One attempt runs at a time; a crash of the host overrides everything.
import { failure } from '../../../config/contracts/failure.ts';
import { createCloseAttempts, type Leaving } from './close-attempt.ts';
import { isControlChannel } from './page-operations.ts';
import { createReloadAttempts } from './reload-attempt.ts';
import { createSaveAttempts } from './save-attempt.ts';
import type {
  CloseResult,
  DesktopPersistenceLifecycle,
  PersistenceLifecycleOptions,
  ReloadResult,
  SavingWindow,
} from './save-handshake-types.ts';
import { flagsOf, isExitCommitted, refusalOf } from './save-states.ts';
import { SAVE_FAILED } from './window-preparations.ts';

export type * from './save-handshake-types.ts';

export function createDesktopPersistenceLifecycle(
  given: PersistenceLifecycleOptions,
): DesktopPersistenceLifecycle {
  const ordered = Promise.withResolvers<void>();
  const options = withOpenEnd(given, ordered.promise);
  const attempts = createSaveAttempts(options);
  const { state, move, hasCrashed, operations, preparations, report } = attempts;
  const closing = createCloseAttempts(options, attempts);
  const reload = createReloadAttempts(options, attempts);
  let pending: { owner: unknown; result: Promise<CloseResult | ReloadResult> } | null = null;
  let takingBack: Promise<void> | null = null;
  let crashExit: Promise<void> | null = null;

  function begin<Result extends CloseResult | ReloadResult>(owner: unknown, work: () => Promise<Result>) {
    move({ type: 'ask' });
    const result = Promise.resolve()
      .then(work)
      .finally(() => {
        move({ type: 'end' });
        pending = null;
      });
    pending = { owner, result };
    return result;
  }

  /** Who wants the same as the attempt under way shares its result; others wait, and look again. */
  async function request(leaving: Leaving): Promise<CloseResult> {
    for (;;) {
      if (hasCrashed()) return { closed: false };
      if (takingBack) {
        await takingBack;
        if (leaving.isOrdered) continue;
        return { closed: false, error: SAVE_FAILED };
      }
      const current = state();
      if (current.name === 'committed' || current.name === 'finalised') {
        return { closed: !leaving.forUpdate || current.exit.forUpdate };
      }
      const owner = ownerOf(leaving);
      if (!pending) return begin(owner, () => closing.close(leaving));
      if (pending.owner === owner) return pending.result as Promise<CloseResult>;
      await Promise.allSettled([pending.result]);
    }
  }

  async function requestReload(window: SavingWindow | undefined, isOffer = false): Promise<ReloadResult> {
    const isBusy = pending !== null || state().name !== 'idle';
    if (isBusy || !window || window.destroyed) return { reloaded: false };
    return begin(Symbol('reload'), () => reload(window, isOffer));
  }

  async function takeBack(window: SavingWindow): Promise<void> {
    await Promise.allSettled([pending?.result]);
    await closing.takeBack(window);
  }

  function finalizeQuit(): void {
    const before = state();
    move({ type: 'finalise' });
    if (state() === before) return;
    options.finalQuit?.();
    if (before.name === 'committed' && before.exit.isComplete) options.markClean?.();
  }

  async function exitAfterCrash(): Promise<void> {
    const isOver = isExitCommitted(state());
    move({ type: 'crash' });
    if (!isOver) await attempts.steps.hurry();
    move({ type: 'commit', exit: { forUpdate: false, isComplete: false } });
    finalizeQuit();
  }

  return Object.freeze({
    async track(channel, invocation, page) {
      const refusal = refusalOf(state(), channel, page);
      if (refusal) throw failure(refusal);
      return isControlChannel(channel) ? invocation() : operations.run(channel, invocation, page);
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
    requestOrdered() {
      ordered.resolve();
      return request({ applicationQuit: true, isOrdered: true });
    },
    isUpdateCommitted() {
      const current = state();
      if (current.name !== 'committed' && current.name !== 'finalised') return false;
      return current.exit.forUpdate && current.exit.isComplete;
    },
    prepareCrashExit() {
      crashExit ??= exitAfterCrash().catch((error) => report('PROJECT_CLEAN_EXIT_MARKER_FAILED', error));
      return crashExit;
    },
    allowClose: closing.isReleased,
    isCommitted: () => isExitCommitted(state()),
    forgetWindow(window) {
      closing.forget(window);
      preparations.forget(window);
    },
    async cancelNativeClose(window) {
      if (hasCrashed() || (!takingBack && !closing.isReleased(window))) return;
      takingBack ??= takeBack(window).finally(() => {
        move({ type: 'end' });
        takingBack = null;
      });
      await takingBack;
    },
    finalizeQuit,
    snapshot: () => ({
      ...flagsOf(state()),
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

/** A question that still stands when the system ends the application is answered by nobody, and must hold up nothing. */
function withOpenEnd(
  { confirm, notify, ...options }: PersistenceLifecycleOptions,
  ordered: Promise<void>,
): PersistenceLifecycleOptions {
  const unanswered = ordered.then(() => 'cancel' as const);
  return {
    ...options,
    ...(confirm && { confirm: (...question) => Promise.race([confirm(...question), unanswered]) }),
    ...(notify && { notify: (...notice) => Promise.race([notify(...notice), unanswered]) }),
  };
}

function ownerOf({ window, applicationQuit, restart, forUpdate, isOrdered }: Leaving): unknown {
  if (isOrdered) return 'order';
  if (forUpdate) return 'update';
  if (restart) return 'restart';
  return applicationQuit ? 'app' : window?.id;
}
