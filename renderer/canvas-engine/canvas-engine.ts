// The surface of the canvas, without any UI framework: camera, gestures, scene and pictures. Components get its
// state and hand it their elements.
import { boxAround } from '../../config/canvas-model/geometry/group-frame.ts';
import { nearestFreePlace } from '../../config/canvas-model/geometry/node-placement.ts';
import { nodeKind } from '../../config/canvas-model/kinds/kinds.ts';
import type {
  Box,
  CanvasDocument,
  CanvasViewport,
  Point,
  Size,
} from '../../config/contracts/canvas-document.ts';
import type { ThumbnailService } from '../media/thumbnails/thumbnail-service.ts';
import { type CanvasCamera, createCanvasCamera } from '../model/viewport/canvas-camera.ts';
import {
  canvasToScreenPoint,
  clientToCanvasPoint,
  hasRoomFor,
  type Insets,
  sameViewport,
  screenToCanvasPoint,
  viewportFitting,
  viewportRevealing,
  visibleCanvasBox,
} from '../model/viewport/viewport-math.ts';
import {
  freeViewOf,
  overviewInsets,
  registerCanvasViewportSource,
  takesOverView,
} from '../model/viewport/viewport-registry.ts';
import { type CardPlacement, createCardPlacement } from './cards/card-placement.ts';
import { isCompact, LEAST_WRITING_ZOOM } from './cards/card-size-on-screen.ts';
import type { CardTheme } from './cards/card-theme.ts';
import { attachCanvasWheel, type ZoomLimits } from './gestures/canvas-wheel.ts';
import { connectNodes } from './gestures/connect-nodes.ts';
import { attachPointerGestures, type GestureProperties } from './gestures/pointer-gestures.ts';
import type { RasterBackend } from './raster/gpu-backend.ts';
import { createRasterScene, type RasterElements } from './raster-scene.ts';
import { buildCanvasScene, type CanvasScene } from './scene/canvas-scene.ts';
import type { DragFrame } from './scene/drag-frame.ts';
import { hitTestEdge } from './scene/edge-index.ts';
import { type Rect, showsMuchOf } from './scene/rect-index.ts';
import { createSurfaceStore, type SurfaceStore } from './scene/surface-state.ts';

export interface SurfaceElements extends RasterElements {
  grid: HTMLElement;
  /** Carries the mounted cards. */
  world: HTMLElement;
}

export interface EngineProperties extends GestureProperties {
  projectId: string;
  /** Read once, when the surface is made. */
  zoomLimits?: ZoomLimits;
  /** Read once as well. */
  rasterBackend?: RasterBackend;
  /** The small pictures of media; read once too. */
  thumbnails: ThumbnailService;
  /** The system's own words in the user's language. */
  translate: CardTheme['translate'];
  onViewportChange(viewport: CanvasViewport): void;
  /** A double click where nothing stands. */
  onWriteHere?(client: Point): void;
}

export interface CanvasEngine {
  readonly camera: CanvasCamera;
  readonly state: SurfaceStore;
  readonly cards: Pick<CardPlacement, 'attach'>;
  readonly scene: CanvasScene;
  /** The scene of a document that is about to be shown. */
  sceneOf(document: CanvasDocument): CanvasScene;
  /** Near the middle of what one sees, beside the controls; a medium that is to be described has room for that. */
  freePlace(document: CanvasDocument, size: Size, isDescribed?: boolean): Point;
  update(properties: EngineProperties): void;
  /** Moves the view no further than it must to show the node beside the controls. */
  reveal(id: string): void;
  /** The same, and zooms in on a node that is too small to work in. */
  approach(id: string): void;
  /** To the view from which it went near a text, unless one has moved on since. */
  stepBack(): void;
  /** Opens a text for writing, and brings any card near. */
  open(id: string): void;
  /** Brings all of them into view, as they are after the edit that is under way. They may fill the view. */
  showAll(ids: readonly string[], fillsView?: boolean): void;
  /** Brings a part of the canvas into view, also one where nothing stands yet. */
  showBox(box: Box): void;
  /** Gives the keyboard to the card once it is in sight. */
  focusCard(id: string): void;
  /** Opens the name of the card to be typed over, as soon as it can be read there. */
  rename(id: string): void;
  /** Puts the canvas point in the middle. */
  centreOn(x: number, y: number): void;
  /** Links two cards as a drag from one to the other does. */
  connect(sourceId: string, targetId: string): void;
  /** Keeps the line of a link on the screen while the user chooses what it leads to. */
  showLink(sourceId: string, client: Point): void;
  setPanKey(isDown: boolean): void;
  /** True when a drag was under way. */
  cancelGesture(): boolean;
  dispose(): void;
}

