// Where the tones of a line stand above its words: beside what they are about, in two lanes, never over one another.

export interface ToneAnchor {
  /** Of the words, within the editor. */
  readonly x: number;
  readonly top: number;
  /** As wide as the label would like to be. */
  readonly width: number;
  /** How many blanks stand before the sentence. */
  readonly blanks: number;
}

export interface PlacedTone {
  readonly left: number;
  readonly width: number;
  readonly isUpper: boolean;
}

const SHORT = 30;
const EDGE = 3;
const BETWEEN = 5;

export function layoutToneLabels(
  anchors: readonly ToneAnchor[],
  editorWidth: number,
  widest: number,
): PlacedTone[] {
  let top = Number.NEGATIVE_INFINITY;
  let ends = { lower: 0, upper: 0 };
  return anchors.map((anchor) => {
    if (Math.abs(anchor.top - top) > 1) ends = { lower: 0, upper: 0 };
    top = anchor.top;
    const wanted = Math.min(anchor.width, widest);
    const isShort = wanted <= SHORT;
    const gap = Math.ceil(wanted * (isShort ? 1 : 0.62) - wanted * Math.min(0.12 * anchor.blanks, 0.2));
    const pointer = anchor.x + gap;
    const beside = pointer - (isShort ? wanted : wanted / 2 + Math.min(13, 0.24 * wanted));
    const free = Math.min(Math.max(beside, EDGE), Math.max(EDGE, editorWidth - wanted - EDGE));
    const isUpper = free < ends.lower && pointer < ends.lower + 10;
    const lane = isUpper ? 'upper' : 'lower';
    const left = Math.max(free, ends[lane]);
    const room = Math.max(1, editorWidth - left - EDGE);
    const width = Math.min(wanted, room, Math.max(16, 2 * (pointer - left - 2)));
    ends[lane] = left + width + BETWEEN;
    return { left, width, isUpper };
  });
}
