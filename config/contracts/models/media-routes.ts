// Which model makes the pictures, films and sounds of the user: the one chosen for a kind, and the one used last.

import { type CloudWorkflowConfig, validateCloudWorkflow } from '../cloud-workflow/binding.ts';
import { isNonEmptyText, isObject, isTextUpTo, type JsonObject } from '../json-values.ts';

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

const TEXTS = ['providerId', 'modelId', 'productId', 'workflowId', 'deploymentId'] as const;
const MAX_TEXT = 4096;

const invalid = () => new Error('MEDIA_ROUTE_SETTINGS_INVALID');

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
  if (!isObject(value) || (value.source !== 'local' && value.source !== 'cloud')) throw invalid();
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
