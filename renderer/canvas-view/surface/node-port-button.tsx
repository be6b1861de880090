import type { CSSProperties } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { portRestGap } from '../../canvas-engine/gestures/port-lean.ts';
import { useTranslate } from '../../i18n/language.tsx';

export interface NodePortButtonProps {
  nodeId: string;
  zoom: number;
  onKeyboardLink: (nodeId: string, point: Point) => void;
  /** Where the menu opens; without it, at the port. */
  anchor?: Point;
}

/** Drag it to link the node; a press offers what may follow it. */
export function NodePortButton({ nodeId, zoom, onKeyboardLink, anchor }: NodePortButtonProps) {
  const t = useTranslate();
  const style = {
    '--native-port-rest': `${portRestGap(zoom)}px`,
    transform: `scale(${1 / zoom}) translate(var(--native-port-gap, var(--native-port-rest)), calc(-50% + var(--native-port-offset-y, 0px)))`,
  } as CSSProperties;
  return (
    <button
      type="button"
      className="native-canvas-port"
      // By keyboard, the space bar on the card does the same.
      tabIndex={-1}
      data-native-port={nodeId}
      data-action-ui-id="canvas.node-handle-plus"
      aria-label={t('连接或创建下游节点')}
      style={style}
      onClick={(event) => {
        // Presses of the pointer are gestures of the canvas.
        if (event.detail === 0) onKeyboardLink(nodeId, anchor ?? centreOf(event.currentTarget));
      }}
    >
      +
    </button>
  );
}

export function centreOf(element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
}
