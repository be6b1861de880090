/*
 * Creates, once when the module is loaded, what the agent's requests on this page share: the
 * toolbox, the child agents, the checkpoints and the binding of approvals. They are joined here to
 * the page's plugins, its open editors and the local backend, which is fetched at the time of use
 * instead of being kept. The functions beside them read the open editors of a canvas, or hold on
 * to them for as long as a request lasts.
 */
import type { CanvasScope } from '../backend/canvas-scope.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { registerExitGuard } from '../persistence/persistence-registry.ts';
import {
  editorSurfaceHost,
  isPluginEnabled,
  isPluginUsable,
  pluginRegistry,
} from '../plugins/page-plugins.ts';
import { createApprovalBinding } from './actions/approved-dispatch.ts';
import type { MediaPrompts } from './controller/prompt-guide.ts';
import { createChildAgents } from './delegation/child-agents.ts';
import { createCheckpointController } from './journal/controller-checkpoints.ts';
import { agentMethods } from './methods/agent-methods.ts';
import { createConnectedTools } from './methods/connector-tools.ts';
import { createToolbox } from './methods/toolbox.ts';
import { nimbraWorkflowMethodHost } from './prompts/nimbra-context.ts';
import { loadOfficialPromptGuide } from './prompts/official-guide.ts';

export const children = createChildAgents(registerExitGuard);

/**
 * agentMethods is called through a function because it needs the refresh that createToolbox hands
 * out. Read as a property of globalThis, window is merely undefined where there is none, as in
 * Node, while the bare name would throw.
 */
export const toolbox = createToolbox((refresh) => agentMethods(refresh, editorSurfaceHost, children), {
  connected: createConnectedTools(() => getLocalBackend()),
  mayUse: isPluginUsable,
  changes: globalThis.window,
});

export const checkpointController = createCheckpointController(() => getLocalBackend());

/** The cards whose editors their user has before him. */
export const openEditors = ({ projectId, canvasId }: Required<CanvasScope>): string[] => [
  ...new Set(editorSurfaceHost.list(undefined, projectId, canvasId).map(({ nodeId }) => nodeId)),
];

/** Of the models that the cards of a canvas have films made with. */
export const mediaPromptsOf = (scope: Required<CanvasScope>): MediaPrompts => ({
  async context(params, method) {
    const backend = getLocalBackend(scope);
    // The project is opened anew for each call, and loadDocument hands on that one reading, so a
    // call is judged by a single state of the document.
    const opened = await backend.projectOpen(scope);
    const { projectId } = scope;
    const loadDocument = async () => opened.document;
    return nimbraWorkflowMethodHost({ loadDocument, projectId, editors: editorSurfaceHost, backend })(
      params,
      method,
    );
  },
  guide: () => loadOfficialPromptGuide(getLocalBackend()),
});

/** Looks again at what an action is bound to, once the user has agreed. */
export const bindApproval = createApprovalBinding({
  surfaces: editorSurfaceHost,
  // An id may come with or without its prefix: "comfyui" is looked up as it stands, then as
  // "plugin:comfyui". A plugin that isn't registered gives undefined.
  pluginOf(pluginId, projectId) {
    const known = pluginRegistry.get(pluginId) ?? pluginRegistry.get(`plugin:${pluginId}`);
    return known && { enabled: isPluginEnabled(known.id, projectId), ...known.agent };
  },
  // Without a canvas the id of the project serves as that of the canvas. A project that can't be
  // opened counts as one without the card.
  async hasNode({ projectId, canvasId = projectId, nodeId }) {
    const opened = await getLocalBackend({ projectId, canvasId }).projectOpen({ projectId, canvasId });
    return opened?.document.nodes.some(({ id }) => id === nodeId) === true;
  },
});

/** The open editors of a canvas that a request may work in stay open while it does. Answers how to let go of them. */
export function trackRequestSurfaceOwnership(
  owner: Required<CanvasScope> & { readonly requestId: string },
  nodeIds: readonly string[],
): () => void {
  const { projectId, canvasId } = owner;
  // Taken once, at the call: an editor opened later isn't held for this request.
  const surfaceIds = editorSurfaceHost
    .list(undefined, projectId, canvasId)
    .filter(({ nodeId }) => nodeIds.includes(nodeId))
    .flatMap(({ pluginId, nodeId, methods: [method] }) => {
      // The first method of an editor is enough to find its surface. An editor without methods, or
      // without a current surface, is left out.
      const id = method && editorSurfaceHost.currentSurfaceId(pluginId, nodeId, method, projectId, canvasId);
      return id ? [id] : [];
    });
  editorSurfaceHost.trackRequestOwner({ ...owner, surfaceIds, active: true });
  // The caller has to call this when the request is over. The same owner is reported with no
  // surfaces and as inactive, which takes back the call above.
  return () => editorSurfaceHost.trackRequestOwner({ ...owner, surfaceIds: [], active: false });
}
