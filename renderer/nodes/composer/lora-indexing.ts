// What was added to the model catalogue for a product's LoRAs, and can't be used as one.
import type { ListedModel } from '../../../config/contracts/models/catalog-view.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import { compatibleProductLoras } from '../../media-actions/products/product-readiness.ts';
import type { IndexedKind, IndexedRoots } from './index-model-catalog-roots.ts';

export interface UnusedModelFile {
  readonly id: string;
  readonly name: string;
  /** It is a LoRA of another product. */
  readonly isOfAnother: boolean;
}

export function unusedLoraFiles(
  product: NodeModelProduct,
  { catalog, addedModels }: IndexedRoots,
  kind: IndexedKind,
): UnusedModelFile[] {
  const loras = catalog.productRegistry?.loras ?? [];
  const modelIdsOf = (listed: typeof loras) =>
    new Set(listed.flatMap(({ availability }) => availability.modelIds));
  const own = modelIdsOf(compatibleProductLoras(product, loras));
  const declared = modelIdsOf(loras);
  // A folder may hold anything; what isn't a LoRA there was not meant.
  const isMeant = ({ category, compatibility }: ListedModel) =>
    kind === 'files' || category === 'lora' || compatibility?.status === 'unrecognized';
  return addedModels
    .filter((model) => !own.has(model.id) && isMeant(model))
    .map(({ id, name }) => ({ id, name, isOfAnother: declared.has(id) }));
}
