// How the captions of a clip timeline look: the same on the canvas, in an imported project and in an export.
import { objectOf, textOf } from '../json-values.ts';

/** Members as they are stored: a timeline comes from outside. */
export interface CaptionClip {
  readonly subtitle?: unknown;
  readonly title?: unknown;
  readonly subtitleStyle?: unknown;
}

export const DEFAULT_CAPTION_FONT = 'Fabrio磐黑';
/** A face that is drawn bold unless its style says otherwise. */
const BOLD_CAPTION_FONT = 'Fabrio疾风';

const FONT_SIZE = { usual: 48, smallest: 20, largest: 120 };
const LINE_HEIGHT = 1.2;
const MARGIN = { top: 0.12, bottom: 0.18 };

export const defaultClipTransform = Object.freeze({
  position: Object.freeze({ x: 0.5, y: 0.5 }),
  scale: Object.freeze({ x: 1, y: 1 }),
  rotation: 0,
  anchor: Object.freeze({ x: 0.5, y: 0.5 }),
  opacity: 1,
  fitMode: 'contain',
});

/** Timelines hold numbers as texts, too. What is no finite number counts as the fallback. */
export function finiteTimelineNumber(value: unknown, fallback = 0): number {
  const number = typeof value === 'object' && value !== null ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
}

export const captionText = ({ subtitle, title }: CaptionClip): string => textOf(subtitle) || textOf(title);

/** In pixels of the project's canvas. */
export function captionFontSize({ subtitleStyle }: CaptionClip): number {
  const size = finiteTimelineNumber(objectOf(subtitleStyle).fontSizePx, FONT_SIZE.usual);
  return Math.min(FONT_SIZE.largest, Math.max(FONT_SIZE.smallest, size));
}

export function isBoldCaption({ subtitleStyle }: CaptionClip): boolean {
  const { preset, fontFamily } = objectOf(subtitleStyle);
  return preset === 'bold' || (preset !== 'default' && fontFamily === BOLD_CAPTION_FONT);
}

/** From the frame's edge to the caption, in whole pixels. */
export const captionMargin = (edge: 'top' | 'bottom', frameHeight: number): number =>
  Math.round(frameHeight * MARGIN[edge]);

export function exportCaptionPresentation(clip: CaptionClip, frameHeight: number) {
  const { fontFamily, color, position } = objectOf(clip.subtitleStyle);
  const fontSize = captionFontSize(clip);
  const half = (captionText(clip).split(/\r?\n/).length * fontSize * LINE_HEIGHT) / 2;
  const centre =
    position === 'top'
      ? captionMargin('top', frameHeight) + half
      : position === 'center'
        ? frameHeight / 2
        : frameHeight - captionMargin('bottom', frameHeight) - half;
  return {
    style: {
      fontFamily: textOf(fontFamily) || DEFAULT_CAPTION_FONT,
      fontSize,
      fontWeight: isBoldCaption(clip) ? 700 : 400,
      fontStyle: 'normal',
      color: /^#[0-9a-f]{6}$/i.test(textOf(color)) ? textOf(color) : '#ffffff',
      backgroundColor: undefined,
      textAlign: 'center',
      verticalAlign: 'middle',
      lineHeight: LINE_HEIGHT,
      letterSpacing: 0,
      strokeColor: '#101010',
      strokeWidth: 3,
      shadowColor: '#00000080',
      shadowBlur: 0,
      shadowOffsetX: 1,
      shadowOffsetY: 1,
    },
    transform: { ...defaultClipTransform, position: { x: 0.5, y: centre / frameHeight } },
  };
}
