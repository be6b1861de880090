// Which model makes the pictures, films and sounds of the user: the one chosen for a kind, and the one used last.

import { type CloudWorkflowConfig, validateCloudWorkflow } from '../cloud-workflow/binding.ts';
import { isNonEmptyText, isObject, isTextUpTo, type JsonObject, textOf } from '../json-values.ts';

export interface MediaRoute {
  source: 'local' | 'cloud';
  providerId: string;
  modelId: string;
  productId?: string;
  workflowId?: string;
  deploymentId?: string;
  workflowApi?: CloudWorkflowConfig;
}

export type MediaRouteMap = Record<string, MediaRoute>;

export interface MediaRouteSettings {
  selection?: MediaRouteMap;
  lastUsed: MediaRouteMap;
}

/** What a change of the routes is announced as, among the news of the models' configuration. */
export const MEDIA_ROUTES_SOURCE = 'media-model-routes';

export const isMediaRouteNotice = (notice: unknown): boolean =>
  isObject(notice) && notice.source === MEDIA_ROUTES_SOURCE;

const TEXTS = ['providerId', 'modelId', 'productId', 'workflowId', 'deploymentId'] as const;
const MAX_TEXT = 4096;

const invalid = () => new Error('MEDIA_ROUTE_SETTINGS_INVALID');

/** Services take money for what they make; this machine, and ComfyUI, don't. */
export const isPaidRoute = (route: MediaRoute | undefined): boolean => route?.source === 'cloud';

/** Whoever makes it gets the words and pictures: Codex takes no money for each, and has them made far away, too. */
export const isFarRoute = (route: MediaRoute | undefined): boolean =>
  isPaidRoute(route) || route?.providerId === 'codex-cli-image';

/**
 * ComfyUI itself takes no money, but a node of a pack may call a service that does, with a key that its user has given it once. By the
 * workflow nobody can tell; those that come with the application have none. And of Codex his plan includes only so much.
 */
export const mayBePaidRoute = (route: MediaRoute | undefined): boolean =>
  isFarRoute(route) || textOf(route?.workflowId).startsWith('user:');

export const isSameModel = (one: Partial<MediaRoute> | undefined, other: Partial<MediaRoute>): boolean =>
  one?.source === other.source && one?.providerId === other.providerId && one?.modelId === other.modelId;

/** Nothing while it doesn't say where, by whom and with which model. */
export function completeMediaRoute(value: unknown): MediaRoute | undefined {
  if (!isObject(value) || !isSource(value.source)) return undefined;
  const isComplete = isNonEmptyText(value.providerId) && isNonEmptyText(value.modelId);
  return isComplete ? (value as unknown as MediaRoute) : undefined;
}

export function isMediaRouteMap(value: unknown, kinds: readonly string[]): value is MediaRouteMap {
  try {
    routeMap(value, kinds);
    return true;
  } catch {
    return false;
  }
}

/** What is stored of the routes; every one of them is checked. */
export function readMediaRouteSettings(stored: unknown, kinds: readonly string[]): MediaRouteSettings {
  if (stored === undefined) return { lastUsed: {} };
  if (!isObject(stored)) throw invalid();
  const { selection, lastUsed = {} } = stored;
  return {
    ...(selection !== undefined && { selection: routeMap(selection, kinds) }),
    lastUsed: routeMap(lastUsed, kinds),
  };
}

/** The same, with those routes only that this takes. */
export function mediaRoutesThat(
  takes: (route: MediaRoute, kind: string) => boolean,
  { selection, lastUsed }: MediaRouteSettings,
): MediaRouteSettings {
  const those = (routes: MediaRouteMap) =>
    Object.fromEntries(Object.entries(routes).filter(([kind, route]) => takes(route, kind)));
  return { ...(selection && { selection: those(selection) }), lastUsed: those(lastUsed) };
}

/** The routes that a write leaves. */
export function applyMediaRouteSettings(
  stored: unknown,
  change: JsonObject,
  kinds: readonly string[],
): MediaRouteSettings {
  const current = readMediaRouteSettings(stored, kinds);
  if (Object.hasOwn(change, 'mediaRouteSelection')) {
    const selection = routeMap(change.mediaRouteSelection, kinds);
    return change.initializeMediaRouteSelection && current.selection
      ? current
      : { selection, lastUsed: current.lastUsed };
  }
  const used = change.lastUsedMediaRoute;
  if (!isObject(used) || !kinds.includes(used.kind as string)) throw invalid();
  const kind = used.kind as string;
  return { ...current, lastUsed: { ...current.lastUsed, [kind]: routeOf(used.route, kind) } };
}

function routeMap(value: unknown, kinds: readonly string[]): MediaRouteMap {
  if (!isObject(value) || !Object.keys(value).every((kind) => kinds.includes(kind))) throw invalid();
  return Object.fromEntries(Object.entries(value).map(([kind, route]) => [kind, routeOf(route, kind)]));
}

function routeOf(value: unknown, kind: string): MediaRoute {
  if (!isObject(value) || !isSource(value.source)) throw invalid();
  const { source, providerId, modelId, workflowApi } = value;
  const texts = TEXTS.filter((name) => value[name] !== undefined);
  const isValid =
    isNonEmptyText(providerId) &&
    isNonEmptyText(modelId) &&
    texts.every((name) => isTextUpTo(value[name], MAX_TEXT)) &&
    (workflowApi === undefined || source === 'cloud');
  if (!isValid) throw invalid();
  return {
    source,
    ...Object.fromEntries(texts.map((name) => [name, value[name]])),
    ...(workflowApi !== undefined && { workflowApi: validateCloudWorkflow(workflowApi, providerId, kind) }),
  } as MediaRoute;
}

const isSource = (value: unknown): value is MediaRoute['source'] => value === 'local' || value === 'cloud';
