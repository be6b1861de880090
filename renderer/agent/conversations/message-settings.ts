// What a message is sent with, also when it has to wait: the settings of the moment in which it was written.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaRouteMap } from '../../../config/contracts/models/media-routes.ts';
import { currentMediaModelRoutes } from '../../settings/chosen-media-routes.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { requestedMediaMethod } from '../intent/route-decision.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';

const ONLY_A_DEFAULT =
  '以下仅是已保存的默认模型设置，不代表本次请求要求生成，也不覆盖用户在本次原话或注释中明确指定的型号。先理解完整请求，再决定是否需要调用工具。';

export function settingsNow({ provider, model }: ChosenProvider): JsonObject {
  const { lastUsed, selection } = currentMediaModelRoutes() ?? {};
  const mediaRoutes = Object.entries({ ...lastUsed, ...selection }).map(
    // A workflow is found again by its id.
    ([kind, { workflowApi: _, ...route }]) => [kind, route] as const,
  );
  return {
    ...readApplicationSettings({}),
    agentProvider: provider,
    cloudLlmModel: model,
    mediaRoutes: Object.fromEntries(mediaRoutes),
  };
}

/** Which model the user has chosen for what he asks for, so that nobody asks him again. */
export function chosenMediaNote(text: string, settings: JsonObject = settingsNow({ provider: '' })): string {
  const [kind] = requestedMediaMethod(text)?.split('.') ?? [];
  const routes = (settings.mediaRoutes ?? {}) as MediaRouteMap;
  const route = kind === 'image' || kind === 'video' || kind === 'audio' ? routes[kind] : undefined;
  if (!route) return '';
  const { modelId, source, providerId, workflowId } = route;
  const workflow = workflowId ? `；workflow=${workflowId}` : '';
  return `[生成模型路由]\n${ONLY_A_DEFAULT}\n${kind}：${modelId}；执行=${source}/${providerId}${workflow}`;
}
