import { imageCropRectangle, type Rectangle } from '../../../../config/contracts/media/image-crop.ts';

/** In percent: how large the frame is, and where in the room around it it lies. */
export interface FramePlace {
  x: number;
  y: number;
  size: number;
}

const IN_THE_MIDDLE: FramePlace = { x: 50, y: 50, size: 100 };
const WHOLE = { cropX: 0, cropY: 0, cropWidth: 100, cropHeight: 100 };

/** A frame of the shape within the picture, in its pixels. */
export function frameOf(
  picture: { width: number; height: number },
  cropAspect: string,
  { x, y, size }: FramePlace = IN_THE_MIDDLE,
): Rectangle {
  const largest = imageCropRectangle(picture.width, picture.height, { cropAspect, ...WHOLE });
  const [width, height] = [(largest.width * size) / 100, (largest.height * size) / 100];
  return { x: ((picture.width - width) * x) / 100, y: ((picture.height - height) * y) / 100, width, height };
}

/** The part of the picture in the frame, as a picture of its own. */
export async function cropImageToAspect(image: Blob, aspect: string, place?: FramePlace): Promise<File> {
  const bitmap = await createImageBitmap(image);
  try {
    const { x, y, width, height } = frameOf(bitmap, aspect, place);
    const surface = document.createElement('canvas');
    surface.width = Math.max(1, Math.round(width));
    surface.height = Math.max(1, Math.round(height));
    const context = surface.getContext('2d');
    if (!context) throw new Error('image_crop_context_unavailable');
    context.drawImage(bitmap, x, y, width, height, 0, 0, surface.width, surface.height);
    const png = await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, 'image/png'));
    if (!png) throw new Error('image_crop_encode_failed');
    return new File([png], `cover-${Date.now()}.png`, { type: 'image/png' });
  } finally {
    bitmap.close();
  }
}
