// What the agent did, as lines of the conversation.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { listOf, objectOf, parsedJson, textOf } from '../../../config/contracts/json-values.ts';
import { messageToolAuditRecovery } from '../conversations/runs/tool-audit-recovery.ts';
import { toolActivityPhrase, toolLabel } from './tool-labels.ts';

export interface AgentActivity {
  readonly id: string;
  readonly requestId: string;
  readonly kind: string;
  readonly label: string;
  /** "running", "waiting" and "error"; what isn't known to have ended well keeps its own word; else it is done. */
  readonly status: string;
  readonly method?: string;
  /** The agent's own words for it. */
  readonly description?: string;
}

/** Ended, but nobody may call it done. */
const UNSETTLED: readonly string[] = ['cancelled', 'outcome-unknown'];

export const activityLabel = ({ method, label }: AgentActivity): string =>
  method ? toolLabel(method) : label;

export const activityPhrase = ({ method, label, status }: AgentActivity): string =>
  method ? toolActivityPhrase(method, status) : label;

/** The few words beside an activity; a phrase that tells it already needs none. */
export function activityState(
  status: string,
  words: Readonly<Record<'running' | 'error' | 'done', string>>,
): string {
  if (status === 'waiting') return '等待确认';
  if (status === 'running' || status === 'error') return words[status];
  return UNSETTLED.includes(status) ? '' : words.done;
}

/** Texts with places for what was done; each of them is translated by itself. */
export interface ActivitySummary {
  readonly text: string;
  readonly values: Readonly<Record<string, string | number>>;
}

export function summarizeActivityGroup(activities: readonly AgentActivity[]): ActivitySummary {
  const phrases = new Set(activities.map(activityPhrase));
  const [first = '', second = ''] = phrases;
  if (phrases.has('编辑了文件')) {
    if (phrases.has('运行了命令')) return { text: '编辑了文件并运行了命令', values: {} };
    if (phrases.has('查看了文件')) return { text: '查看并编辑了文件', values: {} };
  }
  if (phrases.size === 1) return { text: first, values: {} };
  if (phrases.size === 2) return { text: '{first}并{second}', values: { first, second } };
  return { text: '完成了 {count} 项操作', values: { count: phrases.size } };
}

const STATUSES: Readonly<Record<string, string>> = {
  pending: 'running',
  failed: 'error',
  rejected: 'error',
  // Asked about, and never done.
  invalidated: 'cancelled',
  'waiting-approval': 'waiting',
  'waiting-question': 'waiting',
};

/** Nothing for a message that tells of no action. */
export function activityOf(message: AgentChatMessage): AgentActivity | undefined {
  if (message.kind !== 'tool') return undefined;
  const data = objectOf(message.data);
  // A request that works by stages keeps its calls in a list.
  const call = objectOf(listOf(data.toolCalls)[0] ?? data);
  // What was only tried has changed nothing.
  const isTrial = objectOf(parsedJson(textOf(call.args))).validateOnly === true;
  const method = isTrial ? 'tool.validate' : textOf(call.method);
  const isProved = messageToolAuditRecovery(message) !== undefined;
  const status = isProved ? 'succeeded' : textOf(call.status) || message.status || 'succeeded';
  const description = textOf(call.actionDescription);
  return {
    id: message.id,
    requestId: message.requestId ?? '',
    kind: 'tool',
    label: toolLabel(method),
    status: Object.hasOwn(STATUSES, status) ? STATUSES[status]! : status,
    method: method || 'tool',
    ...(description && { description }),
  };
}
