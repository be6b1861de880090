/*
 * Draws what a running gesture shows, the marquee with the edges it has caught and the link on the
 * pointer, and the button that removes a selected edge. The overlay keeps no state and draws just
 * what it is handed. The button takes the focus when it appears, so that a key press can delete
 * the edge as well as a click.
 */
import { useEffect, useRef } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { type EdgeEnds, edgePath } from '../../canvas-engine/scene/edge-geometry.ts';
import type { Marquee } from '../../canvas-engine/scene/surface-state.ts';
import { useTranslate } from '../../i18n/language.tsx';

/**
 * Width of an edge at zoom 1. The hanging link grows with the zoom but stays at least 1 wide: zoom
 * 2 gives 3, and zoom 0.5 gives 1 instead of 0.75.
 */
export const EDGE_WIDTH = 1.5;

export interface CanvasGestureOverlayProps {
  marquee: Marquee | null;
  link: { from: Point; to: Point } | null;
  zoom: number;
}

/** The marquee, and the link that hangs on the pointer. */
export function CanvasGestureOverlay({ marquee, link, zoom }: CanvasGestureOverlayProps) {
  return (
    <>
      {marquee && (
        <div
          className="native-canvas-marquee"
          style={{ left: marquee.x, top: marquee.y, width: marquee.width, height: marquee.height }}
        />
      )}
      {marquee?.caught && (
        <svg className="native-canvas-link-layer" aria-hidden="true">
          <path className="native-canvas-caught" d={marquee.caught} />
        </svg>
      )}
      {link && (
        <svg className="native-canvas-link-layer" aria-hidden="true">
          <path
            className="native-canvas-link"
            d={edgePath({ sx: link.from.x, sy: link.from.y, tx: link.to.x, ty: link.to.y })}
            style={{ strokeWidth: Math.max(1, EDGE_WIDTH * zoom) }}
          />
          <circle className="native-canvas-link-end" cx={link.to.x} cy={link.to.y} r={4} />
        </svg>
      )}
    </>
  );
}

export interface EdgeDisconnectButtonProps {
  edge: EdgeEnds;
  zoom: number;
  onDelete: () => void;
}

export function EdgeDisconnectButton({ edge, zoom, onDelete }: EdgeDisconnectButtonProps) {
  const t = useTranslate();
  // The focus is taken once per mount, so the button must be keyed by its edge for the next
  // selected edge to get it too. Without preventScroll the browser could scroll the canvas to
  // reach the button.
  const button = useRef<HTMLButtonElement>(null);
  // The keys that delete are for the edge now.
  useEffect(() => button.current?.focus({ preventScroll: true }), []);
  // Halfway between the ends, in canvas units. The style then scales by 1 / zoom, which is 2 at
  // zoom 0.5, to cancel the zoom of the layer around it, and the last translate centres the button
  // on the point.
  const x = (edge.sx + edge.tx) / 2;
  const y = (edge.sy + edge.ty) / 2;
  return (
    <button
      ref={button}
      type="button"
      className="canvas-ctl canvas-edge-disconnect"
      data-canvas-control=""
      data-canvas-selected-edge=""
      data-action-ui-id="canvas.edge.disconnect"
      data-hover-label={t('断开连线')}
      aria-label={t('断开连线')}
      style={{ transform: `translate(${x}px,${y}px) scale(${1 / zoom}) translate(-50%,-50%)` }}
      onClick={onDelete}
      onKeyDown={(event) => {
        // Other keys go on to the canvas. These two stop here, so that the same press does not
        // also delete something there.
        if (event.key !== 'Delete' && event.key !== 'Backspace') return;
        event.preventDefault();
        event.stopPropagation();
        onDelete();
      }}
    >
      ×
    </button>
  );
}
