import { useSyncExternalStore } from 'react';
import type { CanvasState } from '../model/canvas-state.ts';
import type { CanvasStore } from '../model/canvas-store.ts';

/** Renders again when the selected part is another value. */
export const useCanvasStore = <Value>(store: CanvasStore, select: (state: CanvasState) => Value): Value =>
  useSyncExternalStore(store.subscribe, () => select(store.getState()));
