export type MotionPreference = 'full' | 'reduced';

/** Anything but a stated choice defers to the system's own setting. */
export function resolveMotionPreference(
  value: string | undefined,
  systemReduces: () => boolean = systemReducesMotion,
): MotionPreference {
  if (value === 'full' || value === 'reduced') return value;
  return systemReduces() ? 'reduced' : 'full';
}

function systemReducesMotion(): boolean {
  return window.matchMedia('(prefers-reduced-motion: reduce)').matches;
}

export function motionIsReduced(): boolean {
  return resolveMotionPreference(document.documentElement.dataset.motionPreference) === 'reduced';
}

/** "150ms" and ".2s" to milliseconds. */
export function parseCssDuration(text: string, fallback: number): number {
  const trimmed = text.trim();
  if (trimmed === '0') return 0;
  const match = /^(\d*\.?\d+)(ms|s)$/.exec(trimmed);
  return match ? Number(match[1]) * (match[2] === 's' ? 1000 : 1) : fallback;
}

export function readCssDuration(element: Element, property: string, fallback: number): number {
  if (typeof window === 'undefined') return fallback;
  return parseCssDuration(getComputedStyle(element).getPropertyValue(property), fallback);
}

export const requestMotionFrame = (callback: FrameRequestCallback): number => requestAnimationFrame(callback);
export const cancelMotionFrame = (handle: number): void => {
  if (handle >= 0) cancelAnimationFrame(handle);
};
export const startMotionTimeout = (callback: () => void, milliseconds: number): number =>
  window.setTimeout(callback, milliseconds);
export const clearMotionTimeout = (handle: number): void => {
  if (handle >= 0) window.clearTimeout(handle);
};

const FALLBACK_CLASS = 'workspace-motion-fallback';
const FALLBACK_MS = 200;
const SAFETY_MS = 32;

/** The page's running view transitions, and the one timer of the plain fallback. */
const pending = new Set<Promise<unknown>>();
let fallbackTimer = -1;

export function trackMotionTransition(finished: Promise<unknown> | undefined): void {
  if (!finished) return;
  pending.add(finished);
  const forget = () => pending.delete(finished);
  finished.then(forget, forget);
}

/** Runs a layout change, inside a view transition where the page has them. */
export function runMotionTransition(update: () => void): void {
  if (motionIsReduced()) {
    update();
    return;
  }
  if (typeof document.startViewTransition !== 'function') {
    const root = document.documentElement;
    root.classList.add(FALLBACK_CLASS);
    clearMotionTimeout(fallbackTimer);
    fallbackTimer = startMotionTimeout(() => root.classList.remove(FALLBACK_CLASS), FALLBACK_MS);
    update();
    return;
  }
  const once = runOnce(update);
  const transition = document.startViewTransition(once);
  const ignore = () => undefined;
  transition.ready.catch(ignore);
  transition.updateCallbackDone.catch(ignore);
  // A hidden page may never call the update; the layout must change all the same.
  startMotionTimeout(() => {
    try {
      once();
    } catch {}
  }, SAFETY_MS);
  trackMotionTransition(transition.finished);
}

function runOnce(update: () => void): () => void {
  let ran = false;
  return () => {
    if (ran) return;
    ran = true;
    try {
      update();
    } catch (error) {
      reportFailure(error);
      throw error;
    }
  };
}

function reportFailure(error: unknown): void {
  if (typeof window.reportError === 'function') window.reportError(error);
  else
    startMotionTimeout(() => {
      throw error;
    }, 0);
}
