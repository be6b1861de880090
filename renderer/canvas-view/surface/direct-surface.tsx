/*
 * Runs a canvas without the engine, holding the viewport, the marquee and the link under way in
 * its own React state. Gestures on the container write that state through the setters they are
 * given, and the grid, edges, cards and overlay are drawn from it. A link begins when a card calls
 * startConnection from the context, and ends either on a port through completeConnection or
 * through the drop callback of the gestures. New edges reach the document through edits, and come
 * back as a new document prop.
 */
import {
  type PointerEvent as ReactPointerEvent,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type {
  Box,
  CanvasDocument,
  CanvasNode,
  CanvasViewport,
  Point,
} from '../../../config/contracts/canvas-document.ts';
import type { CanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import {
  type ActiveConnection,
  completeConnection,
  dropConnection,
} from '../../canvas-engine/gestures/direct-connections.ts';
import { attachDirectGestures } from '../../canvas-engine/gestures/direct-gestures.ts';
import { buildCanvasCardNodes, type CanvasCardEntry } from '../../canvas-engine/scene/card-entries.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { PartBoundary } from '../../ui/surfaces/part-boundary.tsx';
import type { RenderCard } from '../cards/node-kind-view.ts';
import { CanvasGridBackground, type CanvasGridBackgroundProps } from './canvas-grid-background.tsx';
import { DirectCardsContext } from './direct-cards.ts';
import { EdgeRenderer } from './edge-renderer.tsx';
import { CanvasGestureOverlay } from './gesture-overlay.tsx';

export interface DirectSurfaceProps {
  editing: CanvasEditing;
  edits: CanvasEdits;
  document: CanvasDocument;
  selected: readonly string[];
  locked: boolean;
  tool: 'select' | 'pan';
  renderCard: RenderCard;
  pattern?: CanvasGridBackgroundProps['pattern'];
  initialViewport: CanvasViewport;
  onQuickConnect: (sourceId: string, client: Point) => void;
  onBackground: () => void;
}

/** The canvas for hosts that keep no viewport of their own: all cards mounted, ports linked one by one. */
export function DirectSurface(props: DirectSurfaceProps) {
  const { editing, edits, document, selected, locked, renderCard } = props;
  const container = useRef<HTMLDivElement>(null);
  const [viewport, setViewport] = useState(props.initialViewport);
  const [marquee, setMarquee] = useState<Box | null>(null);
  const [connection, setConnection] = useState<ActiveConnection | null>(null);
  // The gestures are attached once and outlive many renders. They read props, viewport and link
  // through this ref, since values caught in the effect would stay those of the first render.
  const newest = useRef({ props, viewport, connection });
  newest.current = { props, viewport, connection };

  useLayoutEffect(
    () =>
      attachDirectGestures(container.current!, {
        state: () => ({ ...newest.current.props, viewport: newest.current.viewport }),
        setViewport,
        setMarquee,
        setConnection,
        connection: () => newest.current.connection,
        drop(active, target, at) {
          // There are three outcomes: an edge is added to the document, any other result opens a
          // quick connection at the point of the drop, and no result changes nothing. The document
          // is asked for at this moment, so that the drop is judged by its newest state.
          const dropped = dropConnection(editing.getDocument(), active, target, at);
          if (dropped && 'edge' in dropped) edits.addEdge(dropped.edge);
          else if (dropped) newest.current.props.onQuickConnect(active.nodeId, at);
        },
      }),
    [editing, edits],
  );
  useEffect(() => {
    // A link under way when the lock comes on is given up; start and complete also refuse while it
    // is on.
    if (locked) setConnection(null);
  }, [locked]);

  // Panning, zooming and marquee changes render this component often; the entries are built anew
  // only for another document or renderCard.
  const entries = useMemo(() => buildCanvasCardNodes(document, renderCard), [document, renderCard]);
  const start = (
    nodeId: string,
    portId: string,
    dataType: string,
    at: { clientX: number; clientY: number },
  ) => {
    if (locked) return;
    const { left, top } = container.current!.getBoundingClientRect();
    const point = { x: at.clientX, y: at.clientY };
    // start stays in client coordinates, while current is measured from the corner of the
    // container, as the edges are drawn there. With the container at 40, 20, a press at 340, 220
    // gives a current of 300, 200.
    const current = { x: point.x - left, y: point.y - top };
    setConnection({ nodeId, portId, dataType, start: point, current, fromInput: false });
  };
  const complete = (nodeId: string, portId: string, dataType: string) => {
    if (locked || !connection) return;
    // The link ends whether or not an edge comes of it: a pair of ports that yields no edge leaves
    // the document as it is, and the preview still goes away.
    const edge = completeConnection(editing.getDocument(), connection, { nodeId, portId }, dataType);
    if (edge) edits.addEdge(edge);
    setConnection(null);
  };
  const card = ({ id, hidden, data, zIndex }: CanvasCardEntry) => {
    // A hidden entry is not mounted at all. The others each get a boundary of their own, so that a
    // card is handled apart from its neighbours.
    if (hidden) return null;
    const { node } = data as { node: CanvasNode };
    return (
      <div
        key={id}
        data-direct-node={id}
        style={{ position: 'relative', zIndex }}
        onPointerDown={(event: ReactPointerEvent) => event.preventDefault()}
      >
        <PartBoundary shown={node} title="这张卡片暂时无法显示">
          {renderCard(node, selected.includes(id), false)}
        </PartBoundary>
      </div>
    );
  };
  return (
    <div ref={container} className="direct-canvas">
      <CanvasGridBackground viewport={viewport} pattern={props.pattern} />
      <EdgeRenderer
        edges={document.edges}
        nodes={document.nodes}
        viewport={viewport}
        activeConnection={connection}
        onDeleteEdge={edits.deleteEdge}
      />
      <DirectCardsContext
        value={{
          viewport,
          activeDataType: connection?.dataType ?? null,
          startConnection: start,
          completeConnection: complete,
        }}
      >
        {entries.map(card)}
      </DirectCardsContext>
      <CanvasGestureOverlay marquee={marquee} link={null} zoom={viewport.zoom} />
    </div>
  );
}
