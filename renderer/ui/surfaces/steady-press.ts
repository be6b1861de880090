interface Press {
  target: Element;
  /** Where it was then. */
  box: DOMRect;
}

/** A field hands in its form. */
const PRESSED_BY_ENTER = 'button, a, summary, input';

/**
 * A press counts once, and for what it began on. Leaving a field may lay out the page anew between press and release; without
 * this the click would go to whatever lies behind, and nothing would happen.
 */
export function keepPressesSteady(page: Pick<Window, 'addEventListener'>): void {
  let press: Press | null = null;
  const begin = ({ target }: Event) => {
    press = target instanceof Element ? { target, box: target.getBoundingClientRect() } : null;
  };
  const drop = () => {
    press = null;
  };
  const onClick = (event: MouseEvent) => {
    const begun = press;
    press = null;
    if (!begun || !hasMovedAway(begun, event)) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    begun.target.dispatchEvent(new PointerEvent('click', event));
  };
  page.addEventListener('pointerdown', begin, true);
  page.addEventListener('keydown', (event) => isHeldEnter(event) && event.preventDefault(), true);
  // Who drags something knows where it goes.
  page.addEventListener('gotpointercapture', drop, true);
  page.addEventListener('click', onClick, true);
}

/** Held a little too long, the key would press its button again and again, or what has the focus after that. */
export const isHeldEnter = ({ key, repeat, target }: KeyboardEvent): boolean =>
  repeat && key === 'Enter' && (target as Partial<Element> | null)?.matches?.(PRESSED_BY_ENTER) === true;

/** From under a pointer that stayed in its place. What was taken off the page or put out of use is not pressed. */
export function hasMovedAway(
  { target, box }: Press,
  released: Pick<MouseEvent, 'target' | 'clientX' | 'clientY'>,
): boolean {
  if (target.contains(released.target as Element) || !target.isConnected || target.closest('[inert]')) {
    return false;
  }
  return isIn(box, released) && !isIn(target.getBoundingClientRect(), released);
}

const isIn = (box: DOMRect, { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>): boolean =>
  clientX >= box.left && clientX < box.right && clientY >= box.top && clientY < box.bottom;
