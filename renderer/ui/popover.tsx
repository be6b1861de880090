/*
 * Draws a dialog through a portal into the surface root of its anchor. While it is open, hooks
 * place it, keep the focus and listen for Escape. It can stay drawn after open turns false, and
 * then shows its last content and place, inert.
 */
import { type ReactNode, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../i18n/language.tsx';
import { useFocusTrap, useRestoreFocus, useSurface } from './focus.ts';
import type { PopoverSide } from './popover-placement.ts';
import { usePresence, useRetainedValue } from './presence.ts';
import './popover.css';
import './surface.css';
import { surfaceRoot } from './surface-root.ts';
import { type Anchor, type PopoverAlign, popupStyle, usePopoverPlacement } from './use-popover-placement.ts';

export type PopoverProps = {
  open: boolean;
  onClose: () => void;
  anchor: Anchor;
  label: string;
  side?: PopoverSide;
  align?: PopoverAlign;
  /** Without it the popover is as wide as its content. */
  width?: number;
  className?: string;
  actionId?: string;
  children: ReactNode;
};

/** A small surface beside its anchor, for a few controls. Escape and a press outside close it. */
export function Popover({
  open,
  onClose,
  anchor,
  label,
  side,
  align = 'start',
  width,
  className,
  actionId,
  children,
}: PopoverProps) {
  const t = useTranslate();
  const { present, phase } = usePresence(open);
  // Without a width the seventh argument is true, and popupStyle below gets the same test, so
  // measuring and styling agree.
  const { placement, popupRef } = usePopoverPlacement(
    open,
    anchor,
    onClose,
    side,
    width,
    align,
    width === undefined,
    TALL,
  );
  const place = useRetainedValue(placement);
  const content = useRef(children);
  // Written only while open, so a caller that drops its children on closing doesn't empty the
  // popover before it has gone.
  if (open) content.current = children;
  useRestoreFocus(open, popupRef);
  useFocusTrap(open, popupRef);
  useSurface(open, { onEscape: onClose });
  // Must stay below the hooks: React needs the same ones in the same order on every render.
  if (!present) return null;
  return createPortal(
    <div
      ref={popupRef}
      className={className ? `ui-popup ui-popover ${className}` : 'ui-popup ui-popover'}
      role="dialog"
      aria-label={t(label)}
      tabIndex={-1}
      data-surface=""
      data-side={place.current?.side}
      data-motion-state={phase}
      data-action-ui-id={actionId}
      inert={!open}
      style={popupStyle(open ? placement : place.current, width === undefined)}
      onPointerDown={(event) => event.stopPropagation()}
    >
      {content.current}
    </div>,
    surfaceRoot(anchor.current),
  );
}

/**
 * Stands outside the component so that every render passes the same object.
 */
const TALL = { gap: 6, preferredMaxHeight: Number.POSITIVE_INFINITY };
