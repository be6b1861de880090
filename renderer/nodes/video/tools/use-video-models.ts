/*
 * Works out which model-backed tools a film node can offer. Products are found by testing the
 * node's model options with one predicate per job, while hasModel and canUpscaleByModel come from
 * the node's own media route. The two sources are independent, so a product for repairs doesn't
 * imply that hasModel is true.
 */
import { useMemo } from 'react';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';
import { mediaActionWorkflowCapability } from '../../../media-actions/workflows/media-action-capability.ts';
import { nodeOwnMediaRoute } from '../../../model-routes/media-routes.ts';
import { useNodeModels } from '../../composer/use-node-models.ts';
import { makesEffects } from '../derived/effect-shot.ts';
import { findProduct, repairsFilms, replacesCrops } from './model-repair.ts';

export interface VideoModels {
  repairProduct?: NodeModelProduct;
  /** The one that is made for it, else any that repairs a marked part. */
  cropProduct?: NodeModelProduct;
  effectsProduct?: NodeModelProduct;
  hasModel: boolean;
  canUpscaleByModel: boolean;
}

/** Which tools of a film the installed models add. */
export function useVideoModels(node: ProjectedNode): VideoModels {
  const { mediaModelOptions } = useNodeModels(node, 'video');
  // The result keeps its identity until the options or the node change.
  return useMemo(() => {
    // Without a route both flags are false. With one, hasModel is true, but upscaling also needs
    // the route to have a capability for 'video.nimbra-upscale'.
    const route = nodeOwnMediaRoute(node);
    const repairProduct = findProduct(mediaModelOptions, repairsFilms);
    return {
      repairProduct,
      cropProduct: findProduct(mediaModelOptions, replacesCrops) ?? repairProduct,
      effectsProduct: findProduct(mediaModelOptions, makesEffects),
      hasModel: route !== undefined,
      canUpscaleByModel:
        route !== undefined && mediaActionWorkflowCapability(route, 'video.nimbra-upscale') !== undefined,
    };
  }, [mediaModelOptions, node]);
}
