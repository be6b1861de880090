/*
 * Shows the canvas on a phone as something to look at, move and pick from, while changes to a card
 * are left to a sheet beside it. CanvasSurface hands back its engine through state, and the
 * effects and handlers that need a camera or a scene do nothing until it has arrived. A tap goes
 * from pointer down to pointer up, then through a hit test to onFocus, and the focused id comes
 * back as a prop that moves the camera. The add menu takes the same road, creating a node and
 * focusing it at once.
 */
import { AudioLines, Film, Image, Maximize, Plus, Type } from 'lucide-react';
import { type PointerEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { CanvasEngine } from '../canvas-engine/canvas-engine.ts';
import { createAddNode } from '../canvas-engine/edits/add-node.ts';
import { type CanvasCards, CanvasCardsContext } from '../canvas-view/cards/canvas-cards.ts';
import type { RenderCard } from '../canvas-view/cards/node-kind-view.ts';
import { useCanvasDocument } from '../canvas-view/cards/use-canvas-document.ts';
import { CanvasSurface } from '../canvas-view/surface/canvas-surface.tsx';
import { BLANK_VIEWPORT } from '../model/viewport/canvas-camera.ts';
import { clientToCanvasPoint } from '../model/viewport/viewport-math.ts';
import { renderNodeCard } from '../nodes/node-card.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { Menu } from '../ui/surfaces/menu.tsx';
import { useMobileSwipeBack } from './use-mobile-swipe-back.ts';

export interface MobileCanvasBoardProps {
  cards: CanvasCards;
  /**
   * Null when no card is in the hand. A tap on empty canvas asks for that by calling onFocus with
   * null.
   */
  focusedNodeId: string | null;
  onFocus: (nodeId: string | null) => void;
}

/**
 * The surface gets both limits for its own zooming. showAboveSheet uses only the lower one,
 * because it already refuses to go above the current zoom.
 */
const ZOOM = { minZoom: 0.05, maxZoom: 0.7 };
/** A thumb is no mouse: it rolls a little while it taps. */
const TAP_REACH = 10;
const TAP_MS = 500;
/** Around the card in the hand. */
const ROOM = 32;
const ADDED = [
  { kind: 'text', label: '文本', icon: Type },
  { kind: 'image', label: '图像', icon: Image },
  { kind: 'video', label: '视频', icon: Film },
  { kind: 'audio', label: '音频', icon: AudioLines },
];
const NOTHING = () => {};
/**
 * Answers the surface's requests to move nodes, report sizes and change edges. With false for all
 * of them, nothing done on the board itself alters the document.
 */
const REFUSED = () => false;

/** Its cards are looked at here; they are worked on in the sheet. */
const renderBoardCard: RenderCard = (node, _selected, compact) => renderNodeCard(node, false, compact);

/** The canvas under a thumb: one finger moves it, two zoom, and a tap takes a card up. */
export function MobileCanvasBoard({ cards, focusedNodeId, onFocus }: MobileCanvasBoardProps) {
  const { editing } = cards;
  // Hides the browser's global document inside this component.
  const document = useCanvasDocument(editing);
  const [engine, setEngine] = useState<CanvasEngine | null>(null);
  const board = useRef<HTMLDivElement>(null);
  const press = useRef<{ x: number; y: number; at: number; id: number } | null>(null);
  const selected = useMemo(() => (focusedNodeId ? [focusedNodeId] : []), [focusedNodeId]);
  const setViewport = useCallback(
    (viewport: Parameters<NonNullable<typeof editing.setViewport>>[0]) => editing.setViewport?.(viewport),
    [editing],
  );
  // Reads the node ids when it is called, so it needn't be rebuilt each time the document changes.
  const showAll = useCallback(
    () =>
      engine?.showAll(
        editing.getDocument().nodes.map(({ id }) => id),
        true,
      ),
    [engine, editing],
  );
  // Kept in state for its lifetime and changed in place, so adding to it causes no render. It is
  // keyed by project, so another canvas of a project already seen isn't fitted by the effect
  // below.
  const [seen] = useState(() => new Set<string>());
  // What the phone sees for the first time is seen whole.
  useEffect(() => {
    if (!engine || seen.has(editing.projectId)) return;
    seen.add(editing.projectId);
    showAll();
  }, [engine, editing, showAll, seen]);
  useEffect(() => {
    // The sheet isn't a child of the board but is looked up under the same parent. It has to be in
    // the page when this effect runs, since a missing sheet is not looked for again until the
    // engine or the focus changes.
    const sheet = board.current?.parentElement?.querySelector('.mobile-node-sheet');
    if (!engine || !focusedNodeId || !sheet) return undefined;
    // It grows with what comes into it.
    const observer = new ResizeObserver(() => showAboveSheet(engine, board.current!, sheet, focusedNodeId));
    // A ResizeObserver also reports once when it starts observing, and that first report places
    // the card for a newly focused node.
    observer.observe(sheet);
    return () => observer.disconnect();
  }, [engine, focusedNodeId]);

  const add = useRef<HTMLButtonElement>(null);
  const [isAdding, setAdding] = useState(false);
  useMobileSwipeBack(() => setAdding(false), isAdding);
  const addNode = createAddNode({
    document: editing.getDocument,
    // Asked for at the moment of adding, so the node is placed by where the camera is then, not
    // where it was at the last render.
    viewport: () => engine?.camera.live ?? BLANK_VIEWPORT,
    addNode: (node) => void cards.edits.addNodes([node]),
  });

  // Runs in the capture phase, before the surface sees the event. With a second finger down the
  // press is dropped, so lifting either of the two focuses nothing.
  const onPointerDown = (event: PointerEvent) => {
    // A second finger zooms.
    press.current = press.current
      ? null
      : { x: event.clientX, y: event.clientY, at: event.timeStamp, id: event.pointerId };
  };
  const onPointerUp = (event: PointerEvent<HTMLElement>) => {
    const began = press.current;
    // Cleared before any check, so a release that turns out to be no tap can't leave a press
    // behind for the next finger.
    press.current = null;
    if (!engine || !began || began.id !== event.pointerId) return;
    const { clientX, clientY, timeStamp, target } = event;
    // The buttons lie inside the board and their releases pass through here too. Without this,
    // pressing one would also pick or drop the card beneath it.
    if ((target as Element).closest('[data-canvas-control]')) return;
    // Both limits are exclusive. A finger that goes from (100, 100) to (106, 108) has moved
    // exactly 10 and is no tap, while one that ends at (103, 104) has moved 5 and is a tap if it
    // lifts within 500 ms.
    const isTap =
      Math.hypot(clientX - began.x, clientY - began.y) < TAP_REACH && timeStamp - began.at < TAP_MS;
    if (!isTap) return;
    const host = event.currentTarget.querySelector('.native-canvas')!.getBoundingClientRect();
    const point = clientToCanvasPoint(clientX, clientY, host, engine.camera.live);
    onFocus(engine.scene.hit(point)?.node.id ?? null);
  };
  return (
    <CanvasCardsContext value={cards}>
      <div
        ref={board}
        className="mobile-board"
        onPointerDownCapture={onPointerDown}
        onPointerUpCapture={onPointerUp}
        onPointerCancelCapture={() => {
          // The browser has taken the gesture over, so no tap can come of it.
          press.current = null;
        }}
      >
        <CanvasSurface
          key={`${editing.projectId} ${editing.canvasId}`}
          projectId={editing.projectId}
          doc={document}
          selectedNodeIds={selected}
          locked
          tool="pan"
          renderCard={renderBoardCard}
          zoomLimits={ZOOM}
          onEngine={setEngine}
          onViewportChange={setViewport}
          onSelectionChange={NOTHING}
          onMoveNodes={REFUSED}
          onNodeRect={REFUSED}
          onEditBegin={NOTHING}
          onEditEnd={NOTHING}
          onAddEdge={REFUSED}
          onDeleteEdge={REFUSED}
          onConnectToEmpty={NOTHING}
          onKeyboardLink={NOTHING}
          onContextMenu={NOTHING}
        />
        <div className="mobile-board-controls" data-canvas-control="">
          <IconButton icon={Maximize} label="查看全部" size="m" onClick={showAll} />
          <IconButton
            ref={add}
            className="mobile-add"
            icon={Plus}
            label="添加节点"
            size="m"
            disabled={document.canvasLocked === true}
            onClick={() => setAdding(true)}
          />
        </div>
        <Menu
          open={isAdding}
          anchor={add}
          label="添加节点"
          align="end"
          side="top"
          entries={ADDED.map(({ kind, label, icon }) => ({
            id: kind,
            label,
            icon,
            onSelect: () => onFocus(addNode(kind).id),
          }))}
          onClose={() => setAdding(false)}
        />
      </div>
    </CanvasCardsContext>
  );
}

/** The card in the hand stays in sight beside what is done with it. */
function showAboveSheet(
  { camera, scene }: CanvasEngine,
  board: HTMLElement,
  sheet: Element,
  nodeId: string,
): void {
  const card = scene.byId.get(nodeId);
  if (!card) return;
  const free = { width: board.clientWidth, height: board.clientHeight - sheet.clientHeight };
  const { live } = camera;
  const top = card.top * live.zoom + live.y;
  const left = card.left * live.zoom + live.x;
  // Canvas coordinates become board pixels as value * zoom + offset. A card already whole in the
  // free area leaves the camera alone, so a growing sheet moves the view only once it would cover
  // the card.
  const isSeen =
    top >= 0 &&
    left >= 0 &&
    left + card.width * live.zoom <= free.width &&
    top + card.height * live.zoom <= free.height;
  if (isSeen) return;
  // Shrinks the card if it must, but doesn't enlarge it. With 400 × 500 free and an 800 × 400 card
  // at zoom 0.7, the width allows 368 / 800 = 0.46 and the height 1.17, so 0.46 is taken and 16
  // pixels stay free on either side. The lower limit comes last, so a huge card may still reach
  // beyond the edges.
  const zoom = Math.max(
    ZOOM.minZoom,
    Math.min(live.zoom, (free.width - ROOM) / card.width, (free.height - ROOM) / card.height),
  );
  // Puts the middle of the card in the middle of the free area. For that 800 wide card at left
  // 1000, x is 200 - 1400 * 0.46 = -444, which shows its left edge at 460 - 444 = 16.
  const x = free.width / 2 - (card.left + card.width / 2) * zoom;
  const y = free.height / 2 - (card.top + card.height / 2) * zoom;
  camera.change({ x, y, zoom }, true);
  camera.commit();
}
