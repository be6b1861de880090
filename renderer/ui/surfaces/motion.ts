/**
 * Settles whether motion is reduced, reads durations from computed styles, and wraps the browser's
 * frames and timers. A preference stated on the root element comes first, and the system's media
 * query is asked only without one.
 */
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

/**
 * Read anew on each call, so a changed attribute or system setting counts from the next one.
 */
export function motionIsReduced(): boolean {
  return resolveMotionPreference(document.documentElement.dataset.motionPreference) === 'reduced';
}

/** "150ms" and ".2s" to milliseconds. */
export function parseCssDuration(text: string, fallback: number): number {
  const trimmed = text.trim();
  if (trimmed === '0') return 0;
  // Anchored at both ends: "1.5s" gives 1500, while a list such as "1s, 2s" or a negative value
  // gives the fallback.
  const match = /^(\d*\.?\d+)(ms|s)$/.exec(trimmed);
  return match ? Number(match[1]) * (match[2] === 's' ? 1000 : 1) : fallback;
}

export function readCssDuration(element: Element, property: string, fallback: number): number {
  if (typeof window === 'undefined') return fallback;
  return parseCssDuration(getComputedStyle(element).getPropertyValue(property), fallback);
}

export const requestMotionFrame = (callback: FrameRequestCallback): number => requestAnimationFrame(callback);
/**
 * A negative handle may stand for nothing scheduled, and is ignored.
 */
export const cancelMotionFrame = (handle: number): void => {
  if (handle >= 0) cancelAnimationFrame(handle);
};
export const startMotionTimeout = (callback: () => void, milliseconds: number): number =>
  window.setTimeout(callback, milliseconds);
export const clearMotionTimeout = (handle: number): void => {
  if (handle >= 0) window.clearTimeout(handle);
};
