// The tools of installed programs, as plug-ins that agents may use.
import { type ListedPluginPackage, localizedName } from '../../config/contracts/plugins/plugin-packages.ts';
import type { PluginManifest } from './plugin-registry.ts';

const TOOLS_ONLY = { source: 'quillion-native', agent: { editorSurface: false }, nodeTypes: [] } as const;

/** Nothing for a package without tools: there is nothing to call. */
export function packageManifest(found: ListedPluginPackage): PluginManifest | undefined {
  const { id, kind, name, description, agentTools } = found;
  if (kind === 'ui' || agentTools.length === 0) return undefined;
  return {
    ...TOOLS_ONLY,
    id: `plugin:${id}`,
    name: localizedName(name, id),
    description: localizedName(description, ''),
    instructions: [`Only invoke tools declared by plugin:${id}; all mutating calls require host approval.`],
    methods: agentTools,
  };
}
