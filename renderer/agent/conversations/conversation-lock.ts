// One window at a time works on a conversation. The others show it, and neither send nor settle anything.

export interface ConversationLock {
  /** Answers how to let go of it; nothing where another window has it. */
  take(): Promise<(() => void) | undefined>;
}

export function createConversationLock(locks: LockManager | undefined, name: string): ConversationLock {
  return {
    take: () =>
      new Promise((resolve) => {
        // A page over plain HTTP has no locks, and no second window either.
        if (!locks) return resolve(() => {});
        void locks.request(name, { ifAvailable: true }, (lock) => {
          if (!lock) return resolve(undefined);
          return new Promise<void>((release) => resolve(release));
        });
      }),
  };
}

export const lockOfConversation = (projectId: string, id: string): ConversationLock =>
  createConversationLock(globalThis.navigator?.locks, `fabrio-agent:${projectId}:${id}`);
