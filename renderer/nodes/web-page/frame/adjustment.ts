// Moves, resizes and restyles elements of a saved page, each change a step that can be taken back.
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { ADJUSTED, type WebPageAdjustment, type WebPageElementStyle } from '../frame-messages.ts';
import { elementById, type FrameContext, identify, placeOf, type StyledElement } from './frame-context.ts';
import { layoutSize } from './frame-overlay.ts';

/**
 * One entry of the history: the whole style attribute before and after a change, null where there
 * was none. The element is held by its id and looked up again when the step is replayed.
 */
interface Step {
  elementId: string;
  before: string | null;
  after: string | null;
}

/**
 * What a drag started from. Each move is worked out from these values and not from the move before
 * it, so rounding doesn't add up.
 */
interface Drag {
  element: StyledElement;
  pointerId: number;
  /**
   * Empty for a move. In a resize, "w" and "n" stand for the left and the top edge; without them
   * the right and the bottom edge follow the pointer.
   */
  corner: string;
  start: { x: number; y: number };
  size: Size;
  translation: [x: number, y: number];
  scale: { x: number; y: number };
  style: string | null;
}

export interface Adjustment {
  startDrag(element: StyledElement, corner: string, event: PointerEvent, box: HTMLElement): void;
  drag(event: PointerEvent): void;
  endDrag(event: PointerEvent): void;
  setStyle(style: unknown): void;
  resetStyle(): void;
  undo(): void;
  redo(): void;
}

const SMALLEST = 16;
/**
 * Its keys are also the full list of names that setStyle accepts, and the unit is put behind the
 * number.
 */
const RANGES: Readonly<Record<string, readonly [least: number, most: number, unit: string]>> = {
  width: [SMALLEST, 10_000, 'px'],
  height: [SMALLEST, 10_000, 'px'],
  rotate: [-360, 360, 'deg'],
  opacity: [0, 1, ''],
};

