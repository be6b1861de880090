import { HEAD_BYTES, isHeicPhoto, kindMadeAnew } from '../../../config/contracts/media/made-anew.ts';

/** Whether the store makes another file of it, because no page can show or play it. Photos of phones are so under any name. */
export async function isMadeAnew(file: File): Promise<boolean> {
  return kindMadeAnew(file.name) !== undefined || isHeic(file);
}

export async function isHeic(file: Blob): Promise<boolean> {
  return isHeicPhoto(new Uint8Array(await file.slice(0, HEAD_BYTES).arrayBuffer()));
}
