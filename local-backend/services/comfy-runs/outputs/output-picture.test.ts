/*
 * Checks that `stagedAsPng` refuses a staged picture whose content is really a playlist, before
 * anything is stored, and that it removes the staged file all the same.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import { createTestMedia } from '../../../media/test-media.ts';
import { stagedAsPng } from './output-picture.ts';

test('a picture of another ComfyUI that only names a film of this computer brings none of it along', async (context) => {
  const media = createTestMedia(context);
  // A real film of one second, so that a transcoder that followed the playlist would find
  // something to read.
  const own = media.make('own.ts', '-f', 'lavfi', '-i', 'testsrc=d=1', '-pix_fmt', 'yuv420p');
  const absolutePath = join(media.folder, 'picture.tiff');
  // The extension says picture; only the content gives the playlist away.
  writeFileSync(absolutePath, `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${own}\n#EXT-X-ENDLIST\n`);
  const removed: string[] = [];
  const storage = {
    // Reaching this would mean that a converted picture was about to be stored.
    stageStream: async () => assert.fail('it was read'),
    removeStaging: (_project: string, path: string) => void removed.push(path),
  } as unknown as ProjectFileStorage;
  const staged = { path: 'staged', absolutePath } as Parameters<typeof stagedAsPng>[1];
  await assert.rejects(stagedAsPng('project', staged, storage), /generated_media_format_unsupported/);
  // The staged file goes even on refusal, and just once.
  assert.deepEqual(removed, ['staged']);
});
