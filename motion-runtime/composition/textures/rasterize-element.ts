// Draws an element of the scene, with all that is in it, on a canvas.
import { cloneForTexture, XHTML } from './clone-for-texture.ts';
import { type AssetCache, inlineCssUrls } from './scene-asset-data.ts';

export interface Rasterizing {
  size: { width: number; height: number };
  region: { x: number; y: number; width: number; height: number };
  ratio: number;
  excluded: readonly Element[];
  assets: AssetCache;
  signal: AbortSignal;
}

const SVG = 'http://www.w3.org/2000/svg';

/** Where the element stands in its parent has no meaning in a picture of it alone. */
const PLACING = [
  'inset',
  'margin',
  'float',
  'transform',
  'translate',
  'rotate',
  'scale',
  'offset',
  'flex',
  'order',
  'align-self',
  'justify-self',
  'grid-area',
  'min-width',
  'min-height',
  'max-width',
  'max-height',
];

/**
 * The clone goes into a foreignObject of a separate SVG document, which is written out as text,
 * loaded as an image and drawn. The caller has already given the canvas its size in pixels.
 */
export async function rasterizeElement(
  element: Element,
  { size, region, ratio, excluded, assets, signal }: Rasterizing,
  context: CanvasRenderingContext2D,
): Promise<void> {
  const { width, height } = context.canvas;
  const picture = document.implementation.createDocument(SVG, 'svg');
  const root = picture.documentElement;
  root.setAttribute('width', `${width}`);
  root.setAttribute('height', `${height}`);
  // Counted back from the canvas, whose sides are whole pixels, so that the scale is exactly the
  // ratio: 201 pixels at ratio 2 show 100.5 units, even if the region is 100.4 wide.
  root.setAttribute('viewBox', `${region.x} ${region.y} ${width / ratio} ${height / ratio}`);

  // As large as the whole element, not the region; the viewBox does the cutting.
  const content = picture.createElementNS(SVG, 'foreignObject');
  content.setAttribute('width', `${size.width}`);
  content.setAttribute('height', `${size.height}`);
  const block = picture.createElementNS(XHTML, 'div');
  block.setAttribute('style', 'margin:0;display:flow-root;width:100%;height:100%;');

  const clone = await cloneForTexture(element, { document: picture, excluded, assets });
  // For an element that shows nothing, such as a script, the canvas stays empty.
  if (!clone) return;
  const reset = PLACING.map((name) => `${name}:initial!important;`).join('');
  const placed = `position:relative!important;box-sizing:border-box!important;width:${size.width}px!important;height:${size.height}px!important`;
  // Later and important rules win over the copied ones. The relative position keeps the element
  // the frame of reference for absolutely placed children, and border-box is needed because the
  // given size includes padding and border.
  clone.setAttribute('style', `${clone.getAttribute('style') ?? ''};${reset}${placed}`);

  const fonts = picture.createElementNS(XHTML, 'style');
  // An SVG image cannot use the fonts of the page, so their rules come along with the files
  // written into them.
  fonts.textContent = await inlineCssUrls(fontRules().join('\n'), assets);
  block.append(fonts, clone);
  content.append(block);
  root.append(content);

  const image = new Image();
  // From a blob's address the canvas could not be read any more.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`;
  await image.decode();
  // Decoding may outlast the frame, whose canvas is then no longer to be drawn on.
  signal.throwIfAborted();
  context.drawImage(image, 0, 0);
}

function fontRules(): string[] {
  const inRules = (rules: CSSRuleList): string[] =>
    [...rules].flatMap((rule) => {
      if (rule instanceof CSSFontFaceRule) return [rule.cssText];
      return 'cssRules' in rule ? inRules(rule.cssRules as CSSRuleList) : [];
    });
  return [...document.styleSheets].flatMap((sheet) => inRules(sheet.cssRules));
}
