/** Resolves once the page has nothing else to do, with a question: whether that still holds. */
export function idleTime(): Promise<() => boolean> {
  // Not every phone can tell.
  if (!('requestIdleCallback' in globalThis)) return Promise.resolve(() => true);
  return new Promise((resolve) => requestIdleCallback((rest) => resolve(() => rest.timeRemaining() > 0)));
}
