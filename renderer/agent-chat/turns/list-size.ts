// Tells when the list or all that is in it has another size, once a frame at most.

const SPACE = '.chat-turn-virtual-space';

/**
 * ResizeObserver may be missing; then only the first run and calls to schedule report anything.
 */
type PageWindow = Pick<Window, 'requestAnimationFrame' | 'cancelAnimationFrame'> & {
  ResizeObserver?: typeof ResizeObserver;
};

export function observeTurnListSize(list: HTMLElement, onChange: () => void, page: PageWindow = window) {
  let frame = 0;
  let isOver = false;
  let space: Element | null = null;
  const observer = page.ResizeObserver && new page.ResizeObserver(schedule);

  function run(): void {
    frame = 0;
    // Looked up anew in each run, since the element may appear late or be replaced.
    const now = list.querySelector(SPACE);
    if (now !== space) {
      if (space) observer?.unobserve(space);
      if (now) observer?.observe(now);
      space = now;
    }
    onChange();
  }

  function schedule(): void {
    if (!isOver && frame === 0) frame = page.requestAnimationFrame(run);
  }

  observer?.observe(list);
  // Runs at once, so onChange is called before the caller has the returned object.
  run();
  return Object.freeze({
    schedule,
    dispose() {
      // Keeps a late call to schedule from asking for another frame.
      isOver = true;
      observer?.disconnect();
      page.cancelAnimationFrame(frame);
    },
  });
}
