// Closes a window, or ends the application with all of them: asks, saves, closes the store, stops what was started.
import { failure } from '../../../config/contracts/failure.ts';
import { humanMessage } from '../../../config/contracts/messages/human-message.ts';
import type { Scope } from './page-operations.ts';
import { alive, type SaveAttempts } from './save-attempt.ts';
import type {
  CloseResult,
  ConfirmAnswer,
  PersistenceLifecycleOptions,
  SavePurpose,
  SavingWindow,
} from './save-handshake-types.ts';
import {
  type Preparation,
  type Reason,
  reasonWithin,
  SAVE_FAILED,
  SAVE_UNCONFIRMED,
} from './window-preparations.ts';

/** What is to end: one window, or the application. */
export interface Leaving {
  window?: SavingWindow;
  applicationQuit: boolean;
  /** The application starts again; the window that wants it may have lost its page. */
  restart?: { window?: SavingWindow };
  /** An update replaces the program: it may only follow an exit without any doubt. */
  forUpdate?: boolean;
  /** By the system: whatever there is to ask, nobody may be there to answer it. */
  isOrdered?: boolean;
}

interface Selection {
  exiting: boolean;
  reason: Reason;
  windows: SavingWindow[];
  pages: Scope;
}

const purposeOf = ({ forUpdate }: Leaving, { exiting }: Selection): SavePurpose | undefined =>
  forUpdate ? 'update' : exiting ? undefined : 'close';

const STAYS: CloseResult = { closed: false };
const GONE_UNSAVED: CloseResult = { closed: true, saved: false };

