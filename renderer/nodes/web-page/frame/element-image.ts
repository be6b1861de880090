// Draws an element of a page as a picture: a copy with its looks written out goes through an SVG onto a canvas.
import { PLACE, type ReadPicture, type StyledElement } from './frame-context.ts';

const MAX_ELEMENTS = 1500;
const MAX_SIDE = 4096;
const MAX_ADDRESS = 2_000_000;
const XHTML = 'http://www.w3.org/1999/xhtml';
/** The picture begins where the element does. */
const IN_PLACE = { margin: '0', translate: 'none', position: 'relative', inset: 'auto' };
const NOT_DRAWN = [HTMLScriptElement, HTMLStyleElement, HTMLSourceElement];
const OUTSIDE = /url\(["']?(https?:[^"')]+)["']?\)/g;

export async function renderElementImage(element: Element, readPicture: ReadPicture): Promise<string> {
  const { width, height } = element.getBoundingClientRect();
  if (width < 1 || height < 1) throw new Error('所选元素没有可见画面，未生成截帧。');
  if (element.querySelectorAll('*').length > MAX_ELEMENTS) {
    throw new Error('所选元素内容过多，请选择较小的部分。');
  }
  const copy = element.cloneNode(true) as StyledElement;
  const plain = createPlainLooks();
  try {
    await writeLooks(element as StyledElement, copy, { plain: plain.of, readPicture });
  } finally {
    plain.release();
  }
  for (const [name, value] of Object.entries(IN_PLACE)) copy.style.setProperty(name, value);
  const holder = document.createElementNS(XHTML, 'div');
  holder.append(copy);
  const markup = new XMLSerializer().serializeToString(holder);
  const image = new Image();
  const size = `width="${width}" height="${height}"`;
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><foreignObject width="100%" height="100%">${markup}</foreignObject></svg>`;
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawing)}`;
  await image.decode();
  const ground = coloursBehind(element);
  for (const wanted of [2, 1, 0.5]) {
    const scale = Math.min(wanted, MAX_SIDE / width, MAX_SIDE / height);
    const address = drawn(image, Math.ceil(width * scale), Math.ceil(height * scale), ground);
    if (address.length <= MAX_ADDRESS || wanted === 0.5) return address;
  }
  return '';
}

/** From the bottom up: most elements have no ground of their own, and their text may not show on another one. */
function coloursBehind(element: Element): string[] {
  const colours: string[] = [];
  for (let around = element.parentElement; around; around = around.parentElement) {
    colours.unshift(getComputedStyle(around).backgroundColor);
  }
  return ['white', ...colours];
}

function drawn(image: HTMLImageElement, width: number, height: number, ground: readonly string[]): string {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d')!;
  for (const colour of ground) {
    context.fillStyle = colour;
    context.fillRect(0, 0, width, height);
  }
  context.drawImage(image, 0, 0, width, height);
  return canvas.toDataURL('image/png');
}

/** How a browser draws an element that no page has styled, by its name. */
type PlainLooks = (name: string) => ReadonlyMap<string, string>;

/** The SVG knows none of the page's style sheets, and loads nothing. */
async function writeLooks(
  original: StyledElement,
  copy: StyledElement,
  using: { plain: PlainLooks; readPicture: ReadPicture },
  around?: CSSStyleDeclaration,
): Promise<void> {
  const looks = getComputedStyle(original);
  const usual = using.plain(original.tagName);
  const written: string[] = [];
  for (const name of looks) {
    const value = looks.getPropertyValue(name);
    const goesWithoutSaying = value === usual.get(name) && value === around?.getPropertyValue(name);
    if (!goesWithoutSaying) written.push(`${name}:${value}`);
  }
  const style = await withEmbeddedPictures(written.join(';'), using.readPicture);
  copy.setAttribute('style', style);
  copy.removeAttribute('data-fbo-element-id');
  copy.removeAttribute(PLACE);
  if (original instanceof HTMLImageElement) {
    copy.removeAttribute('srcset');
    copy.removeAttribute('loading');
    copy.setAttribute('src', await embedded(original.currentSrc || original.src, using.readPicture));
  }
  if (original instanceof HTMLCanvasElement) {
    const picture = document.createElement('img');
    picture.src = original.toDataURL();
    picture.setAttribute('style', style);
    copy.replaceWith(picture);
    return;
  }
  if (original instanceof HTMLInputElement) copy.setAttribute('value', original.value);
  const parts = [...copy.children];
  for (const [index, child] of [...original.children].entries()) {
    const part = parts[index] as StyledElement;
    if (NOT_DRAWN.some((kind) => child instanceof kind)) part.remove();
    else await writeLooks(child as StyledElement, part, using, looks);
  }
}

async function withEmbeddedPictures(style: string, readPicture: ReadPicture): Promise<string> {
  let complete = style;
  for (const [written, address = ''] of style.matchAll(OUTSIDE)) {
    const loaded = await embedded(address, readPicture);
    complete = complete.replaceAll(written, loaded === '' ? 'none' : `url("${loaded}")`);
  }
  return complete;
}

/** In a shadow tree, where only the browser's own styles reach. */
function createPlainLooks(): { of: PlainLooks; release(): void } {
  const host = document.createElement('div');
  host.style.cssText = 'all: initial !important; position: fixed !important; visibility: hidden !important';
  const tree = host.attachShadow({ mode: 'closed' });
  document.documentElement.append(host);
  const known = new Map<string, ReadonlyMap<string, string>>();
  return {
    of(name) {
      let looks = known.get(name);
      if (!looks) {
        const element = document.createElement(name);
        tree.append(element);
        const computed = getComputedStyle(element);
        looks = new Map(Array.from(computed, (property) => [property, computed.getPropertyValue(property)]));
        known.set(name, looks);
      }
      return looks;
    },
    release: () => host.remove(),
  };
}

/** What the page shows is never left out in silence. */
async function embedded(address: string, readPicture: ReadPicture): Promise<string> {
  const read = await readPicture(address);
  if (read === '' && address !== '' && (await isShown(address))) {
    throw new Error('所选部分的图片无法读取，未生成图像。');
  }
  return read;
}

async function isShown(address: string): Promise<boolean> {
  const image = new Image();
  image.src = address;
  return image.decode().then(
    () => true,
    () => false,
  );
}