export function createAdjustment(frame: FrameContext): Adjustment {
  // Steps before the cursor are in effect, those from the cursor on can be redone.
  const steps: Step[] = [];
  let cursor = 0;
  // The style attribute before an element's first recorded change: null if it had none, no entry
  // if nothing was recorded.
  const firstStyles = new Map<string, string | null>();
  /** Also of elements that the page has put out of sight since. */
  const styles = new Map<string, WebPageAdjustment>();
  let current: Drag | null = null;

  // Sends the card the whole list of adjustments after a change, an undo or a redo. The style is
  // read from the element itself, so a change that was undone drops out without extra bookkeeping.
  function told(element: StyledElement): void {
    const { elementId } = identify(element);
    const style = adjustedStyle(element, firstStyles.get(elementId) ?? null);
    styles.set(elementId, { at: placeOf(element), elementId, style });
    // An element back at its first style has nothing to report, but its id must still reach the
    // card if something was taken out of it.
    const isKept = ({ elementId: id, style: own }: WebPageAdjustment) =>
      frame.taken.has(id) || Object.keys(own).length > 0;
    // Elements that were taken from but not adjusted go along with an empty style. Those already
    // in styles are skipped, so no id is sent twice.
    const taken = [...frame.taken]
      .filter(([id, at]) => at >= 0 && !styles.has(id))
      .map(([id, at]) => ({ at, elementId: id, style: {} }));
    frame.tell({ type: 'html-change', adjustments: [...taken, ...[...styles.values()].filter(isKept)] });
    frame.refresh();
    frame.tell({ type: 'history', history: { canUndo: cursor > 0, canRedo: cursor < steps.length } });
  }

  // Makes one step of a change that is already written to the element. A press without a move
  // leaves the attribute as it was, and so leaves no step.
  function record(element: StyledElement, before: string | null): void {
    const after = element.getAttribute('style');
    if (after === before) return;
    if (placeOf(element) < 0) {
      // It will be made anew, as the script makes it.
      restore(element, before);
      frame.refresh();
      frame.fail('这部分由网页的脚本生成，无法保存对它的调整。');
      return;
    }
    const { elementId } = identify(element);
    // Set once and before told reads it, so later changes are still compared with the page's own
    // style.
    if (!firstStyles.has(elementId)) firstStyles.set(elementId, before);
    // A new change drops what could be redone: with 5 steps and the cursor at 3, steps 3 and 4 go,
    // the new one takes index 3 and the cursor becomes 4.
    steps.splice(cursor, steps.length, { elementId, before, after });
    cursor = steps.length;
    told(element);
  }

  // Undo at the start asks for index -1 and redo at the end for one past the last; both find no
  // step and change nothing. The cursor also stays if the element is gone.
  function step(index: number, side: 'before' | 'after', next: number): void {
    const taken = steps[index];
    const element = taken && elementById(taken.elementId);
    if (!element) return;
    restore(element, taken[side]);
    // Must move before told, which derives canUndo and canRedo from it.
    cursor = next;
    frame.selected = element;
    told(element);
  }

  const isAdjusting = () => frame.mode === 'adjust' && !frame.readOnly;

  return {
    startDrag(element, corner, event, box) {
      if (!isAdjusting() || event.button !== 0) return;
      event.preventDefault();
      event.stopPropagation();
      // Without this the keys would still go to the canvas, and undo or delete something there.
      window.focus();
      frame.selected = element;
      identify(element);
      const size = layoutSize(element);
      const shown = element.getBoundingClientRect();
      current = {
        element,
        pointerId: event.pointerId,
        corner,
        size,
        start: { x: event.clientX, y: event.clientY },
        translation: translationOf(getComputedStyle(element).translate, size),
        scale: { x: shown.width / size.width || 1, y: shown.height / size.height || 1 },
        style: element.getAttribute('style'),
      };
      frame.refresh();
      box.setPointerCapture(event.pointerId);
    },

    drag(event) {
      // Without a drag this compares with undefined, which no pointer id equals.
      if (event.pointerId !== current?.pointerId) return;
      const { element, corner, start, size, scale } = current;
      let [x, y] = current.translation;
      // The pointer moves in shown pixels, the styles count in layout pixels: at a scale of 0.5, a
      // move of 10 becomes 20.
      const dx = (event.clientX - start.x) / scale.x;
      const dy = (event.clientY - start.y) / scale.y;
      if (corner === '') [x, y] = [x + dx, y + dy];
      else {
        // With dx at 30, an element 200 wide becomes 230 by its right edge and 170 by its left
        // one.
        const width = Math.max(SMALLEST, size.width + (corner.includes('w') ? -dx : dx));
        const height = Math.max(SMALLEST, size.height + (corner.includes('n') ? -dy : dy));
        // The opposite corner stays where it is.
        if (corner.includes('w')) x += size.width - width;
        // Uses the height after the lower limit: pulling the top of a 60 high element down by 100
        // leaves 16, so y grows by 44 and not by 100.
        if (corner.includes('n')) y += size.height - height;
        write(element, { 'box-sizing': 'border-box', width: `${width}px`, height: `${height}px` });
      }
      write(element, { ...asBlock(element), translate: `${x}px ${y}px` });
      frame.refresh();
    },

    // Also hears a cancelled pointer, which keeps what was written so far, just as a release does.
    endDrag(event) {
      if (event.pointerId !== current?.pointerId) return;
      const { element, style } = current;
      current = null;
      // The mode may have changed while the pointer was down; the element then gets back the style
      // from before the drag. Otherwise the whole drag becomes one step.
      if (isAdjusting()) record(element, style);
      else restore(element, style);
    },

    // All or nothing: one unknown name or one value out of range refuses the whole request before
    // anything is written.
    setStyle(style) {
      const { selected } = frame;
      if (!isAdjusting() || !selected) return;
      const isRecord = typeof style === 'object' && style !== null && !Array.isArray(style);
      const wanted = Object.entries(isRecord ? (style as Partial<WebPageElementStyle>) : {});
      if (wanted.length === 0 || wanted.some(([name]) => !Object.hasOwn(RANGES, name))) {
        return frame.fail('调整参数无效，未修改网页。');
      }
      // Number.isFinite converts nothing, so the text "50" is refused like NaN.
      const isInRange = ([name, value]: [string, unknown]) => {
        const [least, most] = RANGES[name]!;
        return Number.isFinite(value) && (value as number) >= least && (value as number) <= most;
      };
      if (!wanted.every(isInRange)) return frame.fail('宽高、旋转或透明度超出可用范围。');
      const before = selected.getAttribute('style');
      // A width of 300 becomes "300px", an opacity of 0.5 stays "0.5".
      const values = wanted.map(([name, value]) => [name, `${value}${RANGES[name]![2]}`]);
      write(selected, { 'box-sizing': 'border-box', ...asBlock(selected), ...Object.fromEntries(values) });
      record(selected, before);
    },

    resetStyle() {
      const { selected } = frame;
      if (!isAdjusting() || !selected) return;
      const first = firstStyles.get(identify(selected).elementId);
      // Only undefined means that nothing was recorded; null is a first style too, and restoring
      // it removes the attribute.
      if (first === undefined) return;
      const before = selected.getAttribute('style');
      restore(selected, first);
      // A reset is a step like others, so it can be undone.
      record(selected, before);
    },

    undo: () => step(cursor - 1, 'before', cursor - 1),
    redo: () => step(cursor, 'after', cursor + 1),
  };
}

