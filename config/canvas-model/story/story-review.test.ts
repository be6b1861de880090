/*
 * Feeds story reviews to requireStoryReview and reads the outcome as a short code. point makes a
 * valid point, and codeOf wraps points in a whole review and answers 'ok' or the end of the thrown
 * message. The tests start from the valid ARC and change details of a point, the arc or the head.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requireStoryReview } from './story-review.ts';

function point(shotId: string, intensity: number, more: object = {}) {
  const lists = { conflicts: [], setupIds: [], payoffIds: [] };
  return { shotId, intensity, emotion: 'joy', ...lists, reviewStatus: 'draft', source: 'user', ...more };
}

/**
 * The default maximum and climax fit ARC; other points may need their own passed in arc, which is
 * spread last and wins.
 */
function codeOf(points: object[], arc: object = {}, review: object = {}): string {
  const tensionArc = {
    schema: 'dramatic-tension-arc.v1',
    points,
    warnings: [],
    maxIntensity: 80,
    climaxShotId: 'b',
    ...arc,
  };
  const base = { schema: 'story-review.v1', revision: 1, timelineAuthority: 'canvas', updatedAt: 0 };
  try {
    requireStoryReview({ storyReview: { ...base, tensionArc, ...review } });
    return 'ok';
  } catch (error) {
    return (error as Error).message.replace('project_document_story_review_', '');
  }
}

const ARC = [point('a', 40), point('b', 80), point('c', 80)];
/**
 * On paper the weighted factors make 6.5 + 17.8 + 12 + 6.3 + 8.9 + 8 = 59.5, but the
 * floating-point sum falls just short and rounds to 59. That is why 59 passes below and 60 does
 * not.
 */
const FACTORS = {
  stakes: 26,
  uncertainty: 89,
  opposition: 60,
  urgency: 42,
  informationGap: 89,
  investment: 80,
};
const ASSESSMENT = {
  schema: 'dramatic-tension-assessment.v1',
  factors: FACTORS,
  evidence: {},
  rationale: { stakes: 'high' },
  confidence: 1,
  source: 'user',
  updatedAt: 0,
};

test('the first of the highest points is the climax', () => {
  assert.equal(codeOf(ARC), 'ok');
  // The empty warning is invalid too, but the climax is checked before the warnings.
  assert.equal(codeOf(ARC, { climaxShotId: 'c', warnings: [{}] }), 'stale');
  assert.equal(codeOf(ARC, { maxIntensity: 81 }), 'stale');
  assert.equal(codeOf([point('a', 0)], { maxIntensity: 0, climaxShotId: 'a' }), 'ok');
});

test('what a point, an assessment, a suggestion and a warning may hold', () => {
  // A suggestion may repeat a conflict, which a point may not.
  const suggestion = (more: object) => ({
    agentSuggestion: {
      ...point('x', 59),
      conflicts: ['mystery', 'mystery'],
      source: 'agent',
      status: 'draft',
      createdAt: 0,
      ...more,
    },
  });
  // The evidence key toString guards against looking factors up on an object, where inherited
  // names would be found.
  const cases: [boolean, object][] = [
    [true, { intensity: 59, assessment: ASSESSMENT }],
    [false, { intensity: 60, assessment: ASSESSMENT }],
    [false, { intensity: 59, assessment: { ...ASSESSMENT, evidence: { toString: 'x' } } }],
    [false, { intensity: 59, assessment: { ...ASSESSMENT, evidence: undefined } }],
    [false, { source: 'agent', reviewStatus: 'reviewed' }],
    [true, { source: 'agent' }],
    [false, { conflicts: ['mystery', 'mystery'] }],
    [true, suggestion({})],
    [false, suggestion({ assessment: ASSESSMENT })],
    [true, suggestion({ assessment: { ...ASSESSMENT, source: 'agent' } })],
    [false, { setupIds: ['x', 'x'] }],
    [false, { shotId: 'b' }],
  ];
  for (const [valid, more] of cases) {
    assert.equal(
      codeOf([point('a', 40, more), ...ARC.slice(1)]),
      valid ? 'ok' : 'invalid',
      JSON.stringify(more),
    );
  }
  const warning = { code: 'SHOT_MISSING', shotIds: [], message: '', explanation: '' };
  assert.equal(codeOf(ARC, { warnings: [warning] }), 'ok');
  assert.equal(codeOf(ARC, { warnings: [{ ...warning, code: 'OTHER' }] }), 'invalid');
  assert.equal(codeOf(ARC, {}, { revision: 0 }), 'invalid');
});
