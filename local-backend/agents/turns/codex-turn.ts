// One turn with a Codex tool that stays open. Whatever ends it first counts: later words of the tool are nobody's.

import { conversationRecoveryContext } from '../../../config/contracts/agents/conversation-seed.ts';
import {
  isBackgroundThread,
  providerDispatchThreadKey,
} from '../../../config/contracts/agents/provider-threads.ts';
import { redactAgentPublicText } from '../../../config/contracts/agents/public-failure-text.ts';
import type { AgentRunRequest } from '../../../config/contracts/agents/run-request.ts';
import type { Emit } from '../../../config/contracts/agents/turn-events.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { CodexLease, CodexSessions } from '../codex/live-sessions.ts';
import type { CodexDynamicToolBroker } from '../codex/tool-broker.ts';
import { codexContextUsage } from '../codex/turn-projections.ts';
import type { ProcessTurnPlan, ProviderStreamEvent } from '../drivers/provider-driver.ts';
import { providerFailureReceipt } from '../drivers/provider-failures.ts';
import type { AgentSessionService } from '../sessions/agent-session-service.ts';
import type { BoundThread, ProviderConversations } from '../sessions/provider-conversations.ts';
import { createProviderActivityDeadline, type ProviderActivityDeadline } from './activity-deadline.ts';
import { tellWords } from './program-words.ts';
import type { RunningTurn } from './run-registry.ts';

/**
 * Runs one turn on a session leased for the thread, racing the tool's answer against the abort of
 * the turn. Events from the session restart an idle deadline, pause it while a host tool works,
 * and pass on to the caller as words or context usage. Tool calls go to the broker under the
 * request's id, and those still open are rejected however the race ends. Last, the lease is either
 * stopped or released, depending on the thread and on whether the turn was aborted.
 */
export interface CodexTurnServices {
  codex: CodexSessions;
  broker: CodexDynamicToolBroker;
  conversations: ProviderConversations;
  sessions: AgentSessionService;
}

export interface CodexRun {
  plan: ProcessTurnPlan;
  thread: BoundThread;
  request: AgentRunRequest;
  turn: RunningTurn;
}

/** The caller writes the closing event. */
export async function runCodexAppServerStream(
  run: CodexRun,
  services: CodexTurnServices,
  emit: Emit,
): Promise<void> {
  const { plan, thread, request, turn } = run;
  const { requestId, signal } = turn;
  const { broker, conversations } = services;
  const lease = await services.codex.lease(thread, plan, request.tools ?? []);
  // Told as an event and a normal return, not a throw. No deadline or listener exists yet, so
  // nothing needs undoing.
  if (!lease) {
    const busy = failure('AGENT_CONVERSATION_ANSWERING');
    return emit('error', providerFailureReceipt(busy, busy.message, requestId));
  }
  // The clock starts here, so waiting for the lease doesn't count as silence. The wish is clamped:
  // 1000 becomes 5000, and a missing value becomes 600000.
  const deadline = createProviderActivityDeadline({
    timeoutMs: request.timeoutMs,
    onIdle: () => turn.end('AGENT_CLI_TIMEOUT'),
  });
  // It can only reject, so it never wins the race with a value.
  const ended = Promise.withResolvers<never>();
  const end = () => ended.reject(signal.reason);
  signal.addEventListener('abort', end, { once: true });
  try {
    // A signal that aborted during the wait for the lease won't fire again for a listener added
    // afterwards. Without this check such a turn would still be started.
    signal.throwIfAborted();
    const { conversationId } = await Promise.race([
      answerOf(run, services, lease, deadline, emit),
      ended.promise,
    ]);
    broker.rejectRequest(requestId, failure('CODEX_DYNAMIC_TOOL_TURN_SETTLED'));
    // A background thread's session is stopped even after a good answer, while others are handed
    // back.
    if (isBackgroundThread(thread.threadKey, requestId)) await stop(lease);
    else lease.release();
    conversations.remember(thread, conversationId);
    emit('conversation', { conversationId });
  } catch (error) {
    // After a timeout, open tool calls are told that the turn stopped, while the caller still gets
    // the timeout error itself. Any other error reaches both unchanged.
    const isLate = failureOf(error).code === 'AGENT_CLI_TIMEOUT';
    broker.rejectRequest(requestId, isLate ? failure('CODEX_DYNAMIC_TOOL_TURN_STOPPED') : (error as Error));
    // The signal decides here, not the kind of error: after an abort the tool may still be
    // working, so it has to be stopped. If the session failed by itself, releasing the lease is
    // enough.
    if (signal.aborted) await stop(lease);
    else lease.release();
    throw error;
  } finally {
    signal.removeEventListener('abort', end);
    deadline.clear();
  }
}

