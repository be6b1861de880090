/*
 * Runs deleteAssets over three assets with a deleter that refuses the second.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { deleteAssets } from './delete-assets.ts';

const assets = ['A', 'B', 'C'].map((label) => ({ assetId: `asset:${label}`, label }));

test('a deletion that fails half way says what is gone and keeps the rest', async () => {
  const asked: string[] = [];
  const { deleted, left, error } = await deleteAssets(assets, async (assetId) => {
    asked.push(assetId);
    return assetId !== 'asset:B';
  });
  // The loop stops at the first refusal, so C is never asked for. What is left starts with B,
  // which failed, and still holds C.
  assert.deepEqual([deleted, asked], [['asset:A'], ['asset:A', 'asset:B']]);
  assert.deepEqual(left, assets.slice(1));
  assert.equal(messageFor(error!, 'zh'), '已删除 1 项；“B”未删除，请重试');
});
