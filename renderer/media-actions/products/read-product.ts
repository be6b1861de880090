// Reads a model product as it stands now, and has its weight files looked at.
import { failure, finding } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { modelFileFaults, nodeModelProduct } from './product-readiness.ts';

export async function readNodeModelProduct(
  backend: LocalBackend,
  productId: string,
  { forPreparation = false } = {},
): Promise<NodeModelProduct> {
  const catalog = await backend.modelCatalog(undefined, { productId });
  const registry = catalog?.productRegistry;
  // An invalid registry is reported before the product is looked up, since a product missing from
  // it would prove nothing.
  if (registry && registry.status !== 'valid') {
    throw failure('MODEL_PRODUCT_CONFIGURATION_FILE_INVALID');
  }
  const product = registry?.products.find(({ id }) => id === productId);
  // Preparation may read a product whose files are not indexed yet, but not one that is absent
  // from the registry.
  if (!registry || !product || (product.status !== 'indexed' && !forPreparation)) {
    // Only the first file fault is told; an unknown product, or one without faults, gets the
    // general reason.
    const [reason = finding('model_not_prepared')] = product ? modelFileFaults(product) : [];
    throw failure('MODEL_PRODUCT_PREPARATION_REQUIRED', { reason });
  }
  return nodeModelProduct(product, registry);
}
