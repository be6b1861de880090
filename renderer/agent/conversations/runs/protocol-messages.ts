// What a request has done beside its words, as messages of their own: its calls, what they have made, what was tried again, how far
// its parts are, and what its user was asked. They follow from its record alone, and their ids stay.
import { isChange } from '../../../../config/contracts/agents/agent-tools.ts';
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import type {
  AgentControllerEvent,
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import {
  assetIdOf,
  hasSucceeded,
  type MediaResultEntry,
  mediaResultCategory,
} from '../../answers/media-results.ts';
import { MESSAGE_SCHEMA } from '../stored-message.ts';
import { messageStatus } from './forsaken-messages.ts';
import type { ToolCallRecord } from './run-calls.ts';
import type { RunCard } from './run-card.ts';

/**
 * The first form must fit the whole name, so "video.generate" counts and "video.generate.list"
 * doesn't. The second may stand anywhere in it, as in "timeline.export". Case makes no difference
 * to either.
 */
const MAKES_MEDIA = /^(?:image|video|audio)\.(?:generate|edit|voice_change)$|render|export|snapshot/i;
const SETTINGS = ['batchSize', 'steps', 'seed', 'duration', 'fps'];
const RETRIED = /retry|outcome-reconciled/i;
/** The turn that had asked was gone by then, or went with the answer. */
const LOST = 'question.answer.context-unavailable';
/**
 * The events that become entries of the question history. LOST is dropped again where the same
 * call also has a plain answer.
 */
const ANSWERS = ['question.answered', 'question.answer.unresolved', LOST];

/**
 * A colon parts the pieces of a message id, so one within a call's id must not stay: "q:1" becomes
 * "q_1".
 */
export const safeId = (callId: string) => callId.replaceAll(/[^A-Za-z0-9_-]/g, '_');

/**
 * The colon right after the request's id keeps "run_1" from claiming the messages of "run_10".
 */
export const isProtocolOf = (requestId: string, { id }: Pick<AgentChatMessage, 'id'>): boolean =>
  id.startsWith(`${requestId}:protocol:`);

/**
 * What a builder must give for its message. Other members are optional and take the place of those
 * that all these messages share.
 */
type Shown = Pick<AgentChatMessage, 'text' | 'createdAt' | 'kind'> &
  Partial<AgentChatMessage> & { readonly data: JsonObject };

/**
 * Builds the messages anew from the run on each call. Ids rest on the request and on call ids, or
 * on a place in the list where a call has none, so a later projection can be matched with an
 * earlier one. The given time is only a stand-by for what has no time of its own, with small steps
 * added so that the order holds.
 */
export function projectProtocolMessages(
  run: AgentControllerRun,
  now: number,
  { requestId, status, stageId, attempt, data }: RunCard,
  parentId: string,
): AgentChatMessage[] {
  // What the workspace looks up by itself before a check is nothing that the agent does.
  const calls = (data.toolCalls as readonly ToolCallRecord[]).filter(
    ({ callId, method }) => isChange(method) || !callId.startsWith(`${requestId}:`),
  );
  // Where these messages agree with the card: its status, stage and attempt. Tool and media
  // messages put a status of their own over that of the request.
  const own = withoutAbsent({
    role: 'assistant',
    requestId,
    parentId,
    status,
    stageId,
    attempt,
    error: false,
  });
  // The id comes after the members, so none of them can replace it, and the schema comes before
  // the data that is shown.
  const message = (name: string, { data: shown, ...members }: Shown) =>
    ({
      ...own,
      ...members,
      id: `${requestId}:protocol:${name}`,
      data: { schema: MESSAGE_SCHEMA, ...shown },
    }) as AgentChatMessage;
  // Calls come first, then media, then at most one message each for retries, parts and questions.
  // Those three have fixed names, so a longer history changes the message that stands there and
  // adds no second one.
  return [
    ...calls.map((record, at) =>
      message(`tool:${safeId(record.callId || String(at))}`, {
        kind: 'tool',
        text: '',
        createdAt: record.startedAt || now + at + 1,
        status: messageStatus(record.status as Parameters<typeof messageStatus>[0]),
        data: { toolCalls: [record] },
      }),
    ),
    ...mediaResultsOf(run).map((result, at) => {
      // Only the calls kept above are searched. A result of a call that was left out gets its time
      // from the fallback. The added 0.1 puts a medium just behind the end of its call: one that
      // ended at 1002 shows its picture at 1002.1.
      const call = calls.find(({ callId }) => callId === result.callId);
      const madeAt = call?.completedAt ?? call?.startedAt ?? now + calls.length + at + 1;
      return message(`media:${safeId(result.callId || String(at))}`, {
        kind: 'media',
        text: '媒体结果',
        status: 'succeeded',
        createdAt: madeAt + 0.1,
        data: { mediaResults: [result] },
      });
    }),
    ...retriesOf(run).map((shown) => message('retry', { ...shown, createdAt: now + 2 })),
    ...todosOf(run).map((shown) => message('todo', { ...shown, createdAt: now + 3 })),
    ...questionsOf(run, now + 4).map((shown) => message('question', shown)),
  ];
}

/**
 * Takes the successful results that can be shown as media, and lays what the user asked for
 * beneath the data of each. Where both name a setting, the result's own value wins, since it is
 * spread last.
 */
function mediaResultsOf({ toolResults = [], userText }: AgentControllerRun): ControllerToolResult[] {
  const asked = askedFor(userText);
  return toolResults
    .filter((result) => {
      const entry = result as MediaResultEntry;
      const hasAsset = assetIdOf(entry) !== '' || isNonBlank(result.target?.assetId);
      // A text that was brought in is no medium: there would be nothing to see.
      const isShown = hasAsset && isChange(result.method) && mediaResultCategory(entry) !== undefined;
      // A name that makes media is enough without an asset. Under another name the result needs an
      // asset, a changing method and a known category. Success is asked of both.
      const isMedia = MAKES_MEDIA.test(result.method) || isShown;
      return isMedia && hasSucceeded(entry);
    })
    .map((result) => ({ ...result, data: { ...asked, ...objectOf(result.data) } }));
}

/** What a person wrote about how it is to be made. */
function askedFor(text: string): JsonObject {
  // Just one of the two groups is filled, by the kind of quotes used: 提示词为「雾」 gives 雾 through the
  // first. Without a match both are undefined and no prompt is set, while empty quotes still give
  // an empty prompt.
  const [, quoted, straight] = /提示词为\s*(?:「([^」]*)」|"([^"]*)")/.exec(text) ?? [];
  // The word boundary keeps "timesteps=5" from being read as steps. Whole digits are taken: "steps
  // = 12" gives 12, and "fps=29.97" gives 29.
  const numbers = SETTINGS.flatMap((name) => {
    const found = new RegExp(`\\b${name}\\s*=\\s*(\\d+)`, 'i').exec(text);
    return found ? [[name, Number(found[1])]] : [];
  });
  const prompt = quoted ?? straight;
  return { ...(prompt !== undefined && { prompt }), ...Object.fromEntries(numbers) };
}

