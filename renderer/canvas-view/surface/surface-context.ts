import { createContext, useContext, useMemo } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import type { SurfaceState } from '../../canvas-engine/scene/surface-state.ts';

export interface CanvasSurfaceScope {
  engine: CanvasEngine;
  /** Holds the toolbars of the cards, in screen pixels above them. */
  toolbarLayer: HTMLElement;
}

/** Around every live card. */
export const CanvasSurfaceContext = createContext<CanvasSurfaceScope | null>(null);

/** Where a card stands; for what places itself beside it. */
export const CardWrapperContext = createContext<{ nodeId: string; element: HTMLElement | null } | null>(null);

export function useSurfaceState<Selected>(
  engine: CanvasEngine,
  select: (state: SurfaceState) => Selected,
): Selected {
  return useStore(engine.state, useShallow(select));
}

export function useCanvasSurface(): CanvasSurfaceScope | null {
  return useContext(CanvasSurfaceContext);
}

export const useSurfaceScope = (engine: CanvasEngine | null, toolbarLayer: HTMLElement | null) =>
  useMemo(() => (engine && toolbarLayer ? { engine, toolbarLayer } : null), [engine, toolbarLayer]);
