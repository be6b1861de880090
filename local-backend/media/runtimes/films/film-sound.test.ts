/*
 * Makes half-second clips with real ffmpeg codecs and probes what sound `encodeWithSound` leaves:
 * AC-3 turns into AAC, MP3 stays. The new pixels come first in the command, as the arguments
 * handed to the callback expect them to be input 0.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { createTestMedia } from '../../test-media.ts';
import { encodeWithSound } from './film-sound.ts';

test('a film that is drawn anew has a sound that every player knows', async (t) => {
  const media = createTestMedia(t);
  const pixels = ['-f', 'lavfi', '-i', 'color=red:s=32x32:d=0.5'];
  for (const [codec, kept] of [
    ['ac3', 'aac'],
    ['mp3', 'mp3'],
  ] as const) {
    const tone = ['-f', 'lavfi', '-i', 'sine=440:d=0.5', '-c:a', codec];
    const source = media.make(`${codec}.mp4`, ...pixels, ...tone);
    let made = '';
    // `null` is ffmpeg's filter that changes nothing.
    await encodeWithSound({ source, ffprobe: 'ffprobe', colors: 'null' }, async (film) => {
      made = media.make('drawn.mp4', ...pixels, ...film);
    });
    const asked = ['-v', 'error', '-select_streams', 'a', '-show_entries', 'stream=codec_name'];
    assert.equal(String(execFileSync('ffprobe', [...asked, '-of', 'csv=p=0', made])).trim(), kept);
  }
});
