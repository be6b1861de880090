// What a message is sent with, also when it has to wait: the settings of the moment in which it was written.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaRouteMap } from '../../../config/contracts/models/media-routes.ts';
import { createMediaRouteNotes } from '../../model-routes/agent-route-notes.ts';
import { currentMediaModelRoutes } from '../../settings/chosen-media-routes.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { requestedMediaMethod } from '../intent/route-decision.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';

const { mediaRouteNoteForPrompt } = createMediaRouteNotes((text) => {
  const [kind] = requestedMediaMethod(text)?.split('.') ?? [];
  return kind === 'image' || kind === 'video' || kind === 'audio' ? kind : undefined;
});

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
  const { selectedMediaModels, mediaRoutes } = settings;
  return mediaRouteNoteForPrompt(text, selectedMediaModels, mediaRoutes as MediaRouteMap, 'preference');
}
