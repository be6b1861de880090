/*
 * Renders a SessionView for the open editor of a canvas and for hidden ones that editorSurfaceHost
 * still reports as active. The open card's id comes from the window's stored text and its plugin
 * from the canvas document; together they decide when a session is created. Sessions live in a Map
 * held by a ref, so an editor that is still working keeps its session when another card is opened.
 * Effects then publish the sessions as references for the agent and close an editor whose card has
 * gone.
 */
import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { barePluginId } from '../../../config/canvas-model/plugins/plugin-identity.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { editorSurfaceHost, isPluginEnabled } from '../page-plugins.ts';
import { nameOpenEditors } from './named-editors.ts';
import { closePluginNode, onOpenPluginNodeChanged, openPluginNodeOf } from './open-plugin-node.ts';
import { createOpenSession, type OpenSession } from './open-session.ts';
import { SessionView } from './session-view.tsx';

interface CanvasEditorsProps {
  canvas: EditorCanvas;
  isShown: boolean;
  isReady: boolean;
  chrome: HTMLElement | null;
  onDirtyChange: (isDirty: boolean) => void;
}

/** The editors of one canvas: the open one, and those that still work. */
export function CanvasEditors({ canvas, isShown, isReady, chrome, onDirtyChange }: CanvasEditorsProps) {
  const sessions = useRef(new Map<string, OpenSession>());
  const document = useSyncExternalStore(canvas.subscribe, canvas.getDocument);
  const openId = useSyncExternalStore(
    (listener) => onOpenPluginNodeChanged(canvas, listener),
    () => openPluginNodeOf(canvas),
  );
  // Joined into one string because useSyncExternalStore compares snapshots with Object.is: a new
  // array on each read would look like a change every time.
  const activity = useSyncExternalStore(editorSurfaceHost.onChanged, () =>
    [...sessions.current.keys()].filter((id) => isBusy(canvas, id)).join('\0'),
  );
  const node = openId === null ? undefined : nodesById(document).get(openId);
  const pluginId = node && barePluginId(dataOf(node).pluginId ?? '');

  const shown = useMemo(() => {
    const open = sessions.current;
    // An existing session is reused, so reopening a card whose editor was still busy keeps its
    // edit session id and saved state.
    if (openId !== null && pluginId && !open.has(openId)) {
      open.set(openId, createOpenSession({ canvas, backend: getLocalBackend(), nodeId: openId, pluginId }));
    }
    const busy = activity.split('\0');
    // With open id "b" and activity "a", sessions "a" and "b" stay and "c" is dropped. Deleting
    // from a Map while walking its keys is allowed.
    for (const id of open.keys()) if (id !== openId && !busy.includes(id)) open.delete(id);
    return [...open.values()];
  }, [canvas, openId, pluginId, activity]);

  useEffect(() => nameOpenEditors(canvas, shown), [canvas, shown]);

  // Waiting for isReady matters: before that a card can be missing merely because the canvas isn't
  // loaded, and closing would forget the remembered id.
  const isGone = isShown && isReady && openId !== null && !pluginId;
  useEffect(() => {
    if (isGone) closePluginNode(canvas);
  }, [isGone, canvas]);
  const isOpen = isShown && openId !== null;
  useEffect(() => {
    if (!isOpen) return;
    // Runs when the editor closes or its canvas leaves sight, so the window doesn't go on showing
    // unsaved changes of an editor that is gone.
    return () => onDirtyChange(false);
  }, [isOpen, onDirtyChange]);

  return shown.map((session) => {
    const { key, nodeId, pluginId } = session.state.getState();
    const isVisible = isShown && nodeId === openId && isPluginEnabled(`plugin:${pluginId}`, canvas.projectId);
    return (
      <SessionView
        key={key}
        session={session}
        canvas={canvas}
        document={document}
        isVisible={isVisible}
        chrome={chrome}
        onDirtyChange={isVisible ? onDirtyChange : ignore}
        onClose={() => closePluginNode(canvas)}
      />
    );
  });
}

const isBusy = ({ projectId, canvasId }: EditorCanvas, nodeId: string) =>
  editorSurfaceHost.hasActivity(projectId, canvasId, nodeId);

const ignore = () => {};
