/*
 * Runs a table of titles and types through mediaFileName and compares the names that come out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaFileName } from './media-file-name.ts';

test('a file is called after its title, with an ending that tells what it is', () => {
  // The .2 in 报告 1.2 is no ending, since one must begin with a letter, so .pdf is added.
  // scene.fbos has an ending and keeps it, although its type is JSON and not a media type.
  const cases: [title: string, mimeType: string, name: string][] = [
    ['Fox', 'image/png', 'Fox.png'],
    ['Take 1.25', 'audio/mpeg', 'Take 1.25.mp3'],
    ['logo', 'image/svg+xml', 'logo.svg'],
    ['Rain', 'audio/ogg; codecs=opus', 'Rain.ogg'],
    // Several endings stand for one type.
    ['song.opus', 'audio/ogg', 'song.opus'],
    ['film.M4V', 'video/mp4', 'film.M4V'],
    ['photo.jpeg', 'image/jpeg', 'photo.jpeg'],
    ['报告 1.2', 'application/pdf', '报告 1.2.pdf'],
    ['对白', 'text/vtt; charset=utf-8', '对白.vtt'],
    ['chair', 'model/gltf-binary', 'chair.glb'],
    // Many files of other kinds go by one of these types.
    ['scene.fbos', 'application/json', 'scene.fbos'],
    ['notes.log', 'text/plain', 'notes.log'],
    ['unknown', 'application/octet-stream', 'unknown'],
  ];
  for (const [title, mimeType, name] of cases) assert.equal(mediaFileName(title, mimeType), name);
});
