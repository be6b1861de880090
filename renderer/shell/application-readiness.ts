// Two moments of a start. Once its frame stands, with the names of what is open, the host shows the window. Once the first screen
// has finished loading, late work starts.
import { getLocalBackend } from '../backend/local-backend.ts';
import type { Workspace } from './workspace.ts';

export const APPLICATION_READY_EVENT = 'quillion:application-ready';

/** A screen that still loads shows an element of this class. */
const LOADING = '.context-page-loading';
const READY = 'data-app-startup-ready';
const FRAME_READY = 'data-app-frame-ready';

/** Marks the page once nothing in its frame will move any more. Answers how to stop watching. */
export function watchFrame({ catalog, directory, open }: Workspace): () => void {
  const check = () => {
    const { projectId } = open.getState().canvas;
    const isListed = catalog.state.getState().projectCatalogState !== 'loading';
    if (!isListed || !directory.state.getState().lists[projectId]?.canvases) return;
    stop();
    // With the names in the picture.
    requestAnimationFrame(() => document.getElementById('root')?.setAttribute(FRAME_READY, 'true'));
  };
  const offs = [catalog.state.subscribe(check), directory.state.subscribe(check)];
  const stop = () => {
    for (const off of offs) off();
  };
  check();
  return stop;
}

/** Marks the page ready once no screen loads any more. Answers how to stop watching. */
export function watchApplicationStartup(): (() => void) | undefined {
  const root = document.getElementById('root');
  if (!root || isReady(root)) return undefined;
  const watch = new AbortController();
  waitForLoadedScreen(root, watch.signal)
    .then(async () => {
      // A hidden window of the host draws few frames, and the host looks at the picture itself.
      if (getLocalBackend().authorityDescriptor?.desktopAuthority !== true) await twoFrames();
      if (watch.signal.aborted || !root.isConnected) return;
      root.setAttribute(READY, 'true');
      const detail = { readyAt: performance.now() };
      window.dispatchEvent(new CustomEvent(APPLICATION_READY_EVENT, { detail }));
    })
    .catch((error) => {
      if (!watch.signal.aborted) console.warn('[startup] visible surface readiness failed', error);
    });
  return () => watch.abort(new DOMException('Startup cancelled', 'AbortError'));
}

/** Runs the callback on a later tick, as soon as the page is ready. Answers how to call it off. */
export function onApplicationReady(callback: () => void): () => void {
  const root = document.getElementById('root');
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onReady = () => {
    timer = setTimeout(callback);
  };
  if (!root || isReady(root)) onReady();
  else window.addEventListener(APPLICATION_READY_EVENT, onReady, { once: true });
  return () => {
    clearTimeout(timer);
    window.removeEventListener(APPLICATION_READY_EVENT, onReady);
  };
}

const isReady = (root: Element): boolean => root.getAttribute(READY) === 'true';

function waitForLoadedScreen(root: Element, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const check = () => {
      if (signal.aborted) reject(signal.reason);
      else if (root.querySelector(LOADING)) return;
      else resolve();
      observer.disconnect();
    };
    const observer = new MutationObserver(check);
    observer.observe(root, { childList: true, subtree: true, attributeFilter: ['data-navigation-ready'] });
    signal.addEventListener('abort', check, { once: true });
    check();
  });
}

const twoFrames = (): Promise<void> =>
  new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve())));
