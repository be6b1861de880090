import type { RefObject } from 'react';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import type { Corner } from '../../model/viewport/viewport-math.ts';
import { canvasInsets } from '../../model/viewport/viewport-registry.ts';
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
 * Answers the reference for the toolbar.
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
  return useFollowedPlacement(container, projectId, enabled, `${ids} ${labelNodeId}`, refreshKey, (toolbar) =>
    placeToolbar(container.current!, toolbar, nodeIds, labelNodeId),
  );
}

function placeToolbar(
  container: HTMLElement,
  toolbar: HTMLElement,
  nodeIds: readonly string[],
  labelNodeId: string | undefined,
): void {
  const cards = nodeIds.flatMap((id) => {
    const card = container.querySelector(`.native-canvas-active[data-node-id="${CSS.escape(id)}"]`);
    const label = id === labelNodeId ? card?.querySelector('.group-node-label') : null;
    return [card, label].filter((element) => element !== null && element !== undefined);
  });
  if (cards.length === 0) return;
  const frame = container.getBoundingClientRect();
  const boxes = cards.map((card) => card.getBoundingClientRect());
  const union = {
    left: Math.min(...boxes.map((box) => box.left)) - frame.left,
    top: Math.min(...boxes.map((box) => box.top)) - frame.top,
    right: Math.max(...boxes.map((box) => box.right)) - frame.left,
    bottom: Math.max(...boxes.map((box) => box.bottom)) - frame.top,
  };
  const size = toolbar.offsetWidth
    ? { width: toolbar.offsetWidth, height: toolbar.offsetHeight }
    : UNMEASURED;
  const { left, top } = positionBesideControls(container, frame, union, size);
  Object.assign(toolbar.style, { left: `${left}px`, top: `${top}px`, transform: 'translateX(-50%)' });
}

/** The controls at the foot of the canvas stay free, and so does the small map. */
function positionBesideControls(container: Element, frame: DOMRect, cards: Edges, toolbar: Size): Corner {
  const insets = canvasInsets(container);
  const screen = { width: frame.width, height: frame.height - insets.bottom };
  const wanted = toolbarPosition(cards, toolbar, screen);
  const map = container.closest('.canvas-view')?.querySelector('.canvas-minimap')?.getBoundingClientRect();
  const isCovered =
    map !== undefined &&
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
