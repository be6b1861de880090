// The canvases whose editors live: the one in sight, and those on which an editor still works.
import { useEffect, useReducer, useRef } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { createEditorCanvas, type EditorCanvas, type OpenCanvas } from '../editing/editor-canvas.ts';
import { editorSurfaceHost } from '../page-plugins.ts';
import type { CanvasPlace } from './open-plugin-node.ts';

/** The one in sight comes last. */
export function useKeptCanvases(
  open: OpenCanvas,
  { projectId, canvasId }: CanvasPlace,
): readonly EditorCanvas[] {
  const kept = useRef<readonly EditorCanvas[]>([]);
  // The list lives in a ref, which draws nothing by itself; raising this count is what makes React
  // render again.
  const [, render] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const isShown = (canvas: EditorCanvas) => canvas.projectId === projectId && canvas.canvasId === canvasId;
    const settle = () => {
      const before = kept.current;
      const shown =
        before.find(isShown) ?? createEditorCanvas({ projectId, canvasId }, open, getLocalBackend());
      const busy = before.filter(
        (canvas) => canvas !== shown && editorSurfaceHost.hasActivity(canvas.projectId, canvas.canvasId),
      );
      // If A is shown and B is opened, the list becomes [A, B] while A is busy, and [B] with A
      // disposed once it isn't.
      const after = [...busy, shown];
      // Compared by identity and order, so activity that leaves the list unchanged causes no
      // render.
      if (after.length === before.length && after.every((canvas, index) => canvas === before[index])) return;
      kept.current = after;
      for (const canvas of before) if (!after.includes(canvas)) canvas.dispose();
      render();
    };
    settle();
    return editorSurfaceHost.onChanged(settle);
  }, [open, projectId, canvasId]);
  // Kept apart from the effect above, whose cleanup also runs on each change of canvas: disposing
  // there would end editors that are still working.
  useEffect(
    () => () => {
      for (const canvas of kept.current) canvas.dispose();
      kept.current = [];
    },
    [],
  );
  // Empty on the first render, since the effect fills it afterwards.
  return kept.current;
}
