// Makes ready what an endpoint gets to read in this turn: what was said before, what came of its calls, and what is new.
import {
  canonicalSeedMessages,
  unansweredMessages,
} from '../../../config/contracts/agents/conversation-seed.ts';
import type { AgentRunRequest } from '../../../config/contracts/agents/run-request.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import type { HttpTurnPlan } from '../drivers/provider-driver.ts';
import type { AgentSessionService } from '../sessions/agent-session-service.ts';
import { recoverHostToolResults } from './host-tool-results.ts';
import type { HttpConversationStore, HttpProviderTurn } from './http-conversations.ts';
import type { TurnInput } from './turn-messages.ts';

/**
 * Opens a turn for an HTTP provider in three steps: the controller context is verified, tool
 * results are recovered from the store, and then the store begins the turn with the request's id
 * as its owner. Each step awaits the one before, so a rejected check ends the turn before the
 * store is reached. The project's own record of the conversation is read just before the last
 * step, and only when no tool exchange is open.
 */
export interface TurnPreparation {
  namespace: string;
  requestId: string;
  conversationId?: string;
  request: AgentRunRequest;
  plan: HttpTurnPlan;
  store: HttpConversationStore;
  sessions: AgentSessionService;
  toolTokens: number;
}

export async function beginHttpProviderConversationTurn(
  preparation: TurnPreparation,
): Promise<HttpProviderTurn> {
  const { namespace, requestId, conversationId, request, plan, store, sessions, toolTokens } = preparation;
  const { projectId, threadKey = '', prompt, systemPrompt = '' } = request;
  // An absent or empty id makes this falsy, and spreading it adds no key, so the store meets a
  // missing field instead of an undefined one.
  const named = conversationId && { conversationId };
  const place = { ...(projectId && { projectId }), ...(threadKey && { threadKey }) };
  // Whether it belongs here is settled before anything is read or changed for it.
  const controllerContext =
    request.controllerContext &&
    (await sessions.verifyControllerProviderContext({
      controllerContext: request.controllerContext,
      projectId: projectId ?? '',
      threadKey,
      provider: plan.provider,
      systemPrompt,
      prompt,
    }));
  const toolResults = await recoverHostToolResults({
    store,
    namespace,
    ...named,
    ...place,
    ...(request.toolResults && { toolResults: request.toolResults }),
    agentSessionService: sessions,
  });
  // This means that no tool exchange is open, not that the conversation is new. One recovered
  // result gives a length of 1, so the turn continues that exchange and takes no seed.
  const isFirst = toolResults.length === 0 && store.pendingCalls(namespace, conversationId).length === 0;
  return store.begin({
    namespace,
    ...named,
    owner: requestId,
    toolTokens,
    prompt,
    systemPrompt,
    toolResults,
    ...(isFirst && (await saidBefore(request, sessions))),
    ...(controllerContext && { controllerContext }),
    ...(plan.contextLength && { contextLength: plan.contextLength }),
    ...(plan.maxOutputTokens && { maxOutputTokens: plan.maxOutputTokens }),
  });
}

/** What the project knows of the conversation. An answer doesn't fail for want of it. */
async function saidBefore(
  { projectId, threadKey, prompt, seedBeforeMessageId: before }: AgentRunRequest,
  sessions: AgentSessionService,
): Promise<Pick<TurnInput, 'seedMessages' | 'unanswered'>> {
  if (!projectId || !threadKey) return {};
  // The two conversions stand inside the try as well, so a record that they choke on costs the
  // seed and not the turn.
  try {
    const conversation = await sessions.getConversation(projectId, threadKey);
    if (!isObject(conversation)) return {};
    return {
      seedMessages: canonicalSeedMessages(conversation, prompt, before),
      unanswered: unansweredMessages(conversation, before),
    };
  } catch {
    return {};
  }
}
