import { FOCUSABLE_SELECTOR, focusQuietly } from '../../ui/surfaces/focus.ts';
import { rovingTarget } from '../../ui/surfaces/roving.ts';

/** Keys of a plain menu of buttons: Escape closes it, arrows, Home and End move among its buttons. */
export function handleButtonMenuKeys(event: KeyboardEvent, menu: Element, close: () => void): void {
  const buttons = [...menu.querySelectorAll<HTMLButtonElement>('button:not(:disabled)')].filter(isVisible);
  const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
  const target = rovingTarget(event.key, at, buttons.length);
  if (event.key === 'Escape') close();
  else if (target !== undefined) focusQuietly(buttons[target]);
  else return;
  event.preventDefault();
  event.stopPropagation();
}

/** Shift+Tab into the chat composer starts at the end of its footer. Answers whether it took the key. */
export function focusComposerFooter(event: KeyboardEvent, footer: Element): boolean {
  if (event.key !== 'Tab' || !event.shiftKey) return false;
  const last = [...footer.querySelectorAll(FOCUSABLE_SELECTOR)].findLast(
    (control) => isVisible(control) && !control.closest('[data-surface], [popover]'),
  );
  if (!last) return false;
  event.preventDefault();
  focusQuietly(last);
  return true;
}

function isVisible(element: Element): boolean {
  return element.checkVisibility({ visibilityProperty: true });
}
