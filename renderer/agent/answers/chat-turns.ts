// A conversation as one reads it, from the first question to the newest words.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import type { ControllerToolResult } from '../../../config/contracts/agents/controller-runs.ts';
import { listOf } from '../../../config/contracts/json-values.ts';
import { isStreamed } from '../conversations/runs/final-answers.ts';
import { isUnderWay } from '../conversations/runs/forsaken-messages.ts';
import { shownWishOf } from '../skills/skill-words.ts';
import { type AgentActivity, activityOf, lastingFailures } from './activities.ts';
import { mediaLinkIdentity } from './media-links.ts';
import { linkedMediaKeys, mediaResultLinks } from './media-result-links.ts';

export type ChatTurn =
  | { readonly kind: 'activity'; readonly id: string; readonly activity: AgentActivity }
  | {
      readonly kind: 'activity-group';
      readonly id: string;
      readonly requestId: string;
      readonly activities: readonly AgentActivity[];
      /** What its request has left unfinished, told once that has ended. */
      readonly failures: readonly AgentActivity[];
    }
  | {
      readonly kind: 'message';
      readonly id: string;
      readonly message: AgentChatMessage;
      /** The words that close a request. */
      readonly finalAnswer: boolean;
    };

/** One question, as a mark to come back to. */
export interface HistorySignal {
  readonly id: string;
  readonly index: number;
  readonly role: AgentChatMessage['role'];
  readonly label: string;
  readonly excerpt: string;
}

const REPLY_KINDS: readonly (string | undefined)[] = [undefined, 'message', 'verification'];
const REPLY_STATUSES: readonly (string | undefined)[] = [undefined, 'completed', 'succeeded'];
/** Without words there is nothing to them. */
const SILENT_KINDS: readonly string[] = ['message', 'verification', 'thinking', 'progress'];
const MAX_EXCERPT = 200;

/** What was said and done for an answer stands above it, in the order in which it happened. */
function inReadingOrder(messages: readonly AgentChatMessage[]): readonly AgentChatMessage[] {
  const parts = new Map<string, AgentChatMessage[]>();
  for (const message of messages) {
    if (!message.parentId) continue;
    const known = parts.get(message.parentId);
    if (known) known.push(message);
    else parts.set(message.parentId, [message]);
  }
  if (parts.size === 0) return messages;
  for (const own of parts.values()) own.sort((one, other) => one.createdAt - other.createdAt);
  return messages.flatMap((message) => (message.parentId ? [] : [...(parts.get(message.id) ?? []), message]));
}

/** An answer that was stopped says so for all its parts, unless it gives a reason anyway. */
export const tellsOfStop = ({ status, parentId, data }: AgentChatMessage): boolean =>
  status === 'cancelled' && !parentId && !data?.errorReceipt;

/** There is nothing in it to read: what was said or done stands beside it. */
export const isHiddenMessage = (message: AgentChatMessage): boolean => {
  const { role, kind, text, status, data } = message;
  return (
    role === 'assistant' &&
    text.trim() === '' &&
    (kind === undefined || SILENT_KINDS.includes(kind)) &&
    status !== 'running' &&
    !tellsOfStop(message) &&
    !hasViewsOfItsOwn(data)
  );
};

const VIEWS = ['mediaResults', 'timelineEntries', 'todos', 'questionHistory'];
const hasViewsOfItsOwn = (data: AgentChatMessage['data']): boolean =>
  data !== undefined && VIEWS.some((name) => name in data);

/** Media that an answer links show there, and not once more by themselves. */
function mediaLinkedIn(messages: readonly AgentChatMessage[]): ReadonlySet<string> {
  const made = new Set(messages.filter(({ kind }) => kind === 'media').map(({ requestId }) => requestId));
  const said = messages.filter(({ kind, requestId }) => kind !== 'media' && made.has(requestId));
  return new Set(said.flatMap(({ text, requestId }) => [...linkedMediaKeys(text, '')].map(keyOf(requestId))));
}

const keyOf = (requestId: string | undefined) => (identity: string) => `${requestId} ${identity}`;

function isLinked({ kind, data, requestId }: AgentChatMessage, linked: ReadonlySet<string>): boolean {
  if (kind !== 'media') return false;
  const links = listOf(data?.mediaResults).flatMap((result) =>
    mediaResultLinks(result as ControllerToolResult),
  );
  const keys = links.map(({ href }) => keyOf(requestId)(mediaLinkIdentity(href)));
  return keys.length > 0 && keys.every((key) => linked.has(key));
}

const ownerOf = ({ parentId, requestId }: AgentChatMessage) => parentId ?? requestId;

