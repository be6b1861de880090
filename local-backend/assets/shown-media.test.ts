/*
 * Real ffmpeg and ffprobe runs check what shownMedium makes of photos, sounds, films, scans and
 * drawings. The tests build their files in a temporary folder, ask for the medium and then measure
 * the result: its colours through colorsOf, its type through the probe service, its notes by
 * searching the bytes. An answer of undefined means that nothing was made of the file. Some tests
 * point TMPDIR of the whole process elsewhere, so they rely on running one after the other.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTestMedia } from '../media/test-media.ts';
import { withSingleFiles } from '../processes/single-file.ts';
import { createProjectStoreManager } from '../repositories/manager/manager.ts';
import { createMediaProbeService } from './media-probe-service.ts';
import { readProbeReport } from './probe-report.ts';
import { shownMedium, shownName } from './shown-media.ts';
import { writePhonePhoto } from './test-phone-photo.ts';

/**
 * Longer than the 65,535 bytes that one JPEG segment can hold, so the profile has to be written in
 * two parts.
 */
const PROFILE = Buffer.alloc(70_000, 'colors');
const PLACE = '+52.5200+013.4050/';
/** Held on its side. */
const NOTES = Buffer.from(
  `MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0${PLACE}`,
  'latin1',
);
const FOUR_COLORS =
  'color=red:s=75x50[a];color=lime:s=75x50[b];color=blue:s=75x50[c];color=white:s=75x50[d];';
/**
 * Red and green lie above blue and white, 150 by 100 in all, so every turn or flip gives another
 * order.
 */
const INPUT = ['-f', 'lavfi', '-i', `${FOUR_COLORS}[a][b]hstack[e];[c][d]hstack[f];[e][f]vstack`];
/**
 * Neither side is a multiple of 64, so the tiles can't fit the picture exactly. `turns` and the
 * orientation 6 in the notes tell of the same turn; heeding both would turn the picture twice.
 */
const PHOTO = { width: 150, height: 100, tile: 64, turns: 3, profile: PROFILE, notes: NOTES };

/** In reading order, of each quarter of the picture. */
function colorsOf(picture: string): string[] {
  const small = ['-vf', 'format=rgb24,scale=2:2:flags=area', '-f', 'rawvideo', '-pix_fmt', 'rgb24', 'pipe:1'];
  const pixels = execFileSync('ffmpeg', ['-v', 'error', ...withSingleFiles(['-i', picture]), ...small]);
  // Lossy files miss pure colours by a little, so above 235 counts as 'f' and below 20 as '0'.
  // What lies between keeps two digits: 191 is 'bf'.
  const names = [...pixels].map((value) => (value > 235 ? 'f' : value < 20 ? '0' : value.toString(16)));
  return [0, 3, 6, 9].map((at) => names.slice(at, at + 3).join(''));
}

test('a phone’s photo becomes a picture that pages can draw, and looks the same', async (t) => {
  const { folder } = createTestMedia(t);
  const photo = join(folder, 'IMG_2040.HEIC');
  writePhonePhoto(photo, INPUT, PHOTO);
  const { path: picture } = (await shownMedium(photo))!;
  const { width, height, mimeType } = await createMediaProbeService().inspect(picture);
  assert.deepEqual([width, height, mimeType], [100, 150, 'image/jpeg']);
  // A quarter turn to the right brings blue from the lower left to the upper left, and red from
  // there to the upper right.
  assert.deepEqual(colorsOf(picture), ['00f', 'f00', 'fff', '0f0']);
  const stored = readFileSync(picture, 'latin1');
  assert.ok(stored.includes(PLACE), 'as in every photo of a camera');
  // The orientation entry, with 1 where NOTES has 6: the points are already turned, and a viewer
  // would turn them again.
  assert.ok(stored.includes('\x01\x12\0\x03\0\0\0\x01\0\x01'), 'it lies on its side no longer');
  for (const part of ['\x01\x02', '\x02\x02']) assert.ok(stored.includes(`ICC_PROFILE\0${part}`));
});

