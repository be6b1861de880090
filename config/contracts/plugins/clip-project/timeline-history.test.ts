/*
 * Exercises the undo history from recording to stepping. Recorded changes are spread back over the
 * timeline they came from, since the history travels inside that object, and each later call reads
 * it from there. The cases then step past both ends, branch off after a redo, feed in broken
 * histories, and compare what the editor stored with what was there before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type JsonObject, objectOf } from '../../json-values.ts';
import {
  recordTimelineChange,
  stepTimelineHistory,
  timelineHistoryProjection,
  withEditorStep,
} from './timeline-history.ts';

const clip = (startTime: number): JsonObject => ({ id: 'one', startTime, duration: 1 });
const timeline = (startTime: number, more: JsonObject = {}): JsonObject => ({
  title: 'Cut',
  tracks: { v1: [clip(startTime)] },
  ...more,
});
const startOf = (state: JsonObject) => (objectOf(state.tracks).v1 as JsonObject[])[0]!.startTime;
/** Moved to 1, and then to 2. */
function moved(): JsonObject {
  const [first, second] = [1, 2].map((start) => ({ tracks: { v1: [clip(start)] } }));
  // The answer holds only the changes and the history, so the title survives only through the
  // spread. After the second call the cursor is 1, over two entries.
  const once = { ...timeline(0), ...recordTimelineChange(timeline(0), first!, 'moved', 5) };
  return { ...once, ...recordTimelineChange(once, second!, 'moved again', 6) };
}

test('steps are taken back and made again, as many as there are', () => {
  // Three steps are asked of two entries: the cursor goes 1, 0, -1 and the third finds nothing.
  const undone = stepTimelineHistory({ ...moved(), markers: ['kept'], currentTime: 3 }, 'undo', 3);
  assert.deepEqual(undone.result, {
    ok: true,
    action: 'undo',
    stepsTaken: 2,
    canUndo: false,
    canRedo: true,
    summary: {
      projectName: 'Cut',
      durationSec: 1,
      trackCount: 1,
      clipCount: 1,
      mediaCount: 0,
      playheadSec: 0,
    },
    detail: 'undo ×2 (stack ran out after 2 of 3)',
  });
  assert.deepEqual([startOf(undone.data), undone.data.currentTime], [0, undefined]);
  const again = stepTimelineHistory(undone.data, 'redo');
  assert.equal(startOf(again.data), 1);
  assert.equal(stepTimelineHistory(timeline(0), 'redo').result.detail, 'nothing to redo');

  // What is done now takes the place of what could have been made again.
  const { timelineHistory } = recordTimelineChange(again.data, { tracks: { v1: [clip(9)] } }, 'moved away');
  // The redo left the cursor at 0, so 'moved again' is cut off before the new entry is added.
  assert.deepEqual(
    [timelineHistory.cursor, timelineHistory.entries.map(({ summary }) => summary)],
    [1, ['moved', 'moved away']],
  );
});

test('a history that was tampered with is refused', () => {
  const { cursor, entries } = moved().timelineHistory as { cursor: number; entries: JsonObject[] };
  const [first, second] = entries as [JsonObject, JsonObject];
  // Each row breaks one rule. Cursor 100 does lie within 101 entries, so there the length alone is
  // refused.
  const faults: [history: unknown, fault: RegExp][] = [
    [{ cursor: 2, entries }, /cursor is invalid/],
    [{ cursor, entries, more: 1 }, /cursor is invalid/],
    [{ cursor: 100, entries: Array(101).fill(first) }, /cursor is invalid/],
    [{ cursor, entries: [first, { ...second, id: first.id }] }, /entry is invalid/],
    [{ cursor, entries: [{ ...first, before: { tracks: [] } }, second] }, /entry is invalid/],
  ];
  for (const [timelineHistory, fault] of faults) {
    assert.throws(() => stepTimelineHistory({ ...moved(), timelineHistory }, 'undo'), fault);
  }
  // Infinity passes through the sum of start and duration, so it shows up in totalDuration.
  const endless = timeline(Number.POSITIVE_INFINITY);
  assert.throws(() => timelineHistoryProjection(endless), /not finite JSON at \$\.totalDuration$/);
  for (const steps of [0, 21, 1.5]) {
    assert.throws(() => stepTimelineHistory(moved(), 'undo', steps), /steps 必须是 1–20 的正整数/);
  }
});

test('a change in the editor is a step, and what it only says in more words is none', (context) => {
  const warned = context.mock.method(console, 'warn', () => {});
  // The same object comes back, without a history: these defaults change nothing seen or heard.
  const told = timeline(0, { tracks: { v1: [{ ...clip(0), volume: 1, reverse: false, effects: [] }] } });
  assert.equal(withEditorStep(timeline(0), told), told);
  const stored = withEditorStep(timeline(0), timeline(4));
  assert.equal(startOf(stepTimelineHistory(stored, 'undo').data), 0);
  // Whatever a program of others reports is stored.
  const odd = timeline(4, { markers: [new Map()] });
  // A Map is no plain JSON, so the projection throws and the state is stored without a step. The
  // count of one also proves that the calls above didn't warn.
  assert.equal(withEditorStep(timeline(0), odd), odd);
  assert.equal(warned.mock.callCount(), 1);
});
