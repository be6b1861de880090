// What a conversation shows of a request that is taken to a verified answer: its answer, and everything that was done for it. While it
// is at work it is told anew with each of its steps, and what a closed window could no longer write down is told from the project.
import type {
  AgentChatMessage,
  ChatMessageStatus,
} from '../../../../config/contracts/agents/chat-message.ts';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  equalJson,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { isStreamed, latest } from './final-answers.ts';
import { isUnderWay } from './forsaken-messages.ts';
import { isProtocolOf, projectProtocolMessages, safeId } from './protocol-messages.ts';
import { hasRunEnded } from './run-calls.ts';
import { projectControllerCard, type RunCard } from './run-card.ts';
import { projectSteeringMessages } from './steering-messages.ts';

type Messages = readonly AgentChatMessage[];

const REASONING = ':event:reasoning:';

export const isReasoningMessage = ({ kind, id }: Pick<AgentChatMessage, 'kind' | 'id'>): boolean =>
  kind === 'thinking' || id.includes(REASONING);

const isAnswerOf = (requestId: string, message: AgentChatMessage): boolean =>
  message.role === 'assistant' &&
  message.requestId === requestId &&
  !message.parentId &&
  !isReasoningMessage(message) &&
  !isProtocolOf(requestId, message);

/** The message in which a request is answered, or the one in which it would be. */
export function findAnswerMessageId(messages: Messages, requestId: string): string {
  const answer = messages.find((message) => isAnswerOf(requestId, message));
  if (answer) return answer.id;
  const thought = messages.find((message) => message.requestId === requestId && isReasoningMessage(message));
  return thought ? thought.parentId || thought.id.split(REASONING, 1)[0]! : requestId;
}

/** Whether a conversation doesn't tell yet how far a request has come. */
export function isBehind(messages: Messages, run: Pick<AgentControllerRun, 'requestId' | 'status'>): boolean {
  const answerId = findAnswerMessageId(messages, run.requestId);
  const answer = messages.find(({ id }) => id === answerId);
  return (
    !answer || isUnderWay(answer) || (answer.status === 'outcome-unknown' && run.status !== answer.status)
  );
}

/** Words that still come: those of one turn, of one thing that is said in it, or all of them. */
export interface StreamFilter {
  readonly providerTurnId?: string;
  readonly itemId?: string;
  readonly messageId?: string;
}

/** The same list where nothing is under way any more. */
export function settleStreamMessages(
  messages: Messages,
  requestId: string,
  status: ChatMessageStatus,
  { providerTurnId, itemId, messageId }: StreamFilter = {},
): Messages {
  const isMeant = ({ id, data }: AgentChatMessage) => {
    if (providerTurnId) return data?.providerTurnId === providerTurnId;
    return itemId ? data?.itemId === itemId || id === messageId : true;
  };
  const isOpen = (message: AgentChatMessage) =>
    message.role === 'assistant' &&
    message.requestId === requestId &&
    message.status === 'running' &&
    (isReasoningMessage(message) || message.kind === 'progress' || isStreamed(message)) &&
    isMeant(message);
  if (!messages.some(isOpen)) return messages;
  return messages.map((message) => (isOpen(message) ? { ...message, status } : message));
}

