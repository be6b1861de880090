// Many files come in a few at a time; one that the project refuses doesn't hold up the others.
import type { AssetPlacement } from '../../../config/contracts/asset-operations.ts';
import { type Failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { MAX_UPLOAD_ITEMS } from '../../../config/contracts/limits.ts';
import type { ImportedFile } from './imported-files.ts';

export interface ImportOutcome {
  placements: AssetPlacement[];
  refused: { name: string; reason: Failure }[];
}

/**
 * Codes about a single file, where a smaller batch may still get through. Those that begin with
 * upload_commit_ are left out, so they end the import like any other error.
 */
const OF_ONE_FILE = /^(?:asset_import_|upload_(?!commit_))/;
const MOST_NAMES = 3;

/** Fails when nothing could be brought in. */
export async function importEach(
  files: readonly ImportedFile[],
  send: (batch: readonly ImportedFile[]) => Promise<{ placements: AssetPlacement[] }>,
): Promise<ImportOutcome> {
  const outcome: ImportOutcome = { placements: [], refused: [] };
  const bring = async (batch: readonly ImportedFile[]): Promise<void> => {
    try {
      outcome.placements.push(...(await send(batch)).placements);
    } catch (error) {
      // A throw from here isn't caught by the try above, so it leaves all the nested calls at
      // once.
      const reason = failureOf(error);
      if (!OF_ONE_FILE.test(reason.code)) throw error;
      if (batch.length === 1) outcome.refused.push({ name: batch[0]!.file.name, reason });
      else {
        // A batch of 5 is tried again as 3 and 2, down to single files, and order is kept.
        const half = Math.ceil(batch.length / 2);
        await bring(batch.slice(0, half));
        await bring(batch.slice(half));
      }
      // Reached with equal counts when the last file is refused too; the caller then gets that
      // error instead of an empty outcome.
      if (files.length === outcome.refused.length) throw error;
    }
  };
  for (let at = 0; at < files.length; at += MAX_UPLOAD_ITEMS)
    await bring(files.slice(at, at + MAX_UPLOAD_ITEMS));
  return outcome;
}

/**
 * Needs at least one refused file, since the first one's reason speaks for all.
 */
export function refusedFiles(refused: ImportOutcome['refused']): Failure {
  const names = firstNames(refused.map(({ name }) => name));
  return finding('assets_refused', { count: refused.length, names, reason: refused[0]!.reason });
}

/**
 * Four names a, b, c, d give "a, b, c, …".
 */
export const firstNames = (names: readonly string[]): string =>
  [...names.slice(0, MOST_NAMES), ...(names.length > MOST_NAMES ? ['…'] : [])].join(', ');
