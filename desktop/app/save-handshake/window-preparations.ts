// Asks the pages of closing windows to save, and hears their answers.

import { callerText, type Failure, failure, finding, isFailure } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { humanMessage } from '../../../config/contracts/messages/human-message.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
} from '../../../config/contracts/window-persistence.ts';
import type { Clock, SavingPage, SavingWindow } from './save-handshake-types.ts';

export const SAVE_UNCONFIRMED = 'window_save_unconfirmed';
/** What pages and dialogs are told when nobody knows more. */
export const SAVE_FAILED = callerText(finding(SAVE_UNCONFIRMED));

/**
 * How long a page that was asked to save may stay silent. Its first accepted `waitingFor` ends
 * this wait, and after that the overall timeout counts, unless the page announces a receipt.
 */
const FIRST_ANSWER_MS = 5000;
/**
 * An inspection waits this long at most: with a `timeoutMs` of 1000 it ends after 1000 ms, with
 * 60000 after 2000 ms.
 */
const INSPECTION_MS = 2000;

export interface Preparation {
  window: SavingWindow;
  token: string;
}

export type Reason = WorkspacePersistencePrepare['reason'];

interface OpenRequest {
  window: SavingWindow;
  isInspection: boolean;
  /** What the page last said that it waits for. */
  label: string;
  /**
   * Decides two things: whether the short wait starts again after an interim answer, and which
   * error `timeout` builds.
   */
  awaitingReceipt: boolean;
  /** The page has to answer again within the next seconds. */
  expectAnswer(): void;
  stopExpecting(): void;
  resolve(dirty: boolean): void;
  reject(error: Error): void;
}

export interface WindowPreparations {
  /** Resolves when the page has saved; its preparation is in the list from the start. */
  prepare(window: SavingWindow, reason: Reason, list: Preparation[]): Promise<void>;
  /** Resolves with whether the page holds unsaved work. */
  inspect(window: SavingWindow, reason: Reason): Promise<boolean>;
  reply(page: SavingPage, payload: unknown): { accepted: boolean };
  /** Tells the pages how it ended; those still busy count as failed. */
  conclude(
    list: readonly Preparation[],
    outcome: { committed: true } | { committed: false; error: string },
  ): void;
  forget(window: SavingWindow): void;
  count(): number;
}

/**
 * `ask` files a request under its token, sends the message and waits. `reply` finds the request by
 * that token and settles it, while `conclude`, `forget` and the timers can settle it from the
 * host's side. Whoever settles first wins, since a promise ignores later calls. The clean-up is in
 * `ask` alone, so it happens however the request ends.
 */
