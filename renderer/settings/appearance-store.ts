import { systemLanguage } from '../../config/contracts/messages/system-language.ts';
import {
  APPEARANCE_KEY,
  type AppearancePreferences,
  DEFAULT_APPEARANCE,
  readAppearancePreferences,
} from './appearance.ts';

export type AppearanceStore = {
  current: () => AppearancePreferences;
  change: (patch: Partial<AppearancePreferences>) => void;
  subscribe: (listener: () => void) => () => void;
};

/** The user's appearance choices, kept in the page's storage and followed by every window. */
export function createAppearanceStore(page: Window): AppearanceStore {
  // Until somebody chooses, the page speaks as the system does.
  const usual = { ...DEFAULT_APPEARANCE, language: systemLanguage(page.navigator.languages) };
  const read = () => readAppearancePreferences(usual, storageOf(page));
  let current = read();
  const listeners = new Set<() => void>();
  const adopt = (next: AppearancePreferences) => {
    current = next;
    for (const listener of listeners) listener();
  };
  const onStorage = (event: StorageEvent) => {
    if (event.key === APPEARANCE_KEY || event.key === null) adopt(read());
  };
  return Object.freeze({
    current: () => current,
    change(patch) {
      const next = { ...current, ...patch };
      try {
        storageOf(page)?.setItem(APPEARANCE_KEY, JSON.stringify(next));
      } catch {
        // A full or closed storage costs the next start its theme, not this one.
      }
      adopt(next);
    },
    subscribe(listener) {
      if (listeners.size === 0) page.addEventListener('storage', onStorage);
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
        if (listeners.size === 0) page.removeEventListener('storage', onStorage);
      };
    },
  });
}

/** Reading the property itself throws where storage is switched off. */
function storageOf(page: Window): Storage | undefined {
  try {
    return page.localStorage;
  } catch {
    return undefined;
  }
}
