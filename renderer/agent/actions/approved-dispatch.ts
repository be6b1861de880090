// While the user thinks, an action may lose what it is bound to: its plug-in is switched off, its card deleted, or its editor
// closed and opened anew. What he agreed to isn't done elsewhere then.
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import type { EditorSurfaceHost } from '../../plugins/editor-surface-host.ts';
import type { ReceiptError } from './tool-receipt.ts';

export interface BoundPlugin {
  readonly enabled: boolean;
  /** Whether its cards are worked on in editors; nothing for what no plug-in brings. */
  readonly editorSurface?: boolean;
}

export interface ApprovedDispatchHost {
  readonly surfaces: Pick<EditorSurfaceHost, 'currentSurfaceId'>;
  pluginOf(pluginId: string, projectId: string): BoundPlugin | undefined;
  hasNode(action: AgentAction): Promise<boolean>;
}

const HOST_METHODS = ['video.status', 'backend.status', 'backend.connection', 'backend.configure'];
const CLIP_COMMITS = ['project.edit', 'project.export'];
const DISABLED = { code: 'PLUGIN_DISABLED', message: 'bound plugin is disabled' };
const NODE_GONE = { code: 'STALE_NODE', message: 'bound node no longer exists' };
const SURFACE_GONE = {
  code: 'STALE_SURFACE',
  message: 'bound editor surface is no longer the uniquely mounted instance',
};

/** Answers how to look again, once the user has agreed. */
export type BindApproval = (action: AgentAction) => () => Promise<ReceiptError | undefined>;

export function createApprovalBinding({ surfaces, pluginOf, hasNode }: ApprovedDispatchHost): BindApproval {
  function surfaceOf({ pluginId, nodeId, method, projectId, canvasId }: AgentAction): string | undefined {
    return nodeId ? surfaces.currentSurfaceId(pluginId, nodeId, method, projectId, canvasId) : undefined;
  }

  return (action) => {
    // An editor that isn't open yet is opened for the action.
    const bound = surfaceOf(action);
    return async () => {
      const { method, pluginId, projectId, nodeId } = action;
      const plugin = pluginOf(pluginId, projectId);
      if (!plugin || method.startsWith('workspace.')) return undefined;
      const isOfHost = pluginId.endsWith('comfyui') && HOST_METHODS.includes(method);
      if (plugin.editorSurface === false || isOfHost) return plugin.enabled ? undefined : DISABLED;
      if (pluginId.endsWith('clip-studio') && CLIP_COMMITS.includes(method)) return undefined;
      if (nodeId && !(await hasNode(action))) return NODE_GONE;
      if (!plugin.enabled) return DISABLED;
      return bound !== undefined && surfaceOf(action) !== bound ? SURFACE_GONE : undefined;
    };
  };
}
