/*
 * These tests pin down how a list of rated shots becomes a tension arc: which weaknesses are named
 * and in what order, which input is refused, and what accepting a suggestion changes. Most go
 * through arcOf, which takes the shot ids from the points themselves, so the rules on count and
 * order hold by construction. The refusal test calls buildTensionArc directly, because it needs
 * ids and points that disagree. The last test passes an accepted arc on to storyReviewIssues and
 * then repeats this with a warning removed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { finding } from '../../contracts/failure.ts';
import type { TensionPoint } from '../../contracts/story-vocabulary.ts';
import { storyReviewIssues } from './story-review-issues.ts';
import { acceptTensionSuggestions, buildTensionArc } from './tension-arc.ts';

const point = (shotId: string, intensity: number, more: Partial<TensionPoint> = {}): TensionPoint => ({
  shotId,
  intensity,
  emotion: 'neutral',
  conflicts: [],
  setupIds: [],
  payoffIds: [],
  reviewStatus: 'draft',
  source: 'user',
  ...more,
});
const points = (...intensities: number[]) =>
  intensities.map((intensity, index) => point(`s${index}`, intensity));
const arcOf = (list: TensionPoint[]) =>
  buildTensionArc(
    list.map(({ shotId }) => shotId),
    list,
  );

test('the weaknesses of a curve', () => {
  // The curves sit on both sides of a threshold: 10, 20, 24 spans 14 and is flat, while 10, 20, 25
  // spans 15 and is not. The codes are listed in the order in which tensionFindings yields them.
  // In the last case "early" is paid off in a before b sets it up, and still counts as resolved.
  const cases: [TensionPoint[], string[]][] = [
    [points(10, 20, 24), ['ARC_FLAT', 'CLIMAX_WEAK']],
    [points(10, 20, 25), ['CLIMAX_WEAK']],
    [points(20, 71), ['ARC_ABRUPT', 'ESCALATION_UNPREPARED']],
    [points(20, 70), ['ESCALATION_UNPREPARED']],
    [points(80, 80, 80, 80), ['ARC_FLAT', 'HIGH_TENSION_FATIGUE', 'POST_CLIMAX_NO_RELEASE']],
    [points(90), []],
    [
      [
        point('a', 60, { payoffIds: ['early', 'lost'] }),
        point('b', 60, { setupIds: ['early', 'open'] }),
        point('c', 40, { setupIds: ['open'] }),
      ],
      ['SETUP_UNRESOLVED', 'PAYOFF_ORPHAN'],
    ],
  ];
  for (const [list, codes] of cases) {
    assert.deepEqual(
      arcOf(list).warnings.map(({ code }) => code),
      codes,
    );
  }
  // The first warning is skipped because b stays at 60 after the climax at a, which yields
  // POST_CLIMAX_NO_RELEASE before the setup is looked at.
  const [, unresolved] = arcOf([
    point('a', 60, { payoffIds: ['p'] }),
    point('b', 60, { setupIds: ['q'] }),
  ]).warnings;
  assert.equal(unresolved?.shotIds[0], 'b');
});

test('points that break a rule are refused with its code', () => {
  const cases: [string[], TensionPoint[], string][] = [
    [[], [], 'TENSION_SHOT_IDS_INVALID'],
    [['a', 'b'], [point('a', 1)], 'TENSION_POINT_COUNT_MISMATCH'],
    [['a'], [point('b', 1)], 'TENSION_SHOT_ORDER_INVALID'],
    [['a'], [point('a', 101)], 'TENSION_INTENSITY_INVALID'],
    [['a'], [point('a', 1, { source: 'agent', reviewStatus: 'reviewed' })], 'AGENT_TENSION_MUST_BE_DRAFT'],
  ];
  for (const [ids, list, code] of cases) assert.throws(() => buildTensionArc(ids, list), { message: code });
});

test('an accepted suggestion becomes the user’s own, and the stored analysis follows', () => {
  const agentSuggestion = {
    intensity: 95,
    emotion: 'fear',
    conflicts: [],
    setupIds: ['gun'],
    payoffIds: [],
    source: 'agent',
    status: 'draft',
    createdAt: 1,
  } as const;
  // Both shots start at 60, so the climax is a, the first of equals, until b rises to 95.
  const arc = arcOf([
    point('a', 60),
    point('b', 60, { agentSuggestion: structuredClone(agentSuggestion) as never }),
  ]);
  const accepted = acceptTensionSuggestions(arc, ['b']);
  const [, b] = accepted.points;
  assert.deepEqual([b?.intensity, b?.reviewStatus, b?.agentSuggestion], [95, 'reviewed', undefined]);
  assert.equal(accepted.climaxShotId, 'b');
  assert.throws(() => acceptTensionSuggestions(arc, ['c']), { message: 'TENSION_ACCEPT_IDS_INVALID' });

  const review = (tensionArc: unknown) => ({
    storyReview: {
      schema: 'story-review.v1',
      revision: 1,
      timelineAuthority: 'canvas',
      updatedAt: 1,
      tensionArc,
    },
  });
  assert.deepEqual(storyReviewIssues(review(accepted)), []);
  // The setup "gun" has no payoff, which gives the accepted arc its single warning; without it the
  // stored list no longer matches the points.
  const stale = { ...accepted, warnings: accepted.warnings.slice(1) };
  assert.deepEqual(storyReviewIssues(review(stale)), [finding('story_review_out_of_date')]);
});
