// How an edit of a timeline is taken back. Each entry keeps what could be edited, before and after it.

import { failure } from '../../../../config/contracts/failure.ts';
import {
  clone,
  equalJson,
  isCount,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
} from '../../../../config/contracts/json-values.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  editorCaption,
  editorClip,
  FRAME,
} from '../../../../config/contracts/plugins/clip-project/editor-records.ts';
import { durationOf, workingCopy } from './timeline.ts';

const KEPT = ['tracks', 'trackStates', 'trackNames', 'transitions', 'mediaLibrary', 'markers'];
const MAX_ENTRIES = 100;
/** Of their text. */
const MAX_LENGTH = 2_000_000;
const MAX_STEPS = 20;

export const timelineHistoryProjection = (state: DezuDezuruTimeline): JsonObject => ({
  totalDuration: durationOf(state),
  ...structuredClone(pick(state, KEPT)),
});

interface History {
  readonly cursor: number;
  readonly entries: readonly JsonObject[];
}

function historyOf({ timelineHistory }: JsonObject): History {
  if (timelineHistory === undefined) return { cursor: -1, entries: [] };
  const { cursor, entries } = objectOf(timelineHistory);
  const list = listOf(entries).filter(isObject);
  const isSound = (cursor === -1 || isCount(cursor)) && (cursor as number) < Math.max(list.length, 0);
  if (!isSound) throw failure('timeline_history_invalid', { text: 'timeline history cursor is invalid' });
  return { cursor: cursor as number, entries: list };
}

/** The editor writes down more of a clip than was said of it: only what one sees and hears counts as a change. */
function seenIn(projection: unknown) {
  const { tracks, transitions, markers } = objectOf(projection);
  const clips = Object.entries(objectOf(tracks)).flatMap(([key, own]) =>
    listOf(own)
      .filter(isObject)
      .map((clip) => (key.startsWith('t') ? editorCaption(clip, key, FRAME) : editorClip(clip, key, FRAME))),
  );
  return clone({ clips: Object.fromEntries(clips.map((clip) => [clip.id, clip])), transitions, markers });
}

/** What was changed in the editor meanwhile is a step of its own: taking back an earlier one must not lose it. */
function wholeHistory(state: DezuDezuruTimeline): History {
  const { cursor, entries } = historyOf(state);
  const expected = entries[cursor]?.after ?? entries[0]?.before;
  const after = timelineHistoryProjection(state);
  if (expected === undefined || equalJson(seenIn(expected), seenIn(after))) return { cursor, entries };
  const createdAt = Date.now();
  const id = `timeline_ui_${createdAt}_${entries.length}`;
  const change = { id, summary: 'changed in the editor', createdAt, before: expected, after };
  return { cursor: cursor + 1, entries: [...entries.slice(0, cursor + 1), change] };
}

/** What could have been done again goes with a new edit. The card holds all of it, so of long timelines fewer steps are kept. */
export function withHistoryEntry(before: DezuDezuruTimeline, entry: JsonObject): JsonObject {
  const { cursor, entries } = wholeHistory(before);
  let length = 0;
  const newest = [entry, ...entries.slice(0, cursor + 1).toReversed()].slice(0, MAX_ENTRIES);
  const kept = newest.filter((each) => {
    length += JSON.stringify(each).length;
    return each === entry || length <= MAX_LENGTH;
  });
  return { cursor: kept.length - 1, entries: kept.toReversed() };
}

export function stepTimelineHistory(
  given: DezuDezuruTimeline,
  action: 'undo' | 'redo',
  steps = 1,
): { state: DezuDezuruTimeline; result: JsonObject } {
  if (!isCount(steps) || steps < 1 || steps > MAX_STEPS) {
    throw failure('INVALID_PARAMS', { text: 'steps 必须是 1–20 的正整数' });
  }
  const { cursor, entries } = wholeHistory(given);
  let at = cursor;
  let taken = 0;
  let restored: unknown;
  while (taken < steps) {
    const entry = entries[action === 'undo' ? at : at + 1];
    if (!entry) break;
    restored = action === 'undo' ? entry.before : entry.after;
    at += action === 'undo' ? -1 : 1;
    taken += 1;
  }
  const state = workingCopy({ ...given, ...structuredClone(objectOf(restored)) });
  state.timelineHistory = { cursor: at, entries };
  const short = taken < steps ? ` (stack ran out after ${taken} of ${steps})` : '';
  const result = {
    ok: taken > 0,
    action,
    stepsTaken: taken,
    canUndo: at >= 0,
    canRedo: at < entries.length - 1,
    detail: taken === 0 ? `nothing to ${action}` : `${action} ×${taken}${short}`,
  };
  return { state, result };
}
