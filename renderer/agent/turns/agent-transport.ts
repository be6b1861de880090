// The page's way to the server's agent routes. Around each turn it keeps the server up, keeps the window from closing, and has
// the project know of the request before it leaves and after it ended.
import { providerThreadKey } from '../../../config/contracts/agents/provider-threads.ts';
import type {
  AgentRunRequest,
  DeclaredTool,
  DispatchBudgetPolicy,
  ProviderDispatchRoot,
  ProviderToolResult,
  ToolChoice,
} from '../../../config/contracts/agents/run-request.ts';
import type {
  AgentContextUsage,
  AgentRunStreamEvents,
  HostToolRequest,
  ProviderToolCall,
} from '../../../config/contracts/agents/turn-events.ts';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, parsedJson, textOf } from '../../../config/contracts/json-values.ts';
import { eventFrames, readEventFrame } from '../../../config/contracts/values/event-frames.ts';
import { nonRetryableProviderFailure, providerFailureError } from '../answers/public-failure.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import { outcomeUnknown } from '../methods/agent-method.ts';
import { serverLost, untilLost } from './lost-server.ts';
import { coalesceStreamEvents } from './stream-events.ts';

/** Which of the user's providers answers, and with which model. */
export interface ChosenProvider {
  provider: string;
  model?: string;
}

export type TransportEvent =
  | { type: 'run.started' | 'run.completed' }
  | { type: 'run.failed'; detail: string }
  | { type: 'conversation.bound'; conversationId: string }
  | { type: 'assistant.delta' | 'assistant.replaced' | 'assistant.reasoning.delta' | 'notice'; text: string }
  | { type: `assistant.commentary.${'delta' | 'replaced' | 'completed'}`; text: string; itemId: string }
  | { type: 'context.usage'; usage: AgentRunStreamEvents['context-usage'] };

/**
 * The stamp is put on by runStream, so that whoever listens to several turns can tell their events
 * apart.
 */
export type AgentTransportEvent = TransportEvent & { requestId: string; at: number };

export interface TurnRequest extends ChosenProvider {
  prompt: string;
  systemPrompt?: string;
  projectId: string;
  threadKey: string;
  conversationId?: string;
  skillId?: string;
  tools?: readonly DeclaredTool[];
  toolResults?: readonly ProviderToolResult[];
  toolChoice?: ToolChoice;
  outputSchema?: unknown;
  controllerContext?: JsonObject;
  seedBeforeMessageId?: string;
  /**
   * Without a root of its own the turn is the root: its request id and its thread key are filled
   * in by requestFor.
   */
  budget?: { rootRequestId?: string; rootThreadKey?: string; policy: DispatchBudgetPolicy };
  /** Nobody watches it, and it has a history of its own. */
  background?: boolean;
  /** Its model has read words of others. */
  ofOthers?: boolean;
  /** Or pictures that may be theirs. */
  hasSeen?: boolean;
  /**
   * Ends the request to the server and the wait of answerCall. A turn that fails after it fired is
   * settled as cancelled, whatever the error was.
   */
  signal?: AbortSignal;
  onRequestId?(requestId: string): void;
  onEvent?(event: AgentTransportEvent): void;
  /** For a provider that waits for the result, as long as it does. */
  answerCall?(
    call: HostToolRequest,
    stillWaits: AbortSignal,
  ): Promise<{ success: boolean; content: string; contentItems?: unknown }>;
}

/**
 * With cancelled set, the text and the calls are what had arrived until then.
 */
export interface TurnAnswer {
  requestId: string;
  text: string;
  toolCalls: readonly ProviderToolCall[];
  cancelled: boolean;
}

export interface ContextCompaction {
  beforeTokens: number;
  afterTokens: number;
  budget: number;
  compactionCount: number;
}

export interface TransportHost {
  fetch(path: string, options?: RequestInit): Promise<Response>;
  /** Answers how to let the server go again. */
  holdServer(): Promise<() => void>;
  /** Answers how to let the window close again. */
  guardExit(message: string, signal?: AbortSignal): () => void;
  ledger: ProviderRequestLedger;
  /** What keeps the chosen model from being used, in a sentence. */
  catalogProblem(chosen: ChosenProvider): Promise<string | undefined>;
}

export type AgentTransport = ReturnType<typeof createAgentTransport>;

const EXIT_MESSAGE = '模型请求仍在进行，请完成后重试退出。';
/** The longest that the server waits: a person may have to decide first. */
const PATIENCE_MS = 600_000;
/**
 * Goes out as the policy of the dispatch root of a background turn, which is its own root.
 */
