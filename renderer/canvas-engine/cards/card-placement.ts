// Puts the mounted cards where the scene has them, and moves those that are dragged. Writes styles directly.

import type { CanvasScene, SceneCard } from '../scene/canvas-scene.ts';
import type { DragFrame } from '../scene/drag-frame.ts';

/**
 * Places and sizes live elements by writing their styles from the last scene and drag frame it was
 * given, both of which it keeps between calls.
 */
export interface CardPlacement {
  /** Answers the removal. */
  attach(id: string, element: HTMLElement): () => void;
  /**
   * Goes through each attached element again, but writes styles only for those whose place differs
   * from the last one written.
   */
  show(scene: CanvasScene): void;
  /**
   * Null ends the drag: the cards that were carried go back to where the scene has them.
   */
  drag(frame: DragFrame | null): void;
  markTarget(id: string | null): void;
  /** Outline and handles of these cards are as wide on the screen at every zoom, and so are the labels of groups. */
  keepScreenSize(ids: readonly string[], zoom: number): void;
}

export function createCardPlacement(): CardPlacement {
  const elements = new Map<string, HTMLElement>();
  const groups = new Set<HTMLElement>();
  // The last place written, by element and not by id, so a new element under a known id still gets
  // its styles.
  const placed = new WeakMap<HTMLElement, string>();
  let scene: CanvasScene | null = null;
  let frame: DragFrame | null = null;
  let target: HTMLElement | undefined;
  let sized: { ids: readonly string[]; zoom: number } = { ids: [], zoom: 1 };

  // Without a scene, or for an id the scene lacks, the styles stay as they are; a later show()
  // catches up.
  function place(id: string, element: HTMLElement): void {
    const card = scene?.byId.get(id);
    if (!card) return;
    const { left, top, width, height } = cardRect(card, frame);
    // What the pointer carries lies on top; a group still below the cards that it passes.
    const isCarried = frame?.ids?.has(id) && card.node.type !== 'group';
    // With 10 cards in the scene, a carried card of rank 3 goes to layer 13, and carried cards
    // keep their order among themselves.
    const layer = isCarried ? card.rank + scene!.cards.length : card.rank;
    const key = `${left} ${top} ${width} ${height} ${layer}`;
    if (placed.get(element) === key) return;
    placed.set(element, key);
    const { style } = element;
    style.transform = `translate(${left}px,${top}px)`;
    style.width = `${width}px`;
    style.height = `${height}px`;
    style.zIndex = String(layer);
  }

  // At zoom 0.5 the property is 2, which makes up for the halving on the screen.
  const keepSize = (element: HTMLElement) =>
    element.style.setProperty('--card-unzoom', String(1 / sized.zoom));

  function placeMoving(moving: DragFrame | null): void {
    for (const id of moving?.ids ?? (moving ? [moving.resizeId] : [])) {
      const element = elements.get(id);
      if (element) place(id, element);
    }
  }

  return Object.freeze({
    attach(id: string, element: HTMLElement) {
      elements.set(id, element);
      place(id, element);
      const isGroup = scene?.byId.get(id)?.node.type === 'group';
      if (isGroup) groups.add(element);
      if (isGroup || sized.ids.includes(id)) keepSize(element);
      return () => {
        groups.delete(element);
        // Another element may have been attached under this id meanwhile; its entry must stay.
        if (elements.get(id) === element) elements.delete(id);
      };
    },
    show(next: CanvasScene) {
      scene = next;
      for (const [id, element] of elements) place(id, element);
    },
    drag(next: DragFrame | null) {
      const before = frame;
      // Set before anything is placed, since place() reads it. Cards of the former frame are
      // placed again when the set of ids is another one, so those no longer carried return.
      frame = next;
      if (before && before.ids !== next?.ids) placeMoving(before);
      placeMoving(next);
    },
    keepScreenSize(ids: readonly string[], zoom: number) {
      // Ids are compared by reference, so the caller should pass the same array while nothing
      // changes.
      if (ids === sized.ids && zoom === sized.zoom) return;
      const isZoomed = zoom !== sized.zoom;
      sized = { ids, zoom };
      // Groups depend on the zoom alone; one attached later gets its value in attach().
      if (isZoomed) groups.forEach(keepSize);
      for (const id of ids) {
        const element = elements.get(id);
        if (element) keepSize(element);
      }
    },
    markTarget(id: string | null) {
      const element = id === null ? undefined : elements.get(id);
      if (element === target) return;
      target?.classList.remove('connect-target');
      element?.classList.add('connect-target');
      // The element is kept rather than its id, so the class can be taken off even after the
      // element was detached.
      target = element;
    },
  });
}

/**
 * Dragging shifts the scene's place by the offset and keeps the size; resizing replaces the whole
 * rectangle. A frame with ids counts as dragging, whatever its resizeId.
 */
function cardRect(
  card: SceneCard,
  frame: DragFrame | null,
): { left: number; top: number; width: number; height: number } {
  const { left, top, width, height } = card;
  if (frame?.ids?.has(card.node.id)) {
    return { left: left + frame.offset.x, top: top + frame.offset.y, width, height };
  }
  if (frame?.resizeId === card.node.id && !frame.ids) {
    const { x, y, ...size } = frame.resized;
    return { left: x, top: y, ...size };
  }
  return { left, top, width, height };
}
