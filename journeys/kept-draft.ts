// What a page puts by while it is being written, for the case that it ends without a word.
import type { Page } from 'puppeteer-core';

export const isDraftKept = (page: Page, text: string): Promise<void> =>
  isKept(page, 'fabrio-text-drafts-v1', 'drafts', text);

/** Of a conversation that no project has yet. */
export const isConversationKept = (page: Page, text: string): Promise<void> =>
  isKept(page, 'fabrio-unsaved-conversations-v1', 'conversations', text);

/** Waits until it is there. */
async function isKept(page: Page, name: string, store: string, text: string): Promise<void> {
  await page.waitForFunction(
    (databaseName, storeName, words) =>
      new Promise<boolean>((resolve, reject) => {
        const opening = indexedDB.open(databaseName);
        opening.onerror = reject;
        opening.onsuccess = () => {
          const database = opening.result;
          const kept = database.transaction(storeName).objectStore(storeName).getAll();
          kept.onerror = reject;
          kept.onsuccess = () => {
            database.close();
            resolve(JSON.stringify(kept.result).includes(words));
          };
        };
      }),
    { polling: 100 },
    name,
    store,
    text,
  );
}
