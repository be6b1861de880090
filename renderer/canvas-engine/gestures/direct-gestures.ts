// The pointer and the wheel on a canvas whose view handles them itself.

import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type {
  Box,
  CanvasDocument,
  CanvasViewport,
  Point,
} from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { zoomViewportAt } from '../../model/viewport/viewport-math.ts';
import type { CanvasEdits } from '../edits/canvas-edits.ts';
import type { ActiveConnection, PortTarget } from './direct-connections.ts';

/**
 * The link between the gestures and the view. The handlers call state() anew for each event, so
 * they work with the current document, viewport and tool and not with those from the time of
 * attaching.
 */
export interface DirectGestureHost {
  state(): {
    editing: CanvasEditing;
    edits: CanvasEdits;
    document: CanvasDocument;
    locked: boolean;
    tool: 'select' | 'pan';
    viewport: CanvasViewport;
    onBackground(): void;
  };
  setViewport(viewport: CanvasViewport): void;
  setMarquee(box: Box | null): void;
  connection(): ActiveConnection | null;
  setConnection(connection: ActiveConnection | null): void;
  drop(connection: ActiveConnection, target: PortTarget | undefined, at: Point): void;
}

/**
 * Points are in client pixels, except moved, which is the distance in canvas units already passed
 * on to the edits.
 */
type Gesture =
  | { kind: 'pan'; last: Point }
  | { kind: 'marquee'; start: Point }
  | { kind: 'drag'; start: Point; zoom: number; ids: readonly string[]; moved: Point };

/**
 * Runs one gesture at a time, from press to release. The pointer is listened to on the window, so
 * a drag goes on outside the container; onDown alone checks that the press began inside.
 */
export function attachDirectGestures(container: HTMLElement, host: DirectGestureHost): () => void {
  let gesture: Gesture | null = null;

  function onDown(event: PointerEvent): void {
    const target = event.target as Element;
    // Ports and form controls handle their own presses; no gesture may start on them.
    if (!container.contains(target) || target.closest('[data-port-id], input, textarea, button, select'))
      return;
    const { tool, locked, editing, edits, viewport, onBackground } = host.state();
    const at = { x: event.clientX, y: event.clientY };
    const nodeId = target.closest<HTMLElement>('[data-direct-node]')?.dataset.directNode;
    // Panning comes before the card is considered, so it also works from on top of a card and on a
    // locked canvas.
    if (event.button === 1 || (event.button === 0 && tool === 'pan')) {
      gesture = { kind: 'pan', last: at };
      if (!nodeId) onBackground();
    } else if (event.button !== 0) {
      return;
    } else if (!nodeId) {
      if (event.shiftKey) gesture = { kind: 'marquee', start: at };
      else onBackground();
    } else if (!locked) {
      // Opens an edit that onUp closes, or the detach function if the view goes away in mid-drag.
      // All moves in between belong to it.
      edits.begin();
      const selection = editing.getSelection();
      const isSelected = selection.includes(nodeId);
      // With a and b selected, pressing b drags both. Pressing c drags c alone, or a, b and c with
      // Shift held.
      const ids = isSelected ? selection : event.shiftKey ? [...selection, nodeId] : [nodeId];
      if (!isSelected) editing.setSelection(ids);
      // The zoom is kept from the moment of the press, and a zoom of 0 becomes 1 because onMove
      // divides by it.
      gesture = { kind: 'drag', start: at, zoom: viewport.zoom || 1, ids, moved: { x: 0, y: 0 } };
    }
  }

  function onMove(event: PointerEvent): void {
    const at = { x: event.clientX, y: event.clientY };
    const { left, top } = container.getBoundingClientRect();
    const connection = host.connection();
    if (connection) host.setConnection({ ...connection, current: { x: at.x - left, y: at.y - top } });
    if (gesture?.kind === 'pan') {
      const { x, y, zoom } = host.state().viewport;
      // The viewport offset is in screen pixels, so the pointer's travel is added without dividing
      // by the zoom.
      host.setViewport({ x: x + at.x - gesture.last.x, y: y + at.y - gesture.last.y, zoom });
      gesture.last = at;
    } else if (gesture?.kind === 'marquee') {
      const box = boxBetween(gesture.start, at);
      // The box is built in client pixels and shifted to the container's corner for display only;
      // onUp compares in client pixels.
      host.setMarquee({ ...box, x: box.x - left, y: box.y - top });
    } else if (gesture?.kind === 'drag') {
      const moved = {
        x: (at.x - gesture.start.x) / gesture.zoom,
        y: (at.y - gesture.start.y) / gesture.zoom,
      };
      // moveNodes gets just the part not yet applied. At zoom 2, a pointer 30 and then 50 pixels
      // from the start gives 15 and then 25 units, so the second call moves by 10.
      host.state().edits.moveNodes(gesture.ids, moved.x - gesture.moved.x, moved.y - gesture.moved.y);
      gesture.moved = moved;
    }
  }

  function onUp(event: PointerEvent): void {
    const at = { x: event.clientX, y: event.clientY };
    const connection = host.connection();
    if (connection) {
      // The port is looked up under the pointer at release; without one the host gets undefined
      // and decides by itself.
      host.drop(connection, inputPortAt(at), at);
      host.setConnection(null);
    }
    const { editing, edits, document: canvas, viewport } = host.state();
    if (gesture?.kind === 'drag') edits.end();
    if (gesture?.kind === 'marquee') {
      const found = nodesInMarquee(
        canvas,
        viewport,
        container.getBoundingClientRect(),
        boxBetween(gesture.start, at),
      );
      // A marquee that meets nothing leaves the selection as it was.
      if (found.length > 0) editing.setSelection(found);
      host.setMarquee(null);
    }
    gesture = null;
  }

  function onWheel(event: WheelEvent): void {
    // A field or scrollable area under the pointer keeps the wheel, and the canvas does not zoom.
    if (scrollsItself(event.target as Element, container)) return;
    event.preventDefault();
    const { left, top } = container.getBoundingClientRect();
    const { viewport } = host.state();
    // The step depends on the direction alone, not on how far the wheel turned: from zoom 1,
    // scrolling up asks for 1.1.
    const zoom = viewport.zoom * (event.deltaY < 0 ? 1.1 : 0.9);
    host.setViewport(zoomViewportAt(viewport, zoom, event.clientX - left, event.clientY - top));
  }

  window.addEventListener('pointerdown', onDown);
  window.addEventListener('pointermove', onMove);
  window.addEventListener('pointerup', onUp);
  container.addEventListener('wheel', onWheel, { passive: false });
  return () => {
    window.removeEventListener('pointerdown', onDown);
    window.removeEventListener('pointermove', onMove);
    window.removeEventListener('pointerup', onUp);
    container.removeEventListener('wheel', onWheel);
    // Without this, detaching during a drag would leave the edit from onDown open.
    if (gesture?.kind === 'drag') host.state().edits.end();
  };
}

