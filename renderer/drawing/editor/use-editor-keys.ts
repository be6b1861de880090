/*
 * Turns key presses into actions of the editor through listeners on the window. A press counts
 * when the focus is inside `root` or on the body, and not while text is being composed. `handle`
 * reports whether it used the key, and only then is the browser's own action prevented. Arrow
 * presses gather as previews in `moved` until a key is released, which finishes them.
 */
import { type RefObject, useEffect, useRef } from 'react';
import { type DrawingScene, drawingFrame } from '../../../config/contracts/drawingAnimation.ts';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { TEXT_FIELDS } from '../../ui/surfaces/text-fields.ts';
import type { DrawingTool } from './drawing-stage.tsx';
import { withValuesAt } from './scene-edits.ts';
import { positionAt, timeOfPosition } from './timeline-positions.ts';
import type { SceneEditing } from './use-scene-editing.ts';

export interface EditorKeys {
  scene: DrawingScene;
  time: number;
  /**
   * The ID of a layer; when it is empty, Delete and Backspace do nothing.
   */
  selected: string;
  /**
   * Blocks changes, but playing and stepping through frames still work.
   */
  disabled: boolean;
  editing: SceneEditing;
  onTool: (tool: DrawingTool) => void;
  onPlay: () => void;
  onSeek: (time: number) => void;
  onRemove: () => void;
  onUndo: () => void;
  onRedo: () => void;
}

const TOOL_KEYS: Record<string, DrawingTool> = { v: 'select', b: 'draw', m: 'mark' };
const MOVES: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const FAR_STEP = 10;
/**
 * These use the arrow keys themselves, so the layer must not move while one has the focus.
 */
const HAS_ARROWS = 'input, [role="tab"], [role="combobox"], [role="option"]';

/** The keys of the editor, wherever in it the focus is or when it is nowhere. None reach the canvas behind it. */
export function useEditorKeys(root: RefObject<HTMLElement | null>, keys: EditorKeys): void {
  // Refreshed on each render, so the listeners see current values without being attached anew,
  // which would also lose `moved` in the middle of a move.
  const newest = useRef(keys);
  newest.current = keys;
  useEffect(() => {
    /** From where the layer is being moved while an arrow is held down: one edit in all. */
    let moved: { x: number; y: number } | null = null;
    const nudge = ([dx, dy]: [number, number], isFar: boolean) => {
      const { scene, time, selected, editing } = newest.current;
      const layer = drawingFrame(scene, time).find(({ id }) => id === selected);
      if (!layer) return false;
      const step = isFar ? FAR_STEP : 1;
      // Repeated presses count on from the last target, even if the scene has not been rendered
      // since: from x 480, three presses give 481, 482 and 483.
      const from = moved ?? layer;
      const to = { x: from.x + dx * step, y: from.y + dy * step };
      moved = to;
      editing.preview((before) => withValuesAt(before, selected, time, to));
      return true;
    };
    const handle = (event: KeyboardEvent, target: Element): boolean => {
      const { scene, time, selected, disabled, editing, ...on } = newest.current;
      // Shift or Caps Lock turns z into Z, so single characters are compared in lower case. Names
      // such as ArrowLeft stay as they are.
      const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
      if (event.ctrlKey || event.metaKey) {
        // Text fields keep their own undo and redo.
        if (disabled || target.matches(TEXT_FIELDS)) return false;
        if (key === 'y' || (key === 'z' && event.shiftKey)) on.onRedo();
        else if (key === 'z') on.onUndo();
        else return false;
        return true;
      }
      if (event.altKey || target.matches(TEXT_FIELDS)) return false;
      // Rounds the time to a position first, then steps; timeOfPosition holds the result between
      // the first and last position.
      const frame = (by: number) => on.onSeek(timeOfPosition(scene, positionAt(scene, time) + by));
      // A button that was only clicked doesn't keep the space bar.
      if (key === ' ' && !target.matches('button:focus-visible')) on.onPlay();
      else if (key === ',') frame(-1);
      else if (key === '.') frame(1);
      else if (disabled) return false;
      else if (TOOL_KEYS[key]) on.onTool(TOOL_KEYS[key]);
      else if ((key === 'Delete' || key === 'Backspace') && selected) on.onRemove();
      else if (MOVES[key] && !target.matches(HAS_ARROWS)) return nudge(MOVES[key], event.shiftKey);
      else return false;
      return true;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const target = event.target instanceof Element ? event.target : document.body;
      const isNowhere = target === document.body;
      if (isComposing(event) || (!isNowhere && !root.current?.contains(target))) return;
      if (handle(event, target)) event.preventDefault();
      if (!isNowhere) return;
      // The pressed control may be gone, and the canvas takes the keys that nobody has.
      event.stopPropagation();
      // The next key then comes from inside the editor, provided that the root can take the focus.
      root.current?.focus({ preventScroll: true });
    };
    // The release of any key ends the move, and the next arrow press starts from the layer as
    // shown.
    const onKeyUp = () => {
      if (!moved) return;
      moved = null;
      newest.current.editing.finish();
    };
    // Capturing on the window lets these run before handlers further down. Removal needs the same
    // `true`.
    window.addEventListener('keydown', onKeyDown, true);
    window.addEventListener('keyup', onKeyUp, true);
    return () => {
      window.removeEventListener('keydown', onKeyDown, true);
      window.removeEventListener('keyup', onKeyUp, true);
    };
  }, [root]);
}
