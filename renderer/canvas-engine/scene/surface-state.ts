import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Box, Point, Size } from '../../../config/contracts/canvas-document.ts';

/** Which cards are mounted: those in use, and those that stay for a while after. */
export interface CardWindow {
  shown: ReadonlySet<string>;
  retained: ReadonlySet<string>;
}

/** What the components of the surface draw. The engine writes it; positions on the move never pass through here. */
export interface SurfaceState {
  window: CardWindow;
  /** In screen pixels. */
  size: Size;
  /** The zoom once the view rests. */
  zoom: number;
  /** The zoom that previews are drawn for. */
  overviewZoom: number;
  selectedEdge: string | null;
  /** The node whose content is being written. */
  editing: string | null;
  /** The medium whose prompt is open; that of an empty one always is. */
  described: string | null;
  /** A medium whose prompt takes the keys as soon as it is there. */
  toDescribe: string | null;
  /** The last text that a double click has begun: left without a word, it goes again. */
  begunText: string | null;
  /** In screen pixels from the corner of the surface. */
  marquee: Marquee | null;
  link: { from: Point; to: Point } | null;
  resized: { id: string; rect: Box } | null;
}

export type Marquee = Box & {
  /** The outlines of the cards that it would select, as a path. */
  caught?: string;
};

export type SurfaceStore = StoreApi<SurfaceState>;

export function createSurfaceStore(zoom: number, size: Size): SurfaceStore {
  return createStore<SurfaceState>(() => ({
    window: { shown: new Set(), retained: new Set() },
    size,
    zoom,
    overviewZoom: zoom,
    selectedEdge: null,
    editing: null,
    described: null,
    toDescribe: null,
    begunText: null,
    marquee: null,
    link: null,
    resized: null,
  }));
}
