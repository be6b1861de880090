// Photos as phones write them, for tests: HEIC, in tiles that are films of one picture each.
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';

export interface PhonePhoto {
  width: number;
  height: number;
  /** Quarter turns to the left, by which the phone lets it be seen upright. */
  turns?: number;
  /** The longer side of a tile; 512 where nothing is said. */
  tile?: number;
  profile?: Buffer;
  /** Its colours by the numbers that films have for them: primaries, transfer and matrix. */
  marks?: readonly number[];
  /** Of the camera, in the form of a TIFF file. */
  notes?: Buffer;
  /** How bright and which colours: what ffmpeg's encoder is told. */
  encoding?: readonly string[];
}

/**
 * Big-endian, as the boxes need it; a value too large for its bytes throws.
 */
const number = (value: number, bytes = 4): Buffer => {
  const written = Buffer.alloc(bytes);
  written.writeUIntBE(value, 0, bytes);
  return written;
};
const box = (name: string, ...content: Buffer[]): Buffer => {
  const whole = Buffer.concat(content);
  return Buffer.concat([number(whole.length + 8), Buffer.from(name), whole]);
};
const versioned = (name: string, version: number, ...content: Buffer[]): Buffer =>
  box(name, number(version, 1), number(0, 3), ...content);

const START = '\0\0\x01';
/**
 * The parameter sets of video, sequence and picture, without which no tile can be decoded.
 */
const [FIRST_OF_SETUP, LAST_OF_SETUP] = [32, 34];
const SHOWN = [19, 20, 21];

/** Writes what ffmpeg's `input` shows. */
export function writePhonePhoto(path: string, input: readonly string[], photo: PhonePhoto): void {
  const { width, height, turns = 0, tile = 512, marks, notes, encoding = [] } = photo;
  const colors = marks
    ? Buffer.concat([Buffer.from('nclx'), ...marks.map((mark) => number(mark, 2)), number(128, 1)])
    : photo.profile && Buffer.concat([Buffer.from('prof'), photo.profile]);
  // With 1000 by 700 and tiles of 512 there are 2 columns and 2 rows: the picture is padded to
  // 1024 by 1024, then cut into 4 frames. The grid below gives the true size, so the padding isn't
  // seen.
  const [columns, rows] = [width, height].map((side) => Math.ceil(side / tile)) as [number, number];
  const tiles = `scale=${width}:${height},pad=${columns * tile}:${rows * tile},untile=${columns}x${rows}`;
  // Each frame is a key frame, since a tile has to be decoded alone. `encoding` follows these, so
  // an option repeated there takes their place.
  const still = ['-x265-params', 'log-level=none:keyint=1:range=full:colormatrix=smpte170m:repeat-headers=1'];
  const form = ['-pix_fmt', 'yuv420p', ...still, ...encoding, '-f', 'hevc', 'pipe:1'];
  const numbers = 'scale=out_range=pc:out_color_matrix=bt601';
  const film = execFileSync(
    'ffmpeg',
    ['-v', 'error', ...input, '-frames:v', String(columns * rows), '-vf', `${tiles},${numbers}`, ...form],
    { maxBuffer: 2 ** 30 },
  );
  // In latin1 a byte is one character, so nothing changes on the way to text and back.
  const parts = film
    .toString('latin1')
    .split(START)
    .slice(1)
    .map((part) => Buffer.from(part, 'latin1'));
  // The kind is in the six bits after the first: 0x26 gives 19, a picture, and 0x40 gives 32.
  const kindOf = (part: Buffer) => (part[0]! >> 1) & 63;
  const pictures = parts.filter((part) => SHOWN.includes(kindOf(part)));
  // Each set is written as its kind, a count of 1, its length and its bytes. If the stream lacks
  // one, this throws.
  const setup = Buffer.concat(
    Array.from({ length: LAST_OF_SETUP - FIRST_OF_SETUP + 1 }, (_, index) => index + FIRST_OF_SETUP).map(
      (kind) => {
        const part = parts.find((each) => kindOf(each) === kind)!;
        return Buffer.concat([number(kind, 1), number(1, 2), number(part.length, 2), part]);
      },
    ),
  );
  // The first 3 is one less than the bytes of the length before each picture, which has 4; the
  // second is how many sets follow.
  const head = Buffer.concat([number(1, 1), Buffer.alloc(20), number(3, 1), number(3, 1)]);

  // Items are numbered from 1 in the order of `items`: with 4 tiles the grid is 5 and the notes
  // are 6.
  const main = pictures.length + 1;
  const noted = main + 1;
  const grid = Buffer.from([0, 1, rows - 1, columns - 1, ...number(width), ...number(height)]);
  const items = [
    ...pictures.map((picture) => ({
      kind: 'hvc1',
      content: Buffer.concat([number(picture.length), picture]),
      properties: [1, 2],
    })),
    { kind: 'grid', content: grid, properties: [3, 4, ...(colors ? [5] : [])] },
    ...(notes ? [{ kind: 'Exif', content: Buffer.concat([number(0), notes]), properties: [] }] : []),
  ];
  const sizeOf = (wide: number, high: number) => versioned('ispe', 0, number(wide), number(high));
  // The `properties` above count from 1 in this order, so whoever moves a box changes those
  // numbers too.
  const all = [
    box('hvcC', head, setup),
    sizeOf(tile, tile),
    sizeOf(width, height),
    box('irot', number(turns, 1)),
    ...(colors ? [box('colr', colors)] : []),
  ];
  const start = box('ftyp', Buffer.from('heic\0\0\0\0mif1heic'));
  // Places count from the start of the file, so they depend on how long this box is. As its
  // numbers have fixed widths, its length is the same for any offset and can be measured with 0
  // first.
  const metaWith = (offset: number) => {
    let at = offset;
    const places = items.map(({ content }, index) => {
      const place = Buffer.concat([
        number(index + 1, 2),
        number(0, 2),
        number(1, 2),
        number(at),
        number(content.length),
      ]);
      at += content.length;
      return place;
    });
    return versioned(
      'meta',
      0,
      versioned('hdlr', 0, number(0), Buffer.from('pict'), Buffer.alloc(13)),
      versioned('pitm', 0, number(main, 2)),
      versioned('iloc', 0, number(0x4400, 2), number(items.length, 2), ...places),
      versioned(
        'iinf',
        0,
        number(items.length, 2),
        ...items.map(({ kind }, index) =>
          versioned('infe', 2, number(index + 1, 2), number(0, 2), Buffer.from(`${kind}\0`)),
        ),
      ),
      versioned(
        'iref',
        0,
        box(
          'dimg',
          number(main, 2),
          number(pictures.length, 2),
          ...pictures.map((_, index) => number(index + 1, 2)),
        ),
        ...(notes ? [box('cdsc', number(noted, 2), number(1, 2), number(main, 2))] : []),
      ),
      box(
        'iprp',
        box('ipco', ...all),
        versioned(
          'ipma',
          0,
          number(items.length),
          ...items.map(({ properties }, index) =>
            Buffer.from([...number(index + 1, 2), properties.length, ...properties]),
          ),
        ),
      ),
    );
  };
  // The 8 are the header of `mdat`. With 24 bytes of `start` and, say, 600 of `meta`, the first
  // tile lies at 632.
  const before = start.length + metaWith(0).length + 8;
  writeFileSync(
    path,
    Buffer.concat([start, metaWith(before), box('mdat', ...items.map(({ content }) => content))]),
  );
}
