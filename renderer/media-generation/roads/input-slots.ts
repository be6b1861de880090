// The places for connected media that a request's model has, and what is meant for them.
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import type { MediaInputSlot } from '../../media-actions/inputs/bind-connected-inputs.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { readRoutedWorkflow } from './comfy-run-request.ts';
import { readProductRun } from './product-run.ts';

export interface GenerationInputs {
  readonly slots: readonly MediaInputSlot[];
  readonly references: readonly ConnectedMediaReference[];
}

/**
 * Slots and references belong together and must be used as a pair: for a product the references
 * may differ from those passed in, while every other way hands them back unchanged.
 */
export async function generationInputs(
  backend: LocalBackend,
  { node, operation, route }: Pick<MediaGenerationRequest, 'node' | 'operation' | 'route'>,
  references: readonly ConnectedMediaReference[],
): Promise<GenerationInputs> {
  // A request without a route ends here too, with no slots.
  if (route?.source !== 'local') return { slots: [], references };
  if (route.providerId === 'local-adapter') {
    const inspected = await backend.modelAdapterInspect({ modelId: route.modelId });
    return { slots: inspected?.compatibility?.conditioning ?? [], references };
  }
  if (route.providerId !== 'comfyui') return { slots: [], references };
  // Without a product there is no mode to ask, so the workflow behind the route tells its slots.
  if (!route.productId) {
    return { slots: (await readRoutedWorkflow(backend, route, operation, references)).slots, references };
  }
  const run = await readProductRun(backend, route.productId, { node, operation }, references);
  // Each input of the mode becomes a slot with a single role: role 'first-frame' with maximum 1
  // gives roles ['first-frame'] and maxItems 1. A run without a mode gives no slots.
  const slots = (run.mode?.inputs ?? []).map(({ kind, role, maximum }) => ({
    kind,
    roles: [role],
    maxItems: maximum,
  }));
  return { slots, references: run.references };
}
