/*
 * Listens for undo and redo keys on the whole window and passes them on only while the dialog
 * around the stage is active and no text is being written.
 */
import { type RefObject, useEffect, useRef } from 'react';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { TEXT_FIELDS } from '../../ui/surfaces/text-fields.ts';

/** Takes the stage's own steps back and forth, wherever in its editor the focus is or when it is nowhere. */
export function useStageKeys(
  stage: RefObject<HTMLElement | null>,
  onStep: (action: 'undo' | 'redo') => void,
): void {
  const newest = useRef(onStep);
  // Renewed at each render, so the listener calls the latest `onStep` without being attached
  // again.
  newest.current = onStep;
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const target = event.target instanceof Element ? event.target : document.body;
      const editor = stage.current?.closest<HTMLElement>('[role="dialog"]');
      // With nothing focused the target is the body, which counts as here; an inert dialog never
      // does.
      const isHere = editor && !editor.inert && (target === document.body || editor.contains(target));
      if (!isHere || isComposing(event) || target.matches(TEXT_FIELDS)) return;
      if (!(event.ctrlKey || event.metaKey) || event.altKey) return;
      const key = event.key.toLowerCase();
      if (key !== 'z' && key !== 'y') return;
      event.preventDefault();
      // Ctrl or Cmd with Y or Shift+Z redoes, with Z alone undoes.
      newest.current(key === 'y' || event.shiftKey ? 'redo' : 'undo');
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [stage]);
}
