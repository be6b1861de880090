/*
 * Joins a director editor to its card on the canvas and to the 3D viewport that draws it. A first
 * effect creates the editor, offers its methods to the surface host and has it flushed with the
 * project; its workspace is rendered only after that. The rendered canvas element then lets a
 * second effect load the human mesh and attach a viewport. Changes made in the viewport go back
 * through the editor's `edit`, and what the editor shows reaches the viewport through
 * `attachViewport`. Each effect undoes its own part.
 */
import { useEffect, useRef, useState } from 'react';
import type { DIRECTOR_STAGE_METHODS } from '../../../config/contracts/plugins/director-stage-methods.ts';
import { scopedToCanvas } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { textDraftsOf } from '../../persistence/text-drafts.ts';
import { pluginEditorResource } from '../editing/editor-resource.ts';
import { createHalfWritten } from '../editing/half-written.ts';
import type { PluginEditorProps } from '../editor-host/plugin-editor-props.ts';
import { editorSurfaceHost } from '../page-plugins.ts';
import { createDirectorEditor, type DirectorEditor } from './director-editor.ts';
import { DirectorWorkspace } from './director-workspace.tsx';
import { createDirectorViewport, type DirectorViewport } from './stage/director-viewport.ts';
import { directorResources } from './stage/resource-cache.ts';
import { stageSessions } from './stage-sessions.ts';
import './director-stage.css';

/**
 * `satisfies` has the compiler check each name against the contract; it doesn't notice a method
 * that is absent from this list.
 */
const METHOD_ORDER = [
  'scene.get',
  'scene.edit',
  'scene.history',
  'scene.snapshot',
  'scene.diagnostics',
  'model.generate',
  'model.capture',
  'model.compare',
  'motion.read',
  'campath.read',
] satisfies (typeof DIRECTOR_STAGE_METHODS)[number]['name'][];

/** The 3D stage of a card. */
export function DirectorEditorSurface(props: PluginEditorProps) {
  const { canvas, editSessionId, node, readOnly } = props;
  const nodeId = node.id;
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const viewport = useRef<DirectorViewport | null>(null);
  const [editor, setEditor] = useState<DirectorEditor | null>(null);
  // The initializer runs once per mounted component, so the drafts keep their identity over
  // renders.
  const [writtenPaths] = useState(() =>
    createHalfWritten<string>(textDraftsOf(window), { ...canvas, nodeId }),
  );
  // The editor lives as long as the canvas, the node and the edit session stay the same; a change
  // of one of them builds a new editor.
  useEffect(() => {
    const { projectId, canvasId } = canvas;
    const backend = getLocalBackend();
    const created = createDirectorEditor({
      canvas,
      backend: scopedToCanvas(backend, canvas),
      nodeId,
      surfaces: editorSurfaceHost,
      resources: directorResources,
      sessions: stageSessions,
      editSessionId,
    });
    const releases = [
      editorSurfaceHost.mount({
        pluginId: 'plugin:3d-director-stage',
        projectId,
        canvasId,
        nodeId,
        executionMode: 'asyncOnly',
        methods: METHOD_ORDER,
        execute: created.execute,
      }),
      registerPersistenceParticipant({
        scope: { projectId, resource: pluginEditorResource(editSessionId) },
        label: '导演台',
        flush: created.flush,
      }),
    ];
    setEditor(created);
    return () => {
      // The registrations go first, so that the host no longer holds on to an editor that is being
      // disposed of.
      for (const release of releases) release();
      created.dispose();
    };
  }, [canvas, nodeId, editSessionId]);

  // On the first run there is no editor and no canvas element yet, and the effect ends at once.
  // Setting the editor renders the workspace and brings it back.
  useEffect(() => {
    const element = canvasRef.current;
    if (!editor || !element) return;
    let isOver = false;
    let release = () => {};
    editor.tell('正在加载 MakeHuman CC0 骨骼人体…');
    const open = async () => {
      await directorResources.preloadHumanBasemesh();
      // Loading may outlast the effect. Without this check a viewport would be created that no
      // cleanup disposes of.
      if (isOver) return;
      const created = createDirectorViewport({
        canvas: element,
        resources: directorResources,
        onSelect: editor.select,
        // The viewport hands over a position as a list, the operation wants named axes: [1, 0, 2]
        // becomes x 1, y 0, z 2.
        onTransform(id, [x, y, z], rotationY) {
          const operation = { type: 'set_transform', id, position: { x, y, z }, rotationY };
          void editor.edit([operation], '视口变换');
        },
      });
      const observer = new ResizeObserver(created.resize);
      observer.observe(element.parentElement ?? element);
      // Replaces the empty `release` only now, since before this there is nothing to take down.
      release = () => {
        observer.disconnect();
        viewport.current = null;
        created.dispose();
      };
      viewport.current = created;
      editor.attachViewport(created);
      editor.tell(READY[created.engine]);
    };
    open().catch((error: Error) => {
      if (!isOver) editor.tell(`HUMAN_BASEMESH_UNAVAILABLE: ${error.message}`);
    });
    return () => {
      isOver = true;
      release();
    };
  }, [editor]);

  return (
    editor && (
      <DirectorWorkspace
        editor={editor}
        canvasRef={canvasRef}
        viewport={() => viewport.current}
        readOnly={readOnly}
        writtenPaths={writtenPaths}
      />
    )
  );
}

/**
 * Keyed by the engine that the viewport reports, so the status tells which kind of drawing was to
 * be had.
 */
const READY = {
  'three-webgl': 'MakeHuman CC0 骨骼人体已加载 · Three/WebGL 视口已连接',
  'canvas2d-fallback': 'MakeHuman CC0 骨骼人体已加载 · Canvas2D 兼容预演',
  'context-unavailable': 'GRAPHICS_CONTEXT_UNAVAILABLE: 无可用图形上下文',
};
