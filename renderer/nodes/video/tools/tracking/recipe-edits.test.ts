/*
 * Checks the plan edits in chains, as each returns a new value for the next one to take. Where a
 * whole plan results, planProblem must find nothing wrong with it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TrackingQuad } from '../../../../../config/contracts/media/video-tracking-recipe.ts';
import {
  asEffect,
  keyframeAt,
  newLayer,
  newTarget,
  planProblem,
  trackingPlan,
  withKeyframe,
  withoutKeyframe,
  withoutTarget,
  withTarget,
} from './recipe-edits.ts';

test('a first plan can be carried out as it is, and a place that is moved later corrects only from there on', () => {
  const plan = trackingPlan({}, 'object');
  assert.equal(planProblem(plan), undefined);
  const [target] = plan.targets;
  const moved: TrackingQuad = [
    [0.1, 0.1],
    [0.2, 0.1],
    [0.2, 0.2],
    [0.1, 0.2],
  ];
  // 2.01 is within 0.02 of the correction at 2, so the second edit changes that one and keeps its
  // time and quad. Two keyframes remain, not three.
  const corrected = withKeyframe(withKeyframe(target!, 2, { quad: moved }), 2.01, { visible: false });
  assert.equal(planProblem(withTarget(plan, corrected)), undefined);
  assert.deepEqual(
    corrected.keyframes.map(({ time, visible }) => [time, visible]),
    [
      [0, true],
      [2, false],
    ],
  );
  // 1.9 plus the 0.02 of tolerance is still before 2, so the first place holds.
  assert.notEqual(keyframeAt(corrected, 1.9).quad, moved);
  assert.equal(keyframeAt(corrected, 5).quad, moved);
  // Only the keyframe at 2 goes; the one at 0 can't be removed.
  assert.deepEqual(withoutKeyframe(withoutKeyframe(corrected, 2), 0), target);
});

test('an effect that becomes another one keeps how strong it shows, and one that stays what it is keeps all', () => {
  const words = { ...newLayer('text'), text: '出口', opacity: 0.5 };
  assert.equal(asEffect(words, 'text'), words);
  const { text, opacity, amount } = asEffect(words, 'blur');
  // 12 is what a new blur starts with, as the amount isn't carried over.
  assert.deepEqual([text, opacity, amount], [undefined, 0.5, 12]);
});

test('an object that goes takes along what pointed at it', () => {
  const plan = trackingPlan({}, 'one');
  const [one] = plan.targets;
  const two = { ...newTarget(plan.targets, 'two'), occludes: [one!.id] };
  assert.notEqual(two.id, one!.id);
  const both = {
    ...plan,
    targets: [one!, two],
    motion: { ...plan.motion, mode: 'follow' as const, targetId: one!.id },
  };
  assert.equal(planProblem(both), undefined);
  const left = withoutTarget(both, one!.id);
  assert.equal(planProblem(left), undefined);
  // One object is left, so counting starts at 2, but object-2 is taken.
  assert.equal(newTarget(left.targets, 'three').id, 'object-3');
});
