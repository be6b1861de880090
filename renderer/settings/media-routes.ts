import { isPlainObject } from '../../config/contracts/values/plain-json.ts';

export type MediaRoute = {
  source: 'local' | 'cloud';
  providerId: string;
  modelId: string;
  workflowId?: string;
  deploymentId?: string;
};

/** The model that each kind of media is made with. */
export type MediaRoutes = Partial<Record<string, MediaRoute>>;

/** Who keeps the routes now. */
export type MediaRoutesAuthority = {
  selection: () => MediaRoutes | undefined;
  /** Takes routes over from an older place; true when they are stored. */
  migrate: (routes: MediaRoutes) => Promise<boolean>;
};

export function isMediaRoutes(value: unknown, kinds: readonly string[]): value is MediaRoutes {
  return (
    isPlainObject(value) &&
    Object.entries(value).every(
      ([kind, route]) => kinds.includes(kind) && (route === undefined || isMediaRoute(route)),
    )
  );
}

function isMediaRoute(value: unknown): boolean {
  if (!isPlainObject(value)) return false;
  const { source, providerId, modelId, workflowId, deploymentId } = value;
  return (
    (source === 'local' || source === 'cloud') &&
    [providerId, modelId].every((id) => typeof id === 'string') &&
    [workflowId, deploymentId].every((id) => id === undefined || typeof id === 'string')
  );
}
