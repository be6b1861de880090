// Finds the package of a drawing in the archive of its project: the one file of it that is wanted, not half a gigabyte.
import { failure } from '../../../config/contracts/failure.ts';
import { maxMotionArchiveBytes } from '../../../config/contracts/motion/motion-archive.ts';
import { blobFromBase64 } from '../../backend/binary-read.ts';
import type { MotionBinding } from './save-motion-project.ts';

export const PROJECT_ARCHIVE = '.quillion-archive';

const PIECE_BYTES = 8 * 1024 * 1024;
const DATA = '","data":"';
const MOST_PATH = 1024;
const MOST_BASE64 = Math.ceil(maxMotionArchiveBytes / 3) * 4;

export async function archivedMotionPackage(
  archive: Blob,
  { assetId, name }: MotionBinding,
  pieceBytes = PIECE_BYTES,
): Promise<File> {
  // The name under which the project stores the asset; a number may follow it.
  const start = `{"path":"assets/${assetId.replaceAll(/[^a-zA-Z0-9_-]/g, '_')}`;
  const at = await placeOf(archive, [`${start}.`, `${start}-`], pieceBytes);
  const missing = () => failure('motion_not_in_archive', { name });
  if (at === undefined) throw missing();
  const entry = await archive.slice(at, at + MOST_PATH + MOST_BASE64).text();
  const data = entry.indexOf(DATA) + DATA.length;
  const end = entry.indexOf('"', data);
  if (data < DATA.length || end <= data) throw missing();
  return new File([blobFromBase64(entry.slice(data, end), 'application/zip')], name);
}

/** Contents are Base64: no quotation mark of theirs is taken for that of a name. */
async function placeOf(
  archive: Blob,
  texts: readonly string[],
  pieceBytes: number,
): Promise<number | undefined> {
  const overlap = texts[0]!.length;
  const decoder = new TextDecoder('latin1');
  for (let start = 0; start < archive.size; start += pieceBytes) {
    const piece = decoder.decode(await archive.slice(start, start + pieceBytes + overlap).arrayBuffer());
    const found = texts.map((text) => piece.indexOf(text)).filter((place) => place >= 0);
    if (found.length > 0) return start + Math.min(...found);
  }
  return undefined;
}
