import { type CSSProperties, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import {
  computePopoverPlacement,
  type PlacementOptions,
  type PopoverPlacement,
  type PopoverSide,
} from './popover-placement.ts';

/** An element, or anything with a box: a point of the canvas, a text selection. */
export type Anchor = RefObject<Pick<Element, 'getBoundingClientRect'> | null>;

export type PopoverAlign = 'start' | 'end';

export type PopupPlacementOptions = Omit<PlacementOptions, 'preferredSide'> & {
  /** It opens where all that it holds has room, if either side has that. */
  isWhole?: boolean;
};

/**
 * Keeps a popup beside its anchor while it is open, and closes it when the pointer goes down outside.
 * Mark the popup element with `data-surface`, so that what opens from it counts as inside.
 */
export function usePopoverPlacement(
  open: boolean,
  anchor: Anchor,
  onClose: () => void,
  preferredSide?: PopoverSide,
  fixedWidth?: number,
  align: PopoverAlign = 'end',
  measurePopup = false,
  options?: PopupPlacementOptions,
): { placement: PopoverPlacement | null; popupRef: RefObject<HTMLDivElement | null> } {
  const [placement, setPlacement] = useState<PopoverPlacement | null>(null);
  const popupRef = useRef<HTMLDivElement>(null);
  const newest = useRef({ onClose, options });
  newest.current = { onClose, options };

  useLayoutEffect(() => {
    if (!open) {
      setPlacement(null);
      return;
    }
    // As it opens: what grows later stays on its side.
    const height = (newest.current.options?.isWhole && popupRef.current?.scrollHeight) || 0;
    const place = () => {
      const box = anchor.current?.getBoundingClientRect();
      if (!box) return;
      const measured = measurePopup ? keepWidth(popupRef.current) : undefined;
      const width = fixedWidth ?? measured ?? box.width;
      const left = align === 'end' ? box.right - width : box.left;
      const { options } = newest.current;
      const least = Math.max(options?.minimumUsableHeight ?? 0, height);
      const next = computePopoverPlacement(
        { left, right: left + width, top: box.top, bottom: box.bottom, width },
        { width: window.innerWidth, height: window.innerHeight },
        { ...options, preferredSide, ...(least > 0 && { minimumUsableHeight: least }) },
      );
      setPlacement((before) => (samePlacement(before, next) ? before : next));
    };
    const onPointerDown = (event: PointerEvent) => {
      if (isInside(event, [anchor.current, popupRef.current])) return;
      // What is typed there counts once its field is left, and a field that is gone is never left.
      const { activeElement: field } = document;
      if (field instanceof HTMLElement && popupRef.current?.contains(field)) field.blur();
      newest.current.onClose();
    };
    const placeAnew = () => {
      popupRef.current?.style.removeProperty('min-width');
      place();
    };
    place();
    const sizes = new ResizeObserver(place);
    for (const element of [anchor.current, popupRef.current]) {
      if (element instanceof Element) sizes.observe(element);
    }
    window.addEventListener('resize', placeAnew);
    window.addEventListener('scroll', place, true);
    window.addEventListener('pointerdown', onPointerDown, true);
    return () => {
      sizes.disconnect();
      window.removeEventListener('resize', placeAnew);
      window.removeEventListener('scroll', place, true);
      window.removeEventListener('pointerdown', onPointerDown, true);
    };
  }, [open, anchor, preferredSide, fixedWidth, align, measurePopup]);

  return { placement: open ? placement : null, popupRef };
}

/** What it holds may grow shorter while somebody points at it: an answer that ends, a name that comes. */
function keepWidth(popup: HTMLElement | null): number | undefined {
  if (!popup) return undefined;
  const { offsetWidth } = popup;
  // Read first and once: each scroll comes here, and after the change the page would be laid out anew.
  popup.style.minWidth = `${offsetWidth}px`;
  return offsetWidth;
}

/** Until it is placed, a popup is laid out where nobody sees it. */
export function popupStyle(placement: PopoverPlacement | null, followsContent = false): CSSProperties {
  if (!placement) return { visibility: 'hidden', left: 0, top: 0 };
  const { left, maxHeight, width } = placement;
  const edge = placement.side === 'bottom' ? { top: placement.top } : { bottom: placement.bottom };
  return { left, maxHeight, ...edge, ...(followsContent ? {} : { width }) };
}

function samePlacement(before: PopoverPlacement | null, next: PopoverPlacement): boolean {
  return before !== null && JSON.stringify(before) === JSON.stringify(next);
}

function isInside(event: PointerEvent, own: unknown[]): boolean {
  const path = event.composedPath();
  if (own.some((element) => element instanceof Element && path.includes(element))) return true;
  const popup = own.at(-1);
  // Later surfaces stand later in the page: a list opened from this popup follows it.
  return path.some(
    (element) =>
      element instanceof HTMLElement &&
      element.dataset.surface !== undefined &&
      popup instanceof Element &&
      (popup.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0,
  );
}
