import { realpath } from 'node:fs/promises';
import { failure } from '../../../config/contracts/failure.ts';
import { isInside } from '../../files/contained-path.ts';

/** Where a path really leads, which must be inside the folder. The folder is a real path itself. */
export async function realPathWithin(folder: string, path: string): Promise<string> {
  const real = await realpath(path);
  if (!isInside(folder, real)) throw failure('MODEL_SOURCE_TARGET_INVALID');
  return real;
}
