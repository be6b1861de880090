// Sounds and films in Ogg are cut into pages, each with a number that is made of all its bytes. Programs refuse a page where it is wrong.

export interface OggPage {
  content: Buffer;
  /** Which of the sounds and films in the file it belongs to. */
  stream: number;
  /** Of the pieces in it, of which one of 255 bytes goes on with the next. */
  lengths: Buffer;
  /** After each change of its content. */
  sign(): void;
}

/** After 27 bytes, each page has a list of the lengths that follow it. */
export function* oggPages(bytes: Buffer): Generator<OggPage> {
  for (let at = 0; bytes.toString('latin1', at, at + 4) === 'OggS'; ) {
    const start = at + 27 + (bytes[at + 26] ?? 0);
    const lengths = bytes.subarray(at + 27, start);
    const end = lengths.reduce((sum, length) => sum + length, start);
    if (end > bytes.length) return;
    const page = bytes.subarray(at, end);
    const sign = () => {
      page.writeUInt32LE(0, 22);
      page.writeUInt32LE(oggSum(page), 22);
    };
    yield { content: bytes.subarray(start, end), stream: page.readUInt32LE(14), lengths, sign };
    at = end;
  }
}

/** The one of PNG goes through the bits of each byte from the other end. */
function oggSum(page: Buffer): number {
  let sum = 0;
  for (const byte of page) {
    sum ^= byte << 24;
    for (let bit = 0; bit < 8; bit += 1) sum = (sum << 1) ^ (sum < 0 ? 0x04c11db7 : 0);
  }
  return sum >>> 0;
}
