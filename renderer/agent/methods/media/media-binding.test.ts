import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { applyCanvasOperations } from '../canvas/apply-operations.ts';
import { withBoundMedia } from './media-binding.ts';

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

function added(type: string, data: object) {
  const before = canvas();
  const node = { id: 'new', type, position: { x: 0, y: 0 }, data };
  const after = applyCanvasOperations(before, [{ op: 'addNode', node }]);
  return withBoundMedia(before, after, ASSETS).nodes[0]!.data;
}

test('a card shows the file that the project knows, and no address that was made up', () => {
  assert.partialDeepStrictEqual(added('audio', { assetId: 'song', status: 'ready' }), {
    audioUrl: file('song.wav'),
    url: file('song.wav'),
    duration: 4,
    status: 'ready',
  });
  assert.partialDeepStrictEqual(added('video', { assetId: 'walk', status: 'ready', ratio: 'wide' }), {
    videoUrl: file('walk.mp4'),
    ratio: '16:9',
    endTime: 4,
    width: 1920,
  });
  const refused: [type: string, data: object, code: string][] = [
    [
      'audio',
      { assetId: 'song', status: 'ready', url: file('secret.wav') },
      'CANVAS_AUDIO_ASSET_URL_MISMATCH',
    ],
    ['audio', { audioUrl: file('secret.wav') }, 'CANVAS_AUDIO_ASSET_URL_MISMATCH'],
    ['audio', { assetId: 'lost', status: 'ready' }, 'CANVAS_AUDIO_ASSET_UNAVAILABLE'],
    ['audio', { assetId: 'walk', status: 'ready' }, 'CANVAS_AUDIO_ASSET_UNAVAILABLE'],
    ['video', { assetId: 'gone', status: 'ready' }, 'CANVAS_ASSET_UNAVAILABLE'],
  ];
  for (const [type, data, code] of refused)
    assert.throws(() => added(type, data), { code }, JSON.stringify(data));
});
