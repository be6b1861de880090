/*
 * Gives outputSummary a report beyond its limits and checks what is left: 800 of 900 letters, 40
 * of 41 shots, three of four pieces of evidence. A report without shots must be refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { outputSummary } from './video-structure.ts';

test('of a long analysis an agent gets the beginning, and is told so', () => {
  const evidence = ['e'.repeat(200), 2, 'three', 'four'];
  const shots = Array.from({ length: 41 }, (_, index) => ({ index, base: { label: 'still', evidence } }));
  const found = outputSummary({ summary: { verdict: 'v'.repeat(900) }, shots });
  assert.deepEqual([found.verdict.length, found.timeline.length, found.timelineTruncated], [800, 40, true]);
  assert.deepEqual(found.timeline[0]?.evidence, ['e'.repeat(180), '2', 'three']);
  assert.throws(() => outputSummary({ summary: { verdict: '' }, shots: [] }), /VEXLO_VIDEO_REPORT_INVALID/);
});
