// The live viewport of each project in this page. Views share it without touching the document.
import type { Box, CanvasViewport, Size } from '../../../config/contracts/canvas-document.ts';
import { coveredWidth } from './covered-width.ts';
import { type Insets, sameViewport } from './viewport-math.ts';

export interface CanvasViewportSource {
  element: Element;
  getViewport(): CanvasViewport;
  getSelectedNodeIds(): readonly string[];
}

export interface CanvasViewportSnapshot {
  projectId: string;
  viewport: CanvasViewport;
  selectedNodeIds: string[];
  /** The area, in screen pixels, that the canvas's own controls leave free. */
  interactionSize: Size;
  visibleWorldRect: Box;
}

export const CANVAS_FOCUS_REQUEST_EVENT = 'quillion:focus-request';

/** What the controls of the canvas cover, in screen pixels. */
const CANVAS_INSETS = { left: 24, top: 48, bottom: 72, right: 56 };
const RIGHT_INSET_WITH_MINIMAP = 184;
const OVERVIEW_TOP = 24;
const TOOLBARS = '.canvas-toolbar, .canvas-viewport-controls-group';
const GAP = 16;

/** They grow while the small map is shown, and where the toolbars stand above each other. */
export function canvasInsets(element: Element): Insets {
  const container = element.closest('#canvas-viewport') ?? element.parentElement;
  // Beside the chat there may be no room for it.
  const map = container?.querySelector('.canvas-minimap:not([aria-hidden="true"])');
  const hasMinimap = map?.checkVisibility() === true;
  const bottom = Math.max(CANVAS_INSETS.bottom, coveredBelow(container, TOOLBARS));
  return { ...CANVAS_INSETS, bottom, ...(hasMinimap && { right: RIGHT_INSET_WITH_MINIMAP }) };
}

/** The part of a canvas beside the panels at its right, and what the controls cover of it. */
export function freeViewOf(element: Element, { width, height }: Size): [Size, Insets] {
  const covered = coveredWidth(element);
  const insets = canvasInsets(element);
  return covered > 0
    ? [
        { width: width - covered, height },
        { ...insets, right: insets.left },
      ]
    : [{ width, height }, insets];
}

/** For a view of everything: the small map lies beside the cards or below them, whichever leaves them larger. */
export function overviewInsets(element: Element, box: Size, screen: Size): Insets {
  const container = element.closest('#canvas-viewport') ?? element.parentElement;
  const { left, bottom, right } = canvasInsets(element);
  const around = { left, top: OVERVIEW_TOP, right, bottom };
  const below = Math.max(bottom, coveredBelow(container, '.canvas-minimap'));
  const above = { ...around, right: left, bottom: below };
  const zoomWith = (insets: Insets) =>
    Math.min(
      (screen.width - insets.left - insets.right) / box.width,
      (screen.height - insets.top - insets.bottom) / box.height,
    );
  return zoomWith(above) > zoomWith(around) ? above : around;
}

function coveredBelow(container: Element | null, controls: string): number {
  const tops = [...(container?.querySelectorAll(controls) ?? [])]
    .map((control) => control.getBoundingClientRect())
    .filter(({ height }) => height > 0)
    .map(({ top }) => top);
  return tops.length > 0 ? container!.getBoundingClientRect().bottom - Math.min(...tops) + GAP : 0;
}

const viewports = new Map<string, CanvasViewport>();
const listeners = new Map<string, Set<() => void>>();
const sources = new Map<string, CanvasViewportSource>();
const shownCanvases = new Map<string, string>();

export function ensureCanvasViewport(projectId: string, initial: CanvasViewport): CanvasViewport {
  const known = viewports.get(projectId);
  if (known) return known;
  const stored = { ...initial };
  viewports.set(projectId, stored);
  return stored;
}

export function setCanvasViewport(projectId: string, viewport: CanvasViewport): CanvasViewport {
  const known = viewports.get(projectId);
  if (known && sameViewport(known, viewport)) return known;
  const { x, y, zoom } = viewport;
  const stored = { x, y, zoom };
  viewports.set(projectId, stored);
  for (const listener of [...(listeners.get(projectId) ?? [])]) listener();
  return stored;
}

export function subscribeCanvasViewport(projectId: string, listener: () => void): () => void {
  const group = listeners.get(projectId) ?? new Set();
  listeners.set(projectId, group);
  group.add(listener);
  return () => {
    group.delete(listener);
    if (group.size === 0 && listeners.get(projectId) === group) listeners.delete(projectId);
  };
}

/** A canvas is shown now. True when the project's view was left on another one: nobody has chosen it for this one. */
export function takesOverView(projectId: string, canvasId: string): boolean {
  const before = shownCanvases.get(projectId);
  shownCanvases.set(projectId, canvasId);
  return before !== undefined && before !== canvasId;
}

export function registerCanvasViewportSource(projectId: string, source: CanvasViewportSource): () => void {
  sources.set(projectId, source);
  return () => {
    if (sources.get(projectId) === source) sources.delete(projectId);
  };
}

/** What the user sees of a project's canvas; nothing while no canvas of it is on the screen. */
export function readCanvasViewportSnapshot(projectId: string): CanvasViewportSnapshot | null {
  const source = sources.get(projectId);
  if (!source?.element.isConnected || source.element.closest('[hidden]')) return null;
  const box = source.element.getBoundingClientRect();
  if (!(box.width > 0 && box.height > 0)) return null;

  const insets = canvasInsets(source.element);
  const width = Math.max(1, box.width - insets.left - insets.right);
  const height = Math.max(1, box.height - insets.top - insets.bottom);
  const { x, y, zoom } = source.getViewport();
  return {
    projectId,
    viewport: { x, y, zoom },
    selectedNodeIds: [...source.getSelectedNodeIds()],
    interactionSize: { width, height },
    visibleWorldRect: {
      x: (insets.left - x) / zoom,
      y: (insets.top - y) / zoom,
      width: width / zoom,
      height: height / zoom,
    },
  };
}

/** Asks the canvas to bring nodes into view. */
export function requestCanvasFocus(projectId: string, nodeIds: readonly string[]): void {
  if (nodeIds.length === 0 || typeof globalThis.window?.dispatchEvent !== 'function') return;
  const detail = { projectId, nodeIds: [...nodeIds] };
  window.dispatchEvent(new CustomEvent(CANVAS_FOCUS_REQUEST_EVENT, { detail }));
}