const BACKGROUND_POLICY: DispatchBudgetPolicy = {
  providerHttp: 1,
  automaticRetries: 0,
  auxiliaryProviderRequests: 0,
};

const newRequestId = () => `${Date.now()}-${Math.random().toString(36).slice(2)}`;
const post = (body: object, signal?: AbortSignal): RequestInit => ({
  method: 'POST',
  body: JSON.stringify(body),
  ...(signal && { signal }),
});

export interface Conversation {
  readonly projectId: string;
  readonly threadKey: string;
}

export function createAgentTransport(host: TransportHost) {
  const { ledger } = host;

  // The server is held before the work begins and let go when it has ended, also by an error. The
  // await in the return matters: without it the release would run as soon as the work had started.
  async function withServer<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const release = await host.holdServer().catch(serverLost);
    try {
      return await work();
    } finally {
      release();
    }
  }

  // Builds the body for the server. Optional fields are left out when they are empty, but
  // outputSchema only when it is undefined, as a schema may also be false. The thread key sent is
  // the one that providerThreadKey derives, while the dispatch root keeps the caller's own.
  function requestFor(request: TurnRequest, requestId: string): AgentRunRequest & { skillId?: string } {
    const { threadKey, conversationId, budget, background = false } = request;
    const dispatchRoot: ProviderDispatchRoot | undefined = budget && {
      requestId: budget.rootRequestId ?? requestId,
      threadKey: budget.rootThreadKey ?? threadKey,
      policy: budget.policy,
    };
    const { provider, model, prompt, systemPrompt, projectId, skillId, tools, toolResults } = request;
    const { toolChoice, outputSchema, controllerContext, seedBeforeMessageId } = request;
    return {
      requestId,
      provider,
      ...(model && { model }),
      prompt,
      ...(systemPrompt && { systemPrompt }),
      projectId,
      ...(conversationId && { conversationId }),
      threadKey: providerThreadKey(threadKey, requestId, conversationId, background),
      ...(skillId && { skillId }),
      ...(tools && { tools }),
      ...(toolResults && { toolResults }),
      ...(toolChoice && { toolChoice }),
      ...(outputSchema !== undefined && { outputSchema }),
      ...(controllerContext && { controllerContext }),
      ...(seedBeforeMessageId && { seedBeforeMessageId }),
      ...(dispatchRoot && { dispatchRoot }),
      timeoutMs: PATIENCE_MS,
    };
  }

  // Takes one turn from the check of its model to its entry in the ledger. The order counts: the
  // id is told first, then the ledger learns of the request, and only then does it leave. Every
  // failure after that passes through the one catch, which settles the entry, tells the listener
  // and throws on.
  async function runStream(request: TurnRequest): Promise<TurnAnswer> {
    const { provider, projectId, signal } = request;
    // Comes before the id, the events and the ledger, so a model that can't be used leaves no
    // trace of a turn.
    const problem = await host.catalogProblem(request);
    if (problem) throw failure('AGENT_PROVIDER_MODEL_UNAVAILABLE', { text: problem });
    const requestId = newRequestId();
    const tell = (event: TransportEvent) => request.onEvent?.({ ...event, requestId, at: Date.now() });
    const body = requestFor(request, requestId);
    request.onRequestId?.(requestId);
    tell({ type: 'run.started' });
    const { prompt, threadKey, conversationId, model, ofOthers, hasSeen } = request;
    const { dispatchRoot } = body;
    // Waited for, and outside the try: if the entry can't be written, nothing is sent.
    await ledger.start({
      requestId,
      provider,
      prompt,
      ...(conversationId && { conversationId }),
      threadKey,
      projectId,
      ...(dispatchRoot && { dispatchRoot }),
      ...(model && { model }),
      ...(ofOthers && { ofOthers }),
      ...(hasSeen && { hasSeen }),
    });
    // Parts a failure to get hold of the server, after which nothing can have arrived, from one in
    // or after the request.
    let isSent = false;
    try {
      return await withServer(async () => {
        isSent = true;
        const response = await host.fetch('/agent/run-stream', post(body, signal)).catch(serverLost);
        // A refusal comes as a plain answer and not as a stream, so it is read whole and made into
        // an error with its status.
        if (!response.ok || !response.body) {
          const answer = parsedJson(await response.text());
          throw providerFailureError(answer, response.statusText || 'Agent bridge 请求失败', response.status);
        }
        const answer = await read(response.body, request, requestId, tell);
        // The server's own word that it was cancelled is no error: the turn returns normally,
        // run.completed is told, and the caller has to look at cancelled.
        if (answer.cancelled) await ledger.settleCancelledIfRunning(requestId, projectId);
        else await ledger.complete(requestId, answer.text, projectId);
        tell({ type: 'run.completed' });
        return answer;
      });
    } catch (error) {
      const detail = messageOf(error);
      const isAborted = signal?.aborted === true;
      // What was sent and not refused may have arrived: nobody repeats it by himself.
      const isOpen = !isAborted && isSent && !nonRetryableProviderFailure(error);
      // A ledger that fails here must not hide why the turn failed, so its own error is dropped.
      await settleFailure(requestId, projectId, error, isAborted, isOpen).catch(() => {});
      tell({ type: 'run.failed', detail });
      throw isOpen ? outcomeUnknown(error) : error;
    }
  }

  async function settleFailure(
    requestId: string,
    projectId: string,
    error: unknown,
    isAborted: boolean,
    isOpen: boolean,
  ): Promise<void> {
    const message = messageOf(error);
    // The abort is asked first, since stopping a request also makes it fail with an error.
    if (isAborted) await ledger.settleCancelledIfRunning(requestId, projectId);
    else if (isOpen) await ledger.unknown(requestId, `RUN_OUTCOME_UNKNOWN: ${message}`, projectId, error);
    else await ledger.fail(requestId, message, projectId, error);
  }

  // Reads the stream frame by frame until done, cancelled or error. Text and tool calls gather
  // here and go back with the answer; the rest is told as it comes. Frames after the closing one
  // are not read.
  async function read(
    body: ReadableStream<Uint8Array>,
    request: TurnRequest,
    requestId: string,
    tell: (event: TransportEvent) => void,
  ): Promise<TurnAnswer> {
    const toolCalls: ProviderToolCall[] = [];
    const stream = new AbortController();
    // Fires when the reading ends in whatever way, or earlier when the caller aborts, so no
    // answerCall is left waiting for a turn that is over.
    const stillWaits = AbortSignal.any([stream.signal, ...(request.signal ? [request.signal] : [])]);
    let text = '';
    try {
      for await (const frames of eventFrames(untilLost(body as unknown as AsyncIterable<Uint8Array>))) {
        for (const frame of coalesceStreamEvents(frames)) {
          const { event, data: json } = readEventFrame(frame);
          const data = objectOf(parsedJson(json));
          const said = textOf(data.text);
          if (event === 'chunk') {
            // A chunk adds to the text unless it replaces all of it: "Hel" and "lo" give "Hello",
            // then "Hi" with replace gives "Hi", and the next chunk is added to that.
            const isWhole = data.replace === true;
            text = isWhole ? said : text + said;
            tell({ type: isWhole ? 'assistant.replaced' : 'assistant.delta', text: said });
          } else if (event === 'reasoning') tell({ type: 'assistant.reasoning.delta', text: said });
          else if (event === 'commentary') {
            // Completed wins when both marks are set.
            const kind = data.completed ? 'completed' : data.replace ? 'replaced' : 'delta';
            tell({ type: `assistant.commentary.${kind}`, text: said, itemId: textOf(data.itemId) });
          } else if (event === 'diagnostic') {
            if (!data.isLog) tell({ type: 'notice', text: said });
          } else if (event === 'toolcall') toolCalls.push(data as unknown as ProviderToolCall);
          else if (event === 'toolrequest') {
            // Not waited for: the answer may take a person's decision, and the stream has to be
            // read on meanwhile, or a cancelled or error event would go unnoticed.
            void answerRequest(request, data as unknown as HostToolRequest, stillWaits);
          } else if (event === 'context-usage') tell({ type: 'context.usage', usage: data as never });
          else if (event === 'conversation') {
            const conversationId = textOf(data.conversationId);
            // The ledger knows the conversation before the listener hears of it; if it can't be
            // written, the turn fails.
            await ledger.bindConversation(requestId, conversationId, request.projectId);
            tell({ type: 'conversation.bound', conversationId });
          } else if (event === 'error') throw providerFailureError(data, 'Agent bridge 请求失败');
          else if (event === 'cancelled') return { requestId, text, toolCalls, cancelled: true };
          else if (event === 'done') return { requestId, text, toolCalls, cancelled: false };
        }
      }
      // The stream ended without done, cancelled or error, so the text so far can't pass for a
      // whole answer.
      return serverLost(
        failure('AGENT_CONNECTION_INTERRUPTED', { text: '连接已中断，本次回复的结果未知。' }),
      );
    } finally {
      stream.abort(failure('STALE_APPROVAL'));
    }
  }

  /** A call that can't be answered ends at its own limit. */
  async function answerRequest(
    request: TurnRequest,
    call: HostToolRequest,
    stillWaits: AbortSignal,
  ): Promise<void> {
    const { invocationId } = call;
    const unable = {
      success: false,
      content: JSON.stringify({ ok: false, error: 'AGENT_TOOL_UNAVAILABLE' }),
    };
    // No answerCall, one that rejects and one that gives nothing all come out as unable, so the
    // provider is told of it instead of being left to wait. The result is posted without a signal,
    // and a failed post is dropped, since nobody waits for this promise.
    const settled = (await request.answerCall?.(call, stillWaits).catch(() => undefined)) ?? unable;
    await host.fetch('/agent/tool-result', post({ invocationId, ...settled })).catch(() => {});
  }

  function askContext<Answer>(
    path: string,
    { provider, model = '' }: ChosenProvider,
    conversation: Conversation,
    refused: (status: number) => string,
  ): Promise<Answer> {
    return withServer(async () => {
      const response = await host.fetch(path, post({ provider, model, ...conversation }));
      const answer = objectOf(parsedJson(await response.text()));
      // Both the status and the ok in the body have to agree. Otherwise the server's own words are
      // shown, and the caller's sentence only where it gave none.
      if (response.ok && answer.ok === true) return answer as Answer;
      throw failure('AGENT_CONTEXT_UNAVAILABLE', {
        text: textOf(answer.error) || refused(response.status),
      });
    });
  }

  return Object.freeze({
    async stream(request: TurnRequest): Promise<TurnAnswer> {
      // Only a background turn hands its signal to the guard.
      const release = host.guardExit(EXIT_MESSAGE, request.background ? request.signal : undefined);
      try {
        return await runStream(request);
      } finally {
        release();
      }
    },
    async background(request: Omit<TurnRequest, 'background' | 'budget' | 'tools' | 'toolResults'>) {
      const budget = { policy: BACKGROUND_POLICY };
      // The fixed fields stand after the request's, so they win over a toolChoice that came with
      // it. It goes through this.stream, and so has to be called on the transport and not as a
      // loose function.
      return (await this.stream({ ...request, budget, background: true, toolChoice: 'auto' })).text;
    },
    /** Also when nobody knows whether the server heard it, the user's word counts. */
    async cancel(requestId: string, projectId: string): Promise<void> {
      const release = host.guardExit(EXIT_MESSAGE);
      try {
        await withServer(async () => {
          const response = await host.fetch('/agent/cancel', post({ requestId }));
          const answer = objectOf(parsedJson(await response.text()));
          // A 404 counts as done, because the server then has no such request to stop. A 500, or a
          // 200 whose body says ok: false, is a failure, and the entry is then marked unknown
          // instead of cancelled.
          if (response.status !== 404 && (!response.ok || answer.ok === false)) {
            throw failure('AGENT_CANCEL_FAILED', {
              text: textOf(answer.error) || `Agent cancel failed (${response.status})`,
            });
          }
          await ledger.settleCancelledIfRunning(requestId, projectId);
        });
      } catch (error) {
        await ledger
          .unknown(requestId, `CANCEL_OUTCOME_UNKNOWN: ${messageOf(error)}`, projectId, error)
          .catch(() => {});
        // The caller hears why the cancelling failed, even if the ledger could not be written
        // either.
        throw error;
      } finally {
        release();
      }
    },
    /** How full the provider's memory of a conversation is. */
    contextUsage: (chosen: ChosenProvider, conversation: Conversation): Promise<AgentContextUsage> =>
      askContext('/agent/context-usage', chosen, conversation, () => '上下文用量暂不可用'),
    async compactContext(chosen: ChosenProvider, conversation: Conversation): Promise<ContextCompaction> {
      const release = host.guardExit(EXIT_MESSAGE);
      try {
        const refused = (status: number) => `上下文压缩失败 (${status})`;
        // Awaited so that the window stays guarded until the answer is there.
        return await askContext('/agent/compact', chosen, conversation, refused);
      } finally {
        release();
      }
    },
  });
}
