// The media products that come with the application: each runs on reviewed ComfyUI workflows.

import {
  type MediaProduct,
  type MediaProductMode,
  mediaProductCacheIdentity,
  validateMediaProductConfiguration,
} from '../../../config/contracts/models/media-products.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import configuration from '../../../config/media-products.json' with { type: 'json' };

export interface MediaProductBundle extends MediaProduct {
  /** Of the first mode that edits. */
  readonly operationWorkflows?: { readonly edit: string };
  readonly configRevision: number;
}

const shipped = validateMediaProductConfiguration(configuration);
const { schemaVersion, revision, frozenWorkflowManifest, products } = shipped;

export const SHIPPED_WORKFLOW_BINDINGS = shipped.workflowBindings;

export const MEDIA_PRODUCT_CONFIGURATION = Object.freeze({ schemaVersion, revision, frozenWorkflowManifest });

export const LOCAL_MEDIA_PRODUCT_BUNDLES: readonly MediaProductBundle[] = Object.freeze(
  products.map((product) => {
    const edit = product.modes.find(({ operation }) => operation === 'edit')?.workflowId;
    return Object.freeze({
      ...product,
      ...(edit && { operationWorkflows: { edit } }),
      configRevision: revision,
    });
  }),
);

export const localMediaBundle = (bundleId: string): MediaProductBundle | undefined =>
  LOCAL_MEDIA_PRODUCT_BUNDLES.find(({ id }) => id === bundleId);

export const localMediaMode = (bundleId: string, modeId: string): MediaProductMode | undefined =>
  localMediaBundle(bundleId)?.modes.find(({ id }) => id === modeId);

export const localMediaProductCacheIdentity = (
  bundleId: string,
  workflowId = '',
  workflowDigest = '',
): string =>
  mediaProductCacheIdentity(
    MEDIA_PRODUCT_CONFIGURATION,
    localMediaBundle(bundleId),
    workflowId,
    workflowDigest,
  );

/** Known of ComfyUI only. */
export const routeCanEdit = (route?: Pick<MediaRoute, 'providerId' | 'modelId'>): boolean | undefined =>
  route?.providerId === 'comfyui'
    ? localMediaBundle(route.modelId)?.operations.includes('edit') === true
    : undefined;
