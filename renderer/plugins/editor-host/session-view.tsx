/*
 * Draws one editor session as a dialog over the canvas, with its buttons placed through a portal
 * in the title bar. The session's store supplies status and messages, while the editor component
 * reports through showUnsaved whether the store lacks something. Becoming visible moves the focus
 * and opens the session. Closing first flushes pending writes, asks if changes might be lost, and
 * then returns the focus. A hidden session stays mounted but inert.
 */
import { Suspense, type SyntheticEvent, useCallback, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { pause } from '../../persistence/pause.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { pluginEditorResource } from '../editing/editor-resource.ts';
import type { OpenSession } from './open-session.ts';
import { PluginEditorChrome } from './plugin-editor-chrome.tsx';
import { PLUGIN_EDITOR_VIEWS, pluginEditorName } from './plugin-editor-views.ts';
import './plugin-editor-host.css';

interface SessionViewProps {
  session: OpenSession;
  canvas: EditorCanvas;
  document: CanvasDocument;
  isVisible: boolean;
  /**
   * While this is null, no buttons are drawn.
   */
  chrome: HTMLElement | null;
  onDirtyChange: (isDirty: boolean) => void;
  onClose: () => void;
}

/** One open editor. A hidden one goes on working. */
export function SessionView(props: SessionViewProps) {
  const { session, canvas, document: canvasDocument, isVisible, chrome, onDirtyChange, onClose } = props;
  const t = useTranslate();
  const state = useStore(session.state);
  const [isUnsaved, setUnsaved] = useState(false);
  const [isFullscreen, setFullscreen] = useState(false);
  /** Read after the last edit was stored. */
  const unsaved = useRef(false);
  const showUnsaved = useCallback((isNow: boolean) => {
    unsaved.current = isNow;
    setUnsaved(isNow);
  }, []);
  const root = useRef<HTMLElement>(null);
  const opener = useRef<Element | null>(null);
  const { pluginId, nodeId, editSessionId, status, error } = state;
  const { projectId, canvasId } = canvas;
  const node = nodesById(canvasDocument).get(nodeId);
  const isLocked = canvasDocument.canvasLocked === true;
  // Either is enough: the card differs from the last saved state, or the editor holds something
  // that hasn't reached the store.
  const isDirty = session.isDirty() || isUnsaved;
  const name = pluginEditorName(pluginId);
  // Undefined for a plugin without an entry in the table; the dialog then stays without an editor.
  const View = PLUGIN_EDITOR_VIEWS[pluginId];

  useEffect(() => {
    if (!isVisible) return;
    // Has to be read before the next line moves the focus into the dialog.
    opener.current = document.activeElement;
    root.current?.focus({ preventScroll: true });
    // Runs each time the editor comes into sight; a session that is already loaded returns at
    // once, and one in error tries again.
    void session.open();
  }, [isVisible, session]);
  // A hidden editor is handed a callback that does nothing. When it is shown again the callback
  // changes, so this effect runs and reports the current value.
  useEffect(() => onDirtyChange(isUnsaved), [isUnsaved, onDirtyChange]);

  // A failed flush doesn't throw here but becomes false, so that the user can decide.
  const close = useCallback(async () => {
    const resource = pluginEditorResource(editSessionId);
    // The last edit may still be on its way.
    const isSaved = await flushPersistenceScope({ projectId, resource }).then(
      () => true,
      () => false,
    );
    // Gives the editor time to report that the flushed edit is stored; without it the question
    // could appear although nothing is left to save.
    if (unsaved.current) await pause(TOLD_MS);
    // Declining leaves the editor open and the focus where it is.
    if ((!isSaved || unsaved.current) && !(await confirmClosing())) return;
    focusLauncher(nodeId, opener.current);
    onClose();
    // Focus is given again two frames later, because closing redraws the page and the launcher may
    // only then exist or be able to take it.
    requestAnimationFrame(() => requestAnimationFrame(() => focusLauncher(nodeId, opener.current)));
  }, [projectId, editSessionId, nodeId, onClose]);

  return (
    <section
      ref={root}
      className="plugin-editor-host"
      role="dialog"
      aria-label={t('{name}编辑器', { name: t(name) })}
      aria-hidden={!isVisible || undefined}
      inert={!isVisible}
      tabIndex={-1}
      data-action-ui-id="canvas.plugin-editor-host.root"
      data-plugin-editor-host=""
      data-session-visible={isVisible}
      data-edit-session-id={editSessionId}
      data-plugin-session-key={state.key}
      data-plugin-project-id={projectId}
      data-plugin-canvas-id={canvasId}
      data-plugin-session-status={status}
      data-editor-fullscreen={isFullscreen}
      data-dirty={isDirty}
      data-recovery-available={state.recoveryAvailable}
      data-canvas-locked={isLocked}
      style={isVisible ? { viewTransitionName: 'plugin-editor-host' } : undefined}
      onPointerDown={keepHere}
      onMouseDown={keepHere}
      onClick={keepHere}
      onDoubleClick={keepHere}
      onContextMenu={keepHere}
    >
      {isVisible &&
        chrome &&
        createPortal(
          <PluginEditorChrome
            name={name}
            session={state}
            hasNode={node !== undefined}
            isDirty={isDirty}
            isUnsaved={isUnsaved}
            isLocked={isLocked}
            isFullscreen={isFullscreen}
            onRecover={() => void session.recover()}
            onSave={() => void session.save()}
            onSaveAs={() => void session.saveAs()}
            onFullscreen={() => setFullscreen(!isFullscreen)}
            onClose={() => void close()}
          />,
          chrome,
        )}
      {error !== undefined && (
        <p className="plugin-editor-message" role={status === 'error' ? 'alert' : 'status'}>
          {t(error as Parameters<typeof t>[0])}
        </p>
      )}
      {View && node && (
        <Suspense
          fallback={
            <p className="plugin-editor-loading" role="status">
              {t('正在加载{name}…', { name: t(name) })}
            </p>
          }
        >
          <View
            canvas={canvas}
            editSessionId={editSessionId}
            pluginId={pluginId}
            node={node}
            document={canvasDocument}
            projectRevision={canvas.getRevision()}
            readOnly={isLocked}
            onUnsavedChange={showUnsaved}
            onPrepared={session.adopt}
          />
        </Suspense>
      )}
    </section>
  );
}

/** An editor tells that everything is stored when it is drawn next. */
const TOLD_MS = 100;

/**
 * Asked only when the flush failed or the editor still reports unsaved changes.
 */
const confirmClosing = () =>
  confirmAction({
    title: '关闭插件编辑器',
    text: '编辑器包含尚未保存到恢复草稿的更改，仍要关闭吗？',
    confirmLabel: '关闭',
    danger: true,
  });

/**
 * Keeps pointer and click events from React handlers further up, such as those of a canvas. React
 * passes events from a portal along the component tree, so those from the title bar buttons end
 * here too.
 */
const keepHere = (event: SyntheticEvent) => event.stopPropagation();

function focusLauncher(nodeId: string, opener: Element | null): void {
  // The id is escaped because it may contain characters that would end the quoted value or make
  // the selector invalid.
  const selector = `[data-action-ui-id="canvas.plugin-node.open-launcher"][data-plugin-node-id="${CSS.escape(nodeId)}"]`;
  // The card's launcher is preferred; the element focused before opening serves only if it is
  // still in the page. With neither, the focus is left alone.
  const target = document.querySelector<HTMLElement>(selector) ?? (opener?.isConnected ? opener : null);
  (target as HTMLElement | null)?.focus({ preventScroll: true });
}
