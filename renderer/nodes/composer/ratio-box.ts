// The little picture of an aspect ratio.
import type { Size } from '../../../config/contracts/canvas-document.ts';

const LONGER_SIDE = 26;

/** Of a text like "16:9". */
export function ratioBox(ratio: string): Size {
  const [width = 1, height = 1] = ratio.split(':').map(Number);
  const longer = Math.max(width, height);
  return { width: (width * LONGER_SIDE) / longer, height: (height * LONGER_SIDE) / longer };
}
