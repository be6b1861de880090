/*
 * Draws the watermark over a picture, from normalized settings and the places worked out for the
 * size of the picture. A tiled layout gets an element for each position, another layout a single
 * one at its anchor. One element carries the grips and the attribute by which the drag code finds
 * and measures the mark.
 */
import type { CSSProperties } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import {
  mediaWatermarkPlacement,
  normalizeImageWatermarkSettings,
  USUAL_IMAGE_WATERMARK,
} from '../../../../config/contracts/media/watermark.ts';
import { HandleGrip } from './handle-grip.tsx';
import type { HandleEvents } from './use-handle-drag.ts';

export interface WatermarkMarksProps {
  settings: JsonObject;
  size: Size;
  handles: HandleEvents;
}

const FONTS: Readonly<Record<string, string>> = {
  sans: 'Arial, "Liberation Sans", sans-serif',
  serif: '"Times New Roman", "Liberation Serif", serif',
  mono: '"Courier New", "Liberation Mono", monospace',
};
/** The result counts the size of letters from their highest to their lowest point, the page without what lies around them. */
const LETTER_SHARE = 0.895;

/** The watermark as it will stand in the picture, with handles to move, turn and size it. */
export function WatermarkMarks({ settings, size, handles }: WatermarkMarksProps) {
  const shown = normalizeImageWatermarkSettings(settings);
  const { anchor, positions } = mediaWatermarkPlacement(shown, size, 'image');
  const isTiled = shown.watermarkLayout === 'tile';
  const places = isTiled ? positions : [anchor];
  const held = nearest(places, isTiled ? { x: size.width / 2, y: size.height / 2 } : anchor);
  // The part of the element that lies left of and above its place. The same point is the origin of
  // the turn, so turning does not shift the mark from its place.
  const [alignX, alignY] = isTiled ? [0.5, 0.5] : [anchor.alignX, anchor.alignY];
  const font = textOf(shown.watermarkFont);
  const height = Number(shown.watermarkSize);
  // Lengths in picture pixels become shares of the container's width, so they follow its size: 50
  // pixels of a picture 1000 wide are 5cqw.
  const unit = (pixels: number) => `${(pixels / size.width) * 100}cqw`;
  const blur = Number(shown.watermarkShadowBlur ?? 6);
  // A blur of 6 gives an offset of 2 pixels and a CSS blur of 3. A blur of 0 still gives an offset
  // of 1.
  const depth = Math.max(1, Math.round(blur / 3));
  // A size of 40 in a picture 1000 wide gives letters of 3.58cqw on a line of 4cqw. CSS turns
  // clockwise, so the rotation changes its sign: 30 becomes -30deg.
  const style: CSSProperties = {
    color: textOf(shown.watermarkColor),
    fontFamily: FONTS[font] ?? font,
    fontSize: unit(height * LETTER_SHARE),
    fontWeight: Number(shown.watermarkWeight) >= 600 ? 700 : 400,
    lineHeight: unit(height),
    textShadow:
      shown.watermarkShadow === true
        ? `${unit(depth)} ${unit(depth)} ${unit(blur / 2)} rgb(0 0 0 / 60%)`
        : undefined,
    transformOrigin: `${alignX * 100}% ${alignY * 100}%`,
    translate: `${-alignX * 100}% ${-alignY * 100}%`,
    rotate: `${-Number(shown.watermarkRotation ?? 0)}deg`,
  };
  const text = (textOf(shown.watermarkText) || USUAL_IMAGE_WATERMARK).slice(0, 120);
  return places.map((place) => (
    <div
      key={`${place.x} ${place.y}`}
      className="image-tool-watermark"
      style={{
        ...style,
        left: `${(place.x / size.width) * 100}%`,
        top: `${(place.y / size.height) * 100}%`,
      }}
      data-watermark-transform-target={place === held ? '' : undefined}
    >
      <span style={{ opacity: Number(shown.watermarkOpacity) / 100 }}>{text}</span>
      {place === held &&
        (['move', 'rotate', 'se'] as const).map((handle) => (
          <HandleGrip key={handle} handle={handle} events={handles} />
        ))}
    </div>
  ));
}

function nearest<Place extends { x: number; y: number }>(
  places: readonly Place[],
  to: { x: number; y: number },
) {
  const distance = ({ x, y }: Place) => Math.hypot(x - to.x, y - to.y);
  // At equal distances the earlier place wins. An empty list gives undefined, and then no mark is
  // drawn.
  return places.reduce<Place | undefined>(
    (best, place) => (best && distance(best) <= distance(place) ? best : place),
    undefined,
  );
}
