// Who may answer and who does, wherever a message is written: it follows the settings while it is shown.
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import type { ChosenProvider } from '../agent/turns/agent-transport.ts';
import { askAnew } from '../backend/asked-anew.ts';
import { readSharedAgentProviderSettings } from '../settings/agent-provider-settings.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../settings/model-catalog-event.ts';
import { createSettingsStore } from '../settings/settings-store.ts';
import { chosenModel, type OfferedModel, offeredModels } from './provider-choice.ts';

/**
 * One shared array, so the list stays the same object between renders while nothing is known.
 */
const NONE: readonly OfferedModel[] = [];

export function useChosenProvider() {
  const offered = useOfferedModels();
  // Made once for each mount. A new store in each render would have useSyncExternalStore subscribe
  // anew every time.
  const [choice] = useState(() =>
    createSettingsStore(window, ({ agentProvider = '', cloudLlmModel = '' }) => ({
      provider: agentProvider,
      model: cloudLlmModel,
    })),
  );
  // React compares what `current` returns by identity, so it has to hand back the same object
  // until a setting changes.
  const wanted = useSyncExternalStore(choice.subscribe, choice.current);
  const choose = useCallback(
    ({ provider, model }: ChosenProvider) => choice.change({ agentProvider: provider, cloudLlmModel: model }),
    [choice],
  );
  return {
    offered: offered ?? NONE,
    /** Before that nobody can say that there is no model. */
    isKnown: offered !== undefined,
    chosen: chosenModel(offered ?? NONE, wanted),
    choose,
  };
}

/**
 * Undefined until the first result is taken, which useChosenProvider reports as not yet known; an
 * empty list means that nothing is offered.
 */
function useOfferedModels(): readonly OfferedModel[] | undefined {
  const [offered, setOffered] = useState<readonly OfferedModel[]>();
  useEffect(
    () =>
      askAnew({
        event: MODEL_CATALOG_CHANGED_EVENT,
        // A failed read resolves to undefined instead of rejecting, so `take` has to cope with
        // settings that are undefined.
        ask: () => readSharedAgentProviderSettings(false).catch(() => undefined),
        take: (settings) => setOffered(offeredModels(settings)),
      }),
    [],
  );
  return offered;
}
