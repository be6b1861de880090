// The address of the model catalogue, whose call takes two arguments instead of one record.
import { objectOf, textOf } from '../json-values.ts';
import { queryOf } from './routes.ts';

export function modelCatalogPath(category?: unknown, selection?: unknown): string {
  const { productId, modelId, retryRuntime, indexOnly } = objectOf(selection);
  return `/api/models${queryOf({
    category: category || undefined,
    productId: textOf(productId) || undefined,
    modelId: textOf(modelId) || undefined,
    retryRuntime: textOf(modelId) && retryRuntime === true ? '1' : undefined,
    indexOnly: indexOnly === true ? '1' : undefined,
  })}`;
}