export function createWindowPreparations(
  { setTimer, clearTimer }: Clock,
  timeoutMs: number,
): WindowPreparations {
  // Keyed by token and not by window, so one window can have a preparation and an inspection open
  // together.
  const open = new Map<string, OpenRequest>();

  async function ask(
    window: SavingWindow,
    token: string,
    reason: Reason,
    isInspection: boolean,
  ): Promise<boolean> {
    const { page } = window;
    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    let answerTimer: unknown = null;
    const request: OpenRequest = {
      window,
      isInspection,
      label: '',
      awaitingReceipt: false,
      expectAnswer() {
        // With a timeout of 5000 ms or less, the overall timer ends the request in time without a
        // second one.
        if (isInspection || timeoutMs <= FIRST_ANSWER_MS) return;
        // Overwrites the handle of an earlier timer, so `stopExpecting` has to come before a
        // second call, as it does in `reply`.
        answerTimer = setTimer(() => reject(timeout(request)), FIRST_ANSWER_MS);
      },
      stopExpecting: () => clearTimer(answerTimer),
      resolve,
      reject,
    };
    const message: WorkspacePersistencePrepare = { token, windowId: window.id, reason };
    // Noted before anything is switched, so that the end restores throttling only where it was on.
    const slowsDown = !isInspection && page.backgroundThrottling === true;
    // Nobody waits for the switch, and its failure is swallowed: the save goes on at whatever
    // speed the page has.
    const setThrottling = (on: boolean) => page.setBackgroundThrottling?.(on).catch(() => {});
    // Filed before the message is sent, or an immediate answer would find no request and be
    // refused.
    open.set(token, request);
    // Runs from the start and is never extended: interim answers stop the short wait, not this
    // one.
    const overall = setTimer(
      () => reject(timeout(request)),
      isInspection ? Math.min(timeoutMs, INSPECTION_MS) : timeoutMs,
    );
    try {
      // Thrown inside the `try`, so that the timer and the map entry are cleared for a destroyed
      // page too.
      if (page.destroyed) throw failure(SAVE_UNCONFIRMED);
      request.expectAnswer();
      // The timers of a hidden page must run at full speed, or its queues take too long.
      if (slowsDown) setThrottling(false);
      if (!isInspection) page.endStuckScript?.().catch(() => {});
      page.send(CHANNELS.persistencePrepare, isInspection ? { ...message, phase: 'inspect' } : message);
      return await promise;
    } finally {
      clearTimer(overall);
      request.stopExpecting();
      open.delete(token);
      if (slowsDown && !page.destroyed) setThrottling(true);
    }
  }

  // Returns false for an answer that fits no open request or has the wrong shape; the request then
  // stays open and its timers run on.
  function reply(page: SavingPage, payload: unknown): boolean {
    const answer = (payload ?? {}) as Record<string, unknown>;
    const request = open.get(String(answer.token));
    // A token counts only when it comes from the page that it was sent to.
    if (request?.window.page !== page) return false;
    if (typeof answer.waitingFor === 'string' && !request.isInspection) {
      const label = answer.waitingFor.trim().slice(0, 80);
      // An empty label, or one that `humanMessage` would change, is refused before it can reach an
      // error text. A label of 100 characters has been cut to its first 80 by then.
      if (humanMessage(label, '') !== label || !label) return false;
      request.label = label;
      request.awaitingReceipt = answer.awaitingReceipt === true;
      request.stopExpecting();
      if (request.awaitingReceipt) request.expectAnswer();
      return true;
    }
    if (typeof answer.ok !== 'boolean') return false;
    // Removed at once and not only in `ask`, so a second answer with the same token is refused and
    // `count` drops immediately.
    open.delete(String(answer.token));
    // Only an explicit false means that nothing is unsaved; a page that leaves `dirty` out counts
    // as holding work.
    if (answer.ok) request.resolve(answer.dirty !== false);
    else {
      const cause = answer.reason;
      const isTold = typeof answer.error === 'string';
      // The page's `reason` travels as the cause, where `reasonWithin` looks for it, whether or
      // not the page sent a text of its own.
      request.reject(
        isTold
          ? new Error(String(answer.error).slice(0, 800), { cause })
          : failure(SAVE_UNCONFIRMED, {}, { cause }),
      );
    }
    return true;
  }

  return {
    async prepare(window, reason, list) {
      const token = crypto.randomUUID();
      // Listed before the page is asked, so that `conclude` also reaches a page whose request
      // failed.
      list.push({ window, token });
      await ask(window, token, reason, false);
    },
    inspect: (window, reason) => ask(window, crypto.randomUUID(), reason, true),
    reply: (page, payload) => ({ accepted: reply(page, payload) }),
    conclude(list, outcome) {
      for (const { window, token } of list) {
        // Pages that have answered are no longer in the map, so this rejects just those still
        // busy, and their `prepare` fails with the common error.
        if (!outcome.committed) open.get(token)?.reject(new Error(outcome.error));
        if (window.destroyed || window.page.destroyed) continue;
        window.page.send(CHANNELS.persistenceComplete, {
          token,
          ...outcome,
        } satisfies WorkspacePersistenceComplete);
      }
    },
    forget(window) {
      // Rejecting does not remove the entry here; `ask` does so a moment later, and until then
      // `count` still includes it.
      for (const request of open.values())
        if (request.window === window) request.reject(failure(SAVE_UNCONFIRMED));
    },
    count: () => open.size,
  };
}

/** What the page named as the reason, or else what the host knows. */
export function reasonWithin(error: unknown): Failure | undefined {
  // The cause comes first because it is more exact: a `window_save_unconfirmed` that carries a
  // valid failure from the page yields the page's failure.
  if (error instanceof Error && isFailure(error.cause)) return error.cause;
  return isFailure(error) ? error : undefined;
}

/**
 * A page that named its work and then ran out of time is reported with that label. One that never
 * answered, or that announced a receipt and fell silent, is reported as a missing receipt.
 */
function timeout({ window: { id: window }, label, awaitingReceipt }: OpenRequest): Error {
  return label && !awaitingReceipt
    ? failure('window_work_unconfirmed', { window, label })
    : failure('window_receipt_missing', { window });
}
