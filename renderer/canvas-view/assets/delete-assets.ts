// Deletes assets one after another, and says how far it came.
import { type Failure, failureOf, finding } from '../../../config/contracts/failure.ts';

export interface DeletableAsset {
  assetId: string;
  label: string;
}

/** An answer of false means that the asset was not deleted. */
export type DeleteAsset = (assetId: string) => Promise<unknown>;

export interface Deletion<Asset> {
  deleted: string[];
  /** What is still to be deleted, the one that failed first. */
  left: Asset[];
  error: Failure | null;
}

export async function deleteAssets<Asset extends DeletableAsset>(
  assets: readonly Asset[],
  deleteAsset: DeleteAsset,
  onDeleted?: (count: number) => void,
): Promise<Deletion<Asset>> {
  const deleted: string[] = [];
  for (const { assetId, label } of assets) {
    try {
      if ((await deleteAsset(assetId)) === false) throw finding('asset_not_deleted', { label });
      deleted.push(assetId);
      onDeleted?.(deleted.length);
    } catch (thrown) {
      const reason = failureOf(thrown);
      const count = deleted.length;
      const error = count > 0 ? finding('assets_partly_deleted', { count, reason }) : reason;
      return { deleted, left: assets.slice(count), error };
    }
  }
  return { deleted, left: [], error: null };
}
