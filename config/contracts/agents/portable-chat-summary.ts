// The chats of a project as a project file carries them: what the user said, and how each request ended. They never bring
// back a provider's session, a queue or an assistant's words.
import { RUN_ID } from '../identifiers.ts';
import {
  isNotNegative,
  isObject,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
  listOf,
} from '../json-values.ts';
import { utf8LengthExceeds } from '../values/utf8-length.ts';

export const PORTABLE_CHAT_SCHEMA = 'fabrio-chat-summary.v1';
export const MAX_PORTABLE_CHAT_CONVERSATIONS = 100;
export const MAX_PORTABLE_CHAT_INPUTS = 50000;
export const MAX_PORTABLE_CHAT_BYTES = 32 * 1024 * 1024;
export const MAX_PORTABLE_USER_TEXT = MAX_PORTABLE_CHAT_BYTES;
export const RESULT_LABELS = Object.freeze({
  completed: '已完成',
  failed: '未完成（失败）',
  cancelled: '未完成（已停止）',
  incomplete: '未完成',
  unknown: '完成状态未确认',
  unsent: '未发送',
});

export type PortableResultStatus = keyof typeof RESULT_LABELS;
export type PortableInputSource = (typeof SOURCES)[number];

export interface PortableChatInput {
  id: string;
  text: string;
  createdAt: number;
  source: PortableInputSource;
  /** Shared by the inputs of one request. */
  result: { id: string; status: PortableResultStatus; label: string };
}

export interface PortableChatSummary {
  schema: typeof PORTABLE_CHAT_SCHEMA;
  id: string;
  title: string;
  order: number;
  createdAt: number;
  updatedAt: number;
  inputs: PortableChatInput[];
}

const SOURCES = ['message', 'question-answer', 'queued'] as const;
const SAFE_PROJECT_ID = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,119}$/;
const MAX_TITLE = 160;
const PRIMARY_KINDS = [
  'message',
  'verification',
  'failure',
  'unknown-outcome',
  'production-plan',
  'question',
  'approval',
];
const UNSETTLED = ['running', 'pending', 'waiting-question', 'waiting-approval', 'outcome-unknown'];
const SUMMARY_FIELDS = ['schema', 'id', 'title', 'order', 'createdAt', 'updatedAt', 'inputs'];
const INPUT_FIELDS = ['id', 'text', 'createdAt', 'source', 'result'];
/** A text of several lines may be a letter: a summary doesn't tell. */
const MAYBE_PASTED = /[\r\n]/;
const RESULT_FIELDS = ['id', 'status', 'label'];

export function summarizePortableConversations(conversations: unknown): PortableChatSummary[] {
  check(
    Array.isArray(conversations) && conversations.length <= MAX_PORTABLE_CHAT_CONVERSATIONS,
    'conversations',
  );
  const order = (value: unknown) => {
    const own = isObject(value) ? value.order : undefined;
    return isWholeNumber(own) ? own : Number.MAX_SAFE_INTEGER;
  };
  const member = (value: unknown, name: string) => (isObject(value) ? value[name] : undefined);
  const sorted = [...conversations].sort(
    (a, b) =>
      order(a) - order(b) ||
      timeOf(member(a, 'createdAt')) - timeOf(member(b, 'createdAt')) ||
      String(member(a, 'id') ?? '').localeCompare(String(member(b, 'id') ?? '')),
  );
  return validatePortableConversations(sorted.map(summarizeConversation));
}

export function validatePortableConversations(summaries: unknown): PortableChatSummary[] {
  check(Array.isArray(summaries) && summaries.length <= MAX_PORTABLE_CHAT_CONVERSATIONS, 'conversations');
  const ids = new Set<string>();
  let inputCount = 0;
  for (const summary of summaries as unknown[]) {
    check(hasOnly(summary, SUMMARY_FIELDS), 'conversation_fields');
    check(summary.schema === PORTABLE_CHAT_SCHEMA, 'schema');
    check(isSafeId(summary.id), 'conversation_id');
    check(!ids.has(summary.id), 'duplicate_conversation');
    ids.add(summary.id);
    check(isTextUpTo(summary.title, MAX_TITLE), 'title');
    check(isWholeNumber(summary.order) && summary.order >= 0, 'order');
    check(isNotNegative(summary.createdAt), 'created_at');
    check(isNotNegative(summary.updatedAt), 'updated_at');
    check(Array.isArray(summary.inputs), 'inputs');
    inputCount += summary.inputs.length;
    check(inputCount <= MAX_PORTABLE_CHAT_INPUTS, 'input_count');
    requireInputs(summary.inputs);
  }
  const isWithin = !utf8LengthExceeds(JSON.stringify(summaries), MAX_PORTABLE_CHAT_BYTES);
  check(isWithin, 'total_bytes');
  return summaries as PortableChatSummary[];
}

