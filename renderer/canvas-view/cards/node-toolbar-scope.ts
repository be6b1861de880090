import { createContext, useContext } from 'react';
import type { MediaToolbarPreferences } from '../../settings/application-settings.ts';

/** Present inside a node's toolbar. */
export const NodeToolbarContext = createContext<{ nodeId: string } | null>(null);

export type NodeToolbarPreferences = {
  /** By the media kind of the node. */
  preferences: MediaToolbarPreferences;
  save: (owner: string, pinned: string[], showNames: boolean) => void;
};
export const NodeToolbarPreferencesContext = createContext<NodeToolbarPreferences | null>(null);

/** What the place of a toolbar says to it; set by the views that place toolbars. */
export const NodeToolbarScopeContexts = {
  /** The toolbar sits in a dock, and shows its tools with their names. */
  docked: createContext(false),
  /** The dock also has room for the actions of an empty node. */
  dockedEmptyActions: createContext(false),
  /** Where a composer shows its choice of models; in place where there is none. */
  modelPicker: createContext<Element | null>(null),
  /** The default deletion of the toolbar's node. */
  nodeActions: createContext<{ onDelete?: () => void; disabled?: boolean } | null>(null),
  /** Where the toolbar draws its dialogs. */
  portalRoot: createContext<Element | null>(null),
  /** The node panel that the toolbar's popups belong to. */
  panelOwner: createContext<string | null>(null),
};

export function useNodeToolbarToolPreference(
  owner: string,
  defaultPinned: readonly string[],
  defaultShowNames: boolean,
): { pinned: readonly string[]; showNames: boolean } {
  const stored = useContext(NodeToolbarPreferencesContext)?.preferences[owner];
  return {
    pinned: stored?.pinned ?? defaultPinned,
    showNames: stored?.showNames ?? defaultShowNames,
  };
}
