// Films, and the photos of newer phones, are boxes with names, in which others may lie.

export interface Box {
  name: string;
  /** Where its name stands. */
  at: number;
  content: Buffer;
}

export function* boxesIn(bytes: Buffer): Generator<Box> {
  for (let at = 0; at + 8 <= bytes.length; ) {
    const size = bytes.readUInt32BE(at);
    const isLarge = size === 1 && at + 16 <= bytes.length;
    const length = isLarge ? Number(bytes.readBigUInt64BE(at + 8)) : size || bytes.length - at;
    if (length < 8) return;
    const content = bytes.subarray(at + (isLarge ? 16 : 8), at + length);
    yield { name: bytes.toString('latin1', at + 4, at + 8), at: at + 4, content };
    at += length;
  }
}

export const contentOf = (bytes: Buffer, name: string): Buffer =>
  boxesIn(bytes).find((box) => box.name === name)?.content ?? Buffer.alloc(0);

/** Some bytes of the whole file. */
export interface Piece {
  start: number;
  length: number;
}
