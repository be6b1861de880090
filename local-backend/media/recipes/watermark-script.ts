// The subtitle script that draws a watermark. It works in the pixels of the source, like the preview.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { Size } from '../../../config/contracts/media/image-crop.ts';
import {
  mediaWatermarkPlacement,
  normalizeImageWatermarkSettings,
  USUAL_IMAGE_WATERMARK,
} from '../../../config/contracts/media/watermark.ts';
import { fixed, numberWithin, plain } from './filter-text.ts';
import { subtitleScript } from './subtitle-script.ts';

/**
 * A font that isn't among these keys is taken as the name itself by `fontOf`.
 */
const IMAGE_FONTS: ReadonlyMap<unknown, string> = new Map([
  ['sans', 'Arial'],
  ['serif', 'Times New Roman'],
  ['mono', 'Courier New'],
]);
const LONGEST_FONT = 80;
const LONGEST_TEXT = 120;
const USUAL_VIDEO_SIZE = 48;
/**
 * Runs from zero to a second short of ten hours. The text follows the last comma directly, so
 * nothing may be added after it.
 */
const EVENT = 'Dialogue: 0,0:00:00.00,9:59:59.00,Watermark,,0,0,0,,';

export function buildWatermarkAss(given: JsonObject, size: Size, kind: 'image' | 'video'): string {
  // Only the settings of a picture are normalised. Those of a video arrive as given, so the
  // fallbacks for weight, opacity, font and size further down must stay.
  const settings = kind === 'image' ? normalizeImageWatermarkSettings(given) : given;
  const { anchor, alignment, padding, free, positions } = mediaWatermarkPlacement(settings, size, kind);
  const rotation = plain(numberWithin(settings.watermarkRotation, -180, 180));
  const isBold = numberWithin(settings.watermarkWeight ?? 400, -Infinity, Infinity) >= 600;
  const { depth, blur } = shadowOf(settings);
  const colour = assColor(settings.watermarkColor, settings.watermarkOpacity ?? 100);
  const style = [
    'Watermark',
    fontOf(settings.watermarkFont, kind),
    plain(fontSize(settings, kind)),
    colour,
    colour,
    '&H28000000,&H64000000',
    isBold ? '-1' : '0',
    `0,0,0,100,100,0,${rotation},1,0,${depth}`,
    `${alignment},${padding},${padding},${padding},1`,
  ];
  const text = scriptText(settings.watermarkText);
  // `\an5` makes the point the middle of the text, whatever alignment the style has.
  const at = ({ x, y }: { x: number; y: number }) => `\\an5\\pos(${plain(x)},${plain(y)})`;
  // Each tile carries its own place. A single mark gets one only when it was placed freely;
  // otherwise the alignment and padding of the style decide.
  const events =
    settings.watermarkLayout === 'tile'
      ? positions.map((position) => `${EVENT}{${at(position)}\\frz${rotation}\\blur${blur}}${text}`)
      : [`${EVENT}{${free ? at(anchor) : ''}\\blur${blur}}${text}`];
  const lines = subtitleScript(watermarkSize(size, kind), 2, [`Style: ${style.join(',')}`], events);
  return lines.map((line) => `${line}\n`).join('');
}

/** "&H", opacity turned round, blue, green, red, "&". */
export function assColor(value: unknown, opacity: unknown): string {
  // Anything but "#" and six hex digits finds no match, and the defaults make it white.
  const [, red = 'ff', green = 'ff', blue = 'ff'] =
    /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(String(value)) ?? [];
  // Alpha 00 is solid here. "#ff8800" at opacity 50 gives round(127.5) = 128, hex 80, and so
  // "&H800088FF&".
  const alpha = Math.round(255 * (1 - numberWithin(opacity, 0, 100) / 100));
  return `&H${alpha.toString(16).padStart(2, '0')}${blue}${green}${red}&`.toUpperCase();
}

export function watermarkSize(
  { width, height }: { width?: number; height?: number },
  kind: 'image' | 'video',
): Size {
  const isSide = (side: unknown): side is number => Number.isInteger(side) && Number(side) > 0;
  // A missing, zero or fractional side throws, since the places of the mark are reckoned from
  // both.
  if (isSide(width) && isSide(height)) return { width, height };
  throw new Error(`MEDIA_TRANSFORM_WATERMARK_${kind.toUpperCase()}_SIZE_INVALID`);
}

function fontOf(font: unknown, kind: 'image' | 'video'): string {
  const named = kind === 'image' ? (IMAGE_FONTS.get(font) ?? font) : font || 'Arial';
  // A comma would shift the later fields of the style line, and a line break would end it.
  return String(named)
    .replaceAll(/[,\r\n]/g, ' ')
    .slice(0, LONGEST_FONT);
}

function fontSize({ watermarkSize: size }: JsonObject, kind: 'image' | 'video'): number {
  // Null needs its own test: `Number(null)` is 0, which is finite and would pass for a size.
  const isAbsent = size === undefined || size === null || !Number.isFinite(Number(size));
  return kind === 'video' && isAbsent ? USUAL_VIDEO_SIZE : numberWithin(size, 8, 240);
}

function shadowOf({ watermarkShadow, watermarkShadowBlur }: JsonObject): { depth: number; blur: string } {
  if (watermarkShadow !== true) return { depth: 0, blur: fixed(0, 1) };
  const blur = numberWithin(watermarkShadowBlur, 0, 20);
  // A blur of 10 gives depth 3 and "5.0". Even a blur of 0 keeps depth 1, so a shadow that is
  // switched on stays visible.
  return { depth: Math.max(1, Math.round(blur / 3)), blur: fixed(blur / 2, 1) };
}

/** What would be a command of the script is written with its full-width twin. */
function scriptText(text: unknown): string {
  // The order matters. Cutting comes first, so that no `\N` is split in two, and backslashes go
  // before line breaks, or the one in `\N` would be replaced as well.
  return String(text || USUAL_IMAGE_WATERMARK)
    .slice(0, LONGEST_TEXT)
    .replaceAll('\\', '／')
    .replaceAll('{', '｛')
    .replaceAll('}', '｝')
    .replaceAll('\r', '')
    .replaceAll('\n', '\\N');
}
