// Reads a model product as it stands now, and has its weight files looked at.
import { failure, finding } from '../../../config/contracts/failure.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { ModelProductInspection } from '../../../config/contracts/models/registry/registry-catalog.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { modelFileFaults, modelProductWeightFiles, nodeModelProduct } from './product-readiness.ts';

type Inspecting = Map<string, Promise<ModelProductInspection>>;

const inspecting = new WeakMap<LocalBackend, Inspecting>();

export async function readNodeModelProduct(
  backend: LocalBackend,
  productId: string,
  { forPreparation = false } = {},
): Promise<NodeModelProduct> {
  const catalog = await backend.modelCatalog?.(undefined, { productId });
  const registry = catalog?.productRegistry;
  if (registry && registry.status !== 'valid') {
    throw failure('MODEL_PRODUCT_CONFIGURATION_FILE_INVALID');
  }
  const product = registry?.products.find(({ id }) => id === productId);
  if (!registry || !product || (product.status !== 'indexed' && !forPreparation)) {
    const [reason = finding('model_not_prepared')] = product ? modelFileFaults(product) : [];
    throw failure('MODEL_PRODUCT_PREPARATION_REQUIRED', { reason });
  }
  return nodeModelProduct(product, registry);
}

/** Answers nothing when there is nothing to look at. The same look asked for twice is taken once. */
export async function inspectCurrentModelProductWeights(
  backend: LocalBackend,
  product: NodeModelProduct,
  verifyContent = false,
  selection?: ModelProductSelection,
): Promise<ModelProductInspection | undefined> {
  const isOpen = modelProductWeightFiles(product, selection).some(({ status }) =>
    verifyContent ? status !== 'matched' : status === 'not-inspected' || status === 'unverified',
  );
  if (!backend.modelProductInspect || product.status !== 'indexed' || !isOpen) return undefined;

  const { id: productId, configurationDigest, primary } = product;
  const { modeId, parameters = {}, loras = [] } = selection ?? {};
  const loraIds = [...new Set(loras.filter((lora) => lora.enabled !== false).map(({ id }) => id))];
  const key = JSON.stringify([
    productId,
    configurationDigest,
    primary.modelIds,
    modeId,
    parameters,
    loraIds,
    verifyContent,
  ]);
  const running: Inspecting = inspecting.get(backend) ?? new Map();
  inspecting.set(backend, running);
  let looking = running.get(key);
  if (!looking) {
    const request = { productId, ...(selection && { modeId, parameters, loraIds }), verifyContent };
    looking = backend.modelProductInspect(request).finally(() => running.delete(key));
    running.set(key, looking);
  }
  const found = await looking;
  const isOfAnother =
    found.productId !== productId ||
    found.configurationDigest !== configurationDigest ||
    (found.modeId !== undefined && found.modeId !== modeId);
  if (isOfAnother) throw failure('MODEL_WEIGHT_INSPECTION_IDENTITY_CHANGED');
  tellModelCatalogChanged();
  return found;
}
