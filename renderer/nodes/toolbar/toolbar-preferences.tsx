/*
 * Feeds the saved toolbar pins to the cards below through a context, together with a `save` that
 * writes one owner's entry back to the settings store.
 */
import { type ReactNode, useMemo, useState, useSyncExternalStore } from 'react';
import { NodeToolbarPreferencesContext } from '../../canvas-view/cards/node-toolbar-scope.ts';
import type { MediaToolbarPreferences } from '../../settings/application-settings.ts';
import { createSettingsStore } from '../../settings/settings-store.ts';

/**
 * One shared object for absent settings: `useSyncExternalStore` compares snapshots by identity,
 * and a fresh `{}` would count as a change.
 */
const NONE: MediaToolbarPreferences = {};

/** Which tools the user has pinned to the toolbars of the cards below. */
export function ToolbarPreferences({ children }: { children: ReactNode }) {
  // The initializer runs once per mount, so the subscription keeps to one store.
  const [store] = useState(() =>
    createSettingsStore(window, ({ mediaToolbarPreferences = NONE }) => mediaToolbarPreferences),
  );
  const preferences = useSyncExternalStore(store.subscribe, store.current);
  const value = useMemo(
    () => ({
      preferences,
      // Reads the store at the time of the call, so entries of other owners are carried over as
      // they then stand.
      save: (owner: string, pinned: string[], showNames: boolean) =>
        store.change({ mediaToolbarPreferences: { ...store.current(), [owner]: { pinned, showNames } } }),
    }),
    [store, preferences],
  );
  return <NodeToolbarPreferencesContext value={value}>{children}</NodeToolbarPreferencesContext>;
}
