/** One thing that is to happen later, if at all. */
export interface Timer {
  /** In place of what was pending. */
  start(ms: number, work: () => Promise<unknown>): void;
  stop(): void;
  isPending(): boolean;
}

/** Keeps no process alive. */
export function createTimer(): Timer {
  let pending: NodeJS.Timeout | undefined;
  const stop = () => {
    clearTimeout(pending);
    pending = undefined;
  };
  return {
    stop,
    isPending: () => pending !== undefined,
    start(ms, work) {
      stop();
      pending = setTimeout(() => {
        pending = undefined;
        work().catch((error) => console.error('[phone-gateway] could not be closed:', error));
      }, ms);
      pending.unref();
    },
  };
}
