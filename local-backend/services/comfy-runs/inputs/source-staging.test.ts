import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { remoteEndpoint } from '../../../comfy/comfy-endpoint.ts';
import { createSourceStaging } from './source-staging.ts';

const request = { projectId: 'film', assetId: 'film', inputNodeId: '1', parameter: 'video', kind: 'video' };

test('a ComfyUI far away isn’t told where a film was taken', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-staging-'));
  context.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'film.mp4');
  // Two MP4 boxes, each with its true length in front: 16 bytes for the file type, and 20 for user
  // data with a place written in it.
  writeFileSync(file, '\0\0\0\x10ftypmp42\0\0\0\0\0\0\0\x14udtaLong Lane 12');
  const sent: string[] = [];
  const stage = createSourceStaging({
    projectRepository: { getAsset: async () => ({ assetId: 'film', artifactPath: file }) },
    fileStorage: { resolveAsset: () => file, MAX_UPLOAD_BYTES: 1024 ** 2 },
    async fetchImpl(_: unknown, { body }: { body: FormData }) {
      // The upload form calls its file field image, for films too.
      const film = body.get('image') as File;
      sent.push(await film.text());
      return Response.json({ name: film.name, subfolder: '', type: 'input' });
    },
  } as never);
  const near = { mode: 'local-comfyui', origin: 'http://127.0.0.1:8188' } as const;
  const far = remoteEndpoint({
    remoteComfyIp: '93.184.216.34',
    remoteComfyPort: 443,
    remoteComfyHttps: true,
  });
  // The same file goes to both endpoints, near first, so the two entries below differ only by
  // where the film was sent.
  for (const endpoint of [near, far]) await stage(endpoint as never, { ...request, graph: {} });
  assert.deepEqual(
    sent.map((film) => film.includes('Long Lane')),
    [true, false],
  );
});

test('a film of a stranger’s project that only names other files of this machine never reaches ComfyUI', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-staging-'));
  context.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'film.mp4');
  const sent: unknown[] = [];
  const stage = createSourceStaging({
    projectRepository: { getAsset: async () => ({ assetId: 'film', artifactPath: file }) },
    fileStorage: { resolveAsset: () => file, MAX_UPLOAD_BYTES: 1024 ** 2 },
    async fetchImpl(_: unknown, { body }: { body: FormData }) {
      const { name } = body.get('image') as File;
      sent.push(name);
      return Response.json({ name, subfolder: '', type: 'input' });
    },
  } as never);
  const staged = () => stage({ origin: 'http://127.0.0.1:8188' } as never, { ...request, graph: {} });
  // A file that begins as an MP4 goes through first. It shows that the setup does upload, so the
  // count at the end means something.
  writeFileSync(file, '\0\0\0\x18ftypmp42');
  await staged();
  // A text playlist under the same .mp4 name. The type must be judged by the content, as neither
  // the name nor the request has changed.
  writeFileSync(file, '#EXTM3U\n#EXTINF:1,\n/home/somebody/private.ts\n#EXT-X-ENDLIST\n');
  await assert.rejects(staged(), /comfy_source_video_type_unsupported/);
  // Still the one upload from before: the playlist was refused before anything was sent.
  assert.equal(sent.length, 1);
});
