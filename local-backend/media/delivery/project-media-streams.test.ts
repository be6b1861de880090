/*
 * Tries stream handles with a clock moved by hand and a fixed description instead of a real file.
 * The first test follows two handles through expiry, the limit and a release during a read. The
 * second runs `mediaIdentity` over a table of requests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaIdentity } from './media-identity.ts';
import { createProjectMediaStreamAuthority } from './project-media-streams.ts';

const described = {
  projectId: 'film',
  assetId: 'asset:a',
  filePath: '/a.mp4',
  size: 9,
  version: '1',
  mimeType: 'video/mp4',
};

test('a handle lives as long as it is read, and there are only so many', async () => {
  let now = 0;
  const streams = createProjectMediaStreamAuthority(
    { streamDescriptor: async () => described },
    { now: () => now, idleMs: 100, maxStreams: 2 },
  );
  const [first, second] = [await streams.acquire({}), await streams.acquire({})];
  await assert.rejects(streams.acquire({}), { message: 'project_media_stream_limit' });
  // Read at 90, the first handle now lasts until 190; the second still ends at 100 and is gone at
  // 150, which frees its place.
  now = 90;
  await streams.resolve(first.streamId);
  now = 150;
  await assert.rejects(streams.resolve(second.streamId), { message: 'project_media_stream_unavailable' });
  await streams.acquire({});

  let stopped = 0;
  const stop = () => {
    stopped += 1;
  };
  streams.track(first.streamId, stop);
  streams.track(first.streamId, () => assert.fail('it had ended'))();
  // Has to start before the release: it passes the first lookup, then finds its entry gone after
  // waiting.
  const resolving = streams.resolve(first.streamId);
  streams.release({ projectId: 'film', streamId: first.streamId });
  assert.equal(stopped, 1);
  await assert.rejects(resolving, { message: 'project_media_stream_unavailable' });
});

test('an asset may be named with its project, but with no other one', () => {
  // ':asset:x' has no project before the separator, so it counts as a plain identifier and fails
  // as one.
  const cases: [payload: object, expected: string][] = [
    [{ projectId: 'p', assetKey: 'p:asset:x', assetId: 'asset:y' }, 'asset:x'],
    [{ projectId: 'p', assetId: 'asset:y' }, 'asset:y'],
    [{ projectId: 'q', assetKey: 'p:asset:x' }, 'project_media_scope_mismatch'],
    [{ projectId: 'p', assetKey: ':asset:x' }, 'asset_id_invalid'],
    [{ assetId: 'asset:y' }, 'project_id_invalid'],
  ];
  for (const [payload, expected] of cases) {
    const answer = () => mediaIdentity(payload).assetId;
    if (expected.startsWith('asset:')) assert.equal(answer(), expected);
    else assert.throws(answer, { message: expected });
  }
});
