// Materials of a 3D scene take their colour and how solid it is apart.
export interface MaterialColor {
  color: string;
  opacity: number;
  transparent: boolean;
}

const HEX = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i;
/**
 * The greedy first group splits at the last comma or slash, so the second group is the alpha only
 * if three components stand before it.
 */
const RGB = /^rgba?\((.*)[,/]([^,/]*)\)$/i;

export function materialColor(text: string): MaterialColor {
  const color = text.trim();
  if (HEX.test(color)) {
    // #0f08 has fewer than six characters and is doubled to #00ff0088; the last pair, 136 of 255,
    // is the opacity.
    const digits = color.length < 6 ? color.replace(/[\da-f]/gi, '$&$&') : color;
    return solid(digits.slice(0, 7), digits.length === 9 ? Number.parseInt(digits.slice(7), 16) / 255 : 1);
  }
  if (color.toLowerCase() === 'transparent') return solid('#000000', 0);
  const [, others = '', last = ''] = RGB.exec(color) ?? [];
  const components = others.split(/[\s,]+/).filter(Boolean);
  const written = last.trim();
  const opacity = Number(written.replace(/%$/, '')) / (written.endsWith('%') ? 100 : 1);
  // rgb(10, 20, 30) leaves just two components before the last comma: it has no alpha and stays as
  // written.
  if (components.length !== 3 || written === '' || !Number.isFinite(opacity)) return solid(color, 1);
  return solid(`rgb(${components.join(',')})`, Math.min(1, Math.max(0, opacity)));
}

const solid = (color: string, opacity: number): MaterialColor => ({
  color,
  opacity,
  transparent: opacity < 1,
});
