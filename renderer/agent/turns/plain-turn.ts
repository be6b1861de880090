// One message of the user, answered: words as they come, actions as they happen, and one end.
import type { AgentChatMessage, ChatMessageStatus } from '../../../config/contracts/agents/chat-message.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { HostToolRequest, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { CallOptions, RequestActions } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { finalAnswerDisplayText, publicActionDescription } from '../answers/answer-text.ts';
import { publicAgentFailure } from '../answers/public-failure.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import { messageStatus } from '../conversations/forsaken-messages.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { Place } from '../methods/agent-method.ts';
import type { AgentTransport, AgentTransportEvent, ChosenProvider } from './agent-transport.ts';
import { entryOf, type NormalizedToolCall, runToolLoop, type ToolResultEntry } from './tool-loop.ts';
import { createWrittenReplies, promptOfResults } from './written-replies.ts';

export interface PlainTurnHost {
  transport: Pick<AgentTransport, 'stream'>;
  actions: RequestActions;
  tools: RequestTools;
  systemPrompt: string;
  ledger: Pick<ProviderRequestLedger, 'beginNativeInlineAction'>;
}

export interface PlainTurn extends ChosenProvider {
  /** As the provider reads it. */
  prompt: string;
  /** As the person wrote it, with what belongs to it. */
  said?: Pick<AgentChatMessage, 'text'> & Partial<AgentChatMessage>;
  /** What there is to see of the media that the message names. */
  media?(): Promise<readonly ProviderToolResult[]>;
  place: Omit<Place, 'requestId' | 'provider'>;
  conversation: ConversationStore;
  signal: AbortSignal;
  /** Of a message that has waited for its turn. */
  queueItemId?: string;
  /** So that it can be stopped at the provider. */
  onRequestId(requestId: string): void;
}

const NO_TEXT = '操作已经执行完成，但模型没有返回正文说明。';
const NO_TEXT_AFTER_FAILURE =
  '工具执行未全部完成，并且模型没有返回正文说明。请展开上方执行结果查看失败原因。';
/** Nobody asks the model for a word about it: it hears of it with the next message. */
const STOPPED_TEXTS = {
  approval: '工具操作未完成，本次执行已停止。',
  repetition: 'Agent 一直重复同一个操作，本次执行已停止。',
} as const;
/** A little before the provider gives up: what is allowed then still reaches it. */
const PATIENCE_MS = 590_000;

const newId = () => `msg_${Date.now()}_${Math.random().toString(36).slice(2, 7)}`;
const safeId = (callId: string) => callId.replaceAll(/[^A-Za-z0-9_-]/g, '_');

