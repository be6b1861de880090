// What the agent did, as lines of the conversation.
import { isChange } from '../../../config/contracts/agents/agent-tools.ts';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { toolActivityPhrase, toolLabel } from '../../../config/contracts/agents/tool-words.ts';
import {
  type Failure,
  type FailureValues,
  failureOf,
  filledText,
} from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import { messageCall } from '../conversations/runs/message-call.ts';
import { messageToolAuditRecovery } from '../conversations/runs/tool-audit-recovery.ts';
import { publicAgentFailure } from './public-failure.ts';

export interface AgentActivity {
  readonly id: string;
  readonly requestId: string;
  readonly kind: string;
  readonly label: string;
  /** "running", "waiting" and "error"; what isn't known to have ended well keeps its own word; else it is done. */
  readonly status: string;
  readonly updatedAt?: number;
  readonly method?: string;
  /** How often the project had changed. */
  readonly revision?: number;
  /** The agent's own words for it. */
  readonly description?: string;
  /** Why it has failed. */
  readonly reason?: Failure | string;
  /** Where in the project that stands which was replaced or deleted. */
  readonly keptAt?: string;
  /** The parameters of a download under way, as text: by them it is asked how far it is. */
  readonly download?: string;
}

/** What happens while a request is at work. */
export interface ActivityEvent {
  readonly type: string;
  readonly requestId: string;
  readonly at: number;
  readonly text?: string;
  readonly method?: string;
  readonly detail?: string;
  readonly revision?: number;
  readonly itemId?: string;
}

const MAX_ACTIVITIES = 80;
const SHOWN_THOUGHTS = 600;
const THINKING = '思考过程 · {text}';
const REASONING = 'assistant.reasoning.delta';
const COMMITTED = '画布已更新至 revision {revision}';
const COMMENTARY = 'assistant.commentary.';

/** Ended, but nobody may call it done. */
const UNSETTLED: readonly string[] = ['cancelled', 'outcome-unknown'];

/** What another try has made good counts no more; nor does a look that was in vain, once something else has served. */
export const lastingFailures = (activities: readonly AgentActivity[]): AgentActivity[] =>
  activities.filter(
    ({ status, method = '' }, at) =>
      status === 'error' &&
      !activities
        .slice(at + 1)
        .some((later) => later.status === 'succeeded' && (later.method === method || !isChange(method))),
  );

export const activityLabel = ({ method, label }: AgentActivity): string =>
  method ? toolLabel(method) : label;

export const activityPhrase = ({ kind, method, label, status, revision }: AgentActivity): string => {
  // What it thinks is told by a message of its own.
  if (kind === REASONING) return '正在思考…';
  if (method) return toolActivityPhrase(method, status);
  return revision === undefined ? label : COMMITTED;
};

/** For the places in its phrase. */
export const activityValues = ({ revision }: AgentActivity): FailureValues =>
  revision === undefined ? {} : { revision };

/** The few words beside an activity; a phrase that tells it already needs none. */
export function activityState(
  status: string,
  words: Readonly<Record<'running' | 'error' | 'done', string>>,
): string {
  if (status === 'waiting') return '等待确认';
  if (status === 'running' || status === 'error') return words[status];
  return UNSETTLED.includes(status) ? '' : words.done;
}

type Told = readonly [label: string, status: string];

const TOLD: Readonly<Record<string, Told>> = {
  'run.started': ['Agent 正在处理', 'running'],
  'conversation.bound': ['会话已连接', 'running'],
  'question.requested': ['Agent 等待你的回答', 'waiting'],
  'question.answered': ['已回答 Agent 问题', 'done'],
  'run.completed': ['Agent 已完成', 'done'],
  'run.cancelled': ['Agent 已停止', 'done'],
};

const OF_TOOLS: Readonly<Record<string, Told>> = {
  'tool.started': ['正在调用 {method}', 'running'],
  'tool.awaiting-approval': ['{method} 等待确认', 'waiting'],
  'tool.completed': ['{method} 已完成', 'done'],
  'tool.failed': ['{method} 调用失败', 'error'],
};

function toldOf({ type, method = '', revision = 0, text = '' }: ActivityEvent, earlier = ''): Told {
  if (Object.hasOwn(TOLD, type)) return TOLD[type]!;
  if (Object.hasOwn(OF_TOOLS, type)) {
    const [label, status] = OF_TOOLS[type]!;
    return [filledText(label, { method }, String), status];
  }
  if (type === 'canvas.committed') return [filledText(COMMITTED, { revision }, String), 'done'];
  if (type === REASONING) {
    const [begin] = THINKING.split('{');
    const thoughts = (earlier.startsWith(begin!) ? earlier.slice(begin!.length) : '') + text;
    return [begin + thoughts.slice(-SHOWN_THOUGHTS), 'running'];
  }
  if (type.startsWith(COMMENTARY)) return ['Agent 进度更新', 'running'];
  if (type.startsWith('assistant.')) return ['正在生成回复', 'running'];
  const status = type.endsWith('failed') ? 'error' : type.endsWith('completed') ? 'done' : 'running';
  return ['Agent 运行失败', status];
}

