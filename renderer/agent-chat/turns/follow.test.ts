/*
 * Checks the arithmetic behind a scrolling list without a DOM: whether it follows its end, how
 * long and along which curve it moves, and how tall a turn is taken to be before it is drawn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { followedPlace } from './follow.ts';
import { easingOf, scrollDuration } from './scroll-motion.ts';
import { turnHeight } from './turn-height.ts';

test('a growing answer is followed until the reader leaves the end', () => {
  // Exactly at the end: 1000 - 100 - 900 leaves 0 px. Each case overrides some of these.
  const end = {
    scrollTop: 900,
    previousTop: 900,
    scrollHeight: 1000,
    clientHeight: 100,
    isAway: false,
  };
  // Scrolled up by hand to 890, the reader is only 10 px away, yet has left. At 895, coming down
  // from 800, 5 px are near enough to be followed again.
  const cases: [what: string, place: Partial<typeof end> & { isByHand?: boolean }, isPinned: boolean][] = [
    ['at the end', {}, true],
    ['grown meanwhile', { scrollHeight: 1400 }, true],
    ['shrunk above', { scrollTop: 600, scrollHeight: 900 }, true],
    ['scrolled up a little', { scrollTop: 890, isByHand: true }, false],
    ['still away', { scrollTop: 500, isAway: true }, false],
    ['back at the end', { scrollTop: 895, previousTop: 800, isAway: true, isByHand: true }, true],
  ];
  for (const [what, place, isPinned] of cases) {
    assert.equal(followedPlace({ ...end, isByHand: false, ...place }).isPinned, isPinned, what);
  }
});

test('the way to the end takes longer for a long one, and never long', () => {
  assert.equal(scrollDuration(10, 320), 320);
  assert.equal(scrollDuration(1_000_000, 320), 800);
  assert.equal(scrollDuration(5000, 0), 0);
  const ease = easingOf('cubic-bezier(0.16, 1, 0.3, 1)');
  // Most of the way is covered early: over 70% after 30% of the time.
  assert.ok(ease(0) < 0.01 && ease(1) > 0.99 && ease(0.3) > 0.7);
  assert.equal(easingOf('')(0.5), ease(0.5));
});

test('a turn has a likely height before it is drawn', () => {
  const said = (text: string) => ({ role: 'user', text }) as const;
  assert.equal(turnHeight(said('hello')), 72);
  assert.equal(turnHeight(said(Array(3).fill('x'.repeat(30)).join('\n'))), 230);
  assert.equal(turnHeight(undefined), 72);
});
