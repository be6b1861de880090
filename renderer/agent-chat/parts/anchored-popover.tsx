/*
 * Renders a popover that is measured while open, then shifted and limited through CSS custom
 * properties to fit both its boundary and the window. The layout effect measures before the
 * browser paints and again on resize and scroll; containedIn does the arithmetic. Presence may
 * outlast open, so a closing popover can still be rendered, but it is then inert and hidden from
 * assistive technology.
 */
import { type CSSProperties, type HTMLAttributes, useLayoutEffect, useRef } from 'react';
import { usePresence } from '../../ui/surfaces/presence.ts';
import { type Box, containedIn } from './contained-popover.ts';
import './parts.css';

export interface AnchoredPopoverProps extends HTMLAttributes<HTMLDivElement> {
  open: boolean;
  /** What it stays within. */
  boundary?: 'panel' | 'deck' | 'viewport';
}

const BOUNDARIES = { panel: '.shell-chat', deck: '.workspace-deck', viewport: '' } as const;
const SHIFT = ['--popover-safe-x', '--popover-safe-y'] as const;

/** Stands where its control puts it, moved and narrowed until it is inside. */
export function AnchoredPopover({
  open,
  boundary = 'panel',
  className = '',
  children,
  ...rest
}: AnchoredPopoverProps) {
  const popover = useRef<HTMLDivElement>(null);
  const { present, phase } = usePresence(open);
  useLayoutEffect(() => {
    const element = popover.current;
    if (!open || !element) return;
    const around = BOUNDARIES[boundary] ? element.closest(BOUNDARIES[boundary]) : null;
    const contain = () => {
      const { style } = element;
      // The old shift must go first, or the rectangle measured below would include it and the new
      // shift would be worked out from the wrong place.
      for (const name of SHIFT) style.setProperty(name, '0px');
      const page: Box = { left: 0, top: 0, right: innerWidth, bottom: innerHeight };
      const outer = around?.getBoundingClientRect() ?? page;
      const room = containedIn(outer, page);
      style.setProperty('--popover-safe-max-width', `${room.width}px`);
      style.setProperty('--popover-safe-max-height', `${room.height}px`);
      const { x, y } = room.shiftFor(element.getBoundingClientRect());
      style.setProperty('--popover-safe-x', `${x}px`);
      style.setProperty('--popover-safe-y', `${y}px`);
    };
    contain();
    const observer = new ResizeObserver(contain);
    observer.observe(element);
    if (around) observer.observe(around);
    window.addEventListener('resize', contain);
    // Scroll events of elements don't bubble; capturing lets the window hear those of inner
    // containers too. The removal must pass the same flag.
    window.addEventListener('scroll', contain, true);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', contain);
      window.removeEventListener('scroll', contain, true);
    };
  }, [open, boundary]);
  if (!present) return null;
  // React rewrites a style entry only when it changed between renders, so these constant zeros
  // don't wipe out what contain has set.
  return (
    <div
      {...rest}
      ref={popover}
      className={`anchored-popover ${className}`.trim()}
      style={{ ...rest.style, '--popover-safe-x': '0px', '--popover-safe-y': '0px' } as CSSProperties}
      data-popover-boundary={boundary}
      data-popover-state={phase}
      aria-hidden={!open || undefined}
      inert={!open}
    >
      {children}
    </div>
  );
}
