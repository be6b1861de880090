import type { Page } from 'puppeteer-core';

/** Waits until the page has put by what is being written, for the case that it ends without a word. */
export async function isDraftKept(page: Page, text: string): Promise<void> {
  await page.waitForFunction(
    (words) =>
      new Promise<boolean>((resolve, reject) => {
        const opening = indexedDB.open('fabrio-text-drafts-v1');
        opening.onerror = reject;
        opening.onsuccess = () => {
          const database = opening.result;
          const kept = database.transaction('drafts').objectStore('drafts').getAll();
          kept.onerror = reject;
          kept.onsuccess = () => {
            database.close();
            resolve(JSON.stringify(kept.result).includes(words));
          };
        };
      }),
    { polling: 100 },
    text,
  );
}
