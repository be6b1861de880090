// The parts of the canvas store that a window's root mounts: thin bindings, the work is done in the modules.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useCanvasStore } from '../canvas-view/use-canvas-store.ts';
import { wakeInferenceTasks } from '../media-generation/operations/inference-tasks.ts';
import type { CanvasStore } from '../model/canvas-store.ts';
import { createComfyRuntimeWarmup } from '../model/project/comfy-runtime-warmup.ts';
import { followProjectEvents } from '../model/project/project-events.ts';
import { createProjectMemoryPresence } from '../model/project/project-memory-presence.ts';
import { createCanvasFocusRequests } from '../model/viewport/canvas-focus-requests.ts';
import {
  type CanvasViewportControls,
  createCanvasViewportControls,
} from '../model/viewport/canvas-viewport-controls.ts';
import {
  useCanvasModelPreparation,
  useLastUsedMediaRoutes,
} from '../model-routes/catalog/use-model-catalog.ts';
import { createNodeMediaRoutes } from '../model-routes/media-routes.ts';
import { type LoadConversations, withoutConversations } from '../persistence/conversation-port.ts';
import { currentMediaModelRoutes } from '../settings/chosen-media-routes.ts';
import { INFERENCE_CONFIGURATION_CHANGED_EVENT } from '../settings/model-catalog-event.ts';
import { readApplicationSettings } from '../settings/stored-settings.ts';
import type { Workspace } from './workspace.ts';

/**
 * One set of controls per store. The focus requests below depend on `focusNodeById`, so new
 * controls on each render would tear them down and build them again.
 */
export const useCanvasViewportControls = (store: CanvasStore): CanvasViewportControls =>
  useMemo(() => createCanvasViewportControls(store, getLocalBackend()), [store]);

/** Answers the operation that selects nodes and brings them into view. */
export function useCanvasFocusRequests(
  store: CanvasStore,
  { focusNodeById }: CanvasViewportControls,
): (nodeIds: readonly string[], notify?: boolean) => void {
  // Lets the returned function stay the same while the object behind it is replaced.
  const requests = useRef<ReturnType<typeof createCanvasFocusRequests> | null>(null);
  useEffect(() => {
    const { projectId, setSelection } = store;
    const own = createCanvasFocusRequests({ projectId, select: setSelection, focusNodeById });
    requests.current = own;
    // React runs this before the effect for another store, so the old requests are disposed before
    // new ones exist.
    return own.dispose;
  }, [store, focusNodeById]);
  // Has no dependencies, so effects that use it need not restart. Before the first effect has run
  // there are no requests, and a call does nothing.
  return useCallback((nodeIds, notify) => requests.current?.focusNodes(nodeIds, notify), []);
}

/** Follows the project once its canvas is there. */
export function useProjectEventSubscription(
  { refreshLists }: Pick<Workspace, 'refreshLists'>,
  store: CanvasStore,
  focusNodes: (nodeIds: readonly string[], notify?: boolean) => void,
  loadConversations: LoadConversations = withoutConversations,
): void {
  // Reduced to a boolean, so moving between two ready states does not end the subscription and
  // start another.
  const isReady = useCanvasStore(store, ({ status }) => status !== 'booting' && status !== 'unavailable');
  useEffect(() => {
    if (!isReady) return undefined;
    // The return value is the effect's cleanup: it ends the subscription when the store changes or
    // stops being ready.
    return followProjectEvents(getLocalBackend(), {
      projectId: store.projectId,
      // Passed as functions, like the nodes, so each event sees the current canvas without a new
      // subscription.
      canvasId: () => store.canvasId,
      nodes: () => store.getDocument().nodes,
      // Whoever asked for it knows already.
      onFocusNodes: (nodeIds) => focusNodes(nodeIds, false),
      onRemoteDocument: store.applyProjectChange,
      onNews: refreshLists,
      onRunCounts: () => wakeInferenceTasks(store.projectId),
      // The conversations are loaded only when a refresh is asked for, not when the subscription
      // starts.
      refreshConversations: async (projectId) =>
        (await loadConversations()).refreshRemoteConversations(projectId),
    });
  }, [refreshLists, store, isReady, focusNodes, loadConversations]);
}

export function useProjectMemoryPresence(
  projectId: string,
  shown: boolean,
  loadConversations?: LoadConversations,
): void {
  // Made once per mounted component and kept. A different `loadConversations` in a later render is
  // therefore not taken up.
  const [presence] = useState(() => {
    const backend = getLocalBackend();
    // A backend that does not offer this leaves `send` undefined; the presence is created all the
    // same.
    const send = backend.offers('projectMemoryPresence') ? backend.projectMemoryPresence : undefined;
    return createProjectMemoryPresence(send, { loadConversations });
  });
  // What `follow` returns serves as the cleanup, so a change of project or visibility ends the
  // previous following first.
  useEffect(() => presence.follow(projectId, shown), [presence, projectId, shown]);
}

/** Keeps the models in sight as long as a project is open, and has those of its nodes ready. */
export function useProjectModels(store: CanvasStore, canvasId: string, enabled: boolean): void {
  // Keeps its identity until the store or the canvas id changes, while the getters still read the
  // current document.
  const canvas = useMemo(
    () => ({
      canonicalCanvasId: canvasId,
      // Read when they are needed: a card that moves is no reason to draw the stage again.
      get nodes() {
        return store.getDocument().nodes;
      },
      get settings() {
        return readApplicationSettings(store.getDocument().settings ?? {});
      },
    }),
    [store, canvasId],
  );
  // `enabled` governs the preparation only; the last used routes are followed either way.
  useCanvasModelPreparation(store, canvas, enabled);
  useLastUsedMediaRoutes();
}

/** For the settings of this installation, and whatever the open canvas is made with. */
export function useComfyRuntimeWarmup(store: CanvasStore, enabled: boolean): void {
  useEffect(() => {
    const backend = getLocalBackend();
    // Nothing is created while this is off, and switching it off later runs the cleanup below.
    if (!enabled) return undefined;
    // Made once per effect and used again for each reading of the routes.
    const routesOf = createNodeMediaRoutes();
    // Reads the document when called, so the warmup sees later changes to nodes and settings
    // without being rebuilt.
    const warmup = createComfyRuntimeWarmup(backend, () => {
      const { nodes, settings: stored = {} } = store.getDocument();
      const settings = readApplicationSettings(stored);
      const ofNodes = routesOf(nodes, settings, currentMediaModelRoutes()?.lastUsed);
      // Routes chosen in the settings come first, then those of the nodes. Settings without routes
      // add none, and duplicates are not removed here.
      return { settings, routes: [...Object.values(settings.mediaRoutes ?? {}), ...ofNodes] };
    });
    // The subscription reports only later changes, so the state at the start needs a call of its
    // own.
    warmup.touch();
    const leave = store.subscribe(warmup.touch);
    window.addEventListener(INFERENCE_CONFIGURATION_CHANGED_EVENT, warmup.restart);
    // Both sources of calls are detached before the warmup is disposed, so neither can reach it
    // afterwards.
    return () => {
      leave();
      window.removeEventListener(INFERENCE_CONFIGURATION_CHANGED_EVENT, warmup.restart);
      warmup.dispose();
    };
  }, [store, enabled]);
}
