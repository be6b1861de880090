type Channels = readonly [red: number, green: number, blue: number, alpha: number];

/** The channels of any colour that style sheets know: three up to 255, and the opacity. */
export function cssColour(text: string): Channels {
  const pen = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  if (!pen || !CSS.supports('color', text)) throw new Error(`颜色无效 ${text}`);
  pen.fillStyle = text;
  const { fillStyle } = pen;
  const hex = /^#(..)(..)(..)$/
    .exec(fillStyle)
    ?.slice(1)
    .map((pair) => Number.parseInt(pair, 16));
  const rgba = /^rgba\((.+)\)$/.exec(fillStyle)?.[1]?.split(',').map(Number);
  if (hex || rgba) return [...(hex ?? []), ...(rgba ?? [1])] as unknown as Channels;
  // Colours of other spaces have no such text.
  pen.fillRect(0, 0, 1, 1);
  const [red, green, blue, alpha] = pen.getImageData(0, 0, 1, 1).data as unknown as Channels;
  return [red, green, blue, alpha / 255];
}
