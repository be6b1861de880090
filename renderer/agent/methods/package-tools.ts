// What installed programs can do, as tools of the agent.
import { productApprovalRequired } from '../../../config/contracts/agents/product-approval.ts';
import type {
  ListedPluginPackage,
  PluginAgentTool,
} from '../../../config/contracts/plugins/plugin-packages.ts';
import { packageManifest } from '../../plugins/package-manifests.ts';
import { type AgentMethod, shownCall, withOwnParamsOnly } from './agent-method.ts';

export const packageTools = (packages: readonly ListedPluginPackage[]): AgentMethod[] =>
  packages.flatMap((found) => {
    const manifest = packageManifest(found);
    return manifest ? found.agentTools.map((tool) => toolOf(manifest.id, manifest.name, tool)) : [];
  });

const toolOf = (
  pluginId: string,
  label: string,
  { name, description, mutates, inputSchema = { type: 'object' } }: PluginAgentTool,
) =>
  withOwnParamsOnly({
    mutates,
    pluginId,
    declaration: { method: name, description, inputSchema },
    preview: async (params) => ({
      data: { status: 'validation_only' },
      call: shownCall(label, name, params),
    }),
    async execute(params, { backend, place }) {
      // By the same rules under which the user was asked, and never more than that.
      const approved = productApprovalRequired(name, params);
      const { projectId } = place;
      return {
        data: await backend.pluginInvoke({ pluginId, projectId, method: name, arguments: params, approved }),
      };
    },
  });
