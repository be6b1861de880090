/*
 * Checks the arithmetic of pulling at clips: trimming, fading and snapping, each at its limits as
 * well as in the middle. The clips are built by hand with a start and an end, so no timeline has
 * to be laid out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { newLine } from '../draft/script-edits.ts';
import { type ClipEdge, fadedLine, snappedStart, trimmedLine } from './clip-edits.ts';

/**
 * `startMs` is set on the placement only. The line has no start of its own, which is why trimming
 * the end is expected to leave it undefined.
 */
const placed = (startMs: number, endMs: number, line: Partial<AudioDialogueLine> = {}) => ({
  line: newLine(line),
  startMs,
  endMs,
  trackId: 'track-a',
  color: '',
});

test('trimming cuts the sound and leaves the rest of it where it is heard', () => {
  const trim = { startMs: 200, endMs: 800 };
  // In the fifth case 200 ms are cut off but only 50 lie before the clip, so the cut can go back
  // to 150 and no further. In the sixth, 100 ms must remain: the cut stops at 700.
  const cases: [from: ReturnType<typeof placed>, edge: ClipEdge, by: number, line: object][] = [
    [placed(500, 1500), 'start', 300, { startMs: 800, trim: { startMs: 300, endMs: 1000 } }],
    [placed(500, 1500), 'end', -300, { startMs: undefined, trim: { startMs: 0, endMs: 700 } }],
    [placed(500, 1500), 'end', 300, { startMs: undefined, trim: undefined }],
    [placed(500, 1100, { trim }), 'start', -900, { startMs: 300, trim: { startMs: 0, endMs: 800 } }],
    [placed(50, 650, { trim }), 'start', -900, { startMs: 0, trim: { startMs: 150, endMs: 800 } }],
    [placed(500, 1100, { trim }), 'start', 900, { startMs: 1000, trim: { startMs: 700, endMs: 800 } }],
    [placed(500, 1100, { trim }), 'end', -900, { startMs: undefined, trim: { startMs: 200, endMs: 300 } }],
  ];
  for (const [from, edge, by, expected] of cases) {
    const { startMs, trim: cut } = trimmedLine(from, edge, by, 1000);
    assert.deepEqual({ startMs, trim: cut }, expected, `${edge} ${by}`);
  }
  // A sound that is shorter than any cut, and one that begins at the latest start.
  assert.equal(trimmedLine(placed(0, 52), 'start', 30, 52).startMs, 0);
  assert.equal(trimmedLine(placed(600_000, 601_000), 'start', 300, 1000).startMs, 600_000);
  // Without a take only the assumed length changes: 1000 + 500.
  const unspoken = trimmedLine(placed(0, 1000), 'end', 500, undefined);
  assert.deepEqual([unspoken.provisionalMs, unspoken.trim], [1500, undefined]);
});

test('a fade is never longer than its clip, and none is nothing', () => {
  assert.equal(fadedLine(placed(0, 400), 'start', 900).fadeInMs, 400);
  // A script with a longer one could not be saved.
  assert.equal(fadedLine(placed(0, 900_000), 'start', 700_000).fadeInMs, 600_000);
  // The field has to be gone, not zero.
  assert.ok(!('fadeOutMs' in fadedLine(placed(0, 400, { fadeOutMs: 50 }), 'end', -3)));
});

test('a dragged clip catches with either end', () => {
  // The start is 40 away from 1000, within 50. In the next case the end, at 980, is the nearer one
  // and moves the start by 20.
  assert.equal(snappedStart(1040, 500, [1000], 50), 1000);
  assert.equal(snappedStart(480, 500, [1000], 50), 500);
  assert.equal(snappedStart(700, 200, [1000], 50), 700);
  assert.equal(snappedStart(-300, 200, [], 50), 0);
  assert.equal(snappedStart(900_000, 200, [], 50), 600_000);
});
