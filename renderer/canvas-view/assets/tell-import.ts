import type { AssetPlacement } from '../../../config/contracts/asset-operations.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { firstNames, type ImportOutcome, refusedFiles } from '../../model/importing/import-batches.ts';
import { withExitGuard } from '../../persistence/persistence-registry.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast, tellWhenLong } from '../../ui/notices/toasts.ts';

/**
 * Tells the user of files that are taken in, and what became of them; `findDamaged` names those that nobody can look at.
 * Answers which nodes they got. Meanwhile the window doesn't close: it alone has the files.
 */
export async function tellImport(
  count: number,
  take: () => Promise<ImportOutcome>,
  findDamaged: () => Promise<readonly string[]> = async () => [],
): Promise<readonly AssetPlacement[]> {
  const noticed = tellWhenLong(finding('assets_importing', { count }));
  try {
    const { placements, refused } = await withExitGuard(take, 'window_work_under_way')();
    // Nobody waits for his pictures until each of them was looked at.
    void findDamaged().then((damaged) => {
      const count = placements.length;
      const code = count === 1 ? 'asset_placed' : 'assets_placed';
      if (count > damaged.length) showToast(finding(code, { count }));
      tellDamaged(damaged);
    });
    if (refused.length > 0) void showAlert(refusedFiles(refused));
    return placements;
  } catch (error) {
    const reason = failureOf(error);
    const isKnown = reason.code !== 'import_outcome_unknown';
    void showAlert(isKnown ? finding('asset_import_failed', { reason }) : reason);
    return [];
  } finally {
    noticed();
  }
}

export function tellDamaged(names: readonly string[]): void {
  if (names.length === 0) return;
  showToast(finding('pictures_damaged', { names: firstNames(names) }), { tone: 'error' });
}
