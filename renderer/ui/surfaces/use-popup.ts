import type { PointerEvent } from 'react';
import type { PopoverSide } from './popover-placement.ts';
import { usePresence, useRetainedValue } from './presence.ts';
import { type Anchor, type PopoverAlign, popupStyle, usePopoverPlacement } from './use-popover-placement.ts';

export type PopupOptions = {
  open: boolean;
  onClose: () => void;
  anchor: Anchor;
  side?: PopoverSide;
  align?: PopoverAlign;
  /** Without it the popup is as wide as its content. */
  width?: number;
};

/** A menu of which one sees two entries is of little use while there is room on the other side. */
const TALL = {
  gap: 6,
  preferredMaxHeight: Number.POSITIVE_INFINITY,
  minimumUsableHeight: 240,
  isWhole: true,
};

/** What every surface beside an anchor shares: its place, its coming and going, and what marks it as a surface. */
export function usePopup({ open, onClose, anchor, side, align = 'start', width }: PopupOptions) {
  const { present, phase } = usePresence(open);
  const followsContent = width === undefined;
  const { placement, popupRef } = usePopoverPlacement(
    open,
    anchor,
    onClose,
    side,
    width,
    align,
    followsContent,
    TALL,
  );
  const place = useRetainedValue(placement);
  const surface = {
    ref: popupRef,
    tabIndex: -1,
    'data-surface': '',
    'data-side': place.current?.side,
    'data-motion-state': phase,
    inert: !open,
    style: popupStyle(open ? placement : place.current, followsContent),
    onPointerDown: (event: PointerEvent) => event.stopPropagation(),
  };
  return { present, popupRef, surface };
}
