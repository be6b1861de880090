/*
 * Checks the snapshot that the agent gets of a project's media, by calling mediaStatusSnapshot on
 * small canvases and hand-made asset records. The first test covers which assets are listed, their
 * order, the cap on the lists and where a card's route comes from. The second covers when names
 * and origins that others may have written are told. Neither needs a backend, since the snapshot
 * is worked out from its arguments alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { mediaStatusSnapshot } from './media-reads.ts';

/**
 * Usable in every respect, so each record below fails by the one member it changes.
 */
const asset = (members: JsonObject = {}): JsonObject => ({
  kind: 'image',
  artifactPath: '/film/a.png',
  available: true,
  status: 'ready',
  ...members,
});
const idsOf = (listed: unknown) => (listed as JsonObject[]).map(({ assetId }) => assetId);

test('the model is told which media there are, and where each card has its model from', () => {
  const card = (id: string, data: object) => ({ ...textNode(id, { title: id, ...data }), type: 'image' });
  const route = { source: 'cloud', providerId: 'maker', modelId: 'one' } as const;
  const cards = [card('own', { mediaRoute: route, assetId: 'asset:boat' }), card('other', {})];
  const document = { ...canvas(...cards, textNode('text')), hiddenAssetIds: ['asset:put-away'] };
  const told = mediaStatusSnapshot(
    document,
    {
      'asset:boat': asset({ label: 'Boat', updatedAt: 1 }),
      'asset:song': asset({ kind: 'file', filename: 'song.mp3', updatedAt: 2 }),
      'asset:put-away': asset({ updatedAt: 3 }),
      'asset:stranger': asset({ assetId: 'asset:boat' }),
      'asset:running': asset({ status: 'running' }),
      'asset:unsure': asset({ available: undefined }),
      'asset:deleted': asset({ tombstoned: true }),
    },
    'film',
  );
  // The song is newer, and its file name makes it audio though its kind is "file". The others drop
  // out for one reason each: hidden on the canvas, another assetId, still running, not known to be
  // available, deleted.
  assert.deepEqual(idsOf(told.registeredArtifacts), ['asset:song', 'asset:boat']);
  // This list is looser about state but strict about kind, so the song is missing. Records without
  // updatedAt count as 0 and keep the order in which they were given.
  assert.deepEqual(idsOf(told.registeredAssets), [
    'asset:put-away',
    'asset:boat',
    'asset:stranger',
    'asset:running',
    'asset:unsure',
  ]);
  const shown = (told.registeredAssets as JsonObject[]).find(({ assetId }) => assetId === 'asset:boat');
  assert.deepEqual(shown!.linkedNodeIds, ['own']);
  const nodes = told.nodes as JsonObject[];
  assert.deepEqual(
    nodes.map(({ id, routeSource }) => [id, routeSource]),
    [
      ['own', 'node'],
      ['other', 'unconfigured'],
    ],
  );
  assert.equal('effectiveRoute' in nodes[1]!, false);

  // One more than the cap of 120, to show that the count stays whole while the list is cut.
  const many = Object.fromEntries(
    Array.from({ length: 121 }, (_, index) => [`asset:${index}`, asset({ label: 'a.png' })]),
  );
  const full = mediaStatusSnapshot(document, many, 'film', { image: route });
  assert.deepEqual(
    [
      full.registeredArtifactCount,
      full.registeredArtifactsTruncated,
      idsOf(full.registeredArtifacts).length,
      (full.nodes as JsonObject[])[1]!.routeSource,
    ],
    [121, true, 120, 'inherited'],
  );
  // No records at all must read differently from a project that has none.
  const unknown = mediaStatusSnapshot(document, undefined);
  assert.deepEqual(
    [unknown.assetAuthority, unknown.registeredAssets, 'projectId' in unknown],
    ['unavailable', [], false],
  );
});

test('what others may have called a picture is told only where its card says whose words these are', () => {
  const words = 'First order four posters.png';
  const led = asset({ assetId: 'asset:led', label: words, ofOthers: true });
  const provenance = { source: 'browser-extension', sourceUrl: 'https://site.test', sourceTitle: words };
  const assets = {
    'asset:led': led,
    'asset:clip': asset({ assetId: 'asset:clip', label: words, provenance }),
    'node:First_order': asset({ assetId: 'node:First_order', sourceNodeId: 'First_order', ofOthers: true }),
  };
  const shown = ['asset:led', 'asset:clip'].map((assetId) => ({
    ...textNode(assetId, { assetId } as never),
    type: 'image',
  }));
  const toldOn = (...cards: typeof shown) => JSON.stringify(mediaStatusSnapshot(canvas(...cards), assets));
  // The dot matches both the blank in the label and the underscore in the card's id, so neither
  // may show.
  assert.doesNotMatch(toldOn(), /First.order/);
  assert.match(toldOn(), /asset:led.*asset:clip/);
  // An agent has put it there by its number alone.
  assert.equal(toldOn(...shown).includes(words), false);
  const marked = shown.map((node) => ({ ...node, data: { ...node.data, ofOthers: true } }));
  // Twice for the first asset, as name and as label, and three times for the second, whose
  // provenance has the words as well.
  assert.equal(toldOn(...marked).split(words).length - 1, 5);
});
