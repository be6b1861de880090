import type { Failure } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { CHAT_NOT_READY } from '../../chat/text-generation.ts';

/** A card asks the agent to do something for its node. */
export interface AgentNodeRequest {
  projectId: string;
  nodeId: string;
  nodeType: string;
  prompt: string;
  /** Why the chat didn't take it. */
  deliveryError?: Failure;
}

export const AGENT_NODE_REQUEST_EVENT = 'canvas:agent-node-request';

/** Answers what kept the chat from taking it. */
export function requestAgentForNode(request: AgentNodeRequest): Said | undefined {
  const detail = { ...request };
  const event = new CustomEvent(AGENT_NODE_REQUEST_EVENT, { detail, cancelable: true });
  return window.dispatchEvent(event) ? (detail.deliveryError ?? CHAT_NOT_READY) : undefined;
}
