// Makes ready what an endpoint gets to read in this turn: what was said before, what came of its calls, and what is new.
import type { AgentRunRequest } from '../../../config/contracts/agents/run-request.ts';
import type { HttpTurnPlan } from '../drivers/provider-driver.ts';
import type { AgentSessionService } from '../sessions/agent-session-service.ts';
import { recoverHostToolResults } from './host-tool-results.ts';
import type { HttpConversationStore, HttpProviderTurn } from './http-conversations.ts';

export interface TurnPreparation {
  namespace: string;
  requestId: string;
  conversationId?: string;
  request: AgentRunRequest;
  plan: HttpTurnPlan;
  store: HttpConversationStore;
  sessions: AgentSessionService;
}

export async function beginHttpProviderConversationTurn(
  preparation: TurnPreparation,
): Promise<HttpProviderTurn> {
  const { namespace, requestId, conversationId, request, plan, store, sessions } = preparation;
  const toolResults = await recoverHostToolResults({
    store,
    namespace,
    ...(conversationId && { conversationId }),
    ...(request.projectId && { projectId: request.projectId }),
    ...(request.threadKey && { threadKey: request.threadKey }),
    ...(request.toolResults && { toolResults: request.toolResults }),
    agentSessionService: sessions,
  });
  return store.begin({
    namespace,
    ...(conversationId && { conversationId }),
    owner: requestId,
    prompt: request.prompt,
    ...(request.systemPrompt && { systemPrompt: request.systemPrompt }),
    toolResults,
    ...(plan.contextLength && { contextLength: plan.contextLength }),
    ...(plan.maxOutputTokens && { maxOutputTokens: plan.maxOutputTokens }),
  });
}
