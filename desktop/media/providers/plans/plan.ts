// Finds who plans a request: the cloud workflows, the table's protocols, or one of the providers with a way of their own.
import type {
  CloudMediaInput,
  CloudMediaRoute,
  MediaProviderTaskQuery,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import { planAsyncMediaStatus } from '../protocol-tasks.ts';
import type { MediaProviderProfile } from '../provider-settings.ts';
import { type MediaProviderRequestPlan, required, taskName } from '../request-plan.ts';
import { planCloudWorkflowRequest, planCloudWorkflowStatus } from '../workflow-requests.ts';
import { planDirectRequest, planDirectStatus } from './direct-plans.ts';
import { isGptImageModel, planGptImageRequest } from './gpt-image.ts';
import { planAsyncMediaRequest } from './protocol-plan.ts';

export function planMediaProviderRequest(
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
): MediaProviderRequestPlan {
  const { providerId, baseUrl, apiKey } = profile;
  const unsupported = () => new Error('media_provider_route_unsupported');
  // Workflows are settled before the checks on key, address and model below, which therefore don't
  // apply to them.
  if (providerId === 'liblib' || route.workflowApi) {
    const plan = planCloudWorkflowRequest(profile, route, input);
    if (!plan) throw unsupported();
    return plan;
  }
  required(providerId, 'provider');
  required(apiKey, 'credential');
  required(baseUrl, 'base_url');
  const model = required(route.modelId, 'model');
  required(route.kind, 'kind');
  // The table comes before the providers' own ways. Undefined means it has nothing for this
  // provider and the search goes on; an error from it ends the search.
  const declared = planAsyncMediaRequest(profile, route, input);
  if (declared) return declared;
  const mayBeOther = providerId === 'openai-compatible' || providerId === 'custom';
  // For the two open-ended providers the model name decides, and other models go on to the direct
  // plans. With 'openai-image' each model comes here, and planGptImageRequest refuses those it
  // doesn't know.
  if (providerId === 'openai-image' || (mayBeOther && isGptImageModel(model))) {
    if (route.kind !== 'image') throw unsupported();
    return planGptImageRequest({ baseUrl, apiKey, model, input });
  }
  const direct = planDirectRequest(profile, route, input);
  if (!direct) throw unsupported();
  return direct;
}

export function planMediaProviderStatusRequest(
  profile: MediaProviderProfile,
  task: MediaProviderTaskQuery,
): MediaProviderRequestPlan {
  // As with requests, a workflow's status is settled before the profile is checked.
  const workflow = planCloudWorkflowStatus(profile, task);
  if (workflow) return workflow;
  required(profile.providerId, 'provider');
  required(profile.baseUrl, 'base_url');
  required(profile.apiKey, 'credential');
  taskName(task.taskId);
  // The direct way is tried only when the table gives nothing; an error from the table is passed
  // on.
  const plan = planAsyncMediaStatus(profile, task) ?? planDirectStatus(profile, task);
  if (!plan) throw new Error('media_provider_status_unsupported');
  return plan;
}
