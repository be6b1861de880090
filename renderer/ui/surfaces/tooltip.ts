/*
 * Shows one shared tooltip element for the whole document, driven by listeners for pointer, focus,
 * scroll and keys. An event's target is followed up to the nearest element with a useful label;
 * the label is then written, measured while hidden, placed and made visible. Module variables hold
 * the current host, the host of a one-shot label and the one whose label follows the pointer. Each
 * new label first hides the last, which resets that state except for the one-shot host.
 */
import { readCssDuration } from './motion.ts';
import './tooltip.css';
import { pointerPosition, type Size, tooltipPosition, tooltipSide } from './tooltip-placement.ts';

const ENTER_MS = 500;
const TEXT_ENTRY = [
  'textarea',
  'input:not([type])',
  ...['text', 'search', 'email', 'url', 'password', 'number', 'tel'].map((type) => `input[type="${type}"]`),
  '[role="textbox"]',
  '[contenteditable]:not([contenteditable="false"])',
].join(',');

/** The page has one tooltip: its element, whom it speaks for, and the titles taken over so far. */
const titles = new WeakMap<Element, string>();
let tooltip: HTMLElement | undefined;
let host: Element | null = null;
/**
 * Outlives the label itself, so that a one-shot label does not start again while the pointer stays
 * on its element.
 */
let oneShotHost: Element | null = null;
/**
 * The size is kept from the first measurement, so that pointer moves need no new layout.
 */
let following: { host: Element; size: Size } | null = null;
let hideTimer = 0;
let installed = false;

/** Takes over the `title` of an element, so that the browser shows no label of its own. */
export function captureTitleTooltip(element: unknown): void {
  if (!(element instanceof Element)) return;
  const title = element.getAttribute('title');
  // No attribute at all means that the title was withdrawn, so its stored text goes too.
  if (title === null) {
    titles.delete(element);
    return;
  }
  // An element already taken over has an empty title and ends here with its stored text untouched.
  if (!title.trim()) return;
  titles.set(element, title);
  const isControl = element.matches('button, a, input, [role="button"]');
  const isNamed = element.hasAttribute('aria-label') || element.hasAttribute('aria-labelledby');
  // An icon button may have had its title as its only name, which would be lost when the title is
  // emptied.
  if (isControl && !isNamed && !element.textContent?.trim()) element.setAttribute('aria-label', title);
  // Emptied, not removed: a missing title would make the next call forget the text.
  element.setAttribute('title', '');
}

export function placeTooltip(element: Element, size: Size) {
  const boundary = element.closest('[data-tooltip-boundary], [role="toolbar"]');
  const surface = element.closest('[role="menu"], [role="dialog"], [role="alertdialog"]');
  // A toolbar around a whole dialog says nothing about the controls inside it.
  const counts = boundary && (!surface || surface.contains(boundary)) ? boundary : null;
  // A valid side on the boundary wins over the element's own; with neither, tooltipPosition starts
  // at the top.
  const side =
    tooltipSide(counts?.getAttribute('data-tooltip-boundary')) ??
    tooltipSide(element.getAttribute('data-tooltip-side'));
  const box = element.getBoundingClientRect();
  return tooltipPosition(box, counts?.getBoundingClientRect() ?? box, size, viewport(), side);
}

export function showTooltip(text: string, element: Element, pointer?: PointerEvent): void {
  hideTooltip();
  const label = tooltipElement();
  const once = pointer !== undefined && element.getAttribute('data-tooltip-cycle') === 'once';
  label.toggleAttribute('data-once', once);
  copyAccent(element, label);
  label.textContent = text;
  label.dataset.visible = 'false';
  // Measured in the corner, after the text is set, so that the place of the previous label has no
  // part in the size.
  moveTo(label, { left: 0, top: 0 });
  const size = { width: label.offsetWidth, height: label.offsetHeight };
  host = element;
  const atPointer =
    pointer && (element.getAttribute('data-tooltip-anchor') === 'cursor' || element.matches(TEXT_ENTRY));
  const place = atPointer
    ? pointerPosition(pointer.clientX, pointer.clientY, size, viewport())
    : placeTooltip(element, size);
  // The host stays set although nothing is shown, so moving about within it does not try again.
  if (!place) return;
  if (atPointer && !once) following = { host: element, size };
  moveTo(label, place);
  label.dataset.visible = 'true';
  if (!once) return;
  oneShotHost = element;
  const shown = readCssDuration(document.documentElement, '--motion-tooltip-enter', ENTER_MS);
  // The one-shot label hides itself after this time, even if the pointer stays.
  hideTimer = window.setTimeout(hideTooltip, shown);
}

export function hideTooltip(): void {
  // Otherwise the timer of an earlier one-shot label could hide the next one.
  window.clearTimeout(hideTimer);
  host = null;
  following = null;
  if (tooltip) tooltip.dataset.visible = 'false';
}

