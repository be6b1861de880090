/*
 * Checks that files in the forms that phones, drones and programs write lose the place noted in
 * them and still decode to the same picture and sound. One file for each case is made first, by
 * ffmpeg or by hand, with the same text in it. A loop then passes the bytes through
 * `withoutWhereabouts`, looks for the text and compares what ffmpeg decodes. The checks behind the
 * loop come last because one reads a file that the loop wrote.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { chunk, createTestMedia } from '../media/test-media.ts';
import { withoutWhereabouts } from './without-whereabouts.ts';

const PLACE = '+52.5200+013.4050/';
/** With the notes of a camera, and those of a program. */
const NOTED_AVIF = [
  'AAAAIGZ0eXBhdmlmAAAAAGF2aWZtaWYxbWlhZk1BMUEAAAF7bWV0YQAAAAAAAAAvaGRscgAAAAAAAAAAcGljdAAAAAAAAAAAAAAA',
  'AFBpY3R1cmVIYW5kbGVyAAAAAA5waXRtAAAAAAABAAAAOmlsb2MAAAAARAAAAwABAAAAAQAAAmYAAAB9AAIAAAABAAABowAAADgA',
  'AwAAAAEAAAHbAAAAiwAAAGZpaW5mAAAAAAADAAAAGmluZmUCAAAAAAEAAGF2MDFDb2xvcgAAAAAVaW5mZQIAAAEAAgAARXhpZgAA',
  'AAApaW5mZQIAAAEAAwAAbWltZQBhcHBsaWNhdGlvbi9yZGYreG1sAAAAAChpcmVmAAAAAAAAAA5jZHNjAAIAAQABAAAADmNkc2MA',
  'AwABAAEAAABqaXBycAAAAEtpcGNvAAAAFGlzcGUAAAAAAAAAIAAAACAAAAAQcGl4aQAAAAADCAgIAAAADGF2MUOBIAAAAAAAE2Nv',
  'bHJuY2x4AAIAAgAAgAAAABdpcG1hAAAAAAAAAAEAAQQBAoMEAAABSG1kYXQAAAAGRXhpZgAATU0AKgAAAAgAAQEOAAIAAAATAAAA',
  'GgAAAAArNTIuNTIwMCswMTMuNDA1MC8AADw/eHBhY2tldCBiZWdpbj0n77u/JyBpZD0nVzVNME1wQ2VoaUh6cmVTek5UY3prYzlk',
  'Jz8+Cjx4OnhtcG1ldGEgeG1sbnM6eD0nYWRvYmU6bnM6bWV0YS8nPis1Mi41MjAwKzAxMy40MDUwLzwveDp4bXBtZXRhPjw/eHBh',
  'Y2tldCBlbmQ9J3cnPz4KDCAAAAIn/n/80BDQAjJtFAA/4AAAsA0AgBUYNs5ntpVIo41N1ubCCoKX/5xvez8wHZ8FjQYbL9sKi1y1',
  'XJ+jCdVFkPpD+aNsOWhJdJSTPp5HUN11si1o8s1GU8vv771KQqxLmUYxxb1vm5JGCwsoWZ+0z9CJbKFkqjPJKA==',
].join('');

