import { useEffect, useState } from 'react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../../settings/model-catalog-event.ts';
import { type OfferedTools, offeredImageTools, TOOLS_AT_ONCE } from './offered-tools.ts';

/** Asked anew when models come or go, or the node chooses another one. */
export function useOfferedTools(node: CanvasNode): OfferedTools {
  const { editing } = useCanvasCards();
  const [offered, setOffered] = useState(TOOLS_AT_ONCE);
  const { mediaRoute, mediaProductSelection, imageActionProducts } = dataOf(node);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only these decide about the model
  useEffect(() => {
    let isWanted = true;
    const find = () => {
      const route = resolveNodeMediaRoute(node, objectOf(editing.getDocument().settings), 'image');
      offeredImageTools(getLocalBackend(), route, dataOf(node)).then(
        (found) => isWanted && setOffered(found),
        (reason) => console.warn('[image tools] the models could not be read', reason),
      );
    };
    find();
    window.addEventListener(MODEL_CATALOG_CHANGED_EVENT, find);
    return () => {
      isWanted = false;
      window.removeEventListener(MODEL_CATALOG_CHANGED_EVENT, find);
    };
  }, [editing, mediaRoute, mediaProductSelection, imageActionProducts]);
  return offered;
}
