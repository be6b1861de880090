/*
 * Renders a labelled dialog through a portal into the surface root chosen for its anchor. usePopup
 * decides whether it is present and supplies the props of the surface; the focus and Escape hooks
 * follow `open`, and they stand before the early return because React needs the same hooks on
 * every render.
 */
import { type ReactNode, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../../i18n/language.tsx';
import { useFocusTrap, useRestoreFocus, useSurface } from './focus.ts';
import './popover.css';
import './surface.css';
import { surfaceRoot } from './surface-root.ts';
import { type PopupOptions, usePopup } from './use-popup.ts';

export type PopoverProps = PopupOptions & {
  label: string;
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
  align,
  width,
  className,
  actionId,
  children,
}: PopoverProps) {
  const t = useTranslate();
  const { present, popupRef, surface } = usePopup({ open, onClose, anchor, side, align, width });
  const content = useRef(children);
  // The ref stops following the children once `open` is false, so a popover that is still leaving
  // keeps its last content.
  if (open) content.current = children;
  useRestoreFocus(open, popupRef);
  useFocusTrap(open, popupRef);
  useSurface(open, { onEscape: onClose });
  if (!present) return null;
  return createPortal(
    <div
      {...surface}
      className={className ? `ui-popup ui-popover ${className}` : 'ui-popup ui-popover'}
      role="dialog"
      aria-label={t(label)}
      data-action-ui-id={actionId}
    >
      {content.current}
    </div>,
    surfaceRoot(anchor.current),
  );
}