/** One tooltip for the whole page, in place of the browser's own. */
export function installTooltipListeners(): void {
  if (installed || typeof document === 'undefined') return;
  installed = true;
  // Capturing also catches events that do not bubble, such as the scroll of an inner container.
  const on = <K extends keyof DocumentEventMap>(type: K, handler: (event: DocumentEventMap[K]) => void) =>
    document.addEventListener(type, handler, { capture: true, passive: true });

  on('pointerover', (event) => {
    if (event.pointerType === 'touch') return;
    const found = tooltipHost(event.target);
    // Moving between children of the same host fires this event again, and the label must not
    // restart.
    if (found && found.element !== host && found.element !== oneShotHost) {
      showTooltip(found.text, found.element, event);
    }
  });
  on('pointermove', (event) => {
    if (event.pointerType === 'touch' || !following || !tooltip) return;
    if (!(event.target instanceof Node) || !following.host.contains(event.target)) return;
    moveTo(tooltip, pointerPosition(event.clientX, event.clientY, following.size, viewport()));
  });
  on('pointerout', (event) => {
    // Its text may have changed meanwhile, so that it would get no label now.
    const isLeft = (element: Element | null) =>
      element?.contains(event.target as Node) && !element.contains(event.relatedTarget as Node | null);
    // Crossing to a child is no leaving. Out of the window there is no related target, and
    // `contains(null)` is false, so that counts as leaving.
    if (isLeft(oneShotHost)) oneShotHost = null;
    if (isLeft(host)) hideTooltip();
  });
  on('focusin', (event) => {
    if (!(event.target instanceof Element) || !event.target.matches(':focus-visible')) return;
    const found = tooltipHost(event.target);
    if (!found) return;
    // After a press, focus does not bring a one-shot label back; reaching the element by Tab does.
    const byKeyboard = document.documentElement.classList.contains('tab-focus');
    if (found.element !== oneShotHost || byKeyboard) showTooltip(found.text, found.element);
  });
  on('focusout', (event) => {
    if (tooltipHost(event.target)) hideTooltip();
  });
  // Tab hides the old label on keydown, before the focus moves and focusin can show the next one.
  for (const type of ['pointerdown', 'scroll', 'keydown'] as const) on(type, hideTooltip);
  // Whether the user goes through the page by keyboard now.
  on('keydown', (event) => {
    if (event.key === 'Tab') document.documentElement.classList.add('tab-focus');
  });
  on('pointerdown', () => document.documentElement.classList.remove('tab-focus'));
  window.addEventListener('blur', () => {
    oneShotHost = null;
    hideTooltip();
  });
}

/** The nearest element with a label. Titles are taken over here, when first needed. */
function tooltipHost(target: EventTarget | null): { element: Element; text: string } | null {
  // A page within the page is called something for those who don't see it; its label would cover it.
  let element = target instanceof Element && !target.matches('iframe') ? target : null;
  for (; element; element = element.parentElement) {
    // An empty title was taken over before; a text set since then replaces the stored one.
    if (element.getAttribute('title') !== '') captureTitleTooltip(element);
    const text = titles.get(element) ?? element.getAttribute('data-hover-label');
    // An element whose label adds nothing is passed over, and the search goes on with its parent.
    if (text?.trim() && saysMore(element, text)) return { element, text };
  }
  return null;
}

/** A label that repeats what can be read anyway only covers its neighbours. */
function saysMore(element: Element, text: string): boolean {
  // "Save" on a button that reads "Save file" is not shown, unless the text is cut off.
  if (!element.textContent?.includes(text.trim())) return true;
  // Looks for overflow in the element and its direct children, no deeper.
  return [element, ...element.children].some(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth);
}

function tooltipElement(): HTMLElement {
  // Made on first use, and again if something has taken it off the page.
  if (tooltip?.isConnected) return tooltip;
  tooltip = document.createElement('div');
  tooltip.className = 'page-tooltip';
  tooltip.setAttribute('role', 'tooltip');
  document.body.append(tooltip);
  return tooltip;
}

function copyAccent(element: Element, label: HTMLElement): void {
  const themed = '.shell-root[data-accent-theme]';
  // The tooltip hangs on the body, outside the themed root, so the accent colours are copied each
  // time it is shown.
  const root = element.closest(themed) ?? document.querySelector(themed) ?? element;
  const style = getComputedStyle(root);
  label.style.setProperty('--tooltip-accent', style.getPropertyValue('--brand-accent'));
  label.style.setProperty('--tooltip-foreground', style.getPropertyValue('--brand-accent-foreground'));
}

function moveTo(label: HTMLElement, place: { left: number; top: number }): void {
  label.style.left = `${place.left}px`;
  label.style.top = `${place.top}px`;
}

function viewport(): Size {
  return { width: window.innerWidth, height: window.innerHeight };
}
