// The captions of a timeline as the subtitle script that ffmpeg draws into the picture. It is measured on the project's
// canvas; the renderer fits it to the film.
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  captionFontSize,
  captionMargin,
  captionText,
  finiteTimelineNumber as finite,
  isBoldCaption,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import { brokenCaption } from '../recipes/caption-lines.ts';
import { plain } from '../recipes/filter-text.ts';
import { subtitleScript } from '../recipes/subtitle-script.ts';
import type { CaptionFont, CaptionFonts } from './caption-fonts.ts';
import type { ClipTimelineItem } from './export-timeline.ts';

const SIDE_MARGIN = 0.08;
// Of any text, the parts that are ASCII and those that aren't.
const RUNS = /[\0-\x7f]+|[^\0-\x7f]+/g;

/**
 * Resolves the fonts once, as the style line and the event of a caption both need them. The lists
 * share one index, and the names Caption0, Caption1 and so on tie an event to its style, so none
 * of them may be filtered or sorted alone.
 */
export function createAss(
  captions: readonly ClipTimelineItem[],
  width: number,
  height: number,
  { resolveCaptionFont }: Pick<CaptionFonts, 'resolveCaptionFont'>,
): string {
  const margin = Math.round(width * SIDE_MARGIN);
  const fonts = captions.map((item) =>
    resolveCaptionFont(objectOf(item.subtitleStyle).fontFamily, captionFontSize(item)),
  );
  const styles = captions.map((item, index) => styleOf(item, index, fonts[index]!, { margin, height }));
  const events = captions.map((item, index) => {
    const [start, length] = [finite(item.startTime), finite(item.duration)];
    const times = `${scriptTime(start)},${scriptTime(start + length)}`;
    // The room for a line is counted in font sizes: on a canvas 1000 wide with a size of 48 it is
    // (1000 - 160) / 48 = 17.5.
    const text = brokenCaption(captionText(item), (width - 2 * margin) / captionFontSize(item));
    return `Dialogue: 0,${times},Caption${index},,0,0,0,,${scriptText(text, fonts[index]!)}`;
  });
  return subtitleScript({ width, height }, 0, styles, events).join('\n');
}

function styleOf(
  item: ClipTimelineItem,
  index: number,
  { assFamily, assSize }: CaptionFont,
  { margin, height }: { margin: number; height: number },
): string {
  const { color, position } = objectOf(item.subtitleStyle);
  // The alignments are places on a keypad: 8 is top centre, 5 the middle and 2 bottom centre,
  // where an unknown position ends up too.
  const [alignment, fromEdge] =
    position === 'top'
      ? [8, captionMargin('top', height)]
      : position === 'center'
        ? [5, 0]
        : [2, captionMargin('bottom', height)];
  return [
    `Style: Caption${index}`,
    assFamily,
    plain(assSize),
    scriptColor(color),
    '&H000000FF,&H00101010,&H80000000',
    isBoldCaption(item) ? -1 : 0,
    '0,0,0,100,100,0,0,1,3,1',
    `${alignment},${margin},${margin},${fromEdge},1`,
  ].join(',');
}

function scriptColor(value: unknown): string {
  // Anything but six hex digits leaves all three parts at FF, which is white.
  const [, red = 'FF', green = 'FF', blue = 'FF'] =
    /^#?([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(textOf(value)) ?? [];
  // The script wants blue before red, after a byte of transparency in which 00 is opaque: #ff8800
  // becomes &H000088FF.
  return `&H00${blue}${green}${red}`.toUpperCase();
}

function scriptTime(given: number): string {
  const time = Math.max(0, given);
  const minutes = String(Math.floor((time % 3600) / 60)).padStart(2, '0');
  return `${Math.floor(time / 3600)}:${minutes}:${(time % 60).toFixed(2).padStart(5, '0')}`;
}

function scriptText(text: string, { assFamily, assSize, latinFamily, latinSize }: CaptionFont): string {
  if (latinFamily === undefined || latinSize === undefined) return escaped(text);
  const runs = text.match(RUNS) ?? [];
  return runs
    .map((run) => {
      // RUNS never mixes the two kinds, so the first character speaks for the whole run. The size
      // changes with the face, because each has its own height per em.
      const [family, size] = run.charCodeAt(0) < 128 ? [latinFamily, latinSize] : [assFamily, assSize];
      return `{\\fn${family}\\fs${plain(size)}}${escaped(run)}`;
    })
    .join('');
}

/**
 * The backslashes of the text must go first: the later steps write some of their own, which would
 * otherwise be turned into line ends as well.
 */
const escaped = (text: string): string =>
  text
    .replaceAll('\\', '\\N')
    .replaceAll(/[{}]/g, (brace) => `\\${brace}`)
    .replaceAll(/\r?\n/g, '\\N');
