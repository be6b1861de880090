/*
 * Runs claimNode against the backend's own claims, with a stand-alone event target as the page and
 * a mocked interval. The first claim is taken, refused to a second holder, given up as the page
 * seems to leave, and taken back at its next renewal because the page stayed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CLAIM_RENEWAL_MS, type NodeClaim } from '../../config/contracts/generation-claim.ts';
import { createGenerationClaims } from '../../local-backend/services/projects/generation-claims.ts';
import { claimNode } from './node-claim.ts';

test('a window that is loaded again may go on at once with what it has ordered; one that stays keeps its card', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const page = new EventTarget();
  const methods = {
    addEventListener: page.addEventListener.bind(page),
    removeEventListener: page.removeEventListener.bind(page),
  };
  // The methods are bound to the page because claimNode calls them on globalThis, which is no
  // EventTarget of its own here.
  Object.assign(globalThis, methods);
  t.after(() => {
    for (const name of Object.keys(methods)) Reflect.deleteProperty(globalThis, name);
  });
  const claims = createGenerationClaims();
  const authority = {
    generationClaim: async (claim: NodeClaim) => claims.claim(claim),
    generationRelease: async (claim: NodeClaim) => claims.release(claim),
  };
  const card = { projectId: 'p', canvasId: 'p', nodeId: 'n' };
  await claimNode(authority, card);
  await assert.rejects(claimNode(authority, card));
  page.dispatchEvent(new Event('beforeunload'));
  const release = await claimNode(authority, card);
  await release();
  // The leaving event freed the first claim but did not stop its timer. With the second holder
  // gone, this renewal claims the card again.
  t.mock.timers.tick(CLAIM_RENEWAL_MS);
  await assert.rejects(claimNode(authority, card), 'its user has stayed');
});