test('a photo with more colours or more light than a screen has looks as it should on one', async (t) => {
  const { folder } = createTestMedia(t);
  const cases = [
    // The red of a screen, in the colours of a phone.
    ['0xea3323', [12, 13, 6], /^f00$/],
    // White paper, beside which much more light may be.
    ['0x949494', [9, 16, 9], /^(b[a-e]){3}$/],
  ] as const;
  for (const [color, marks, expected] of cases) {
    const photo = join(folder, `${color}.heic`);
    writePhonePhoto(photo, ['-f', 'lavfi', '-i', `color=${color}`], {
      width: 64,
      height: 64,
      tile: 64,
      marks,
    });
    const { path } = (await shownMedium(photo))!;
    // Unchanged, the red would read 'ea3323'. The grey, 148 of 255, is about light 1 in
    // lightOnScreen; its curve makes about 0.5 of that, which is written as about 188, or 'bc'.
    const [shown] = colorsOf(path);
    assert.match(shown!, expected);
  }
});

test('what other devices bring becomes what pages show and play; what they know stays as it is', async (t) => {
  const media = createTestMedia(t);
  const [sound, film] = [['-f', 'lavfi', '-i', 'sine=d=1'], media.film('film.mp4')];
  // Some programs write JPEG under the name that a photo had.
  const calledHeic = join(media.folder, 'IMG_1.HEIC');
  renameSync(media.picture('IMG_1.jpg'), calledHeic);
  const made = {
    'scan.tif': media.picture('scan.tif'),
    'IMG_1.HEIC': calledHeic,
    'memo.caf': media.make('memo.caf', ...sound),
    'lossless.m4a': media.make('lossless.m4a', ...sound, '-c:a', 'alac'),
    'talk.opus': media.make('talk.opus', ...sound),
    'camera.mts': media.make('camera.mts', '-i', film, '-c', 'copy'),
    'old.avi': media.make('old.avi', '-i', film),
    'memo.m4a': media.make('memo.m4a', ...sound),
    'film.mp4': film,
  };
  const shown = Object.entries(made).map(async ([name, path]) => {
    const medium = await shownMedium(path);
    if (!medium) return [name];
    const { extension, mimeType, codec } = await createMediaProbeService().inspect(medium.path);
    assert.deepEqual([extension, mimeType], [medium.extension, medium.mimeType]);
    return [shownName(name, medium), codec];
  });
  assert.equal(shownName('Tif', { path: '', extension: '.png', mimeType: 'image/png' }), 'Tif.png');
  // memo.m4a and lossless.m4a share an extension and differ in their codec, and only the second is
  // made anew. Promise.all keeps the order of `made`.
  assert.deepEqual(await Promise.all(shown), [
    ['scan.png', 'png'],
    ['IMG_1.jpg', 'mjpeg'],
    ['memo.flac', 'flac'],
    ['lossless.flac', 'flac'],
    ['talk.ogg', 'opus'],
    ['camera.mp4', 'h264'],
    ['old.mp4', 'h264'],
    ['memo.m4a'],
    ['film.mp4'],
  ]);
});

test('a film that is made anew still says when and where it was taken', async (t) => {
  const media = createTestMedia(t);
  const notes = ['creation_time=2024-05-06T07:08:09.000000Z', 'location=+52.5200+013.4050/'];
  const written = notes.flatMap((note) => ['-metadata', note]);
  const film = media.make('a.m4v', '-i', media.film('a.mp4'), '-c', 'copy', ...written, '-f', 'mp4');
  const { path } = (await shownMedium(film))!;
  const told = [
    '-v',
    'error',
    '-show_entries',
    'format_tags=creation_time,location',
    '-of',
    'default=nk=0:nw=1',
  ];
  const tags = execFileSync('ffprobe', [...told, path], { encoding: 'utf8' });
  for (const note of notes) assert.ok(tags.includes(`TAG:${note}`), tags);
});

