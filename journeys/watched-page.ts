// What journeys need to know of each page that they open.
import { afterEach, type TestContext } from 'node:test';
import type { Page } from 'puppeteer-core';

const watched = new Set<Page>();

/** The newest of what the user did. */
const MOST_PRESSES = 8;
const MOST_CHARACTERS = 1500;
/** A page that doesn't answer tells something, too. */
const ANSWERS_WITHIN_MS = 10_000;

export async function watchPage(page: Page): Promise<void> {
  watched.add(page);
  page.once('close', () => watched.delete(page));
  for (const begin of [markTextChanges, keepPresses]) {
    await page.evaluateOnNewDocument(begin, MOST_PRESSES);
    await page.evaluate(begin, MOST_PRESSES);
  }
}

/**
 * Whoever waits for a text by its selector looks again when an element comes, goes or takes another attribute, but not
 * when a text merely changes, which may be the last thing to happen. So that a text isn't missed, its change becomes one
 * of an attribute. Runs inside the page, not in the pages that it shows: those are kept as they are.
 */
function markTextChanges(): void {
  if (window !== window.top) return;
  const mark = () => document.head?.toggleAttribute('data-text-changed');
  new MutationObserver(mark).observe(document, { subtree: true, characterData: true });
}

function keepPresses(most: number): void {
  if (window !== window.top) return;
  const presses: string[] = [];
  Object.assign(window, { presses });
  const keep = (event: Event) => {
    const { type, target, timeStamp } = event;
    const place = target instanceof Element ? target.closest('[data-action-ui-id], [data-node-id]') : null;
    const { actionUiId, nodeId } = (place as HTMLElement | null)?.dataset ?? {};
    const { key = '' } = event as Partial<KeyboardEvent>;
    const on = actionUiId ?? nodeId ?? (target as Partial<Element>).tagName ?? '';
    presses.push([Math.round(timeStamp), type, key, on].filter(Boolean).join(' '));
    if (presses.length > most) presses.shift();
  };
  for (const type of ['pointerdown', 'click', 'keydown']) addEventListener(type, keep, { capture: true });
}

/** Runs inside the page. */
function tellState(most: number) {
  const open = document.querySelectorAll<HTMLElement>('[role="dialog"], [role="status"], [role="alert"]');
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden was not seen.
  const textOf = ({ innerText }: HTMLElement) => innerText.replace(/\s+/g, ' ').slice(0, most);
  const texts = [...open, document.body].map(textOf).filter(Boolean);
  const { presses } = window as unknown as { presses?: string[] };
  return {
    address: location.pathname,
    at: Math.round(performance.now()),
    presses,
    texts,
  };
}

// What comes once in fifty runs isn't seen a second time: the error of a journey also says what its pages showed.
afterEach(async (context) => {
  const cause = ((context as TestContext).error as Error | null)?.cause;
  if (!(cause instanceof Error)) return;
  for (const page of watched) {
    const silence = new Promise((resolve) => setTimeout(resolve, ANSWERS_WITHIN_MS, 'no answer').unref());
    const told = page.browser().connected ? page.evaluate(tellState, MOST_CHARACTERS) : 'its browser is gone';
    const state = await Promise.race([told, silence]).catch(String);
    cause.stack += `\nThe page: ${JSON.stringify(state)}`;
  }
});
