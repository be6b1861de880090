// The strip of file previews: which are open, and which one shows.
import type { ResourceTab } from '../../media/resources/resource-preview-tab.ts';

export interface ResourceTabs {
  tabs: readonly ResourceTab[];
  activeId: string | null;
}

export const NO_RESOURCE_TABS: ResourceTabs = { tabs: [], activeId: null };

/** An open resource is shown anew in its place. */
export function openResourceTab({ tabs }: ResourceTabs, tab: ResourceTab): ResourceTabs {
  const isOpen = tabs.some(({ id }) => id === tab.id);
  return {
    tabs: isOpen ? tabs.map((open) => (open.id === tab.id ? tab : open)) : [...tabs, tab],
    activeId: tab.id,
  };
}

/** The next tab takes the place of a closed one, at the end the one before. */
export function closeResourceTab({ tabs, activeId }: ResourceTabs, id: string): ResourceTabs {
  const at = tabs.findIndex((tab) => tab.id === id);
  if (at < 0) return { tabs, activeId };
  const left = tabs.toSpliced(at, 1);
  return { tabs: left, activeId: activeId === id ? ((left[at] ?? left.at(-1))?.id ?? null) : activeId };
}