test('a camera’s sound from all around stays as good as it was', async (t) => {
  const media = createTestMedia(t);
  const noise = ['-f', 'lavfi', '-i', 'anoisesrc=d=2:c=pink', '-ac', '6', '-c:a', 'ac3', '-b:a', '448k'];
  const film = media.make('a.mts', '-i', media.film('a.mp4', { silent: true }), ...noise, '-c:v', 'copy');
  const { path } = (await shownMedium(film))!;
  const asked = ['-select_streams', 'a', '-show_entries', 'stream=channels,bit_rate', '-of', 'csv=p=0'];
  const told = execFileSync('ffprobe', ['-v', 'error', ...asked, path], { encoding: 'utf8' });
  const [channels, rate] = told.split(',').map(Number);
  assert.ok(channels === 6 && rate! > 400_000, told);
});

/** Of 4 × 2 grey points each; `kinds` says what each page is: 0 a page, 1 a small copy of the one before, 4 its mask. */
function scanOf(orientation: number, ...kinds: number[]): Buffer {
  const points = Buffer.from([255, 0, 0, 0, 0, 0, 0, 0]);
  const start = Buffer.from('II*\0\x10\0\0\0', 'latin1');
  // The number of entries, ten entries of 12 bytes and the place of the next page: 126 bytes.
  const length = 2 + 10 * 12 + 4;
  const pages = kinds.map((kind, index) => {
    const page = Buffer.alloc(length);
    page.writeUInt16LE(10);
    // Pairs of tag and value, the tags rising as TIFF demands. Every page has its points at 8, so
    // all share the same ones.
    const entries = [
      254,
      kind,
      256,
      4,
      257,
      2,
      258,
      8,
      259,
      1,
      262,
      1,
      273,
      8,
      274,
      orientation,
      278,
      2,
      279,
      8,
    ];
    for (let entry = 0; entry < 10; entry += 1) {
      const at = 2 + entry * 12;
      page.writeUInt16LE(entries[2 * entry]!, at);
      // Each value is one 32-bit number inside its entry. The low bytes come first, so a small one
      // can be read as 16 bits at the same place, too.
      page.writeUInt16LE(4, at + 2);
      page.writeUInt32LE(1, at + 4);
      page.writeUInt32LE(entries[2 * entry + 1]!, at + 8);
    }
    // 0 ends the chain. With two pages, the first points to 16 + 126 = 142.
    page.writeUInt32LE(index === kinds.length - 1 ? 0 : 16 + length * (index + 1), length - 4);
    return page;
  });
  return Buffer.concat([start, points, ...pages]);
}

test('a scan is upright, and one of several pages stays whole', async (t) => {
  const { folder } = createTestMedia(t);
  const scan = join(folder, 'scan.tif');
  const shown = async (...pages: Parameters<typeof scanOf>) => {
    writeFileSync(scan, scanOf(...pages));
    const medium = await shownMedium(scan);
    if (!medium) return undefined;
    const grey = ['-f', 'rawvideo', '-pix_fmt', 'gray', 'pipe:1'];
    const points = execFileSync('ffmpeg', ['-v', 'error', ...withSingleFiles(['-i', medium.path]), ...grey]);
    return [(await createMediaProbeService().inspect(medium.path)).width, points.indexOf(255)];
  };
  assert.deepEqual(await shown(1, 0), [4, 0]);
  // Turned to the right, 4 × 2 becomes 2 × 4, and the white point moves from the upper left to the
  // upper right, which is index 1.
  assert.deepEqual(await shown(6, 0), [2, 1], 'it was held on its side');
  // A small copy or a mask is no further page, so the scan still becomes a picture. With a second
  // real page, below, nothing is made, and no page is lost.
  for (const kind of [1, 4]) assert.deepEqual(await shown(1, 0, kind), [4, 0]);
  assert.equal(await shown(1, 0, 0), undefined);
});

