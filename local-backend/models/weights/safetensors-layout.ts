// The parts of a safetensors file that its readers share: a length, a header in JSON, then the data of its tensors.
import { readSync } from 'node:fs';

export const MAX_HEADER_BYTES = 16 * 1024 * 1024;

/** How many bytes an element takes. */
export const DTYPE_BYTES: ReadonlyMap<string, number> = new Map([
  ...(['BOOL', 'U8', 'I8', 'F8_E4M3', 'F8_E5M2'] as const).map((name) => [name, 1] as const),
  ...(['F16', 'BF16', 'I16', 'U16'] as const).map((name) => [name, 2] as const),
  ...(['F32', 'I32', 'U32'] as const).map((name) => [name, 4] as const),
  ...(['F64', 'I64', 'U64'] as const).map((name) => [name, 8] as const),
]);

/** The declared length of the header; nothing when the file ends before. */
export function readHeaderLength(descriptor: number): number | undefined {
  const bytes = readExactly(descriptor, 8, 0);
  return bytes && Number(bytes.readBigUInt64LE());
}

export function readExactly(descriptor: number, length: number, position: number): Buffer | undefined {
  const bytes = Buffer.alloc(length);
  return readSync(descriptor, bytes, 0, length, position) === length ? bytes : undefined;
}

/** Whether the ranges follow one another from 0, without a gap and without sharing a byte; answers where they end. */
export function endOfRanges(ranges: readonly (readonly [start: number, end: number])[]): number | undefined {
  let end = 0;
  for (const range of [...ranges].sort((one, other) => one[0] - other[0] || one[1] - other[1])) {
    if (range[0] !== end) return undefined;
    end = range[1];
  }
  return end;
}

/** The number of elements; nothing when it can't be counted exactly. */
export function elementCount(shape: readonly number[]): number | undefined {
  const count = shape.reduce((product, size) => product * size, 1);
  return Number.isSafeInteger(count) ? count : undefined;
}

export const isSize = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;