/** Conversations to store, which a second export turns into the same summaries. */
export function hydratePortableConversations(
  summaries: unknown,
  { projectId, now = Date.now() }: { projectId: string; now?: number },
): JsonObject[] {
  check(SAFE_PROJECT_ID.test(projectId), 'project_id');
  check(isNotNegative(now), 'now');
  return validatePortableConversations(summaries).map((summary) => {
    const { id, title, order, createdAt, updatedAt, inputs } = summary;
    const taken = new Set(inputs.map((input) => input.id));
    const messages = inputs.flatMap(({ id: inputId, text, createdAt: sentAt, source, result }, index) => {
      let resultMessageId = `portable_result_${index}`;
      while (taken.has(resultMessageId)) resultMessageId += '_result';
      check(isSafeId(resultMessageId), 'hydrated_message_id');
      taken.add(resultMessageId);
      const { status, label } = result;
      const schema = PORTABLE_CHAT_SCHEMA;
      return [
        {
          id: inputId,
          role: 'user',
          text,
          createdAt: sentAt,
          ...(MAYBE_PASTED.test(text.trim()) && { ofOthers: true }),
          data: { portableChatInput: { schema, source } },
        },
        {
          id: resultMessageId,
          role: 'assistant',
          kind: 'message',
          text: label,
          createdAt: sentAt,
          data: { portableChatSummary: { schema, status, resultId: result.id } },
        },
      ];
    });
    const times = { createdAt, updatedAt: Math.max(updatedAt, now) };
    // An agent may have given it its title, told so by others: a summary doesn't tell that, either.
    return { id, projectId, title, order, ...times, ofOthers: true, providerSessions: {}, messages };
  });
}

function requireInputs(inputs: readonly unknown[]): void {
  const ids = new Set<string>();
  const statuses = new Map<string, unknown>();
  for (const input of inputs) {
    check(hasOnly(input, INPUT_FIELDS), 'input_fields');
    check(isSafeId(input.id), 'input_id');
    check(!ids.has(input.id), 'duplicate_input');
    ids.add(input.id);
    check(isTextUpTo(input.text, MAX_PORTABLE_USER_TEXT), 'user_text');
    check(isNotNegative(input.createdAt), 'input_created_at');
    check(SOURCES.includes(input.source as PortableInputSource), 'input_source');
    const { result } = input;
    check(hasOnly(result, RESULT_FIELDS), 'result_fields');
    check(isSafeId(result.id), 'result_id');
    check(isStatus(result.status) && result.label === RESULT_LABELS[result.status], 'result_status');
    const known = statuses.get(result.id);
    check(known === undefined || known === result.status, 'conflicting_result');
    statuses.set(result.id, result.status);
    check(input.source !== 'queued' || result.status === 'unsent', 'queued_result');
  }
}

/** One request of the user: what belongs to it, and the reply that tells how it ended. */
interface RequestGroup {
  inputs: (Omit<PortableChatInput, 'result'> & { place: number })[];
  primary?: JsonObject;
}

function summarizeConversation(conversation: unknown, position: number): PortableChatSummary {
  check(isObject(conversation) && typeof conversation.title === 'string', 'conversation');
  const takeInputId = createInputIds();
  const groups = requestGroups(listOf(conversation.messages), takeInputId);
  const takeResultId = createResultIds(groups);
  const inputs = groups.flatMap<PortableChatInput>(({ inputs: own, primary }, index) => {
    const status = primary ? primaryStatus(primary) : 'incomplete';
    const result = { id: takeResultId(`result_${index}`, primary), status, label: RESULT_LABELS[status] };
    return own
      .sort((a, b) => a.createdAt - b.createdAt || a.place - b.place)
      .map(({ place: _, ...input }) => ({ ...input, result: { ...result } }));
  });
  inputs.push(...queuedInputs(listOf(conversation.queue), takeInputId, takeResultId));
  check(inputs.length <= MAX_PORTABLE_CHAT_INPUTS, 'input_count');
  const { id, title, order, createdAt, updatedAt } = conversation;
  return {
    schema: PORTABLE_CHAT_SCHEMA,
    id: isSafeId(id) ? id : `conversation_${position}`,
    title: (title as string).slice(0, MAX_TITLE),
    order: isWholeNumber(order) && order >= 0 ? order : position,
    createdAt: timeOf(createdAt),
    updatedAt: timeOf(updatedAt),
    inputs,
  };
}

