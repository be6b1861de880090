import type { Page } from 'puppeteer-core';

/**
 * Whoever waits for a text by its selector looks again when an element comes, goes or takes another attribute, but not
 * when a text merely changes, which may be the last thing to happen. So that a text isn't missed, its change becomes one
 * of an attribute.
 */
export async function showTextChanges(page: Page): Promise<void> {
  await page.evaluateOnNewDocument(markTextChanges);
  await page.evaluate(markTextChanges);
}

/** Runs inside the page, not in the pages that it shows: those are kept as they are. */
function markTextChanges(): void {
  if (window !== window.top) return;
  const mark = () => document.head?.toggleAttribute('data-text-changed');
  new MutationObserver(mark).observe(document, { subtree: true, characterData: true });
}
