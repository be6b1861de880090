// The places for connected media that a request's model has.
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import type { MediaInputSlot } from '../../media-actions/inputs/bind-connected-inputs.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { readRoutedWorkflow } from './comfy-run-request.ts';
import { readProductRun } from './product-run.ts';

/**
 * Only local routes have places to report; for others the list is empty. An adapter tells its
 * places itself, a product has them in its selected mode, and without a product they are read from
 * the routed workflow.
 */
export async function generationInputSlots(
  backend: LocalBackend,
  { node, operation, route }: Pick<MediaGenerationRequest, 'node' | 'operation' | 'route'>,
  references: readonly ConnectedMediaReference[],
): Promise<readonly MediaInputSlot[]> {
  if (route?.source !== 'local') return [];
  if (route.providerId === 'local-adapter') {
    // Without an inspection, or without conditioning in it, the model counts as having no places.
    const inspected = await backend.modelAdapterInspect?.({ modelId: route.modelId });
    return inspected?.compatibility?.conditioning ?? [];
  }
  if (route.providerId !== 'comfyui') return [];
  if (!route.productId) return (await readRoutedWorkflow(backend, route, operation, references)).slots;
  const { mode } = await readProductRun(backend, route.productId, { node, operation }, references);
  // A mode's input has a single role, while a slot takes a list, so the role is wrapped. Without a
  // mode there are no places.
  return (mode?.inputs ?? []).map(({ kind, role, maximum }) => ({ kind, roles: [role], maxItems: maximum }));
}
