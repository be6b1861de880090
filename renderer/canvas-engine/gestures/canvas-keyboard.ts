// What the keys do on the canvas.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { CANVAS_INTERACTION } from './canvas-interaction.ts';

/**
 * What the key handler needs from the canvas. Clipboard stays opaque here: the payload from
 * copying or cutting is only handed on to onClipboardReady.
 */
export interface CanvasKeyContext<Clipboard> {
  container: HTMLElement;
  nodes: readonly CanvasNode[];
  selectedNodeIds: readonly string[];
  locked: boolean;
  onOpenCanvasHelp?(): void;
  onToggleCanvasMode(): void;
  cancelTransientUi(): void;
  onClearSelection(): void;
  onUndo(): void;
  onRedo(): void;
  onSelectMany?(ids: readonly string[]): void;
  onGroupSelection(): void;
  onUngroupNode(id: string): void;
  onCopySelection(): Clipboard;
  onCutSelection(): Clipboard;
  onClipboardReady(payload: Clipboard): void;
  onPasteClipboard(): void;
  onCloneSelection(): void;
  onFocusNode(id: string): void;
  onFitToAll(): void;
  onZoom(change: 'in' | 'out' | 'full'): void;
  onSetActiveTool(tool: 'select' | 'pan'): void;
  /** Offers what can be put on the canvas. */
  onAddNode?(): void;
  onDeleteSelection(): void;
  onMoveNodesBy(ids: readonly string[], dx: number, dy: number): void;
}

const STEP = 4;
const LONG_STEP = 20;
const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
/** Else the browser would enlarge the whole page. */
const ZOOM_KEYS: Readonly<Record<string, 'in' | 'out' | 'full'>> = {
  '+': 'in',
  '=': 'in',
  '-': 'out',
  _: 'out',
  '0': 'full',
};
/**
 * Inside these elements a key belongs to the typing, so the canvas leaves it alone.
 */
const EDITABLE = 'input, textarea, select, [contenteditable=""], [contenteditable="true"], [role="textbox"]';

interface KeyAction {
  run: () => void;
  /** Nothing else on the page hears of the key. */
  isFinal?: true;
  /**
   * Without this flag the handler calls preventDefault before it runs the action.
   */
  keepsDefault?: true;
}

/**
 * Finds at most one action for a key and runs it. Keys that belong elsewhere are turned away
 * first; then come the actions that work on a locked canvas, the edits, and last Escape.
 */
export function handleCanvasKeyDown<Clipboard>(
  event: KeyboardEvent,
  context: CanvasKeyContext<Clipboard>,
): void {
  const { container, locked } = context;
  // A target that is no element, such as the document itself, is replaced by the container and so
  // counts as a press on the canvas.
  const target = event.target instanceof Element ? event.target : container;
  if (!belongsToCanvas(target, container)) return;
  const field = target.closest<HTMLElement>(EDITABLE);
  // A name that waits to be typed over is no reason to keep a step.
  if (field && !(field.dataset.untouched && (event.ctrlKey || event.metaKey))) return;
  // Only an untouched field held with Ctrl or Cmd gets this far; it gives up the focus before the
  // command runs.
  field?.blur();
  // Open menus and dialogs keep their keys, Escape included.
  if (target.closest('[role="menu"], [role="dialog"], [role="alertdialog"]')) return;
  // The order matters: a lock skips just the middle group, so zooming, help and Escape still work
  // on a locked canvas.
  const action =
    alwaysAction(event, context) ??
    (locked ? undefined : editAction(event, target, context)) ??
    (event.key === 'Escape' ? { run: giveUp, keepsDefault: true } : undefined);
  if (!action) return;
  if (!action.keepsDefault) event.preventDefault();
  if (action.isFinal) event.stopPropagation();
  action.run();

  function giveUp(): void {
    context.cancelTransientUi();
    context.onClearSelection();
  }
}

/** Also on a locked canvas. */
function alwaysAction(
  event: KeyboardEvent,
  context: Pick<CanvasKeyContext<unknown>, 'onOpenCanvasHelp' | 'onToggleCanvasMode' | 'onZoom'>,
): KeyAction | undefined {
  if (event.key === 'F1') return { run: () => context.onOpenCanvasHelp?.() };
  // The physical key is compared because Shift turns the character of the 1 key into another one,
  // which differs between keyboard layouts.
  if (event.shiftKey && event.code === 'Digit1') return { run: context.onToggleCanvasMode };
  // The character is looked up only with Ctrl or Cmd held: Ctrl and "-" gives "out", while a plain
  // "-" gives false and falls through.
  const zoom =
    (event.ctrlKey || event.metaKey) && Object.hasOwn(ZOOM_KEYS, event.key) && ZOOM_KEYS[event.key];
  if (zoom) return { run: () => context.onZoom(zoom) };
  return undefined;
}