/** The nodes whose boxes on the screen meet the marquee; touching counts. */
function nodesInMarquee(
  document: CanvasDocument,
  viewport: CanvasViewport,
  container: { left: number; top: number },
  marquee: Box,
): string[] {
  const mode = canvasModeOf(document);
  return [...nodesById(document).values()]
    .filter((node) => {
      const { x, y } = nodePosition(node, mode);
      const { width, height } = nodeBoxSize(node, mode);
      // From canvas units to client pixels: x 100 at zoom 2, with a viewport offset of 30 and the
      // container at 10, lands at 240.
      const left = x * viewport.zoom + viewport.x + container.left;
      const top = y * viewport.zoom + viewport.y + container.top;
      return (
        left <= marquee.x + marquee.width &&
        left + width * viewport.zoom >= marquee.x &&
        top <= marquee.y + marquee.height &&
        top + height * viewport.zoom >= marquee.y
      );
    })
    .map(({ id }) => id);
}

/**
 * Gives a box with no negative size whichever way the pointer went: (50, 40) and (20, 60) make x
 * 20, y 40, width 30, height 20.
 */
function boxBetween(one: Point, other: Point): Box {
  return {
    x: Math.min(one.x, other.x),
    y: Math.min(one.y, other.y),
    width: Math.abs(one.x - other.x),
    height: Math.abs(one.y - other.y),
  };
}

function inputPortAt({ x, y }: Point): PortTarget | undefined {
  const port = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-port-type="input"]');
  // Off any input port the dataset is replaced by an empty object, so both ids are undefined and
  // so is the result.
  const { nodeId, portId } = port?.dataset ?? {};
  return nodeId && portId ? { nodeId, portId } : undefined;
}

function scrollsItself(target: Element, container: Element): boolean {
  if (target.closest('textarea, input, select')) return true;
  // Climbs from the target and stops before the container, whose own overflow does not count.
  for (
    let element: Element | null = target;
    element && element !== container;
    element = element.parentElement
  ) {
    const { overflowY } = getComputedStyle(element);
    const isScroller = overflowY === 'auto' || overflowY === 'scroll';
    // An overflow style is not enough; the content must also be taller than its box. The scroll
    // position is not looked at, so an area scrolled to its end still keeps the wheel.
    if (isScroller && element.scrollHeight > element.clientHeight) return true;
  }
  return false;
}
