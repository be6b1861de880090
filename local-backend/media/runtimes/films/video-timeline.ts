// Measures a video frame by frame, for programs that draw all of its frames anew: they need every frame at its time.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { keptColors } from '../../../assets/film-colors.ts';
import { runCaptured } from '../../../processes/captured-run.ts';
import { ONLY_MEDIA, singleFile } from '../../../processes/single-file.ts';

/**
 * The facts both frame programs work from. They are spread into the job of the worker, so renaming
 * a field here changes what the worker reads.
 */
export interface VideoTimeline {
  readonly width: number;
  readonly height: number;
  /** Of the small pictures in which things are followed. */
  readonly trackingSize: readonly [width: number, height: number];
  readonly fps: number;
  /** As ffmpeg writes it, such as "30000/1001". */
  readonly fpsExpression: string;
  readonly expectedFrames: number;
  readonly maxFrames: number;
  /** The filters with which the pixels of its frames keep their colours. */
  readonly colors: string;
}

const TIMEOUT_MS = 120_000;
/**
 * The output grows with the film, as each frame adds a timestamp. Four MiB leave about 233 bytes
 * for each of 18,000 frames.
 */
const MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
const MAX_FRAMES = 18_000;
const MAX_PIXELS = 64 * 1024 * 1024;
const MAX_TRACKED_SIDE = 1280;
const MAX_TRACKED_PIXELS = 1280 * 720;
/** Seconds. */
const TOLERANCE = 0.001;
/**
 * Asking for frame timestamps makes ffprobe go through the whole film, so expectedFrames is a true
 * count and not the one a container claims.
 */
const ENTRIES =
  'stream=width,height,avg_frame_rate,r_frame_rate,color_space,color_primaries,color_transfer:stream_tags=rotate:stream_side_data=rotation:format=duration:' +
  'frame=best_effort_timestamp_time';

/** What a model has made of a part of a film is taken as it comes. */
export async function readTimeline(
  command: string,
  source: string,
  signal?: AbortSignal,
  { generatedRegion = false } = {},
): Promise<VideoTimeline> {
  // Only the first video stream is measured.
  const args = [
    ...['-v', 'error', '-select_streams', 'v:0', '-show_entries', ENTRIES],
    ...['-of', 'json', ...ONLY_MEDIA, singleFile(source)],
  ];
  const probed = await runCaptured(command, args, {
    signal,
    timeout: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  // Stands before the exit code is judged, so a cancelled probe isn't reported as an unreadable
  // film.
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
  if (probed.exit.code !== 0 || probed.endedBy) {
    throw failure('film_timeline_unreadable');
  }
  return timelineOf(JSON.parse(probed.stdout.toString('utf8')), generatedRegion);
}

/**
 * Takes the parsed report and starts no program. With generatedRegion the limits on length, size,
 * rotation and starting time fall away, but even steps and a usable rate are still required.
 */
export function timelineOf(report: unknown, generatedRegion = false): VideoTimeline {
  const { streams, frames, format } = objectOf(report);
  const stream = objectOf(Array.isArray(streams) ? streams[0] : undefined);
  const fpsExpression = textOf(stream.avg_frame_rate);
  // "25/1" gives 25, while "0/0" gives NaN, which the finite check below refuses.
  const [numerator, denominator] = fpsExpression.split('/').map(Number);
  const fps = Number(numerator) / Number(denominator);
  // A frame without a timestamp becomes NaN and later fails the test for evenness; it isn't
  // skipped.
  const times = listOf(frames).map((frame) =>
    Number(objectOf(frame).best_effort_timestamp_time ?? Number.NaN),
  );
  // The third argument is the code for a part made by a model. Where it is left out, both kinds of
  // film share one code.
  const ensure = (holds: boolean, film: string, region = film) => {
    if (!holds) throw failure(generatedRegion ? region : film);
  };

  // An absent or unreadable duration doesn't refuse the film, since the comparison is written as
  // "not over 600"; the frame limit still holds.
  const seconds = Number(objectOf(format).duration ?? 0);
  const isShort = fps <= 120 && times.length <= MAX_FRAMES && !(seconds > 600);
  ensure(
    Number.isFinite(fps) && fps > 0 && times.length > 0 && (generatedRegion || isShort),
    'film_too_long_to_track',
    'region_result_unreadable',
  );
  const [width, height] = [Number(stream.width), Number(stream.height)];
  const isSide = (side: number) =>
    Number.isInteger(side) && (generatedRegion ? side > 0 : side >= 16 && side <= 16_384);
  ensure(
    isSide(width) && isSide(height) && (generatedRegion || width * height <= MAX_PIXELS),
    'film_too_large_to_track',
  );
  ensure(generatedRegion || !isTurned(stream), 'film_marked_as_turned');
  // Each step is compared with 1 / fps, within a millisecond: at 25 frames a second, 0.04 to 0.09
  // is 0.01 off and fails. The workers draw frames at a constant rate, so uneven ones would drift
  // from the sound.
  const isSteady = times.every(
    (time, index) =>
      Number.isFinite(time) && (index === 0 || Math.abs(time - times[index - 1]! - 1 / fps) <= TOLERANCE),
  );
  ensure(
    isSteady && (generatedRegion || Math.abs(times[0]!) <= TOLERANCE),
    'film_frames_uneven',
    'region_result_uneven',
  );

  // The smallest factor wins, and 1 keeps small films from growing. For 1920 × 1080 side and area
  // both give two thirds, hence 1280 × 720.
  const scale = Math.min(
    1,
    MAX_TRACKED_SIDE / Math.max(width, height),
    Math.sqrt(MAX_TRACKED_PIXELS / (width * height)),
  );
  // A very narrow film could round down to nothing, so a side has at least 2 pixels.
  const small = (side: number) => Math.max(2, Math.floor(side * scale));
  return {
    width,
    height,
    trackingSize: [small(width), small(height)],
    fps,
    fpsExpression,
    expectedFrames: times.length,
    maxFrames: generatedRegion ? times.length : MAX_FRAMES,
    colors: keptColors(stream),
  };
}

/**
 * Rotation may stand in a tag or in side data, so both are asked. -90 and "180" count as turned,
 * 360 doesn't, and a value that isn't a number counts as turned.
 */
function isTurned({ tags, side_data_list: sideData }: JsonObject): boolean {
  const turns = [objectOf(tags).rotate, ...listOf(sideData).map(rotationOf)];
  return turns.some((turn) => turn !== undefined && Number(turn) % 360 !== 0);
}

const rotationOf = (data: unknown): unknown => (isObject(data) ? data.rotation : undefined);
