const SIGNS = ['beforeunload', 'pagehide', 'visibilitychange'];

/** Calls back when the page may be gone right after: closed, loaded again, or put away on a phone. */
export function onPageLeaving(
  callback: () => void,
  page: EventTarget | undefined = globalThis.window,
): () => void {
  for (const sign of SIGNS) page?.addEventListener(sign, callback, true);
  return () => {
    for (const sign of SIGNS) page?.removeEventListener(sign, callback, true);
  };
}
