// Counts the calls that must have settled before the window may close, and carries the messages of that closing.
import { EXIT_CONTROL_CHANNELS, participatesInExitSave } from '../config/contracts/exit-persistence.ts';
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { AcceptedDrain, OwnMembers } from '../config/contracts/local-backend-api.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
} from '../config/contracts/window-persistence.ts';
import type { Messaging } from './messaging.ts';

export type PersistenceMembers = Pick<
  OwnMembers,
  | 'workspacePersistencePendingCount'
  | 'workspacePersistenceDrainAccepted'
  | 'workspacePersistenceCancelDrain'
  | 'onWorkspacePersistencePrepare'
  | 'completeWorkspacePersistencePreparation'
  | 'onWorkspacePersistenceComplete'
>;

export interface PersistenceBridgeOptions {
  timeoutMs?: number;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
}

/** One call on its way. */
interface Accepted {
  channel: string;
}

interface Waiter {
  token: string;
  entries: Set<Accepted>;
  resolve(): void;
  reject(message: string): void;
}

export function createRendererPersistenceBridge(
  messaging: Messaging,
  {
    timeoutMs = 10_000,
    setTimer = (run, ms) => setTimeout(run, ms),
    clearTimer = (timer) => clearTimeout(timer as number),
  }: PersistenceBridgeOptions = {},
): { messaging: Messaging; members: PersistenceMembers } {
  const accepted = new Set<Accepted>();
  const waiters = new Set<Waiter>();
  let acceptedRevision = 0;
  let completionListeners = 0;

  function settle(entry: Accepted): void {
    accepted.delete(entry);
    for (const waiter of [...waiters]) {
      if (waiter.entries.delete(entry) && waiter.entries.size === 0) waiter.resolve();
    }
  }

  function invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    if (EXIT_CONTROL_CHANNELS.has(channel) || !participatesInExitSave(channel)) {
      return messaging.invoke(channel, ...args);
    }
    const entry = { channel };
    accepted.add(entry);
    acceptedRevision += 1;
    let answer: Promise<unknown>;
    try {
      answer = messaging.invoke(channel, ...args);
    } catch (error) {
      settle(entry);
      throw error;
    }
    const settled = () => settle(entry);
    answer.then(settled, settled);
    return answer;
  }

  function drain(token: unknown): Promise<AcceptedDrain> {
    if (typeof token !== 'string' || token === '' || token.length > 256) {
      return Promise.reject(new Error('退出保存请求无效，请重试。'));
    }
    if (accepted.size === 0) return Promise.resolve({ acceptedRevision, waitedFor: 0 });
    return new Promise((resolve, reject) => {
      const entries = new Set(accepted);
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
        reject(message) {
          finish();
          reject(new Error(message));
        },
      };
      const timer = setTimer(() => {
        const channels = [...new Set([...entries].map((entry) => entry.channel))].join(', ');
        console.warn(`[workspace-persistence] Accepted IPC pending at exit: ${channels}`);
        waiter.reject('等待工作区操作写入超时。');
      }, timeoutMs);
      waiters.add(waiter);
    });
  }

  function rejectWaiters(message: string, token?: string): void {
    for (const waiter of [...waiters]) {
      if (token === undefined || waiter.token === token) waiter.reject(message);
    }
  }

  const cancel = (token: string) => rejectWaiters('退出保存已取消，窗口已保留。', token);

  function onComplete(listener: (message: WorkspacePersistenceComplete) => void): () => void {
    const off = messaging.on(CHANNELS.persistenceComplete, (payload) => {
      const message = payload as WorkspacePersistenceComplete;
      if (message.committed === false) cancel(message.token);
      listener(message);
    });
    completionListeners += 1;
    let listening = true;
    return () => {
      if (!listening) return;
      listening = false;
      off();
      completionListeners -= 1;
      if (completionListeners === 0) rejectWaiters('退出保存观察已结束，窗口已保留。');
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
      completeWorkspacePersistencePreparation: (reply) =>
        messaging.invoke(CHANNELS.persistenceReady, reply) as Promise<{ accepted: boolean }>,
      onWorkspacePersistenceComplete: onComplete,
    },
  };
}
