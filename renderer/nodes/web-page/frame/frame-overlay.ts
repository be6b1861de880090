// What is drawn over a saved page: the box around the selected element, and buttons over players, whose own controls
// would swallow every press. It stands in a shadow tree, where the page's styles don't reach.
import type { WebPageFrameSelection } from '../frame-messages.ts';
import {
  type FrameContext,
  firstText,
  identify,
  isOwnPart,
  PLACE,
  type StyledElement,
} from './frame-context.ts';
import { canBeRecorded } from './recording.ts';

/**
 * Nothing in the overlay watches the page or the frame's state, so refresh has to be called after
 * a change of selection, mode, read-only state or layout.
 */
export interface FrameOverlay {
  readonly box: HTMLElement;
  refresh(): void;
}

export interface OverlayActions {
  /** A press on a corner of the box, or on a player. */
  startDrag(element: StyledElement, corner: string, event: PointerEvent): void;
  pick(element: Element): void;
}

const MODE = 'data-fbo-web-mode';
const CORNERS = ['nw', 'ne', 'sw', 'se'];
const LABEL_LENGTH = 120;

/**
 * The host covers the whole window but lets presses through; handles and buttons take them back
 * with pointer-events: auto. The [hidden] rule comes last, so that no display rule keeps a hidden
 * part visible.
 */
const OVERLAY_STYLE = `
  :host { all: initial !important; position: fixed !important; inset: 0 !important; z-index: 2147483647 !important;
    pointer-events: none !important; }
  div, button { position: fixed; box-sizing: border-box; margin: 0; padding: 0; }
  .box { border: 1.5px solid var(--selection); border-radius: 2px; }
  .box i { position: absolute; width: 11px; height: 11px; box-sizing: border-box; border-radius: 3px;
    background: var(--handle); border: 1.5px solid var(--border); pointer-events: auto; touch-action: none; }
  i[data-corner^="n"] { top: -6px } i[data-corner^="s"] { bottom: -6px }
  i[data-corner$="w"] { left: -6px } i[data-corner$="e"] { right: -6px }
  i[data-corner="nw"], i[data-corner="se"] { cursor: nwse-resize } i[data-corner="ne"], i[data-corner="sw"] { cursor: nesw-resize }
  button { background: none; border: 0; pointer-events: auto; touch-action: none; cursor: pointer; }
  button:focus-visible { outline: 2px solid var(--selection); }
  [hidden] { display: none; }
`;
/**
 * These cursors belong to the page's own elements, which the shadow tree's styles can't reach, so
 * they need a sheet in the page itself. The attribute that refresh sets on the root chooses
 * between them.
 */
const PAGE_STYLE = `
  :root[${MODE}="adjust"] body * { cursor: move !important; user-select: none !important; }
  :root[${MODE}="extract"] body :is(img, video, audio, canvas, a, button, svg) { cursor: copy !important; }
`;

export function createFrameOverlay(frame: FrameContext, actions: OverlayActions): FrameOverlay {
  const { config } = frame;
  const host = ownPart('div', 'overlay');
  const tree = host.attachShadow({ mode: 'closed' });
  const box = document.createElement('div');
  box.className = 'box';
  box.hidden = true;
  const handles = CORNERS.map((corner) => {
    const handle = document.createElement('i');
    handle.dataset.corner = corner;
    handle.addEventListener('pointerdown', (event) => {
      // The selection is read at the press, so the same four handles serve whichever element is
      // selected then.
      if (frame.selected) actions.startDrag(frame.selected, corner, event);
    });
    return handle;
  });
  box.append(...handles);
  // The colours are custom properties on the host. They inherit into the shadow tree, and "all:
  // initial" doesn't reset custom properties.
  host.style.setProperty('--selection', config.selection);
  host.style.setProperty('--handle', config.handle);
  host.style.setProperty('--border', config.handleBorder);
  tree.append(styleSheet(OVERLAY_STYLE), box);
  const pageStyle = ownPart('style', 'style');
  pageStyle.textContent = PAGE_STYLE;
  document.documentElement.append(pageStyle, host);

  // One button for each player, kept across refreshes so that its listeners and keyboard focus
  // survive.
  const buttons = new Map<Element, HTMLButtonElement>();

  function buttonOver(media: StyledElement): HTMLButtonElement {
    const button = document.createElement('button');
    button.type = 'button';
    button.setAttribute('aria-label', `选择网页 ${media.tagName.toLowerCase()} 元素`);
    // A function, because the mode and the read-only state can change long after the button was
    // made.
    const isActive = () => !frame.readOnly && frame.mode !== 'browse';
    button.addEventListener('pointerdown', (event) => {
      if (!isActive()) return;
      event.preventDefault();
      if (frame.mode === 'extract') getSelection()?.removeAllRanges();
      else actions.startDrag(media, '', event);
    });
    // In extract mode the press itself does nothing but clear the text selection; the pick waits
    // for the release.
    button.addEventListener('pointerup', () => {
      if (isActive() && frame.mode === 'extract') actions.pick(media);
    });
    button.addEventListener('click', ({ detail }) => {
      // A click from the keyboard has detail 0. One from a pointer counts from 1 and was already
      // picked at pointerup, so without this check it would be picked twice.
      if (detail === 0 && isActive() && frame.mode === 'extract') actions.pick(media);
    });
    buttons.set(media, button);
    tree.append(button);
    return button;
  }

  function refreshButtons(): void {
    const isOff = frame.readOnly || frame.mode === 'browse';
    // Buttons of players that have left the document go first; deleting from a Map while walking
    // it is allowed.
    for (const [media, button] of buttons) {
      if (media.isConnected) continue;
      button.remove();
      buttons.delete(media);
    }
    // While buttons are off, none are made for a page that has none yet. Existing ones still go
    // through the loop, which hides them.
    if (isOff && buttons.size === 0) return;
    for (const media of document.querySelectorAll<StyledElement>('audio, video')) {
      if (isOwnPart(media)) continue;
      const button = buttons.get(media) ?? buttonOver(media);
      const { width, height } = placeOver(button, media);
      // A player without a size, such as an audio element without controls, gets no visible
      // button.
      button.hidden = isOff || width === 0 || height === 0;
    }
  }

  return {
    box,
    refresh() {
      refreshButtons();
      const { selected, mode, readOnly } = frame;
      document.documentElement.setAttribute(MODE, mode);
      // A selected element that a script has taken out of the page stays in frame.selected, but it
      // is reported as no selection.
      const isShown = selected?.isConnected && mode !== 'browse' && !readOnly;
      box.hidden = !isShown;
      // In extract mode the box shows what is selected, but has no corners to drag.
      for (const handle of handles) handle.hidden = mode !== 'adjust';
      if (isShown) placeOver(box, selected);
      frame.tell({ type: 'selection', selection: isShown ? selectionOf(selected) : null });
    },
  };
}

