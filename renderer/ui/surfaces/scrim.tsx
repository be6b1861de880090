import type { ReactNode } from 'react';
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

/** The veil over the page behind a dialog. */
export function Scrim({ open, phase, onPressBeside, root, children }: ScrimProps) {
  return createPortal(
    <div
      className="ui-scrim"
      data-surface=""
      data-motion-state={phase}
      inert={!open}
      aria-hidden={!open || undefined}
      onPointerDown={(event) => {
        event.stopPropagation();
        if (event.button === 0 && event.target === event.currentTarget && open) onPressBeside();
      }}
    >
      {children}
    </div>,
    root ?? surfaceRoot(),
  );
}
