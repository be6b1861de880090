// Presses and moves on the canvas: what a press takes hold of, and what shows while the pointer moves.

import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasViewport, Point } from '../../../config/contracts/canvas-document.ts';
import type { CanvasCamera } from '../../model/viewport/canvas-camera.ts';
import { canvasToScreenPoint, clientToCanvasPoint } from '../../model/viewport/viewport-math.ts';
import { keptRatio } from '../cards/card-overview.ts';
import type { CanvasScene } from '../scene/canvas-scene.ts';
import type { DragFrame } from '../scene/drag-frame.ts';
import type { SurfaceStore } from '../scene/surface-state.ts';
import { CANVAS_INTERACTION, toggleListItem } from './canvas-interaction.ts';
import type { ZoomLimits } from './canvas-wheel.ts';
import {
  type CanvasGesture,
  finishCanvasGesture,
  type GestureCallbacks,
  marqueeRect,
  outlineOnScreen,
  type ResizeHandle,
  resizedRect,
} from './gesture-end.ts';
import { createTouchPinch } from './touch-pinch.ts';

export interface GestureProperties extends GestureCallbacks {
  selectedNodeIds: readonly string[];
  locked: boolean;
  tool: 'select' | 'pan';
  /** A press of the right button that did not move. */
  onContextMenu(client: Point, nodeId: string | undefined): void;
}

/**
 * The scene, the properties and the edge hit are functions because they are asked for at each
 * event, so a gesture that lasts sees their latest state.
 */
export interface GestureSurface {
  host: HTMLElement;
  camera: CanvasCamera;
  zoomLimits?: ZoomLimits;
  state: SurfaceStore;
  scene(): CanvasScene;
  properties(): GestureProperties;
  hitEdge(client: Point): string | undefined;
  setDrag(frame: DragFrame | null): void;
  /** Marks the card that a link would reach. */
  markTarget(id: string | null): void;
}

export interface PointerGestures {
  /** While the space bar is down every button pans. */
  setPanKey(isDown: boolean): void;
  /** The view moved under a resting pointer. */
  refresh(): void;
  /**
   * Answers true if a drag or a pan was under way, false for a press that had not moved or for
   * none.
   */
  cancel(): boolean;
  dispose(): void;
}

/**
 * A pan needs no bounds: it works with differences in client pixels alone. The pointer's id keeps
 * the moves and the lift of other pointers out of the gesture.
 */
type Active = (CanvasGesture | { kind: 'pan'; start: Point; view: CanvasViewport; moved: boolean }) & {
  pointerId: number;
  button: number;
};

const CONTROLS = [
  'input',
  'textarea',
  'select',
  // Cards and groups are taken hold of by their names, too.
  'button:not(.group-node-title, .node-card-title)',
  'a[href]',
  '[contenteditable="true"]',
  '[role="slider"]',
  'video[controls]',
  'audio[controls]',
  'iframe',
  '.nodrag',
].join(',');
/** What the browser's own player needs at the foot of a film, with its timeline. */
const PLAYER_HEIGHT = 72;
export const TEXT_FIELDS = 'input, textarea, [contenteditable="true"]';
/** With thousands of cards under the frame, drawing all would hold up the pointer. */
const MOST_OUTLINED = 500;
const RIGHT_BUTTON = 2;

