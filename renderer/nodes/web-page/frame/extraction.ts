// Takes texts and media out of a saved page: what a person presses or marks becomes a candidate for a node.
import { MAX_MEDIA_ADDRESS, MAX_TEXT, type WebPageCandidate } from '../frame-messages.ts';
import {
  type FrameContext,
  firstText,
  identify,
  isOwnPart,
  pageElement,
  pageTitle,
} from './frame-context.ts';

type MediaKind = 'image' | 'audio' | 'video';

export interface Extraction {
  pick(target: Element): void;
  /** What is marked, else the element on which the press ended. */
  takeText(released: Element): void;
}

/**
 * Looked up from the pressed element outwards, so a press on a shape inside an svg finds the svg.
 */
const MEDIA = 'img, video, audio, source, canvas, svg, a';
const ENDINGS: readonly [MediaKind, RegExp][] = [
  ['audio', /\.(mp3|wav|m4a|ogg|aac|flac)$/i],
  ['video', /\.(mp4|webm|mov|m4v)$/i],
  ['image', /\.(png|jpe?g|webp|gif|avif|svg)$/i],
];

export function createExtraction(frame: FrameContext, captureElement: () => void): Extraction {
  // Must run before captureElement, which draws whatever is selected at that moment.
  const select = (element: Element) => {
    getSelection()?.removeAllRanges();
    frame.selected = pageElement(element);
    frame.refresh();
  };

  function pick(target: Element): void {
    // A button wins over a medium inside it: pressing its icon takes the whole button.
    const found = target.closest('button, [role="button"]') ?? target.closest(MEDIA) ?? target;
    // A source is not drawn itself, so the player around it is selected.
    const element = found instanceof HTMLSourceElement ? (found.closest('video, audio') ?? found) : found;
    if (!pageElement(element)) return;
    // A canvas is only selected here; no candidate is sent until a capture is asked for.
    if (element instanceof HTMLCanvasElement) return void select(element);
    const medium = mediumOf(element);
    // Text, an svg or a link to something other than media has no address to hand over, so a
    // picture of the element is taken.
    if (!medium) {
      select(element);
      return void captureElement();
    }
    getSelection()?.removeAllRanges();
    const { kind, address, type } = medium;
    const checked = checkedAddress(address, kind);
    // Text in place of a URL is the reason for the refusal. It comes before select, so the earlier
    // selection stays.
    if (typeof checked === 'string') return void frame.fail(checked);
    const isData = checked.protocol === 'data:';
    // What a data address says of itself counts more than the type in the markup.
    const mimeType = isData ? dataType(checked.href) : type;
    select(element);
    frame.tell({
      type: 'candidate',
      candidate: {
        ...identify(element),
        kind,
        ...(isData ? { dataUrl: checked.href } : { url: checked.href }),
        ...(mimeType && { mimeType }),
        title: firstText(
          element.getAttribute('alt'),
          element.getAttribute('title'),
          element.getAttribute('aria-label'),
          pageTitle('网页素材'),
        ),
        sourceUrl: frame.config.sourceUrl,
      },
    });
  }

  return {
    pick,
    takeText(released) {
      const marked = getSelection();
      const range = marked?.rangeCount ? marked.getRangeAt(0) : undefined;
      const raw = range && !range.collapsed ? range.toString() : '';
      const text = raw.trim();
      // Nothing marked, or only white space, makes this an ordinary press on the element.
      if (!range || text === '') return pick(released);
      if (text.length > MAX_TEXT) return frame.fail('所选文字超过 12,000 字，请缩小选择范围。');
      // A mark within one paragraph usually has a text node as its common ancestor, and only an
      // element can carry an id.
      const common = range.commonAncestorContainer;
      const container = common instanceof Element ? common : common.parentElement;
      if (!container || isOwnPart(container)) return;
      const candidate: WebPageCandidate = {
        ...identify(container),
        kind: 'text',
        text,
        textRange: rangeOf(container, range, raw, text),
        title: pageTitle('网页文字'),
        sourceUrl: frame.config.sourceUrl,
      };
      frame.tell({ type: 'candidate', candidate });
    },
  };
}

/** Counted in the text of the element, from the first letter that was taken. */
function rangeOf(container: Element, range: Range, raw: string, text: string) {
  const before = document.createRange();
  before.selectNodeContents(container);
  before.setEnd(range.startContainer, range.startOffset);
  // In "One two three" with " two " marked, 3 letters come before and 1 space is trimmed, so start
  // is 4 and end 7.
  const start = before.toString().length + raw.length - raw.trimStart().length;
  return { start, end: start + text.length };
}

/**
 * Undefined means that the element is no medium, and pick then falls back to a picture of it.
 */
function mediumOf(element: Element): { kind: MediaKind; address: string; type?: string } | undefined {
  if (element instanceof HTMLImageElement)
    return { kind: 'image', address: element.currentSrc || element.src };
  if (element instanceof HTMLMediaElement) {
    const source = element.querySelector('source');
    const kind = element instanceof HTMLVideoElement ? 'video' : 'audio';
    // currentSrc is empty until the browser has chosen a source, so the attribute and then the
    // first source element stand in.
    const address = element.currentSrc || element.getAttribute('src') || source?.src || '';
    return { kind, address, type: source?.type };
  }
  if (!(element instanceof HTMLAnchorElement)) return undefined;
  // Only the path is tested, so a query behind "song.mp3" doesn't hide the ending.
  const path = URL.parse(element.href)?.pathname ?? '';
  // A type given on the link goes before the ending of its address.
  const named = /^(audio|video|image)\//i.exec(element.type)?.[1]?.toLowerCase() as MediaKind | undefined;
  const kind = named ?? ENDINGS.find(([, ending]) => ending.test(path))?.[0];
  return kind && { kind, address: element.href, type: element.type };
}

/** The address, or why nothing can be taken from it. */
function checkedAddress(address: string, kind: MediaKind): URL | string {
  // Must come first: resolved against the base, an empty address would become that of the page
  // itself.
  if (address === '') return '这个媒体元素还没有可导入的地址。';
  const url = URL.parse(address, document.baseURI);
  if (!url) return '素材地址无效，未提取。';
  if (url.protocol === 'blob:') return '此素材使用临时地址，请先另存文件再导入。';
  const isAllowed = ['https:', 'http:', 'data:'].includes(url.protocol) && !url.username && !url.password;
  if (!isAllowed) return '仅支持公开网页地址或页面内嵌媒体。';
  if (url.href.length > MAX_MEDIA_ADDRESS) return '内嵌素材过大，请先另存文件再导入。';
  // A data address states its own type, which must fit the element: "image/png" in a video is
  // refused, and so is one without a type.
  const isOther = url.protocol === 'data:' && !dataType(url.href).startsWith(`${kind}/`);
  return isOther ? '内嵌素材类型与所选元素不一致。' : url;
}

const dataType = (address: string): string => /^data:([^;,]{0,200})/i.exec(address)?.[1]?.toLowerCase() ?? '';
