/*
 * Checks that the row of a stored asset keeps its full list of tags.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDefaultCanvasDocument } from '../../../config/canvas-model/document/default-canvas-document.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { assetRows } from './asset-rows.ts';

test('an asset has all its tags, since its form writes back what it was given', () => {
  // Thirty is well above the six that a row made from a canvas node may carry, so that limit would
  // show here.
  const tags = Array.from({ length: 30 }, (_, index) => `tag ${index}`);
  const asset = { assetId: 'asset:sea', kind: 'image', tags } as unknown as ProjectAsset;
  assert.deepEqual(assetRows([asset], createDefaultCanvasDocument())[0]!.tags, tags);
});
