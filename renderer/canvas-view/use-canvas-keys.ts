import { type RefObject, useEffect, useRef } from 'react';
import type { CanvasEngine } from '../canvas-engine/canvas-engine.ts';
import {
  belongsToCanvas,
  type CanvasKeyContext,
  handleCanvasKeyDown,
} from '../canvas-engine/gestures/canvas-keyboard.ts';
import { TEXT_FIELDS } from '../canvas-engine/gestures/pointer-gestures.ts';
import { isComposing } from '../ui/surfaces/surface-stack.ts';

const TAKES_SPACE =
  'input, textarea, select, button, a, [contenteditable="true"], [role="menu"], [role="dialog"]';
/** A control of the dialog may have gone with the focus. */
const OPEN_DIALOG = '.ui-scrim:not([inert]), .ui-popup[role="dialog"]:not([inert])';
/** It covers the canvas: nobody sees what a key would do there. */
const OPEN_EDITOR = '[data-plugin-editor-host]:not([inert])';
/** So does the table of a story, whose edits are those of the cards. */
const STORY = '.story-review';
const isStep = ({ key, ctrlKey, metaKey }: KeyboardEvent) => (ctrlKey || metaKey) && /^[yz]$/i.test(key);
const LEAVES_FIELD: ReadonlySet<string> = new Set(['Enter', 'Escape', 'Tab']);
const TYPING_PAUSE_MS = 1000;

/** The keys of the canvas, while the focus is on it or nowhere. The space bar turns the pointer into a hand. */
export function useCanvasKeys<Clipboard>(
  container: RefObject<HTMLElement | null>,
  engine: CanvasEngine | null,
  context: () => Omit<CanvasKeyContext<Clipboard>, 'container'>,
): void {
  const newest = useRef(context);
  newest.current = context;
  useEffect(() => {
    const canvas = container.current;
    if (!canvas || !engine) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || isComposing(event)) return;
      if (isTypedOn(event)) return;
      const target = event.target instanceof Element ? event.target : canvas;
      if (document.querySelector(OPEN_EDITOR) || (document.querySelector(STORY) && !isStep(event))) return;
      if (!canvas.contains(target) && document.querySelector(OPEN_DIALOG)) return;
      // What is typed while a text opens is meant for it.
      if (engine.state.getState().editing !== null && event.key !== 'Escape') return;
      if (event.key === ' ' && belongsToCanvas(target, canvas) && !target.closest(TAKES_SPACE)) {
        event.preventDefault();
        engine.setPanKey(true);
        return;
      }
      const { selectedNodeIds: selected } = newest.current();
      if (event.key === 'Enter' && target.matches('.native-canvas') && selected.length === 1) {
        event.preventDefault();
        engine.open(selected[0]!);
        return;
      }
      // After a click on a control beside the canvas its keys are still the canvas's.
      const isOnlyPressed = wasPressed && target.matches('button, a, summary');
      const container = isOnlyPressed ? document.body : canvas;
      handleCanvasKeyDown(event, { ...newest.current(), container });
    };
    // Opening another project may be what the press did.
    let wasPressed = !document.activeElement?.matches(':focus-visible');
    let written: { field: Element; at: number } | null = null;
    /** Somebody else may take a card away under the hands of its writer, whose next letters are no commands. */
    const isTypedOn = ({ key, ctrlKey, metaKey, timeStamp }: KeyboardEvent) => {
      if (!written || written.field.isConnected || ctrlKey || metaKey || key === 'Escape') return false;
      if (timeStamp - written.at > TYPING_PAUSE_MS) return false;
      written.at = timeStamp;
      return true;
    };
    const onPointerDown = () => {
      wasPressed = true;
      written = null;
    };
    const onAnyKey = ({ key, target, timeStamp }: KeyboardEvent) => {
      if (key === 'Tab') wasPressed = false;
      if (!(target instanceof Element) || !target.matches(TEXT_FIELDS)) return;
      written = LEAVES_FIELD.has(key) ? null : { field: target, at: timeStamp };
    };
    const onKeyUp = (event: KeyboardEvent) => {
      if (event.key === ' ') engine.setPanKey(false);
    };
    const release = () => engine.setPanKey(false);
    window.addEventListener('pointerdown', onPointerDown, true);
    window.addEventListener('keydown', onAnyKey, true);
    window.addEventListener('keydown', onKeyDown);
    window.addEventListener('keyup', onKeyUp);
    window.addEventListener('blur', release);
    return () => {
      window.removeEventListener('pointerdown', onPointerDown, true);
      window.removeEventListener('keydown', onAnyKey, true);
      window.removeEventListener('keydown', onKeyDown);
      window.removeEventListener('keyup', onKeyUp);
      window.removeEventListener('blur', release);
    };
  }, [container, engine]);
}
