/*
 * Answers from the route alone whether connected images are used, first by its workflow and then
 * by its provider.
 */
import { mediaProviderProtocol } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';

/** Whether a picture that is connected really reaches the model. */
export function routeConsumesImageReferences({
  source,
  providerId,
  modelId,
  workflowApi: workflow,
}: MediaRoute): boolean {
  // A workflow settles the answer by itself: without a matching image field it is no, whatever the
  // provider could do.
  if (workflow) {
    return (
      workflow.providerId === providerId &&
      workflow.kind === 'image' &&
      workflow.fields.some((field) => field.source === 'reference' && field.referenceKind === 'image')
    );
  }
  // Comes before the cloud test, so this provider counts under any source.
  if (providerId === 'codex-cli-image') return true;
  if (source !== 'cloud') return false;
  return (
    Boolean(mediaProviderProtocol(providerId, modelId, 'image')?.images) ||
    providerId === 'openai-image' ||
    (['custom', 'openai-compatible'].includes(providerId) && modelId.startsWith('gpt-image-'))
  );
}