type TakeInputId = (proposed: unknown, fallback: string) => string;
type TakeResultId = (proposed: string, primary?: JsonObject) => string;

function createInputIds(): TakeInputId {
  const taken = new Set<string>();
  let counter = 0;
  return (proposed, fallback) => {
    let id = isSafeId(proposed) ? proposed : fallback;
    while (taken.has(id)) {
      id = `portable_input_${counter}`;
      counter += 1;
    }
    counter += 1;
    taken.add(id);
    return id;
  };
}

/** Results that came with a project file keep their ids. */
function createResultIds(groups: readonly RequestGroup[]): TakeResultId {
  const archivedId = (primary?: JsonObject) => {
    const id = primary && archivedResult(primary)?.resultId;
    return isSafeId(id) ? id : undefined;
  };
  const taken = new Set(groups.map(({ primary }) => archivedId(primary)));
  return (proposed, primary) => {
    const archived = archivedId(primary);
    if (archived) return archived;
    let id = proposed;
    while (taken.has(id)) id += '_new';
    check(isSafeId(id), 'result_id');
    taken.add(id);
    return id;
  };
}

function requestGroups(messages: readonly unknown[], takeInputId: TakeInputId): RequestGroup[] {
  const groups: RequestGroup[] = [];
  const byRequest = new Map<unknown, RequestGroup>();
  const byMessage = new Map<unknown, RequestGroup>();
  const ofRequest = ({ requestId }: JsonObject) => (requestId ? byRequest.get(requestId) : undefined);
  const open = () => {
    const group: RequestGroup = { inputs: [] };
    groups.push(group);
    return group;
  };
  let latest: RequestGroup | undefined;
  messages.forEach((message, index) => {
    if (!isObject(message)) return;
    const { id, role, requestId, createdAt } = message;
    if (role === 'user') {
      const group = ofRequest(message) ?? open();
      if (requestId) byRequest.set(requestId, group);
      group.inputs.push({
        id: takeInputId(id, `message_${index}`),
        text: requireText(message.text, 'user_text'),
        createdAt: timeOf(createdAt),
        source: importedSource(message) ?? 'message',
        place: index,
      });
      const annotations = listOf(message.annotations);
      annotations.forEach((annotation, position) => {
        const text = annotationText(annotation);
        if (text === undefined) return;
        group.inputs.push({
          id: takeInputId(undefined, `annotation_${index}_${position}`),
          text,
          createdAt: timeOf(createdAt),
          source: 'message',
          place: index + (position + 1) / (annotations.length + 1),
        });
      });
      byMessage.set(id, group);
      latest = group;
    } else if (isPrimary(message)) {
      const group = ofRequest(message) ?? latest;
      if (!group) return;
      if (requestId) byRequest.set(requestId, group);
      byMessage.set(id, group);
      group.primary = message;
    }
  });
  addAnswers(
    messages,
    takeInputId,
    (message) => ofRequest(message) ?? byMessage.get(message.parentId) ?? byMessage.get(message.id) ?? open(),
  );
  return groups;
}

/** What the user answered to the agent's questions. */
function addAnswers(
  messages: readonly unknown[],
  takeInputId: TakeInputId,
  groupOf: (message: JsonObject) => RequestGroup,
): void {
  const counted = new Set<string>();
  messages.forEach((message, index) => {
    if (!isObject(message) || message.role !== 'assistant' || message.kind !== 'question') return;
    const history = isObject(message.data) ? message.data.questionHistory : undefined;
    if (!Array.isArray(history)) return;
    let group: RequestGroup | undefined;
    history.forEach((entry: unknown, position) => {
      if (!isObject(entry) || typeof entry.answer !== 'string' || entry.answer === '') return;
      const identity = `${message.requestId || message.id}:${entry.callId ?? ''}:${position}`;
      if (counted.has(identity)) return;
      counted.add(identity);
      group ??= groupOf(message);
      group.inputs.push({
        id: takeInputId(undefined, `question_answer_${index}_${position}`),
        text: requireText(entry.answer, 'question_answer'),
        createdAt: timeOf(message.createdAt),
        source: 'question-answer',
        place: index + (position + 1) / (history.length + 1),
      });
    });
  });
}

