// Which workflow of a shipped product serves an operation with what is connected.
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { MediaProductBundle } from './media-product-bundles.ts';

/** The roles of what is connected; `true` for one plain reference. */
export function selectProductWorkflowId(
  bundle: MediaProductBundle | undefined,
  { workflowId = '' }: Pick<MediaRoute, 'workflowId'>,
  operation: string,
  connected: readonly string[] | boolean = false,
): string {
  if (!bundle) return workflowId;
  if (workflowId && workflowId !== bundle.workflowId) return workflowId;
  const roles = typeof connected === 'boolean' ? (connected ? ['reference'] : []) : connected;
  if (operation === 'generate' && roles.length > 0) {
    const isBetweenFrames = roles.includes('first-frame') && roles.includes('last-frame');
    const modeId = isBetweenFrames ? 'first-last' : 'image-to-video';
    const mode = bundle.modes.find(({ id }) => id === modeId);
    const conditioned = mode?.workflowId ?? bundle.conditionedWorkflowId;
    if (conditioned) return conditioned;
  }
  const ofOperation = operation === 'edit' ? bundle.operationWorkflows?.edit : undefined;
  return ofOperation ?? (workflowId || bundle.workflowId);
}
