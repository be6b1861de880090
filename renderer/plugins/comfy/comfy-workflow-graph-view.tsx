/*
 * Draws workflow nodes as buttons over an SVG layer of links, and lets one node at a time be
 * selected and dragged. A drag lives in a ref with the pointer's start, while state holds the
 * place to draw. On release the new place is kept as pending until onMove settles, after which the
 * place in the graph counts again. Cards and links read the same map of places, so they move
 * together, and the bounds supply the offset that turns graph coordinates into plane coordinates.
 */
import { type PointerEvent, useLayoutEffect, useRef, useState } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { WorkflowGraphNode } from '../../model-routes/workflow-graph/graph-parts.ts';
import type { ComfyWorkflowGraph } from '../../model-routes/workflow-graph/workflow-graph.ts';

export interface ComfyWorkflowGraphViewProps {
  graph: ComfyWorkflowGraph;
  selectedId: string | null;
  readOnly: boolean;
  onSelect: (id: string) => void;
  /** Settles when the place is stored. */
  onMove: (id: string, x: number, y: number) => Promise<unknown>;
}

const CARD = { width: 160, height: 56 };
const MARGIN = 40;

interface Bounds {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/**
 * Holds where the node and the pointer started, so each step is computed from the start and
 * rounding or skipped events do not add up.
 */
interface Drag {
  id: string;
  from: Point;
  pointer: Point;
}

/** The nodes of a workflow where they lie. The plane only grows while one looks at it, so nothing jumps. */
export function ComfyWorkflowGraphView(props: ComfyWorkflowGraphViewProps) {
  const { graph, selectedId, readOnly, onSelect, onMove } = props;
  const t = useTranslate();
  const plane = useRef<HTMLElement>(null);
  // A ref, so that a pointer event sees the current drag at once, without waiting for a render.
  const drag = useRef<Drag | null>(null);
  const [dragged, setDragged] = useState<{ id: string; at: Point } | null>(null);
  // Places handed to onMove but not yet settled. Without them a released node would jump back
  // until the graph brings its new place.
  const [pending, setPending] = useState<ReadonlyMap<string, Point>>(new Map());
  // Measured from the places in the graph, not from the dragged one, so dragging alone does not
  // resize the plane.
  const bounds = useGrowingBounds(graph.nodes, plane);
  const placeOf = ({ id, x, y }: WorkflowGraphNode): Point =>
    (dragged?.id === id ? dragged.at : pending.get(id)) ?? { x, y };
  // With left at -50 the x offset is 90, so the leftmost node is drawn at 40, the margin.
  const offset = { x: MARGIN - bounds.left, y: MARGIN - bounds.top };
  const places = new Map(graph.nodes.map((node) => [node.id, placeOf(node)]));

  const press = (event: PointerEvent<HTMLButtonElement>, node: WorkflowGraphNode) => {
    // Only the main button starts a drag, and a second pointer cannot take over a running one. In
    // read-only mode a click still selects through onClick.
    if (event.button !== 0 || readOnly || drag.current) return;
    onSelect(node.id);
    // Capture keeps move and release events coming to this button when the pointer leaves it.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = {
      id: node.id,
      from: places.get(node.id)!,
      pointer: { x: event.clientX, y: event.clientY },
    };
  };
  const move = (event: PointerEvent) => {
    const { current } = drag;
    if (!current) return;
    setDragged({ id: current.id, at: placeAt(current, event) });
  };
  const cancel = () => {
    drag.current = null;
    setDragged(null);
  };
  const release = (event: PointerEvent) => {
    const { current } = drag;
    // Clears the drag after it was read above. The lost capture that follows a release calls
    // cancel again and finds nothing to undo.
    cancel();
    if (!current) return;
    // The last step of the mouse may not be drawn yet.
    const at = placeAt(current, event);
    // A plain click ends where it began and must not be stored as a move.
    if (at.x === current.from.x && at.y === current.from.y) return;
    const { id } = current;
    setPending((before) => new Map(before).set(id, at));
    const settle = () =>
      setPending((before) => {
        // A later move of the same node waits for its own end.
        if (before.get(id) !== at) return before;
        const after = new Map(before);
        after.delete(id);
        return after;
      });
    // Success and failure both drop the pending place; after a failure the node therefore returns
    // to where the graph has it.
    void onMove(id, at.x, at.y).then(settle, settle);
  };

