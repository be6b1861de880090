/*
 * Checks that a card has one holder at a time, first with a clock the test moves by hand, then
 * with the default clock while the wall time jumps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CLAIM_MS } from '../../../config/contracts/generation-claim.ts';
import { createGenerationClaims } from './generation-claims.ts';

test('two windows can’t have something made for one card, until the first is done or gone', () => {
  let now = 0;
  const { claim, release } = createGenerationClaims(() => now);
  const card = { projectId: 'film', canvasId: 'film', nodeId: 'fox' };
  const [one, other] = [
    { ...card, holder: 'one' },
    { ...card, holder: 'other' },
  ];
  const taken = { code: 'generation_already_running' };
  claim(one);
  claim({ ...other, nodeId: 'bear' });
  assert.throws(() => claim(other), taken);
  // Releasing a card that somebody else holds changes nothing, so 'one' can still renew below.
  release(other);
  // The renewal one millisecond before the end moves it to 2 × CLAIM_MS - 1. One millisecond
  // before that 'other' is still refused; at exactly that time the claim has lapsed.
  now = CLAIM_MS - 1;
  claim(one);
  now += CLAIM_MS - 1;
  assert.throws(() => claim(other), taken);
  now += 1;
  claim(other);
  assert.throws(() => claim(one), taken);
  release(other);
  claim(one);
});

test('a clock that somebody sets on frees no card on which a window works', (t) => {
  let wall = Date.now();
  t.mock.method(Date, 'now', () => wall);
  const { claim } = createGenerationClaims();
  const card = { projectId: 'film', canvasId: 'film', nodeId: 'fox' };
  claim({ ...card, holder: 'one' });
  wall += 3_600_000;
  assert.throws(() => claim({ ...card, holder: 'other' }), { code: 'generation_already_running' });
});
