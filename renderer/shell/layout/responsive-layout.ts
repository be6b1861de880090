// How the columns of the window share its width.

export type ShellLayoutMode = 'full' | 'rail' | 'canvas-only';

export interface ResponsiveLayout {
  mode: ShellLayoutMode;
  sidebarWidth: number;
  canvasMinWidth: number;
  chatWidth: number;
  /** The window width at which this mode begins. */
  totalMinWidth: number;
}

export const SIDEBAR_MIN = 220;
export const SIDEBAR_MAX = 360;
const SIDEBAR_FALLBACK = 264;
const RAIL = 64;
const CANVAS = 320;
const CHAT = 220;
const GAPS = 21;

export const clampSidebarWidth = (width: number): number =>
  Math.min(SIDEBAR_MAX, Math.max(SIDEBAR_MIN, width));

export function resolveResponsiveLayout(
  viewportWidth: number,
  preferredWidth = SIDEBAR_FALLBACK,
): ResponsiveLayout {
  // NaN and infinite widths count as 0 and so end in 'canvas-only'.
  const available = Number.isFinite(viewportWidth) ? Math.max(0, viewportWidth) : 0;
  // Clamped before the sums, so a preferred 500 asks for room as 360.
  const sidebar = Number.isFinite(preferredWidth) ? clampSidebarWidth(preferredWidth) : SIDEBAR_FALLBACK;
  // Tried from the widest down; the first that fits wins.
  for (const [mode, sidebarWidth] of [
    ['full', sidebar],
    ['rail', RAIL],
  ] as const) {
    // With a sidebar of 264 this is 264 + 320 + 220 + 21 = 825, with the rail 625. A window of 800
    // therefore gets the rail, and one of 600 only the canvas.
    const totalMinWidth = sidebarWidth + CANVAS + CHAT + GAPS;
    if (available < totalMinWidth) continue;
    return { mode, sidebarWidth, canvasMinWidth: CANVAS, chatWidth: CHAT, totalMinWidth };
  }
  // The answer for whatever is left, even for windows narrower than the 320 it reports.
  return {
    mode: 'canvas-only',
    sidebarWidth: 0,
    canvasMinWidth: CANVAS,
    chatWidth: 0,
    totalMinWidth: CANVAS,
  };
}
