/*
 * Keeps a region mounted while it folds shut and removes it once `usePresence` no longer reports
 * it present. The phase goes out as a data attribute for the stylesheet, and a closing region is
 * inert and hidden from screen readers at once, before it is gone.
 */
import { type ElementType, type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import './disclosure.css';
import { focusQuietly } from '../surfaces/focus.ts';
import { usePresence } from '../surfaces/presence.ts';

export type MotionDisclosureProps = {
  open: boolean;
  children: ReactNode;
  className?: string;
  /** Whether a region that is open from the start plays its opening. */
  animateInitial?: boolean;
  /** Takes the focus when the region closes around it. */
  returnFocusRef?: RefObject<HTMLElement | null>;
  id?: string;
  as?: ElementType;
};

/** A region that folds open and closed. */
export function MotionDisclosure({
  open,
  children,
  className,
  animateInitial = false,
  returnFocusRef,
  id,
  as: Element = 'div',
}: MotionDisclosureProps) {
  const region = useRef<HTMLElement>(null);
  // Becomes true at the first closed render and stays so. Only a region open from the start
  // without `animateInitial` lacks the enter mark, until it has been closed once.
  const wasClosed = useRef(!open || animateInitial);
  if (!open) wasClosed.current = true;
  const { present, phase } = usePresence(open, undefined, 'css', region);
  // A layout effect, so that the focus leaves the closing region before the browser paints.
  useLayoutEffect(() => {
    if (!open && region.current?.contains(document.activeElement)) focusQuietly(returnFocusRef?.current);
  }, [open, returnFocusRef]);
  if (!present) return null;
  return (
    <Element
      ref={region}
      id={id}
      className={className ? `motion-disclosure ${className}` : 'motion-disclosure'}
      data-motion-state={phase}
      data-motion-enter={wasClosed.current ? '' : undefined}
      aria-hidden={!open || undefined}
      inert={!open}
    >
      <div className="motion-disclosure-content">{children}</div>
    </Element>
  );
}
