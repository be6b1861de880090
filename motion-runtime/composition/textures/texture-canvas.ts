// Canvases that hold the pixels of one frame.
const MAX_SIDE = 16_384;
/**
 * 33,554,432 pixels: 8192 by 4096 just fits, while two sides of 16,384 are each allowed but too
 * much together.
 */
export const MAX_CANVAS_PIXELS = 32 * 1024 * 1024;

export function createTextureCanvas(width: number, height: number) {
  const isSide = (side: number) => Number.isInteger(side) && side >= 1 && side <= MAX_SIDE;
  if (!isSide(width) || !isSide(height) || width * height > MAX_CANVAS_PIXELS) {
    throw new Error('动效纹理的像素尺寸无效或超出画布容量。');
  }
  return imageCanvas(width, height, '无法创建动效纹理画布。');
}

/**
 * Does not check the size, which is up to the caller; otherwise is the message if there is no 2D
 * context.
 */
export function imageCanvas(width: number, height: number, otherwise: string) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error(otherwise);
  return { canvas, context };
}
