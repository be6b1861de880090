// Draws a text as a QR code after ISO/IEC 18004, with one departure: the mask is chosen by two of the four rules.
import { encodeQrCodewords } from './qr-codewords.ts';
import { chooseQrVersion, hasVersionWord, type QrVersionLayout, sizeOfVersion } from './qr-layout.ts';

/** By rows; true is dark. The light margin around it is up to whoever draws it. */
export type QrMatrix = boolean[][];

const FORMAT_GENERATOR = 0x537;
/**
 * Laid over the format word. Without it mask 0 would give a word of zeros, and so fifteen light
 * modules.
 */
const FORMAT_MASK = 0x5412;
const VERSION_GENERATOR = 0x1f25;

/**
 * The place in this list is the mask number that goes into the format word, so the order must
 * stay.
 */
const MASKS: readonly ((row: number, column: number) => boolean)[] = [
  (row, column) => (row + column) % 2 === 0,
  (row) => row % 2 === 0,
  (_row, column) => column % 3 === 0,
  (row, column) => (row + column) % 3 === 0,
  (row, column) => (Math.floor(row / 2) + Math.floor(column / 3)) % 2 === 0,
  (row, column) => ((row * column) % 2) + ((row * column) % 3) === 0,
  (row, column) => (((row * column) % 2) + ((row * column) % 3)) % 2 === 0,
  (row, column) => (((row + column) % 2) + ((row * column) % 3)) % 2 === 0,
];

export const qrMaskApplies = (mask: number, row: number, column: number): boolean =>
  MASKS[mask]!(row, column);

/**
 * The length that chooses the version is that of the UTF-8 bytes, not of the text. Patterns and
 * codewords are placed once; then each mask is tried on a copy, and the one with the lowest
 * penalty is kept.
 */
export function encodeQrMatrix(text: string): QrMatrix {
  const bytes = new TextEncoder().encode(text);
  const layout = chooseQrVersion(bytes.length);
  const { values, reserved } = functionPatterns(layout);
  placeCodewords(encodeQrCodewords(bytes, layout), values, reserved);
  let best: { matrix: QrMatrix; penalty: number } | undefined;
  for (let mask = 0; mask < MASKS.length; mask += 1) {
    // Comparing with !== inverts a module where the mask applies. Reserved ones keep their value,
    // as a reader needs them before it knows the mask.
    const matrix = values.map((line, row) =>
      line.map((isDark, column) => isDark !== (!reserved[row]![column] && qrMaskApplies(mask, row, column))),
    );
    // Has to come before the reckoning, since the format modules differ from mask to mask and
    // count in the penalty.
    writeFormat(matrix, qrFormatBits(mask));
    const penalty = qrMaskPenalty(matrix);
    // Among equals the lowest mask number stays.
    if (!best || penalty < best.penalty) best = { matrix, penalty };
  }
  return best!.matrix;
}

/**
 * Draws what is the same for every mask. Reserved marks the modules that belong to a pattern or to
 * the format and version words; data and masks keep off them.
 */
function functionPatterns({ version, alignments }: QrVersionLayout) {
  const size = sizeOfVersion(version);
  const square = () => Array.from({ length: size }, () => new Array<boolean>(size).fill(false));
  const [values, reserved] = [square(), square()];
  const set = (row: number, column: number, isDark: boolean) => {
    // The rings of the finders reach one module past the edge: from centre 3 a reach of 4 begins
    // at -1.
    if (row < 0 || column < 0 || row >= size || column >= size) return;
    values[row]![column] = isDark;
    reserved[row]![column] = true;
  };
  const rings = (row: number, column: number, reach: number, isDark: (distance: number) => boolean) => {
    for (let down = -reach; down <= reach; down += 1) {
      for (let right = -reach; right <= reach; right += 1) {
        set(row + down, column + right, isDark(Math.max(Math.abs(down), Math.abs(right))));
      }
    }
  };
  for (let index = 8; index < size - 8; index += 1) {
    set(6, index, index % 2 === 0);
    set(index, 6, index % 2 === 0);
  }
  for (const [row, column] of [
    [3, 3],
    [3, size - 4],
    [size - 4, 3],
  ] as const) {
    // From the centre outwards: a dark square of three by three, a light ring, a dark ring, and
    // the light border that parts it from the rest.
    rings(row, column, 4, (distance) => distance !== 2 && distance !== 4);
  }
  const last = size - 7;
  for (const row of alignments) {
    for (const column of alignments) {
      // Three corners of the alignment grid belong to finders. In version 2, with centres 6 and
      // 18, only the one at 18, 18 is left to draw.
      const meetsFinder =
        (row === 6 && column === 6) || (row === 6 && column === last) || (row === last && column === 6);
      if (!meetsFinder) rings(row, column, 2, (distance) => distance !== 1);
    }
  }
  // Only keeps the places for the format word, which writeFormat fills in for each mask. Index 6
  // is left out because the timing pattern runs there.
  for (let index = 0; index < 9; index += 1) {
    if (index === 6) continue;
    set(8, index, false);
    set(index, 8, false);
  }
  for (let index = size - 8; index < size; index += 1) {
    set(8, index, false);
    set(index, 8, false);
  }
  // A module that is dark in every code. The loop above has just set it light, so this must follow
  // it.
  set(size - 8, 8, true);
  if (hasVersionWord(version)) {
    // Written twice, mirrored on the diagonal. In version 7, with size 45, bit 0 lies in row 0,
    // column 34, and bit 17 in row 5, column 36.
    const word = qrVersionBits(version);
    for (let bit = 0; bit < 18; bit += 1) {
      const isDark = ((word >>> bit) & 1) === 1;
      const [along, across] = [Math.floor(bit / 3), size - 11 + (bit % 3)];
      set(along, across, isDark);
      set(across, along, isDark);
    }
  }
  return { values, reserved };
}

