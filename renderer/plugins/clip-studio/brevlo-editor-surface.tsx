/*
 * Shows the clip editor in a sandboxed frame and keeps one editor object beside it for each
 * combination of canvas, card, opening and language. An effect creates that object, connects it to
 * window messages, to agents' calls and to the saving of the workspace, and only then starts it.
 * From there on the object's store decides what is drawn: the frame once there is an address, then
 * the loading line or the status line. Parent and inner component share one ref to the frame
 * element, which the editor reads anew at every call. The inner effects carry the unsaved flag
 * outwards and the canvas media inwards.
 */
import { PanelLeftOpen } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { CLIP_STUDIO_METHODS } from '../../../config/contracts/plugins/clip-studio-methods.ts';
import { scopedToCanvas } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { requestBackup } from '../../persistence/backup-request.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { pluginEditorResource } from '../editing/editor-resource.ts';
import type { PluginEditorProps } from '../editor-host/plugin-editor-props.ts';
import { editorSurfaceHost } from '../page-plugins.ts';
import { type BrevloEditor, createBrevloEditor } from './brevlo-editor.ts';
import { CanvasMediaList, mediaOf } from './canvas-media-list.tsx';
import { NewestMediaNotice } from './newest-media-notice.tsx';
import './brevlo-editor-surface.css';

/** The clip editor: a page of its own in a frame, with the project of the card. */
export function BrevloEditorSurface(props: PluginEditorProps) {
  const { canvas, editSessionId, node, onPrepared } = props;
  const nodeId = node.id;
  const language = useLanguage();
  const frame = useRef<HTMLIFrameElement>(null);
  const [editor, setEditor] = useState<BrevloEditor | null>(null);
  // A new identity of any dependency tears the editor down and starts another, so canvas and
  // onPrepared must stay the same objects between renders.
  useEffect(() => {
    const { projectId, canvasId } = canvas;
    const backend = getLocalBackend();
    const created = createBrevloEditor({
      canvas,
      backend: scopedToCanvas(backend, canvas),
      nodeId,
      editSessionId,
      language,
      // Both are functions because no frame exists yet at this point: it is drawn only after
      // start() has told an address, and a retry takes it away again.
      look: () => lookOf(frame.current),
      frame: () => frame.current?.contentWindow ?? null,
      onPrepared,
      requestSave: () => void requestBackup(projectId),
    });
    // Listening comes before start(), so the page's first message can't be missed. The window
    // hears every frame, and handleMessage drops whatever doesn't come from ours.
    window.addEventListener('message', created.handleMessage);
    const releases = [
      editorSurfaceHost.mount({
        pluginId: 'plugin:clip-studio',
        projectId,
        canvasId,
        nodeId,
        executionMode: 'asyncOnly',
        methods: CLIP_STUDIO_METHODS.map(({ name }) => name),
        execute: created.execute,
      }),
      registerPersistenceParticipant({
        scope: { projectId, resource: pluginEditorResource(editSessionId) },
        label: '剪辑台',
        dirty: created.isDirty,
        flush: created.flush,
        cancel: created.cancelPersistence,
      }),
    ];
    // Nothing is drawn until this is set. What start() finds out later, address or failure,
    // arrives through the editor's store.
    setEditor(created);
    void created.start();
    return () => {
      window.removeEventListener('message', created.handleMessage);
      // The registrations go before dispose(), so neither an agent nor a save is led to an editor
      // that has already ended.
      for (const release of releases) release();
      created.dispose();
    };
  }, [canvas, nodeId, editSessionId, language, onPrepared]);
  return (
    editor && (
      <>
        <NewestMediaNotice {...props} editor={editor} />
        <EditorFrame {...props} editor={editor} frame={frame} />
      </>
    )
  );
}

/** As the style sheet reads it. Colours of the user's own stand in the style of the same element. */
function lookOf(frame: Element | null): Record<string, string> {
  // Without a frame, or outside the shell, the result is an empty record.
  const root = frame?.closest('.shell-root');
  // The $ belongs to style alone: data-theme="dark" is kept by its prefix and style by its whole
  // name, while class is dropped.
  const attributes = [...(root?.attributes ?? [])].filter(({ name }) => /^(?:data-|style$)/.test(name));
  return Object.fromEntries(attributes.map(({ name, value }) => [name, value]));
}

