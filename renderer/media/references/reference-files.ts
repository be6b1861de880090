// Turns a chosen pose or garment into a picture that the project can keep.
import { drawImagePoseReference } from './pose-drawing.ts';
import type { ClothingReferenceEntry, ReferenceEntry } from './reference-library.ts';

const WEBP = 'data:image/webp;base64,';
const PICTURE_MS = 15_000;
const POSE_SIZE = 512;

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
  if (!picture) throw new Error('无法准备姿势参考图。');
  return new File([picture], `${entry.name}.png`, { type: 'image/png' });
}

async function localPicture(read: () => Promise<string>): Promise<Uint8Array<ArrayBuffer>> {
  const text = await read();
  if (!text.startsWith(WEBP) || text.length === WEBP.length) throw new Error('本地服装参考图无效。');
  return Uint8Array.fromBase64(text.slice(WEBP.length));
}

async function remotePicture({ url }: ClothingReferenceEntry): Promise<Blob> {
  const answer = await fetch(url, { signal: AbortSignal.timeout(PICTURE_MS) });
  if (!answer.ok) throw new Error('无法读取服装参考图。');
  return answer.blob();
}
