// What a conversation shows of a request that the project has kept: its answer, and everything that was done for it. What stands
// there already stays the same object; what a closed window could no longer write down is added.
import type {
  AgentChatMessage,
  ChatMessageStatus,
} from '../../../../config/contracts/agents/chat-message.ts';
import { composerReferencesOf } from '../../../../config/contracts/agents/composer-references.ts';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  acceptedSteeringInputs,
  controllerSteeringState,
} from '../../../../config/contracts/agents/steering.ts';
import {
  equalJson,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { assetIdOf, hasSucceeded, type MediaResultEntry } from '../../answers/media-results.ts';
import { answeredChain } from '../../answers/question-chain.ts';
import type { ControllerQuestion } from '../../controller/questions.ts';
import { projectAgentMessageData } from '../stored-message.ts';
import { messageStatus } from './forsaken-messages.ts';
import { hasRunEnded, type ToolCallRecord, toolCallRecords } from './run-calls.ts';
import { projectControllerCard, retryEventsOf } from './run-card.ts';
import { projectAgentControllerRunPreview } from './run-preview.ts';

const SCHEMA = 'agent-message-protocol.v1';
const MAKES_MEDIA = /^(?:image|video|audio)\.(?:generate|edit|voice_change)$|render|export|snapshot/i;
const SETTINGS = ['batchSize', 'steps', 'seed', 'duration', 'fps'];

export const safeId = (callId: string) => callId.replaceAll(/[^A-Za-z0-9_-]/g, '_');
const isProtocolOf = (requestId: string, { id }: AgentChatMessage) => id.startsWith(`${requestId}:protocol:`);

export const steeringMessageId = (requestId: string, inputId: string): string =>
  `${requestId}:steering:${inputId}`;

/** The message in which a request is answered, or the one in which it would be. */
export function findAnswerMessageId(messages: readonly AgentChatMessage[], requestId: string): string {
  const own = messages.filter((message) => message.requestId === requestId && message.role === 'assistant');
  const answer = own.find(
    (message) => message.kind !== 'thinking' && !message.parentId && !isProtocolOf(requestId, message),
  );
  const part = own.find(({ parentId }) => parentId);
  return answer?.id ?? part?.parentId ?? requestId;
}

/** Whether a conversation doesn't tell yet how far a request has come. */
export function isBehind(messages: readonly AgentChatMessage[], run: AgentControllerRun): boolean {
  const answerId = findAnswerMessageId(messages, run.requestId);
  const status = messages.find(({ id }) => id === answerId)?.status;
  if (!messages.some(({ id }) => id === answerId)) return true;
  return status === 'running' || (status === 'outcome-unknown' && run.status !== status);
}

/** The same list where the conversation tells all of it already. */
export function projectControllerRun(
  messages: readonly AgentChatMessage[],
  given: AgentControllerRun,
  answerId: string = findAnswerMessageId(messages, given.requestId),
  now = Date.now(),
): readonly AgentChatMessage[] {
  const run = projectAgentControllerRunPreview(given);
  const { requestId, events } = run;
  const beganAt = events[0]?.at ?? now;
  const known = messages.find(({ id }) => id === answerId);
  const answer = answerOf(run, known, answerId, beganAt);
  const parts = new Map(partsOf(run, messages, answerId).map((part) => [part.id, part]));
  const kept = messages.map((message) => {
    if (message === known) return equalJson(answer, known) ? known : answer;
    const next = parts.get(message.id) ?? settled(message, run, answerId);
    parts.delete(message.id);
    return equalJson(next, message) ? message : next;
  });
  const added = [...parts.values()].sort((one, other) => one.createdAt - other.createdAt);
  if (known) {
    const isSame = added.length === 0 && kept.every((message, at) => message === messages[at]);
    return isSame ? messages : [...kept, ...added];
  }
  // Their window had closed before anything of it was written down.
  const isSaid = messages.some((message) => message.requestId === requestId);
  const said = { id: `${requestId}:said`, role: 'user', text: run.userText, createdAt: beganAt } as const;
  const at = kept.findIndex(({ createdAt }) => createdAt > beganAt);
  return kept.toSpliced(at < 0 ? kept.length : at, 0, ...(isSaid ? [] : [said]), answer, ...added);
}

function answerOf(
  run: AgentControllerRun,
  known: AgentChatMessage | undefined,
  id: string,
  beganAt: number,
): AgentChatMessage {
  const { status, requestId, provider, providerTurnCount = 0, pending, plan, route } = run;
  const { text, errorReceipt, ...card } = projectControllerCard(run);
  const basis = known ?? { id, role: 'assistant', text: '', createdAt: beganAt + 1 };
  // Whoever goes on with it writes its words.
  if (!hasRunEnded(run)) return known ?? { ...basis, requestId, status: 'running' };
  const calls = toolCallRecords(run);
  const data = projectAgentMessageData({
    schema: SCHEMA,
    provider,
    providerTurnCount,
    toolCallCount: calls.length,
    toolResultCount: calls.filter(({ resultSequence }) => resultSequence !== undefined).length,
    ...(route && { route }),
    ...(plan && { plan }),
    ...(pending && { pending }),
    ...(errorReceipt && { errorReceipt }),
  });
  return { ...basis, ...card, requestId, status, text: text || basis.text, data };
}

/** Nothing of a request that has ended is still under way. */
function settled(message: AgentChatMessage, run: AgentControllerRun, answerId: string): AgentChatMessage {
  const isPart = message.requestId === run.requestId || message.parentId === answerId;
  const isOpen =
    message.status === 'running' && message.role === 'assistant' && message.kind !== 'child-agent';
  return isPart && isOpen && hasRunEnded(run) ? { ...message, status: run.status } : message;
}

function partsOf(
  run: AgentControllerRun,
  messages: readonly AgentChatMessage[],
  parentId: string,
): AgentChatMessage[] {
  const { requestId } = run;
  const calls = toolCallRecords(run);
  const own = { role: 'assistant', requestId, parentId, text: '' } as const;
  const shown = new Map(
    messages.flatMap((message) => {
      const callId = message.requestId === requestId && callIdOf(message);
      return callId ? [[callId, message] as const] : [];
    }),
  );
  const tools = calls.map((record): AgentChatMessage => {
    const known = shown.get(record.callId);
    const status = messageStatus(record.status as Parameters<typeof messageStatus>[0]);
    if (known) return known.status === status ? known : withOutcome(known, record, status);
    const id = `${requestId}:protocol:tool:${safeId(record.callId)}`;
    const data = { schema: SCHEMA, toolCalls: [record] };
    return { ...own, id, kind: 'tool', status, createdAt: record.startedAt, stageId: record.stageId, data };
  });
  return [
    ...tools,
    ...mediaOf(run, calls, own),
    ...retriesOf(run, own),
    ...todosOf(run, own),
    ...questionsOf(run, messages, own),
    ...steeringOf(run, messages, parentId),
  ];
}

type Part = Pick<AgentChatMessage, 'role' | 'requestId' | 'parentId' | 'text'>;

const callIdOf = ({ kind, data }: AgentChatMessage): string =>
  kind === 'tool' ? textOf(objectOf(listOf(data?.toolCalls)[0] ?? data).callId) : '';

/** As the window that made the call would have written it. */
function withOutcome(
  message: AgentChatMessage,
  { status: outcome, error, result }: ToolCallRecord,
  status: ChatMessageStatus,
): AgentChatMessage {
  const told = { status: outcome, result, ...(error && { errorCode: error.code }) };
  return { ...message, status, data: { ...message.data, ...told } };
}

/** An answer that was given links what was made; without one it stands by itself. */
function mediaOf(run: AgentControllerRun, calls: readonly ToolCallRecord[], own: Part): AgentChatMessage[] {
  if (!hasRunEnded(run) || run.status === 'completed') return [];
  const asked = askedFor(run.userText);
  return (run.toolResults ?? []).flatMap((result, index) => {
    const entry = result as MediaResultEntry;
    const isMedia =
      MAKES_MEDIA.test(result.method) || assetIdOf(entry) !== '' || isText(result.target?.assetId);
    if (!isMedia || !hasSucceeded(entry)) return [];
    const call = calls.find(({ callId }) => callId === result.callId);
    const at = call?.completedAt ?? call?.startedAt ?? (run.events.at(-1)?.at ?? 0) + index;
    const data = {
      schema: SCHEMA,
      mediaResults: [{ ...result, data: { ...asked, ...objectOf(result.data) } }],
    };
    const id = `${run.requestId}:protocol:media:${safeId(result.callId)}`;
    return [{ ...own, id, kind: 'media', text: '媒体结果', status: 'succeeded', createdAt: at + 0.1, data }];
  });
}

/** What a person wrote about how it is to be made. */
function askedFor(text: string): JsonObject {
  const [, quoted, straight] = /提示词为\s*(?:「([^」]*)」|"([^"]*)")/.exec(text) ?? [];
  const numbers = SETTINGS.flatMap((name) => {
    const found = new RegExp(`\\b${name}\\s*=\\s*(\\d+)`, 'i').exec(text);
    return found ? [[name, Number(found[1])]] : [];
  });
  const prompt = quoted ?? straight;
  return { ...(prompt !== undefined && { prompt }), ...Object.fromEntries(numbers) };
}

