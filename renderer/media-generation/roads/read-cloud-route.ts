// Somebody presses a card that a service makes, as somebody else may have set it up. By a workflow that was never set up on this
// computer, whoever published that gets to choose what becomes of the photo that is put there. By a phone that no longer belongs here,
// whoever had it has chosen what its user pays for. He reads first what it is.

import { mediaProviderName } from '../../../config/contracts/cloud-media/provider-names.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { translateHere } from '../../i18n/translate.ts';
import { createAgreements } from '../../media/agreements.ts';
import { bringsWorkflow } from '../../model-routes/brought-workflow.ts';
import { leftPhoneOf } from '../../settings/left-phones.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { readFirst } from './read-first.ts';

type Pressed = Pick<MediaGenerationRequest, 'projectId' | 'kind' | 'node' | 'forPhone'>;

/** Whoever presses the card fills these. What else a workflow is told may stay as whoever made the card has written it. */
const IS_GIVEN: readonly string[] = ['prompt', 'reference'];
const agreed = createAgreements('fabrio.cloud-workflows');

/** Answers once he has agreed, now or before. */
export async function requireReadRoute(
  backend: Pick<LocalBackend, 'comfyConnectionRead'>,
  pressed: Pressed,
  route: MediaRoute,
): Promise<void> {
  const { providerId, workflowId, modelId, workflowApi } = route;
  // By another node, or another number, it may do something else with his photo.
  const workflow = JSON.stringify([providerId, workflowId, modelId, workflowApi]);
  if (bringsWorkflow(pressed.kind, route)) {
    const texts = (workflowApi?.fields ?? [])
      .filter(({ source, fieldValue }) => !IS_GIVEN.includes(source) && isNonBlank(fieldValue))
      .map(({ fieldName, fieldValue }) => `${fieldName}: ${fieldValue}`);
    const named = translateHere('工作流 {id}', { id: workflowId ?? modelId });
    return requireAgreed('cloud_workflow', workflow, [named, ...texts].join('\n'), pressed, route);
  }
  // He may choose another one later: the cards that were made by this one keep it.
  if (workflowApi && !agreed.has(workflow)) agreed.add(workflow);
  const leftAt = await leftPhoneOf(backend, [dataOf(pressed.node)]);
  if (leftAt === undefined) return;
  const chosen = JSON.stringify([pressed.projectId, leftAt, providerId, modelId]);
  await requireAgreed('cloud_card', chosen, modelId, pressed, route);
}

async function requireAgreed(
  what: 'cloud_workflow' | 'cloud_card',
  digest: string,
  code: string,
  { forPhone }: Pressed,
  { providerId }: MediaRoute,
): Promise<void> {
  if (agreed.has(digest)) return;
  if (forPhone) throw failure(`${what}_from_phone`);
  const unread = { code: `${what}_unread`, values: { service: mediaProviderName(providerId), code, digest } };
  const { ok } = await readFirst(async (read) =>
    read.includes(digest) ? { ok: true } : { ok: false, ...unread },
  );
  if (!ok) throw failure(unread.code);
  agreed.add(digest);
}
