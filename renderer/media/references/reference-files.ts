// Turns a chosen pose or garment into a picture that the project can keep.
import { failure } from '../../../config/contracts/failure.ts';
import { drawImagePoseReference } from './pose-drawing.ts';
import type { ClothingReferenceEntry, ReferenceEntry } from './reference-library.ts';

const WEBP = 'data:image/webp;base64,';
const PICTURE_MS = 15_000;
const POSE_SIZE = 512;

/**
 * Garments are told by having a url at all; a picture that comes with the program goes before the
 * remote one. A pose is drawn here at the given angle, which replaces the entry's own.
 */
export async function imageLibraryReferenceFile(entry: ReferenceEntry, angle: number): Promise<File> {
  if ('url' in entry) {
    const content = entry.inlineImage ? await localPicture(entry.inlineImage) : await remotePicture(entry);
    return new File([content], `${entry.name}.webp`, { type: 'image/webp' });
  }
  const canvas = document.createElement('canvas');
  canvas.width = POSE_SIZE;
  canvas.height = POSE_SIZE;
  drawImagePoseReference(canvas, entry, angle);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!picture) throw failure('pose_picture_not_drawn');
  return new File([picture], `${entry.name}.png`, { type: 'image/png' });
}

async function localPicture(read: () => Promise<string>): Promise<Uint8Array<ArrayBuffer>> {
  const text = await read();
  // A prefix with nothing behind it would decode to an empty file, so it is refused like a wrong
  // type.
  if (!text.startsWith(WEBP) || text.length === WEBP.length) throw failure('clothes_picture_invalid');
  return Uint8Array.fromBase64(text.slice(WEBP.length));
}

async function remotePicture({ url }: ClothingReferenceEntry): Promise<Blob> {
  // The limit of 15 seconds covers the body as well; running out rejects with the signal's own
  // error, not with a failure made here.
  const answer = await fetch(url, { signal: AbortSignal.timeout(PICTURE_MS) });
  if (!answer.ok) throw failure('clothes_picture_unreadable');
  return answer.blob();
}
