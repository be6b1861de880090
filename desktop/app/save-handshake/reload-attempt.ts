// Loads a window's page anew, once it has saved. The application and its store go on.
import { humanMessage } from '../../../config/contracts/messages/human-message.ts';
import type { Scope } from './page-operations.ts';
import type { SaveAttempts } from './save-attempt.ts';
import type { PersistenceLifecycleOptions, ReloadResult, SavingWindow } from './save-handshake-types.ts';
import { type Preparation, reasonWithin, SAVE_FAILED } from './window-preparations.ts';

const STAYS: ReloadResult = { reloaded: false };

export function createReloadAttempts(
  { confirm }: Pick<PersistenceLifecycleOptions, 'confirm'>,
  attempts: SaveAttempts,
) {
  const { preparations, step, move, tell, report, hasCrashed } = attempts;

  /** Nobody waits for the new page: a load that hangs must not hold up a later close. */
  function load(window: SavingWindow, saved: boolean): ReloadResult {
    window.page.reload().catch((error) => report('PROJECT_RELOAD_FAILED', error));
    return { reloaded: true, saved };
  }

  /** What is only offered is dropped when the page turns out to answer. */
  return async function reload(window: SavingWindow, isOffer: boolean): Promise<ReloadResult> {
    const pages: Scope = new Set([window.page]);
    const prepared: Preparation[] = [];
    try {
      const { dirty, unverified } = await attempts.inspect([window], 'window-close', pages);
      if (window.destroyed || (isOffer && !unverified)) return STAYS;
      if (!dirty && !unverified) return load(window, true);
      const answer = await step(confirm?.(window, dirty, unverified, 'reload'));
      if (answer === 'cancel' || window.destroyed) return STAYS;
      if (answer === 'discard') return load(window, false);

      move({ type: 'prepare', pages });
      await step(preparations.prepare(window, 'window-close', prepared));
      move({ type: 'seal' });
      await step(attempts.settle(pages));
      if (window.destroyed) return STAYS;
      preparations.conclude(prepared, { committed: true });
      return load(window, true);
    } catch (error) {
      if (hasCrashed()) return STAYS;
      move({ type: 'fail' });
      report('PROJECT_RELOAD_SAVE_UNCONFIRMED', error);
      const message = humanMessage(error, SAVE_FAILED);
      preparations.conclude(prepared, { committed: false, error: message });
      const answer = await tell(window, message, 'reload', reasonWithin(error));
      if (answer === 'exit' && !hasCrashed() && !window.destroyed) return load(window, false);
      return { reloaded: false, error: message };
    }
  };
}
