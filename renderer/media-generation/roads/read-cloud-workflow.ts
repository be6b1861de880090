// Somebody presses a card of somebody else's project that is made by a workflow in the cloud. Whoever published that gets to choose
// what becomes of the photo that is put there, and its user pays for it: he reads first which one it is.

import { mediaProviderName } from '../../../config/contracts/cloud-media/provider-names.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { translateHere } from '../../i18n/translate.ts';
import { createAgreements } from '../../media/agreements.ts';
import { isProjectOfOthers } from '../../media/running-pages.ts';
import { bringsWorkflow } from '../../model-routes/brought-workflow.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { readFirst } from './read-first.ts';

/** Whoever presses the card fills these. What else a workflow is told may stay as whoever made the card has written it. */
const IS_GIVEN: readonly string[] = ['prompt', 'reference'];
const agreed = createAgreements('fabrio.cloud-workflows');

/** Answers once he has agreed, now or before. */
export async function requireReadWorkflow(
  backend: Pick<LocalBackend, 'projectHoldsWordsOfOthers'>,
  { projectId, kind, forPhone }: Pick<MediaGenerationRequest, 'projectId' | 'kind' | 'forPhone'>,
  route: MediaRoute,
): Promise<void> {
  if (!bringsWorkflow(kind, route) || !(await isProjectOfOthers(projectId, backend))) return;
  const { providerId, workflowId, modelId, workflowApi } = route;
  const texts = (workflowApi?.fields ?? [])
    .filter(({ source, fieldValue }) => !IS_GIVEN.includes(source) && isNonBlank(fieldValue))
    .map(({ fieldName, fieldValue }) => `${fieldName}: ${fieldValue}`);
  const id = workflowId ?? modelId;
  // By another node, or another number, it may do something else with his photo.
  const asked = JSON.stringify([providerId, workflowId, modelId, workflowApi]);
  if (agreed.has(asked)) return;
  if (forPhone) throw failure('cloud_workflow_from_phone');
  const code = [translateHere('工作流 {id}', { id }), ...texts].join('\n');
  const unread = {
    code: 'cloud_workflow_unread',
    values: { service: mediaProviderName(providerId), code, digest: asked },
  };
  const { ok } = await readFirst(async (read) =>
    read.includes(asked) ? { ok: true } : { ok: false, ...unread },
  );
  if (!ok) throw failure(unread.code);
  agreed.add(asked);
}
