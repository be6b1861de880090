// What is being typed in text cards and has not reached the store. A card saves when it is left, since each save makes
// a version; until then a killed process or a power cut would take all of it. Local storage may reach the disk a minute
// late, so the drafts have a database.
import { createPageDatabase, databaseAnswer } from '../../persistence/page-database.ts';

export interface TextDraft {
  text: string;
  /** The stored text that it grew from. It is the text itself where somebody else wrote and stored it. */
  base: string;
}

export interface TextDrafts {
  read(key: string): Promise<readonly TextDraft[]>;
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
  return Object.freeze<TextDrafts>({
    async read(key) {
      try {
        const database = await open();
        const kept =
          database && (await databaseAnswer(database.transaction(STORE).objectStore(STORE).get(key)));
        return Array.isArray(kept) ? kept : [];
      } catch {
        return [];
      }
    },
    async write(key, drafts) {
      try {
        const database = await open();
        const transaction = database?.transaction(STORE, 'readwrite', { durability: 'strict' });
        const store = transaction?.objectStore(STORE);
        if (drafts.length > 0) store?.put(drafts, key);
        else store?.delete(key);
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