export async function runPlainTurn(turn: PlainTurn, host: PlainTurnHost): Promise<void> {
  const { prompt, conversation, provider, model } = turn;
  const ending = new AbortController();
  const signal = AbortSignal.any([turn.signal, ending.signal]);
  const { projectId, threadKey } = turn.place;
  const createdAt = Date.now();
  const answerId = newId();
  const answer: AgentChatMessage = {
    id: answerId,
    role: 'assistant',
    text: '',
    status: 'running',
    createdAt: createdAt + 1,
  };
  const { queueItemId } = turn;
  const waited = queueItemId && { data: { queueItemId } };
  const message = { text: prompt, ...turn.said, id: newId(), role: 'user', createdAt, ...waited } as const;
  conversation.add(message, answer);

  let requestId = '';
  let said = '';
  const changeAnswer = (members: Partial<AgentChatMessage>) =>
    conversation.change(answerId, (message) => ({ ...message, ...members }));

  const progress = new Map<string, string>();

  /** What a program says between its actions is no part of its answer. */
  function tellProgress(itemId: string, text: string): void {
    const id = `${answerId}:event:commentary:${safeId(itemId)}`;
    if (progress.has(itemId)) conversation.change(id, (message) => ({ ...message, text }));
    else {
      const data = { phase: 'commentary', source: 'codex-app-server' };
      const part = { parentId: answerId, kind: 'progress', text, data } as const;
      conversation.add({ id, role: 'assistant', createdAt: Date.now(), ...part });
    }
    progress.set(itemId, text);
  }

  function onEvent(event: AgentTransportEvent): void {
    if ('itemId' in event) {
      const earlier = event.type === 'assistant.commentary.delta' ? progress.get(event.itemId) : '';
      tellProgress(event.itemId, (earlier ?? '') + event.text);
      return;
    }
    if (event.type === 'notice') changeAnswer({ data: { notice: event.text } });
    if (event.type !== 'assistant.delta' && event.type !== 'assistant.replaced') return;
    said = event.type === 'assistant.delta' ? said + event.text : event.text;
    changeAnswer({ text: finalAnswerDisplayText(said), data: undefined });
  }

  /** Words before an action stay where they were said. */
  function keepWords(): void {
    const text = finalAnswerDisplayText(said).trim();
    said = '';
    if (text === '') return;
    const part = { parentId: answerId, text, status: 'completed', data: { streamedAnswer: true } } as const;
    conversation.add({
      id: `${answerId}:event:${newId()}`,
      role: 'assistant',
      createdAt: Date.now(),
      ...part,
    });
    changeAnswer({ text: '' });
  }

  const calls = new Map<string, Partial<ProviderToolCall>>();
  const written = createWrittenReplies(host.tools);
  let delivered = 0;
  async function providerTurn(modelMessages: readonly ToolResultEntry[], isFirst: boolean) {
    const media = (isFirst && (await turn.media?.())) || [];
    const results = modelMessages.slice(delivered);
    const read = results.filter(written.isWritten);
    const toolResults = [...media, ...results.filter((entry) => !written.isWritten(entry)).map(resultFor)];
    said = '';
    const answered = await host.transport.stream({
      provider,
      ...(model && { model }),
      prompt: isFirst ? prompt : read.length > 0 ? promptOfResults(read) : '',
      systemPrompt: host.systemPrompt,
      projectId,
      threadKey,
      seedBeforeMessageId: message.id,
      tools: host.tools.offered(),
      toolResults,
      toolChoice: 'auto',
      signal,
      onRequestId(id) {
        requestId = id;
        changeAnswer({ requestId: id });
        turn.onRequestId(id);
      },
      onEvent,
      answerCall,
    });
    delivered = modelMessages.length;
    const reply = written.withCalls(answered);
    // What a program reads isn't shown as its words.
    if (reply !== answered) {
      said = '';
      changeAnswer({ text: '' });
    }
    if (reply.cancelled) throw new DOMException('The user has stopped the answer.', 'AbortError');
    for (const call of reply.toolCalls) calls.set(call.callId, call);
    if (reply.toolCalls.length > 0) keepWords();
    return reply;
  }

  async function execute(
    call: NormalizedToolCall,
    waits: Pick<CallOptions, 'signal' | 'askWithinMs'> = { signal },
  ): Promise<ToolReceipt> {
    const id = `${answerId}:tool:${safeId(call.callId)}`;
    const { callId, method, argsDelta: args } = call;
    const described = publicActionDescription({ callId, ...calls.get(callId) });
    const data = { callId, method, args, ...described };
    const card = { parentId: answerId, kind: 'tool', text: '', requestId } as const;
    conversation.add({ id, role: 'assistant', status: 'running', createdAt: Date.now(), ...card, data });
    const show = (status: ChatMessageStatus) =>
      conversation.change(id, (message) => ({ ...message, status }));
    const showReceipt = ({ status, error }: ToolReceipt) => {
      const result = status === 'succeeded' ? '工具结果已返回给 Agent' : (error?.message ?? status);
      conversation.change(id, (message) => ({
        ...message,
        status: messageStatus(status),
        data: { ...data, result, status, ...(error && { errorCode: error.code }) },
      }));
    };
    const place: Place = { ...turn.place, requestId, provider };
    const receipt = await host.actions.invoke(place, call, {
      ...waits,
      onQuestion: () => show('waiting-approval'),
      onLateReceipt: showReceipt,
    });
    showReceipt(receipt);
    host.tools.noteResult(call.method, receipt.data);
    return receipt;
  }

  /** The provider waits meanwhile, and its request still runs. */
  async function answerCall(call: HostToolRequest, stillWaits: AbortSignal) {
    const { callId, method } = call;
    calls.set(callId, call);
    const letGo = host.ledger.beginNativeInlineAction({
      projectId,
      requestId,
      callId,
      threadKey,
      provider,
      method,
    });
    try {
      const receipt = await execute(call, { signal: stillWaits, askWithinMs: PATIENCE_MS });
      if (host.actions.stopped() === 'repetition') ending.abort();
      const result = entryOf(receipt);
      return { success: result.ok, content: contentFor(result) };
    } finally {
      letGo();
    }
  }

  try {
    const { outcomes, text, cancelled } = await runToolLoop({
      providerTurn: ({ modelMessages, turn: index }) => providerTurn(modelMessages, index === 0),
      execute: (call) => execute(call),
      isOver: () => host.actions.stopped() !== undefined || written.hasBatch(),
      allowEmptyFinalRetry: true,
      signal,
    });
    const stopped = host.actions.stopped();
    if (stopped && !cancelled && text.trim() === '') {
      changeAnswer({ text: STOPPED_TEXTS[stopped], status: 'completed', data: undefined });
      return;
    }
    const hasFailed = outcomes.some(({ receipt }) => receipt.status !== 'succeeded');
    const isSilent = text.trim() === '';
    const silence = hasFailed ? (written.failureText(outcomes) ?? NO_TEXT_AFTER_FAILURE) : NO_TEXT;
    const shown = isSilent ? silence : finalAnswerDisplayText(text);
    const isFailure = isSilent && hasFailed;
    const status: ChatMessageStatus = cancelled ? 'cancelled' : 'completed';
    changeAnswer({
      text: cancelled ? finalAnswerDisplayText(said) : shown,
      status,
      data: undefined,
      ...(isFailure && { kind: 'failure', error: true }),
    });
  } catch (error) {
    const text = finalAnswerDisplayText(said);
    if (ending.signal.aborted) {
      changeAnswer({ text: text || STOPPED_TEXTS.repetition, status: 'completed', data: undefined });
      return;
    }
    if (signal.aborted || (error as Error).name === 'AbortError') {
      changeAnswer({ text, status: 'cancelled', data: undefined });
      return;
    }
    const { reason, code } = publicAgentFailure(error, 'AGENT_SEND_FAILED', requestId);
    // What was said stays; whether there was more, nobody knows.
    const isCutOff = text.trim() !== '';
    changeAnswer({
      text,
      kind: isCutOff ? 'unknown-outcome' : 'failure',
      status: isCutOff ? 'outcome-unknown' : 'failed',
      error: true,
      data: { failure: { code, reason } },
    });
  }
}

/** As the model hears of it, in the place of its call. */
const resultFor = (entry: ToolResultEntry): ProviderToolResult => ({
  callId: entry.callId,
  content: contentFor(entry),
});

const contentFor = (entry: ToolResultEntry): string => {
  const { ok, tool: method, result = '{}', error = 'tool failed' } = entry;
  const { errorCode = error, errorMessage = entry.error ?? '工具未完成' } = entry;
  return JSON.stringify(ok ? { ok, method, result } : { ok, method, error, errorCode, errorMessage });
};
