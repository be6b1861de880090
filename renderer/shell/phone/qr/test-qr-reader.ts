// Reads QR codes as a phone's camera does.
type Reader = (pixels: Uint8ClampedArray, width: number, height: number) => { data: string } | null;

export async function readQrPixels(
  pixels: Uint8ClampedArray,
  width: number,
  height: number,
): Promise<string | undefined> {
  // Declared as a plain string, not a literal, so that TypeScript doesn't look the module up when
  // it checks types.
  const name: string = 'jsqr';
  const { default: module } = await import(name);
  const read: Reader = module.default ?? module;
  return read(pixels, width, height)?.data;
}

const SCALE = 4;
const MARGIN = 4;

export function readQrMatrix(matrix: readonly (readonly boolean[])[]): Promise<string | undefined> {
  // Both margins count: 21 modules make (21 + 8) * 4 = 116 pixels a side.
  const size = (matrix.length + 2 * MARGIN) * SCALE;
  const pixels = new Uint8ClampedArray(size * size * 4).fill(255);
  for (let y = 0; y < size; y += 1) {
    for (let x = 0; x < size; x += 1) {
      // Outside the matrix this is undefined, so the margin stays white.
      const isDark = matrix[Math.floor(y / SCALE) - MARGIN]?.[Math.floor(x / SCALE) - MARGIN];
      // The fourth byte keeps its 255, so a dark pixel is opaque black.
      if (isDark) pixels.fill(0, (y * size + x) * 4, (y * size + x) * 4 + 3);
    }
  }
  return readQrPixels(pixels, size, size);
}
