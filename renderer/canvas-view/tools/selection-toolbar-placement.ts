import type { RefObject } from 'react';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import { type Corner, canvasToScreenPoint } from '../../model/viewport/viewport-math.ts';
import { canvasInsets } from '../../model/viewport/viewport-registry.ts';
import { useCanvasSurface } from '../surface/surface-context.ts';
import { useFollowedPlacement } from './followed-placement.ts';

interface Edges {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const MARGIN = 8;
const GAP = 12;
const UNMEASURED = { width: 240, height: 48 };

/**
 * Keeps a toolbar centred above the cards of the nodes while the view moves, or below them where there is no room.
 * Without them in sight it is not shown. Answers the reference for the toolbar.
 */
export function useSelectionToolbarPlacement(
  container: RefObject<HTMLElement | null>,
  projectId: string,
  nodeIds: readonly string[],
  labelNodeId: string | undefined,
  enabled: boolean,
  refreshKey: unknown,
): RefObject<HTMLDivElement | null> {
  const ids = nodeIds.join(' ');
  const engine = useCanvasSurface()?.engine;
  return useFollowedPlacement(container, projectId, enabled, `${ids} ${labelNodeId}`, refreshKey, (toolbar) =>
    placeToolbar(container.current!, toolbar, nodeIds, labelNodeId, engine),
  );
}

function placeToolbar(
  container: HTMLElement,
  toolbar: HTMLElement,
  nodeIds: readonly string[],
  labelNodeId: string | undefined,
  engine: CanvasEngine | undefined,
): void {
  const frame = container.getBoundingClientRect();
  // A few dozen cards are elements, while thousands may be chosen.
  const cards = new Map(
    [...container.querySelectorAll<HTMLElement>('.native-canvas-active[data-node-id]')].map((card) => [
      card.dataset.nodeId,
      card,
    ]),
  );
  const boxes = nodeIds.flatMap((id): Edges[] => {
    const card = cards.get(id);
    if (!card) return drawnCard(engine, id);
    // Among others a group may be one of those on top.
    const hasLabel = id === labelNodeId || nodeIds.length > 1;
    const label = hasLabel ? card.querySelector('.group-node-label') : null;
    return [card, ...(label ? [label] : [])].map((element) => edgesIn(frame, element));
  });
  toolbar.toggleAttribute('data-alone', !boxes.some((box) => isInSight(box, frame)));
  if (boxes.length === 0) return;
  const union = {
    left: Math.min(...boxes.map((box) => box.left)),
    top: Math.min(...boxes.map((box) => box.top)),
    right: Math.max(...boxes.map((box) => box.right)),
    bottom: Math.max(...boxes.map((box) => box.bottom)),
  };
  const size = toolbar.offsetWidth
    ? { width: toolbar.offsetWidth, height: toolbar.offsetHeight }
    : UNMEASURED;
  const { left, top } = positionBesideControls(container, frame, union, size);
  Object.assign(toolbar.style, { left: `${left}px`, top: `${top}px`, transform: 'translateX(-50%)' });
}

/** One that is far away, or small, is no element of its own. */
function drawnCard(engine: CanvasEngine | undefined, id: string): Edges[] {
  const card = engine?.scene.byId.get(id);
  if (!engine || !card) return [];
  const { x: left, y: top } = canvasToScreenPoint(card.left, card.top, engine.camera.live);
  const { x: right, y: bottom } = canvasToScreenPoint(card.right, card.bottom, engine.camera.live);
  return [{ left, top, right, bottom }];
}

export function edgesIn(frame: DOMRect, element: Element): Edges {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return {
    left: left - frame.left,
    top: top - frame.top,
    right: right - frame.left,
    bottom: bottom - frame.top,
  };
}

/** Any of it. */
export const isInSight = (card: Edges, { width, height }: Size): boolean =>
  card.right > 0 && card.left < width && card.bottom > 0 && card.top < height;

/** The controls at the foot of the canvas stay free, and so does the small map. */
function positionBesideControls(container: Element, frame: DOMRect, cards: Edges, toolbar: Size): Corner {
  const insets = canvasInsets(container);
  const screen = { width: frame.width, height: frame.height - insets.bottom };
  const wanted = toolbarPosition(cards, toolbar, screen);
  const map = container.closest('.canvas-view')?.querySelector('.canvas-minimap')?.getBoundingClientRect();
  const isCovered =
    map !== undefined &&
    map.width > 0 &&
    frame.top + wanted.top + toolbar.height > map.top &&
    frame.left + wanted.left + toolbar.width / 2 > map.left;
  return isCovered
    ? toolbarPosition(cards, toolbar, { ...screen, width: frame.width - insets.right })
    : wanted;
}

/** The left is that of the toolbar's centre. */
export function toolbarPosition(cards: Edges, toolbar: Size, container: Size): { left: number; top: number } {
  const leastLeft = toolbar.width / 2 + MARGIN;
  const mostLeft = Math.max(leastLeft, container.width - toolbar.width / 2 - MARGIN);
  const left = Math.min(Math.max((cards.left + cards.right) / 2, leastLeft), mostLeft);
  const above = cards.top - toolbar.height - GAP;
  const lowest = Math.max(MARGIN, container.height - toolbar.height - MARGIN);
  const top = above < MARGIN ? Math.min(cards.bottom + GAP, lowest) : above;
  return { left, top: Math.max(MARGIN, top) };
}
