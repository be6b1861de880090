export type AnchorBox = { left: number; right: number; top: number; bottom: number; width: number };
export type PopoverSide = 'top' | 'bottom';

export type PlacementOptions = {
  /** Between anchor and popover. */
  gap?: number;
  /** Kept free at the edges of the window. */
  margin?: number;
  preferredMaxHeight?: number;
  minimumUsableHeight?: number;
  preferredSide?: PopoverSide;
};

export type PopoverPlacement = {
  left: number;
  width: number;
  maxHeight: number;
} & ({ side: 'bottom'; top: number } | { side: 'top'; bottom: number });

/** Where every popover of the page stands: below its anchor, or above it where there is more room. */
export function computePopoverPlacement(
  anchor: AnchorBox,
  viewport: { width: number; height: number },
  options: PlacementOptions = {},
): PopoverPlacement {
  const { gap = 4, margin = 8, preferredMaxHeight = 248, minimumUsableHeight = 96, preferredSide } = options;
  const width = Math.min(Math.max(0, anchor.width), Math.max(0, viewport.width - 2 * margin));
  const left = Math.max(margin, Math.min(anchor.left, viewport.width - margin - width));
  const below = Math.max(0, viewport.height - anchor.bottom - gap - margin);
  const above = Math.max(0, anchor.top - gap - margin);
  const opensBelow =
    !(preferredSide === 'top' && above >= minimumUsableHeight) &&
    (below >= minimumUsableHeight || below >= above);
  const maxHeight = Math.min(preferredMaxHeight, opensBelow ? below : above);
  return opensBelow
    ? { side: 'bottom', left, width, maxHeight, top: anchor.bottom + gap }
    : { side: 'top', left, width, maxHeight, bottom: viewport.height - anchor.top + gap };
}