/** What a request has failed at may be made good until it has ended, by whatever it does later. */
function unfinishedIn(
  done: ReadonlyMap<AgentChatMessage, AgentActivity>,
  messages: readonly AgentChatMessage[],
): ReadonlySet<AgentActivity> {
  const atWork = new Set(messages.flatMap((message) => (isUnderWay(message) ? message.id : [])));
  const byOwner = Map.groupBy(done, ([message]) => ownerOf(message));
  return new Set(
    [...byOwner].flatMap(([owner, own]) =>
      owner !== undefined && atWork.has(owner) ? [] : lastingFailures(own.map(([, activity]) => activity)),
    ),
  );
}

/** With the method that its user has to decide about, if there is one. */
export function chatTurns(messages: readonly AgentChatMessage[], waiting?: string): ChatTurn[] {
  const turns: ChatTurn[] = [];
  const ordered = inReadingOrder(messages);
  const done = new Map(
    ordered.flatMap((message) => {
      const activity = activityOf(message, waiting);
      return activity ? [[message, activity] as const] : [];
    }),
  );
  const unfinished = unfinishedIn(done, messages);
  let group: { of: string | undefined; activities: AgentActivity[]; failures: AgentActivity[] } | undefined;
  const linked = mediaLinkedIn(messages);
  for (const message of ordered) {
    if (isLinked(message, linked)) continue;
    const activity = done.get(message);
    if (activity) {
      const of = ownerOf(message);
      if (group?.of !== of || !group) {
        group = { of, activities: [], failures: [] };
        const { activities, failures } = group;
        const { id, requestId } = activity;
        turns.push({ kind: 'activity-group', id, requestId, activities, failures });
      }
      group.activities.push(activity);
      if (unfinished.has(activity)) group.failures.push(activity);
      continue;
    }
    if (isHiddenMessage(message)) continue;
    group = undefined;
    turns.push({ kind: 'message', id: message.id, message, finalAnswer: false });
  }
  const shown = turns.filter((_, at) => !isReworded(turns, at));
  return shown.map((turn, at) =>
    closesRequest(turn, shown[at + 1]) ? { ...turn, finalAnswer: true } : turn,
  );
}

/** Whoever checks an answer says it in his own words: those stay, unless they are so few that something is left out. */
function isReworded(turns: readonly ChatTurn[], at: number): boolean {
  const turn = turns[at]!;
  if (turn.kind !== 'message' || !isStreamed(turn.message)) return false;
  let next = at + 1;
  while (turns[next] && standsBeside(turns[next]!)) next += 1;
  const checked = turns[next];
  if (checked?.kind !== 'message' || checked.id !== turn.message.parentId) return false;
  const { kind, status, text } = checked.message;
  return kind === 'verification' && status === 'completed' && 2 * text.length >= turn.message.text.length;
}

/** Nothing that was done after the answer: what is told of the whole request, and what the workspace looks up for its check. */
const standsBeside = (turn: ChatTurn): boolean =>
  turn.kind === 'message'
    ? turn.message.kind === 'todo' || turn.message.kind === 'retry'
    : turn.kind === 'activity-group' &&
      turn.activities.every(({ id, requestId }) => id.startsWith(`${requestId}:protocol:tool:${requestId}`));

/** The last thing that was said before the next question. */
const closesRequest = (turn: ChatTurn, next: ChatTurn | undefined): boolean =>
  turn.kind === 'message' &&
  turn.message.role === 'assistant' &&
  (next === undefined || (next.kind === 'message' && next.message.role === 'user'));

export const isFinalReply = (turn: ChatTurn): boolean =>
  turn.kind === 'message' &&
  turn.finalAnswer &&
  !turn.message.error &&
  REPLY_KINDS.includes(turn.message.kind) &&
  REPLY_STATUSES.includes(turn.message.status);

/** The same list as before while it says the same. */
export function historySignals(
  turns: readonly ChatTurn[],
  before: readonly HistorySignal[] = [],
): readonly HistorySignal[] {
  const signals = turns.flatMap((turn, index) =>
    turn.kind === 'message' && turn.message.role === 'user'
      ? {
          id: turn.id,
          index,
          role: turn.message.role,
          label: '提问',
          excerpt: excerptOf(shownWishOf(turn.message.text)),
        }
      : [],
  );
  const isSame =
    signals.length === before.length &&
    signals.every(({ id, index, excerpt }, at) => {
      const known = before[at]!;
      return known.id === id && known.index === index && known.excerpt === excerpt;
    });
  return isSame ? before : signals;
}

/** Which question the turn at this place belongs to. */
export function questionAt(signals: readonly HistorySignal[], turn: number): number {
  let [low, high] = [0, signals.length - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (signals[middle]!.index <= turn) low = middle;
    else high = middle - 1;
  }
  return low;
}

const excerptOf = (text: string): string => text.slice(0, MAX_EXCERPT).replaceAll(/\s+/g, ' ').trim();
