// A copy of an element that looks the same without the page's styles, files and programs.
import { type AssetCache, inlineCssUrls, inlineSceneAsset } from './scene-asset-data.ts';
import { imageCanvas } from './texture-canvas.ts';

export const XHTML = 'http://www.w3.org/1999/xhtml';

export interface Cloning {
  document: Document;
  excluded: readonly Element[];
  assets: AssetCache;
}

const IGNORED = ['script', 'style', 'link', 'meta', 'base', 'head', 'title', 'noscript', 'template'];
const EMBEDDED_PAGES = ['iframe', 'frame', 'embed', 'object', 'fencedframe'];
/**
 * The style is written anew from the computed one, and srcset and sizes are settled by copying the
 * address in use. Namespaces are written by the serializer.
 */
const LEFT_OUT = /^(?:style|srcset|sizes|crossorigin|loading|is|on.*|xmlns(?::.*)?)$/i;
const ADDRESSES = ['src', 'poster', 'href', 'xlink:href'];

/**
 * Goes down the tree through copyChildren, which calls back here for each child element. The order
 * of the checks counts: an excluded iframe becomes an empty box, where one that is not excluded
 * stops the whole capture with an error. For elements that show nothing the answer is undefined,
 * and the caller leaves them out.
 */
export async function cloneForTexture(element: Element, cloning: Cloning): Promise<Element | undefined> {
  const name = element.localName;
  if (IGNORED.includes(name)) return undefined;
  if (cloning.excluded.includes(element)) return hiddenBox(element, cloning);
  if (EMBEDDED_PAGES.includes(name) || element.shadowRoot || name.includes('-')) {
    throw new Error('DOM 纹理不能读取嵌入页面或自定义 Shadow DOM 元素。');
  }
  // The pixels of a canvas or video are not in its markup, so an image with the current picture as
  // a data address takes its place.
  if (element instanceof HTMLCanvasElement || element instanceof HTMLVideoElement) {
    const image = cloning.document.createElementNS(XHTML, 'img');
    image.setAttribute('src', currentPicture(element));
    return styled(image, element, cloning);
  }
  // An image that is still loading is waited for; if it cannot be decoded, the whole clone fails.
  if (element instanceof HTMLImageElement && !element.complete) await element.decode();
  const clone = cloning.document.createElementNS(element.namespaceURI, name);
  await copyAttributes(element, clone, cloning.assets);
  // Only HTML elements other than images are asked for ::before and ::after; the rest have no
  // generated content.
  if (element instanceof HTMLElement && !(element instanceof HTMLImageElement)) {
    await copyChildren(element, clone, cloning, '::before', '::after');
  } else {
    await copyChildren(element, clone, cloning);
  }
  return styled(clone, element, cloning);
}

/**
 * Keeps the computed style, and with it the room in the layout, but has no children. The hiding
 * rules come after the copied ones and are important, so they win.
 */
async function hiddenBox(element: Element, cloning: Cloning): Promise<Element> {
  const box = cloning.document.createElementNS(element.namespaceURI, element.localName);
  await styled(box, element, cloning);
  const style = `${box.getAttribute('style')};visibility:hidden!important;opacity:0!important`;
  box.setAttribute('style', style);
  return box;
}

async function copyAttributes(element: Element, clone: Element, assets: AssetCache): Promise<void> {
  const isLink = element.localName === 'a' || element.localName === 'area';
  for (const { name, value, namespaceURI } of element.attributes) {
    if (LEFT_OUT.test(name)) continue;
    if (!ADDRESSES.includes(name)) {
      clone.setAttributeNS(namespaceURI, name, value);
    } else if (!isLink) {
      // With srcset left out, src has to name the candidate that the browser chose, which is
      // currentSrc. An address such as #shade points into the same document and stays as it is.
      const address = element instanceof HTMLImageElement && name === 'src' ? element.currentSrc : value;
      const written =
        address === '' || address.startsWith('#') ? address : await inlineSceneAsset(address, assets);
      clone.setAttributeNS(namespaceURI, name, written);
    }
  }
}

async function copyChildren(
  element: Element,
  clone: Element,
  cloning: Cloning,
  ...pseudo: string[]
): Promise<void> {
  // Without names of pseudo-elements the list is empty, and both before and after are undefined.
  const [before, after] = await Promise.all(pseudo.map((name) => pseudoElement(element, name, cloning)));
  if (before) clone.append(before);
  for (const child of element.childNodes) {
    if (child instanceof Text) clone.append(cloning.document.createTextNode(child.data));
    else if (child instanceof Element) {
      // One child after the other, so that the copies stand in the order of the originals.
      const copy = await cloneForTexture(child, cloning);
      if (copy) clone.append(copy);
    }
  }
  if (after) clone.append(after);
}

async function pseudoElement(element: Element, name: string, { document, assets }: Cloning) {
  const style = getComputedStyle(element, name);
  // Only content that is one quoted string makes a span; none, normal or a counter does not match.
  const written = /^"((?:[^"\\]|\\.)*)"$/.exec(style.content)?.[1];
  if (written === undefined) return undefined;
  const span = document.createElementNS(XHTML, 'span');
  span.setAttribute('style', await inlineCssUrls(styleText(style), assets));
  // Undoes the escapes of CSS: \41 B becomes AB, as the blank after a hex code belongs to the
  // code, and \" becomes a plain quote.
  span.textContent = written.replace(/\\(?:([\da-f]{1,6})\s?|(.))/gi, (_all, code, character) =>
    code ? String.fromCodePoint(Number.parseInt(code, 16)) : character,
  );
  return span;
}

/**
 * The computed values are written on the element itself, since no stylesheet of the page reaches
 * the picture.
 */
async function styled(clone: Element, element: Element, { assets }: Cloning): Promise<Element> {
  clone.setAttribute('style', await inlineCssUrls(styleText(getComputedStyle(element)), assets));
  return clone;
}

const styleText = (style: CSSStyleDeclaration): string =>
  [...style].map((name) => `${name}:${style.getPropertyValue(name)};`).join('');

function currentPicture(element: HTMLCanvasElement | HTMLVideoElement): string {
  if (element instanceof HTMLCanvasElement) return element.toDataURL();
  // A video without a frame yet measures 0 by 0; at least one pixel keeps the canvas valid.
  const { videoWidth, videoHeight } = element;
  const { canvas, context } = imageCanvas(
    Math.max(1, videoWidth),
    Math.max(1, videoHeight),
    '无法创建动效纹理画布。',
  );
  context.drawImage(element, 0, 0);
  const address = canvas.toDataURL();
  // Gives the pixels back at once instead of when the canvas is collected; the address is already
  // taken.
  canvas.width = 0;
  return address;
}
