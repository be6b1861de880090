/*
 * Applies canvas operations with the media binder in place and looks at the data of the card that
 * comes out. A small table of registered assets stands for the project: a sound, a film and a
 * sound whose status is an error. The first test adds cards to an empty canvas and checks both
 * what is filled in and the code of each refusal. The second updates a film card that already has
 * times and a ratio, to tell apart what the new asset replaces and what the agent's own words
 * keep.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { applyCanvasOperations } from '../canvas/apply-operations.ts';
import { boundNode, createMediaAssetBinder } from './media-binding.ts';

const file = (name: string) => `file:///film/${name}`;
const asset = (kind: string, name: string, members: object = {}) => ({
  kind,
  status: 'ready',
  url: file(name),
  artifactPath: `/film/${name}`,
  duration: 4,
  ...members,
});
const ASSETS = {
  song: asset('audio', 'song.wav'),
  walk: asset('video', 'walk.mp4', { width: 1920, height: 1080 }),
  lost: asset('audio', 'lost.wav', { status: 'error' }),
};

const place = { id: 'new', position: { x: 0, y: 0 } };
const bind = boundNode(createMediaAssetBinder(ASSETS));
const added = (type: string, data: object, binding = bind) =>
  applyCanvasOperations(canvas(), [{ op: 'addNode', node: { ...place, type, data } }], binding).nodes[0]!
    .data;

test('a card shows the file that the project knows, and no address that was made up', () => {
  assert.partialDeepStrictEqual(added('audio', { assetId: 'song', status: 'ready' }), {
    audioUrl: file('song.wav'),
    url: file('song.wav'),
    duration: 4,
    status: 'ready',
  });
  // "wide" is no ratio, so the sides decide: 1920 by 1080 gives 16:9. The end is the start, here
  // 0, plus the 4 seconds of the film.
  assert.partialDeepStrictEqual(added('video', { assetId: 'walk', status: 'ready', ratio: 'wide' }), {
    videoUrl: file('walk.mp4'),
    ratio: '16:9',
    endTime: 4,
    width: 1920,
  });
  // An unknown id has its own code for audio, even on a card that isn't ready, because
  // registration is asked first there. A film meets the check of kind and status at once. In the
  // last case the card itself is fine and only the address in its slot is wrong.
  const refused: [type: string, data: object, code: string][] = [
    [
      'audio',
      { assetId: 'song', status: 'ready', url: file('secret.wav') },
      'CANVAS_AUDIO_ASSET_URL_MISMATCH',
    ],
    ['audio', { audioUrl: file('secret.wav') }, 'CANVAS_AUDIO_ASSET_URL_MISMATCH'],
    ['audio', { assetId: 'lost', status: 'ready' }, 'CANVAS_AUDIO_ASSET_UNAVAILABLE'],
    ['audio', { assetId: 'walk', status: 'ready' }, 'CANVAS_AUDIO_ASSET_UNAVAILABLE'],
    ['audio', { assetId: 'gone' }, 'CANVAS_ASSET_UNAVAILABLE'],
    ['video', { assetId: 'gone', status: 'ready' }, 'CANVAS_VIDEO_ASSET_UNAVAILABLE'],
    [
      'video',
      { assetId: 'walk', status: 'ready', slots: [{ assetId: 'walk', status: 'ready', url: file('x.mp4') }] },
      'CANVAS_VIDEO_ASSET_URL_MISMATCH',
    ],
  ];
  for (const [type, data, code] of refused)
    assert.throws(() => added(type, data), { code }, JSON.stringify(data));
  // Without a table of assets the refusal must say that the project can't be asked, not that the
  // asset is missing.
  const unknown = boundNode(createMediaAssetBinder(undefined));
  assert.throws(() => added('audio', { assetId: 'song', status: 'ready' }, unknown), {
    code: 'CANVAS_AUDIO_ASSET_AUTHORITY_UNAVAILABLE',
  });
});

test('a card that gets another film follows its length, and keeps what the agent has said of it', () => {
  // The stored end of 90 and the stored ratio are there to be replaced: only what the update
  // itself gives may hold against the new film.
  const data = { assetId: 'old', status: 'ready', title: 'Walk', startTime: 1, endTime: 90, ratio: '1:1' };
  const before = canvas({ ...place, type: 'video', size: { width: 1, height: 1 }, data });
  const updated = (given: object) =>
    applyCanvasOperations(before, [{ op: 'updateNode', nodeId: 'new', data: given }], bind).nodes[0]!.data;
  // The card starts at 1 and the film lasts 4 seconds, so it ends at 5.
  assert.partialDeepStrictEqual(updated({ assetId: 'walk' }), { endTime: 5, ratio: '16:9' });
  // An end of 3 lies after the start of 1 and is kept, as is the given ratio. The new title is
  // also taken over as the clip title.
  assert.partialDeepStrictEqual(updated({ assetId: 'walk', title: 'Run', endTime: 3, ratio: '1:1' }), {
    clipTitle: 'Run',
    endTime: 3,
    ratio: '1:1',
  });
  // "old" isn't registered, yet a change of title alone passes, since it touches no media field
  // and the binder isn't asked.
  assert.equal(updated({ title: 'Run' }).url, undefined);
});
