/*
 * Draws a dialog into the surface root through a portal, places it and lets it be dragged. Its
 * position is a single state: null means the middle, and both the placing beside a node and the
 * dragging write to it. Pointer, wheel, double-click and context-menu events end here, because
 * React passes events from a portal on to the parents in the component tree, which would include
 * the canvas. Undo and redo keys are turned into calls of onHistory.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import {
  clampFloatingPanelPosition,
  type PanelPosition,
  useFloatingPanelDrag,
} from '../../../ui/surfaces/floating-panel.ts';
import {
  FOCUSABLE_SELECTOR,
  useInitialFocus,
  useRestoreFocus,
  useSurface,
} from '../../../ui/surfaces/focus.ts';
import { surfaceRoot } from '../../../ui/surfaces/surface-root.ts';
import { TEXT_FIELDS } from '../../../ui/surfaces/text-fields.ts';

export interface FloatingToolWindowProps {
  actionId: string;
  /** The node beside which it opens, in place of the middle of the window. */
  beside?: string;
  onClose: () => void;
  /** Of the canvas, which the keys of this window don't reach. */
  onHistory: (step: 'undo' | 'redo') => void;
  children: ReactNode;
}

/**
 * Pixels between the right edge of the node and the window.
 */
const GAP = 16;
/** It fills such a screen. */
const NARROW = '(max-width: 600px)';
/** Beside the picture, which comes first. */
const OPTIONS = `.image-tool-options :is(${FOCUSABLE_SELECTOR})`;

const keep = (event: SyntheticEvent) => event.stopPropagation();

/** Stands over the canvas, which stays in use. It is moved by what is marked as its handle. */
export function FloatingToolWindow(props: FloatingToolWindowProps) {
  const { actionId, beside, onClose, onHistory, children } = props;
  const panel = useRef<HTMLDivElement>(null);
  const [moved, setMoved] = useState<PanelPosition | null>(null);
  // After the first drag the window keeps explicit coordinates and no longer follows the middle.
  const { begin } = useFloatingPanelDrag(panel, (left, top) => setMoved({ left, top }));
  useRestoreFocus(true, panel);
  useInitialFocus(true, panel, OPTIONS);
  useSurface(true, { onEscape: onClose });
  // A layout effect runs before the browser paints, so the window doesn't flash in the middle
  // first. Without a node of that id on the page it stays where it is.
  useLayoutEffect(() => {
    const card = beside && document.querySelector(`[data-node-id="${CSS.escape(beside)}"]`);
    if (!card || !panel.current) return;
    const { right, top } = card.getBoundingClientRect();
    setMoved(clampFloatingPanelPosition(panel.current, right + GAP, top));
  }, [beside]);
  const onKeyDown = (event: KeyboardEvent) => {
    // With Shift held the key arrives as "Z", so it is lowered before comparing. Ctrl+Z is undo;
    // Ctrl+Shift+Z and Ctrl+Y are redo.
    const key = event.key.toLowerCase();
    const isHistory = (event.ctrlKey || event.metaKey) && (key === 'z' || key === 'y');
    // A text field keeps its own undo for what was typed in it.
    if (!isHistory || (event.target as Element).closest(TEXT_FIELDS)) return;
    event.preventDefault();
    onHistory(key === 'y' || event.shiftKey ? 'redo' : 'undo');
  };
  // The translation shifts the window back by half its own size, so it is centred without
  // measuring it.
  const middle: CSSProperties = { top: '50%', left: '50%', translate: '-50% -50%' };
  return createPortal(
    <div
      ref={panel}
      className="image-tool-window"
      role="dialog"
      tabIndex={-1}
      style={matchMedia(NARROW).matches ? undefined : (moved ?? middle)}
      data-surface=""
      data-canvas-control=""
      data-node-tool-panel-owner="image"
      data-action-ui-id={actionId}
      onPointerDown={(event) => {
        // Stopping the event here doesn't hinder the drag, which is handed the same event
        // directly.
        keep(event);
        begin(event);
      }}
      onKeyDown={onKeyDown}
      onDoubleClick={keep}
      onContextMenu={keep}
      onWheel={keep}
    >
      {children}
    </div>,
    surfaceRoot(),
  );
}
