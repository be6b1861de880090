// The plug-ins that come with the page: the canvas itself, its three editors, and the tools of models.
import { BUILTIN_PLUGIN_MANIFESTS } from '../../config/canvas-model/kinds/builtin-plugins.ts';
import { productApprovalHint } from '../../config/contracts/agents/product-approval.ts';
import { CLIP_STUDIO_METHODS } from '../../config/contracts/plugins/clip-studio-methods.ts';
import { COMFY_WORKFLOW_METHODS } from '../../config/contracts/plugins/comfy-workflow-methods.ts';
import { DIRECTOR_STAGE_METHODS } from '../../config/contracts/plugins/director-stage-methods.ts';
import type { PluginMethod } from '../../config/contracts/plugins/method-table.ts';
import type { PluginManifest } from './plugin-registry.ts';

/** An agent is asked about by what a method is called, whatever its manifest says. */
export const withMethodApprovalFlags = <Manifest extends Pick<PluginManifest, 'methods'>>(
  manifest: Manifest,
): Manifest => ({
  ...manifest,
  methods: manifest.methods.map((method) => ({
    ...method,
    requiresApproval: productApprovalHint(method.name),
  })),
});

export const BUILTIN_PLUGINS: readonly PluginManifest[] = Object.freeze([
  ownTools('core-canvas', '画布', 'canvas.get', 'Read the open canvas.'),
  editor('3d-director-stage', 'director_stage', DIRECTOR_STAGE_METHODS),
  editor('clip-studio', 'clip_studio', CLIP_STUDIO_METHODS),
  editor('comfyui', 'comfyui', COMFY_WORKFLOW_METHODS),
  ownTools('plugin:model-adapters', '模型', 'model.configuration', 'Read how a model is set up.'),
]);

/** Their tools are declared with the agent that uses them; here stands that they exist. */
function ownTools(id: string, name: string, method: string, description: string): PluginManifest {
  return withMethodApprovalFlags({
    id,
    name,
    source: 'quillion-native',
    agent: { editorSurface: false },
    instructions: [],
    methods: [{ name: method, description, mutates: false, requiresApproval: false }],
    nodeTypes: [],
  });
}

function editor(pluginId: string, nodeType: string, methods: readonly PluginMethod[]): PluginManifest {
  const { name, description } = BUILTIN_PLUGIN_MANIFESTS[pluginId]!;
  return withMethodApprovalFlags({
    id: `plugin:${pluginId}`,
    name,
    description,
    source: 'quillion-native',
    agent: { editorSurface: true },
    instructions: [],
    methods: methods.map((method) => ({ ...method, requiresApproval: false })),
    skill: { entry: `skills/${pluginId}.md`, load: 'on-demand' },
    nodeTypes: [nodeType],
  });
}