function queuedInputs(
  queue: readonly unknown[],
  takeInputId: TakeInputId,
  takeResultId: TakeResultId,
): PortableChatInput[] {
  const time = (item: unknown, name: string) => timeOf(isObject(item) ? item[name] : undefined);
  const sorted = [...queue].sort(
    (a, b) => time(a, 'order') - time(b, 'order') || time(a, 'createdAt') - time(b, 'createdAt'),
  );
  return sorted.flatMap((item, position) => {
    if (!isObject(item) || typeof item.text !== 'string') return [];
    const common = { createdAt: timeOf(item.createdAt), source: 'queued' as const };
    const text = requireText(item.text, 'queued_text');
    const id = takeInputId(item.id, `queued_${position}`);
    const resultId = takeResultId(`queued_result_${position}`);
    const result = () => ({ id: resultId, status: 'unsent' as const, label: RESULT_LABELS.unsent });
    const annotations = listOf(item.annotations).flatMap((annotation, place) => {
      const said = annotationText(annotation);
      if (said === undefined) return [];
      const own = takeInputId(undefined, `queued_annotation_${position}_${place}`);
      return [{ id: own, text: said, ...common, result: result() }];
    });
    return [{ id, text, ...common, result: result() }, ...annotations];
  });
}

function primaryStatus(message: JsonObject): PortableResultStatus {
  const { status, error } = message;
  const archived = archivedResult(message);
  if (archived) return archived.status;
  if (status === 'completed' && !error) return 'completed';
  if (status === 'cancelled') return 'cancelled';
  if (status === 'failed' || error === true) return 'failed';
  return UNSETTLED.includes(String(status)) ? 'incomplete' : 'unknown';
}

/** What an import wrote; a text changed since is no such result any more. */
function archivedResult(
  message: JsonObject,
): { status: PortableResultStatus; resultId: unknown } | undefined {
  const marker = isObject(message.data) ? message.data.portableChatSummary : undefined;
  if (!isObject(marker) || marker.schema !== PORTABLE_CHAT_SCHEMA || !isStatus(marker.status))
    return undefined;
  if (message.text !== RESULT_LABELS[marker.status]) return undefined;
  return { status: marker.status, resultId: marker.resultId };
}

function importedSource({ data }: JsonObject): PortableInputSource | undefined {
  const marker = isObject(data) ? data.portableChatInput : undefined;
  if (!isObject(marker) || marker.schema !== PORTABLE_CHAT_SCHEMA) return undefined;
  return SOURCES.find((source) => source === marker.source);
}

function isPrimary({ role, parentId, id, kind = 'message' }: JsonObject): boolean {
  return (
    role === 'assistant' &&
    !parentId &&
    !/:(?:protocol|event):/.test(String(id)) &&
    PRIMARY_KINDS.includes(String(kind))
  );
}

function annotationText(annotation: unknown): string | undefined {
  if (!isObject(annotation)) return undefined;
  const parts = [
    ['引用：', annotation.quote],
    ['补充：', annotation.note],
  ].filter(([, text]) => typeof text === 'string' && text !== '');
  return parts.length === 0
    ? undefined
    : requireText(parts.map((part) => part.join('')).join('\n'), 'annotation_text');
}

const isSafeId = (value: unknown): value is string => typeof value === 'string' && RUN_ID.test(value);
const timeOf = (value: unknown): number => (isNotNegative(value) ? value : 0);
const isStatus = (value: unknown): value is PortableResultStatus =>
  typeof value === 'string' && Object.hasOwn(RESULT_LABELS, value);
const hasOnly = (value: unknown, fields: readonly string[]): value is JsonObject =>
  isObject(value) && Object.keys(value).every((name) => fields.includes(name));

function requireText(value: unknown, reason: string): string {
  check(isTextUpTo(value, MAX_PORTABLE_USER_TEXT), reason);
  return value;
}

function check(holds: boolean, reason: string): asserts holds {
  if (!holds) throw new Error(`PORTABLE_CHAT_SUMMARY_INVALID:${reason}`);
}