export function attachPointerGestures(surface: GestureSurface): PointerGestures {
  const { host, camera, state } = surface;
  // Set from the press to the lift, and replaced rather than altered at each step. Its moved field
  // separates a press that may still be a click from a drag.
  let active: Active | null = null;
  let last: Point = { x: 0, y: 0 };
  let panKey = false;
  /** The card under the press was the one selected before it. */
  let wasSelected = false;
  // The dragged nodes with their descendants, for the preview. It is made once in takeUp, so the
  // set stays the same object throughout the drag.
  let moving: ReadonlySet<string> = new Set();
  // No pinch begins once a drag other than a pan has moved. A second finger therefore can't drop a
  // move or resize between onEditBegin and onEditEnd.
  const pinch = createTouchPinch(
    camera,
    host,
    () => active !== null && active.kind !== 'pan' && active.moved,
    surface.zoomLimits,
  );

  const isPanning = (event: PointerEvent): boolean => {
    const withHand = panKey || surface.properties().tool === 'pan';
    const buttons = withHand ? CANVAS_INTERACTION.panButtonsWithHand : CANVAS_INTERACTION.panButtons;
    return buttons.includes(event.button);
  };

  function onDown(event: PointerEvent): void {
    const target = event.target as Element;
    last = { x: event.clientX, y: event.clientY };
    // Noted before the press can change the selection, since onClick needs the state from before
    // it.
    wasSelected = isSelectedAlone(target);
    // Asked before the check for an active gesture, because the second finger comes down while the
    // first one's gesture runs. That gesture is dropped, and a pan's view is committed when the
    // pinch ends.
    if (pinch.down(event)) {
      stop();
      return;
    }
    if (active || target.closest('[data-canvas-control]')) return;
    // Its own menu pastes, and takes no focus away.
    if (event.button === RIGHT_BUTTON && target.closest(TEXT_FIELDS)) return;
    // The start may share its object with last, because last is replaced by a new point at each
    // event and not changed in place.
    const begin = { pointerId: event.pointerId, button: event.button, start: last, view: camera.live };
    if (isPanning(event)) {
      start({ ...begin, kind: 'pan', moved: false });
      event.preventDefault();
      return;
    }
    const gesture = event.button === 0 ? classify(event, target) : undefined;
    if (gesture) start({ ...gesture, ...begin });
  }

  function isSelectedAlone(target: Element): boolean {
    const [first, ...others] = surface.properties().selectedNodeIds;
    const card = target.closest<HTMLElement>('.native-canvas-active');
    return first !== undefined && others.length === 0 && card?.dataset.nodeId === first;
  }

  // Decides by order: a port, then a resize handle, then a control within the card, then the card
  // itself, then the bare canvas. A locked canvas refuses the first two outright instead of
  // falling through to the card around them.
  function classify(event: PointerEvent, target: Element): CanvasGesture | undefined {
    const { selectedNodeIds: ids, locked, onSelectionChange } = surface.properties();
    const bounds = host.getBoundingClientRect();
    const view = camera.live;
    const additive = isAdditive(event);
    const common = { ids, additive, moved: false, start: last, bounds, view };

    const port = target.closest<HTMLElement>('[data-native-port]')?.dataset.nativePort;
    if (port) return locked ? undefined : { ...common, kind: 'link', node: port };
    const handle = target.closest<HTMLElement>('[data-native-resize]')?.dataset.nativeResize;
    const element = target.closest<HTMLElement>('.native-canvas-active');
    const point = clientToCanvasPoint(last.x, last.y, bounds, view);
    // Only mounted cards have an element. One that is merely painted is found through the scene.
    const node = element?.dataset.nodeId ?? surface.scene().hit(point)?.node.id;
    if (handle && node) {
      return locked ? undefined : { ...common, kind: 'resize', node, edge: handle as ResizeHandle };
    }
    const control = target.closest(CONTROLS);
    if (control && element?.contains(control) && !isFilmPicture(control, event)) {
      // The control works as usual; its card is selected along with it.
      if (node && !ids.includes(node)) onSelectionChange([node]);
      return undefined;
    }
    if (node) return { ...common, kind: 'node', node };
    return { ...common, kind: 'blank' };
  }

  // Listens on the window, so the drag goes on when the pointer leaves the host. stop removes the
  // listeners again, which is why each way out of a gesture leads through it.
  function start(gesture: Active): void {
    active = gesture;
    window.addEventListener('pointermove', onMove);
    window.addEventListener('pointerup', onUp);
    window.addEventListener('pointercancel', onCancel);
  }

  function onMove(event: PointerEvent): void {
    last = { x: event.clientX, y: event.clientY };
    if (pinch.move(event) || !active || event.pointerId !== active.pointerId) return;
    if (!active.moved) {
      const travel = Math.hypot(last.x - active.start.x, last.y - active.start.y);
      const least =
        active.kind === 'link'
          ? CANVAS_INTERACTION.connectDragThresholdPx
          : CANVAS_INTERACTION.paneClickDistance;
      // While takeUp refuses, as for locked cards, moved stays false, and lifting the pointer
      // counts as a click.
      if (travel < least || !takeUp(event)) return;
    }
    show();
  }

  /** The press has become a drag. */
  function takeUp(event: PointerEvent): boolean {
    if (!active) return false;
    const properties = surface.properties();
    // A finger on the bare canvas pans; the selection frame is left to other pointers.
    if (active.kind === 'blank' && event.pointerType === 'touch') {
      active = { ...active, kind: 'pan' };
    } else if (active.kind === 'node') {
      if (properties.locked) return false;
      const { node, ids, additive } = active;
      // With [a, b] selected, a drag from a takes both, one from c takes [c], and an additive one
      // from c takes [a, b, c]. The first case hands back ids itself, so the comparison below
      // tells whether the selection changed.
      const selection = ids.includes(node!) ? ids : additive ? [...ids, node!] : [node!];
      if (selection !== ids) properties.onSelectionChange(selection);
      // The strict comparison also drops ids that have no card in the scene.
      const free = selection.filter((id) => surface.scene().byId.get(id)?.positionLocked === false);
      if (free.length === 0) return false;
      // From here on ids holds just the nodes that may move, and these are reported at the end.
      // Their descendants are added for the preview alone.
      active = { ...active, ids: free };
      moving = withDescendants(surface.scene().document, free);
    }
    active = { ...active, moved: true };
    host.setPointerCapture(active.pointerId);
    // Opens an edit that must be closed once: onUp does it after a drop, cancel after a break.
    if (active.kind === 'node' || active.kind === 'resize') properties.onEditBegin();
    host.dataset.gesture = active.kind;
    return true;
  }

  function show(): void {
    if (!active?.moved) return;
    if (active.kind === 'pan') {
      const { view, start: from } = active;
      // Reckoned from the view at the start and not from the last step, so a missed or repeated
      // move adds no error.
      camera.change({ x: view.x + last.x - from.x, y: view.y + last.y - from.y, zoom: view.zoom }, true);
      return;
    }
    active = { ...active, ...rebased(active) };
    const { kind, view, bounds, start: from } = active;
    const offset = { x: (last.x - from.x) / view.zoom, y: (last.y - from.y) / view.zoom };
    const point = clientToCanvasPoint(last.x, last.y, bounds, view);
    const card = active.node === undefined ? undefined : surface.scene().byId.get(active.node);
    if (kind === 'node') {
      surface.setDrag({ ids: moving, offset });
    } else if (kind === 'resize' && card && active.edge) {
      // The same function gives the final box in finishCanvasGesture, so the card lands as the
      // preview showed it.
      const rect = resizedRect(card, active.edge, offset.x, offset.y, keptRatio(card.node));
      state.setState({ resized: { id: card.node.id, rect } });
      surface.setDrag({ resizeId: card.node.id, resized: rect });
    } else if (kind === 'link' && card) {
      // Both ends of the link are relative to the host's corner; it starts at the middle of the
      // card's right side.
      const to = { x: last.x - bounds.left, y: last.y - bounds.top };
      const origin = canvasToScreenPoint(card.right, (card.top + card.bottom) / 2, view);
      state.setState({ link: { from: origin, to } });
      const target = surface.scene().hit(point)?.node.id;
      surface.markTarget(target === active.node ? null : (target ?? null));
    } else if (kind === 'blank') {
      const rect = marqueeRect(active, point);
      const corner = canvasToScreenPoint(rect.left, rect.top, view);
      const [width, height] = [(rect.right - rect.left) * view.zoom, (rect.bottom - rect.top) * view.zoom];
      const found = surface.scene().query(rect);
      const isMany = found.length > MOST_OUTLINED;
      const caught = isMany ? undefined : found.map((card) => outlineOnScreen(card, view)).join('');
      state.setState({ marquee: { ...corner, width, height, caught } });
    }
  }

  /** After a turn of the wheel the gesture goes on from the same point of the canvas. */
  function rebased(gesture: CanvasGesture): Pick<CanvasGesture, 'start' | 'view'> {
    const { start: from, view, bounds } = gesture;
    const { live } = camera;
    // An unchanged view is the same object, and then nothing needs converting. Otherwise, with the
    // host at the window's corner, a start at 100 under zoom 1 lies at 200 once the zoom is 2 and
    // the offset still 0.
    if (view === live) return { start: from, view };
    const origin = clientToCanvasPoint(from.x, from.y, bounds, view);
    const moved = canvasToScreenPoint(origin.x, origin.y, live);
    return { start: { x: moved.x + bounds.left, y: moved.y + bounds.top }, view: live };
  }

  function onUp(event: PointerEvent): void {
    last = { x: event.clientX, y: event.clientY };
    if (pinch.end(event)) {
      stop();
      return;
    }
    if (!active || event.pointerId !== active.pointerId) return;
    const gesture = active;
    const properties = surface.properties();
    if (gesture.kind === 'pan') {
      stop();
      if (gesture.moved) camera.commit();
      else if (gesture.button === RIGHT_BUTTON) openContextMenu();
      return;
    }
    // The view may have changed since the last move was shown, so a drag is fitted to it once
    // more. A click keeps the view of its press.
    const finished = gesture.moved ? { ...gesture, ...rebased(gesture) } : gesture;
    // Must name the same kinds for which takeUp calls onEditBegin.
    const isBracketed = gesture.moved && (gesture.kind === 'node' || gesture.kind === 'resize');
    // Cleared before the callbacks run: a cancel called from one of them finds no gesture and
    // can't close the edit a second time.
    active = null;
    try {
      if (gesture.kind === 'node' && !gesture.moved && gesture.additive) {
        properties.onSelectionChange(toggleListItem(gesture.ids, gesture.node!));
      }
      // On the bare canvas the click itself decides about the edge, and a selection frame leaves
      // it selected.
      if (gesture.kind !== 'blank') state.setState({ selectedEdge: null });
      finishCanvasGesture(finished, last, properties, surface.scene(), surface.hitEdge, (selectedEdge) =>
        state.setState({ selectedEdge }),
      );
    } finally {
      stop();
      if (isBracketed) properties.onEditEnd();
    }
  }

  function onCancel(event: PointerEvent): void {
    // The pinch must forget this finger, or the next one to come down would be taken for its
    // partner.
    pinch.end(event);
    cancel();
  }

  function openContextMenu(): void {
    const point = clientToCanvasPoint(last.x, last.y, host.getBoundingClientRect(), camera.live);
    surface.properties().onContextMenu(last, surface.scene().hit(point, true)?.node.id);
  }

  /** Leaves everything as it was before the press. */
  function cancel(): boolean {
    const gesture = active;
    // Takes the previews away first. The moved nodes were not reported yet, so closing the edit
    // below leaves the document without the move.
    stop();
    if (!gesture?.moved) return false;
    // A pan is not taken back: its steps went to the camera as they came, and the view reached is
    // committed.
    if (gesture.kind === 'pan') camera.commit();
    if (gesture.kind === 'node' || gesture.kind === 'resize') surface.properties().onEditEnd();
    return true;
  }

  // May run at any time, also without a gesture. The store is written just when a preview is
  // there, which spares its subscribers an empty change.
  function stop(): void {
    active = null;
    delete host.dataset.gesture;
    window.removeEventListener('pointermove', onMove);
    window.removeEventListener('pointerup', onUp);
    window.removeEventListener('pointercancel', onCancel);
    const { marquee, link, resized } = state.getState();
    if (marquee || link || resized) state.setState({ marquee: null, link: null, resized: null });
    surface.setDrag(null);
    surface.markTarget(null);
  }

  /** Keeps the keyboard with the canvas, so that the space bar pans after a click on a card or a drawn link. */
  const onMouseDown = (event: MouseEvent) => {
    const target = event.target as Element;
    const isPort = target.closest('[data-native-port]');
    // A port is let through even where it matches one of the controls, so drawing a link leaves
    // the keyboard with the canvas.
    if (!isPort && target.closest(`${CONTROLS},[data-canvas-control]`)) return;
    event.preventDefault();
    host.focus({ preventScroll: true });
  };
  /** The right button pans; a menu asked for by keyboard opens at the card. */
  const onContextMenuEvent = (event: MouseEvent) => {
    if ((event.target as Element).closest(TEXT_FIELDS)) return;
    event.preventDefault();
    // The right button's menu is opened by onUp, once it is clear that the press did not become a
    // pan.
    const isFromPointer = event.button === RIGHT_BUTTON;
    if (isFromPointer) return;
    const card = (event.target as Element).closest<HTMLElement>('.native-canvas-active');
    surface.properties().onContextMenu({ x: event.clientX, y: event.clientY }, card?.dataset.nodeId);
  };
  /** Who selects a film doesn't want to hear it yet: it plays by a click on the one that is selected. */
  const onClick = (event: PointerEvent) => {
    const isToPlay = wasSelected && !isAdditive(event);
    if (!isToPlay && isFilmPicture(event.target as Element, event)) event.preventDefault();
  };
  // While a gesture is active, onMove and onUp on the window ask the pinch themselves. Without
  // this check here and in onTouchEnd, it would get the same event twice, and onUp would miss its
  // answer.
  const onTouchMove = (event: PointerEvent) => {
    // Two fingers are followed here; one is followed by its gesture.
    if (!active) pinch.move(event);
  };
  const onTouchEnd = (event: PointerEvent) => {
    if (!active) pinch.end(event);
  };

  host.addEventListener('pointerdown', onDown);
  host.addEventListener('pointermove', onTouchMove);
  host.addEventListener('pointerup', onTouchEnd);
  host.addEventListener('pointercancel', onTouchEnd);
  host.addEventListener('mousedown', onMouseDown);
  host.addEventListener('click', onClick);
  host.addEventListener('contextmenu', onContextMenuEvent);
  return Object.freeze({
    setPanKey(isDown: boolean) {
      panKey = isDown;
      host.classList.toggle('canvas-hand', isDown);
    },
    refresh() {
      // A pan is left out because it sets the view itself: showing it again would put back the
      // view reckoned from its own start.
      if (active && active.kind !== 'pan') show();
    },
    cancel,
    dispose() {
      // Comes first, so that an open edit is closed and the listeners on the window go as well.
      cancel();
      host.removeEventListener('pointerdown', onDown);
      host.removeEventListener('pointermove', onTouchMove);
      host.removeEventListener('pointerup', onTouchEnd);
      host.removeEventListener('pointercancel', onTouchEnd);
      host.removeEventListener('mousedown', onMouseDown);
      host.removeEventListener('click', onClick);
      host.removeEventListener('contextmenu', onContextMenuEvent);
    },
  });
}

const isAdditive = ({ shiftKey, ctrlKey, metaKey }: PointerEvent): boolean => shiftKey || ctrlKey || metaKey;

/** A film is taken hold of by its picture; the bar of its player stays a control. */
function isFilmPicture(control: Element, { offsetY }: PointerEvent): boolean {
  // Of a film 300 pixels high, the upper 228 take hold of the card and the lower 72 work the
  // player.
  return control instanceof HTMLVideoElement && offsetY < control.clientHeight - PLAYER_HEIGHT;
}
