// What is being typed in text cards and has not reached the store. A card saves when it is left, since each save makes
// a version; until then a killed process or a power cut would take all of it. Local storage may reach the disk a minute
// late, so the drafts have a database.
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import { createPageDatabase, databaseAnswer } from './page-database.ts';

export interface TextDraft {
  text: string;
  /** The stored text that it grew from. It is the text itself where somebody else wrote and stored it. */
  base: string;
}

export interface TextDrafts {
  /** Of all windows. */
  read(key: string): Promise<readonly TextDraft[]>;
  /** Makes what all windows have left that of this one, and answers it. */
  takeOver(key: string): Promise<readonly TextDraft[]>;
  /** Leaves the drafts of other windows alone. */
  write(key: string, drafts: readonly TextDraft[]): Promise<void>;
  /** Runs the work when no other card, in any window, is at the drafts of the key. */
  own(key: string, work: () => Promise<void>, signal?: AbortSignal): Promise<void>;
}

const STORE = 'drafts';
const ofPages = new WeakMap<Window, TextDrafts>();

/** All cards of a page share one way to the database. */
export function textDraftsOf(page: Window): TextDrafts {
  const drafts = ofPages.get(page) ?? createTextDrafts(page);
  ofPages.set(page, drafts);
  return drafts;
}

function createTextDrafts(page: Window): TextDrafts {
  const open = createPageDatabase(page.indexedDB, 'fabrio-text-drafts-v1', (database) => {
    database.createObjectStore(STORE);
  });
  const windowId = randomUUID();
  const ownKey = (key: string) => `${key}\n${windowId}`;
  /** Also those of earlier versions, whose windows shared the bare key. */
  const ofAllWindows = (key: string) => IDBKeyRange.bound(key, `${key}\n\uffff`);
  async function keptIn(store: IDBObjectStore, key: string): Promise<readonly TextDraft[]> {
    const kept = (await databaseAnswer(store.getAll(ofAllWindows(key)))) as TextDraft[][];
    return [...new Map(kept.flat().map((draft) => [draft.text, draft])).values()];
  }
  return Object.freeze<TextDrafts>({
    async read(key) {
      try {
        const database = await open();
        return database ? await keptIn(database.transaction(STORE).objectStore(STORE), key) : [];
      } catch {
        return [];
      }
    },
    async takeOver(key) {
      try {
        const database = await open();
        if (!database) return [];
        const store = database.transaction(STORE, 'readwrite', { durability: 'strict' }).objectStore(STORE);
        const kept = await keptIn(store, key);
        store.delete(ofAllWindows(key));
        if (kept.length > 0) store.put(kept, ownKey(key));
        return kept;
      } catch {
        return [];
      }
    },
    async write(key, drafts) {
      try {
        const database = await open();
        const transaction = database?.transaction(STORE, 'readwrite', { durability: 'strict' });
        const store = transaction?.objectStore(STORE);
        if (drafts.length > 0) store?.put(drafts, ownKey(key));
        else store?.delete(ownKey(key));
        // A page that is being left has no time to do it by itself.
        transaction?.commit();
      } catch {
        // The draft then lives as long as the page.
      }
    },
    async own(key, work, signal) {
      const { locks } = page.navigator;
      if (!locks) return work();
      await locks.request(`text-draft:${key}`, { signal }, work).catch((error) => {
        if (!signal?.aborted) console.error('[text-document] draft not recovered', error);
      });
    },
  });
}
