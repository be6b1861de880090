import { useEffect, useMemo, useState } from 'react';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { askAnew } from '../../../backend/asked-anew.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../../settings/model-catalog-event.ts';
import { useNodeModels } from '../../composer/use-node-models.ts';
import { type OfferedTools, offeredImageTools, toolsAtOnce, withOtherModels } from './offered-tools.ts';

/** What was found last, so that the tools of the next picture stand in their places at once. */
const lastFound = new WeakMap<object, OfferedTools>();

/** Asked anew when models come or go, or the node gets another one: its own, or that which was used last. */
export function useOfferedTools(node: ProjectedNode): { offered: OfferedTools; isReading: boolean } {
  const { editing } = useCanvasCards();
  const [found, setFound] = useState(() => lastFound.get(editing));
  const { mediaRoute, mediaProductSelection, imageActionProducts } = dataOf(node);
  const { mediaModelId, mediaModelOptions } = useNodeModels(node, 'image');
  const routeOf = () => resolveNodeMediaRoute(node, objectOf(editing.getDocument().settings), 'image');
  // biome-ignore lint/correctness/useExhaustiveDependencies: only these decide about the model
  useEffect(
    () =>
      askAnew({
        event: MODEL_CATALOG_CHANGED_EVENT,
        async ask() {
          const offered = await offeredImageTools(getLocalBackend(), routeOf(), dataOf(node));
          lastFound.set(editing, offered);
          return offered;
        },
        take: setFound,
      }),
    [editing, mediaModelId, mediaRoute, mediaProductSelection, imageActionProducts],
  );
  const offered = useMemo(
    () => found && withOtherModels(found, mediaModelOptions),
    [found, mediaModelOptions],
  );
  return { offered: offered ?? toolsAtOnce(routeOf()), isReading: found === undefined };
}
