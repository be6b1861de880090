/*
 * Tells a component whether its node is being edited and lets it change that. On a canvas surface
 * the engine's store holds a single node id, so starting on one node ends it on another; elsewhere
 * the flag is local state.
 */
import { useCallback, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';

/**
 * Hooks can't be called conditionally, so useStore reads this constant store where there is no
 * surface.
 */
const noSurface = createStore<{ editing: string | null }>(() => ({ editing: null }));

/** Whether the content of this node is being written. On a canvas one node at a time is. */
export function useNodeEditing(nodeId: string): [boolean, (isEditing: boolean) => void] {
  const engine = useCanvasSurface()?.engine;
  const surface = engine?.state;
  const isShared = useStore(surface ?? noSurface, (state) => state.editing === nodeId);
  const [isOwn, setOwn] = useState(false);
  // Ending clears the shared id only while it is still this node's, so a late end can't stop
  // another node's editing.
  const set = useCallback(
    (isEditing: boolean) => {
      if (!surface) setOwn(isEditing);
      else if (isEditing) {
        surface.setState({ editing: nodeId });
        engine?.approach(nodeId);
      } else if (surface.getState().editing === nodeId) surface.setState({ editing: null });
    },
    [engine, surface, nodeId],
  );
  return [surface ? isShared : isOwn, set];
}
