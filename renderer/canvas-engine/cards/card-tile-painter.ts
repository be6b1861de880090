// Cards in the tiles of the GPU.

import { shallow } from 'zustand/vanilla/shallow';
import type { ReadableContent } from '../../../config/canvas-model/kinds/node-kind.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { runsRightToLeft } from '../../../config/canvas-model/kinds/text-lines.ts';
import type { ShapePainter } from '../raster/shape-painter.ts';
import type { SceneCard } from '../scene/canvas-scene.ts';
import { fontOfSize, fontSizeOf, layoutTextPreview } from '../text/text-preview-layout.ts';
import { cardMark, paintCardMark } from './card-mark.ts';
import {
  cardRadius,
  fittedImage,
  isAllPicture,
  paintCardFrame,
  paintWholePicture,
  previewContent,
  previewPlace,
} from './card-overview.ts';
import { paintTags, tagsWidth } from './card-tags.ts';
import type { CardTheme } from './card-theme.ts';
import type { CardPicture } from './node-raster-cache.ts';

/**
 * One card as it should look in a tile. sameCardItem() has to compare whatever is added here and
 * changes the drawing.
 */
export interface CardPaintItem {
  card: SceneCard;
  /** A mounted card shows here. */
  detail: boolean;
  /** The title stands above the card. */
  compact: boolean;
  selected: boolean;
  image: CardPicture;
  missing: boolean;
}

/**
 * The laid out content of a card, kept as argument lists of painter calls. Coordinates start at
 * the corner of the content box, so a card that moves can replay them without a new layout.
 */
interface Preview {
  key: string;
  theme: CardTheme;
  rects: Parameters<ShapePainter['rect']>[];
  texts: Parameters<ShapePainter['text']>[];
}

const MISSING = '素材不可用';
const MAX_TITLE_LENGTH = 100;

export function createCardTilePainter() {
  // Keyed by the data object of a node: new data gets a new layout, and the old one goes with its
  // object.
  let previews = new WeakMap<object, Preview>();

  function previewOf(
    painter: ShapePainter,
    { card, compact }: CardPaintItem,
    content: ReadableContent,
    theme: CardTheme,
    above: number,
  ): Preview {
    const { node, width, height } = card;
    // Position is left out on purpose, since it does not affect the layout. The start of the
    // content counts because the height of a compact box depends on it.
    const key = `${width} ${height} ${node.type} ${above}`;
    const known = previews.get(node.data);
    // The recorded calls contain colours and fonts, so another theme object makes them stale.
    if (known?.key === key && known.theme === theme) return known;
    const preview: Preview = { key, theme, rects: [], texts: [] };
    const font = `11px ${theme.font}`;
    // Stands in for the painter during layout: shapes and lines are only noted down, while text is
    // measured by the real one so that lines break as they will be drawn.
    const recorder = {
      rect: (...shape: Parameters<ShapePainter['rect']>) => void preview.rects.push(shape),
      text: (...line: Parameters<ShapePainter['text']>) => void preview.texts.push(line),
      measure: painter.measure,
    };
    // A card 300 high gives its content 266 with a title row, or 279 when compact with 17 left
    // above.
    layoutTextPreview(recorder, content, width, compact ? height - above - 4 : height - 34, font, {
      background: theme.body,
      foreground: theme.foreground,
      heading: theme.accent,
      border: theme.border,
    });
    previews.set(node.data, preview);
    return preview;
  }

  function paintBody(
    painter: ShapePainter,
    item: CardPaintItem,
    content: ReadableContent | undefined,
    theme: CardTheme,
  ): void {
    const { card, compact, image, missing } = item;
    const { node, left, top, width, height, right } = card;
    // fittedImage() takes 12 from the width and 45 from the height; below these limits its room
    // could shrink to nothing or turn negative.
    if (node.type === 'group' || height < 46 || width <= 12) return;
    if (!compact) painter.rect(left + 8, top + 31, width - 16, 1, theme.border);
    if (image) {
      // The box counts from the corner of the card, so the card's place is added when drawing.
      const box = fittedImage(image, card);
      painter.image(image, left + box.x, top + box.y, box.width, box.height);
      return;
    }
    // Above a text its notes are counted.
    const above = !compact ? 32 : content && 'columns' in content ? 0 : 17;
    const preview = content && previewOf(painter, item, content, theme, above);
    if (!preview) {
      if (missing)
        painter.text(
          theme.translate(MISSING),
          left + 13,
          top + 48,
          width - 26,
          `13px ${theme.font}`,
          theme.muted,
        );
      else paintCardMark(painter, cardMark(node, card.title, theme.translate), card, theme);
      return;
    }
    // A compact card is squeezed only sideways, as its layout already had the final height. At a
    // width of 200 the factor is 192 / 200 = 0.96.
    const { scaleX, scaleY } = compact ? { scaleX: (width - 8) / width, scaleY: 1 } : previewPlace(card);
    // Leaves 4 units on both sides: at a width of 200, x = 0 lands on 4 and x = 200 on 196.
    const place = (x: number) => left + 4 + x * scaleX;
    const isBackground = ([x, y]: Parameters<ShapePainter['rect']>) => x === 0 && y === 0;
    for (const shape of preview.rects) {
      // The frame has already filled the card, so a shape that starts at the very corner of the
      // layout is taken for its background and left out.
      if (isBackground(shape)) continue;
      const [x, y, w, h, ...look] = shape;
      // Stops shapes 4 units before the right edge, as no clip is set here.
      const cut = Math.min(w * scaleX, right - 4 - place(x));
      painter.rect(place(x), top + above + y * scaleY, cut, h * scaleY, ...look);
    }
    for (const [value, x, y, maxWidth, font, colour, rightToLeft] of preview.texts) {
      const room = Math.min(maxWidth, right - 4 - place(x));
      // The sideways scale goes into the letters themselves: at 0.96 a font of 11px becomes
      // 10.56px.
      const scaled = fontOfSize(font, fontSizeOf(font) * scaleX);
      painter.text(value, place(x), top + above + y * scaleY, room, scaled, colour, rightToLeft);
    }
  }

  return {
    // Draws the items in the order given, so later cards cover earlier ones. Within a card the
    // frame comes first, then title and body, and the outline of a selected card last, on top of
    // its picture or text.
    paint(
      painter: ShapePainter,
      items: readonly CardPaintItem[],
      theme: CardTheme,
      zoom: number,
      /** Raster pixels for each canvas unit. */
      density = zoom,
    ): void {
      for (const unplaced of items) {
        // Everything below uses the shifted card, so that frame, text and picture move together.
        const item = { ...unplaced, card: onPixels(unplaced.card, density) };
        const { card, detail, compact, selected } = item;
        const { node, left, top, width, height } = card;
        const radius = cardRadius(node.type);
        if (detail) {
          painter.rect(left, top, width, height, '', radius, '', 0, true);
          // The mounted card shows its own title, content and selection, so nothing more is
          // painted for it.
          continue;
        }
        // Until its image is there, a picture card is painted like any other, with title row and
        // body.
        const isPicture = item.image !== null && isAllPicture(node);
        // Takes the density as scale, which keeps the border at least one raster pixel wide: at a
        // density of 0.5 it is 2 units.
        paintCardFrame(painter, node, card, theme, left, top, density, isPicture);
        const title = shownNodeTitle(card.title, node.type, theme.translate).slice(0, MAX_TITLE_LENGTH);
        const content = previewContent(node);
        // A compact title stands outside the card, so pictures get it too; the title row inside
        // would cover the picture.
        if (compact) paintCompactTitle(painter, item, content, title, theme);
        else if (!isPicture) {
          const font = `600 13px ${theme.font}`;
          painter.text(
            title,
            left + 13,
            top + 20,
            width - 26 - tagsWidth(node),
            font,
            theme.foreground,
            runsRightToLeft(title),
          );
          if (node.type !== 'group') paintTags(painter, node, theme, left, top, width);
        }
        if (isPicture) paintWholePicture(painter, item.image!, card, left, top);
        else paintBody(painter, item, content, theme);
        if (!selected) continue;
        // Two pixels on the screen, thus 4 units at zoom 0.5, but at most half the card so that
        // the outline does not outgrow it.
        const line = Math.min(2 / zoom, width / 2, height / 2);
        painter.rect(left, top, width, height, 'transparent', radius, theme.foreground, line);
      }
    },
    reset() {
      // Layouts also rest on the text widths measured at the time, which neither key nor theme
      // reflects; this forces them to be made anew.
      previews = new WeakMap();
    },
  };
}

