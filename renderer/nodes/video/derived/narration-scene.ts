// What is said in a film becomes a drawing in which each line can be moved and animated.
import {
  type DrawingScene,
  defaultDrawingScene,
  normalizeDrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import type { Size } from '../../../../config/contracts/media/image-crop.ts';
import type { TimedText } from '../../../../config/contracts/media/subtitle-codec.ts';

export interface NarratedFilm extends Size {
  /**
   * In seconds; NaN or infinite values are refused by `buildNarrationScene`.
   */
  duration: number;
  /** Where its player stands. */
  time: number;
}

const LONGEST = 60;
const SHORTEST = 0.1;
const MOST = { width: 1920, height: 1080 };
const SMALLEST_SIDE = 64;
const LONGEST_TEXT = 500;
const LONGEST_NAME = 80;

/** A long film begins where its player stands. */
export function buildNarrationScene(
  { width, height, duration, time }: NarratedFilm,
  cues: readonly TimedText[],
): { start: number; scene: DrawingScene } {
  // Comes before any arithmetic, since a NaN duration or a width of 0 would spread into the times
  // and the scale.
  const isRead = Number.isFinite(duration) && duration >= SHORTEST && width >= 1 && height >= 1;
  if (!isRead) throw failure('narration_film_unread');
  // A film of 90 seconds with its player at 70 gives start 70 and length 20; at 10 it gives start
  // 10 and length 60.
  const start = duration <= LONGEST ? 0 : Math.min(Math.max(0, time), duration - SHORTEST);
  // The lower bound also absorbs rounding: 90 - 89.9 comes out slightly below 0.1.
  const length = Math.min(LONGEST, Math.max(SHORTEST, duration - start));
  const scale = Math.min(1, MOST.width / width, MOST.height / height);
  // Rounds to an even number of pixels. A film of 1080 by 1920 has scale 0.5625, and its width of
  // 607.5 becomes 608.
  const side = (pixels: number) => Math.max(SMALLEST_SIDE, 2 * Math.round((pixels * scale) / 2));
  const size = { width: side(width), height: side(height) };
  // Dropped lines leave no gap in the list, but ids keep the index of the cue.
  const layers = cues.flatMap((cue, index) => spokenLayer(cue, index, start, length, size) ?? []);
  return {
    start,
    scene: normalizeDrawingScene({ ...defaultDrawingScene(), ...size, duration: length, layers }),
  };
}

function spokenLayer(cue: TimedText, index: number, start: number, length: number, { width, height }: Size) {
  const text = cue.text.trim().replaceAll(/\s+/g, ' ').slice(0, LONGEST_TEXT);
  // Times count from the start of the drawing. With start 67, a cue from 65 to 70 runs from 0 to
  // 3.
  const from = Math.max(0, cue.startTime - start);
  const to = Math.min(length, cue.endTime - start);
  if (!text || to <= from) return undefined;
  const place = { x: width / 2, y: height * 0.82, scale: 1, rotation: 0, easing: 'hold' };
  // With `hold`, opacity jumps at a key instead of fading, so a line is fully there or gone.
  const key = (time: number, opacity: number) => ({ time, opacity, ...place });
  return {
    id: `narration-${index}`,
    name: text.slice(0, LONGEST_NAME),
    type: 'text',
    text,
    fontSize: Math.max(12, Math.round(height * 0.055)),
    width: Math.floor(width * 0.88),
    height: Math.round(height * 0.14),
    color: '#ffffff',
    keyframes: [...(from > 0 ? [key(0, 0)] : []), key(from, 1), key(to, 0)],
  };
}
