// The form in which every film is written that is made of another one: it plays everywhere, and shows the same colours.
import type { Size } from '../../config/contracts/canvas-document.ts';
import { WRITTEN_COLORS } from './film-colors.ts';

export const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-preset', 'veryfast', '-crf', '20'];
const EVEN_SIDES = 'pad=ceil(iw/2)*2:ceil(ih/2)*2';

/** The last filters of a film. H.264 in this form has no odd sides: a video that has one gets a line of pixels more. */
export function inFilmForm({ width = 0, height = 0 }: Partial<Size>): string {
  return width % 2 === 0 && height % 2 === 0 ? WRITTEN_COLORS : `${EVEN_SIDES},${WRITTEN_COLORS}`;
}
