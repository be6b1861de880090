/*
 * Checks what `boundAssetNodeData` accepts and refuses, and how `toolSources` picks one reference
 * for each medium. The binding cases share a helper that lays changes over a film that works and
 * over its selection, then reads both back through a fake backend holding a single source node.
 * Each refused case therefore differs from the accepted one in one respect.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { toolSources } from '../toolbar/tool-sources.ts';
import { type AssetBinding, boundAssetNodeData } from './bound-asset-data.ts';

const film = {
  assetId: 'asset:film',
  kind: 'video',
  url: 'file:///film.webm',
  mimeType: 'video/webm',
  status: 'ready',
  available: true,
  duration: 4,
};

/**
 * The changes reach the asset and the selection only. The source node and the key in `assets` stay
 * those of the film, so `nodeId: 'gone'` finds no source at all.
 */
function bind(asset: object, selection: object = {}) {
  const shown = { ...film, ...asset };
  const data = { assetId: film.assetId, status: 'ready', url: film.url };
  const document = { nodes: [{ id: 'source', type: 'video', assetId: film.assetId, data }], edges: [] };
  const backend = {
    projectOpen: async () => ({ document }),
    projectReadModels: async () => ({ assets: { [film.assetId]: shown } }),
  } as unknown as AssetBinding['backend'];
  const chosen = { nodeId: 'source', assetId: film.assetId, kind: 'video' as const, ...selection };
  return boundAssetNodeData({ backend, projectId: 'p', kind: 'video', selection: chosen });
}

test('media that is still what was chosen comes into the empty node; what has changed is refused', async () => {
  // The source node has neither slots nor a duration, so the 4 can only come from the asset.
  const { assetId, videoUrl, duration, slots, currentSlotIndex } = await bind({});
  assert.deepEqual([assetId, videoUrl, duration, currentSlotIndex], [film.assetId, film.url, 4, 0]);
  assert.partialDeepStrictEqual(slots, [{ assetId, url: film.url, status: 'ready' }]);
  const changed: [object, object?][] = [
    [{ hidden: true }],
    [{ tombstoned: true }],
    [{ available: false }],
    [{ kind: 'image' }],
    [{ url: 'https://example.org/film.webm' }],
    [{}, { derivedFrame: 'last-frame' }],
    [{}, { nodeId: 'gone' }],
  ];
  for (const [asset, selection] of changed) {
    // The row is the assertion's message, so a failure names the case that got through.
    await assert.rejects(bind(asset, selection), /所选素材已变化/, JSON.stringify([asset, selection]));
  }
});

test('the same film behind two nodes is one source, its last frame is none', () => {
  const reference = (nodeId: string, more: Partial<ConnectedMediaReference> = {}) =>
    ({ nodeId, title: nodeId, kind: 'video', assetId: film.assetId, ...more }) as ConnectedMediaReference;
  const references = [
    reference('a'),
    reference('b'),
    reference('c', { assetId: 'asset:other' }),
    reference('d', { kind: 'image' }),
    reference('e', { assetId: 'asset:e', derivedFrame: 'last-frame' }),
  ];
  // `b` falls away because `a` has its asset already, `d` because it is a picture, and `e` because
  // of its derived frame, although no other reference has its asset.
  assert.deepEqual(
    toolSources(references, 'video').map(({ nodeId }) => nodeId),
    ['a', 'c'],
  );
});
