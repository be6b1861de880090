// What an agent may ask of the preview of a timeline, and the only answers that it gets to see.
import { failure } from '../failure.ts';
import {
  hasOnly,
  isAbsentOr,
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isNotNegative,
  isObject,
  isWholeNumber,
  type JsonObject,
} from '../json-values.ts';
import { toMilliseconds } from '../values/number-grid.ts';

/**
 * What `checkViewAck` lets through: these four members and no others, with the playhead in whole
 * milliseconds.
 */
export interface ViewAcknowledgement {
  readonly ok: true;
  readonly action: string;
  readonly playheadSec: number;
  readonly detail: string;
}

/**
 * As `normalizeSnapshotRequest` leaves it: one to eight times in the order asked, neither sorted
 * nor freed of repeats, and a whole `maxDim` from 160 to 1280.
 */
export interface SnapshotRequest {
  /** In seconds. None lies behind the last picture. */
  readonly times: readonly number[];
  /** Of the longer side. */
  readonly maxDim: number;
}

/**
 * Belongs to the time at the same index of the request.
 */
export interface SnapshotFrame {
  readonly atSec: number;
  readonly path: string;
  readonly width: number;
  readonly height: number;
}

export interface SnapshotAcknowledgement {
  readonly ok: true;
  readonly detail: string;
  readonly frames: readonly SnapshotFrame[];
}

export const MOST_FRAMES = 8;
export const FRAME_SIDE = { least: 160, usual: 768, most: 1280 };
export const SNAPSHOT_FOLDER = '.vesk/.tmp/uploads';
const USUAL_FRAMES = 4;
/**
 * Keeps times short of the very end: on a timeline of 10 seconds the latest is 9.999.
 */
const LAST_PICTURE_SEC = 0.001;
const ACTIONS: readonly unknown[] = ['seek', 'play', 'pause'];
/**
 * The group captures the frame's index: "agent-frame-ab-2-1.5s.jpg" gives "2". The name admits no
 * slash, so a path can't lead out of the folder. The folder is spelled out here again and must
 * change together with `SNAPSHOT_FOLDER`.
 */
const FRAME_PATH = /^\.vesk\/\.tmp\/uploads\/agent-frame-[\w-]+-(\d+)-\d+(?:\.\d+)?s\.jpg$/;

/**
 * `invalid` blames the parameters of the asker, `refused` the answer that came back. Both only
 * make the error, and the caller throws it.
 */
const invalid = (text: string) => failure('INVALID_PARAMS', { text });
const refused = (text: string) => failure('SURFACE_RESPONSE_INVALID', { text });
export function checkViewParams({ action, fromSec, toSec }: JsonObject): {
  action: string;
  fromSec?: number;
  toSec?: number;
} {
  if (!ACTIONS.includes(action)) throw invalid('action must be seek, play, or pause');
  if (!isAbsentOr(fromSec, isNotNegative)) throw invalid('fromSec must be a non-negative finite number');
  if (!isAbsentOr(toSec, isNotNegative)) throw invalid('toSec must be a non-negative finite number');
  if (action === 'seek' && toSec === undefined) throw invalid('seek requires toSec');
  // Equal bounds are refused too, as nothing would play. With one bound missing there is nothing
  // to compare.
  if (action === 'play' && fromSec !== undefined && toSec !== undefined && toSec <= fromSec) {
    throw invalid('play toSec must be greater than fromSec');
  }
  // Absent bounds are left out instead of being set to undefined.
  return {
    action: String(action),
    ...(fromSec !== undefined && { fromSec }),
    ...(toSec !== undefined && { toSec }),
  };
}

/**
 * Checks the parameters again first, so a bad request fails as such before the answer is looked
 * at.
 */
export function checkViewAck(params: JsonObject, acknowledgement: unknown): ViewAcknowledgement {
  const asked = checkViewParams(params);
  if (!isObject(acknowledgement)) throw refused('project.view acknowledgement must be an object');
  const members = ['ok', 'action', 'playheadSec', 'detail'];
  // `hasOnly` finds a surplus member and the count a missing one; together they demand exactly
  // these four.
  if (!hasOnly(acknowledgement, members) || Object.keys(acknowledgement).length < members.length) {
    throw refused('project.view acknowledgement has unexpected fields');
  }
  const { ok, action, playheadSec, detail } = acknowledgement;
  // A playhead of 1.2345 is refused, since rounding to milliseconds changes it.
  const isSound =
    ok === true &&
    action === asked.action &&
    isNotNegative(playheadSec) &&
    toMilliseconds(playheadSec) === playheadSec &&
    isNonEmptyText(detail);
  if (!isSound) throw refused('project.view acknowledgement has an invalid shape or action');
  return { ok, action: asked.action, playheadSec, detail };
}

