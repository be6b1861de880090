/*
 * Joins the plug-in parts that the stage needs and hands them to the caller as one object. The
 * card host is passed on with one operation replaced, so that a card can open the editor of its
 * node. The editor host and the element for its buttons are returned separately, to be rendered in
 * different places, and are tied together by state in this hook. Beside that it keeps the plug-in
 * registry of the page in step with the open project.
 */
import { useEffect, useMemo, useState } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { openPluginNode } from '../../plugins/editor-host/open-plugin-node.ts';
import { PluginEditorHost } from '../../plugins/editor-host/plugin-editor-host.tsx';
import { pluginLifecycle, pluginRegistry } from '../../plugins/page-plugins.ts';
import { createPluginRegistrySync, PLUGINS_CHANGED } from '../../plugins/registry-sync.ts';
import { useActiveProject, useOpenCanvas } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import { usePluginEntries } from './use-plugin-entries.ts';

/** What plug-ins bring to the stage: menu entries, the way into their editors, and the editors themselves. */
export function useStagePlugins(workspace: Workspace, cardHost: CardHostOperations, isReady: boolean) {
  const { canvas, projectId, canvasId } = useOpenCanvas(workspace);
  const { setActivePluginDirty } = useActiveProject(workspace);
  const entries = usePluginEntries(canvas);
  // State and not a ref: setting the element renders again, and only so does the editor host
  // receive it. It is null until the span is mounted.
  const [chrome, setChrome] = useState<HTMLElement | null>(null);
  usePluginRegistry(projectId, isReady);
  const host = useMemo<CardHostOperations>(
    () => ({
      ...cardHost,
      // Stands after the spread, so it wins over an operation of the same name in the given host.
      onOpenPluginSurface: (nodeId) => openPluginNode({ projectId, canvasId }, nodeId),
    }),
    [cardHost, projectId, canvasId],
  );
  // The caller has to render both chrome and editors; without the span the editor host gets no
  // element for its buttons.
  return {
    entries,
    cardHost: host,
    /** Where the buttons of an open editor stand. */
    chrome: <span className="stage-header-editor" ref={setChrome} />,
    editors: (
      <PluginEditorHost
        open={workspace.open}
        projectId={projectId}
        canvasId={canvasId}
        isReady={isReady}
        chrome={chrome}
        onDirtyChange={setActivePluginDirty}
      />
    ),
  };
}

function usePluginRegistry(projectId: string, isReady: boolean): void {
  // One sync for the life of the component; a change of project only alters what refresh is called
  // with.
  const [sync] = useState(() =>
    createPluginRegistrySync({
      registry: pluginRegistry,
      lifecycle: pluginLifecycle,
      backend: getLocalBackend(),
    }),
  );
  useEffect(() => {
    // Nothing is fetched or listened to before the stage is ready; when it becomes so, the effect
    // runs again and refreshes at once.
    if (!isReady) return;
    const refresh = () => void sync.refresh(projectId);
    refresh();
    window.addEventListener(PLUGINS_CHANGED, refresh);
    // Others may switch one on or off.
    const unsubscribe = getLocalBackend().onProjectChanged(({ kind }) => {
      // Other kinds of project events say nothing about plug-ins.
      if (kind === 'plugin') refresh();
    }, projectId);
    // Both listeners hold the old projectId, so both must go before the effect runs for another
    // project.
    return () => {
      window.removeEventListener(PLUGINS_CHANGED, refresh);
      unsubscribe();
    };
  }, [sync, projectId, isReady]);
}
