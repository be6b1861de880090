import { type CSSProperties, type ReactNode, type SyntheticEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import './dialog.css';
import type { PresencePhase } from './presence.ts';
import { surfaceRoot } from './surface-root.ts';

export interface ScrimProps {
  open: boolean;
  phase: PresencePhase;
  /** A press beside what stands on it. */
  onPressBeside: () => void;
  root?: Element | null;
  children: ReactNode;
}

/** The veil over the page behind a dialog, which stands in the middle of it. */
export function Scrim({ open, phase, onPressBeside, root, children }: ScrimProps) {
  const [top, setTop] = useState<number>();
  /** From the first press on, what an answer adds carries no button away from under the pointer. */
  const holdTop = ({ currentTarget: veil, target }: SyntheticEvent) => {
    const surface = veil.firstElementChild as HTMLElement | null;
    if (top === undefined && surface?.contains(target as Element)) setTop(surface.offsetTop);
  };
  return createPortal(
    <div
      className="ui-scrim"
      data-held={top === undefined ? undefined : ''}
      style={top === undefined ? undefined : ({ '--held-top': `${top}px` } as CSSProperties)}
      onPointerDownCapture={holdTop}
      onKeyDownCapture={holdTop}
      data-surface=""
      data-motion-state={phase}
      inert={!open}
      aria-hidden={!open || undefined}
      onPointerDown={(event) => event.stopPropagation()}
      onMouseDown={(event) => {
        // The second press of a double click belongs to the button that opened it.
        const isOwn = event.button === 0 && event.detail < 2 && event.target === event.currentTarget;
        if (isOwn && open) onPressBeside();
      }}
    >
      {children}
    </div>,
    root ?? surfaceRoot(),
  );
}
