// What was said or is being written and no project has yet. A window that is killed leaves it here, and the next one that opens
// the project takes it up. Local storage may reach the disk a minute late, so it has a database.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { createPageDatabase, databaseAnswer } from '../../persistence/page-database.ts';

export interface UnsavedConversation {
  readonly projectId: string;
  readonly conversationId: string;
  /** Of the stored one that it grew from; none for one that the project never had. */
  readonly bodyHash?: string;
  /** All but the messages, as far as they have changed. */
  readonly members: JsonObject;
  /** Those that are new or have changed. */
  readonly messages: readonly AgentChatMessage[];
}

export interface UnsavedCopies {
  keep(copy: UnsavedConversation): Promise<void>;
  drop(projectId: string, conversationId: string): Promise<void>;
  /** Of windows that are gone. */
  leftIn(projectId: string): Promise<readonly UnsavedConversation[]>;
  /** Once another place has what it holds. */
  forget(left: UnsavedConversation): Promise<void>;
}

const STORE = 'conversations';
const WINDOW = 'fabrio-conversations:';

interface Kept extends UnsavedConversation {
  readonly windowId: string;
}

export function createUnsavedCopies(page: Pick<Window, 'indexedDB' | 'navigator'>): UnsavedCopies {
  const open = createPageDatabase(page.indexedDB, 'fabrio-unsaved-conversations-v1', (database) => {
    database.createObjectStore(STORE);
  });
  const locks: LockManager | undefined = page.navigator?.locks;
  const windowId = randomUUID();
  // For as long as this window lives: what it keeps is its own.
  void locks?.request(WINDOW + windowId, () => new Promise(() => {})).catch(() => {});

  const keyOf = (projectId: string, conversationId: string, owner = windowId) =>
    JSON.stringify([projectId, conversationId, owner]);

  async function change(work: (store: IDBObjectStore) => void): Promise<void> {
    try {
      const transaction = (await open())?.transaction(STORE, 'readwrite', { durability: 'strict' });
      if (!transaction) return;
      work(transaction.objectStore(STORE));
      // A page that is being left has no time to do it by itself.
      transaction.commit();
    } catch {
      // The words then live as long as the page.
    }
  }

  async function livingWindows(): Promise<ReadonlySet<string>> {
    const { held = [] } = (await locks?.query()) ?? {};
    return new Set([WINDOW + windowId, ...held.map(({ name = '' }) => name)]);
  }

  return Object.freeze<UnsavedCopies>({
    keep: (copy) =>
      change((store) => store.put({ ...copy, windowId }, keyOf(copy.projectId, copy.conversationId))),
    drop: (projectId, conversationId) => change((store) => store.delete(keyOf(projectId, conversationId))),
    async leftIn(projectId) {
      try {
        const store = (await open())?.transaction(STORE).objectStore(STORE);
        const kept = store ? ((await databaseAnswer(store.getAll())) as Kept[]) : [];
        if (kept.length === 0) return [];
        const living = await livingWindows();
        return kept.filter((copy) => copy.projectId === projectId && !living.has(WINDOW + copy.windowId));
      } catch {
        return [];
      }
    },
    forget: (left) =>
      change((store) => store.delete(keyOf(left.projectId, left.conversationId, (left as Kept).windowId))),
  });
}
