/*
 * Holds the look of the canvas as React state that starts from stored text and is written back by
 * effects after changes. The two flags and the lock share one helper, while tone and backdrop pass
 * through readers that accept only known names.
 */
import { type Dispatch, type SetStateAction, useEffect, useState } from 'react';
import { recall, remember } from '../../backend/stored-text.ts';
import { type Backdrop, type BackdropTone, readBackdrop, readBackdropTone } from './canvas-appearance.ts';

const KEYS = {
  tone: 'quillion:backdrop-tone',
  backdrop: 'quillion:backdrop',
  locked: 'quillion:appearance-locked',
  overview: 'quillion:overview',
  snap: 'quillion:snap',
};

/** How the canvas looks and behaves in this installation. A canvas lock becomes a lock of its appearance. */
export function useCanvasAppearancePreferences(
  canvasLocked: boolean,
  setCanvasLocked: (locked: boolean) => void,
) {
  // Storage is read inside the callback, so that an exception from localStorage is caught by
  // readBackdropTone and doesn't break the render.
  const [canvasBackdropTone, setCanvasBackdropTone] = useState<BackdropTone>(() =>
    readBackdropTone(() => localStorage.getItem(KEYS.tone)),
  );
  const [canvasBackdrop, setCanvasBackdrop] = useState<Backdrop>(() => readBackdrop(recall(KEYS.backdrop)));
  const [canvasAppearanceLocked, setCanvasAppearanceLocked] = useStoredFlag(KEYS.locked);
  const [overviewShown, setOverviewShown] = useStoredFlag(KEYS.overview);
  const [snapEnabled, setSnapEnabled] = useStoredFlag(KEYS.snap);
  // Not stored: connections are shown again after each mount.
  const [connectionsShown, setConnectionsShown] = useState(true);
  useEffect(() => remember(KEYS.tone, canvasBackdropTone), [canvasBackdropTone]);
  useEffect(() => remember(KEYS.backdrop, canvasBackdrop), [canvasBackdrop]);
  // Turns the canvas lock into the appearance lock and then releases it. The release makes
  // canvasLocked false, so the next run returns at once.
  useEffect(() => {
    if (!canvasLocked) return;
    setCanvasAppearanceLocked(true);
    setCanvasLocked(false);
  }, [canvasLocked, setCanvasLocked, setCanvasAppearanceLocked]);
  return {
    canvasBackdropTone,
    setCanvasBackdropTone,
    canvasBackdrop,
    setCanvasBackdrop,
    canvasAppearanceLocked,
    setCanvasAppearanceLocked,
    connectionsShown,
    setConnectionsShown,
    overviewShown,
    setOverviewShown,
    snapEnabled,
    setSnapEnabled,
  };
}

export type CanvasLook = ReturnType<typeof useCanvasAppearancePreferences>;

function useStoredFlag(key: string): [boolean, Dispatch<SetStateAction<boolean>>] {
  // Only '1' counts as on; a missing entry starts as off.
  const [on, setOn] = useState(() => recall(key) === '1');
  useEffect(() => remember(key, on ? '1' : '0'), [key, on]);
  return [on, setOn];
}
