// The subtitle script that ffmpeg draws: its styles, then what is shown when.
import type { Size } from '../../../config/contracts/media/image-crop.ts';

/** The fields of a style, in the order in which its line has them. */
const STYLE_FORMAT =
  'Format: Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding';
const EVENT_FORMAT = 'Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text';

/** Line by line. `wrapStyle` 0 breaks long lines evenly, 2 only where the text does. */
export const subtitleScript = (
  { width, height }: Size,
  wrapStyle: 0 | 2,
  styles: readonly string[],
  events: readonly string[],
): string[] => [
  '[Script Info]',
  'ScriptType: v4.00+',
  `PlayResX: ${width}`,
  `PlayResY: ${height}`,
  'ScaledBorderAndShadow: yes',
  `WrapStyle: ${wrapStyle}`,
  '',
  '[V4+ Styles]',
  STYLE_FORMAT,
  ...styles,
  '',
  '[Events]',
  EVENT_FORMAT,
  ...events,
];
