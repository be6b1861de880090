import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import { isSameText } from '../../config/contracts/json-values.ts';
import type { MediaRoute, MediaRouteSettings } from '../../config/contracts/models/media-routes.ts';
import { currentMediaModelRoutes } from '../settings/chosen-media-routes.ts';

/**
 * A workflow of a cloud service gets all that its card gives it, and anybody publishes such workflows there. One that isn't set up
 * here may have come along with the card.
 */
export function bringsWorkflow(
  kind: CloudMediaKind,
  { workflowApi, workflowId }: MediaRoute,
  settings?: Partial<MediaRouteSettings>,
): boolean {
  if (workflowApi === undefined) return false;
  const { selection, lastUsed } = settings ?? currentMediaModelRoutes() ?? {};
  return ![selection?.[kind], lastUsed?.[kind]].some(
    (own) => own?.workflowId === workflowId && isSameText(own?.workflowApi, workflowApi),
  );
}
