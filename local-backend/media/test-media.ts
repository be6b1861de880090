// Real media files for tests, made by ffmpeg in a moment. Their folder has blanks, a quote and Chinese letters in its name.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';

export interface TestMedia {
  readonly folder: string;
  /** Writes a file from ffmpeg's arguments without the output, and answers its path. */
  make(name: string, ...args: string[]): string;
  /** One picture of ffmpeg's own, of the test pattern where none is named. */
  picture(name: string, source?: string): string;
  /** A photo that a camera held upright has stored lying: 400 × 200 in the file, 200 × 400 for people. */
  portraitPhoto(format?: PhotoFormat): string;
  /** With a cover picture. */
  song(name: string, seconds?: number): string;
  /** A moving test picture, with a tone unless it is silent. */
  film(name: string, options?: { size?: string; seconds?: number; silent?: boolean }): string;
  /** The same film with the note of its camera that people see it turned to the right. */
  turnedFilm(name: string, film: string): string;
  /** Half a second of each colour, with a sound that may go on when there is no picture any more. */
  filmOfColors(name: string, colors: [string, string], soundSeconds: number): string;
}

type PhotoFormat = 'jpg' | 'png' | 'avif' | 'webp';

interface Cleanup {
  after(work: () => void): void;
}

/** A camera's notes with nothing but the orientation 6. */
const HELD_UPRIGHT = Buffer.from('4d4d002a00000008000101120003000000010006000000000000', 'hex');

const number = (value: number, bytes = 4): Buffer => {
  const written = Buffer.alloc(bytes);
  written.writeUIntBE(value, 0, bytes);
  return written;
};
/** A part of a PNG. */
export const chunk = (name: string, content: Buffer) => {
  const named = Buffer.concat([Buffer.from(name), content]);
  return Buffer.concat([number(content.length), named, number(crc32(named))]);
};
const riff = (name: string, content: Buffer) =>
  Buffer.concat([Buffer.from(name), number(content.length).reverse(), content]);

/** The same photo with the note that it is held upright. */
const TURNED: Readonly<Record<PhotoFormat, (stored: Buffer) => Buffer>> = {
  jpg(stored) {
    const notes = Buffer.concat([Buffer.from('Exif\0\0'), HELD_UPRIGHT]);
    const head = Buffer.concat([number(0xffe1, 2), number(notes.length + 2, 2), notes]);
    return Buffer.concat([stored.subarray(0, 2), head, stored.subarray(2)]);
  },
  png: (stored) => Buffer.concat([stored.subarray(0, 33), chunk('eXIf', HELD_UPRIGHT), stored.subarray(33)]),
  avif(stored) {
    // Three quarters to the left, in place of the property that names the colours.
    const at = stored.indexOf('colrnclx') - 4;
    const free = stored.readUInt32BE(at) - 9;
    const turn = Buffer.concat([number(9), Buffer.from('irot\x03'), number(free), Buffer.from('free')]);
    return Buffer.concat([stored.subarray(0, at), turn, stored.subarray(at + turn.length)]);
  },
  webp(stored) {
    const size = Buffer.from('08000000' + '8f0100' + 'c70000', 'hex');
    const parts = [riff('VP8X', size), stored.subarray(12), riff('EXIF', HELD_UPRIGHT)];
    return riff('RIFF', Buffer.concat([Buffer.from('WEBP'), ...parts]));
  },
};

export function createTestMedia(t: Cleanup): TestMedia {
  const folder = mkdtempSync(join(tmpdir(), "fabrio O'Brien 素材-"));
  t.after(() => rmSync(folder, { recursive: true, force: true }));

  function make(name: string, ...args: string[]): string {
    const path = join(folder, name);
    execFileSync('ffmpeg', ['-v', 'error', '-y', ...args, path], { timeout: 60_000 });
    return path;
  }

  const picture = (name: string, source = 'testsrc=s=320x200') =>
    make(name, '-f', 'lavfi', '-i', source, '-frames:v', '1');

  return Object.freeze({
    folder,
    make,
    picture,
    portraitPhoto(format: PhotoFormat = 'jpg') {
      const path = picture(`portrait.${format}`, 'testsrc=s=400x200');
      writeFileSync(path, TURNED[format](readFileSync(path)));
      return path;
    },
    turnedFilm(name: string, film: string) {
      const path = join(folder, name);
      const stored = readFileSync(film);
      const matrix = stored.indexOf('tkhd') + 44;
      for (const [index, value] of [0, 0x00010000, 0, 0xffff0000, 0].entries())
        stored.writeUInt32BE(value, matrix + 4 * index);
      writeFileSync(path, stored);
      return path;
    },
    song(name: string, seconds = 1) {
      const cover = picture('cover.png', 'testsrc=s=64x64');
      const inputs = ['-f', 'lavfi', '-i', `sine=440:d=${seconds}`, '-i', cover];
      return make(
        name,
        ...inputs,
        '-map',
        '0',
        '-map',
        '1',
        '-c:v',
        'copy',
        '-disposition:v',
        'attached_pic',
      );
    },
    film(name: string, { size = '320x180', seconds = 1, silent = false } = {}) {
      const picture = ['-f', 'lavfi', '-i', `testsrc=s=${size}:d=${seconds}`];
      const sound = silent ? [] : ['-f', 'lavfi', '-i', `sine=440:d=${seconds}`];
      return make(name, ...picture, ...sound);
    },
    filmOfColors(name: string, colors: [string, string], soundSeconds: number) {
      const halves = colors.flatMap((color) => ['-f', 'lavfi', '-i', `color=${color}:s=64x36:d=0.5:r=10`]);
      const sound = ['-f', 'lavfi', '-i', `sine=440:d=${soundSeconds}`];
      const joined = ['-filter_complex', '[0][1]concat[v]', '-map', '[v]', '-map', '2:a'];
      return make(name, ...halves, ...sound, ...joined);
    },
  });
}
