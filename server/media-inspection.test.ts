// Looking at the media of a project over HTTP: what is seen is bound to the file, and the project stays as it is.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { hashFile } from '../local-backend/files/file-identity.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;

before(async () => {
  host = await startTestMediaServer();
});
after(async () => {
  await host.server.stop();
  host.remove();
});

test('Moments of a film are answered with their digests, and nothing is written', async () => {
  const { projectId, server, media, open, imported } = host;
  const film = await imported('video', media.film('film.mp4', { seconds: 10, silent: true }));
  const before = await open();
  const look = (more: object): Promise<Answer> =>
    server.ask('/api/media/inspect', { projectId, assetId: film.assetId, ...more });
  const seen = await look({ times: [0, 5, 9.95] });
  assert.deepEqual(
    seen.frames?.map(({ atSec }: Answer) => atSec),
    [0, 5, 9.95],
    seen.error,
  );
  assert.equal(seen.asset.sha256, hashFile(film.path).sha256);
  assert.equal((await look({ times: [10] })).error, 'MEDIA_INSPECTION_TIME_OUTSIDE_ASSET');

  const card = '/api/media/inspect?view=node-preview';
  const request = { projectId, assetId: film.assetId, colorSettings: { brightness: 10 }, times: [1] };
  const shown = await server.ask(card, request);
  assert.deepEqual(Object.keys(shown), ['contentItems'], shown.error);
  const refused = await server.ask(card, { ...request, times: [1, 2] });
  assert.equal(refused.error, 'MEDIA_INSPECTION_PARAMS_INVALID');
  assert.deepEqual(await open(), before);
});
