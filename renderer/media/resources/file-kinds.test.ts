/*
 * Checks how a file's kind is told from its name, and that a media type goes before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { emptyMediaKindForFile, mediaKindForExtension } from './file-kinds.ts';

test('a file is what it says it is, else what its name says', () => {
  const names = ['photo.JPG', 'notes.md', 'README', 'a.b/film', 'sheet.csv'];
  // After the last dot of 'a.b/film' stands 'b/film', which is no known extension.
  assert.deepEqual(names.map(mediaKindForExtension), ['image', 'text', 'file', 'file', 'file']);
  const files = [['notes.md'], ['clip.bin', 'video/mp4'], ['song.flac', 'text/plain']] as const;
  assert.deepEqual(
    files.map(([name, type]) => emptyMediaKindForFile(name, type)),
    ['file', 'video', 'audio'],
  );
});