function activityId({ type, requestId, method, itemId }: ActivityEvent): string {
  if (type.startsWith(COMMENTARY) && itemId) return `${requestId}:commentary:${itemId}`;
  if (type === REASONING) return `${requestId}:assistant-reasoning`;
  if (type.startsWith('assistant.')) return `${requestId}:assistant`;
  if (type.startsWith('tool.')) return `${requestId}:tool:${method}`;
  return `${requestId}:${type.startsWith('question.') ? 'question' : type}`;
}

/** The newest last, and only so many. */
export function reduceAgentActivity(
  activities: readonly AgentActivity[],
  event: ActivityEvent,
): readonly AgentActivity[] {
  const { type, requestId, at, method, detail, revision } = event;
  const id = activityId(event);
  const [label, status] = toldOf(event, activities.find((known) => known.id === id)?.label);
  const isOfRun = type.startsWith('run.');
  const others = activities.filter(
    (known) =>
      known.id !== id && !(isOfRun && known.requestId === requestId && known.kind.startsWith('run.')),
  );
  const activity: AgentActivity = {
    id,
    requestId,
    kind: type,
    label: detail ? `${label} · ${detail}` : label,
    status,
    updatedAt: at,
    ...(type.startsWith('tool.') && method && { method }),
    ...(revision !== undefined && { revision }),
  };
  return [...others, activity].slice(-MAX_ACTIVITIES);
}

/** Texts with places for what was done; each of them is translated by itself. */
export interface ActivitySummary {
  readonly text: string;
  readonly values: Readonly<Record<string, string | number>>;
}

/** `failures` are those that nothing has made good. */
export function summarizeActivityGroup(
  activities: readonly AgentActivity[],
  failures: readonly AgentActivity[],
): ActivitySummary {
  const lasting = activities.filter((activity) => activity.status !== 'error' || failures.includes(activity));
  const phrases = new Set((lasting.length > 0 ? lasting : activities).map(activityPhrase));
  const [first = '', second = ''] = phrases;
  if (phrases.has('编辑了文件')) {
    if (phrases.has('运行了命令')) return { text: '编辑了文件并运行了命令', values: {} };
    if (phrases.has('查看了文件')) return { text: '查看并编辑了文件', values: {} };
  }
  if (phrases.size === 1) return { text: first, values: {} };
  if (phrases.size === 2) return { text: '{first}并{second}', values: { first, second } };
  return { text: '完成了 {count} 项操作', values: { count: phrases.size } };
}

const DOWNLOAD = 'model.source_download';
const STATUSES: Readonly<Record<string, string>> = {
  pending: 'running',
  failed: 'error',
  rejected: 'error',
  // Asked about, and never done.
  invalidated: 'cancelled',
  'waiting-approval': 'waiting',
  'waiting-question': 'waiting',
};

/** What the request at work does right now. Once its user has decided, the call runs that had waited for him. */
export function currentActivity(
  activities: readonly AgentActivity[],
  isAsked: boolean,
): AgentActivity | undefined {
  const last = activities.at(-1);
  return last?.method && last.status === 'waiting' && !isAsked ? { ...last, status: 'running' } : last;
}

/** Nothing for a message that tells of no action. The call that its user has to decide about only seems to run. */
export function activityOf(message: AgentChatMessage, waiting?: string): AgentActivity | undefined {
  const call = messageCall(message);
  if (!call) return undefined;
  // What was only tried has changed nothing.
  const isTrial = objectOf(parsedJson(textOf(call.args))).validateOnly === true;
  const method = isTrial ? 'tool.validate' : textOf(call.method);
  const isProved = messageToolAuditRecovery(message) !== undefined;
  const status = isProved ? 'succeeded' : textOf(call.status) || message.status || 'succeeded';
  const description = textOf(call.actionDescription);
  const keptAt = textOf(objectOf(call.resultData).keptAt);
  const isWaiting = status === 'running' && method === waiting;
  const isDownloading = method === DOWNLOAD && status === 'running' && !isWaiting;
  return {
    id: message.id,
    requestId: message.requestId ?? '',
    kind: 'tool',
    label: toolLabel(method),
    status: isWaiting ? 'waiting' : Object.hasOwn(STATUSES, status) ? STATUSES[status]! : status,
    method: method || 'tool',
    ...(description && { description }),
    ...(keptAt && { keptAt }),
    ...(!isProved && isObject(call.error) && { reason: reasonOf(call.error) }),
    ...(isDownloading && { download: textOf(call.args) }),
  };
}

function reasonOf(error: JsonObject): Failure | string {
  const told = failureOf(error);
  return hasMessage(told) ? told : publicAgentFailure(error, 'TOOL_EXECUTION_FAILED').reason;
}