/** In pixels, of what the browser computes: "none", "10px", "-50% calc(-50% + 8px)". */
export function translationOf(computed: string, { width, height }: Size): [x: number, y: number] {
  // A calc() is taken whole because it has spaces inside. "10px" leaves y empty, which counts as
  // 0.
  const [x = '', y = ''] = computed.match(/calc\([^)]*\)|\S+/g) ?? [];
  return [pixelsOf(x, width), pixelsOf(y, height)];
}

/**
 * Adds up the terms; "none" has none and gives 0. The minus of a subtraction is caught apart from
 * the sign of a number: calc(10% - 2px) of 60 is 6 - 2 = 4.
 */
function pixelsOf(length: string, whole: number): number {
  const terms = length.matchAll(/(- )?(-?[\d.]+(?:e-?\d+)?)(px|%)/g);
  return [...terms].reduce((sum, [, minus, amount, unit]) => {
    const pixels = Number(amount) * (unit === '%' ? whole / 100 : 1);
    return sum + (minus ? -pixels : pixels);
  }, 0);
}

/** What a person has changed: the page's scripts write into the same attribute, but not with this weight. */
function adjustedStyle(element: StyledElement, first: string | null): Record<string, string> {
  // The browser parses the first style here, so both sides are compared in the same notation.
  const before = document.createElement('div');
  restore(before, first);
  const written = ({ style }: StyledElement, name: string) =>
    style.getPropertyPriority(name) === 'important' ? style.getPropertyValue(name) : '';
  const values = ADJUSTED.map((name) => [name, written(element, name)] as const);
  return Object.fromEntries(
    values.filter(([name, value]) => value !== '' && value !== written(before, name)),
  );
}

/** An inline element takes no size. */
function asBlock(element: StyledElement): Record<string, string> {
  return getComputedStyle(element).display === 'inline' ? { display: 'inline-block' } : {};
}

/**
 * The weight lets a value win over the page's ordinary rules, and is also how adjustedStyle
 * recognises it.
 */
function write(element: StyledElement, values: Record<string, string>): void {
  for (const [name, value] of Object.entries(values)) element.style.setProperty(name, value, 'important');
}

function restore(element: Element, style: string | null): void {
  if (style === null) element.removeAttribute('style');
  else element.setAttribute('style', style);
}
