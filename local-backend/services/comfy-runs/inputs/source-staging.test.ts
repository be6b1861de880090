import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSourceStaging } from './source-staging.ts';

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
  const request = { projectId: 'film', assetId: 'film', inputNodeId: '1', parameter: 'video', kind: 'video' };
  const staged = () => stage({ origin: 'http://127.0.0.1:8188' } as never, { ...request, graph: {} });
  writeFileSync(file, '\0\0\0\x18ftypmp42');
  await staged();
  writeFileSync(file, '#EXTM3U\n#EXTINF:1,\n/home/somebody/private.ts\n#EXT-X-ENDLIST\n');
  await assert.rejects(staged(), /comfy_source_video_type_unsupported/);
  assert.equal(sent.length, 1);
});
