// What all conversations of a window work with: their tools, their helpers, and the way into the project.
import { getLocalBackend } from '../backend/local-backend.ts';
import { registerExitGuard } from '../persistence/persistence-registry.ts';
import { editorSurfaceHost, isPluginUsable } from '../plugins/page-plugins.ts';
import { createChildAgents } from './delegation/child-agents.ts';
import { createCheckpointWriter } from './journal/controller-checkpoints.ts';
import { agentMethods } from './methods/agent-methods.ts';
import { createConnectedTools } from './methods/connector-tools.ts';
import { createToolbox } from './methods/toolbox.ts';

export const children = createChildAgents(registerExitGuard);

export const toolbox = createToolbox((refresh) => agentMethods(refresh, editorSurfaceHost, children), {
  connected: createConnectedTools(() => getLocalBackend()),
  mayUse: isPluginUsable,
  changes: globalThis.window,
});

export const writeCheckpoint = createCheckpointWriter(() => getLocalBackend());
