/*
 * Draws the editor of a ComfyUI workflow card: library and connected cards on one side, the graph
 * in the middle, run panel and inspector on the other. `ComfyEditorSurface` makes the editor in an
 * effect and hands it to `ComfyPanels`, which renders from the editor's store. Clicks go back as
 * calls on the editor, mostly through `act`, which keeps the busy marks and shows failures. The
 * connected cards come from the canvas and not from the store, so the panels subscribe to both.
 */
import { FolderOpen, Link2, PlugZap } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { readCanvasNodeTitle } from '../../../config/canvas-model/links/connected-inputs.ts';
import { scopedToCanvas } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { textDraftsOf } from '../../persistence/text-drafts.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { pluginEditorResource } from '../editing/editor-resource.ts';
import { createHalfWritten } from '../editing/half-written.ts';
import type { PluginEditorProps } from '../editor-host/plugin-editor-props.ts';
import { editorSurfaceHost } from '../page-plugins.ts';
import {
  type ComfyEditor,
  type ComfyEditorState,
  createComfyEditor,
  type UpstreamNode,
} from './comfy-editor.ts';
import { ComfyWorkflowGraphView } from './comfy-workflow-graph-view.tsx';
import { mountComfyWorkflowSurface } from './comfy-workflow-surface.ts';
import { RunPanel } from './run-panel.tsx';
import { NodeInspector } from './workflow-inspector.tsx';
import { comfyUploadInputCandidates } from './workflow-node-state.ts';
import { WorkflowPicker } from './workflow-picker.tsx';
import type { WrittenParameters } from './written-parameters.ts';
import './comfy-editor-surface.css';

/** Edits and runs the workflow of a card. */
export function ComfyEditorSurface(props: PluginEditorProps) {
  const { canvas, editSessionId, node, readOnly } = props;
  const nodeId = node.id;
  const [editor, setEditor] = useState<ComfyEditor | null>(null);
  // The editor holds subscriptions, so it is made in an effect and not while rendering. Another
  // canvas, node or edit session disposes it and makes a new one.
  useEffect(() => {
    const backend = getLocalBackend();
    const scoped = scopedToCanvas(backend, canvas);
    const place = { projectId: canvas.projectId, canvasId: canvas.canvasId, nodeId };
    const halfWritten = createHalfWritten<WrittenParameters>(textDraftsOf(window), place);
    const created = createComfyEditor({ canvas, backend: scoped, nodeId, editSessionId, halfWritten });
    // Whatever is registered here has to be released in the cleanup. The persistence participant
    // lets edits that are on their way be flushed from outside this component.
    const releases = [
      mountComfyWorkflowSurface(editorSurfaceHost, place, created),
      registerPersistenceParticipant({
        scope: { projectId: canvas.projectId, resource: pluginEditorResource(editSessionId) },
        label: 'ComfyUI 工作流',
        flush: created.flush,
      }),
    ];
    setEditor(created);
    // Looks for a run that was begun earlier. `act` puts a failure into the store, so the promise
    // can be left alone.
    void created.act('recover', created.recoverComfyRun);
    return () => {
      // The registrations go first, so that nobody is led to an editor that is disposed. Disposing
      // doesn't stop a run.
      for (const release of releases) release();
      created.dispose();
    };
  }, [canvas, nodeId, editSessionId]);
  // Null until the effect has run, so nothing is drawn in the first pass.
  return editor && <ComfyPanels editor={editor} canvas={canvas} readOnly={readOnly} />;
}

type ComfyPanelsProps = Pick<PluginEditorProps, 'canvas' | 'readOnly'> & {
  editor: ComfyEditor;
};