  // One node at 0,0 gives 240 by 136: the card of 160 by 56 plus a margin of 40 on each side.
  const size = {
    width: bounds.right - bounds.left + 2 * MARGIN,
    height: bounds.bottom - bounds.top + 2 * MARGIN,
  };
  return (
    <section
      ref={plane}
      className="comfy-graph"
      aria-label={t('工作流节点画布')}
      data-action-ui-id="canvas.comfy-editor-surface.layout-or-component-55"
      data-read-only={readOnly || undefined}
    >
      <div className="comfy-graph-plane" style={{ minWidth: size.width, minHeight: size.height }}>
        <svg className="comfy-graph-links" aria-hidden="true" width={size.width} height={size.height}>
          {graph.links.map((link) => {
            const [from, to] = [places.get(link.from), places.get(link.to)];
            // A link with an end that is not among the nodes is not drawn.
            return from && to && <path key={link.id} d={curve(from, to, offset)} />;
          })}
        </svg>
        {graph.nodes.map((node) => {
          const { x, y } = places.get(node.id)!;
          return (
            <button
              key={node.id}
              type="button"
              className="comfy-graph-node"
              aria-pressed={node.id === selectedId}
              data-workflow-node={node.id}
              data-dragging={dragged?.id === node.id || undefined}
              style={{ left: x + offset.x, top: y + offset.y, width: CARD.width, height: CARD.height }}
              onClick={() => onSelect(node.id)}
              onPointerDown={(event) => press(event, node)}
              onPointerMove={move}
              onPointerUp={release}
              onPointerCancel={cancel}
              onLostPointerCapture={cancel}
            >
              <strong title={node.title || node.type}>{node.title || node.type}</strong>
              <span>{t('{count} 个参数', { count: parameterCount(node, graph) })}</span>
            </button>
          );
        })}
      </div>
    </section>
  );
}

/**
 * A node from x 100, pressed at 300 and now at 320, lies at 120.
 */
const placeAt = ({ from, pointer }: Drag, { clientX, clientY }: PointerEvent): Point => ({
  x: from.x + clientX - pointer.x,
  y: from.y + clientY - pointer.y,
});

function parameterCount({ inputs, widgetValues }: WorkflowGraphNode, graph: ComfyWorkflowGraph): number {
  // Two inputs and three widget values count as 2 when the projection is 'trusted', otherwise as
  // 5.
  return Object.keys(inputs).length + (graph.apiProjection === 'trusted' ? 0 : widgetValues.length);
}

/** What comes to lie left of everything or above it leaves the rest where one saw it. */
function useGrowingBounds(
  nodes: readonly WorkflowGraphNode[],
  plane: { current: HTMLElement | null },
): Bounds {
  // Starts at the origin and is kept across renders, so the plane includes 0,0 and does not shrink
  // when nodes move inward or vanish.
  const held = useRef<Bounds>({ left: 0, top: 0, right: 0, bottom: 0 });
  const before = held.current;
  const after = nodes.reduce<Bounds>(
    ({ left, top, right, bottom }, { x, y }) => ({
      left: Math.min(left, x),
      top: Math.min(top, y),
      right: Math.max(right, x + CARD.width),
      bottom: Math.max(bottom, y + CARD.height),
    }),
    before,
  );
  const { left, top } = after;
  const last = useRef({ left, top });
  held.current = after;
  // Runs before the browser paints, so the shifted cards and the scroll correction appear
  // together.
  useLayoutEffect(() => {
    // When left goes from 0 to -50, every card is drawn 50 further right, and scrolling by 50
    // makes up for it.
    plane.current?.scrollBy(last.current.left - left, last.current.top - top);
    last.current = { left, top };
  }, [plane, left, top]);
  return after;
}

/**
 * Runs from the middle of the right edge of one card to the middle of the left edge of the other.
 */
function curve(from: Point, to: Point, offset: Point): string {
  const [x1, y1] = [from.x + CARD.width + offset.x, from.y + CARD.height / 2 + offset.y];
  const [x2, y2] = [to.x + offset.x, to.y + CARD.height / 2 + offset.y];
  // Half the horizontal distance, but at least 24, so that cards close to each other or stacked
  // still get a visible bend: a distance of 200 gives 100, one of 10 gives 24.
  const bend = Math.max(24, Math.abs(x2 - x1) / 2);
  return `M ${x1} ${y1} C ${x1 + bend} ${y1} ${x2 - bend} ${y2} ${x2} ${y2}`;
}
