/*
 * Checks against real files, made by ffmpeg for each test, how media are recognised, measured and
 * told apart from playlists. The first test sends files through inspect and probe, the second lets
 * an import fill its gaps through the same service and counts the probes. The last two call
 * isPlaylistFile directly, with texts and tags under the name of a song. ffmpeg and ffprobe have
 * to be installed, or nothing here can run.
 */
import assert from 'node:assert/strict';
import { copyFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../media/test-media.ts';
import { importMediaMetadata } from './import-media-metadata.ts';
import { createMediaProbeService } from './media-probe-service.ts';
import { isPlaylistFile } from './probe-report.ts';

/**
 * The first candidate doesn't exist, so each test also shows that the service goes on to the next
 * one.
 */
const service = createMediaProbeService({ candidates: ['/no/such/ffprobe', 'ffprobe'] });

test('files are what their bytes say, with the size that people see', async (t) => {
  const media = createTestMedia(t);
  const film = media.film('film.mp4');
  const song = media.song('song.mp3', 2);
  // Stored as 320 by 180 but marked as turned, so 180 by 320 is expected below.
  const lying = media.turnedFilm('lying.mp4', film);
  const misnamed = join(media.folder, 'photo.txt');
  copyFileSync(media.make('a.png', '-i', film, '-frames:v', '1'), misnamed);
  // The bytes are those of the good film. Only the ending differs, and that alone must lead to an
  // error.
  const script = join(media.folder, 'script.AVS');
  copyFileSync(film, script);
  // Written as a live stream, WebM gets no length in its header, as with a recording in a browser.
  // The length has to be found in another way, and is compared with 0.5 seconds at the end.
  const recorded = media.make(
    'recorded.webm',
    '-i',
    film,
    '-t',
    '0.5',
    '-an',
    '-c:v',
    'libvpx',
    '-deadline',
    'realtime',
    '-live',
    '1',
    '-f',
    'webm',
  );

  // A list is what inspect must answer, a text is the message it must fail with. The last value of
  // a list only says whether there is a duration.
  const inspected: [
    file: string,
    kind: 'image' | 'video' | 'audio' | undefined,
    expected: unknown[] | string,
  ][] = [
    [media.portraitPhoto(), undefined, ['image', '.jpg', 'image/jpeg', 200, 400, false]],
    [misnamed, undefined, ['image', '.png', 'image/png', 320, 180, false]],
    [lying, 'video', ['video', '.mp4', 'video/mp4', 180, 320, true]],
    [
      media.make('a.mov', '-i', film, '-c', 'copy'),
      'video',
      ['video', '.mov', 'video/quicktime', 320, 180, true],
    ],
    [
      media.make('a.mkv', '-i', film, '-c', 'copy'),
      undefined,
      ['video', '.mkv', 'video/x-matroska', 320, 180, true],
    ],
    [recorded, 'video', ['video', '.webm', 'video/webm', 320, 180, true]],
    [
      media.make('a.flac', '-i', film),
      undefined,
      ['audio', '.flac', 'audio/flac', undefined, undefined, true],
    ],
    [song, 'audio', ['audio', '.mp3', 'audio/mpeg', undefined, undefined, true]],
    [song, undefined, ['audio', '.mp3', 'audio/mpeg', undefined, undefined, true]],
    [script, 'video', 'media_probe_stream_invalid'],
    [film, 'audio', 'generated_media_kind_mismatch'],
    [film, 'image', 'generated_media_format_unsupported'],
    [film, 'text' as 'image', 'generated_media_kind_unsupported'],
    [media.folder, undefined, 'media_probe_file_invalid'],
  ];
  for (const [file, kind, expected] of inspected) {
    // A failure is turned into its message, so that both outcomes go through one comparison.
    const answer = await service.inspect(file, kind).then(
      ({ mediaType, extension, mimeType, width, height, duration }) => [
        mediaType,
        extension,
        mimeType,
        width,
        height,
        duration !== undefined,
      ],
      ({ message }: Error) => message,
    );
    assert.deepEqual(answer, expected, file);
  }

  // The song carries a picture 64 wide. A plain probe reports that as a video, while inspect above
  // calls the same file audio.
  const { duration, mediaType, width } = await service.probe(song);
  assert.deepEqual([Math.round(duration), mediaType, width], [2, 'video', 64]);
  assert.ok(Math.abs((await service.probe(recorded)).duration - 0.5) < 0.1);
});

test('an import is completed by what its files tell, and nothing else of it changes', async (t) => {
  const media = createTestMedia(t);
  const film = media.film('film.mp4');
  const song = media.song('song.mp3');
  let probes = 0;
  const counting = {
    probe(file: string) {
      probes += 1;
      return service.probe(file);
    },
  };
  const video = (metadata?: unknown) => ({ kind: 'video', sourcePath: film, metadata });
  // In turn: gaps to fill, metadata that is no object, nothing missing, a song without metadata, a
  // film called audio, a kind that isn't measured, and a file that doesn't exist.
  const items = [
    video({ width: 0, height: 7, title: 'x' }),
    video([]),
    video({ duration: 5, width: 6, height: 7 }),
    { kind: 'audio', sourcePath: song },
    { kind: 'audio', sourcePath: film },
    { kind: 'image', sourcePath: film },
    { kind: 'video', sourcePath: join(media.folder, 'missing.mp4') },
  ];
  const enriched = await importMediaMetadata({ items, expectedRevision: 3 }, counting);
  const [first, , , fourth, ...others] = enriched.items as [
    { metadata: object },
    object,
    object,
    { metadata: { duration: number; codec: string } },
  ];
  // The measured length may be slightly off, so a fixed 1 takes its place before the exact
  // comparison.
  assert.deepEqual(
    { ...first.metadata, duration: 1 },
    { width: 320, height: 7, title: 'x', duration: 1, codec: 'h264' },
  );
  assert.ok(Math.abs(fourth.metadata.duration - 1) < 0.1);
  assert.equal(fourth.metadata.codec, 'mp3');
  assert.deepEqual(
    [enriched.items[1], enriched.items[2], ...others],
    [items[1], items[2], ...items.slice(4)],
  );
  assert.equal(enriched.expectedRevision, 3);
  // One each for the film, the song and the missing file. The film called audio reuses the first
  // answer, and the other three items are never probed.
  assert.equal(probes, 3);
});

test('a file that is made of nothing but tags holds nobody up, and hides no list behind them', async (t) => {
  const file = join(createTestMedia(t).folder, 'song.mp3');
  // The ten bytes of one tag header are repeated to fill the buffer, which makes 100,000 tags in a
  // row.
  const tags = Buffer.alloc(1_000_000, Buffer.from('ID3\x04\x01\x01\x80\x80\x80\x80', 'latin1'));
  const before = performance.now();
  for (const [end, isPlaylist] of [
    ['', false],
    ['<MPD>', true],
  ] as const) {
    writeFileSync(file, Buffer.concat([tags, Buffer.from(end)]));
    assert.equal(await isPlaylistFile(file), isPlaylist);
  }
  // The limit is wide enough for a slow machine, but not for work that grows with the square of
  // the number of tags.
  assert.ok(performance.now() - before < 20_000);
});

test('what ffmpeg makes endless tones of is no sound', async (t) => {
  const media = createTestMedia(t);
  const file = join(media.folder, 'tones.mp3');
  for (const text of [
    'NESM\x1a\x01',
    'a: pink/5\n00:00 a\n',
    '# Song\r\n-SE\r\n\r\n1a: 200+10/50\r\nNOW 1a\r\n',
  ]) {
    writeFileSync(file, text);
    assert.equal(await isPlaylistFile(file), true, text);
  }
  // The lyrics hold a line much like the timed one in the second text above. Inside a real song it
  // must not count.
  const song = media.make('sung.mp3', '-i', media.song('song.mp3'), '-metadata', 'lyrics=\na: la\n00:12 a\n');
  assert.equal(await isPlaylistFile(song), false, 'what is sung may stand in a song');
});
