import { mediaLineageFormat } from '../../../config/contracts/media/media-lineage.ts';

/** What kind of picture it is stands at its very beginning. */
const NAME_BYTES = 16;

/** Phones take photos that no page can draw: the store makes others of them. */
export async function isDrawnByStore(file: Blob): Promise<boolean> {
  return mediaLineageFormat(new Uint8Array(await file.slice(0, NAME_BYTES).arrayBuffer())) === 'heif';
}
