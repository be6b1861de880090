import { kindMadeAnew } from '../../../config/contracts/media/made-anew.ts';
import { mediaLineageFormat } from '../../../config/contracts/media/media-lineage.ts';

/** What kind of picture it is stands at its very beginning. */
const NAME_BYTES = 16;

/** Whether the store makes another file of it, because no page can show or play it. Photos of phones are so under any name. */
export async function isMadeAnew(file: File): Promise<boolean> {
  return kindMadeAnew(file.name) !== undefined || isHeic(file);
}

export async function isHeic(file: Blob): Promise<boolean> {
  return mediaLineageFormat(new Uint8Array(await file.slice(0, NAME_BYTES).arrayBuffer())) === 'heif';
}
