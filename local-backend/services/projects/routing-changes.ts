// Which media routes and agent model a write to a canvas has changed, for those who show or use them.
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { CanvasRouting } from '../../repositories/manager/canvas-edits.ts';

export interface RoutingChange {
  kind: 'settings.media-route.changed' | 'settings.media-route.cleared' | 'settings.agent-model.changed';
  payload: JsonObject;
}

/**
 * The part of the routing that is compared and announced, already reduced to plain identifiers.
 */
interface SelectionSnapshot {
  mediaRoutes: ReadonlyMap<string, JsonObject>;
  agentProvider?: { id: unknown; model: unknown };
}

/**
 * Compares the two states and answers one entry for each difference, without sending anything
 * itself. With image routed before and only video after, the result is a change for video followed
 * by a clearing for image.
 */
export function routingChanges(before: CanvasRouting, after: CanvasRouting): RoutingChange[] {
  const [old, now] = [selectionSnapshot(before), selectionSnapshot(after)];
  const changes: RoutingChange[] = [];
  for (const [mediaKind, route] of now.mediaRoutes) {
    const former = old.mediaRoutes.get(mediaKind);
    // A route counts as the same when these three members are equal; a media kind that had no
    // route before is always announced.
    if (former && isSame(former, route, ['source', 'providerId', 'modelId'])) continue;
    changes.push({ kind: 'settings.media-route.changed', payload: { mediaKind, ...route } });
  }
  // The loop above sees only the routes that exist now, so those that vanished have to be found
  // from the old side.
  for (const mediaKind of old.mediaRoutes.keys()) {
    if (now.mediaRoutes.has(mediaKind)) continue;
    changes.push({ kind: 'settings.media-route.cleared', payload: { mediaKind } });
  }
  const { agentProvider } = now;
  // Announced when the agent provider is new or its id or model differs. One that was removed
  // gives no entry.
  if (agentProvider && !(old.agentProvider && isSame(old.agentProvider, agentProvider, ['id', 'model']))) {
    const payload = { providerId: agentProvider.id, modelId: agentProvider.model };
    changes.push({ kind: 'settings.agent-model.changed', payload });
  }
  return changes;
}

/** Only what names a route: keys, endpoints and credentials never leave the document. */
function selectionSnapshot({ mediaRoutes, agentProvider }: CanvasRouting): SelectionSnapshot {
  // Routing that is no object counts as having no routes, and a single malformed route is skipped,
  // so it looks the same as one that is missing.
  const routes = Object.entries(isObject(mediaRoutes) ? mediaRoutes : {}).flatMap(([mediaKind, route]) => {
    if (!isObject(route)) return [];
    const { source, providerId, modelId, workflowId, deploymentId } = route;
    return [[mediaKind, { source, providerId, modelId, workflowId, deploymentId }] as const];
  });
  return {
    mediaRoutes: new Map(routes),
    ...(isObject(agentProvider) && {
      agentProvider: { id: agentProvider.id, model: agentProvider.model },
    }),
  };
}

/**
 * Compares by strict equality, which suits identifiers; two objects with equal contents would
 * count as different.
 */
function isSame(left: object, right: object, members: readonly string[]): boolean {
  return members.every((member) => (left as JsonObject)[member] === (right as JsonObject)[member]);
}
