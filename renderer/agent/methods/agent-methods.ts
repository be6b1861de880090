// All that an agent can do, each method once.
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import { searchTools } from '../intent/tool-selection.ts';
import { type AgentMethod, withOwnParamsOnly } from './agent-method.ts';
import { ASSET_METHODS } from './asset-methods.ts';
import { CANVAS_METHODS } from './canvas-methods.ts';
import { CONNECTION_METHODS } from './connection-methods.ts';
import { createCustomNodeMethods } from './custom-node-methods.ts';
import { GOAL_METHODS } from './goal-methods.ts';
import { MEDIA_METHODS } from './media-methods.ts';
import { MODEL_METHODS } from './model-methods.ts';
import { PLUGIN_NODE_METHODS } from './plugin-nodes.ts';
import { TIME_METHODS } from './time-methods.ts';
import { createWorkspaceMethods } from './workspace-methods.ts';

const toolSearch = withOwnParamsOnly({
  mutates: false,
  pluginId: 'core-canvas',
  declaration: {
    method: 'tool.search',
    description:
      'Look for tools that were not offered here, by what they are for or by their name. What it finds can be used from the next turn on.',
    inputSchema: {
      type: 'object',
      properties: {
        query: { type: 'string', minLength: 1, maxLength: 200 },
        maxResults: { type: 'integer', minimum: 1, maximum: 20 },
      },
      required: ['query'],
      additionalProperties: false,
    },
  },
  execute: async (params) => ({ data: searchTools(params, AGENT_CATALOG) }),
});

export const AGENT_METHODS: readonly AgentMethod[] = [
  ...CANVAS_METHODS,
  ...createCustomNodeMethods(customNodeRegistry),
  ...PLUGIN_NODE_METHODS,
  ...GOAL_METHODS,
  ...MODEL_METHODS,
  ...MEDIA_METHODS,
  ...createWorkspaceMethods(),
  ...ASSET_METHODS,
  ...CONNECTION_METHODS,
  ...TIME_METHODS,
  toolSearch,
];

/** The same as the choice of tools reads it. */
export const AGENT_CATALOG: readonly CatalogTool[] = AGENT_METHODS.map(
  ({ declaration, pluginId, mutates }) => ({
    method: declaration.method,
    pluginId,
    description: declaration.description ?? '',
    nature: mutates ? 'write' : 'read',
    inputSchema: declaration.inputSchema,
  }),
);
