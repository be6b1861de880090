// What ISO/IEC 18004 says of the versions of a QR code, at error-correction level M: a quarter of it may be dirty or lost
// in a reflection and the phone reads it all the same.
export interface QrVersionLayout {
  version: number;
  /** How many blocks there are of how many data codewords, the shorter ones first. */
  blocks: readonly (readonly [count: number, dataCodewords: number])[];
  ecCodewordsPerBlock: number;
  totalCodewords: number;
  /** The rows and columns on which alignment patterns are centred. */
  alignments: readonly number[];
}

const EC_CODEWORDS = [
  10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26, 26, 28, 28, 28, 28, 28, 28,
  28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28,
];
const BLOCKS = [
  1, 1, 1, 2, 2, 4, 4, 4, 5, 5, 5, 8, 9, 9, 10, 10, 11, 13, 14, 16, 17, 17, 18, 20, 21, 23, 25, 26, 28, 29,
  31, 33, 35, 37, 38, 40, 43, 45, 47, 49,
];
const FIRST_WITH_VERSION_WORD = 7;
const FIRST_WITH_LONG_COUNT = 10;

export const sizeOfVersion = (version: number): number => 4 * version + 17;

export const countBits = (version: number): number => (version < FIRST_WITH_LONG_COUNT ? 8 : 16);

export const hasVersionWord = (version: number): boolean => version >= FIRST_WITH_VERSION_WORD;

/** The smallest version that holds so many bytes. */
export function chooseQrVersion(byteLength: number): QrVersionLayout {
  for (let version = 1; version <= EC_CODEWORDS.length; version += 1) {
    const layout = layoutOf(version);
    const needed = 4 + countBits(version) + 8 * byteLength;
    if (needed <= 8 * dataCodewordsOf(layout)) return layout;
  }
  throw new Error('qr_text_too_long');
}

export const dataCodewordsOf = ({ blocks }: QrVersionLayout): number =>
  blocks.reduce((sum, [count, codewords]) => sum + count * codewords, 0);

function layoutOf(version: number): QrVersionLayout {
  const alignments = alignmentsOf(version);
  const totalCodewords = codewordsOf(version, alignments.length);
  const ecCodewordsPerBlock = EC_CODEWORDS[version - 1]!;
  const count = BLOCKS[version - 1]!;
  const shorter = Math.floor(totalCodewords / count) - ecCodewordsPerBlock;
  const longer = totalCodewords % count;
  return {
    version,
    totalCodewords,
    ecCodewordsPerBlock,
    alignments,
    blocks: [[count - longer, shorter] as const, ...(longer > 0 ? [[longer, shorter + 1] as const] : [])],
  };
}

/** What the patterns leave free. */
function codewordsOf(version: number, alignments: number): number {
  const size = sizeOfVersion(version);
  const finders = 3 * 64;
  const formatAndDark = 31;
  const timing = 2 * (size - 16);
  // Those on the timing lines share five modules with them.
  const aligned = alignments === 0 ? 0 : 25 * (alignments ** 2 - 3) - 10 * (alignments - 2);
  const versionWords = hasVersionWord(version) ? 36 : 0;
  return Math.floor((size ** 2 - finders - formatAndDark - timing - aligned - versionWords) / 8);
}

function alignmentsOf(version: number): number[] {
  if (version === 1) return [];
  const count = Math.floor(version / 7) + 2;
  const last = sizeOfVersion(version) - 7;
  // The standard's one exception to its own spacing.
  const step = version === 32 ? 26 : 2 * Math.ceil((last - 6) / (2 * (count - 1)));
  const after = Array.from({ length: count - 1 }, (_, index) => last - index * step);
  return [6, ...after.reverse()];
}