const workItemsOf = ({ plan }: AgentControllerRun): JsonObject[] =>
  listOf(objectOf(plan).workItems).filter(isObject);

function retriesOf(run: AgentControllerRun, own: Part): AgentChatMessage[] {
  const retryEvents = retryEventsOf(run);
  const retriedItems = workItemsOf(run).filter(({ attempt }) => isFiniteNumber(attempt) && attempt > 1);
  if (retryEvents.length + retriedItems.length === 0) return [];
  const text = '我只重新处理没有成功的部分，已完成内容会保持不变。';
  const createdAt = Number(retryEvents[0]?.at ?? run.events.at(-1)?.at ?? 0);
  const data = { schema: SCHEMA, retryEvents, retriedItems };
  return [
    {
      ...own,
      id: `${run.requestId}:protocol:retry`,
      kind: 'retry',
      status: run.status,
      text,
      createdAt,
      data,
    },
  ];
}

function todosOf(run: AgentControllerRun, own: Part): AgentChatMessage[] {
  const todos = workItemsOf(run).map(({ id, goal, status }) => ({ id, text: textOf(goal), status }));
  if (todos.length === 0) return [];
  const done = todos.filter(({ status }) => status === 'completed').length;
  const createdAt = (run.events[0]?.at ?? 0) + 1;
  const text = `待办 ${done}/${todos.length} 项已完成`;
  const data = { schema: SCHEMA, todos };
  return [
    { ...own, id: `${run.requestId}:protocol:todo`, kind: 'todo', status: run.status, text, createdAt, data },
  ];
}

