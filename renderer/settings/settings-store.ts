import { equalJson } from '../../config/contracts/json-values.ts';
import type { ApplicationSettings } from './application-settings.ts';
import { subscribeMediaModelRoutes } from './chosen-media-routes.ts';
import { readApplicationSettings, writeApplicationSettings } from './stored-settings.ts';

export interface SettingsStore<Chosen> {
  current(): Chosen;
  change(patch: Partial<ApplicationSettings>): void;
  subscribe(listener: () => void): () => void;
}

/** A part of what this installation has chosen, which every window follows. For as long as the page lives. */
export function createSettingsStore<Chosen>(
  page: Window,
  choose: (settings: ApplicationSettings) => Chosen,
): SettingsStore<Chosen> {
  const listeners = new Set<() => void>();
  const read = (): Chosen => {
    try {
      return choose(readApplicationSettings({}));
    } catch {
      // Without storage the usual ones hold.
      return choose({});
    }
  };
  let current = read();
  const adopt = () => {
    const chosen = read();
    // Much else is stored beside it, and who follows it may begin anew.
    if (equalJson(chosen, current)) return;
    current = chosen;
    for (const listener of listeners) listener();
  };
  page.addEventListener('storage', adopt);
  // The chosen models are kept elsewhere, and come later than the page.
  subscribeMediaModelRoutes(adopt);
  return Object.freeze<SettingsStore<Chosen>>({
    current: () => current,
    change(patch) {
      writeApplicationSettings({}, undefined, patch);
      adopt();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}
