// Messages to the agent can name the editors that are open on a canvas.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import {
  agentStructuredReferenceRegistry,
  type StructuredReference,
} from '../../chat/structured-references.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { editorSurfaceHost } from '../page-plugins.ts';
import type { OpenSession } from './open-session.ts';
import { pluginEditorName } from './plugin-editor-views.ts';

/** Nothing as long as the editor takes no calls. */
function referenceTo(canvas: EditorCanvas, session: OpenSession): StructuredReference[] {
  const { projectId, canvasId } = canvas;
  const { nodeId, pluginId: bareId, editSessionId } = session.state.getState();
  const pluginId = `plugin:${bareId}`;
  // The first method of this card's surfaces is enough to look up the surface id; it is undefined
  // when the editor has registered none.
  const [method] = editorSurfaceHost
    .list(pluginId, projectId, canvasId)
    .filter((surface) => surface.nodeId === nodeId)
    .flatMap(({ methods }) => methods);
  const surfaceId =
    method && editorSurfaceHost.currentSurfaceId(pluginId, nodeId, method, projectId, canvasId);
  if (!surfaceId) return [];
  const { title } = dataOf(nodesById(canvas.getDocument()).get(nodeId));
  const target = { nodeId, pluginId, surfaceId, editSessionId };
  // Joins the values in the order in which target lists them, so reordering its fields changes the
  // ids. Card "n1" of comfyui with surface "s1" and edit session "e1" gives
  // "surface:n1:plugin:comfyui:s1:e1".
  const id = `surface:${Object.values(target).join(':')}`;
  return [{ ...target, id, kind: 'plugin-surface', projectId, label: title || pluginEditorName(bareId) }];
}

/** Until what it answers is called. */
export function nameOpenEditors(canvas: EditorCanvas, sessions: readonly OpenSession[]): () => void {
  const { projectId, canvasId } = canvas;
  // One owner for each canvas, so replacing or removing its references leaves those of other
  // canvases alone. An empty canvas id falls back to the project id.
  const owner = `plugin-editors:${projectId}:${canvasId || projectId}`;
  const tell = () =>
    agentStructuredReferenceRegistry.replace(
      owner,
      sessions.flatMap((session) => referenceTo(canvas, session)),
    );
  tell();
  const stop = editorSurfaceHost.onChanged(tell);
  // Unsubscribing comes first, so that no later change can register the references again after
  // they are removed.
  return () => {
    stop();
    agentStructuredReferenceRegistry.remove(owner);
  };
}