function editAction<Clipboard>(
  event: KeyboardEvent,
  target: Element,
  context: CanvasKeyContext<Clipboard>,
): KeyAction | undefined {
  const { selectedNodeIds: selected } = context;
  const { key } = event;
  // Shift or Caps Lock would give "Z" for "z", so single characters are lowered. Names such as
  // "Delete" keep their capitals, since they are compared as they are.
  const letter = key.length === 1 ? key.toLowerCase() : key;
  const isCommand = event.ctrlKey || event.metaKey;
  // The same letter means different things with and without Ctrl or Cmd: "v" pastes with it and
  // picks the select tool without it. Where neither table knows the key, deletion and the arrows
  // are tried next.
  const run = isCommand ? commandOf(letter, event.shiftKey, context) : toolOf(letter, context);
  if (run) return { run };
  if (CANVAS_INTERACTION.deleteKeys.includes(key)) {
    // On the element of a selected edge the key is not for the cards. Without an action the event
    // travels on with its default intact.
    const isForEdge = target.closest('[data-canvas-selected-edge]');
    return isForEdge ? undefined : { run: context.onDeleteSelection, isFinal: true };
  }
  const arrow = Object.hasOwn(ARROWS, key) ? ARROWS[key] : undefined;
  if (!arrow) return undefined;
  const step = event.shiftKey ? LONG_STEP : STEP;
  // Shift and ArrowLeft, for instance, move the selection by -20 and 0.
  return { run: () => context.onMoveNodesBy(selected, arrow[0] * step, arrow[1] * step), isFinal: true };
}

function commandOf<Clipboard>(
  letter: string,
  withShift: boolean,
  context: CanvasKeyContext<Clipboard>,
): (() => void) | undefined {
  const { nodes, selectedNodeIds: selected } = context;
  switch (letter) {
    case 'z':
      return withShift ? context.onRedo : context.onUndo;
    case 'y':
      return context.onRedo;
    case 'a':
      return () => context.onSelectMany?.(nodes.map(({ id }) => id));
    case 'g':
      // A function is returned even if the selection cannot be grouped, so the browser's own use
      // of the shortcut is held back in that case too.
      return () => {
        const [id] = selected;
        const isOneGroup = selected.length === 1 && nodes.find((node) => node.id === id)?.type === 'group';
        if (withShift && isOneGroup) context.onUngroupNode(id!);
        if (!withShift && selected.length > 1) context.onGroupSelection();
      };
    // Text that the user marked is what they mean to copy.
    case 'c':
      // With no action returned, the browser's default stands and copies the marked text.
      return hasMarkedText() ? undefined : () => context.onClipboardReady(context.onCopySelection());
    case 'x':
      return hasMarkedText() ? undefined : () => context.onClipboardReady(context.onCutSelection());
    case 'v':
      return context.onPasteClipboard;
    case 'd':
      return context.onCloneSelection;
    default:
      return undefined;
  }
}

function toolOf(
  letter: string,
  context: Pick<
    CanvasKeyContext<unknown>,
    'selectedNodeIds' | 'onFocusNode' | 'onFitToAll' | 'onSetActiveTool' | 'onAddNode'
  >,
): (() => void) | undefined {
  const [only, ...others] = context.selectedNodeIds;
  switch (letter) {
    case 'f':
      // Exactly one selected card is focused; with none or several, the view fits everything.
      return only !== undefined && others.length === 0 ? () => context.onFocusNode(only) : context.onFitToAll;
    case 'v':
      return () => context.onSetActiveTool('select');
    case 'h':
      return () => context.onSetActiveTool('pan');
    case 'n':
      // Where the callback is not given, this yields undefined and the key keeps its default.
      return context.onAddNode;
    default:
      return undefined;
  }
}

/** Keys pressed while nothing has the focus are the canvas's as well. */
export function belongsToCanvas(target: Element, container: HTMLElement): boolean {
  return container.contains(target) || target === document.body || target === document.documentElement;
}

/**
 * A bare caret or a selection of nothing but white space does not count as marked text.
 */
const hasMarkedText = (): boolean => {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && selection.toString().trim() !== '';
};
