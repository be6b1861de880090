// One turn with an endpoint that speaks chat completions. Its tool calls are handed on, never carried out here. After the first
// word, or the first piece of a call, nothing is tried again: it could be said or done twice.

import { providerDispatchThreadKey } from '../../../config/contracts/agents/provider-threads.ts';
import type { AgentRunRequest } from '../../../config/contracts/agents/run-request.ts';
import type { Emit, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { boundedJson } from '../../network/bounded-body.ts';
import { chatCompletionsDriver, requestBody } from '../drivers/chat-completions-driver.ts';
import { MAX_ANSWER } from '../drivers/chat-completions-stream.ts';
import type { HttpTurnPlan, ProviderStreamEvent, ProviderTurnResult } from '../drivers/provider-driver.ts';
import { invalidProviderResponse, providerHttpError, startOf } from '../drivers/provider-failures.ts';
import type { RefusalMemory } from '../drivers/refused-parts.ts';
import { authorizationHeaders } from '../providers/provider-credentials.ts';
import type { AgentSessionService } from '../sessions/agent-session-service.ts';
import { contextBudgets } from '../transcripts/context-budgets.ts';
import type { FittedTools } from '../transcripts/fitting-tools.ts';
import type { HttpConversationStore, HttpProviderTurn } from '../transcripts/http-conversations.ts';
import { beginHttpProviderConversationTurn } from '../transcripts/turn-opening.ts';
import {
  blocksEmptyProviderRetry,
  canRetryEmptyProviderStream,
  createProviderActivityDeadline,
  httpProviderTimeoutMs,
  type ProviderActivityDeadline,
  shouldTouchProviderActivity,
} from './activity-deadline.ts';
import { tellWords } from './program-words.ts';
import { createProviderHttpTransport, type ProviderHttpTransport } from './provider-transport.ts';
import type { RunningTurn } from './run-registry.ts';

export interface HttpTurnServices {
  transcripts: HttpConversationStore;
  sessions: AgentSessionService;
}

/**
 * One object goes through every step of the turn. withOpenTurn may replace `fitted` while the
 * conversation opens, so the later steps read it from the run once that is done.
 */
export interface HttpRun {
  plan: HttpTurnPlan;
  /** Of the provider's conversations. */
  namespace: string;
  request: AgentRunRequest;
  turn: RunningTurn;
  conversationId?: string;
  refusals: RefusalMemory;
  /** Those of the request that its model has room for. */
  fitted: FittedTools;
  /** Told when the provider has taken the conversation up. */
  bind(conversationId: string): void;
}

export interface HttpAnswer {
  text: string;
  toolCalls: readonly ProviderToolCall[];
  conversationId: string;
}

/**
 * The first request counts too: after one failure the streamed turn announces 2/4.
 */
const MAX_ATTEMPTS = 4;
/** Answers that came whole, and said nothing: that may be an accident, but not twice. */
const EMPTY: ReadonlySet<string> = new Set([
  'AGENT_PROVIDER_RESPONSE_INVALID',
  'AGENT_PROVIDER_EMPTY_RESPONSE',
]);
/** The same would come of it again. */
const SETTLED: ReadonlySet<string> = new Set([
  'AGENT_PROVIDER_LENGTH_USED_UP',
  'AGENT_PROVIDER_CONTENT_FILTERED',
  'AGENT_PROVIDER_UNREACHABLE',
]);

/**
 * How many requests an error allows in all, the first included. A cut stream gives 4, an empty
 * answer 2, a filtered one 1. A policy of zero automatic retries comes before the code and gives 1
 * for whatever went wrong.
 */
function attemptsFor({ dispatchRoot }: AgentRunRequest, error: unknown): number {
  const { code } = failureOf(error);
  if (dispatchRoot?.policy.automaticRetries === 0 || SETTLED.has(code)) return 1;
  return EMPTY.has(code) ? 2 : MAX_ATTEMPTS;
}

/** What both ways of asking share: the conversation is held, and let go of in any case. */
async function withOpenTurn<Answer>(
  run: HttpRun,
  { transcripts, sessions }: HttpTurnServices,
  work: (opened: HttpProviderTurn, transport: ProviderHttpTransport) => Promise<Answer>,
): Promise<Answer> {
  const { plan, namespace, request, turn, conversationId } = run;
  const { requestId, signal } = turn;
  // Kept as a function because it may run twice. It reads `run.fitted` when called, so the second
  // opening reckons with 0 tool tokens.
  const begin = () =>
    beginHttpProviderConversationTurn({
      namespace,
      requestId,
      ...(conversationId && { conversationId }),
      request,
      plan,
      store: transcripts,
      sessions,
      toolTokens: run.fitted.toolTokens,
    });
  const opened = await begin().catch((error) => {
    // An output schema together with tools marks the request that can do without its tools. Where
    // no tools were fitted there is nothing to give up, and the error goes on.
    const isJudge = request.outputSchema !== undefined && run.fitted.tools.length > 0;
    if (!isJudge || failureOf(error).code !== 'AGENT_ACTIVE_CONTEXT_TOO_LARGE') throw error;
    // A small model judges by what it is told, rather than not at all.
    run.fitted = { tools: [], isBrief: true, toolTokens: 0 };
    // Not caught again: if the conversation is still too large, the caller gets that error.
    return begin();
  });
  const { projectId, threadKey = '', dispatchRoot } = request;
  // The transport calls this before each request, so repeats within the turn are admitted one by
  // one as well.
  const admit = () =>
    sessions.admitProviderDispatch({
      ...(projectId && { projectId }),
      requestId,
      ...(dispatchRoot && { dispatchRoot }),
      provider: plan.provider,
      ...(threadKey && { threadKey: providerDispatchThreadKey(threadKey, requestId, dispatchRoot) }),
      model: plan.model,
    });
  const transport = createProviderHttpTransport(plan, { admit });
  try {
    // The turn may have ended while the conversation was opening. Checked inside the try, so that
    // the conversation is let go of here too.
    signal.throwIfAborted();
    // The await matters: a bare return would run the finally block, and close the transport, while
    // the work still goes on.
    return await work(opened, transport);
  } finally {
    // Comes after the work, and so after its commit. A failure to close is swallowed below, or it
    // would take the place of the answer or of the real error.
    transcripts.release(opened.conversationId, requestId);
    await transport.close().catch(() => {});
  }
}

/** Once more where the endpoint has refused what it can do without. */
async function send(
  run: HttpRun,
  opened: HttpProviderTurn,
  transport: ProviderHttpTransport,
  stream: boolean,
): Promise<Response> {
  const { plan, request, turn, refusals, fitted } = run;
  const { toolChoice, outputSchema } = request;
  const { tools, isBrief } = fitted;
  // The limit on the answer comes from the context budgets and overrides the plan's own
  // `maxOutputTokens` in the body.
  const { outputTokens } = contextBudgets(plan);
  const headers = {
    'Content-Type': 'application/json',
    ...authorizationHeaders(plan, undefined, opened.conversationId),
  };
  // No counter ends this loop. It goes round only while `learn` returns true, and stops with a
  // good response or an error.
  for (;;) {
    // The refusals are asked for anew each round, so that what was just learned shapes the next
    // body.
    const options = { stream, tools, isBrief, toolChoice, outputSchema, refused: refusals.of(plan) };
    const body = requestBody({ ...plan, maxOutputTokens: outputTokens }, opened.messages, options);
    const response = await transport.fetch({ headers, body: JSON.stringify(body), signal: turn.signal });
    if (response.ok) return response;
    // A body can be read only once, so its beginning is kept and given both to `learn` and to the
    // error.
    const said = await startOf(response);
    if (!refusals.learn(plan, body, response.status, said)) throw await providerHttpError(response, said);
  }
}

/** The whole answer at once. */
export function runHttpAgent(run: HttpRun, services: HttpTurnServices): Promise<HttpAnswer> {
  const { plan, request, turn } = run;
  return withOpenTurn(run, services, async (opened, transport) => {
    // One timer spans all attempts, unlike the streamed turn, whose deadline is pushed on by
    // activity.
    const end = () => turn.end('AGENT_PROVIDER_TIMEOUT');
    const timer = setTimeout(end, httpProviderTimeoutMs(request.timeoutMs));
    try {
      for (let attempt = 1; ; attempt += 1) {
        // Outside the inner try on purpose: an error in sending ends the turn at once, and only
        // reading, parsing and committing can lead to a second request.
        const response = await send(run, opened, transport, false);
        try {
          const result = chatCompletionsDriver.parseFinal(
            plan,
            await boundedJson(response, MAX_ANSWER),
            undefined,
            run.fitted.tools,
          );
          const { text = '', toolCalls = [] } = result;
          // Committed before it is bound, since the id to tell is the one the commit returns.
          const { conversationId } = services.transcripts.commit(opened, { ...result, text, toolCalls });
          run.bind(conversationId);
          return { text, toolCalls, conversationId };
        } catch (error) {
          // Only the empty kinds get past the first test. The first empty answer has 1 >= 2 and is
          // asked for again, the second has 2 >= 2 and is thrown.
          if (!EMPTY.has(failureOf(error).code) || attempt >= attemptsFor(request, error)) throw error;
        }
      }
    } finally {
      clearTimeout(timer);
    }
  });
}

const WITHOUT_TOOLS = '这个模型不能使用工具，只用文字回答。';
const BROKEN_OFF: ReadonlySet<string> = new Set(['ECONNRESET', 'AGENT_PROVIDER_STREAM_TRUNCATED']);

/**
 * Lives as long as the turn, not one request. `hasSpoken` is never set back, so a later attempt
 * can't forget what was already told.
 */
interface StreamedAttempt {
  text: string;
  hasSpoken: boolean;
}

/** The answer as it comes. The caller writes the closing event. */
export function runHttpAgentStream(run: HttpRun, services: HttpTurnServices, emit: Emit): Promise<void> {
  const { plan, request, turn } = run;
  return withOpenTurn(run, services, async (opened, transport) => {
    const deadline = createProviderActivityDeadline({
      timeoutMs: request.timeoutMs,
      onIdle: () => turn.end('AGENT_PROVIDER_TIMEOUT'),
    });
    // Shared by all attempts, so that the conversation is bound and announced once, however often
    // it is called.
    const open = openOnce(run, opened, emit);
    const said: StreamedAttempt = { text: '', hasSpoken: false };
    try {
      for (let attempt = 0; ; attempt += 1) {
        try {
          const result = await streamOnce(run, opened, transport, { deadline, emit, open, said });
          const { toolCalls = [], ...rest } = result;
          // What was told is what is kept: the text comes from `said`, not from the result. Tool
          // calls are emitted only after this, so the conversation already holds them when someone
          // acts on them.
          const { contextUsage } = services.transcripts.commit(opened, {
            ...rest,
            text: said.text,
            toolCalls,
          });
          const { threadKey } = request;
          const { provider, model } = plan;
          emit('context-usage', { ...contextUsage, ...(threadKey && { threadKey }), provider, model });
          for (const call of toolCalls) emit('toolcall', call);
          return;
        } catch (error) {
          const maxAttempts = attemptsFor(request, error);
          const mayRetry = canRetryEmptyProviderStream({
            attempt,
            maxAttempts,
            output: said.text,
            emittedContent: said.hasSpoken,
            error,
            aborted: turn.signal.aborted,
          });
          // A turn that was ended keeps its own error. Only a break in a turn still wanted, after
          // something was told, may be renamed as interrupted.
          if (!mayRetry) throw said.hasSpoken && !turn.signal.aborted ? asInterrupted(error) : error;
          // The silence of the failed attempt must not count against the next.
          deadline.touch();
          // The attempt may have failed before any response came. Opening here puts the
          // conversation event ahead of the notice.
          open();
          // `attempt` counts from 0, and the notice names the coming one: after the first failure
          // 0 + 2 gives 2/4.
          const text = `第三方 Agent API 在输出工具调用前中断，正在自动续连（${attempt + 2}/${maxAttempts}）。`;
          emit('diagnostic', { text });
        }
      }
    } finally {
      deadline.clear();
    }
  });
}

/** A line that broke after the first word: whether there was more, nobody knows. */
function asInterrupted(error: unknown): unknown {
  // Any other error is passed on as it is. The renamed one keeps the first as its cause.
  if (!BROKEN_OFF.has(failureOf(error).code)) return error;
  const text = '连接已中断，本次回复的结果未知。';
  return failure('AGENT_CONNECTION_INTERRUPTED', { text }, { cause: error });
}

function openOnce(
  { bind }: HttpRun,
  { conversationId, compaction }: HttpProviderTurn,
  emit: Emit,
): () => void {
  let isOpen = false;
  return () => {
    if (isOpen) return;
    // Set before the calls below, so that an error in one of them doesn't lead to a second
    // binding.
    isOpen = true;
    bind(conversationId);
    if (compaction) {
      const { beforeTokens, afterTokens, budget } = compaction;
      emit('compaction', { mode: 'automatic', beforeTokens, afterTokens, budget });
    }
    emit('conversation', { conversationId });
  };
}

interface StreamTools {
  deadline: ProviderActivityDeadline;
  emit: Emit;
  open(): void;
  said: StreamedAttempt;
}

async function streamOnce(
  run: HttpRun,
  opened: HttpProviderTurn,
  transport: ProviderHttpTransport,
  { deadline, emit, open, said }: StreamTools,
): Promise<ProviderTurnResult> {
  const response = await send(run, opened, transport, true);
  deadline.touch();
  if (!response.body) {
    throw failure('AGENT_PROVIDER_STREAM_INVALID', { text: '第三方 Agent API 未返回可读取的响应。' });
  }
  open();
  const { tools } = run.fitted;
  // Asked after sending, because this very request may have taught that tools are refused.
  if (tools.length > 0 && run.refusals.of(run.plan).has('tools')) emit('diagnostic', { text: WITHOUT_TOOLS });
  function tell(events: readonly ProviderStreamEvent[]): void {
    for (const event of joinedWords(events)) {
      if (shouldTouchProviderActivity(event)) deadline.touch();
      if (blocksEmptyProviderRetry(event)) said.hasSpoken = true;
      // Follows the text as the listener has it: a delta adds to it, a replacement discards all
      // that came before.
      if (event.type === 'assistant.delta') said.text += event.text;
      if (event.type === 'assistant.replaced') said.text = event.text;
      tellWords(event, emit);
    }
  }
  // Some endpoints answer a streaming request with one JSON body. Its text is told as a single
  // delta and taken out of the result, since the caller commits `said.text`.
  if (response.headers.get('content-type')?.startsWith('application/json')) {
    const body = await boundedJson(response, MAX_ANSWER);
    const { text = '', ...result } = chatCompletionsDriver.parseFinal(run.plan, body, undefined, tools);
    if (text !== '') tell([{ type: 'assistant.delta', text }]);
    return result;
  }
  const decoder = chatCompletionsDriver.createStreamDecoder(run.plan, tools);
  // Holds back the bytes of a character split between chunks: with two of the three bytes of 中 in
  // one chunk, it comes out whole with the next.
  const text = new TextDecoder();
  // Leaving the loop cancels what may still come.
  for await (const chunk of response.body) {
    tell(decoder.push(text.decode(chunk, { stream: true })));
    if (decoder.isComplete?.()) break;
  }
  // Told before the check below, so that last words held by the decoder count as an answer.
  tell(decoder.close?.() ?? []);
  const result = decoder.finish(opened.conversationId);
  // Blank text without a tool call is no answer. The finish reason is put into the shape of a
  // plain response, so that the failure can be judged by it.
  if (said.text.trim() === '' && !result.toolCalls?.length) {
    throw invalidProviderResponse({ choices: [{ finish_reason: result.finishReason, message: {} }] });
  }
  return result;
}

/** Pieces that came together are told together. */
function joinedWords(events: readonly ProviderStreamEvent[]): ProviderStreamEvent[] {
  const joined: ProviderStreamEvent[] = [];
  let words: string[] = [];
  for (const [index, event] of events.entries()) {
    const isWord = event.type === 'assistant.delta' || event.type === 'assistant.reasoning.delta';
    if (isWord) words.push(event.text);
    // Looks one event ahead and waits while the kind stays the same. Deltas "He" and "llo"
    // followed by reasoning "x" become "Hello" and "x". The order is kept, and any other event
    // parts the runs.
    if (isWord && events[index + 1]?.type === event.type) continue;
    joined.push(isWord ? { ...event, text: words.join('') } : event);
    words = [];
  }
  return joined;
}