/**
 * A failed stop is only logged. Thrown, it would replace the error that ended the turn, or spoil
 * one that already has its answer.
 */
async function stop(lease: CodexLease): Promise<void> {
  try {
    await lease.stop();
  } catch (error) {
    console.error('AGENT_CLI_INTERRUPT_CLEANUP_FAILED', error);
  }
}

function answerOf(
  { plan, thread, request, turn }: CodexRun,
  { broker, conversations, sessions }: CodexTurnServices,
  { session }: CodexLease,
  deadline: ProviderActivityDeadline,
  emit: Emit,
) {
  const { requestId, signal } = turn;
  const { projectId, threadKey = '', dispatchRoot, timeoutMs, toolResults, outputSchema } = request;
  const { provider, model } = plan;

  function tellUsage(last: JsonObject, modelContextWindow: number | undefined): void {
    const usage = codexContextUsage({ last, modelContextWindow });
    if (!usage) return;
    const contextUsage = { ...usage, threadKey, provider, model };
    // Until the session has a thread id there is nothing to file the usage under, so it is emitted
    // but not remembered.
    if (session.threadId) conversations.remember(thread, session.threadId, { contextUsage });
    emit('context-usage', contextUsage);
  }

  function onEvent(event: ProviderStreamEvent): void {
    if (signal.aborted) return;
    // Starts and finishes must pair up. With two tools at once the count goes 1, 2, 1, 0, and the
    // clock runs again only at 0; touches in between do nothing.
    if (event.type === 'host.tool.started') deadline.pause();
    else if (event.type === 'host.tool.finished') deadline.resume();
    else deadline.touch();
    if (event.type === 'context.usage') tellUsage(event.usage, event.modelContextWindow);
    else tellWords(event, emit);
  }

  /** A conversation that Codex doesn't know: begun with another provider, or before it had its tools. */
  async function recall(): Promise<string> {
    if (!projectId) return '';
    // A failed read counts as no conversation, so the turn goes on without the recollection.
    const conversation = objectOf(await sessions.getConversation(projectId, threadKey).catch(() => null));
    const messages = listOf(conversation.messages).filter(isObject);
    const sent = messages.findLastIndex(({ role }) => role === 'user');
    // The new question may already be stored, and recalling it too would put it to the tool twice.
    // With user A, assistant B, user C and the prompt C, the index is 2 and only A and B are kept.
    // If the last user text differs from the prompt, everything stays.
    const isSent = textOf(messages[sent]?.text).trim() === request.prompt.trim();
    return conversationRecoveryContext({
      ...conversation,
      messages: isSent ? messages.slice(0, sent) : messages,
    });
  }

  return session.startTurn({
    prompt: request.prompt,
    ...(request.systemPrompt && { systemPrompt: request.systemPrompt }),
    reasoningEffort: plan.reasoningEffort ?? null,
    reasoningSummary: plan.reasoningSummary,
    ...(timeoutMs && { timeoutMs }),
    ...(toolResults && { toolResults }),
    outputSchema,
    recall,
    admitDispatch: () =>
      sessions.admitProviderDispatch({
        ...(projectId && { projectId }),
        requestId,
        ...(dispatchRoot && { dispatchRoot }),
        provider,
        threadKey: providerDispatchThreadKey(threadKey, requestId, dispatchRoot),
        model,
      }),
    onEvent,
    // A tool that only tells that it tries again does nothing: it is no sign of life.
    onDiagnostic(text, isLog) {
      if (signal.aborted) return;
      emit('diagnostic', { text: redactAgentPublicText(text), ...(isLog && { isLog }) });
    },
    // Because the function is async, the throw reaches the session as a rejected promise, and no
    // call gets to the broker once the turn is aborted.
    onToolCall: async (call) => {
      if (signal.aborted) throw failure('CODEX_DYNAMIC_TOOL_TURN_STOPPED');
      return broker.request(requestId, emit, call, timeoutMs);
    },
  });
}
