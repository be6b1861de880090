import { type RefObject, useEffect } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';

type DropFiles = (files: readonly File[], client?: Point) => Promise<void>;

/** Takes in files that are dragged onto the canvas. What lies over it has no place of its own to put them. */
export function useFileDrop(container: RefObject<HTMLElement | null>, onFiles: DropFiles): void {
  useEffect(() => {
    const canvas = container.current;
    if (!canvas) return undefined;
    const onDragOver = (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files')) event.preventDefault();
    };
    const onDrop = (event: DragEvent) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (files.length === 0) return;
      event.preventDefault();
      const isOverCanvas = !(event.target as Element).closest('[data-canvas-control]');
      void onFiles(files, isOverCanvas ? { x: event.clientX, y: event.clientY } : undefined);
    };
    canvas.addEventListener('dragover', onDragOver);
    canvas.addEventListener('drop', onDrop);
    return () => {
      canvas.removeEventListener('dragover', onDragOver);
      canvas.removeEventListener('drop', onDrop);
    };
  }, [container, onFiles]);
}
