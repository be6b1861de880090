/**
 * Parses six-digit hex colours, measures how well two of them can be told apart, and picks a
 * foreground or a companion colour by that measure. Text becomes an Rgb triple first;
 * accentOppositeColor then goes through HSL to turn the hue and vary the lightness, and compares
 * the rounded triples that toHex writes out.
 */
export type Rgb = readonly [red: number, green: number, blue: number];
type Hsl = { hue: number; saturation: number; lightness: number };

const HEX = /^#[0-9a-f]{6}$/i;
const COMPANION_TURN = 168;
const ENOUGH_CONTRAST = 4.5;

export function isHexColor(value: unknown): value is string {
  return typeof value === 'string' && HEX.test(value);
}

/** Channels from 0 to 255. */
export function parseHexColor(text: string): Rgb | undefined {
  const hex = text.trim();
  if (!HEX.test(hex)) return undefined;
  const value = Number.parseInt(hex.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** WCAG 2 contrast ratio, 1 to 21. */
export function contrastRatio(one: Rgb, other: Rgb): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

/** Text on a colour: black or white, whichever is read more easily. */
export function readableForeground(background: string): string {
  // What cannot be parsed counts as white and so gets black text.
  const color = parseHexColor(background) ?? [255, 255, 255];
  return contrastRatio(color, INK) >= contrastRatio(color, WHITE) ? toHex(INK) : toHex(WHITE);
}

/** A companion colour that can be told apart from an accent: across the wheel, light before dark. */
export function accentOppositeColor(text: string): string {
  const accent = parseHexColor(text);
  if (!accent) return '#ffffff';
  const { hue, saturation } = toHsl(accent);
  const shade = (lightness: number) =>
    toRgb({ hue: (hue + COMPANION_TURN) % 360, saturation: Math.min(saturation, 0.65), lightness });
  // Light shades run from 0.76 up to 0.97, dark ones from 0.24 down to 0.06; the caps hold the
  // last steps inside. For '#303030' the first shade, 0.76, gives '#c2c2c2' with a ratio of about
  // 7.4 and is taken.
  const steps = Array.from({ length: 14 }, (_, step) => step * 0.02);
  const candidates = [
    ...steps.map((step) => shade(Math.min(0.76 + step, 0.97))),
    ...steps.map((step) => shade(Math.max(0.24 - step, 0.06))),
  ].map((color) => ({ color, ratio: contrastRatio(color, accent) }));
  // The order of the candidates decides: a dark shade is taken for being sufficient only where no
  // light one is. If none suffices, the highest ratio wins.
  const best =
    candidates.find(({ ratio }) => ratio >= ENOUGH_CONTRAST) ??
    candidates.reduce((most, next) => (next.ratio > most.ratio ? next : most));
  return toHex(best.color);
}

const INK: Rgb = [0, 0, 0];
const WHITE: Rgb = [255, 255, 255];

function luminance(color: Rgb): number {
  const [red, green, blue] = color.map((channel) => {
    const value = channel / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function toHsl([red, green, blue]: Rgb): Hsl {
  const [r, g, b] = [red / 255, green / 255, blue / 255];
  const most = Math.max(r, g, b);
  const least = Math.min(r, g, b);
  const range = most - least;
  const lightness = (most + least) / 2;
  // A grey has no hue, and the divisions below would be zero by zero for it.
  if (range === 0) return { hue: 0, saturation: 0, lightness };
  // Adding 6 keeps the hue from going negative where red leads and blue exceeds green: '#ff0080'
  // gives a sector of about 5.5, so 330 degrees.
  const sector =
    most === r ? ((g - b) / range + 6) % 6 : most === g ? (b - r) / range + 2 : (r - g) / range + 4;
  return { hue: sector * 60, saturation: range / (1 - Math.abs(2 * lightness - 1)), lightness };
}

function toRgb({ hue, saturation, lightness }: Hsl): Rgb {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number) => {
    const place = (offset + hue / 30) % 12;
    return Math.round(255 * (lightness - reach * Math.max(-1, Math.min(place - 3, 9 - place, 1))));
  };
  return [channel(0), channel(8), channel(4)];
}

function toHex(color: Rgb): string {
  return `#${color.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
}
