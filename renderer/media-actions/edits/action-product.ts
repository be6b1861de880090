// Which registered model performs an edit of a node. A node remembers for each action what it used last.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import {
  completeMediaRoute,
  isFarRoute,
  type MediaRoute,
} from '../../../config/contracts/models/media-routes.ts';
import type {
  ModelProductSelection,
  StoredSelection,
} from '../../../config/contracts/models/product-selection.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { nodeModelProduct } from '../products/product-readiness.ts';
import { productMode, productSelectionForOperation } from '../products/product-selection.ts';
import {
  type MediaActionCapability,
  mediaActionWorkflowCapability,
} from '../workflows/media-action-capability.ts';

export interface ActionProduct {
  readonly route?: MediaRoute;
  readonly selection?: ModelProductSelection;
  readonly capabilities?: MediaActionCapability;
  readonly product?: NodeModelProduct;
}

type ActionProductEntry = NonNullable<NodeData['imageActionProducts']>[string];

export interface IdentifiedProduct {
  readonly id: string;
  readonly product: NodeModelProduct;
}

/**
 * Which one a card has used last for a tool. Only products of this machine are ever kept there: a service far away came along with
 * somebody's card, or an agent has written it there, and nothing on the screen tells of it.
 */
export function storedActionProduct(
  entries: NodeData['imageActionProducts'] = {},
  actionId: string,
): ActionProductEntry | undefined {
  const stored = Object.hasOwn(entries, actionId) ? entries[actionId] : undefined;
  return isFarRoute(completeMediaRoute(stored?.route)) ? undefined : stored;
}

/**
 * Whoever has made a film can't mend it: another model does, which may take money where that one took none. Nothing for an edit that no
 * model makes.
 */
export function repairModel(
  { videoActionProducts }: NodeData,
  actionId: string,
  { repairEngine }: JsonObject,
): Pick<Stored<NodeData>, 'mediaRoute' | 'mediaProductSelection' | 'modelParameterIntent'> | undefined {
  if (actionId !== 'video.erase-subtitle' || repairEngine !== 'model') return undefined;
  const { route, selection } = storedActionProduct(videoActionProducts, actionId) ?? {};
  return { mediaRoute: route, mediaProductSelection: selection, modelParameterIntent: undefined };
}

/** Only a product that declares the action will do. */
const hasToBeDeclared = (actionId: string): boolean => mediaActionSpec(actionId)?.product === 'declared';

/** Nothing when no registered product is concerned, or none can do it. */
export async function resolveRegisteredActionProduct(
  backend: Pick<LocalBackend, 'offers' | 'modelCatalog'>,
  kind: string,
  actionId: string,
  route: MediaRoute | undefined,
  data: NodeData,
): Promise<ActionProduct | undefined> {
  if (!backend.offers('modelCatalog') || !isResolved(kind, actionId, data)) return undefined;
  const { productRegistry: registry } = await backend.modelCatalog();
  if (registry?.status !== 'valid') return undefined;
  const stored = storedActionProduct(
    kind === 'video' ? data.videoActionProducts : data.imageActionProducts,
    actionId,
  );
  const found = resolveImageActionProduct(
    actionId,
    completeMediaRoute(stored?.route) ?? route,
    stored?.selection ?? data.mediaProductSelection,
    registry.products.map((product) => ({ id: product.id, product: nodeModelProduct(product, registry) })),
    stored !== undefined,
  );
  const isComplete = hasToBeDeclared(actionId)
    ? found.selection && found.capabilities
    : found.selection || !found.product;
  return found.route && isComplete ? found : undefined;
}

function isResolved(kind: string, actionId: string, { editorSettings }: NodeData): boolean {
  const spec = mediaActionSpec(actionId);
  if (spec?.kind !== kind || spec.product === undefined) return false;
  return kind === 'image' || editorSettings?.repairEngine === 'model';
}

/**
 * The product of the route, when it can do the action. What a node used before for the action stays; otherwise another
 * product may stand in for an action that has to be declared.
 */
export function resolveImageActionProduct(
  actionId: string,
  route: MediaRoute | undefined,
  stored: StoredSelection | undefined,
  products: readonly IdentifiedProduct[],
  isStored: boolean,
): ActionProduct {
  const named = route?.providerId === 'comfyui' ? (route.productId ?? route.modelId) : undefined;
  const own = products.find(({ id }) => id === named)?.product;
  const ofRoute = own && productForAction(own, actionId, route, stored);
  if (ofRoute?.capabilities) return ofRoute;
  if (!isStored && hasToBeDeclared(actionId)) {
    for (const { product } of products) {
      if (product.status !== 'indexed') continue;
      const other = productForAction(product, actionId, undefined, undefined);
      if (other.capabilities) return other;
    }
  }
  if (ofRoute) return ofRoute;
  const capabilities = route && mediaActionWorkflowCapability(route, actionId);
  return { ...(route && { route }), ...(capabilities && { capabilities }) };
}

function productForAction(
  product: NodeModelProduct,
  actionId: string,
  given: MediaRoute | undefined,
  stored: StoredSelection | undefined,
): ActionProduct {
  const { id } = product;
  const route: MediaRoute = {
    ...(given ?? { source: 'local', providerId: 'comfyui' }),
    modelId: id,
    productId: id,
  };
  try {
    const own = stored?.productId === id ? stored : undefined;
    const selection = productSelectionForOperation(product, own, 'edit', actionId);
    const capabilities = capabilityOf(product, selection, actionId, route);
    return { route, selection, product, ...(capabilities && { capabilities }) };
  } catch {
    return { route, product };
  }
}

function capabilityOf(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  actionId: string,
  route: MediaRoute,
): MediaActionCapability | undefined {
  if (actionId.startsWith('image.')) {
    return mediaActionWorkflowCapability(route, actionId, { product, selection });
  }
  // A film's repair is declared by its mode: templates declare actions on pictures only.
  const { workflowId } = modelProductBaseTemplate(product.executionProfile, selection.modeId).binding ?? {};
  const isDeclared = productMode(product, selection)?.mediaActionId === actionId;
  return isDeclared && typeof workflowId === 'string'
    ? { workflowId, authority: 'runtime-product' }
    : undefined;
}
