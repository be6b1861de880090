/** A card asks the agent to do something for its node. */
export interface AgentNodeRequest {
  projectId: string;
  nodeId: string;
  nodeType: string;
  prompt: string;
}

export const AGENT_NODE_REQUEST_EVENT = 'canvas:agent-node-request';

/** False when no chat took it. */
export function requestAgentForNode(request: AgentNodeRequest): boolean {
  const event = new CustomEvent(AGENT_NODE_REQUEST_EVENT, { detail: request, cancelable: true });
  return !window.dispatchEvent(event);
}
