const MOST_COVERED = 0.7;

/** What the panels at its right cover of the canvas. One that leaves next to nothing free is closed before one goes on. */
export function coveredWidth(canvas: Element): number {
  const { width, right } = canvas.getBoundingClientRect();
  const panels = [...canvas.ownerDocument.querySelectorAll('[data-covers-canvas]')];
  const covered = Math.max(0, ...panels.map((panel) => right - panel.getBoundingClientRect().left));
  return covered < width * MOST_COVERED ? covered : 0;
}
