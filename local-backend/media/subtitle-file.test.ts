/*
 * Writes a subtitle file with GBK text into a temporary project and resolves it through the real
 * file storage, with only the repository replaced by a stub.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createProjectFileStorage } from '../files/project-file-storage.ts';
import { resolveSubtitleFile } from './subtitle-file.ts';

test('subtitles that an older Chinese program has written can be used as well', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-subtitles-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const storage = createProjectFileStorage(root);
  const { assets } = storage.roots('film');
  mkdirSync(assets, { recursive: true });
  const artifactPath = join(assets, 'lines.srt');
  // "你好" in GBK.
  const words = Buffer.from([0xc4, 0xe3, 0xba, 0xc3]);
  // The time line is plain ASCII; only the words are invalid as UTF-8, since 0xc4 may not be
  // followed by 0xe3 there.
  writeFileSync(
    artifactPath,
    Buffer.concat([Buffer.from('1\n00:00:01,000 --> 00:00:02,000\n'), words, Buffer.from('\n')]),
  );
  // The record has no sha256, so the file is not compared with one.
  const repository = { getAsset: async () => ({ kind: 'file', artifactPath }) as never };
  const request = { projectId: 'film', assetId: 'asset:lines', repository, storage };
  assert.deepEqual(
    (await resolveSubtitleFile(request)).cues.map(({ text }) => text),
    ['你好'],
  );
});