test('what is made of a file waits until all that came with it are made, too', async (t) => {
  const media = createTestMedia(t);
  const film = media.make('long.avi', '-f', 'lavfi', '-i', 'testsrc2=s=640x360:d=40', '-c:v', 'mjpeg');
  const scan = media.picture('scan.tif');
  // Before the first call, so that timers set by shownMedium are held and only tick moves them.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isOver = false;
  const long = shownMedium(film).finally(() => {
    isOver = true;
  });
  // As many as the machine can run at once, so a film that took one of their places would hold a
  // scan back.
  const scans = Array.from({ length: availableParallelism() }, () => shownMedium(scan));
  const { path } = (await Promise.all(scans))[0]!;
  assert.ok(!isOver, 'no photo waits behind a film while others could make it');
  // Six minutes do nothing while the film is being made, but the same time removes the picture
  // once it is done.
  t.mock.timers.tick(6 * 60_000);
  assert.ok(existsSync(path));
  await long;
  assert.ok(existsSync(path), 'also for who begins anew');
  t.mock.timers.tick(6 * 60_000);
  assert.ok(!existsSync(path));
});

/**
 * os.tmpdir reads TMPDIR at each call, so this moves what is created there from now on; what a
 * test needs elsewhere must exist before.
 */
function useTemporaryFolder(t: TestContext, folder: string): void {
  const { TMPDIR } = process.env;
  t.after(() => {
    // Assigning undefined would store the text 'undefined'.
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
  });
  process.env.TMPDIR = folder;
}

test('what the application left when it ended goes a day later, with the next start', async (t) => {
  const { folder, picture } = createTestMedia(t);
  useTemporaryFolder(t, folder);
  const { path } = (await shownMedium(picture('scan.tif')))!;
  const place = dirname(path);
  const unfinished = join(place, 'work-123456');
  mkdirSync(unfinished);
  const start = () => createProjectStoreManager(join(folder, 'projects')).close();
  start();
  assert.equal(readdirSync(place).length, 2, 'another window may be at work');
  // An hour more than a day. Both entries get it, as both have to go.
  const before = new Date(Date.now() - 25 * 60 * 60_000);
  for (const each of [path, unfinished]) utimesSync(each, before, before);
  start();
  assert.deepEqual(readdirSync(place), []);
});

test('a disk that takes nothing is not told as a damaged photo', async (t) => {
  const { folder } = createTestMedia(t);
  const photo = join(folder, 'whole.heic');
  writePhonePhoto(photo, INPUT, PHOTO);
  // The folder for temporary files is now a file, so nothing can be created in it, and that error
  // must come through as it is.
  useTemporaryFolder(t, photo);
  await assert.rejects(shownMedium(photo), { code: 'ENOTDIR' });
});

/** False where this user can mount none. It is gone before anything else that the test leaves. */
function useSmallDisk(t: TestContext): boolean {
  const disk = mkdtempSync(join(tmpdir(), 'fabrio-disk-'));
  // Unmounting comes first, as a mounted folder can't be removed. Where nothing was mounted, it
  // fails without throwing.
  t.after(() => {
    spawnSync('umount', [disk]);
    rmSync(disk, { recursive: true });
  });
  useTemporaryFolder(t, disk);
  return spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=256k', 'tmpfs', disk]).status === 0;
}

test('who has no room for a photo or film is told so, and gets no plain file', async (t) => {
  const { picture, make } = createTestMedia(t);
  // Noise hardly shrinks, so neither result fits into 256k. Both sources are made before the small
  // disk is in use.
  const noise = ['-f', 'lavfi', '-i', 'nullsrc=s=640x480:d=1,geq=random(1)*255:128:128'];
  const scan = make('scan.tif', ...noise, '-frames:v', '1');
  const film = make('old.avi', ...noise);
  const broken = picture('broken.tif');
  writeFileSync(broken, readFileSync(broken).subarray(0, 200));
  if (!useSmallDisk(t)) return t.skip('no disk can be mounted');
  for (const each of [scan, film]) await assert.rejects(shownMedium(each), { code: 'ENOSPC' });
  // With 8m there is room, so the cut file fails for its own sake and must not be told as a full
  // disk.
  spawnSync('mount', ['-o', 'remount,size=8m', process.env.TMPDIR!]);
  assert.equal(await shownMedium(broken), undefined);
});

