/*
 * Checks how the clips in a clip editor's card follow the cards their media came from once those
 * hold other media. A film is built from clips, media and cards, sent through the editor's project
 * form and back, and handed to the functions under test. The resulting clips are read from that
 * project again, so a change made only in the visible tracks would fail. Where nothing has to
 * change, the very object that was given is expected back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import type { JsonObject } from '../../contracts/json-values.ts';
import { clipStateFromBrevloProject } from '../../contracts/plugins/clip-project/clip-state-from-project.ts';
import { brevloProjectFromState } from '../../contracts/plugins/clip-project/project-from-clip-state.ts';
import { clipEditorState } from './clip-editor-state.ts';
import { countFrozenClips, countOutdatedClips, withNewestMedia, withSourceCards } from './newest-media.ts';

const box = { position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
const card = (id: string, assetId: string, duration: number): CanvasNode => ({
  ...box,
  id,
  type: 'clip',
  data: { assetId, duration, videoUrl: `/${assetId}.mp4` },
});
const clip = (id: string, mediaId: string, startTime: number, more: JsonObject = {}) => ({
  ...{ id, mediaId, startTime, duration: 5, cropStart: 0, cropEnd: 5, speed: 1 },
  ...more,
});
/**
 * The first letter of the id names the source card, so the media "a" and "a2" both come from card
 * "a".
 */
const medium = (id: string, more: JsonObject = {}) => ({
  ...{ id, type: 'video', assetId: `asset:${id}`, duration: 5, sourceNodeId: id.slice(0, 1) },
  ...more,
});

function film(v1: JsonObject[], media: JsonObject[], ...cards: CanvasNode[]) {
  const given = { tracks: { v1, a1: [], t1: [] }, mediaLibrary: media };
  // The round trip gives the state a project of its own, which clipsOf needs later.
  const state = clipStateFromBrevloProject(brevloProjectFromState(given, 'cut'), given);
  const cut: CanvasNode = {
    ...box,
    id: 'cut',
    type: 'file',
    data: { pluginId: 'clip-studio', legacyPluginState: state },
  };
  // The editor's card stands last, which lets a test replace it with `with(-1, …)`.
  const document = { nodes: [...cards, cut], edges: [] } as CanvasDocument;
  return { document, cut };
}
const clipsOf = (node: CanvasNode) => {
  const state = clipEditorState(node)! as { tracks: Record<string, JsonObject[]>; brevloProject: JsonObject };
  // Opening the editor brings back nothing of what was there.
  const again = clipStateFromBrevloProject(state.brevloProject, state);
  // Tracks and project must name the same media, so each use of this helper is a check as well as
  // a reading.
  assert.deepEqual(
    again.tracks.v1!.map(({ mediaId }) => mediaId),
    state.tracks.v1!.map(({ mediaId }) => mediaId),
  );
  return again.tracks.v1!.map(({ id, mediaId, startTime, cropStart, cropEnd }) => [
    id,
    mediaId,
    startTime,
    cropStart,
    cropEnd,
  ]);
};

test('a shot that was made anew comes into the film, whole or as much of it as was shown', () => {
  // The first clip shows all 5 s of its medium and so grows to the new 8 s. The second shows 3 to
  // 5; its new medium has only 4 s, so the same 2 s move to 2 to 4. The growth of 3 s shifts the
  // starts from 5 to 8 and from 7 to 10.
  const clips = [
    clip('one', 'a', 0),
    clip('two', 'b', 5, { duration: 2, cropStart: 3 }),
    clip('three', 'c', 7),
  ];
  const { document, cut } = film(
    clips,
    [medium('a'), medium('b'), medium('c')],
    card('a', 'asset:a2', 8),
    card('b', 'asset:b2', 4),
    card('c', 'asset:c', 5),
  );
  // Card "c" still holds the asset that its clip shows, so only two clips count.
  assert.equal(countOutdatedClips(document, cut), 2);
  const renewed = withNewestMedia(document, cut);
  assert.deepEqual(clipsOf(renewed), [
    ['one', 'media_asset_a2', 0, 0, 8],
    ['two', 'media_asset_b2', 8, 2, 4],
    ['three', 'c', 10, 0, 5],
  ]);
  const next = { ...document, nodes: document.nodes.with(-1, renewed) };
  // A second pass finds nothing to do and returns the same node.
  assert.equal(withNewestMedia(next, renewed), renewed);
  assert.deepEqual(
    clipsOf(withNewestMedia(document, cut, ['b'])).map(([, mediaId]) => mediaId),
    ['a', 'media_asset_b2', 'c'],
  );
});

test('both films of a card stay where both were put, and a clip that outlasts its film is counted', () => {
  // The second clip runs 9 s on a medium of 5 s, so it is the one counted as frozen. The first
  // shows the older film of card "a", yet stays because the newer one is in the timeline, too.
  const both = [clip('one', 'a', 0), clip('two', 'a2', 5, { duration: 9, cropEnd: 9 })];
  const { document, cut } = film(both, [medium('a'), medium('a2')], card('a', 'asset:a2', 5));
  assert.equal(withNewestMedia(document, cut), cut);
  assert.equal(countFrozenClips(cut), 1);
});

test('a medium that was put in by hand is followed, too, when its card is made anew', () => {
  // Without a source card on the medium, only the shared asset links it to the card "line".
  const { document, cut } = film(
    [clip('one', 'a', 0)],
    [medium('a', { sourceNodeId: undefined })],
    card('line', 'asset:a', 5),
  );
  const state = withSourceCards(document, clipEditorState(cut)!);
  const known = { ...cut, data: { ...cut.data, legacyPluginState: state } } as CanvasNode;
  // The link has to be recorded while the card still holds the old asset; after the change nothing
  // else would connect the two.
  const changed = { ...document, nodes: [card('line', 'asset:b', 3), known] };
  assert.deepEqual([countOutdatedClips(document, known), countOutdatedClips(changed, known)], [0, 1]);
  // A link that is already recorded stays, although the card now holds another asset.
  assert.equal(withSourceCards(changed, state), state);
});
