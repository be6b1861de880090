import { type KeyboardEvent as ReactKeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { TEXT_FIELDS } from '../../ui/surfaces/text-fields.ts';

export interface WorkspaceKeys {
  onPlay: () => void;
  /** Absent while there is nothing to step to. */
  onUndo: (() => void) | undefined;
  onRedo: (() => void) | undefined;
}

/** The keys of the workspace, wherever in it the focus is or when it is nowhere. None reach the canvas behind it. */
export function useWorkspaceKeys(root: RefObject<HTMLElement | null>, keys: WorkspaceKeys) {
  const newest = useRef(keys);
  newest.current = keys;
  const handle = useRef((event: KeyboardEvent, target: Element) => {
    const { onPlay, onUndo, onRedo } = newest.current;
    if (event.defaultPrevented || isComposing(event) || target.closest(TEXT_FIELDS)) return;
    const key = event.key.toLowerCase();
    if ((event.ctrlKey || event.metaKey) && (key === 'z' || key === 'y')) {
      event.preventDefault();
      (key === 'y' || event.shiftKey ? onRedo : onUndo)?.();
      // A button that was only clicked doesn't keep the space bar.
    } else if (key === ' ' && !target.matches('button:focus-visible')) {
      event.preventDefault();
      onPlay();
    }
  });
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.target !== document.body) return;
      // The pressed control may be gone, and the canvas takes the keys that nobody has.
      event.stopPropagation();
      root.current?.focus({ preventScroll: true });
      handle.current(event, document.body);
    };
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, [root]);

  return (event: ReactKeyboardEvent) => {
    event.stopPropagation();
    const target = event.target as Element;
    // Menus stand beside the workspace, and have keys of their own.
    if (root.current?.contains(target)) handle.current(event.nativeEvent, target);
  };
}
