// Which models can change a picture by words.
import type { MediaActionSpec } from '../../config/contracts/media/media-actions.ts';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import { resolveImageActionProduct } from '../media-actions/edits/action-product.ts';
import type { GenerationModelOption } from '../media-actions/generation-model-option.ts';
import { routeConsumesImageReferences } from '../media-actions/inputs/image-reference-routes.ts';
import { routeCanEdit } from '../media-actions/workflows/media-product-bundles.ts';
import { storyboardRouteSettings } from './capabilities/storyboard-route.ts';
import { mediaRouteFromOption } from './media-routes.ts';

/** Of a model that no registry describes. */
export function isDoneByRoute({ id, otherModels, size }: MediaActionSpec, route: MediaRoute): boolean {
  if (!otherModels) return false;
  // Nobody knows what a workflow makes of a part of a picture.
  if (otherModels === 'services' && (route.source !== 'cloud' || route.workflowApi)) return false;
  if (size === 'own') return storyboardRouteSettings(route, id) !== undefined;
  return routeConsumesImageReferences(route) || routeCanEdit(route) === true;
}

/** Those that could do the edit at once. */
export function modelsForEdit(
  edit: MediaActionSpec,
  options: readonly GenerationModelOption[],
): readonly GenerationModelOption[] {
  if (!edit.otherModels) return [];
  return options.filter((option) => {
    if (option.lacksComfy || option.missingBytes !== undefined) return false;
    const route = mediaRouteFromOption(option);
    const { id, product } = option;
    const own = product && resolveImageActionProduct(edit.id, route, undefined, [{ id, product }], true);
    return own?.selection !== undefined || isDoneByRoute(edit, route);
  });
}
