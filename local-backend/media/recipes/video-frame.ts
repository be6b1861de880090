// Takes one frame out of a video.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { PICTURE_COLORS, shownColors } from '../../assets/film-colors.ts';
import { linkedSubtitleFilter } from '../processing/linked-subtitles.ts';
import type { ActionRun, MediaTransformPlan, SourceMedia } from '../transform/media-action.ts';
import { plain } from './filter-text.ts';
import { pngResult, QUIET } from './picture.ts';

/** The very last frames of many videos can't be decoded: earlier ones are tried, from the end. */
const BEFORE_THE_END = [0.05, 0.1, 0.25, 0.5, 1, 2];

export async function planVideoFrame(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, place } = run;
  const output = place('frame.png');
  const subtitles = await linkedSubtitleFilter(run);
  const times = frameTimes(settings, source);
  const film = { file: source.file, colors: shownColors(source.report) };
  const at = (time: unknown) => frameExtractionArgs(time, film, output, subtitles);
  const otherwise = (failure: string, attempts: number) => {
    const leftNothing = failure === 'MEDIA_TRANSFORM_OUTPUT_MISSING';
    if (attempts < times.length && (leftNothing || settings.position)) return at(times[attempts]);
    if (leftNothing && times.length > 1) throw new Error('MEDIA_TRANSFORM_FRAME_UNDECODABLE');
    return undefined;
  };
  return [pngResult(output, 'frame', { args: at(times[0]), otherwise })];
}

export function requireFramePosition({ position }: JsonObject): void {
  if (position !== undefined && position !== 'first' && position !== 'last') {
    throw new Error('MEDIA_TRANSFORM_FRAME_POSITION_INVALID');
  }
}

/** `filter` is given the time that the frame has in the film. */
export function frameExtractionArgs(
  atSec: unknown,
  { file, colors = [] }: { file: string; colors?: readonly string[] },
  output: string,
  filter?: string,
): string[] {
  const time = Number(atSec);
  const seek = plain(Number.isFinite(time) ? Math.max(0, time) : 0);
  const filters = [...colors, ...(filter === undefined ? [] : [filter]), PICTURE_COLORS].join(',');
  const timed = filter === undefined ? [] : ['-copyts'];
  return [...QUIET, '-y', '-ss', seek, ...timed, '-i', file, '-vf', filters, '-frames:v', '1', output];
}

export function lastFrameTimes(pictureEnd: number): number[] {
  return Array.from(
    new Set([...BEFORE_THE_END, pictureEnd].map((before) => Math.max(0, round(pictureEnd - before)))),
  );
}

function frameTimes(
  { position, frameTime }: JsonObject,
  { duration = 0, pictureEnd = duration }: SourceMedia,
): unknown[] {
  if (position === undefined) {
    const time = Number(frameTime ?? 0);
    // Where no frame begins any more, the last one still stands on the screen. That of a longer film is never its first one.
    const isLast = (last: number) => last < time && (last > 0 || pictureEnd <= BEFORE_THE_END.at(-1)!);
    return [frameTime, ...(time < duration ? lastFrameTimes(pictureEnd).filter(isLast) : [])];
  }
  if (position === 'first') return [0];
  if (!(Number.isFinite(duration) && duration > 0)) {
    throw new Error('MEDIA_TRANSFORM_FRAME_DURATION_INVALID');
  }
  return lastFrameTimes(pictureEnd);
}

/** To the microsecond: 10 − 0.1 is 9.9. */
const round = (seconds: number): number => Math.round(seconds * 1e6) / 1e6;
