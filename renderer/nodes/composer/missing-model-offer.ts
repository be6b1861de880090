import { modelDownloadId } from '../../../config/contracts/downloads/download-offer.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { isUnderWay } from '../../downloads/downloads-store.ts';
import { currentDownloads } from '../../downloads/use-downloads.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import { missingModelFiles } from '../../media-actions/products/product-readiness.ts';

/** Whether a model lacks files that can be fetched. Where nobody can tell, its run says what it lacks. */
export async function canFetchMissingFiles(
  product: Pick<NodeModelProduct, 'id' | 'primary' | 'dependencies'>,
): Promise<boolean> {
  const downloads = currentDownloads();
  if (!downloads || missingModelFiles(product).length === 0) return false;
  const id = modelDownloadId(product.id);
  if (downloads.read().some((each) => each.id === id && isUnderWay(each))) {
    throw failure('model_still_coming', { download: id });
  }
  // The list of models may be older than the files.
  const offer = await getLocalBackend()
    .downloadOffer({ id })
    .catch(() => undefined);
  return offer !== undefined && offer.files.length > 0;
}