const EDGE_HIT_RADIUS = 18;

const FIT_MARGIN = 64;
/** The tools of what is selected stand above it. */
const TOOLS_ROOM = 64;
/** So do the names of groups, from afar. */
const NAMES_ROOM = 28;
/** On a phone, that would be a third of the screen. */
const NARROW = { width: 600, margin: 16 };
const marginOf = ({ width }: Size): number => (width < NARROW.width ? NARROW.margin : FIT_MARGIN);
/** What a person writes below a new medium. */
const COMPOSER_ROOM = 150;
/** A card that was only drawn is mounted within a few frames. */
const FOCUS_PATIENCE_MS = 500;

const NAME_ROOM = { width: 200, height: 28 };

/** The name of a group stands below the cards around it. While it is written, nothing may cover it. */
function showAbove(field: HTMLElement | null, x: number, y: number): void {
  if (!field) return;
  field.popover = 'manual';
  Object.assign(field.style, {
    position: 'fixed',
    inset: 'auto',
    left: `${x}px`,
    top: `${y}px`,
    margin: '0',
  });
  field.showPopover();
}

export function createCanvasEngine(elements: SurfaceElements, first: EngineProperties): CanvasEngine {
  const { host, grid, world } = elements;
  let properties = first;
  let scene = buildCanvasScene(first.doc);
  let drag: DragFrame | null = null;
  const cards = createCardPlacement();
  cards.show(scene);
  let upcoming = scene;
  const sceneOf = (document: CanvasDocument): CanvasScene => {
    if (upcoming.document !== document) upcoming = buildCanvasScene(document, upcoming);
    return upcoming;
  };

  let onCameraChange = () => {};
  const camera = createCanvasCamera({
    projectId: first.projectId,
    host,
    world,
    grid,
    documentViewport: () => properties.doc.viewport,
    onViewportChange: (viewport) => properties.onViewportChange(viewport),
    onChange: () => onCameraChange(),
  });
  const state = createSurfaceStore(camera.live.zoom, camera.surfaceSize);
  const raster = createRasterScene({
    projectId: first.projectId,
    elements,
    camera,
    state,
    scene: () => scene,
    drag: () => drag,
    selected: () => properties.selectedNodeIds,
    thumbnails: first.thumbnails,
    translate: (...said) => properties.translate(...said),
    backend: first.rasterBackend,
  });
  const hitEdge = (client: Point) =>
    hitTestEdge(scene.edges, camera.live, host.getBoundingClientRect(), client, EDGE_HIT_RADIUS);

  const pointer = attachPointerGestures({
    host,
    camera,
    zoomLimits: first.zoomLimits,
    state,
    scene: () => scene,
    properties: () => properties,
    hitEdge,
    setDrag(frame) {
      if (frame === drag) return;
      drag = frame;
      cards.drag(frame);
      raster.request();
    },
    markTarget: cards.markTarget,
  });
  onCameraChange = () => {
    cards.keepScreenSize(properties.selectedNodeIds, camera.live.zoom);
    raster.request();
    pointer.refresh();
  };
  const detachWheel = attachCanvasWheel(host, camera, () => false, first.zoomLimits);
  const unregister = registerCanvasViewportSource(first.projectId, {
    element: host,
    getViewport: () => camera.live,
    getSelectedNodeIds: () => properties.selectedNodeIds,
  });
  /** The tab key leads to cards outside the view as well. */
  const onFocusIn = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement && target.matches('.native-canvas-active:focus-visible')) {
      reveal(target.dataset.nodeId!);
    }
  };
  /** A card that is too small to work in comes near, and a text is ready to be written. A larger one answers itself. */
  const onDoubleClick = ({ target, clientX, clientY }: MouseEvent) => {
    if (!(target instanceof Element) || target.closest('button')) return;
    const point = clientToCanvasPoint(clientX, clientY, host.getBoundingClientRect(), camera.live);
    const card = scene.hit(point);
    const isMounted = target.closest('.native-canvas-active') !== null;
    if (card && (!isMounted || isCompact(card, camera.live.zoom))) open(card.node.id);
    const client = { x: clientX, y: clientY };
    if (!card && !isMounted && !properties.locked && !hitEdge(client)) properties.onWriteHere?.(client);
  };
  showSomething();
  host.addEventListener('focusin', onFocusIn);
  host.addEventListener('dblclick', onDoubleClick);
  raster.request();

  /** The canvases of a project share one stored view, and the last one may have been worked on elsewhere. */
  function showSomething(): void {
    const isOfAnother = takesOverView(first.projectId, first.doc.canonicalCanvasId ?? '');
    const { live, surfaceSize: size } = camera;
    if (scene.cards.length === 0) {
      camera.change({ ...live, zoom: 1 }, false);
      return;
    }
    const { x, y, width, height } = visibleCanvasBox(live, size);
    const view = { left: x, top: y, right: x + width, bottom: y + height };
    const isSeen = (card: Rect) => !isOfAnother || showsMuchOf(view, card);
    if (width <= 0 || height <= 0 || scene.query(view).some(isSeen)) return;
    const box = boxAround(scene.cards.map((card) => ({ ...card, x: card.left, y: card.top })));
    camera.change(viewportFitting(box, size, marginAround(box, size), first.zoomLimits?.minZoom), false);
  }

  function marginAround(box: Size, size: Size): number | Insets {
    return size.width < NARROW.width ? NARROW.margin : overviewInsets(host, box, size);
  }

  const go = (next: CanvasViewport) => {
    if (sameViewport(next, camera.live)) return;
    camera.change(next, true);
    camera.commit();
  };

  let approached: { from: CanvasViewport; to: CanvasViewport } | null = null;

  const freeView = () => freeViewOf(host, camera.surfaceSize);

  function reveal(id: string): void {
    const card = scene.byId.get(id);
    if (card) go(viewportRevealing(card, camera.live, ...freeView()));
  }

  function open(id: string): void {
    const isWritten = nodeKind(scene.byId.get(id)?.node.type ?? '')?.isWrittenInPlace === true;
    if (isWritten && !properties.locked) state.setState({ editing: id });
    approach(id);
  }

  function showAll(ids: readonly string[], fillsView: boolean): void {
    const found = ids.flatMap((id) => scene.byId.get(id) ?? []);
    if (found.length === 0) return;
    const names = found.some(({ node }) => node.type === 'group') ? NAMES_ROOM : 0;
    showBox(boxAround(found.map((card) => ({ ...card, x: card.left, y: card.top }))), fillsView, names);
  }

  function showBox(box: Box, fillsView = false, above = 0): void {
    const { live } = camera;
    const [size, free] = freeView();
    const insets = { ...free, top: free.top + above };
    const isRoomy = !fillsView && hasRoomFor(box, live.zoom, size, insets);
    const rect = { left: box.x, top: box.y, right: box.x + box.width, bottom: box.y + box.height };
    const around = marginAround(box, size);
    const margin = typeof around === 'number' ? around : { ...around, top: TOOLS_ROOM + above };
    go(
      isRoomy
        ? viewportRevealing(rect, live, size, insets)
        : viewportFitting(box, size, margin, first.zoomLimits?.minZoom),
    );
  }

  /** Tries it with the card of that id, a frame after the other, until it has worked. */
  function withCard(id: string, attempt: (card: HTMLElement) => boolean): void {
    const deadline = performance.now() + FOCUS_PATIENCE_MS;
    const selector = `.native-canvas-active[data-node-id="${CSS.escape(id)}"]`;
    const next = () => {
      const card = world.querySelector<HTMLElement>(selector);
      if ((card && attempt(card)) || performance.now() > deadline) return;
      requestAnimationFrame(next);
    };
    requestAnimationFrame(next);
  }

  function focusCard(id: string): void {
    reveal(id);
    host.focus({ preventScroll: true });
    withCard(id, (card) => {
      card.focus({ preventScroll: true });
      return document.activeElement === card;
    });
  }

  function rename(id: string): void {
    withCard(id, (card) => {
      const title = card.querySelector<HTMLElement>('.ui-title');
      if (!title) return false;
      const { x, y, height } = title.getBoundingClientRect();
      const view = host.getBoundingClientRect();
      const above = scene.hit(clientToCanvasPoint(x + 1, y + height / 2, view, camera.live));
      const isCovered = above !== undefined && above.node.id !== id && above.node.type !== 'group';
      // Nobody types where he sees nothing.
      const left = Math.min(Math.max(x, view.left), view.right - NAME_ROOM.width);
      const top = Math.min(Math.max(y, view.top), view.bottom - NAME_ROOM.height);
      const isHidden = isCovered || left !== x || top !== y;
      title.click();
      if (isHidden) requestAnimationFrame(() => showAbove(card.querySelector('.ui-title-input'), left, top));
      return true;
    });
  }

  function approach(id: string): void {
    const card = scene.byId.get(id);
    const { zoom } = camera.live;
    const isReadable = state.getState().editing !== id || zoom >= LEAST_WRITING_ZOOM;
    if (!card || (isReadable && !isCompact(card, zoom))) {
      reveal(id);
      return;
    }
    const { left, top, right, bottom } = card;
    const box = { x: left, y: top, width: right - left, height: bottom - top };
    const from = camera.live;
    camera.change(
      viewportFitting(box, freeView()[0], marginOf(camera.surfaceSize), first.zoomLimits?.minZoom),
      true,
    );
    camera.commit();
    if (!isReadable) approached = { from, to: camera.live };
  }

  function stepBack(): void {
    if (approached && sameViewport(approached.to, camera.live)) go(approached.from);
    approached = null;
  }

  return {
    camera,
    state,
    cards,
    get scene() {
      return scene;
    },
    sceneOf,
    freePlace(document, size, isDescribed = false) {
      const [{ width, height }, { left, top, right, bottom }] = freeView();
      const below = bottom + (isDescribed ? COMPOSER_ROOM : 0);
      const { zoom } = camera.live;
      const corner = screenToCanvasPoint(left, top, camera.live);
      const free = { width: (width - left - right) / zoom, height: (height - top - below) / zoom };
      const middle = screenToCanvasPoint(width / 2, (height + top - below) / 2, camera.live);
      const wanted = { x: middle.x - size.width / 2, y: middle.y - size.height / 2 };
      return nearestFreePlace(document, wanted, size, { ...corner, ...free });
    },
    update(next) {
      const { doc, selectedNodeIds } = properties;
      properties = next;
      // What the delete key would take is one thing.
      if (next.selectedNodeIds !== selectedNodeIds && next.selectedNodeIds.length > 0) {
        state.setState({ selectedEdge: null });
      }
      if (next.doc !== doc) {
        const before = scene;
        scene = sceneOf(next.doc);
        cards.show(scene);
        raster.mountNow();
        if (next.doc.viewport && next.doc.viewport !== doc.viewport) camera.follow(next.doc.viewport);
        const { selectedEdge, editing } = state.getState();
        if (selectedEdge && !scene.edges.byId.has(selectedEdge)) state.setState({ selectedEdge: null });
        // Somebody else may delete what is being written: the keys are the canvas's again.
        if (editing && before.byId.has(editing) && !scene.byId.has(editing))
          state.setState({ editing: null });
      }
      cards.keepScreenSize(next.selectedNodeIds, camera.live.zoom);
      raster.request();
    },
    reveal,
    approach,
    stepBack,
    open,
    showAll: (ids, fillsView = false) => void requestAnimationFrame(() => showAll(ids, fillsView)),
    showBox: (box) => showBox(box),
    focusCard,
    rename,
    centreOn(x, y) {
      const { width, height } = camera.surfaceSize;
      const { zoom } = camera.live;
      // On whole pixels, texts stay sharp.
      const [left, top] = [Math.round(width / 2 - x * zoom), Math.round(height / 2 - y * zoom)];
      camera.change({ x: left, y: top, zoom }, true);
      camera.commit();
    },
    connect: (sourceId, targetId) => connectNodes(properties, sourceId, targetId, { x: 0, y: 0 }, false),
    showLink(sourceId, client) {
      const card = scene.byId.get(sourceId);
      const { left, top } = host.getBoundingClientRect();
      if (!card) return;
      const from = canvasToScreenPoint(card.right, (card.top + card.bottom) / 2, camera.live);
      state.setState({ link: { from, to: { x: client.x - left, y: client.y - top } } });
    },
    setPanKey: pointer.setPanKey,
    cancelGesture: pointer.cancel,
    dispose() {
      host.removeEventListener('focusin', onFocusIn);
      host.removeEventListener('dblclick', onDoubleClick);
      pointer.dispose();
      detachWheel();
      unregister();
      raster.dispose();
      camera.dispose();
    },
  };
}