/** The same list where the conversation tells all of it already. */
export function projectControllerRun(
  messages: Messages,
  run: AgentControllerRun,
  answerId?: string,
  now = Date.now(),
): Messages {
  const { requestId, status, events, finalText = '' } = run;
  const isGiven = answerId !== undefined && !answerId.includes(REASONING);
  const id = isGiven ? answerId : findAnswerMessageId(messages, requestId);
  const steered = projectSteeringMessages(messages, run, id);
  const list = hasRunEnded(run) ? settleStreamMessages(steered, requestId, status) : steered;
  const card = projectControllerCard(run);
  const known =
    list.find((message) => message.id === id && !isReasoningMessage(message)) ??
    list.find((message) => isAnswerOf(requestId, message));
  const ownId = known?.id ?? id;

  const isPart = (message: AgentChatMessage) =>
    message.parentId === ownId || message.id.startsWith(`${ownId}:event:`);
  const said = list.filter((message) => isPart(message) && isStreamed(message));
  const last = latest(said);
  const isSame = (text: string) => last !== undefined && last.text.trim() === text.trim();
  const isToldThere = status === 'completed' && (isSame(card.text) || isSame(finalText));
  const isSilent = said.length > 0 && (status === 'running' || isToldThere);
  const endedAt = said.length > 0 && !isSilent ? (events.at(-1)?.at ?? now) : undefined;

  const { data: _, ...members } = card;
  const answer: AgentChatMessage = {
    ...(known ?? { id: ownId, role: 'assistant', references: [], promptTokens: [] }),
    ...members,
    // Earlier versions wrote down here what was said on the way.
    text: isSilent ? '' : card.text || (known?.text ?? ''),
    createdAt: endedAt ?? known?.createdAt ?? now,
    data: answerData(card, known, run),
  };
  const protocol = projectProtocolMessages(run, answer.createdAt + 1, card, ownId);
  const toldTwice = new Set(earlierIds(ownId, protocol));
  const others = list.flatMap((message) => {
    if (message === known) return answer;
    if (isProtocolOf(requestId, message)) return [];
    if (message === last && isToldThere) {
      const { parentId, createdAt } = message;
      return { ...message, ...members, parentId, createdAt, data: { ...answer.data, ...message.data } };
    }
    const isLeftOver = message.requestId === requestId && message.role !== 'user' && !isPart(message);
    return isLeftOver || toldTwice.has(message.id) ? [] : message;
  });
  if (!known) {
    const at = others.findIndex(({ parentId }) => parentId === ownId);
    others.splice(at < 0 ? others.length : at, 0, ...saidBefore(list, run, now), answer);
  }
  return unchanged(messages, [...others, ...keptProtocol(list, protocol)]);
}

/** The calls have messages of their own; here only how many there were. What it is busy with stays until it has ended. */
function answerData(card: RunCard, known: AgentChatMessage | undefined, run: AgentControllerRun): JsonObject {
  const { toolCalls, toolResults, ...data } = card.data;
  const notice = textOf(known?.data?.notice);
  return {
    ...data,
    toolCalls: [],
    toolResults: [],
    toolCallCount: listOf(toolCalls).length,
    toolResultCount: listOf(toolResults).length,
    ...(notice && run.stage !== 'executor' && !hasRunEnded(run) && { notice }),
  };
}

/** Earlier versions wrote each call and each question below the answer, under these ids. */
const earlierIds = (answerId: string, protocol: Messages): string[] =>
  protocol.flatMap(({ kind, data }) => {
    const told = kind === 'tool' ? data?.toolCalls : kind === 'question' ? data?.questionHistory : [];
    return listOf(told).map((each) => `${answerId}:${kind}:${safeId(textOf(objectOf(each).callId))}`);
  });

/** Their window had closed before anything of it was written down. */
function saidBefore(messages: Messages, run: AgentControllerRun, now: number): AgentChatMessage[] {
  const { requestId, userText, events } = run;
  if (messages.some((message) => message.requestId === requestId && !message.data?.steering)) return [];
  return [{ id: `${requestId}:said`, role: 'user', text: userText, createdAt: events[0]?.at ?? now }];
}

/** Each stays where it stands in time, and as it is while it says the same. */
function keptProtocol(messages: Messages, protocol: Messages): AgentChatMessage[] {
  const byId = new Map(messages.map((message) => [message.id, message]));
  return protocol.map((message) => {
    const known = byId.get(message.id);
    if (!known) return message;
    const isSameCall =
      message.kind === 'tool' &&
      known.status === message.status &&
      listOf(known.data?.toolCalls)[0] === listOf(message.data?.toolCalls)[0];
    if (isSameCall) return known;
    const { toolAuditRecovery } = objectOf(known.data);
    const data = { ...message.data, ...(toolAuditRecovery !== undefined && { toolAuditRecovery }) };
    return { ...message, createdAt: known.createdAt, data };
  });
}

function unchanged(before: Messages, after: Messages): Messages {
  const byId = new Map(before.map((message) => [message.id, message]));
  const kept = after.map((message) => {
    const known = byId.get(message.id);
    return known && (known === message || equalJson(known, message)) ? known : message;
  });
  const isSame = kept.length === before.length && kept.every((message, at) => message === before[at]);
  return isSame ? before : kept;
}
