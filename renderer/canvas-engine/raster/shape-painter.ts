// The few shapes that cards and edges are drawn with, in canvas units. One painter writes into a 2D context, another
// into the tiles of the GPU.

export interface ShapePainter {
  line(x1: number, y1: number, x2: number, y2: number, width: number, colour: string): void;
  rect(
    x: number,
    y: number,
    width: number,
    height: number,
    fill: string,
    radius?: number,
    border?: string,
    borderWidth?: number,
    /** Cuts a hole in place of a fill. */
    clear?: boolean,
  ): void;
  /** Text that runs from right to left begins at the right end of its room. */
  text(
    value: string,
    x: number,
    y: number,
    maxWidth: number,
    font: string,
    colour: string,
    rightToLeft?: boolean,
  ): void;
  image(
    picture: CanvasImageSource,
    x: number,
    y: number,
    width: number,
    height: number,
    /** Of its corners. */
    radius?: number,
  ): void;
  measure(text: string, font: string): number;
}

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/**
 * Draws in whatever units the context's transform sets. The methods set the styles they need and
 * leave them set, so nobody can rely on the context's colours or font between calls.
 */
export function contextPainter(context: Context): ShapePainter {
  return {
    line(x1, y1, x2, y2, width, colour) {
      context.strokeStyle = colour;
      context.lineWidth = width;
      context.lineCap = 'round';
      context.beginPath();
      context.moveTo(x1, y1);
      context.lineTo(x2, y2);
      context.stroke();
    },
    rect(x, y, width, height, fill, radius = 0, border, borderWidth = 0, clear = false) {
      if (!clear && radius === 0 && borderWidth === 0) {
        context.fillStyle = fill;
        context.fillRect(x, y, width, height);
        return;
      }
      context.beginPath();
      // Capped at half the shorter side: a radius of 99 on 40 by 20 becomes 10.
      context.roundRect(x, y, width, height, Math.min(radius, width / 2, height / 2));
      if (clear) {
        // This mode erases by the opacity of the fill, hence an opaque colour. It must be set
        // back, or the next shapes would erase too.
        context.globalCompositeOperation = 'destination-out';
        context.fillStyle = '#000';
        context.fill();
        context.globalCompositeOperation = 'source-over';
        return;
      }
      if (fill !== 'transparent') {
        context.fillStyle = fill;
        context.fill();
      }
      if (!border || borderWidth <= 0) return;
      // The border lies inside the shape.
      const inset = borderWidth / 2;
      // A stroke lies half on each side of its path. For a width of 100 and a border of 4 the path
      // runs from 2 to 98 and the stroke fills 0 to 100.
      context.beginPath();
      context.roundRect(
        x + inset,
        y + inset,
        Math.max(0, width - borderWidth),
        Math.max(0, height - borderWidth),
        Math.max(0, Math.min(radius, width / 2, height / 2) - inset),
      );
      context.strokeStyle = border;
      context.lineWidth = borderWidth;
      context.stroke();
    },
    text(value, x, y, maxWidth, font, colour, rightToLeft = false) {
      // Without this, a text with no room would still leave an ellipsis.
      if (maxWidth <= 0 || value === '') return;
      context.font = font;
      context.fillStyle = colour;
      context.textBaseline = 'alphabetic';
      context.direction = rightToLeft ? 'rtl' : 'ltr';
      context.textAlign = 'start';
      context.fillText(
        fittingText(value, maxWidth, (part) => context.measureText(part).width),
        rightToLeft ? x + maxWidth : x,
        y,
      );
    },
    image(picture, x, y, width, height, radius = 0) {
      if (radius === 0) {
        context.drawImage(picture, x, y, width, height);
        return;
      }
      // A clip can only be narrowed, so restoring the saved state is the way to lift it.
      context.save();
      context.beginPath();
      context.roundRect(x, y, width, height, radius);
      context.clip();
      context.drawImage(picture, x, y, width, height);
      context.restore();
    },
    measure(text, font) {
      context.font = font;
      return context.measureText(text).width;
    },
  };
}

/** Ends in an ellipsis where it is too long, as the live card does. */
function fittingText(value: string, maxWidth: number, widthOf: (text: string) => number): string {
  if (widthOf(value) <= maxWidth) return value;
  // Spreading splits by code point, so the cut never parts a surrogate pair.
  const characters = [...value];
  let least = 0;
  let most = characters.length;
  // Searches by halves for the longest beginning that fits together with its ellipsis. At ten
  // units a character, 'abcdefgh' in a room of 50 tries 4, which fits, then 6 and 5, which do not,
  // and gives 'abcd…'. Rounding up keeps the middle above `least`; otherwise the loop might not
  // end.
  while (least < most) {
    const middle = Math.ceil((least + most) / 2);
    if (widthOf(`${characters.slice(0, middle).join('')}…`) <= maxWidth) least = middle;
    else most = middle - 1;
  }
  return `${characters.slice(0, least).join('')}…`;
}
