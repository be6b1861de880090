/*
 * Listens for file drags at two levels. The canvas marks itself while files are over it and hands
 * dropped ones to onFiles; the window turns away files that nothing else took. The order relies on
 * bubbling: the canvas handles an event first and prevents its default, which the window's handler
 * then checks. When locked, the canvas has no listeners, so files dropped there are refused too.
 */
import { type RefObject, useEffect } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';

type DropFiles = (files: readonly File[], client?: Point) => Promise<void>;

/** Takes in files that are dragged onto the canvas. What lies over it has no place of its own to put them. */
export function useFileDrop(
  container: RefObject<HTMLElement | null>,
  locked: boolean,
  onFiles: DropFiles,
): void {
  useEffect(() => {
    const canvas = container.current;
    if (!canvas || locked) return undefined;
    const mark = (isOver: boolean) => canvas.toggleAttribute('data-file-drop', isOver);
    const onDragOver = (event: DragEvent) => {
      // During a drag the browser reveals only the types, not the files, so this is all that can
      // be checked before the drop.
      if (!event.dataTransfer?.types.includes('Files')) return;
      // Without this the browser wouldn't let the files be dropped here.
      event.preventDefault();
      mark(true);
    };
    // The event also fires on moving between elements inside the canvas; the mark goes only when
    // the pointer enters something outside it, or nothing.
    const onDragLeave = ({ relatedTarget }: DragEvent) =>
      canvas.contains(relatedTarget as Node | null) || mark(false);
    const onDrop = (event: DragEvent) => {
      mark(false);
      const files = [...(event.dataTransfer?.files ?? [])];
      if (files.length === 0) return;
      event.preventDefault();
      // On a control that lies over the canvas the files are still taken, but without a point.
      const isOverCanvas = !(event.target as Element).closest('[data-canvas-control]');
      void onFiles(files, isOverCanvas ? { x: event.clientX, y: event.clientY } : undefined);
    };
    canvas.addEventListener('dragover', onDragOver);
    canvas.addEventListener('dragleave', onDragLeave);
    canvas.addEventListener('drop', onDrop);
    return () => {
      mark(false);
      canvas.removeEventListener('dragover', onDragOver);
      canvas.removeEventListener('dragleave', onDragLeave);
      canvas.removeEventListener('drop', onDrop);
    };
  }, [container, locked, onFiles]);

  // A browser would leave the page for a file that falls beside the canvas.
  useEffect(() => {
    const refuse = (event: DragEvent) => {
      // A file input keeps the browser's own handling, so files can be dropped on it.
      const isForField = event.target instanceof HTMLInputElement && event.target.type === 'file';
      if (event.defaultPrevented || isForField || !event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    };
    window.addEventListener('dragover', refuse);
    window.addEventListener('drop', refuse);
    return () => {
      window.removeEventListener('dragover', refuse);
      window.removeEventListener('drop', refuse);
    };
  }, []);
}