const workItemsOf = ({ plan }: AgentControllerRun): JsonObject[] =>
  listOf(objectOf(plan).workItems).filter(isObject);

/**
 * Two signs of a retry are joined in one message: events whose type tells of it, and work items
 * past their first attempt. One of them is enough, and with neither there is no message.
 */
function retriesOf(run: AgentControllerRun) {
  const retryEvents = run.events.filter(({ type }) => RETRIED.test(type));
  const retriedItems = workItemsOf(run)
    .filter(({ attempt }) => isFiniteNumber(attempt) && attempt > 1)
    .map((item) => pick(item, ['id', 'goal', 'attempt', 'status']));
  if (retryEvents.length + retriedItems.length === 0) return [];
  const text = '我只重新处理没有成功的部分，已完成内容会保持不变。';
  return [{ kind: 'retry', text, data: { retryEvents, retriedItems } } as const];
}

function todosOf(run: AgentControllerRun) {
  const todos = workItemsOf(run).map(({ id, goal, status }) => ({ id, text: textOf(goal), status }));
  if (todos.length === 0) return [];
  // Just "completed" counts as done; a failed or blocked item stays in the total. Two of three
  // give 2/3.
  const done = todos.filter(({ status }) => status === 'completed').length;
  const text = `待办 ${done}/${todos.length} 项已完成`;
  return [{ kind: 'todo', text, data: { todos } } as const];
}

/** What was asked of the user and answered, also where his answer came too late. */
function questionsOf({ events }: AgentControllerRun, now: number) {
  const callOf = ({ detail }: AgentControllerEvent) => objectOf(detail?.question).callId;
  // An answer that was lost once and then taken would else stand twice in the history.
  const isTold = (lost: AgentControllerEvent) =>
    events.some((each) => each.type === 'question.answered' && callOf(each) === callOf(lost));
  const answered = events.filter(
    (event) => ANSWERS.includes(event.type) && !(event.type === LOST && isTold(event)),
  );
  const questionHistory = answered.flatMap(({ type, detail }) => {
    // The question may be an object of its own within the detail, or its members may lie in the
    // detail itself.
    const asked = isObject(detail?.question) ? detail.question : objectOf(detail);
    const { callId, kind, question, questions } = asked;
    const answer = textOf(detail?.answer);
    const each = listOf(questions)
      .filter(isObject)
      .map((one) => withoutAbsent(pick(one, ['id', 'header', 'question', 'options'])));
    // With no questions, no wording and no answer there is nothing to read, so the event leaves no
    // entry.
    if (each.length === 0 && !isNonBlank(question) && answer === '') return [];
    // A lost answer still counts as resolved, because the user did give it. Only an unresolved one
    // is told as rejected.
    const isTaken = type !== 'question.answer.unresolved';
    return {
      callId: textOf(callId),
      kind: isText(kind) ? kind : 'question',
      question: textOf(question),
      questions: each,
      answer,
      resolved: isTaken,
      rejected: !isTaken,
    };
  });
  if (questionHistory.length === 0) return [];
  // The message takes the time of the first of these events and keeps it as more answers follow,
  // so it doesn't move down the conversation.
  const createdAt = answered[0]?.at ?? now;
  return [{ kind: 'question', text: '', createdAt, data: { questionHistory } } as const];
}
