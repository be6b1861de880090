/*
 * Checks where the bytes of a film come from, using a fake back end and a mocked fetch whose
 * success can be switched off. The text of each blob tells which way it took.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaStreamPath } from '../../config/contracts/media/media-streams.ts';
import { readFileToSave, readProjectMedia } from './use-project-media-stream.ts';

test('a film is read at its address, and through the messages of the window only where that fails', async (context) => {
  const streamId = '5'.repeat(64);
  const given: string[] = [];
  let isReachable = true;
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectAcquireMediaStream: async ({ projectId, assetKey: assetId }: Record<string, string>) => {
      const url = `http://127.0.0.1:9${mediaStreamPath(streamId)}`;
      return { projectId, assetId, streamId, url, mimeType: 'video/mp4', size: 4, expiresAt: 1 };
    },
    projectReleaseMediaStream: async () => void given.push('back'),
    projectReadWebFile: async () => new Blob(['by messages']),
  };
  // The window has to be an event target, because acquiring a stream adds a pagehide listener to
  // it.
  Object.assign(globalThis, { window: Object.assign(new EventTarget(), { localBackend }) });
  context.mock.method(globalThis, 'fetch', async () =>
    isReachable ? new Response('from there') : Response.error(),
  );
  const read = async () => (await readProjectMedia('film', 'asset:sea')).text();
  assert.equal(await read(), 'from there');
  const saved = async (kind: string) => (await readFileToSave('film', 'asset:sea', kind)).text();
  assert.deepEqual(await Promise.all(['clip', 'image'].map(saved)), ['from there', 'by messages']);
  // From here fetch answers with an error response, whose `ok` is false, so the reader falls back
  // to messages.
  isReachable = false;
  assert.equal(await read(), 'by messages');
  // Three streams were taken and given back: by the first read, the clip and the failed read. The
  // image took none.
  assert.deepEqual(given, ['back', 'back', 'back']);
});
