// Helpers at work are seen in the conversation that has sent for them.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { toolLabel } from '../../../config/contracts/agents/tool-words.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { translateHere } from '../../i18n/translate.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { MESSAGE_SCHEMA } from '../conversations/stored-message.ts';
import type { ChildAgentSnapshot, ChildStatus } from './child-agents.ts';

const SHOWN_LINES = 12;
const MAX_TEXT = 2000;
/**
 * Typed as a full record, so a new child status does not compile until it has a message status
 * here.
 */
const STATUSES: Readonly<Record<ChildStatus, AgentChatMessage['status']>> = {
  running: 'running',
  completed: 'completed',
  failed: 'failed',
  cancelled: 'cancelled',
  unknown: 'outcome-unknown',
};

function textOf({ role, goal, status, events }: ChildAgentSnapshot): string {
  // Tool events are passed over because they are shown as lines; the newest event with words of
  // its own gives the text.
  const last = events.findLast(({ type, text }) => text && type !== 'tool')?.text;
  // In a failed child the last text is read as a failure and translated. The cut comes after that,
  // so it limits what is shown.
  if (last) return (status === 'failed' ? translateHere(failureOf(last)) : last).slice(0, MAX_TEXT);
  if (status === 'running') return translateHere('{role}正在处理：{goal}', { role, goal });
  return translateHere(status === 'completed' ? '{role}已完成' : '{role}已停止', { role });
}

/**
 * Can be called again with each new snapshot: the message id is made from the child id, so the
 * first call appends and later ones change that same message.
 */
export function showChild(conversation: AgentConversationStore, child: ChildAgentSnapshot): void {
  const { id: childId, role, goal, status, events } = child;
  const id = `message:${childId}`;
  // Filtered before the cut, so these are the last 12 tool calls and not the tool calls among the
  // last 12 events.
  const lines = events
    .filter(({ type, text }) => type === 'tool' && text)
    .slice(-SHOWN_LINES)
    .map(({ text }) => toolLabel(text));
  // The parts that follow the snapshot. Parent and creation time are set just once, when the
  // message is appended.
  const members = {
    text: textOf(child),
    status: STATUSES[status],
    data: {
      schema: MESSAGE_SCHEMA,
      childAgents: [{ id: childId, role, goal, status, lines }],
    },
  };
  const { messages = [] } = conversation.state.getState().conversation ?? {};
  if (messages.some((message) => message.id === id)) {
    conversation.change(id, (message) => ({ ...message, ...members }));
    return;
  }
  // The newest assistant message without a parent is the answer that the helper belongs to. Asking
  // for no parent keeps a second helper from being hung under the first one's message.
  const answer = messages.findLast((message) => message.role === 'assistant' && !message.parentId);
  conversation.appendMessage({
    id,
    role: 'assistant',
    kind: 'child-agent',
    requestId: childId,
    createdAt: events[0]?.at ?? Date.now(),
    ...(answer && { parentId: answer.id }),
    ...members,
  });
}