test('a film with more light than a screen has is written for one', async (t) => {
  const { make } = createTestMedia(t);
  const marks = 'colorprim=bt2020:transfer=arib-std-b67:colormatrix=bt2020nc:log-level=error';
  // 191 of 255 is about light 1 in lightOnScreen; its curve makes about 0.52 of it, which is about
  // 191 again once written. The pattern below leaves room for rounding.
  const paper = ['-f', 'lavfi', '-i', 'color=0xbfbfbf:s=64x64:d=0.2,scale=out_color_matrix=bt2020'];
  const form = ['-pix_fmt', 'yuv420p10le', '-c:v', 'libx265', '-x265-params', marks];
  const { path } = (await shownMedium(make('phone.m4v', ...paper, ...form, '-f', 'mp4')))!;
  const { raw } = await readProbeReport('ffprobe', path);
  // The marks have to follow the points: left as they were, a player would convert the film once
  // more.
  assert.partialDeepStrictEqual(raw, { streams: [{ color_transfer: 'bt709', color_space: 'bt709' }] });
  assert.match(colorsOf(path)[0]!, /^([b-e].){3}$/);
});

test('a damaged photo is refused, whatever it lacks', async (t) => {
  const { folder, picture } = createTestMedia(t);
  const photo = join(folder, 'whole.heic');
  writePhonePhoto(photo, INPUT, PHOTO);
  const whole = readFileSync(photo);
  const firstTile = whole.indexOf('mdat') + 4;
  // Cut within the boxes, cut at the end, one tile spoilt, and no photo at all. The third keeps
  // its length, so the other tiles stay where the file says.
  const damaged = [
    whole.subarray(0, 40),
    whole.subarray(0, -200),
    // The beginning of a tile says what it is: it is left out, and the others would move up.
    Buffer.concat([whole.subarray(0, firstTile + 4), Buffer.alloc(8), whole.subarray(firstTile + 12)]),
    Buffer.alloc(1000, 7),
  ];
  for (const [index, bytes] of damaged.entries()) {
    const path = join(folder, `${index}.heic`);
    writeFileSync(path, bytes);
    await assert.rejects(shownMedium(path), { message: 'asset_import_photo_unreadable' }, String(index));
  }
  for (const format of ['jpg', 'avif']) assert.equal(await shownMedium(picture(`a.${format}`)), undefined);
});

test('a drawing that repeats its parts without end is refused, and no other', async (t) => {
  const { folder } = createTestMedia(t);
  // Each level draws the one below ten times: a3 comes to 1,000 paths and a8 to 100,000,000, from
  // a short text.
  const repeating = (depth: number, more = '', sign = '#') => {
    const part = (level: number) => `<use xlink:href="${sign}a${level - 1}"/>`.repeat(10);
    const parts = Array.from({ length: depth }, (_, at) => `<g id="a${at + 1}">${part(at + 1)}</g>`);
    // A tag in a comment, a '>' in a value and single quotes stand here so that tags must be told
    // from what only looks like them.
    return `<?xml version="1.0"?>${more}<svg><!-- <g> --><g id='a0'><path d="M0 0" title="a > b"/></g>${parts.join('')}</svg>`;
  };
  const itself = '<svg><g id="a"><use href="#a"/><use href="#b"/></g><g id="b"><use href="#a"/></g></svg>';
  // An entity of plain text may stay; the one in `endless` holds an element and is refused at a
  // depth of only three.
  const ofAnEditor = '<!DOCTYPE svg [<!ENTITY ns "http://ns.example/">]>';
  const long = ['<svg>'.repeat(50_000), '<a "'.repeat(50_000), '<!ENTITY'.repeat(400_000)];
  const drawn = [repeating(3, ofAnEditor), itself, ...long, ''];
  const endless = [
    repeating(8),
    repeating(8, '', '&#35;'),
    repeating(3, '<!DOCTYPE svg [<!ENTITY a "<g/>">]>'),
  ];
  for (const [index, text] of [...drawn, ...endless].entries()) {
    const path = join(folder, `${index}.svg`);
    writeFileSync(path, text);
    const shown = shownMedium(path);
    if (index < drawn.length) assert.equal(await shown, undefined, String(index));
    else await assert.rejects(shown, { message: 'asset_import_drawing_endless' }, String(index));
  }
});
