// All that an agent can do, each method once.
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { type ChildAgents, createChildAgents } from '../delegation/child-agents.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import type { AgentMethod } from './agent-method.ts';
import { ASSET_METHODS } from './asset-methods.ts';
import { BROWSER_SELECTION_METHODS } from './browser-selection-methods.ts';
import { CANVAS_METHODS } from './canvas/canvas-methods.ts';
import { PLUGIN_NODE_METHODS } from './canvas/plugin-nodes.ts';
import { createChildAgentMethods } from './child-agent-methods.ts';
import { createClipMethods } from './clip-studio/clip-methods.ts';
import { createConnectorMethods } from './connector-methods.ts';
import { CONVERSATION_METHODS } from './conversation-methods.ts';
import type { EditorHost } from './editor-calls.ts';
import { createFileTextMethods } from './file-text-methods.ts';
import { GOAL_METHODS } from './goal-methods.ts';
import { MOTION_METHODS } from './media/agentMotionRender.ts';
import { DIALOGUE_METHODS } from './media/dialogue-methods.ts';
import { MEDIA_METHODS } from './media/media-methods.ts';
import { MEDIA_READS } from './media/media-reads.ts';
import { MEMORY_METHODS } from './memory-methods.ts';
import { COMFY_STATUS_METHODS } from './models/comfy-status.ts';
import { createConfigurationMethods } from './models/configuration-methods.ts';
import { CONNECTION_METHODS } from './models/connection-methods.ts';
import { createCustomNodeMethods } from './models/custom-node-methods.ts';
import { MODEL_METHODS } from './models/model-methods.ts';
import { createWorkflowMethods } from './models/workflow-methods.ts';
import { PLUGIN_PACKAGE_METHODS } from './plugin-package-methods.ts';
import { questionMethod } from './question-method.ts';
import { SETTINGS_METHODS } from './settings-methods.ts';
import { SKILL_METHODS } from './skill-methods.ts';
import { createStageMethods } from './stage-methods.ts';
import { TIME_METHODS } from './time-methods.ts';
import { createToolbox } from './toolbox.ts';
import { WEB_METHODS } from './web-methods.ts';
import { createWorkspaceMethods } from './workspace-methods.ts';

/** Without editors and helpers their methods are only declared. */
export const agentMethods = (
  refreshTools: () => Promise<void>,
  editors?: EditorHost,
  children: ChildAgents = createChildAgents(() => () => {}),
): readonly AgentMethod[] => [
  ...CANVAS_METHODS,
  ...createCustomNodeMethods(customNodeRegistry),
  ...PLUGIN_NODE_METHODS,
  ...GOAL_METHODS,
  ...MODEL_METHODS,
  ...MEDIA_METHODS,
  ...DIALOGUE_METHODS,
  ...MOTION_METHODS,
  ...WEB_METHODS,
  ...MEDIA_READS,
  ...createWorkspaceMethods(),
  ...createWorkflowMethods(editors),
  ...createStageMethods(editors),
  ...createClipMethods(editors),
  ...createFileTextMethods(),
  ...ASSET_METHODS,
  ...CONNECTION_METHODS,
  ...COMFY_STATUS_METHODS,
  ...TIME_METHODS,
  ...createConnectorMethods(refreshTools),
  ...SKILL_METHODS,
  ...PLUGIN_PACKAGE_METHODS,
  ...BROWSER_SELECTION_METHODS,
  questionMethod,
  ...CONVERSATION_METHODS,
  ...SETTINGS_METHODS,
  ...MEMORY_METHODS,
  ...createConfigurationMethods(),
  ...createChildAgentMethods(children),
];

/** What every installation has. */
export const AGENT_CATALOG: readonly CatalogTool[] = createToolbox((refresh) =>
  agentMethods(refresh),
).catalog();
