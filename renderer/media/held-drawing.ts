// All that a window shows is drawn by one program. A page within it can give that so much to do that nothing else is drawn any more, while
// there is time for all else: its user could press nothing, nor get rid of the page.
const TICK_MS = 500;
/** So many ticks without a picture are no accident. Each one with a picture takes one of them away. */
const MOST_TICKS = 12;

/** Tells once hardly anything is drawn. Answers what ends the watch. */
export function watchDrawing(page: Window, onHeld: () => void): () => void {
  let isAwaited = false;
  let held = 0;
  let last = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    // Nobody sees it, or the window itself had something to do.
    const isOther = page.document.hidden || now - last > 2 * TICK_MS;
    last = now;
    held = isOther ? 0 : Math.max(0, held + (isAwaited ? 1 : -1));
    if (held >= MOST_TICKS) {
      held = 0;
      onHeld();
    }
    if (isAwaited) return;
    isAwaited = true;
    page.requestAnimationFrame(() => {
      isAwaited = false;
    });
  }, TICK_MS);
  return () => clearInterval(timer);
}
