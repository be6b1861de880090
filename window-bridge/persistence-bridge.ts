// Counts the calls that must have settled before the window may close, and carries the messages of that closing.

import { EXIT_CONTROL_CHANNELS, participatesInExitSave } from '../config/contracts/exit-persistence.ts';
import { failure } from '../config/contracts/failure.ts';
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { AcceptedDrain, BackendTraits, OwnMembers } from '../config/contracts/local-backend-api.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
} from '../config/contracts/window-persistence.ts';
import type { Messaging } from './messaging.ts';

export type PersistenceMembers = Required<
  Pick<
    OwnMembers & BackendTraits,
    | 'workspacePersistencePendingCount'
    | 'workspacePersistenceDrainAccepted'
    | 'workspacePersistenceCancelDrain'
    | 'onWorkspacePersistencePrepare'
    | 'completeWorkspacePersistencePreparation'
    | 'onWorkspacePersistenceComplete'
  >
>;

/**
 * The timer functions can be replaced, but `setTimer` must call back later, not at once: the
 * callback uses the timer that it returns.
 */
export interface PersistenceBridgeOptions {
  timeoutMs?: number;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
}

/** One call on its way. */
interface Accepted {
  channel: string;
}

/**
 * One drain in progress. `entries` is its own set of calls still to settle, and it shrinks as they
 * do.
 */
interface Waiter {
  token: string;
  entries: Set<Accepted>;
  resolve(): void;
  reject(code: string): void;
}

export function createRendererPersistenceBridge(
  messaging: Messaging,
  {
    timeoutMs = 10_000,
    setTimer = (run, ms) => setTimeout(run, ms),
    clearTimer = (timer) => clearTimeout(timer as number),
  }: PersistenceBridgeOptions = {},
): { messaging: Messaging; members: PersistenceMembers } {
  // Calls are told apart by object, not by channel, so two on the same channel count as two.
  const accepted = new Set<Accepted>();
  const waiters = new Set<Waiter>();
  // Goes up with each counted call and never down, unlike the size of `accepted`.
  let acceptedRevision = 0;
  let completionListeners = 0;

  // Runs for a call that succeeded, failed or never got out. A waiter that began before this call
  // does not hold it, so `delete` answers false and that waiter is left alone.
  function settle(entry: Accepted): void {
    accepted.delete(entry);
    // A copy, because `resolve` takes the waiter out of the set during the loop.
    for (const waiter of [...waiters]) {
      if (waiter.entries.delete(entry) && waiter.entries.size === 0) waiter.resolve();
    }
  }

  function invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    // The messages of the closing itself and channels outside the exit save pass uncounted, so no
    // drain waits for them.
    if (EXIT_CONTROL_CHANNELS.has(channel) || !participatesInExitSave(channel)) {
      return messaging.invoke(channel, ...args);
    }
    const entry = { channel };
    // Counted before the call goes out, so a drain that begins from here on sees it.
    accepted.add(entry);
    acceptedRevision += 1;
    let answer: Promise<unknown>;
    try {
      answer = messaging.invoke(channel, ...args);
    } catch (error) {
      // Without this, a call that throws at once would stay pending for good and hold up each
      // later drain until its timeout.
      settle(entry);
      throw error;
    }
    const settled = () => settle(entry);
    // The handler stands for both outcomes, so a failed call also settles and this side chain
    // raises no unhandled rejection. The caller gets the original promise and has to deal with its
    // error.
    answer.then(settled, settled);
    return answer;
  }

  // Resolves once the calls pending at this moment have settled. It rejects for a token that is
  // not a string of 1 to 256 characters, on timeout, on cancelling, or when the last completion
  // listener leaves.
  function drain(token: unknown): Promise<AcceptedDrain> {
    if (typeof token !== 'string' || token === '' || token.length > 256) {
      return Promise.reject(failure('window_save_request_invalid'));
    }
    if (accepted.size === 0) return Promise.resolve({ acceptedRevision, waitedFor: 0 });
    return new Promise((resolve, reject) => {
      // A copy, so that calls made later do not prolong the wait. If the first two calls are
      // pending and a third begins meanwhile, the drain ends after those two with `waitedFor` 2
      // and `acceptedRevision` 3.
      const entries = new Set(accepted);
      // Taken now, since the set is empty by the time the drain resolves.
      const waitedFor = entries.size;
      const finish = () => {
        waiters.delete(waiter);
        clearTimer(timer);
      };
      const waiter: Waiter = {
        token,
        entries,
        resolve() {
          finish();
          resolve({ acceptedRevision, waitedFor });
        },
        reject(code) {
          finish();
          reject(failure(code));
        },
      };
      const timer = setTimer(() => {
        // Settled calls have left `entries`, so the warning names only channels still open, each
        // once.
        const channels = [...new Set([...entries].map((entry) => entry.channel))].join(', ');
        console.warn(`[workspace-persistence] Accepted IPC pending at exit: ${channels}`);
        waiter.reject('window_calls_timeout');
      }, timeoutMs);
      waiters.add(waiter);
    });
  }

  // With a token only the drains of that token fail, without one all of them.
  function rejectWaiters(code: string, token?: string): void {
    for (const waiter of [...waiters]) {
      if (token === undefined || waiter.token === token) waiter.reject(code);
    }
  }

  const cancel = (token: string) => rejectWaiters('window_save_cancelled', token);

  function onComplete(listener: (message: WorkspacePersistenceComplete) => void): () => void {
    const off = messaging.on(CHANNELS.persistenceComplete, (payload) => {
      const message = payload as WorkspacePersistenceComplete;
      // The drain is cancelled before the listener hears that the closing was not committed.
      if (message.committed === false) cancel(message.token);
      listener(message);
    });
    completionListeners += 1;
    let listening = true;
    return () => {
      // A second call must not lower the count again, or drains would be rejected while another
      // listener is still there.
      if (!listening) return;
      listening = false;
      off();
      completionListeners -= 1;
      // With nobody left to hear the outcome, open drains fail now and do not run on to their
      // timeout.
      if (completionListeners === 0) rejectWaiters('window_save_unwatched');
    };
  }

  return {
    messaging: Object.freeze({ ...messaging, invoke }),
    members: {
      workspacePersistencePendingCount: () => accepted.size,
      workspacePersistenceDrainAccepted: (request) => drain(request?.token),
      workspacePersistenceCancelDrain: (request) => cancel(request.token),
      onWorkspacePersistencePrepare: (listener) =>
        messaging.on(CHANNELS.persistencePrepare, (payload) =>
          listener(payload as WorkspacePersistencePrepare),
        ),
      // Goes to the host directly, past the counting `invoke`, so the reply never adds to the
      // pending calls.
      completeWorkspacePersistencePreparation: (reply) =>
        messaging.invoke(CHANNELS.persistenceReady, reply) as Promise<{ accepted: boolean }>,
      onWorkspacePersistenceComplete: onComplete,
    },
  };
}