interface EditorFrameProps extends PluginEditorProps {
  editor: BrevloEditor;
  /**
   * The parent's ref, filled by the iframe below and read by the parent's look and frame
   * functions.
   */
  frame: { current: HTMLIFrameElement | null };
}

function EditorFrame(props: EditorFrameProps) {
  const { editor, frame, onUnsavedChange, document, canvas, readOnly } = props;
  const t = useTranslate();
  const { boot, save, text, address, takesMedia, isUnsaved } = useStore(editor.state);
  const [hasMedia, setHasMedia] = useState(true);
  // Runs after the first render too, so the host begins with the current value.
  useEffect(() => onUnsavedChange(isUnsaved), [isUnsaved, onUnsavedChange]);
  const { projectId } = canvas;
  // The effect below depends on the identity of this list. Built anew at each render, it would be
  // sent to the page each time.
  const media = useMemo(() => mediaOf(document, projectId), [document, projectId]);
  // A retry sets boot back to loading, so the new page gets the same list again once it is ready.
  useEffect(() => {
    if (takesMedia && boot === 'ready') editor.offer(media);
  }, [editor, media, takesMedia, boot]);
  // Only focus on the host element itself is handed on; a field focused inside it keeps its keys.
  useEffect(() => {
    // The keys are those of the film from the beginning, unless somebody has gone elsewhere meanwhile.
    if (boot === 'ready' && window.document.activeElement?.matches('[data-plugin-editor-host]'))
      frame.current?.focus({ preventScroll: true });
  }, [boot, frame]);
  return (
    <div className="clip-editor" data-boot={boot} data-save={save}>
      {takesMedia && hasMedia && (
        <CanvasMediaList
          document={document}
          media={media}
          projectId={projectId}
          readOnly={readOnly}
          onInsert={(medium, by) => {
            // The promise ends when the page shows the medium, or 15 seconds after it was sent at
            // the latest. Focus doesn't wait for it.
            const arrival = editor.insert(medium);
            // The next keys are meant for the film: to take it back, or to play. Who came by the keyboard goes on in the list.
            if (by === 'pointer') frame.current?.focus();
            return arrival;
          }}
          onDrop={(medium, { x, y }) => {
            const box = frame.current?.getBoundingClientRect();
            // The edges count as outside, and a missing frame as not hit. The list then gets
            // undefined instead of a promise.
            const isOver = box && x > box.left && x < box.right && y > box.top && y < box.bottom;
            if (!isOver) return undefined;
            // The page counts from its own corner: with the frame at left 300 and top 80, a drop
            // at 420, 200 becomes 120, 120.
            const arrival = editor.insert(medium, { point: { x: x - box.left, y: y - box.top } });
            // The next keys are meant for what has been dropped.
            frame.current!.focus();
            return arrival;
          }}
          onClose={() => setHasMedia(false)}
        />
      )}
      {address && (
        // Without an origin of its own it can reach neither the workspace nor what the server keeps for it.
        // biome-ignore lint/a11y/useIframeTitle: it has a label; a title would lie over the film wherever the pointer rests
        <iframe
          ref={frame}
          aria-label={t('剪辑台')}
          sandbox="allow-scripts allow-forms allow-modals allow-downloads allow-pointer-lock"
          allow="fullscreen; autoplay"
          src={address}
        />
      )}
      {boot === 'loading' && (
        <p className="clip-editor-loading" role="status">
          <Spinner size="large" />
          {t(text)}
        </p>
      )}
      <p
        className="clip-editor-status"
        hidden={boot === 'loading'}
        role={save === 'error' || boot === 'error' ? 'alert' : 'status'}
      >
        {takesMedia && !hasMedia && (
          <IconButton icon={PanelLeftOpen} label="画布上的素材" onClick={() => setHasMedia(true)} />
        )}
        {t(text)}
        {boot === 'error' && (
          <Button size="s" actionId="canvas.clip-editor.retry" onClick={editor.retry}>
            {t('重试')}
          </Button>
        )}
      </p>
    </div>
  );
}
