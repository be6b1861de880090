// One window at a time works on a conversation. The others show it, and neither send nor settle anything.

import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { holdConversation } from '../../backend/conversation-hold.ts';

/** Why a conversation takes nothing on: another window, or another request, is at work in it. */
export const AT_WORK_ALREADY: readonly string[] = [
  'AGENT_CONVERSATION_ELSEWHERE',
  'AGENT_PROVIDER_CONVERSATION_BUSY',
];

export interface ConversationLock {
  /** Answers how to let go of it, which settles once it can be taken again; nothing where another window has it. */
  take(): Promise<(() => Promise<void>) | undefined>;
}

/** Windows of one browser share its locks. `hold` asks who else there is: other browsers, phones, the application. */
function createConversationLock(
  locks: LockManager | undefined,
  name: string,
  hold: () => Promise<(() => void) | undefined>,
): ConversationLock {
  const takeHere: ConversationLock['take'] = () =>
    new Promise((resolve) => {
      // A page over plain HTTP has none.
      if (!locks) return resolve(async () => {});
      const isFree = locks.request(name, { ifAvailable: true }, (lock) => {
        if (!lock) return resolve(undefined);
        const { promise, resolve: release } = Promise.withResolvers<void>();
        resolve(() => {
          release();
          return isFree;
        });
        return promise;
      });
    });
  return {
    async take() {
      const release = await takeHere();
      const letGo = release && (await hold());
      if (!letGo) {
        await release?.();
        return undefined;
      }
      return () => {
        letGo();
        return release();
      };
    },
  };
}

export function lockOfConversation(projectId: string, id: string): ConversationLock {
  const holder = randomUUID();
  return createConversationLock(globalThis.navigator?.locks, `fabrio-agent:${projectId}:${id}`, () =>
    holdConversation(projectId, id, holder),
  );
}
