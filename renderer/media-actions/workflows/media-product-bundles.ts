// The media products that come with the application: each runs on reviewed ComfyUI workflows.

import {
  type MediaProduct,
  validateMediaProductConfiguration,
} from '../../../config/contracts/models/media-products.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import configuration from '../../../config/media-products.json' with { type: 'json' };

export interface MediaProductBundle extends MediaProduct {
  /** Of the first mode that edits. */
  readonly operationWorkflows?: { readonly edit: string };
  readonly configRevision: number;
}

/**
 * Runs once, when the module is first imported, so a configuration that fails validation shows up
 * at loading and not at the first use of a product.
 */
const shipped = validateMediaProductConfiguration(configuration);
const { revision, products } = shipped;

export const SHIPPED_WORKFLOW_BINDINGS = shipped.workflowBindings;

/**
 * The list and its entries are frozen because all callers share them. The freeze is shallow:
 * nested values such as `modes` are not frozen by it.
 */
export const LOCAL_MEDIA_PRODUCT_BUNDLES: readonly MediaProductBundle[] = Object.freeze(
  products.map((product) => {
    // Later editing modes are ignored. Without one that has a workflow, `operationWorkflows` is
    // left out altogether.
    const edit = product.modes.find(({ operation }) => operation === 'edit')?.workflowId;
    return Object.freeze({
      ...product,
      ...(edit && { operationWorkflows: { edit } }),
      configRevision: revision,
    });
  }),
);

/**
 * Gives undefined for an id that isn't shipped, which callers have to expect.
 */
export const localMediaBundle = (bundleId: string): MediaProductBundle | undefined =>
  LOCAL_MEDIA_PRODUCT_BUNDLES.find(({ id }) => id === bundleId);

/** Known of ComfyUI only. */
export const routeCanEdit = (route?: Pick<MediaRoute, 'providerId' | 'modelId'>): boolean | undefined =>
  route?.providerId === 'comfyui'
    ? localMediaBundle(route.modelId)?.operations.includes('edit') === true
    : undefined;
