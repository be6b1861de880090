// What can be asked of an enlargement, and how ffmpeg joins its frames into a film again.
import {
  isObject,
  isPositiveWhole,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';

export type Resolution = '1080P' | '2K' | '4K';

/** The longer side, in pixels. */
export const LONG_EDGES: Readonly<Record<Resolution, number>> = { '1080P': 1920, '2K': 2560, '4K': 3840 };

const code = (name: string) => new Error(`VIDEO_SUPER_RESOLUTION_${name}`);

/**
 * Case and outer spaces don't matter, so ' 4k ' gives '4K'. Only undefined falls back to '2K'.
 */
export function selectedResolution(value: unknown = '2K'): Resolution {
  const chosen = textOf(value).trim().toUpperCase();
  if (!Object.hasOwn(LONG_EDGES, chosen)) throw code('RESOLUTION_INVALID');
  return chosen as Resolution;
}

export function selectedTileSize(value: unknown = 128): number {
  // Number turns null and empty text into 0, which is an allowed size, so these are refused before
  // the conversion counts.
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const size = Number(value);
  // Allows 0 and whole numbers from 32 on; 16 or 64.5 throws.
  if (!isGiven || !Number.isSafeInteger(size) || (size !== 0 && size < 32)) throw code('TILE_SIZE_INVALID');
  return size;
}

export function selectedThreadCounts(value?: unknown): string {
  if (value === undefined || value === null || value === '') return '1:1:1';
  // Three counts from 1 to 4, passed on as they stand: '1:2:2' is fine, '0:1:1' and '1:2' aren't.
  if (typeof value !== 'string' || !/^[1-4]:[1-4]:[1-4]$/.test(value)) throw code('THREAD_COUNTS_INVALID');
  return value;
}

/** Nothing leaves the choice to the program. */
export function selectedGpuArguments(value?: unknown): string[] {
  if (value === undefined || value === null || value === '') return [];
  // A number goes through the same pattern as text, so 1.5 and -1 fail on their point and sign.
  const text = typeof value === 'number' ? String(value) : textOf(value).trim();
  if (!/^\d+$/.test(text) || Number(text) > 15) throw code('GPU_ID_INVALID');
  // Going through Number drops leading zeros, so '07' becomes '7'. The caller reads the number
  // back from the second place of this list.
  return ['-g', String(Number(text))];
}

export interface ScalePlan {
  readonly sourceWidth: number;
  readonly sourceHeight: number;
  readonly nativeScale: number;
  readonly inferenceWidth: number;
  readonly inferenceHeight: number;
  readonly targetLongEdge: number;
}

export function planSuperResolutionScale(given: {
  width: number;
  height: number;
  targetLongEdge: number;
  nativeScale: number;
}): ScalePlan {
  // For 1280x720 and a scale of 4 the frames in between are 5120x2880. The target edge is checked
  // and recorded but doesn't change these numbers.
  const { width, height, targetLongEdge, nativeScale } = given;
  const isSound =
    [width, height, targetLongEdge].every((side) => isPositiveWhole(side)) &&
    Number.isSafeInteger(nativeScale) &&
    nativeScale >= 2 &&
    nativeScale <= 4;
  if (!isSound) throw code('DIMENSIONS_INVALID');
  return {
    sourceWidth: width,
    sourceHeight: height,
    nativeScale,
    targetLongEdge,
    inferenceWidth: width * nativeScale,
    inferenceHeight: height * nativeScale,
  };
}

/** Frames a second, from a number or a fraction. */
export function positiveRate(rate: unknown): number | undefined {
  const parts = String(rate ?? '').split('/');
  // An empty part must become NaN, as Number('') would be 0. '30000/1001' gives about 29.97 and
  // '25' is divided by 1, while '0/0' and '1/2/3' give undefined, so that a caller can try another
  // value.
  const [above, below = 1] = parts.map((part) => (part.trim() === '' ? Number.NaN : Number(part)));
  const value = above! / below;
  const isRate = parts.length <= 2 && above! > 0 && below > 0 && Number.isFinite(value);
  return isRate ? value : undefined;
}

/** However the source counts its frames, all of them are there, and the film is as long as it was. */
export function buildSuperResolutionMuxArgs({
  source,
  output,
  framesPattern,
  frameCount,
  sourceStream,
  scale,
  sound,
}: {
  source: string;
  output: string;
  framesPattern: string;
  frameCount: number;
  sourceStream: unknown;
  scale: string;
  sound: readonly string[];
}): string[] {
  if (!Number.isSafeInteger(frameCount) || frameCount < 1) throw code('FRAMES_MISSING');
  const seconds = videoLength(objectOf(sourceStream), frameCount);
  // The rate is the count divided by the length: 300 frames in 12 seconds are joined at 25 a
  // second, even if the source spaced them unevenly. It stands before the first -i because it
  // belongs to the pictures. The question mark in '1:a:0?' lets a film without sound through, and
  // -t ends the new film at the old length.
  return [
    ...['-hide_banner', '-loglevel', 'error', '-y', '-framerate', String(frameCount / seconds)],
    ...['-f', 'image2', '-i', framesPattern, '-i', source, '-map', '0:v:0', '-map', '1:a:0?', '-vf', scale],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-pix_fmt', 'yuv420p'],
    ...['-c:a', ...sound, '-t', String(seconds), '-movflags', '+faststart', output],
  ];
}

/**
 * Prefers the stated duration, then the ticks times the time base, then the frames over the rate:
 * 180000 ticks of 1/90000 are 2 seconds, as are 50 frames at 25. A usable rate is required even
 * when the duration is stated.
 */
function videoLength(stream: JsonObject, frameCount: number): number {
  const rate = positiveRate(stream.avg_frame_rate) ?? positiveRate(stream.r_frame_rate);
  if (!isObject(stream) || rate === undefined) throw code('SOURCE_INVALID');
  const told = Number(stream.duration);
  if (Number.isFinite(told) && told > 0) return told;
  const counted = Number(stream.duration_ts) * (positiveRate(stream.time_base) ?? Number.NaN);
  return Number.isFinite(counted) && counted > 0 ? counted : frameCount / rate;
}
