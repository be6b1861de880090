/*
 * Holds the open resource previews of one project and draws them as a strip of tabs above the
 * chosen preview. The hook listens on the window for open requests, has `describe` make a tab of
 * each and leaves adding and closing to the functions on the tab state. The component keeps no
 * state of its own: it gets the tabs and the active id as props and reports clicks back through
 * callbacks.
 */
import { AudioLines, Box, File, FileText, Film, Image, type LucideIcon, X } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { RESOURCE_PREVIEW_OPEN_EVENT } from '../../media/resources/resource-preview-request.ts';
import type { ResourceTab } from '../../media/resources/resource-preview-tab.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import './resource-preview-tabs.css';
import { closeResourceTab, NO_RESOURCE_TABS, openResourceTab, type ResourceTabs } from './resource-tabs.ts';

/**
 * Kinds without an entry here get the plain file icon.
 */
const ICONS: Partial<Record<ResourceTab['kind'], LucideIcon>> = {
  image: Image,
  video: Film,
  audio: AudioLines,
  model: Box,
  markdown: FileText,
  text: FileText,
};

/** The previews of one project. `describe` turns what was asked for into a tab. */
export function useResourcePreviewTabs(
  projectId: string,
  describe: (request: { href: string; projectId: string }) => ResourceTab,
) {
  const [state, setState] = useState<ResourceTabs & { projectId: string }>({
    ...NO_RESOURCE_TABS,
    projectId,
  });
  let current = state;
  // State of another project is replaced during the render, not in an effect, so the old tabs are
  // never returned under the new project: this pass already answers from `current`.
  if (state.projectId !== projectId) {
    current = { ...NO_RESOURCE_TABS, projectId };
    setState(current);
  }
  useEffect(() => {
    const onOpen = (event: Event) => {
      const { detail } = event as CustomEvent;
      if (!detail?.href) return;
      // The hook's project stands last in the spread and so wins over one named in the request.
      const tab = describe({ ...detail, projectId });
      setState((before) => ({ projectId, ...openResourceTab(before, tab) }));
    };
    // The listener is renewed whenever `describe` changes, so callers do well to pass a stable
    // function.
    window.addEventListener(RESOURCE_PREVIEW_OPEN_EVENT, onOpen);
    return () => window.removeEventListener(RESOURCE_PREVIEW_OPEN_EVENT, onOpen);
  }, [projectId, describe]);
  const setActiveId = useCallback((activeId: string) => setState((before) => ({ ...before, activeId })), []);
  const closeTab = useCallback(
    (id: string) => setState((before) => ({ ...before, ...closeResourceTab(before, id) })),
    [],
  );
  // Read from `current`, since `state` may still belong to the project before.
  return { tabs: current.tabs, activeId: current.activeId, setActiveId, closeTab };
}

export const ResourceTabIcon = ({ kind }: { kind: ResourceTab['kind'] }) => (
  <Icon icon={ICONS[kind] ?? File} size="menu" />
);

export interface ResourcePreviewTabsProps {
  tabs: readonly ResourceTab[];
  activeId: string | null;
  onSelect: (id: string) => void;
  onClose: (id: string) => void;
  /** Draws the content of the tab that shows. */
  renderPreview: (tab: ResourceTab) => ReactNode;
  className?: string;
  /** At the end of the strip: brings a hidden chat back. */
  chatRestoreControl?: ReactNode;
}

export function ResourcePreviewTabs(props: ResourcePreviewTabsProps) {
  const { tabs, activeId, onSelect, onClose, renderPreview, className = '', chatRestoreControl } = props;
  const t = useTranslate();
  // An active id that matches no tab falls back to the last one: with tabs a, b and c, 'b' shows
  // b, while null shows c. Without tabs nothing is drawn, the chat control included.
  const shown = tabs.find(({ id }) => id === activeId) ?? tabs.at(-1);
  if (!shown) return null;
  // The selected mark follows `shown`, not `activeId`, so strip and body agree also after the
  // fallback. The body is keyed by tab id: choosing another tab mounts its preview afresh, and no
  // local state passes from one resource to the next.
  return (
    <section className={`resource-preview ${className}`} aria-label={t('文件分页')}>
      <header>
        <div role="tablist" aria-label={t('预览分页')}>
          {tabs.map(({ id, kind, label }) => (
            <span key={id} className="resource-preview-tab" data-selected={id === shown.id || undefined}>
              <button type="button" role="tab" aria-selected={id === shown.id} onClick={() => onSelect(id)}>
                <ResourceTabIcon kind={kind} />
                {label}
              </button>
              <button type="button" aria-label={`${t('关闭')} ${label}`} onClick={() => onClose(id)}>
                <Icon icon={X} size="menu" />
              </button>
            </span>
          ))}
        </div>
        {chatRestoreControl}
      </header>
      <div key={shown.id} className="resource-preview-body">
        {renderPreview(shown)}
      </div>
    </section>
  );
}
