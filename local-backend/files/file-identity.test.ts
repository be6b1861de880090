/*
 * Checks that bytes alone decide what a file is: digest and size come from the whole content, a
 * media format from its first bytes. The tests share one file in a temporary folder and overwrite
 * it step by step, so a check must directly follow the write it is about.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { hashFile, identifyMediaFile, validateDownloadedMedia } from './file-identity.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-media-'));
const file = join(folder, 'file');
after(() => rmSync(folder, { recursive: true, force: true }));

test('a file is known by the digest and size of all its bytes', () => {
  // An empty file ends at the first read, one mebibyte fills the read buffer exactly, and one byte
  // more needs another read.
  for (const size of [0, 1024 * 1024, 1024 * 1024 + 1]) {
    const bytes = Buffer.alloc(size, 'ab');
    writeFileSync(file, bytes);
    assert.deepEqual(hashFile(file), { sha256: createHash('sha256').update(bytes).digest('hex'), size });
  }
});

/**
 * Makes each header longer than the 26 bytes that a bitmap needs.
 */
const REST = '\0'.repeat(30);
/**
 * Many expected kinds are wrong on purpose: a PNG asked for as video is still .png. Plain ftyp and
 * BM headers do depend on them.
 */
const HEADERS: [header: string, expectedKind: string, extension: string | undefined][] = [
  ['\x89PNG\r\n\x1a\n', 'video', '.png'],
  ['\xff\xd8\xff', 'image', '.jpg'],
  ['GIF89a', 'image', '.gif'],
  ['RIFF\0\0\0\0WEBP', 'image', '.webp'],
  ['RIFF\0\0\0\0WAVE', 'image', '.wav'],
  ['fLaC', 'audio', '.flac'],
  ['OggS', 'audio', '.ogg'],
  ['\xff\xfb', 'audio', '.mp3'],
  ['\xff\xf1', 'audio', '.aac'],
  ['\x1aE\xdf\xa3', 'video', '.webm'],
  ['\0\0\0\x18ftypisom', 'audio', '.m4a'],
  ['\0\0\0\x18ftypisom', 'image', '.mp4'],
  ['\0\0\0\x18ftypmif1\0\0\0\0avif', 'video', '.avif'],
  // The brand list ends with its box, and the minor version is no brand.
  ['\0\0\0\x10ftypmif1\0\0\0\0avif', 'image', '.mp4'],
  ['\0\0\0\x18ftypisomavif', 'image', '.mp4'],
  ['\0\0\0\x01ftypavif', 'image', '.mp4'],
  ['BM\0\0\0\0\0\0\0\0\0\0\0\0\x28', 'image', '.bmp'],
  ['BM\0\0\0\0\0\0\0\0\0\0\0\0\x28', 'video', undefined],
  ['%PDF', 'image', undefined],
];

test('the first bytes tell a media file, whatever it is called', () => {
  for (const [header, expectedKind, extension] of HEADERS) {
    // As latin1 each character becomes one byte; UTF-8 would write two for \x89.
    writeFileSync(file, header + REST, 'latin1');
    assert.equal(identifyMediaFile(file, expectedKind)?.extension, extension, `${header} as ${expectedKind}`);
  }
});

test('a download must hold media of the kind that was asked for', () => {
  const refusal = { message: 'BROWSER_IMPORT_MEDIA_BYTES_INVALID' };
  writeFileSync(file, `RIFF\0\0\0\0WAVE${REST}`, 'latin1');
  assert.equal(validateDownloadedMedia(file, 'audio').mimeType, 'audio/wav');
  assert.throws(() => validateDownloadedMedia(file, 'image'), refusal);
  // These three bytes already read as MP3, but a download needs at least twelve.
  writeFileSync(file, 'ID3');
  assert.throws(() => validateDownloadedMedia(file, 'audio'), refusal);
  assert.throws(() => validateDownloadedMedia(join(folder, 'none'), 'audio'), { code: 'ENOENT' });
});
