// Which model makes each kind of media: what can't be chosen, and what follows from a choice.

import {
  type MediaProvider,
  mediaProviderCatalog,
  mediaProviderIn,
  producing,
} from '../../config/contracts/cloud-media/provider-catalog.ts';
import { KNOWN_EVERYWHERE } from '../../config/contracts/cloud-media/provider-names.ts';
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import { validateCloudWorkflow } from '../../config/contracts/cloud-workflow/binding.ts';
import { listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { MediaRoute, MediaRouteMap } from '../../config/contracts/models/media-routes.ts';
import mediaKinds from '../../config/media-kinds.json' with { type: 'json' };
import { languageHere } from '../i18n/translate.ts';
import type { GenerationModelOption } from '../media-actions/generation-model-option.ts';
import { mediaRouteFromOption } from './media-routes.ts';

/**
 * Names just the part of the settings that matters here, so that larger drafts fit and keep their
 * own type.
 */
interface RoutedSettings {
  mediaRoutes?: MediaRouteMap;
}

/**
 * Providers whose models are found on this machine. A model id that isn't blank is enough for
 * them, as no catalogue could list them all.
 */
const DISCOVERED = ['comfyui', 'local-adapter'];
const NATIVE_IMAGE = 'codex-cli-image';
const isBlank = (text: string | undefined) => !text?.trim();

/** Every problem as the kind of media, a colon and a code. */
export function validateMediaRoutes({ mediaRoutes = {} }: RoutedSettings): string[] {
  // Problems come in the order of the kinds in the JSON file. A kind without a route is no
  // problem.
  return mediaKinds.media.flatMap((kind) => {
    const route = mediaRoutes[kind];
    return route ? routeProblems(route, kind).map((code) => `${kind}:${code}`) : [];
  });
}

function routeProblems(route: MediaRoute, kind: string): string[] {
  const { source, providerId, workflowId, deploymentId, workflowApi } = route;
  // Trimmed for the checks alone; the route keeps its text as it was.
  const modelId = route.modelId.trim();
  const isDiscovered = source === 'local' && DISCOVERED.includes(providerId) && modelId !== '';
  const lacksWorkflow = modelId.startsWith('workflow:') && isBlank(workflowId);
  const provider = mediaProviderIn(providerId);
  // Outside the catalogue there is nothing more to compare with, so at most one code comes back:
  // `nobody` gives `unknown_provider`, and ComfyUI with `workflow:mine` but no `workflowId` gives
  // `workflow_required`.
  if (!provider) {
    if (!isDiscovered) return ['unknown_provider'];
    return lacksWorkflow ? ['workflow_required'] : [];
  }
  const isNative = providerId === NATIVE_IMAGE;
  // May be undefined without harm: a cloud model that the catalogue doesn't list, such as
  // `painter-of-mine`, draws no code for that.
  const model = provider.models.find(({ id }) => id === modelId);
  const needsWorkflow = model?.status === 'workflow-required' && isBlank(workflowId);
  // All are evaluated, so a route can bring several codes, in this order. The native image tool
  // may also be named with the source `cloud`, hence the exception in the first check. The third
  // concerns local routes alone, where an unlisted model can't be explained by discovery.
  const checks: [boolean, string][] = [
    [provider.source !== source && !(isNative && source === 'cloud'), 'source_provider_conflict'],
    [isNative && kind !== 'image', 'model_kind_conflict'],
    [!model && source === 'local' && !isDiscovered && !isNative, 'model_kind_conflict'],
    [model !== undefined && !model.kinds.some((each) => each === kind), 'model_kind_conflict'],
    [model?.status === 'blocked', 'model_blocked'],
    [provider.namesOwnModels === true && modelId === '', 'model_required'],
    [providerId === 'volcengine-ark' && isBlank(deploymentId), 'deployment_required'],
    [needsWorkflow || (isDiscovered && !model && lacksWorkflow), 'workflow_required'],
    [workflowApi !== undefined && !isValidWorkflow(route, kind), 'workflow_configuration_invalid'],
  ];
  return checks.filter(([fails]) => fails).map(([, code]) => code);
}

function isValidWorkflow({ workflowApi, providerId }: MediaRoute, kind: string): boolean {
  try {
    // A validator that throws and one that returns nothing both count as invalid; the reason is
    // not passed on.
    return Boolean(validateCloudWorkflow(workflowApi, providerId, kind));
  } catch {
    return false;
  }
}

/** The choices of before there were routes. */
export function deriveLegacyMediaRoutes<Draft extends RoutedSettings>(draft: Draft): Draft {
  // A single route is enough to leave the older choices unread; the two are not merged.
  if (Object.keys(draft.mediaRoutes ?? {}).length > 0) return draft;
  const { mode, selectedMediaModels } = draft as Record<string, unknown>;
  // Any other mode, or none, counts as cloud.
  const isLocal = mode === 'local';
  const routes = ['image', 'video', 'audio'].flatMap((kind) => {
    // Of several selected models the first becomes the route. With `{ video: ['film-1'] }`, image
    // and audio end up with an empty id and get no route.
    const modelId = textOf(listOf(objectOf(selectedMediaModels)[kind])[0]);
    const route: MediaRoute = {
      source: isLocal ? 'local' : 'cloud',
      providerId: isLocal ? 'comfyui' : 'orvex-api',
      modelId,
    };
    return modelId ? [[kind, route] as const] : [];
  });
  return { ...draft, mediaRoutes: Object.fromEntries(routes) };
}

/** The models of this machine that make media of a kind. */
export const localOffers = (
  options: readonly GenerationModelOption[],
  kind: string,
): readonly GenerationModelOption[] =>
  options.filter(({ origin, category }) => origin === 'local' && category === kind);

/** Those that its reader is likely to know come first. */
export function cloudProvidersFor(kind: string, language = languageHere()): readonly MediaProvider[] {
  // A service that makes nothing of this kind would leave the user with an empty list of models.
  const providers = mediaProviderCatalog.filter(
    (provider) => provider.source === 'cloud' && producing(provider, kind).length > 0,
  );
  if (language === 'zh') return providers;
  // Follows the order of KNOWN_EVERYWHERE; the empty array drops the ids that don't serve this
  // kind.
  const known = KNOWN_EVERYWHERE.flatMap((id) => providers.find((provider) => provider.id === id) ?? []);
  // The set keeps the first place of a provider, and works because both lists hold the same
  // objects. Known B before A, B, C gives B, A, C.
  return [...new Set([...known, ...providers])];
}

/** The first offer of a source, and of a provider when one is named; none when there is none. */
export function firstRoute(
  source: MediaRoute['source'],
  kind: CloudMediaKind,
  options: readonly GenerationModelOption[],
  providerId?: string,
): MediaRoute | undefined {
  const isMeant = (id: string) => providerId === undefined || id === providerId;
  if (source === 'local') {
    // With options from buildGenerationModelOptions, those that can run come first, so this finds
    // one of them if there is one.
    const offer = localOffers(options, kind).find((option) => isMeant(option.providerId));
    return offer && mediaRouteFromOption(offer);
  }
  // Takes the first fitting model of a provider, with neither deployment nor workflow.
  // `volcengine-ark` therefore has a problem and is passed over for a later service, but is still
  // returned if nothing better is found.
  const routes = cloudProvidersFor(kind)
    .filter(({ id }) => isMeant(id))
    .flatMap((provider): MediaRoute[] =>
      producing(provider, kind)
        .slice(0, 1)
        .map(({ id }) => ({ source, providerId: provider.id, modelId: id })),
    );
  // Who has just begun has a key at most.
  return routes.find((route) => routeProblems(route, kind).length === 0) ?? routes[0];
}
