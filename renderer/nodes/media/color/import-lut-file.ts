/*
 * Checks a chosen colour table and attaches it to the project, handing back the name, id and
 * fingerprint that the settings keep. Ending, size and content are tested in that order, so the
 * text is read into memory once the size is known to be within the limit, and nothing is attached
 * before all three have passed.
 */
import { failure } from '../../../../config/contracts/failure.ts';
import { MAX_LUT_BYTES } from '../../../../config/contracts/limits.ts';
import { type AttachingCanvas, attachFile } from '../../../model/importing/attach-file.ts';
import type { ImportedLut } from './color-settings.ts';

const LONGEST_NAME = 240;
const TABLE_SIZE = /LUT_[13]D_SIZE\s+\d/i;

/** Takes a table of colours into the project. Its settings name it by id and fingerprint. */
export async function importLutFile(canvas: AttachingCanvas, file: File): Promise<ImportedLut> {
  await checkLutFile(file);
  const { assetId, sha256 } = await attachFile(canvas, 'file', file);
  return { lutName: file.name.slice(0, LONGEST_NAME), lutAssetId: assetId, lutAssetSha256: sha256 };
}

export async function checkLutFile(file: File): Promise<void> {
  if (!/\.cube$/i.test(file.name)) throw failure('lut_file_type_unsupported');
  if (file.size < 1 || file.size > MAX_LUT_BYTES) throw failure('lut_file_size_unsupported');
  // A line such as LUT_3D_SIZE 33 is enough here; the rows of the table are not counted.
  if (!TABLE_SIZE.test(await file.text())) throw failure('lut_file_invalid');
}
