// How large pictures and films will stand on the canvas, read from the first bytes of their files.
import { computeNodeSize } from '../../../config/canvas-model/geometry/node-sizing.ts';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { isHeic, isMadeAnew } from '../../media/resources/made-anew.ts';
import { pause } from '../../persistence/pause.ts';
import { kindOfFile } from './imported-files.ts';

/** A picture tells its size long before its end. */
const HEAD_BYTES = 256 * 1024;
const AT_ONCE = 8;
/** Some programs write notes of their own behind the picture. */
const TAIL_BYTES = 64 * 1024;
/** What whole files end with. To read each of them to its end would take too long. */
const ENDINGS: Readonly<Record<string, string>> = { png: 'IEND', jpg: '\xff\xd9', jpeg: '\xff\xd9' };
/** For all files together: nobody waits longer for a tidy row. */
const LIMIT_MS = 3000;

/** Nothing for what has no size, or doesn't tell it in time. */
export async function mediaSizes(files: readonly File[]): Promise<(Size | undefined)[]> {
  const sizes: (Size | undefined)[] = [];
  const late = pause(LIMIT_MS);
  for (let at = 0; at < files.length; at += AT_ONCE) {
    sizes.push(...(await Promise.all(files.slice(at, at + AT_ONCE).map((file) => sizeOf(file, late)))));
  }
  return sizes;
}

/** The names of pictures of which there is little to see, or nothing. */
export async function damagedPictures(
  files: readonly File[],
  sizes: readonly (Size | undefined)[],
): Promise<string[]> {
  const damaged: string[] = [];
  for (const [index, file] of files.entries()) {
    if (kindOfFile(file) !== 'image' || (sizes[index] && !(await isCutOff(file)))) continue;
    // An element shows whatever can be read of it; this wants all.
    await createImageBitmap(file).then(
      (picture) => picture.close(),
      async () => (await isMadeAnew(file)) || damaged.push(file.name),
    );
  }
  return damaged;
}

async function isCutOff(file: File): Promise<boolean> {
  const ending = ENDINGS[file.name.split('.').at(-1)!.toLowerCase()];
  if (!ending) return false;
  const tail = await file.slice(-TAIL_BYTES).arrayBuffer();
  return !new TextDecoder('latin1').decode(tail).includes(ending);
}

/** In seconds; nothing for what doesn't tell it in time. */
export async function filmLength(file: File): Promise<number | undefined> {
  const element = await readElement(file, 'video', pause(LIMIT_MS));
  const { duration } = element as HTMLVideoElement;
  release(element);
  return duration > 0 && Number.isFinite(duration) ? duration : undefined;
}

/** It tells the size of each of its tiles, and its own. */
async function sizeOfPhonePhoto(file: File): Promise<Size | undefined> {
  if (!(await isHeic(file))) return undefined;
  const head = await file.slice(0, HEAD_BYTES).arrayBuffer();
  const [view, text] = [new DataView(head), new TextDecoder('latin1').decode(head)];
  const sizes = [...text.matchAll(/ispe.{12}/gs)].map(
    ({ index }) => [view.getUint32(index + 8), view.getUint32(index + 12)] as const,
  );
  const [width, height] = sizes.reduce(
    (one, other) => (other[0] * other[1] > one[0] * one[1] ? other : one),
    [0, 0],
  );
  const turn = text.indexOf('irot');
  const liesOnItsSide = turn >= 0 && text.charCodeAt(turn + 4) % 2 === 1;
  return liesOnItsSide ? computeNodeSize(height, width) : computeNodeSize(width, height);
}

async function sizeOf(file: File, late: Promise<void>): Promise<Size | undefined> {
  const kind = kindOfFile(file);
  if (kind !== 'image' && kind !== 'video') return undefined;
  const element = await readElement(file, kind, late);
  const size =
    element instanceof HTMLVideoElement
      ? computeNodeSize(element.videoWidth, element.videoHeight)
      : computeNodeSize(element.naturalWidth, element.naturalHeight);
  release(element);
  return size ?? (kind === 'image' ? sizeOfPhonePhoto(file) : undefined);
}

async function readElement(
  file: File,
  kind: 'image' | 'video',
  late: Promise<void>,
): Promise<HTMLImageElement | HTMLVideoElement> {
  const url = URL.createObjectURL(kind === 'image' ? file.slice(0, HEAD_BYTES, file.type) : file);
  const element = kind === 'image' ? new Image() : document.createElement('video');
  const known = new Promise((resolve) => {
    element.onerror = resolve;
    element.addEventListener(kind === 'image' ? 'load' : 'loadedmetadata', resolve);
  });
  element.src = url;
  await Promise.race([known, late]);
  return element;
}

function release(element: HTMLImageElement | HTMLVideoElement): void {
  URL.revokeObjectURL(element.src);
  element.removeAttribute('src');
}