/** The markup of the page as it is shown: without anything of ours but the ids of elements. */
export function shownMarkup(): string {
  // The work is done on a copy, so the live page keeps its marks and the overlay stays in place.
  // Cloning leaves the shadow tree out; the host and the page style go by their data-fbo-web-ui
  // mark.
  const copy = document.documentElement.cloneNode(true) as HTMLElement;
  for (const element of copy.querySelectorAll(`[${PLACE}]`)) element.removeAttribute(PLACE);
  for (const part of copy.querySelectorAll('[data-fbo-web-ui]')) part.remove();
  copy.removeAttribute(MODE);
  return `<!doctype html>\n${copy.outerHTML}`;
}

/**
 * The rect is where the element appears in the window, while style holds its untransformed size. A
 * computed rotate of "none" parses to NaN and becomes 0.
 */
function selectionOf(element: StyledElement): WebPageFrameSelection {
  const { x, y, width, height } = element.getBoundingClientRect();
  const computed = getComputedStyle(element);
  const label = firstText(
    element.getAttribute('alt'),
    element.getAttribute('title'),
    element.textContent,
    element.tagName,
  );
  return {
    ...identify(element),
    label: label.slice(0, LABEL_LENGTH),
    rect: { x, y, width, height },
    style: {
      ...layoutSize(element),
      rotate: Number.parseFloat(computed.rotate) || 0,
      opacity: Number.parseFloat(computed.opacity) || 0,
    },
    canCapture: true,
    canRecord: canBeRecorded(element),
  };
}

/** Without what turns or scales it. */
export function layoutSize(element: StyledElement): { width: number; height: number } {
  const box = element.getBoundingClientRect();
  // SVG elements have no offsetWidth, so they fall back to the rect. An HTML element of 200 by 100
  // turned by 90 degrees has a rect of 100 by 200, but still gives 200 by 100 here.
  const { offsetWidth = 0, offsetHeight = 0 } = element as Partial<HTMLElement>;
  return { width: offsetWidth || box.width, height: offsetHeight || box.height };
}

/**
 * The rect counts from the window's corner, as position: fixed does, so no scroll offset is added.
 * It is returned to spare callers a second measurement.
 */
function placeOver(part: HTMLElement, element: Element): DOMRect {
  const box = element.getBoundingClientRect();
  Object.assign(part.style, {
    left: `${box.x}px`,
    top: `${box.y}px`,
    width: `${box.width}px`,
    height: `${box.height}px`,
  });
  return box;
}

/**
 * The mark is what shownMarkup finds these parts by; a part added to the page without it would end
 * up in the saved markup.
 */
function ownPart<Name extends 'div' | 'style'>(name: Name, role: string): HTMLElementTagNameMap[Name] {
  const part = document.createElement(name);
  part.setAttribute('data-fbo-web-ui', role);
  return part;
}

function styleSheet(text: string): HTMLStyleElement {
  const style = document.createElement('style');
  style.textContent = text;
  return style;
}
