import type { AssetPlacement } from '../../../config/contracts/asset-operations.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { type ImportOutcome, refusedFiles } from '../../model/importing/import-batches.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast, tellWhenLong } from '../../ui/notices/toasts.ts';

/** Tells the user of files that are taken in, and what became of them. Answers which nodes they got. */
export async function tellImport(
  count: number,
  take: () => Promise<ImportOutcome>,
): Promise<readonly AssetPlacement[]> {
  const noticed = tellWhenLong(finding('assets_importing', { count }));
  try {
    const { placements, refused } = await take();
    const assets = placements.filter(({ reused }) => !reused).length;
    showToast(finding('assets_placed', { nodes: placements.length, assets }));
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
