import { X } from 'lucide-react';
import { type ReactNode, type RefObject, useContext, useEffect, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { NodeToolbarContext } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import {
  clampFloatingPanelPosition,
  type PanelPosition,
  useFloatingPanelDrag,
} from '../../ui/surfaces/floating-panel.ts';
import { useFocusTrap, useRestoreFocus, useSurface } from '../../ui/surfaces/focus.ts';
import { surfaceRoot } from '../../ui/surfaces/surface-root.ts';
import { usePopup } from '../../ui/surfaces/use-popup.ts';
import './tool-panel.css';

export interface ToolPanelProps {
  /** The toolbar. */
  anchor: RefObject<HTMLElement | null>;
  title: string;
  /** Spoken in place of the title, in the user's language. */
  label?: string;
  owner: 'image' | 'video' | 'audio' | 'file';
  /** The card that it floats over, in place of beside the toolbar's. */
  over?: string;
  actionId: string;
  width?: number;
  closeLabel?: string;
  onClose: () => void;
  /** Below, for the buttons. */
  footer?: ReactNode;
  children: ReactNode;
}

const WIDTH = 320;
/** Room for the handle that links the card. */
const GAP = 48;
const WHOLE_WINDOW = 'calc(100dvh - 16px)';

/** The settings of one tool. What it changes stays in sight; it is moved by its title, and a press outside closes it. */
export function ToolPanel(props: ToolPanelProps) {
  const { anchor, title, owner, over, actionId, width = WIDTH, closeLabel = '关闭', onClose, footer } = props;
  const t = useTranslate();
  const [moved, setMoved] = useState<PanelPosition | null>(null);
  const { popupRef, surface } = usePopup({ open: true, onClose, anchor, width });
  const toolbarNode = useContext(NodeToolbarContext)?.nodeId;
  const nodeId = over ?? toolbarNode;
  useLayoutEffect(() => {
    const panel = popupRef.current;
    const card = nodeId && document.querySelector(`[data-node-id="${CSS.escape(nodeId)}"]`);
    if (!panel || !card) return undefined;
    const place = over === undefined ? placeBeside : placeOver;
    setMoved(place(card.getBoundingClientRect(), panel));
    const grown = new ResizeObserver(() =>
      setMoved((before) => before && clampFloatingPanelPosition(panel, before.left, before.top)),
    );
    grown.observe(panel);
    return () => grown.disconnect();
  }, [nodeId, over, popupRef]);
  const { begin } = useFloatingPanelDrag(popupRef, (left, top) => setMoved({ left, top }));
  useRestoreFocus(true, popupRef);
  useFocusTrap(true, popupRef);
  const engine = useCanvasSurface()?.engine;
  // The menu from which it was opened is gone by then, and nothing else would take the focus back.
  useEffect(() => {
    if (!engine || !toolbarNode) return undefined;
    return () =>
      void setTimeout(() => {
        if (document.activeElement === document.body) engine.focusCard(toolbarNode);
      });
  }, [engine, toolbarNode]);
  useSurface(true, { onEscape: onClose });
  return createPortal(
    <div
      {...surface}
      className="ui-popup tool-panel"
      role="dialog"
      aria-label={props.label ?? t(title)}
      data-canvas-control=""
      data-node-tool-panel-owner={owner}
      data-action-ui-id={actionId}
      // The width holds before there is a place, which depends on it.
      style={{
        width,
        ...surface.style,
        // Away from the toolbar, the room above or below that says nothing.
        ...(moved && { ...moved, bottom: undefined, maxHeight: WHOLE_WINDOW }),
      }}
    >
      <header data-floating-panel-drag-handle="" onPointerDown={begin}>
        <h2>{t(title)}</h2>
        <IconButton icon={X} label={closeLabel} onClick={onClose} />
      </header>
      <div className="tool-panel-body">{props.children}</div>
      {footer && <footer>{footer}</footer>}
    </div>,
    surfaceRoot(anchor.current),
  );
}

/** To the right of the card, else to its left; nothing where neither has room. */
function placeBeside(card: DOMRect, panel: HTMLElement): PanelPosition | null {
  const right = card.right + GAP;
  const left = card.left - GAP - panel.offsetWidth;
  const hasRoom = right + panel.offsetWidth <= window.innerWidth;
  if (!hasRoom && left < 0) return null;
  return clampFloatingPanelPosition(panel, hasRoom ? right : left, card.top);
}

function placeOver({ left, top, width, height }: DOMRect, panel: HTMLElement): PanelPosition {
  const { offsetWidth, scrollHeight } = panel;
  return clampFloatingPanelPosition(
    panel,
    left + (width - offsetWidth) / 2,
    top + (height - scrollHeight) / 2,
  );
}