/** What was asked of the user, and what he said to it. */
function questionsOf(
  run: AgentControllerRun,
  messages: readonly AgentChatMessage[],
  own: Part,
): AgentChatMessage[] {
  return run.events.flatMap(({ type, at, detail }) => {
    if (type !== 'question.answered') return [];
    const { question, answer } = objectOf(detail);
    const { callId, questions } = objectOf(question);
    const asked = listOf(questions).map((each) => textOf(objectOf(each).question));
    const name = `question:${safeId(textOf(callId))}`;
    const isShown = messages.some(({ id }) => id === `${own.parentId}:${name}`);
    if (isShown || asked.length === 0) return [];
    const text = `${asked.join('\n')}\n\n**${textOf(answer)}**`;
    const id = `${run.requestId}:protocol:${name}`;
    const questionChain = answeredChain(listOf(questions) as ControllerQuestion[], textOf(answer));
    const shown = { text, createdAt: at, data: { questionChain } };
    return [{ ...own, ...shown, id, kind: 'question', status: 'completed' }];
  });
}

/** What was added while it was at work: of that, only what the project has counts. */
function steeringOf(
  run: AgentControllerRun,
  messages: readonly AgentChatMessage[],
  parentId: string,
): AgentChatMessage[] {
  const end = run.checkpointFailure?.sequence ?? Number.POSITIVE_INFINITY;
  const events = run.events.filter(({ sequence }) => sequence < end);
  const { appliedIds } = controllerSteeringState(events);
  const timeOf = (inputId: string) =>
    events.find(({ detail }) => objectOf(detail?.input).id === inputId)?.at ?? 0;
  return [...acceptedSteeringInputs(events).values()].map((input): AgentChatMessage => {
    const known = messages.find(({ data }) => data?.inputId === input.id);
    const { text, references, promptTokens, annotations } = objectOf(input.message);
    const basis = known ?? {
      id: steeringMessageId(run.requestId, input.id),
      role: 'user',
      parentId,
      createdAt: timeOf(input.id),
      text: textOf(text) || input.text,
      data: {
        ...{ steering: true, inputId: input.id },
        ...(isText(objectOf(input).queueItemId) && { queueItemId: objectOf(input).queueItemId }),
      },
      ...(Array.isArray(references) && { references: composerReferencesOf(references, run.projectId) }),
      ...(Array.isArray(promptTokens) && { promptTokens }),
      ...(Array.isArray(annotations) && { annotations }),
    };
    const left = hasRunEnded(run) ? 'failed' : 'accepted';
    return { ...basis, status: appliedIds.includes(input.id) ? 'applied' : left };
  });
}
