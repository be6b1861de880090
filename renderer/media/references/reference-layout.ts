// Where in a picture the person stands who takes over a pose or clothes, and how large a garment lies on them. Boxes are in
// fractions of the picture, and may reach beyond it.
import { failure } from '../../../config/contracts/failure.ts';

export interface ReferenceBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ReferenceLayout {
  subject: ReferenceBox;
  /** Only where a garment is placed. */
  garment?: ReferenceBox;
}

export interface GarmentPlacement {
  /** The middle of the garment. */
  x: number;
  y: number;
  /** Its width against that of the person's box. */
  scale: number;
}

const FARTHEST = 8;
const LONGEST_EDGE = 1536;
const MARK = '#22e596';

export function isReferenceBox(box: ReferenceBox | undefined): box is ReferenceBox {
  if (!box) return false;
  const { x, y, width, height } = box;
  const isLength = (length: number) => length > 0 && length <= FARTHEST;
  return Math.abs(x) <= FARTHEST && Math.abs(y) <= FARTHEST && isLength(width) && isLength(height);
}

/** A garment whose height is `p / q` of its width, in fractions of the picture. */
export function garmentPlacementRect(
  subject: ReferenceBox,
  placement: GarmentPlacement,
  p: number,
  q: number,
): ReferenceBox {
  const width = subject.width * placement.scale;
  const height = (width * p) / q;
  return { x: placement.x - width / 2, y: placement.y - height / 2, width, height };
}

export async function renderSubjectLayoutReference(
  image: HTMLImageElement,
  subject: ReferenceBox,
  garment?: ReferenceBox,
): Promise<File> {
  const { naturalWidth, naturalHeight } = image;
  if (!naturalWidth || !naturalHeight) throw failure('reference_picture_loading');
  const scale = Math.min(1, LONGEST_EDGE / Math.max(naturalWidth, naturalHeight));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(naturalHeight * scale));
  const { width, height } = canvas;
  const pen = canvas.getContext('2d');
  if (!pen) throw failure('subject_frame_not_drawn');
  pen.drawImage(image, 0, 0, width, height);
  pen.strokeStyle = MARK;
  pen.lineWidth = Math.max(2, width / 320);
  const frame = (box: ReferenceBox) =>
    pen.strokeRect(box.x * width, box.y * height, box.width * width, box.height * height);
  frame(subject);
  if (garment) {
    pen.setLineDash([3 * pen.lineWidth, 2 * pen.lineWidth]);
    frame(garment);
  }
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!picture) throw failure('subject_frame_not_made');
  return new File([picture], '主体摆位参考.png', { type: 'image/png' });
}
