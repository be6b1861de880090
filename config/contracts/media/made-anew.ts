// What people's devices bring, but no page can show or play. On its way into a project it becomes what pages can.
import { mediaLineageFormat } from './media-lineage.ts';

type Kind = 'image' | 'audio' | 'video';

/** By what their files end with, without the dot. */
export const MADE_ANEW: Readonly<Record<Kind, readonly string[]>> = {
  image: ['heic', 'heif', 'hif', 'tif', 'tiff', 'jxl'],
  audio: ['aac', 'opus', 'aif', 'aiff', 'caf', 'amr', 'wma'],
  video: ['m4v', '3gp', 'mts', 'm2ts', 'avi', 'mpg', 'mpeg', 'wmv'],
};

export function kindMadeAnew(name: string): Kind | undefined {
  const extension = name.split('.').at(-1)!.toLowerCase();
  return (Object.keys(MADE_ANEW) as Kind[]).find((kind) => MADE_ANEW[kind].includes(extension));
}

/** In bytes. What kind of picture a file holds stands at its very beginning. */
export const HEAD_BYTES = 64;

/** A photo of a phone, under any name. AVIF pictures, which pages can draw, may begin in the same way. */
export const isHeicPhoto = (head: Uint8Array): boolean =>
  mediaLineageFormat(head) === 'heif' && !hasAvifBrand(head);

/** Whether the first bytes of a file name an AVIF still image among the brands of its "ftyp" box. */
export function hasAvifBrand(head: Uint8Array): boolean {
  const reads = (offset: number) => String.fromCharCode(...head.subarray(offset, offset + 4));
  if (head.length < 16 || reads(4) !== 'ftyp') return false;
  const size = new DataView(head.buffer, head.byteOffset).getUint32(0);
  const end = Math.min(size, head.length);
  // Offset 12 holds the minor version, not a brand.
  for (let offset = 8; offset + 4 <= end; offset += offset === 8 ? 8 : 4) {
    if (reads(offset) === 'avif' || reads(offset) === 'avis') return true;
  }
  return false;
}
