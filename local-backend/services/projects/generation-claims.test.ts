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
  release(other);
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