/** Where the 2D way draws it: pixel on pixel. */
function onPixels(card: SceneCard, density: number): SceneCard {
  // With a density of 2, a left of 10.3 becomes 21 / 2 = 10.5. Right and bottom follow from the
  // shifted corner, so the size stays exact.
  const left = Math.round(card.left * density) / density;
  const top = Math.round(card.top * density) / density;
  return { ...card, left, top, right: left + card.width, bottom: top + card.height };
}

/**
 * Tells whether two items would be painted alike. Images are compared by identity, and the cheap
 * fields come before the content of the data.
 */
export function sameCardItem(one: CardPaintItem, other: CardPaintItem): boolean {
  const [a, b] = [one.card, other.card];
  const isSame =
    a.node.id === b.node.id &&
    a.node.type === b.node.type &&
    a.title === b.title &&
    a.left === b.left &&
    a.top === b.top &&
    a.width === b.width &&
    a.height === b.height &&
    one.detail === other.detail &&
    one.selected === other.selected &&
    one.image === other.image &&
    one.missing === other.missing &&
    one.compact === other.compact;
  // A mounted card leaves only its shape in the tile, so changes of its data don't matter here.
  return isSame && (one.detail || sameShownData(a, b));
}

function sameShownData({ node: one }: SceneCard, { node: other }: SceneCard): boolean {
  if (one.data === other.data) return true;
  // Colour and tags are drawn apart from the readable content, so the comparison below would miss
  // them.
  if (one.data?.color !== other.data?.color || one.data?.canvasTags !== other.data?.canvasTags) return false;
  // The content is worked out from each data object, so it is compared field by field rather than
  // by reference.
  return shallow(previewContent(one), previewContent(other));
}

/** A small sheet and the title above the card; over a text, how much of it is annotated. */
function paintCompactTitle(
  painter: ShapePainter,
  { card }: CardPaintItem,
  content: ReadableContent | undefined,
  title: string,
  theme: CardTheme,
): void {
  const { left, top, width } = card;
  // The drawing begins 23 units above the card, beyond the card's own rectangle.
  painter.rect(left + 1, top - 23, 11, 14, 'transparent', 2, theme.muted, 1);
  painter.line(left + 4, top - 18, left + 9, top - 18, 1, theme.muted);
  painter.line(left + 4, top - 14, left + 9, top - 14, 1, theme.muted);
  painter.text(title, left + 18, top - 10, width - 32, `12px ${theme.font}`, theme.muted);
  // A count of zero is still shown; only content without a count goes without the strip.
  if (!content || !('notes' in content) || content.notes === undefined) return;
  painter.rect(left + 10, top + 8, width - 20, 24, theme.accent, 5);
  painter.text(
    theme.translate('已保存 · {count} 条批注', { count: content.notes }),
    left + 18,
    top + 23,
    width - 36,
    `8px ${theme.font}`,
    theme.muted,
  );
}