test('a photo or film that leaves says nothing of where it was taken, and looks the same', (t) => {
  const media = createTestMedia(t);
  const read = (path: string) => readFileSync(path);
  // The length counts its own two bytes but not the marker. Its upper byte is fixed at 0, so a
  // text may have at most 253 characters.
  const segment = (marker: number, text: string) => {
    const head = Buffer.from([0xff, marker, 0, text.length + 2]);
    return Buffer.concat([head, Buffer.from(text, 'latin1')]);
  };
  // A TIFF directory with a single entry, 0x0112, which tells how to turn the photo. The place
  // stands behind it, where no entry points.
  const notes = (turn: string) =>
    `Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0${turn}\0\0\0\0\0\0${PLACE}`;
  const jpg = read(media.picture('plain.jpg', 'testsrc=s=400x200'));
  const ofPhone = Buffer.concat([
    jpg.subarray(0, 2),
    segment(0xe1, notes('\x06')),
    segment(0xe1, `http://ns.adobe.com/xap/1.0/\0<x>${PLACE}</x>`),
    segment(0xeb, `JP\0\x01${PLACE}`),
    segment(0xfe, PLACE),
    jpg.subarray(2),
    // The film of a moving photo.
    Buffer.from(`\0\0\0\x18ftypmp42 ${PLACE}`, 'latin1'),
  ]);
  const png = read(media.portraitPhoto('png'));
  // The signature has 8 bytes and the first chunk 25, so this one is put in at 33 below.
  const texts = chunk('tEXt', Buffer.from(`prompt\0${PLACE}`));
  const webp = read(media.portraitPhoto('webp'));
  // The length 0x12 is the 18 characters of the place; a longer or shorter one needs another
  // number here.
  const xmp = Buffer.concat([Buffer.from('XMP \x12\0\0\0', 'latin1'), Buffer.from(PLACE)]);
  const larger = Buffer.concat([webp, xmp]);
  // A WebP says at byte 4 how much follows its first 8 bytes, so the added chunk has to be
  // counted.
  larger.writeUInt32LE(larger.length - 8, 4);
  const film = media.film('plain.mp4');
  const noted = ['-metadata', 'creation_time=2026-05-01', '-metadata', `com.phone.location=${PLACE}`];
  // Without this flag an MP4 would not keep a name of one's own such as `com.phone.location`.
  const tags = ['-movflags', 'use_metadata_tags', ...noted];
  const located = media.make('located.mp4', '-i', film, '-c', 'copy', ...tags);
  // A drone writes below its film where it is.
  const way = join(media.folder, 'way.srt');
  writeFileSync(way, `1\n00:00:00,000 --> 00:00:01,000\nGPS ${PLACE}\n`);
  // With `faststart` the index is in front of the film, so it is still there when the end is cut
  // off below.
  const onItsWay = ['-map', '0', '-map', '1', '-c', 'copy', '-c:s', 'mov_text', '-movflags', 'faststart'];
  const ofDrone = media.make('way.mp4', '-i', film, '-i', way, ...onItsWay);
  const recorded = (name: string) =>
    read(media.make(name, '-f', 'lavfi', '-i', 'sine=d=1', '-metadata', `title=${PLACE}`));
  // Its length is written at the end, which never came.
  const brokenOff = recorded('broken-off.wav');
  brokenOff.writeUInt32LE(0, brokenOff.indexOf('data') + 4);
  // Its notes fill several pages.
  const ofLong = ['-metadata', `comment=${'long '.repeat(25_000)}`, '-metadata', `title=${PLACE}`];
  // A page of an Ogg holds at most 65,025 bytes, and the comment alone has 125,000.
  const long = media.make('long.ogg', '-f', 'lavfi', '-i', 'sine=d=1', '-c:a', 'libvorbis', ...ofLong);
  // Written while it was recorded: nobody knew how long it would be.
  const live = media.make('live.mkv', '-i', film, '-c', 'copy', ...noted, '-live', '1');
  // Old programs wrote only behind the sound.
  const bare = media.make('bare.mp3', '-f', 'lavfi', '-i', 'sine=d=1', '-id3v2_version', '0');
  const earlier = Buffer.concat([read(bare), Buffer.from(`TAG${PLACE}`.padEnd(128, '\0'))]);
  const cases = {
    'phone.jpg': ofPhone,
    'made.png': Buffer.concat([png.subarray(0, 33), texts, png.subarray(33)]),
    'phone.webp': larger,
    'phone.avif': Buffer.from(NOTED_AVIF, 'base64'),
    'phone.mp4': read(located),
    'drone.mp4': read(ofDrone),
    'spoken.m4a': recorded('memo.m4a'),
    'spoken.mp3': recorded('memo.mp3'),
    'spoken.wav': recorded('memo.wav'),
    'broken-off.wav': brokenOff,
    'spoken.opus': recorded('memo.opus'),
    'long.ogg': read(long),
    'spoken.flac': recorded('memo.flac'),
    'spoken.webm': recorded('memo.webm'),
    'live.mkv': read(live),
    'made.mkv': read(media.make('made.mkv', '-i', film, '-c', 'copy', ...noted)),
    'earlier.mp3': earlier,
  };
  for (const [name, stored] of Object.entries(cases)) {
    // If the place had never got into the file, its absence afterwards would prove nothing.
    assert.ok(stored.includes(PLACE), name);
    const sent = withoutWhereabouts(stored);
    assert.ok(!sent.includes(PLACE), name);
    // The checksum is of the decoded pictures and sound, so changed notes don't count but a
    // changed pixel does. A file that makes ffmpeg fail throws here.
    const looks = (file: string, bytes: Buffer) => {
      const path = join(media.folder, file);
      writeFileSync(path, bytes);
      return execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-f', 'md5', '-'], { encoding: 'utf8' });
    };
    assert.equal(looks(`sent-${name}`, sent), looks(name, stored), name);
    // What is cut off may still be seen or heard up to there.
    for (const length of [12, 60, 200, stored.length - 1000]) withoutWhereabouts(stored.subarray(0, length));
  }
  const known = [
    '-v',
    'error',
    '-show_entries',
    'format_tags:stream_tags',
    join(media.folder, 'sent-phone.mp4'),
  ];
  assert.ok(!execFileSync('ffprobe', known).includes('2026'), 'nor when');
  // These 28 bytes are 6 of name, 8 of TIFF header, 2 for the count and 12 for the entry with the
  // turn; the place comes only after them.
  const isHeld = withoutWhereabouts(ofPhone).includes(notes('\x06').slice(0, 28), 0, 'latin1');
  assert.ok(isHeld, 'people see it upright');
  const cutOff = read(ofDrone).subarray(0, -1000);
  assert.equal(withoutWhereabouts(cutOff).length, cutOff.length, 'it may still be seen up to there');
  // Where nothing is noted, not a byte may change.
  const avif = read(media.portraitPhoto('avif'));
  assert.ok(withoutWhereabouts(avif).equals(avif));
});
