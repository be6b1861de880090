// How an edit of a timeline is taken back, whoever has made it. Each entry keeps what could be edited, before and after it.
import { failure } from '../../failure.ts';
import {
  clone,
  equalJson,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  isText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  pick,
} from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';
import { assertPlainJson, copyPlainJson, hasExactKeys, isDenseList } from '../../values/plain-data.ts';
import type { DezuDezuruTimeline } from './clip-timeline.ts';
import { editorCaption, editorClip, FRAME } from './editor-records.ts';
import { allClips, durationOf, randomMark, workingCopy } from './timeline-clips.ts';

export interface TimelineHistoryEntry extends JsonObject {
  readonly id: string;
  readonly summary: string;
  readonly createdAt: number;
  readonly before: JsonObject;
  readonly after: JsonObject;
}

export interface TimelineHistory extends JsonObject {
  /** The entry whose later state is the current one; -1 where nothing can be taken back. */
  readonly cursor: number;
  readonly entries: readonly TimelineHistoryEntry[];
}

const KEPT = ['trackStates', 'trackNames', 'transitions', 'mediaLibrary', 'markers'];
const ENTRY = ['id', 'summary', 'createdAt', 'before', 'after'];
const MAX_ENTRIES = 100;
/** Of their text: the card is compared and sent with each edit. */
const MAX_LENGTH = 1_000_000;
const MAX_STEPS = 20;
const EDITED = 'changed in the editor';
const OF_USER = 'timeline_ui_';

export function timelineHistoryProjection(timeline: JsonObject): JsonObject {
  const { tracks } = workingCopy(timeline);
  const clips = Object.values(tracks).flat();
  const projection = copyPlainJson({
    totalDuration: clips.reduce(
      (end, clip) => Math.max(end, timeOf(clip.startTime) + timeOf(clip.duration)),
      0,
    ),
    tracks,
    ...pick(timeline, KEPT),
  });
  requireProjection(projection);
  return projection;
}

/** A number that is none would be lost in what is kept: it has to show. */
const timeOf = (value: unknown): number => (typeof value === 'number' ? value : finite(value));

function requireProjection(projection: unknown): void {
  const isSound =
    hasExactKeys(projection, ['totalDuration', 'tracks', ...KEPT], ['totalDuration', 'tracks']) &&
    isFiniteNumber(projection.totalDuration) &&
    isObject(projection.tracks) &&
    Object.values(projection.tracks).every((clips) => isDenseList(clips) && clips.every(isObject));
  if (!isSound) throw invalid('entry');
  assertPlainJson(projection);
}

const invalid = (part: 'cursor' | 'entry') =>
  failure('timeline_history_invalid', { text: `timeline history ${part} is invalid` });

function historyOf({ timelineHistory }: JsonObject): TimelineHistory {
  if (timelineHistory === undefined) return { cursor: -1, entries: [] };
  const isSound =
    hasExactKeys(timelineHistory, ['cursor', 'entries'], ['cursor', 'entries']) &&
    isDenseList(timelineHistory.entries) &&
    timelineHistory.entries.length <= MAX_ENTRIES &&
    isWholeNumber(timelineHistory.cursor) &&
    timelineHistory.cursor >= -1 &&
    timelineHistory.cursor < timelineHistory.entries.length;
  if (!isSound) throw invalid('cursor');
  return timelineHistory as TimelineHistory;
}

function requireEntries({ entries }: TimelineHistory): void {
  const ids = new Set<unknown>();
  for (const entry of entries) {
    const isSound =
      hasExactKeys(entry, ENTRY, ENTRY) &&
      isNonEmptyText(entry.id) &&
      !ids.has(entry.id) &&
      isText(entry.summary) &&
      isFiniteNumber(entry.createdAt);
    if (!isSound) throw invalid('entry');
    ids.add(entry.id);
    requireProjection(entry.before);
    requireProjection(entry.after);
  }
}

/** The editor writes down more of a clip than was said of it: only what one sees and hears counts as a change. */
function seenIn(projection: unknown) {
  const { tracks, transitions, markers, mediaLibrary } = objectOf(projection);
  const clips = Object.entries(objectOf(tracks)).flatMap(([key, own]) =>
    listOf(own)
      .filter(isObject)
      .map((clip) => (key.startsWith('t') ? editorCaption(clip, key, FRAME) : editorClip(clip, key, FRAME))),
  );
  // None of them is the same as no list of them.
  const media = Object.fromEntries(listOf(mediaLibrary).map((each) => [String(objectOf(each).id), true]));
  const others = { transitions: listOf(transitions), markers: listOf(markers), media };
  return clone({ clips: Object.fromEntries(clips.map((clip) => [clip.id, clip])), ...others });
}

const isSeenTheSame = (one: unknown, other: unknown): boolean => equalJson(seenIn(one), seenIn(other));

