// A card drawn as a picture, with the measures of the live one.

import { mediaKindOf, nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import { largestPicture, mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import type { ReadableContent } from '../../../config/canvas-model/kinds/node-kind.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { runsRightToLeft } from '../../../config/canvas-model/kinds/text-lines.ts';
import type { CanvasNode, Size } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { contextPainter, type ShapePainter } from '../raster/shape-painter.ts';
import type { SceneCard } from '../scene/canvas-scene.ts';
import { fontSizeOf, layoutTextPreview } from '../text/text-preview-layout.ts';
import { cardMark, paintCardMark } from './card-mark.ts';
import { paintTags, tagsWidth } from './card-tags.ts';
import { type CardTheme, groupColour } from './card-theme.ts';

const CARD_RADIUS = 16;
const GROUP_RADIUS = 11;
/** Sizes of cards are whole, those of small pictures too. */
const SAME_SHAPE = 1.03;
const MISSING = '素材不可用';
const MAX_TITLE_LENGTH = 100;
/** Smaller letters can't be read; a bar stands for the line. */
const LEAST_LETTERS = 2.6;

export const cardRadius = (type: string): number => (type === 'group' ? GROUP_RADIUS : CARD_RADIUS);

export function paintCardFrame(
  painter: ShapePainter,
  node: CanvasNode,
  size: Size,
  theme: CardTheme,
  x = 0,
  y = 0,
  scale = 1,
  isPicture = false,
) {
  // Never thinner than a pixel: a light card on a light canvas is told by its edge.
  const line = Math.max(1, 1 / scale);
  const { width, height } = size;
  if (node.type !== 'group') {
    painter.rect(x, y, width, height, isPicture ? theme.ground : theme.body, CARD_RADIUS, theme.border, line);
    return;
  }
  const colour = groupColour(theme, node.data.color);
  painter.rect(x, y, width, height, `${colour}24`, GROUP_RADIUS, colour, 2 * line);
}

/** Draws the card at the origin. */
export function paintCardOverview(
  context: CanvasRenderingContext2D,
  card: SceneCard,
  theme: CardTheme,
  image: (CanvasImageSource & Size) | null,
  missing: boolean,
  scale: number,
): void {
  const { node, width, height } = card;
  const painter = contextPainter(context);
  const isPicture = image !== null && isAllPicture(node);
  paintCardFrame(painter, node, card, theme, 0, 0, scale, isPicture);
  if (isPicture) {
    paintWholePicture(painter, image, card);
    return;
  }
  const title = shownNodeTitle(card.title, node.type, theme.translate).slice(0, MAX_TITLE_LENGTH);
  if (13 * scale >= LEAST_LETTERS) {
    context.font = `600 13px ${theme.font}`;
    const room = width - 26 - tagsWidth(node);
    painter.text(title, 13, 20, room, context.font, theme.foreground, runsRightToLeft(title));
  } else {
    painter.rect(13, 12, Math.min(width - 26, title.length * 9), 7, `${theme.foreground}99`);
  }
  if (node.type === 'group') return;
  paintTags(painter, node, theme, 0, 0, width);
  if (height < 46) return;
  painter.rect(8, 31, width - 16, 1, theme.border);
  if (image) {
    const box = fittedImage(image, card);
    painter.image(image, box.x, box.y, box.width, box.height);
    return;
  }
  const content = previewContent(node);
  if (content && width > 8) paintPreview(context, painter, content, card, theme, scale);
  else if (missing)
    painter.text(theme.translate(MISSING), 13, 48, width - 26, `13px ${theme.font}`, theme.muted);
  else
    paintCardMark(
      painter,
      cardMark(node, card.title, theme.translate),
      { left: 0, top: 0, width, height },
      theme,
    );
}

/** A picture or film is its card; what else stands there lies upon it. */
export const isAllPicture = ({ type }: CanvasNode): boolean =>
  ['image', 'video'].includes(mediaKindOf(type) ?? '');

/** How wide it is for its height: its card keeps that shape. */
export function keptRatio(node: CanvasNode): number | undefined {
  const pixels = isAllPicture(node) ? mediaPixelSize(node) : undefined;
  return pixels && pixels.width / pixels.height;
}

/** As the live card shows it: whole, and to its edges where it has the shape of the card. */
export function paintWholePicture(
  painter: ShapePainter,
  image: CanvasImageSource & Size,
  { node, width, height }: Pick<SceneCard, 'node' | 'width' | 'height'>,
  left = 0,
  top = 0,
): void {
  const largest = (mediaKindOf(node.type) === 'image' && largestPicture(node)) || { width, height };
  const room = { width: Math.min(width, largest.width), height: Math.min(height, largest.height) };
  const scales = [room.width / image.width, room.height / image.height] as const;
  const [least, most] = [Math.min(...scales), Math.max(...scales)];
  if (room.width === width && room.height === height && most / least < SAME_SHAPE) {
    painter.image(image, left, top, width, height, CARD_RADIUS);
    return;
  }
  const fitted = { width: image.width * least, height: image.height * least };
  const [x, y] = [left + (width - fitted.width) / 2, top + (height - fitted.height) / 2];
  painter.image(image, x, y, fitted.width, fitted.height);
}

export function fittedImage(image: Size, { width, height }: Size): Size & { x: number; y: number } {
  const room = { width: width - 12, height: height - 45 };
  const scale = Math.min(room.width / image.width, room.height / image.height);
  const fitted = { width: image.width * scale, height: image.height * scale };
  return { ...fitted, x: (width - fitted.width) / 2, y: 38 + (room.height - fitted.height) / 2 };
}

/** What of a node's data can be read on its picture. */
export const previewContent = (node: CanvasNode): ReadableContent | undefined =>
  nodeKind(node.type)?.readable?.(dataOf(node));

/**
 * Where the content of a text or table lies on its card: laid out in a box as wide as the card, then fitted below the
 * title. The live card does the same, so that nothing moves between the two.
 */
export function previewPlace({ width, height }: Size) {
  return {
    left: 4,
    top: 32,
    width,
    height: height - 34,
    scaleX: (width - 8) / width,
    scaleY: (height - 36) / (height - 34),
  };
}

function paintPreview(
  context: CanvasRenderingContext2D,
  painter: ShapePainter,
  content: ReadableContent,
  size: Size,
  theme: CardTheme,
  scale: number,
): void {
  const place = previewPlace(size);
  const colours = {
    background: 'transparent',
    foreground: theme.foreground,
    heading: theme.accent,
    border: theme.border,
  };
  const target = 11 * scale >= LEAST_LETTERS ? painter : barPainter(painter, theme, scale);
  context.save();
  context.beginPath();
  context.translate(place.left, place.top);
  context.scale(place.scaleX, place.scaleY);
  context.rect(0, 0, place.width, place.height);
  context.clip();
  layoutTextPreview(target, content, place.width, place.height, `11px ${theme.font}`, colours);
  context.restore();
}

/** Lines of text as bars, but for headings that can still be read. */
function barPainter(painter: ShapePainter, theme: CardTheme, scale: number): ShapePainter {
  const isReadable = (font: string) => fontSizeOf(font) * scale >= LEAST_LETTERS;
  const widths = { wide: 11, narrow: 6 };
  const widthOf = (text: string) => {
    let sum = 0;
    for (const character of text) sum += character > '\u2e80' ? widths.wide : widths.narrow;
    return sum;
  };
  return {
    ...painter,
    measure: (text, font) => (isReadable(font) ? painter.measure(text, font) : widthOf(text)),
    text: (value, x, y, maxWidth, font, colour, rightToLeft) => {
      if (isReadable(font)) {
        painter.text(value, x, y, maxWidth, font, colour, rightToLeft);
        return;
      }
      const width = Math.min(maxWidth, widthOf(value));
      if (width > 0)
        painter.rect(rightToLeft ? x + maxWidth - width : x, y - 7, width, 6, `${theme.foreground}59`);
    },
  };
}
