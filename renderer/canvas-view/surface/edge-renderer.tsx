/*
 * Draws the edges of the document, and the link being pulled, as SVG curves in screen coordinates.
 * Each end is found from its node and port and then taken through the viewport, so the whole
 * drawing is worked out again when the view changes. Clicking a curve, or using the control at its
 * middle, reports the edge's id to onDeleteEdge; nothing is removed here.
 */
import type { CSSProperties } from 'react';
import type {
  CanvasEdge,
  CanvasNode,
  CanvasViewport,
  Point,
} from '../../../config/contracts/canvas-document.ts';
import { type ActiveConnection, portPoint } from '../../canvas-engine/gestures/direct-connections.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { canvasToScreenPoint } from '../../model/viewport/viewport-math.ts';
import './edge-renderer.css';

export interface EdgeRendererProps {
  edges: readonly CanvasEdge[];
  nodes: readonly CanvasNode[];
  viewport: CanvasViewport;
  activeConnection: ActiveConnection | null;
  onDeleteEdge: (edgeId: string) => void;
}

/**
 * Smallest distance, in screen pixels, from an end of a curve to its control point.
 */
const LEAST_REACH = 60;

/** Edges as curves between ports, each with a control that deletes it. */
export function EdgeRenderer({ edges, nodes, viewport, activeConnection, onDeleteEdge }: EdgeRendererProps) {
  const t = useTranslate();
  // Built once per render, so that finding the two ends of each edge does not search the list of
  // nodes again.
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const end = (nodeId: string, side: 'input' | 'output', portId?: string): Point => {
    const node = byId.get(nodeId);
    // An edge can name a node that is not in the list; its end is then put at the corner of the
    // drawing instead of failing the render.
    if (!node) return { x: 0, y: 0 };
    const { x, y } = portPoint(node, side, portId);
    return canvasToScreenPoint(x, y, viewport);
  };
  return (
    <svg className="edge-renderer" aria-label={t('连线')}>
      <title>{t('连线')}</title>
      <defs>
        <filter id="edge-glow" x="-50%" y="-50%" width="200%" height="200%">
          <feGaussianBlur stdDeviation="3.5" result="blur" />
          <feMerge>
            <feMergeNode in="blur" />
            <feMergeNode in="SourceGraphic" />
          </feMerge>
        </filter>
      </defs>
      {edges.map((edge) => {
        // Edges run from an output to an input, which decides the side of the node that each end
        // is taken from.
        const from = end(edge.sourceNodeId, 'output', edge.sourcePortId);
        const to = end(edge.targetNodeId, 'input', edge.targetPortId);
        const curve = portCurve(from, to);
        const remove = () => onDeleteEdge(edge.id);
        return (
          <g key={edge.id} className="edge-renderer-edge" style={colour(edge.dataType ?? 'frame', '#6366f1')}>
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the control at its middle takes the keyboard */}
            <path className="edge-renderer-hit" d={curve} onClick={remove} />
            <path className="edge-renderer-glow" d={curve} />
            <path className="edge-renderer-line" d={curve} data-animated={edge.animated || undefined} />
            {/* biome-ignore lint/a11y/useSemanticElements: a drawing holds no button elements */}
            <g
              className="edge-renderer-delete"
              role="button"
              tabIndex={0}
              aria-label={t('断开连线')}
              transform={`translate(${(from.x + to.x) / 2} ${(from.y + to.y) / 2})`}
              onClick={(event) => {
                // The control would otherwise pass its click on to the elements around the
                // drawing. The wide hit path is its sibling, not its parent, so remove runs once.
                event.stopPropagation();
                remove();
              }}
              onKeyDown={(event) => {
                // An SVG group has the role of a button but not its behaviour: the browser turns
                // no key into a click here, so Enter and Space are handled by hand.
                if (event.key === 'Enter' || event.key === ' ') remove();
              }}
            >
              <circle r={11} />
              <text>×</text>
            </g>
          </g>
        );
      })}
      {activeConnection && (
        <ConnectionPreview
          connection={activeConnection}
          from={end(
            activeConnection.nodeId,
            activeConnection.fromInput ? 'input' : 'output',
            activeConnection.portId,
          )}
        />
      )}
    </svg>
  );
}

function ConnectionPreview({ connection, from }: { connection: ActiveConnection; from: Point }) {
  // This point is already relative to the container, so unlike from it does not go through the
  // viewport.
  const to = connection.current;
  return (
    <g className="edge-renderer-preview" style={colour(connection.dataType || 'script', '#818cf8')}>
      <path d={portCurve(from, to)} />
      <circle cx={from.x} cy={from.y} r={5} />
      <circle className="edge-renderer-pointer" cx={to.x} cy={to.y} r={6} />
    </g>
  );
}

/** Leaves and enters level, however close the ends stand. */
function portCurve(from: Point, to: Point): string {
  // Both control points keep the height of their end, which makes the curve level there. Ends 400
  // pixels apart reach 180; ends 100 apart would reach 45 and get 60. The distance is absolute, so
  // a target to the left is still entered from its left: from 300 to 100 the reach is 90, and the
  // control points lie at 390 and 10.
  const reach = Math.max(Math.abs(to.x - from.x) * 0.45, LEAST_REACH);
  return `M${from.x} ${from.y}C${from.x + reach} ${from.y} ${to.x - reach} ${to.y} ${to.x} ${to.y}`;
}

/**
 * The colour comes from the style sheet's variable for the data type, and the fallback counts when
 * there is none: frame gives var(--port-frame, #6366f1). The cast is needed because CSSProperties
 * does not know custom properties.
 */
const colour = (dataType: string, fallback: string) =>
  ({ '--edge': `var(--port-${dataType}, ${fallback})` }) as CSSProperties;