/** The card holds all of them, so of long ones fewer are kept: the newest, and always the last one. */
export function newestKept<Entry>(entries: readonly Entry[]): Entry[] {
  let length = 0;
  const newest = entries.slice(-MAX_ENTRIES).reverse();
  const end = newest.findIndex((each, index) => {
    length += JSON.stringify(each).length;
    return index > 0 && length > MAX_LENGTH;
  });
  return (end < 0 ? newest : newest.slice(0, end)).reverse();
}

/** What could have been done again goes with a new step. */
function withStep({ cursor, entries }: TimelineHistory, step: TimelineHistoryEntry): TimelineHistory {
  const kept = newestKept([...entries.slice(0, cursor + 1), step]);
  return { cursor: kept.length - 1, entries: kept };
}

/** Answers the changes as they are kept, together with the history that knows of them. */
export function recordTimelineChange(
  timeline: JsonObject,
  changes: JsonObject,
  summary: string,
  now = Date.now(),
): JsonObject & { readonly timelineHistory: TimelineHistory } {
  const next = copyPlainJson(changes);
  const step = {
    id: `${OF_USER}${now}_${randomMark(6)}`,
    summary,
    createdAt: now,
    before: timelineHistoryProjection(timeline),
    after: timelineHistoryProjection({ ...timeline, ...next }),
  };
  return { ...next, timelineHistory: withStep(historyOf(timeline), step) };
}

/** A change that no step speaks of becomes one of its own: taking back an earlier one must not lose it. */
function wholeHistory(timeline: JsonObject, current: JsonObject): TimelineHistory {
  const history = historyOf(timeline);
  const { cursor, entries } = history;
  const expected = entries[cursor]?.after ?? entries[0]?.before;
  if (expected === undefined) return history;
  // What a step doesn't speak of stays as it is when that is taken back.
  if (isSeenTheSame(expected, pick(current, Object.keys(expected)))) return history;
  return recordTimelineChange({ ...timeline, ...expected }, current, 'changed meanwhile').timelineHistory;
}

/** What the editor has stored, with a step for it. One that only knows more of the same clips is none. */
export function withEditorStep(before: JsonObject, after: JsonObject): JsonObject {
  try {
    const old = workingCopy(before);
    const changes = timelineHistoryProjection(workingCopy(after));
    if (isSeenTheSame(timelineHistoryProjection(old), changes)) return after;
    const { timelineHistory } = recordTimelineChange(old, changes, EDITED);
    return { ...after, timelineHistory };
  } catch (error) {
    // A program of others has written it: whatever it is, it gets stored.
    console.warn('[clip-editor] a change can’t be taken back by agents', error);
    return after;
  }
}

export const withAgentStep = (timeline: JsonObject, step: TimelineHistoryEntry): TimelineHistory =>
  withStep(wholeHistory(timeline, step.before), step);

export function stepTimelineHistory(
  timeline: JsonObject,
  action: 'undo' | 'redo',
  steps: unknown = 1,
): {
  data: DezuDezuruTimeline;
  result: JsonObject & { readonly ok: boolean };
  /** Some of it was done in the editor, by a person. */
  isOfUser: boolean;
} {
  if (!isPositiveWhole(steps) || steps > MAX_STEPS) {
    throw failure('INVALID_PARAMS', { text: 'steps 必须是 1–20 的正整数' });
  }
  const { cursor, entries } = wholeHistory(timeline, timelineHistoryProjection(timeline));
  requireEntries({ cursor, entries });
  let at = cursor;
  let taken = 0;
  let restored: JsonObject | undefined;
  while (taken < steps) {
    const entry = entries[action === 'undo' ? at : at + 1];
    if (!entry) break;
    restored = action === 'undo' ? entry.before : entry.after;
    at += action === 'undo' ? -1 : 1;
    taken += 1;
  }
  const stepped = entries.slice(Math.min(at, cursor) + 1, Math.max(at, cursor) + 1);
  const data = workingCopy({ ...timeline, ...copyPlainJson(restored ?? {}) });
  data.timelineHistory = { cursor: at, entries };
  const short = taken < steps ? ` (stack ran out after ${taken} of ${steps})` : '';
  const result = {
    ok: taken > 0,
    action,
    stepsTaken: taken,
    canUndo: at >= 0,
    canRedo: at < entries.length - 1,
    summary: {
      ...(data.title !== undefined && { projectName: data.title }),
      durationSec: durationOf(data),
      trackCount: Object.keys(data.tracks).length,
      clipCount: allClips(data).length,
      mediaCount: data.mediaLibrary.length,
      playheadSec: 0,
    },
    detail: taken === 0 ? `nothing to ${action}` : `${action} ×${taken}${short}`,
  };
  return { data, result, isOfUser: stepped.some(({ id }) => id.startsWith(OF_USER)) };
}
