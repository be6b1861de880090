import { useEffect, useState } from 'react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { askedAnew } from '../../../backend/asked-anew.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../../settings/model-catalog-event.ts';
import { type OfferedTools, offeredImageTools, toolsAtOnce } from './offered-tools.ts';

/** What was found last, so that the tools of the next picture stand in their places at once. */
const lastFound = new WeakMap<object, OfferedTools>();

/** Asked anew when models come or go, or the node chooses another one. */
export function useOfferedTools(node: CanvasNode): { offered: OfferedTools; isReading: boolean } {
  const { editing } = useCanvasCards();
  const [found, setFound] = useState(() => lastFound.get(editing));
  const { mediaRoute, mediaProductSelection, imageActionProducts } = dataOf(node);
  const routeOf = () => resolveNodeMediaRoute(node, objectOf(editing.getDocument().settings), 'image');
  // biome-ignore lint/correctness/useExhaustiveDependencies: only these decide about the model
  useEffect(() => {
    const find = async () => {
      try {
        const offered = await offeredImageTools(getLocalBackend(), routeOf(), dataOf(node));
        lastFound.set(editing, offered);
        return offered;
      } catch (reason) {
        console.warn('[image tools] the models could not be read', reason);
        return undefined;
      }
    };
    const question = askedAnew(find, (offered) => offered && setFound(offered));
    question.ask();
    window.addEventListener(MODEL_CATALOG_CHANGED_EVENT, question.ask);
    return () => {
      question.end();
      window.removeEventListener(MODEL_CATALOG_CHANGED_EVENT, question.ask);
    };
  }, [editing, mediaRoute, mediaProductSelection, imageActionProducts]);
  return { offered: found ?? toolsAtOnce(routeOf()), isReading: found === undefined };
}
