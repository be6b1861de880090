// For previews that follow a slider: one call at a time, and of all that was asked for meanwhile only the newest is asked next.

export interface NewestRequests<Request extends object> {
  ask(request: Request): void;
  /** The answer to it is no longer wanted. */
  forget(request: Request): void;
}

/** `settle` hears how it went only for the newest request. */
export function createNewestRequests<Request extends object, Answer>(
  run: (request: Request) => Promise<Answer>,
  settle: (request: Request, answer: Answer | Error) => void,
): NewestRequests<Request> {
  let newest: Request | undefined;
  let isRunning = false;

  async function next(): Promise<void> {
    while (newest) {
      const request = newest;
      const answer = await run(request).catch((error) => (error instanceof Error ? error : new Error(error)));
      if (newest !== request) continue;
      newest = undefined;
      settle(request, answer);
    }
    isRunning = false;
  }
  return {
    ask(request) {
      newest = request;
      if (isRunning) return;
      isRunning = true;
      void next();
    },
    forget(request) {
      if (newest === request) newest = undefined;
    },
  };
}
