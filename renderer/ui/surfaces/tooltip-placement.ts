/**
 * Works out where a tooltip stands, from plain boxes and sizes without touching the DOM. Beside an
 * element, four candidate places are built and tried in order until one lies within the window's
 * margins; at the pointer, a place is always given, below if there is room and above otherwise.
 * Both return rounded window coordinates.
 */
export type TooltipSide = 'top' | 'bottom' | 'left' | 'right';
export type TooltipBox = { left: number; top: number; right: number; bottom: number };
export type Size = { width: number; height: number };
export type TooltipPosition = { side: TooltipSide; left: number; top: number };

const MARGIN = 8;
const GAP = 6;
const OPPOSITE: Record<TooltipSide, TooltipSide> = {
  top: 'bottom',
  bottom: 'top',
  left: 'right',
  right: 'left',
};

/**
 * Checks own keys only, so that an attribute value such as "toString" is no side. Null and empty
 * text give undefined.
 */
export function tooltipSide(text: string | null | undefined): TooltipSide | undefined {
  return text && Object.hasOwn(OPPOSITE, text) ? (text as TooltipSide) : undefined;
}

/**
 * Beside the boundary (a toolbar, or the host itself), centred on the host, on the first side where it
 * fits whole; nothing when it fits nowhere.
 */
export function tooltipPosition(
  host: TooltipBox,
  boundary: TooltipBox,
  size: Size,
  viewport: Size,
  preferred: TooltipSide = 'top',
): TooltipPosition | undefined {
  const right = viewport.width - MARGIN;
  const bottom = viewport.height - MARGIN;
  // Past this check the upper limits of both clamps are at least MARGIN.
  if (size.width > right - MARGIN || size.height > bottom - MARGIN) return undefined;
  const clamp = (value: number, most: number) => Math.max(MARGIN, Math.min(value, most));
  const centredLeft = clamp((host.left + host.right - size.width) / 2, right - size.width);
  const centredTop = clamp((host.top + host.bottom - size.height) / 2, bottom - size.height);
  const candidates: Record<TooltipSide, { left: number; top: number }> = {
    top: { left: centredLeft, top: boundary.top - size.height - GAP },
    bottom: { left: centredLeft, top: boundary.bottom + GAP },
    left: { left: boundary.left - size.width - GAP, top: centredTop },
    right: { left: boundary.right + GAP, top: centredTop },
  };
  // With "left" preferred, the order is left, right, top, bottom.
  const cross: TooltipSide = preferred === 'top' || preferred === 'bottom' ? 'right' : 'top';
  for (const side of [preferred, OPPOSITE[preferred], cross, OPPOSITE[cross]]) {
    const { left, top } = candidates[side];
    // The clamps cover just the centred axis; the other one can still run out of the window or
    // under its margin.
    const fits = left >= MARGIN && top >= MARGIN && left + size.width <= right && top + size.height <= bottom;
    if (fits) return { side, left: Math.round(left), top: Math.round(top) };
  }
  return undefined;
}

/** Below and right of the pointer, moved inside the window. */
export function pointerPosition(x: number, y: number, size: Size, viewport: Size) {
  // With y 560, height 24 and a window of 600, the lower edge would be 600, past 592, so the
  // tooltip goes above, to 528.
  const below = y + 2 * MARGIN + size.height <= viewport.height - MARGIN;
  return {
    left: Math.round(Math.max(MARGIN, Math.min(x + MARGIN, viewport.width - MARGIN - size.width))),
    top: Math.round(below ? y + 2 * MARGIN : Math.max(MARGIN, y - MARGIN - size.height)),
  };
}
