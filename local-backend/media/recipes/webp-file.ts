// WebP files where ffmpeg falls short: it writes none with a colour profile, and reads none that moves.

const PICTURES = ['ALPH', 'VP8 ', 'VP8L'];
const HAS_PROFILE = 0x20;
const HAS_ALPHA = 0x10;
/** A picture of a moving one begins with its place, its size and how long it stands. */
const FRAME_HEAD = 16;

interface Part {
  name: string;
  content: Buffer;
}

/** `webp` is one that was written without loss, as ffmpeg writes it: nothing but the picture. */
export function withProfile(webp: Buffer, profile: Buffer): Buffer {
  const picture = partsOf(webp.subarray(12))[0];
  if (picture?.name !== 'VP8L') return webp;
  const shape = picture.content.readUInt32LE(1);
  const size = Buffer.alloc(6);
  size.writeUIntLE(shape & 0x3fff, 0, 3);
  size.writeUIntLE((shape >>> 14) & 0x3fff, 3, 3);
  const flags = HAS_PROFILE | (((shape >>> 28) & 1) * HAS_ALPHA);
  return written([extended(flags, size), { name: 'ICCP', content: profile }, picture]);
}

/** Nothing for a picture that stands still. */
export function firstPictureOf(webp: Buffer): Buffer | undefined {
  const frame = partsOf(webp.subarray(12)).find(({ name }) => name === 'ANMF')?.content;
  if (!frame) return undefined;
  const picture = partsOf(frame.subarray(FRAME_HEAD)).filter(({ name }) => PICTURES.includes(name));
  const hasAlpha = picture.some(({ name }) => name === 'ALPH');
  return written([...(hasAlpha ? [extended(HAS_ALPHA, frame.subarray(6, 12))] : []), ...picture]);
}

/** Says what else there is besides the picture. `size` is its width and height, each less one. */
const extended = (flags: number, size: Buffer): Part => ({
  name: 'VP8X',
  content: Buffer.concat([Buffer.from([flags, 0, 0, 0]), size]),
});

function partsOf(bytes: Buffer): Part[] {
  const parts: Part[] = [];
  for (let at = 0; at + 8 <= bytes.length; ) {
    const end = at + 8 + bytes.readUInt32LE(at + 4);
    parts.push({ name: bytes.toString('latin1', at, at + 4), content: bytes.subarray(at + 8, end) });
    at = end + (end % 2);
  }
  return parts;
}

const written = (parts: readonly Part[]): Buffer =>
  chunk(
    'RIFF',
    Buffer.concat([Buffer.from('WEBP'), ...parts.map(({ name, content }) => chunk(name, content))]),
  );

function chunk(name: string, content: Buffer): Buffer {
  const head = Buffer.from(`${name}    `);
  head.writeUInt32LE(content.length, 4);
  return Buffer.concat([head, content, Buffer.alloc(content.length % 2)]);
}