export function normalizeSnapshotRequest(params: JsonObject, duration: unknown): SnapshotRequest {
  if (!isNotNegative(duration)) throw invalid('timeline duration must be a nonnegative finite number');
  if (!hasOnly(params, ['times', 'fromSec', 'toSec', 'count', 'maxDim'])) {
    throw invalid('project.snapshot contains unknown params');
  }
  const { times, fromSec, toSec, count = USUAL_FRAMES, maxDim = FRAME_SIDE.usual } = params;
  // Reads `params.count` because the local `count` has its default already, which would make every
  // request look like a span.
  const isSpan = [fromSec, toSec, params.count].some((value) => value !== undefined);
  if (times !== undefined && isSpan) throw invalid('times cannot be combined with fromSec, toSec, or count');
  // Times past the end are drawn back, not refused. The inner maximum keeps an empty timeline at 0
  // instead of a negative time.
  const timeOf = (value: unknown): number => {
    if (!isNotNegative(value)) throw invalid('snapshot times must be nonnegative finite numbers');
    return toMilliseconds(Math.min(value, Math.max(0, duration - LAST_PICTURE_SEC)));
  };
  // Without parameters, 10 seconds give 0, 3.333, 6.666 and 9.999. Both ends are clamped before
  // they are compared, so a span from 12 to 15 there shrinks to the one time 9.999.
  const asked = times === undefined ? spread(timeOf(fromSec ?? 0), timeOf(toSec ?? duration), count) : times;
  if (!Array.isArray(asked) || asked.length < 1 || asked.length > MOST_FRAMES) {
    throw invalid(`times must contain 1–${MOST_FRAMES} entries`);
  }
  if (!isFiniteNumber(maxDim)) throw invalid('maxDim must be a finite number');
  // Spread times can fall between milliseconds, so `timeOf` rounds them here; given times are
  // checked here for the first time. A `maxDim` of 2000 becomes 1280, and 100 becomes 160.
  return {
    times: asked.map(timeOf),
    maxDim: Math.min(FRAME_SIDE.most, Math.max(FRAME_SIDE.least, Math.round(maxDim))),
  };
}

function spread(start: number, end: number, count: unknown): number[] {
  if (end < start) throw invalid('toSec must be greater than or equal to fromSec');
  if (!isWholeNumber(count) || count < 1 || count > MOST_FRAMES) {
    throw invalid(`count must be an integer from 1 to ${MOST_FRAMES}`);
  }
  // One moment gives one time, whatever the count. A count of 1 must leave here, as the division
  // below would be by zero.
  if (start === end || count === 1) return [start];
  return Array.from({ length: count }, (_, index) => start + ((end - start) * index) / (count - 1));
}

/**
 * Returns nothing: it throws, or the caller may treat the value as a sound answer to this very
 * request, which must be the normalized one.
 */
export function checkSnapshotAck(
  { times, maxDim }: SnapshotRequest,
  acknowledgement: unknown,
): asserts acknowledgement is SnapshotAcknowledgement {
  if (!isObject(acknowledgement)) throw refused('snapshot ack must be an object');
  const { ok, detail, frames } = acknowledgement;
  const isWhole =
    hasOnly(acknowledgement, ['ok', 'detail', 'frames']) &&
    ok === true &&
    isNonBlank(detail) &&
    Array.isArray(frames) &&
    frames.length === times.length;
  if (!isWhole) throw refused('snapshot ack shape/count does not match the request');
  const paths = new Set<unknown>();
  for (const [index, frame] of frames.entries()) {
    if (!isObject(frame)) throw refused(`frame ${index} must be an object`);
    const { atSec, path, width, height } = frame;
    if (!hasOnly(frame, ['atSec', 'path', 'width', 'height'])) {
      throw refused(`frame ${index} contains non-contract fields`);
    }
    // Compared exactly and by position, so the right frames in another order are refused.
    if (atSec !== times[index]) throw refused(`frame ${index} time does not match the normalized request`);
    if (FRAME_PATH.exec(String(path))?.[1] !== String(index)) {
      throw refused(`frame ${index} path is not a transient snapshot JPEG`);
    }
    if (paths.has(path)) throw refused('snapshot frame paths must be unique');
    paths.add(path);
    if (![width, height].every((side) => isWholeNumber(side) && side >= 1 && side <= maxDim)) {
      throw refused(`frame ${index} dimensions exceed maxDim`);
    }
  }
}
