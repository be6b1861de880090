/*
 * Asks webPageOrigin whether a page is foreign, with a test backend that answers for the project's
 * assets and for words of others. Each assertion after the first changes one condition, and each
 * alone makes the page foreign.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { webPageOrigin } from './web-page-address.ts';

test('a page runs at once in a project of one’s own, and not where somebody else or an agent may have written it', async () => {
  // The stored digest is in capitals and the one read is not, so the first assertion also requires
  // that case doesn't matter.
  const assets = { 'asset:saved': { sha256: 'A1' }, 'asset:written': { writtenByAgent: true } };
  const isForeign = async (assetId: string, isOfOthers: boolean, sha256 = 'a1') => {
    const backend = testBackend({
      projectReadModels: async () => ({ assets }) as never,
      projectHoldsWordsOfOthers: async () => isOfOthers,
    });
    return (await webPageOrigin({ data: {} }, { projectId: 'p', assetId, sha256 }, backend)).isForeign;
  };
  assert.equal(await isForeign('asset:saved', false), false);
  assert.equal(await isForeign('asset:written', false), true);
  assert.equal(await isForeign('asset:saved', true), true);
  // Somebody who shares the folder of the project has changed its file.
  assert.equal(await isForeign('asset:saved', false, 'b2'), true);
});
