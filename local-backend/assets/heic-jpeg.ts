// Makes a JPEG of a phone's photo that looks the same and holds the same notes of the camera.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { runCaptured } from '../processes/captured-run.ts';
import { resolveMediaBinary } from '../processes/media-binaries.ts';
import { type ColorMarks, cropped, type HeicPhoto, heicPhotoIn } from './heic-photo.ts';
import { uprightNotes } from './photo-turn.ts';
import { lightOnScreen, PHONE_COLORS_ON_SCREEN } from './screen-light.ts';

const TIMEOUT_MS = 3 * 60_000;
const MAX_OUTPUT_BYTES = 1024 ** 2;
/** What a part of a JPEG can hold. */
const LONGEST_PART = 0xffff - 2;
/** By the numbers that films have for the ways in which colours are written. */
const MATRICES: Readonly<Record<number, string>> = { 1: 'bt709', 5: 'bt601', 6: 'bt601', 9: 'bt2020' };

const TRANSFERS: Readonly<Record<number, string>> = { 16: 'smpte2084', 18: 'arib-std-b67' };
const OF_PHONES = 12;

/** Works in a folder of the caller's. */
export async function writeJpegOfHeic(source: string, output: string, folder: string): Promise<void> {
  const photo = heicPhotoIn(await readFile(source));
  if (!photo) throw unreadable();
  await writeFile(output, withFacts(await drawn(photo, folder), photo));
}

const unreadable = (cause?: unknown) => new Error('photo_unreadable', { cause });

async function drawn(photo: HeicPhoto, folder: string): Promise<Buffer> {
  const { columns, rows, width, height, shown, marks } = photo;
  const [film, output] = [join(folder, 'tiles.hevc'), join(folder, 'photo.jpg')];
  await writeFile(film, photo.film);
  const matrix = marks && MATRICES[marks.matrix];
  const given = matrix ? `in_color_matrix=${matrix}:in_range=${marks.isFullRange ? 'pc' : 'tv'}:` : '';
  const onScreen = photo.profile ? undefined : colorsOnScreen(marks);
  const picture = [
    ...(columns * rows > 1 ? [`tile=${columns}x${rows}`] : []),
    cropped(width, height),
    ...shown,
    ...(onScreen ? [`scale=${given}out_range=pc`, onScreen] : []),
    `scale=${onScreen ? '' : given}out_color_matrix=bt601:out_range=pc`,
    'format=yuvj420p|yuvj422p|yuvj444p',
  ];
  const graph = `[0:v]split[tiles][each];[tiles]${picture.join(',')}[photo];[each]scale=16:16[counted]`;
  const { stdout, stderr, exit, endedBy } = await runCaptured(
    resolveMediaBinary('ffmpeg'),
    [
      ...['-v', 'error', '-f', 'hevc', '-i', film, '-filter_complex', graph],
      ...['-map', '[photo]', '-frames:v', '1', '-qmin', '1', '-q:v', '1', '-bitexact', output],
      // A tile that can't be read is left out, and all behind it would lie in the wrong place.
      ...['-map', '[counted]', '-fps_mode', 'passthrough', '-f', 'framecrc', 'pipe:1'],
    ],
    { timeout: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES },
  );
  const count = stdout.toString('latin1').match(/^\d/gm)?.length;
  if (exit.code !== 0 || endedBy || count !== columns * rows) throw unreadable(exit.error ?? stderr);
  return readFile(output);
}

/** Nothing for the usual ones. */
function colorsOnScreen(marks: ColorMarks | undefined): string | undefined {
  const light = lightOnScreen(TRANSFERS[marks?.transfer ?? 0]);
  return light ?? (marks?.primaries === OF_PHONES ? PHONE_COLORS_ON_SCREEN : undefined);
}

/** It is upright now, whatever the camera noted. */
function withFacts(jpeg: Buffer, { profile, notes }: HeicPhoto): Buffer {
  const parts: Buffer[] = [];
  const add = (marker: number, name: string, content: Buffer) => {
    const head = Buffer.from([0xff, marker, 0, 0]);
    head.writeUInt16BE(2 + name.length + content.length, 2);
    parts.push(head, Buffer.from(name, 'latin1'), content);
  };
  const exif = 'Exif\0\0';
  if (notes && notes.length + exif.length <= LONGEST_PART) add(0xe1, exif, uprightNotes(notes));
  if (profile) {
    const most = LONGEST_PART - 'ICC_PROFILE\0\x01\x01'.length;
    const count = Math.ceil(profile.length / most);
    for (let part = 0; part < count; part += 1) {
      const name = `ICC_PROFILE\0${String.fromCharCode(part + 1, count)}`;
      add(0xe2, name, profile.subarray(part * most, (part + 1) * most));
    }
  }
  // Behind what says that it is a JPEG.
  const start = 4 + jpeg.readUInt16BE(4);
  return Buffer.concat([jpeg.subarray(0, start), ...parts, jpeg.subarray(start)]);
}
