// A camera's photo is larger than services take pictures, and shows more than any model sees: they get it smaller.
import { failure } from '../../../config/contracts/failure.ts';

const MOST_BYTES = 8 * 1024 ** 2;
/** Of all that goes along. */
const MOST_TOGETHER = 32 * 1024 ** 2;
const TYPES = ['image/png', 'image/jpeg', 'image/webp'];
/** Of the longer side, until it fits. */
const EDGES = [4096, 2880, 2048, 1440, 1024];
const QUALITY = 0.92;
/** Whatever is clear in a picture makes some of it clear that is shown so small. */
const GLANCE = 64;

/** As it is where that can be sent; one of `count`. */
export async function sendablePicture(picture: Blob, count = 1): Promise<Blob> {
  const most = Math.min(MOST_BYTES, MOST_TOGETHER / count);
  const isPicture = picture.type.startsWith('image/') && picture.type !== 'image/svg+xml';
  if (!isPicture || (picture.size <= most && TYPES.includes(picture.type))) return picture;
  // No page can draw a phone's HEIC.
  const bitmap = await createImageBitmap(picture).catch(() => {
    throw failure('reference_picture_unreadable');
  });
  try {
    const type = isOpaque(bitmap) ? 'image/jpeg' : 'image/png';
    let smaller = picture;
    for (const edge of EDGES) {
      const { canvas } = drawn(bitmap, edge);
      smaller = await canvas.convertToBlob({ type, quality: QUALITY });
      if (smaller.size <= most) break;
    }
    return smaller;
  } finally {
    bitmap.close();
  }
}

function drawn(bitmap: ImageBitmap, edge: number): OffscreenCanvasRenderingContext2D {
  const scale = Math.min(1, edge / Math.max(bitmap.width, bitmap.height));
  const [width, height] = [bitmap.width, bitmap.height].map((side) => Math.max(1, Math.round(side * scale)));
  const context = new OffscreenCanvas(width!, height!).getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(bitmap, 0, 0, width!, height!);
  return context;
}

function isOpaque(bitmap: ImageBitmap): boolean {
  const small = drawn(bitmap, GLANCE);
  const { data } = small.getImageData(0, 0, small.canvas.width, small.canvas.height);
  return data.every((value, index) => index % 4 !== 3 || value === 255);
}
