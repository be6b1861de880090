import { useEffect, useRef } from 'react';
import { equalJson, objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { useChosenMediaRoute } from '../../model-routes/catalog/use-model-catalog.ts';
import { currentMediaModelRoutes, mediaRouteChoicesStored } from '../../settings/chosen-media-routes.ts';
import { SETTINGS_CLOSED_EVENT } from '../../settings/open-model-settings.ts';

/**
 * Whoever goes from a card's menu of models to the settings, and chooses one there, wants it for this card as well. To be called
 * when he goes. What he chooses there another time is not for this card.
 */
export function useModelOfSettings(
  kind: string,
  offered: readonly { readonly id: string }[],
  onChoose: (modelId: string) => void,
): () => void {
  const chosen = useChosenMediaRoute(kind);
  const former = useRef<{ readonly route: MediaRoute | undefined }>(null);
  useEffect(() => {
    // A service that is new is known a moment after it was chosen.
    const isThere = offered.some(({ id }) => id === chosen?.modelId);
    if (!former.current || !chosen || !isThere || equalJson(chosen, former.current.route)) return;
    former.current = null;
    onChoose(chosen.modelId);
  });
  return () => {
    former.current = { route: chosen };
    const comeBack = async () => {
      await mediaRouteChoicesStored();
      const now = objectOf(currentMediaModelRoutes()?.selection)[kind];
      if (equalJson(now, former.current?.route)) former.current = null;
    };
    window.addEventListener(SETTINGS_CLOSED_EVENT, comeBack, { once: true });
  };
}