/** Two columns at a time, up and down in turn, from the right edge on. */
function placeCodewords(codewords: Uint8Array, values: QrMatrix, reserved: QrMatrix): void {
  const size = values.length;
  let bit = 0;
  for (let right = size - 1; right >= 1; right -= 2) {
    // The timing pattern has this column to itself.
    if (right === 6) right = 5;
    // The size is always one more than a multiple of four, so the first pair goes up: 20 + 1 has
    // no bit of value 2, while 18 + 1 has it and goes down. After the jump to 5 the turns still
    // alternate.
    const isUpwards = ((right + 1) & 2) === 0;
    for (let step = 0; step < size; step += 1) {
      const row = isUpwards ? size - 1 - step : step;
      for (const column of [right, right - 1]) {
        // A reserved module uses up no bit. Modules left over after the last codeword stay light
        // until the mask is laid over them.
        if (reserved[row]![column] || bit >= 8 * codewords.length) continue;
        values[row]![column] = ((codewords[bit >> 3]! >>> (7 - (bit & 7))) & 1) === 1;
        bit += 1;
      }
    }
  }
}

/**
 * The fifteen bits are written twice, once around the upper left finder and once shared between
 * the other two. The first copy steps over row and column 6, hence the three single modules after
 * the loop.
 */
function writeFormat(matrix: QrMatrix, word: number): void {
  const size = matrix.length;
  const isDark = (bit: number) => ((word >>> bit) & 1) === 1;
  for (let index = 0; index < 6; index += 1) {
    matrix[8]![index] = isDark(14 - index);
    matrix[index]![8] = isDark(index);
  }
  matrix[8]![7] = isDark(8);
  matrix[8]![8] = isDark(7);
  matrix[7]![8] = isDark(6);
  for (let bit = 0; bit < 8; bit += 1) matrix[8]![size - 1 - bit] = isDark(bit);
  for (let bit = 8; bit < 15; bit += 1) matrix[size - 15 + bit]![8] = isDark(bit);
  matrix[size - 8]![8] = true;
}

/** The level M is written as zero. */
export const qrFormatBits = (mask: number): number => withRemainder(mask, 10, FORMAT_GENERATOR) ^ FORMAT_MASK;

export const qrVersionBits = (version: number): number => withRemainder(version, 12, VERSION_GENERATOR);

/**
 * Appends the remainder of a division without carries. The generator needs exactly one binary
 * digit more than bits says, or the top bit isn't cancelled. For mask 1 the remainder is 311, so
 * the word before the overlay is 1024 + 311 = 1335.
 */
function withRemainder(value: number, bits: number, generator: number): number {
  let remainder = value;
  for (let step = 0; step < bits; step += 1) {
    remainder = (remainder << 1) ^ ((remainder >>> (bits - 1)) * generator);
  }
  return (value << bits) | remainder;
}

/** For long runs of one colour, and for squares of one colour. */
export function qrMaskPenalty(matrix: QrMatrix): number {
  const size = matrix.length;
  let penalty = 0;
  const line = (colourAt: (index: number) => boolean | undefined) => {
    // Goes one step past the end, so that a run touching the edge is counted too.
    for (let start = 0, index = 1; index <= size; index += 1) {
      if (index < size && colourAt(index) === colourAt(start)) continue;
      // Five of one colour cost 3, and each further module 1 more: a run of seven costs 5.
      if (index - start >= 5) penalty += 3 + (index - start - 5);
      start = index;
    }
  };
  for (let at = 0; at < size; at += 1) {
    line((index) => matrix[at]![index]);
    line((index) => matrix[index]![at]);
  }
  for (let row = 1; row < size; row += 1) {
    for (let column = 1; column < size; column += 1) {
      const colour = matrix[row]![column];
      const isOneColour =
        matrix[row - 1]![column] === colour &&
        matrix[row]![column - 1] === colour &&
        matrix[row - 1]![column - 1] === colour;
      // Squares of two by two count even where they overlap, so a block of three by three holds
      // four of them and costs 12.
      if (isOneColour) penalty += 3;
    }
  }
  return penalty;
}