function ComfyPanels({ editor, canvas, readOnly }: ComfyPanelsProps) {
  const t = useTranslate();
  const state = useStore(editor.state);
  // What is connected changes with the canvas.
  useSyncExternalStore(canvas.subscribe, canvas.getDocument);
  const [isPicking, setPicking] = useState(false);
  const { graph, selectedId, workflowName, catalog, workflowId } = state;
  // Undefined when nothing is selected. The inspector is keyed by the node's id, so that another
  // selection mounts a fresh one and takes over no local state.
  const selected = graph.nodes.find(({ id }) => id === selectedId);
  // Worked out anew at each render; the canvas subscription above is what brings a render when a
  // link changes.
  const upstream = editor.upstream();
  return (
    <div className="comfy-editor" data-read-only={readOnly || undefined}>
      <aside className="comfy-library" aria-label={t('工作流')}>
        <h2>{t(workflowName || '未命名工作流')}</h2>
        <p>
          {t('{nodes} 个节点 · {links} 条连线', { nodes: graph.nodes.length, links: graph.links.length })}
        </p>
        <Button
          icon={FolderOpen}
          disabled={readOnly}
          busy={state.busy.has('choose')}
          actionId="canvas.comfy-editor.choose"
          onClick={() => setPicking(true)}
        >
          {t('选择工作流')}
        </Button>
        <h3>{t('上游素材')}</h3>
        {upstream.length === 0 && <p>{t('从画布连线到此节点，即可把素材送入工作流。')}</p>}
        {upstream.map((connected) => (
          <UpstreamInput
            key={connected.node.id}
            connected={connected}
            editor={editor}
            state={state}
            readOnly={readOnly}
          />
        ))}
        {upstream.length > 0 && (
          <Button
            icon={PlugZap}
            busy={state.busy.has('inputs')}
            actionId="canvas.comfy-editor.object-info"
            onClick={() => void editor.act('inputs', () => editor.loadComfyObjectInfo(true))}
          >
            {t('读取输入能力')}
          </Button>
        )}
      </aside>
      {graph.nodes.length === 0 ? (
        <div className="comfy-graph comfy-graph-empty">
          <p>{t('还没有工作流。选择一个开始。')}</p>
        </div>
      ) : (
        <ComfyWorkflowGraphView
          graph={graph}
          selectedId={selectedId}
          readOnly={readOnly}
          onSelect={editor.select}
          onMove={editor.moveNode}
        />
      )}
      <aside className="comfy-inspector" aria-label={t('参数与运行')}>
        <RunPanel editor={editor} state={state} readOnly={readOnly} />
        {selected ? (
          <NodeInspector
            key={selected.id}
            node={selected}
            editor={editor}
            state={state}
            readOnly={readOnly}
          />
        ) : (
          graph.nodes.length > 0 && <p>{t('选择一个节点以查看其参数。')}</p>
        )}
      </aside>
      <WorkflowPicker
        open={isPicking}
        catalog={catalog}
        currentId={workflowId}
        onOpen={editor.loadComfyWorkflowCatalog}
        onClose={() => setPicking(false)}
        onChoose={(id) => {
          // The picker closes at once; the button that opened it shows the work by its busy mark,
          // and a failure lands in the editor's error.
          setPicking(false);
          void editor.act('choose', () => editor.selectCatalogWorkflow(id));
        }}
      />
    </div>
  );
}

interface UpstreamInputProps {
  connected: UpstreamNode;
  editor: ComfyEditor;
  state: ComfyEditorState;
  readOnly: boolean;
}

/** Which input of the workflow a connected card fills. */
function UpstreamInput({ connected, editor, state, readOnly }: UpstreamInputProps) {
  const t = useTranslate();
  const { node, kind } = connected;
  const { graph, objectInfo, bindings } = state;
  const title = readCanvasNodeTitle(node) || t(nodeTypeLabel(node.type));
  // A card has at most one binding, since the editor replaces the old one when another input is
  // chosen.
  const bound = bindings.find(({ sourceNodeId }) => sourceNodeId === node.id);
  // A card whose type is no input kind is offered nothing, and its select is disabled unless it is
  // already bound.
  const offered = kind ? comfyUploadInputCandidates(graph, objectInfo, kind) : [];
  // A select holds strings, so the pair travels as JSON: node `two` and parameter `text` become
  // `["two","text"]`, which `onChange` parses back. Unlike a joined string, this stays unambiguous
  // whatever characters the names contain.
  const optionOf = (id: string, parameter: string) => JSON.stringify([id, parameter]);
  const options = offered.map(({ node_id, parameter, title: label }) => ({
    value: optionOf(node_id, parameter),
    label,
  }));
  const chosen = bound && optionOf(bound.node_id, bound.parameter);
  // A stored input may be missing among those offered now. It then gets an option of its own,
  // labelled by node id and parameter, so that the select still shows what the card holds and the
  // user can take it away.
  const isKnown = !chosen || options.some(({ value }) => value === chosen);
  return (
    <div className="comfy-upstream">
      <span title={title}>
        <Link2 aria-hidden="true" size={14} /> {title}
      </span>
      <SettingsSelect
        label={t('{title}的工作流输入', { title })}
        value={chosen ?? ''}
        options={[
          { value: '', label: '不使用' },
          ...(isKnown ? [] : [{ value: chosen!, label: `${bound!.node_id} · ${bound!.parameter}` }]),
          ...options,
        ]}
        disabled={readOnly || (options.length === 0 && !bound)}
        actionUiId="canvas.comfy-editor.upstream"
        onChange={(value) => void editor.bindUpstreamInput(node.id, value === '' ? null : JSON.parse(value))}
      />
    </div>
  );
}
