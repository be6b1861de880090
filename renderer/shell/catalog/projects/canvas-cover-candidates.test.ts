/*
 * Checks which assets of a canvas become cover candidates, in what order and with which version.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvasCoverCandidates } from './canvas-cover-candidates.ts';

test('a canvas is known by its pictures, each once, and anew when it has changed', () => {
  const node = (data: object) => ({ id: 'n', type: 'image', position: { x: 0, y: 0 }, data });
  const nodes = [
    node({ assetId: 'asset:film', mimeType: 'video/mp4' }),
    node({ assetId: 'asset:edited', assetSourceId: 'asset:source', contentVersion: 3 }),
    node({ assetId: 'asset:source' }),
    node({ assetId: 'asset:plain' }),
    node({ text: 'no picture' }),
  ];
  // The film falls out by its type, the edit counts under its source with version 3, the third
  // node repeats that source, and the plain one takes the revision key.
  assert.deepEqual(canvasCoverCandidates({ nodes } as never, 'r7'), [
    { assetId: 'asset:source', contentVersion: '3' },
    { assetId: 'asset:plain', contentVersion: 'r7' },
  ]);
});
