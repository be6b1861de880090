/*
 * Puts a prompt with typed keys into pictures, films and sounds, has the keys blanked and looks at
 * what is left. Small files go through blankKeys as buffers; large ones lie on disk and go through
 * withoutTypedKeys, which reads only their beginning and end. Besides the missing key, the tests
 * ask that the other settings stay and that the files can still be read, with ffmpeg or a checksum
 * as witness.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { crc32 } from 'node:zlib';
import { chunk, createTestMedia } from '../../../media/test-media.ts';
import { blankKeys, withoutTypedKeys } from './without-typed-keys.ts';

const KEY = 'abcd-1234-efgh-5678';
/**
 * One key stands under a telling name, the other under an ordinary one, where only its text gives
 * it away. The quotes in the first text must survive.
 */
const inputs = { text: 'a fox, "quoted"', api_key: KEY, model: 'sk-0123456789abcdef', seed: 7 };
const prompt = JSON.stringify({ 3: { class_type: 'Enhance', inputs } });

test('a picture that ComfyUI has made holds its workflow, but no key that was typed there', (context) => {
  const media = createTestMedia(context);
  const plain = readFileSync(media.picture('plain.png'));
  assert.equal(blankKeys(Buffer.from(plain)), false);
  // Byte 33 is where the first chunk of a PNG ends: 8 bytes of signature and 25 of IHDR.
  const made = Buffer.concat([
    plain.subarray(0, 33),
    chunk('tEXt', Buffer.from(`prompt\0${prompt}`)),
    // As in pictures that move.
    chunk('comf', Buffer.from(`prompt\0${prompt}`)),
    plain.subarray(33),
  ]);
  assert.equal(blankKeys(made), true);
  // The three braces close the inputs, the node and the graph. Latin-1 keeps one character for
  // each byte.
  const [, text = ''] = /prompt\0(\{.*?\}\}\})/s.exec(made.toString('latin1')) ?? [];
  const kept = JSON.parse(text)[3].inputs;
  // Keys are overwritten with spaces of the same length, so trimming leaves nothing.
  assert.deepEqual([kept.text, kept.api_key.trim(), kept.model.trim(), kept.seed], [inputs.text, '', '', 7]);
  assert.ok(!made.includes(KEY));
  const path = join(media.folder, 'made.png');
  writeFileSync(path, made);
  // It says so if a part of the picture doesn't add up.
  const strict = ['-v', 'warning', '-err_detect', 'crccheck+explode', '-i', path, '-f', 'null', '-'];
  execFileSync('ffmpeg', strict);
  // A blanked text no longer matches, because the pattern wants a last character that isn't a
  // space.
  assert.equal(blankKeys(made), false, 'there is none left');
});

test('nor does a film, whose workflow is a text within a text', () => {
  // Turning the prompt into JSON twice puts backslashes before its quotes.
  const film = Buffer.from(`\0\0\0\x18ftypmp42 ${JSON.stringify({ prompt })}`);
  assert.equal(blankKeys(film), true);
  assert.ok(!film.includes(KEY) && film.includes('a fox'));
});

test('it is taken out of a large film, too', async (context) => {
  const absolutePath = join(createTestMedia(context).folder, 'large.mp4');
  // The zeros push the prompt out of the first 8 MiB, so only the look at the end can find it.
  const film = Buffer.concat([
    Buffer.from('\0\0\0\x18ftypmp42'),
    Buffer.alloc(20_000_000),
    Buffer.from(prompt),
  ]);
  writeFileSync(absolutePath, film);
  const staged = {
    path: 'large.mp4',
    absolutePath,
    size: film.length,
    sha256: '',
    header: film.subarray(0, 32),
  };
  const { sha256, size } = await withoutTypedKeys(staged);
  const kept = readFileSync(absolutePath);
  assert.deepEqual([kept.includes(KEY), kept.includes('a fox')], [false, true]);
  // The hash must be that of the changed file, while the size stays.
  assert.deepEqual([sha256, size], [hash('sha256', kept), film.length]);
});

test('where a large picture notes its workflow at the end, each of its parts still adds up', async (context) => {
  const media = createTestMedia(context);
  const noise = ['-f', 'lavfi', '-i', 'color=gray:s=2000x1800,noise=alls=100', '-frames:v', '1'];
  const path = media.make('large.png', ...noise, '-pix_fmt', 'rgb24');
  const plain = readFileSync(path);
  const note = chunk('tEXt', Buffer.from(`prompt\0${prompt}`));
  // The last 12 bytes are the empty IEND chunk, which has to remain last.
  const made = Buffer.concat([plain.subarray(0, -12), note, plain.subarray(-12)]);
  assert.ok(made.length > 9_000_000);
  writeFileSync(path, made);
  const staged = { path, absolutePath: path, size: made.length, sha256: '', header: made.subarray(0, 32) };
  await withoutTypedKeys(staged);
  const kept = readFileSync(path);
  assert.deepEqual([kept.includes(KEY), kept.includes('a fox')], [false, true]);
  // A PNG checksum covers a chunk's type and content, but not its 4 bytes of length. It stands
  // right before IEND, 16 bytes from the end.
  const part = kept.subarray(-12 - note.length + 4, -16);
  assert.equal(kept.readUInt32BE(kept.length - 16), crc32(part));
});

test('nor does a sound, which can still be heard', (context) => {
  const { make } = createTestMedia(context);
  for (const name of ['made.ogg', 'made.flac', 'made.mp3']) {
    const path = make(name, '-f', 'lavfi', '-i', 'sine=d=1', '-metadata', `prompt=${prompt}`);
    // Hashes the decoded sound, since the file's own bytes do change.
    const heard = () =>
      execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-f', 'md5', '-'], { encoding: 'utf8' });
    const before = heard();
    const sound = readFileSync(path);
    assert.equal(blankKeys(sound), true, name);
    assert.ok(!sound.includes(KEY), name);
    writeFileSync(path, sound);
    assert.equal(heard(), before, name);
  }
});

test('an even picture or sound holds nobody up, whatever its bytes mean in a text', {
  timeout: 20_000,
}, () => {
  // Long rows of backslashes or quotes are what the pattern could try in very many ways. The time
  // limit is part of the test.
  for (const byte of ['\\', '"']) assert.equal(blankKeys(Buffer.alloc(4 * 1024 ** 2, byte)), false);
});
