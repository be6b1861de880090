// The only part of the program that runs within a saved page. It hears its card, and shows and changes the page for it.
import type { WebPageBridgeConfig } from '../frame-document.ts';
import { MAX_REQUEST_ID, type WebPageHostMessage, type WebPageMode } from '../frame-messages.ts';
import { createAdjustment } from './adjustment.ts';
import { captureSelected } from './capture.ts';
import { createExtraction } from './extraction.ts';
import {
  elementById,
  type FrameContext,
  isOwnPart,
  pageElement,
  placeOf,
  type RenderElementImage,
} from './frame-context.ts';
import { createFrameOverlay, shownMarkup } from './frame-overlay.ts';
import { createPagePictures } from './page-pictures.ts';
import { createRecording } from './recording.ts';

export { renderElementImage } from './element-image.ts';

const MODES: readonly WebPageMode[] = ['browse', 'adjust', 'extract'];
/**
 * Pointer travel in pixels beyond which a press counts as marking text.
 */
const DRAG_DISTANCE = 4;
const REPEATED_PRESS_MS = 300;
const MEDIA = 'img, video, audio, source, a, canvas';

/**
 * Wires the parts together around one shared context. The functions of the context name pictures
 * and overlay, which are only created further down, so nothing may call them before that.
 */
export function startWebPageBridge(
  config: WebPageBridgeConfig,
  renderElementImage: RenderElementImage,
): void {
  const card = window.parent;
  const frame: FrameContext = {
    config,
    renderElementImage,
    readPicture: (address) => pictures.read(address),
    mode: 'browse',
    readOnly: false,
    selected: null,
    // The frame has no origin, and the card may have none that can be named.
    taken: new Map(),
    tell(message) {
      // Candidates from captures and from extraction both pass through here. The place is noted
      // before the message leaves, so the next html-change can carry the id.
      if (message.type === 'candidate') {
        const { elementId } = message.candidate;
        const element = elementById(elementId);
        if (element) frame.taken.set(elementId, placeOf(element));
      }
      card.postMessage({ source: 'fbo-web-frame', channel: config.channel, ...message }, '*');
    },
    fail: (message) => frame.tell({ type: 'error', message }),
    refresh: () => overlay.refresh(),
  };
  const pictures = createPagePictures(frame);
  const adjustment = createAdjustment(frame);
  const recording = createRecording(frame);
  const extraction = createExtraction(frame, () => void captureSelected(frame));
  const overlay = createFrameOverlay(frame, {
    startDrag: (element, corner, event) => adjustment.startDrag(element, corner, event, overlay.box),
    pick: extraction.pick,
  });

  // Read only overrules the wanted mode and forces browsing; an unknown mode changes nothing at
  // all.
  function setMode(mode: WebPageMode, readOnly: boolean): void {
    if (!MODES.includes(mode)) return;
    // Stands before frame.readOnly is overwritten, so marked text is cleared on entering read only
    // and on leaving it.
    if (readOnly || frame.readOnly) getSelection()?.removeAllRanges();
    if (readOnly) recording.cancel();
    frame.readOnly = readOnly;
    frame.mode = readOnly ? 'browse' : mode;
    // A capture that is still being drawn compares its element with this one, and gives up when it
    // finds another.
    frame.selected = null;
    frame.refresh();
  }

  const commands: Readonly<Record<string, () => void>> = {
    'capture-frame': () => requestAnimationFrame(() => void captureSelected(frame)),
    'start-recording': recording.start,
    'stop-recording': recording.stop,
    'reset-style': adjustment.resetStyle,
    undo: adjustment.undo,
    redo: adjustment.redo,
  };

  // The order decides what works in read only: the mode, the snapshot and the pictures come before
  // the check, everything else after it. Were set-mode behind it, read only could not be left
  // again.
  function receive(message: WebPageHostMessage): void {
    const { type } = message;
    if (type === 'set-mode') setMode(message.mode, message.readOnly === true);
    else if (type === 'read-html') {
      const { requestId } = message;
      // The id goes back with the answer, so a malformed one is dropped without a reply.
      if (typeof requestId !== 'string' || requestId.length > MAX_REQUEST_ID) return;
      frame.tell({ type: 'html-snapshot', requestId, html: shownMarkup() });
    } else if (type === 'picture') pictures.hear(message.requestId, message.dataUrl);
    else if (frame.readOnly) return;
    else if (type === 'set-style') adjustment.setStyle(message.style);
    else if (Object.hasOwn(commands, type)) commands[type]!();
  }

  window.addEventListener('message', ({ source, data }) => {
    // The page's own scripts can post to this window too, with any data, even null. Only the
    // parent window with the right source name and channel is heard.
    const isFromCard = source === card && data?.source === 'fbo-web-host' && data.channel === config.channel;
    if (isFromCard) receive(data);
  });

  const isActive = (mode: WebPageMode) => frame.mode === mode && !frame.readOnly;
  // Capturing on the window comes before the handlers on the page's elements. Passive is switched
  // off by name because browsers may treat wheel listeners on a window as passive, and
  // preventDefault would then do nothing.
  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    hear: (event: WindowEventMap[Name]) => void,
    capture = true,
  ) => window.addEventListener(name, hear, { capture, passive: false });

  let press = { x: 0, y: 0 };
  let taking: ReturnType<typeof setTimeout> | undefined;
  listen('pointerdown', (event) => {
    frame.tell({ type: 'interaction' });
    press = event;
    // A second press cancels the taking that the first one planned, so a double click yields one
    // candidate and not two.
    clearTimeout(taking);
    const target = event.target as Element;
    if (isOwnPart(target)) return;
    if (isActive('adjust') && event.button === 0) {
      const element = pageElement(target);
      // An empty corner means a move. The body, or the page as a whole, is no page element, and a
      // press there clears the selection.
      if (element) adjustment.startDrag(element, '', event, overlay.box);
      else {
        frame.selected = null;
        frame.refresh();
      }
    } else if (isActive('extract') && target.closest(MEDIA)) {
      // takeText prefers marked text to the pressed element, so an older mark would be taken in
      // place of this medium.
      getSelection()?.removeAllRanges();
      if (target.closest('video, audio')) event.preventDefault();
    }
  });
  listen('pointermove', adjustment.drag);
  listen('pointerup', (event) => {
    // Comes before the checks below, so a drag ends in whatever mode the frame is by now, and also
    // over the bridge's own parts.
    adjustment.endDrag(event);
    const target = event.target as Element;
    if (!isActive('extract') || event.button !== 0 || isOwnPart(target)) return;
    // The page settles its own selection first, and a second press marks a word, a third one a paragraph.
    const isDrag = Math.hypot(event.clientX - press.x, event.clientY - press.y) > DRAG_DISTANCE;
    // From (10, 10) to (13, 14) is a distance of 5, a drag, and is taken at once; a plain press on
    // text waits 300 ms. Even a wait of 0 lets the current event finish first.
    const wait = isDrag || target.closest(MEDIA) ? 0 : REPEATED_PRESS_MS;
    // The mode is asked again, as it may change during the wait.
    taking = setTimeout(() => isActive('extract') && extraction.takeText(target), wait);
  });
  listen('pointercancel', adjustment.endDrag);
  // A native drag of an image or a link would cancel the pointer and cut the adjustment short.
  listen('dragstart', (event) => {
    if (frame.mode !== 'browse') event.preventDefault();
  });
  listen('click', (event) => {
    if (frame.mode === 'browse' || isOwnPart(event.target as Element)) return;
    event.preventDefault();
    // Stopped on the way down, the click reaches neither the page's elements nor stayInPage.
    event.stopPropagation();
  });
  // Heard on the way up, after the page's elements, so a click that they have cancelled is left
  // alone.
  listen('click', stayInPage, false);
  listen('wheel', (event) => {
    // The browser would make the whole workspace larger.
    if (event.ctrlKey || event.metaKey) event.preventDefault();
  });
  listen('keydown', (event) => {
    // With shift held the key arrives as "Z", hence the lower case.
    const isUndo = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'z';
    if (!isUndo || !isActive('adjust')) return;
    event.preventDefault();
    if (event.shiftKey) adjustment.redo();
    else adjustment.undo();
  });

  let isWaiting = false;
  // However many events arrive before the next animation frame, they share one refresh.
  const follow = () => {
    if (isWaiting || frame.mode === 'browse') return;
    isWaiting = true;
    requestAnimationFrame(() => {
      isWaiting = false;
      frame.refresh();
    });
  };
  // Scroll events of inner boxes don't bubble, but the capture phase brings them here as well.
  listen('scroll', follow);
  listen('resize', follow);
  // The page can change its height without a scroll or a resize of the window, for instance when
  // an image loads late.
  new ResizeObserver(follow).observe(document.documentElement);
  // Sent last, so that whatever the card answers finds the listeners in place.
  frame.tell({ type: 'ready' });
}

/** A link to another page would leave an empty frame behind; one to a place in this page works as ever. */
function stayInPage(event: MouseEvent): void {
  const link = event.defaultPrevented ? null : (event.target as Element).closest?.('a[href], area[href]');
  if (!(link instanceof HTMLAnchorElement || link instanceof HTMLAreaElement)) return;
  event.preventDefault();
  const [page, place] = link.href.split('#');
  // A link without a place, or with a bare "#", ends here, as does one to another page; the click
  // is already cancelled by then.
  if (!place || page !== document.baseURI.split('#', 1)[0]) return;
  // The address holds escapes where the id holds plain characters: "a%20b" looks for "a b".
  document.getElementById(decodeURIComponent(place))?.scrollIntoView();
}
