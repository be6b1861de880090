// From text to the codewords of a QR code: the bytes, what fills them up, and what mends them.
import { countBits, dataCodewordsOf, type QrVersionLayout } from './qr-layout.ts';

const BYTE_MODE = 0b0100;
/**
 * Used in turn, beginning with the first, until the capacity is reached.
 */
const PADS = [236, 17];
/** Of the field in which the standard reckons. */
const FIELD_POLYNOMIAL = 0x11d;

/** Interleaved, as they are placed. */
export function encodeQrCodewords(bytes: Uint8Array, layout: QrVersionLayout): Uint8Array {
  const data = dataCodewords(bytes, layout);
  const { ecCodewordsPerBlock, totalCodewords } = layout;
  const blocks: Uint8Array[] = [];
  let at = 0;
  // The blocks are consecutive stretches of the data, in the order of the layout. Version 8 gives
  // two of 38 codewords and then two of 39, 154 in all.
  for (const [count, length] of layout.blocks) {
    for (let block = 0; block < count; block += 1, at += length) blocks.push(data.subarray(at, at + length));
  }
  const mending = blocks.map((block) => qrReedSolomonRemainder(block, ecCodewordsPerBlock));
  const longest = Math.max(...blocks.map(({ length }) => length));
  const codewords = [...interleaved(blocks, longest), ...interleaved(mending, ecCodewordsPerBlock)];
  return Uint8Array.from(codewords.slice(0, totalCodewords));
}

/**
 * Takes the first codeword of each block, then the second of each, and so on. Shorter blocks drop
 * out at the end: with lengths 38, 38, 39 and 39, index 38 yields only from the last two.
 */
function* interleaved(blocks: readonly Uint8Array[], length: number): Generator<number> {
  for (let index = 0; index < length; index += 1) {
    for (const block of blocks) if (index < block.length) yield block[index]!;
  }
}

/**
 * Expects a layout that has room for the bytes, as chooseQrVersion picks it; nothing here checks
 * that.
 */
function dataCodewords(bytes: Uint8Array, layout: QrVersionLayout): Uint8Array {
  const capacity = dataCodewordsOf(layout);
  const bits: number[] = [];
  const write = (value: number, length: number) => {
    for (let bit = length - 1; bit >= 0; bit -= 1) bits.push((value >>> bit) & 1);
  };
  write(BYTE_MODE, 4);
  write(bytes.length, countBits(layout.version));
  for (const byte of bytes) write(byte, 8);
  // Up to four zero bits end the data, fewer if the code is full. In version 1, with 128 bits, 14
  // bytes take 4 + 8 + 112 = 124 and leave exactly four.
  write(0, Math.min(4, 8 * capacity - bits.length));
  write(0, (8 - (bits.length % 8)) % 8);
  const codewords = new Uint8Array(capacity);
  // The first bit is the highest of its codeword: bit 10 goes to codeword 1 with a shift of 5.
  for (const [index, bit] of bits.entries()) codewords[index >> 3]! |= bit << (7 - (index & 7));
  for (let index = bits.length / 8, pad = 0; index < capacity; index += 1, pad += 1) {
    codewords[index] = PADS[pad % 2]!;
  }
  return codewords;
}

/**
 * Polynomial division, one data byte at a time: the remainder moves up by one place, and the
 * generator times the byte that falls out is taken off.
 */
export function qrReedSolomonRemainder(data: Uint8Array, count: number): Uint8Array {
  const generator = generatorOf(count);
  const remainder = new Uint8Array(count);
  for (const byte of data) {
    const factor = byte ^ remainder[0]!;
    remainder.copyWithin(0, 1);
    remainder[count - 1] = 0;
    for (let index = 0; index < count; index += 1) remainder[index]! ^= product(generator[index]!, factor);
  }
  return remainder;
}

/** Without its first coefficient, which is one. */
function generatorOf(count: number): Uint8Array {
  const generator = new Uint8Array(count);
  generator[count - 1] = 1;
  let root = 1;
  for (let degree = 0; degree < count; degree += 1) {
    for (let index = 0; index < count; index += 1) {
      generator[index] = product(generator[index]!, root) ^ (generator[index + 1] ?? 0);
    }
    root = product(root, 2);
  }
  return generator;
}

/**
 * Multiplies bit by bit from the top. Whatever grows past eight bits is folded back by the
 * polynomial, so the result stays a byte: 128 times 2 is 256, and 256 ^ 0x11d gives 29.
 */
function product(one: number, other: number): number {
  let result = 0;
  for (let bit = 7; bit >= 0; bit -= 1) {
    result = (result << 1) ^ ((result >>> 7) * FIELD_POLYNOMIAL);
    if ((other >>> bit) & 1) result ^= one;
  }
  return result;
}
