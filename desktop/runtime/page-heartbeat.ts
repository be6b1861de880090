// Notices a page that no longer answers, and can end the script that keeps it from answering.
import type { BrowserSession } from './browser-pipe.ts';

export interface PageHeartbeat {
  start(): void;
  /** Does nothing to a page that answers. Whatever waits in the page, a save or the user's close, comes next. */
  endStuckScript(): Promise<void>;
}

export interface HeartbeatHost {
  /** A crashed page, or one behind a question of the browser's, can't answer. */
  canAnswer(): boolean;
  isGone(): boolean;
  unresponsive(): void;
}

const UNRESPONSIVE_MS = 30_000;
const HEARTBEAT_MS = 10_000;

export function createPageHeartbeat(
  session: Pick<BrowserSession, 'send'>,
  { canAnswer, isGone, unresponsive }: HeartbeatHost,
): PageHeartbeat {
  let isStuck = false;

  async function watch(): Promise<void> {
    while (!isGone()) {
      await new Promise((resolve) => setTimeout(resolve, HEARTBEAT_MS).unref());
      if (!canAnswer()) continue;
      const late = setTimeout(() => {
        if (!canAnswer()) return;
        isStuck = true;
        unresponsive();
      }, UNRESPONSIVE_MS);
      late.unref();
      await session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
      clearTimeout(late);
      isStuck = false;
    }
  }

  return Object.freeze({
    start: () => void watch(),
    async endStuckScript() {
      if (isStuck) await session.send('Runtime.terminateExecution');
    },
  });
}
