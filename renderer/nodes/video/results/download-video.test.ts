import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { textFileResource } from '../../../media/text-files/text-file.ts';
import { registerPersistenceParticipant } from '../../../persistence/persistence-registry.ts';
import { subtitleLinkOf } from '../linked-subtitles.ts';
import { exportVideoWithSubtitles, videoFileName } from './download-video.ts';

test('a film is called after its node, with the ending of what it is', () => {
  // In the first, each forbidden character becomes `_`, `.MOV` goes, and round 2 adds `-R2`. The
  // second prefers the clip title and ignores the codec parameter; the third has neither title nor
  // type and takes both defaults.
  const names = [
    videoFileName({ title: 'a/b:c.MOV' }, 'video/mp4', 2),
    videoFileName({ clipTitle: '雨夜', title: 'other' }, 'video/webm; codecs=vp9'),
    videoFileName({}, ''),
  ];
  assert.deepEqual(names, ['a_b_c-R2.mp4', '雨夜.webm', 'video.mp4']);
});

test('a film is taken out with what is still being written in its subtitles', async () => {
  const done: string[] = [];
  const localBackend = {
    runtimeKind: 'web-local-backend',
    async mediaTransform() {
      done.push('burnt');
      return { ok: true, outputs: [{ kind: 'video', attachment: true, assetId: 'asset:burnt' }] };
    },
    projectReadWebFile: async () => new Blob(['film']),
  };
  Object.assign(globalThis, { window: { localBackend } });
  // The resource must be that of the subtitle asset, since the export flushes this scope only.
  const unregister = registerPersistenceParticipant({
    scope: { projectId: 'p', resource: textFileResource('asset:words') },
    flush: () => void done.push('written'),
  });
  const subtitleTrack = { assetId: 'asset:words', ownerVideoId: 'asset:film' };
  const node = { id: 'n', data: { subtitleTrack } };
  const download = { projectId: 'p', canvasId: 'p', node, assetId: 'asset:film' };
  await exportVideoWithSubtitles(download, subtitleLinkOf(dataOf(node))!);
  unregister();
  assert.deepEqual(done, ['written', 'burnt']);
});