export function createCloseAttempts(options: PersistenceLifecycleOptions, attempts: SaveAttempts) {
  const { confirm } = options;
  const { steps, preparations, step, move, tell, report, hasCrashed } = attempts;
  /** The ids of the windows that may close natively. */
  const released = new Set<number>();
  let lastCommitted: Preparation[] = [];

  function select({ window, applicationQuit }: Leaving): Selection {
    const open = alive(options.windows());
    if (applicationQuit || open.length <= 1) {
      return { exiting: true, reason: 'app-quit', windows: open, pages: 'all' };
    }
    const windows = open.filter((each) => each === window);
    const pages = new Set(windows.map(({ page }) => page));
    return { exiting: false, reason: 'window-close', windows, pages };
  }

  async function close(leaving: Leaving): Promise<CloseResult> {
    const prepared: Preparation[] = [];
    let asked: SavingWindow[] = [];
    try {
      // Another window that is left alone must not end in place of one that is gone already.
      if (leaving.window?.destroyed && !leaving.applicationQuit) return STAYS;
      await step(steps.reopenStore());
      const selection = select(leaving);
      if (!selection.windows.length && !selection.exiting) return STAYS;
      const { restart } = leaving;
      const lost = selection.windows.find((window) => window === restart?.window && window.page.crashed);
      asked = selection.windows.filter((window) => window !== lost);

      const answer = await ask(leaving, selection, asked);
      if (answer === 'discard' && !leaving.forUpdate) return await leaveUnsaved(leaving);
      if (answer === 'cancel' && isDeserted(asked))
        return await leaveUnsaved({ ...leaving, applicationQuit: true });
      if (answer === 'discard' || answer === 'cancel') return STAYS;
      await save(selection, asked, prepared);
      if (selection.exiting) await commitExit(leaving, lost === undefined);
      letGo(selection, prepared, answer !== 'not asked');
      return { closed: true };
    } catch (error) {
      return hasCrashed() ? STAYS : await failed(error, leaving, prepared, asked);
    }
  }

  async function ask(
    leaving: Leaving,
    selection: Selection,
    asked: readonly SavingWindow[],
  ): Promise<ConfirmAnswer | 'not asked'> {
    if (!confirm || asked.length === 0) return 'not asked';
    if (leaving.isOrdered) return 'save';
    const { reason, pages, exiting } = selection;
    const { dirty, unverified } = await attempts.inspect(asked, reason, pages);
    // Where another window goes on, nothing ends with this one.
    if (!exiting && !dirty && !unverified) return 'not asked';
    return step(confirm(leaving.window ?? asked[0], dirty, unverified, purposeOf(leaving, selection)));
  }

  async function save(selection: Selection, asked: readonly SavingWindow[], prepared: Preparation[]) {
    const { exiting, reason, windows, pages } = selection;
    move({ type: 'prepare', pages });
    await step(Promise.all(asked.map((window) => preparations.prepare(window, reason, prepared))));
    const hasNewWindow = alive(options.windows()).some((window) => !windows.includes(window));
    if (exiting && hasNewWindow) throw failure(SAVE_UNCONFIRMED);
    move({ type: 'seal' });
    await step(attempts.settle(pages, exiting ? steps.drainStore : undefined));
  }

  async function commitExit({ restart, forUpdate = false }: Leaving, hasAllPages: boolean): Promise<void> {
    let isComplete = hasAllPages;
    await step(steps.closeStore());
    await step(options.beforeStop?.());
    try {
      await step(steps.stopOwned());
    } catch (error) {
      if (hasCrashed() || forUpdate) throw error;
      isComplete = false;
      report('PROJECT_EXIT_RUNTIME_STOP_FAILED', error);
    }
    await step(options.beforeCommit?.());
    if (restart) options.relaunch?.();
    move({ type: 'commit', exit: { forUpdate, isComplete } });
  }

  function letGo({ exiting, windows }: Selection, prepared: Preparation[], wasAsked: boolean): void {
    lastCommitted = prepared;
    for (const window of windows) released.add(window.id);
    preparations.conclude(prepared, { committed: true });
    // Who has agreed to the end is not asked once more by a page.
    if (wasAsked) for (const window of alive(windows)) window.destroy();
    if (exiting) options.quit();
    else if (!wasAsked) for (const window of windows) window.close();
  }

  /** A session that ends takes the windows along, and with them whoever could have answered. */
  const isDeserted = (asked: readonly SavingWindow[]) =>
    asked.length > 0 && alive(options.windows()).length === 0;

  async function failed(
    error: unknown,
    leaving: Leaving,
    prepared: Preparation[],
    asked: readonly SavingWindow[],
  ): Promise<CloseResult> {
    move({ type: 'fail' });
    report('PROJECT_EXIT_SAVE_UNCONFIRMED', error);
    const message = humanMessage(error, SAVE_FAILED);
    preparations.conclude(prepared, { committed: false, error: message });
    if (leaving.isOrdered) return leaveUnsaved(leaving);
    const owner = leaving.window ?? alive(options.windows())[0];
    const answer = await tell(owner, message, purposeOf(leaving, select(leaving)), reasonWithin(error));
    if (hasCrashed()) return STAYS;
    if (answer === 'exit' && !leaving.forUpdate) return leaveUnsaved(leaving);
    const isUnheard = answer === 'unheard' && alive(options.windows()).length === 0;
    if (isUnheard || isDeserted(asked)) return leaveUnsaved({ ...leaving, applicationQuit: true });
    await steps.workOn();
    return { closed: false, error: message };
  }

  /** Files and recovery copies stay as they are, and the next start learns that the session did not end cleanly. */
  async function leaveUnsaved(leaving: Leaving): Promise<CloseResult> {
    if (hasCrashed()) return STAYS;
    if (!leaving.applicationQuit && leaving.window?.destroyed) return GONE_UNSAVED;
    const { exiting, windows, pages } = select(leaving);
    if (!windows.length && !exiting) return GONE_UNSAVED;
    move({ type: 'leave', pages });
    if (exiting) {
      await steps.hurry();
      if (hasCrashed()) return STAYS;
      if (leaving.restart) options.relaunch?.();
      move({ type: 'commit', exit: { forUpdate: false, isComplete: false } });
    }
    for (const window of windows) released.add(window.id);
    for (const window of alive(windows)) window.destroy();
    if (exiting) options.quit();
    return GONE_UNSAVED;
  }

  /** A window that was let go stays after all, so the exit is taken back. */
  async function takeBack(window: SavingWindow): Promise<void> {
    const applicationQuit = attempts.state().name === 'committed';
    released.clear();
    move({ type: 'take-back' });
    await steps.workOn();
    move({ type: 'reopened' });
    preparations.conclude(lastCommitted, { committed: false, error: SAVE_FAILED });
    lastCommitted = [];
    const answer = await tell(window, SAVE_FAILED);
    if (answer === 'exit' && !hasCrashed()) await leaveUnsaved({ window, applicationQuit });
  }

  return {
    close,
    takeBack,
    isReleased: (window: SavingWindow) => released.has(window.id),
    forget(window: SavingWindow): void {
      released.delete(window.id);
      lastCommitted = lastCommitted.filter((preparation) => preparation.window !== window);
    },
  };
}
