// An answer may have been said already while its request still worked. Then it stands once, where it was said.
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';

type Messages = readonly AgentChatMessage[];

/**
 * An answer or a streamed child that ended so keeps its status when a final text arrives late.
 */
const ENDED_BADLY: readonly unknown[] = ['cancelled', 'failed'];

export const isStreamed = ({ role, data }: AgentChatMessage) =>
  role === 'assistant' && data?.streamedAnswer === true;
const isSameAnswer = (one: string, other: string) => one.trim() === other.trim();
/** Of several that came at once, the one that stands last. */
export const latest = (children: Messages): AgentChatMessage | undefined =>
  children.reduce<AgentChatMessage | undefined>(
    (last, child) => (last && last.createdAt > child.createdAt ? last : child),
    undefined,
  );

/** The same list where there is nothing to say. */
export function settleFinalAnswer(
  messages: Messages,
  answerId: string,
  finalText: string,
  requestId?: string,
  now = Date.now(),
): Messages {
  const answer = messages.find(({ id }) => id === answerId);
  const isOpen = answer?.role === 'assistant' && !ENDED_BADLY.includes(answer.status);
  // An empty text, an unknown answer or one that ended badly gives back the same list, so callers
  // can compare by identity.
  if (finalText.trim() === '' || !answer || !isOpen) return messages;
  const children = messages.filter((message) => message.parentId === answerId && isStreamed(message));
  const said = latest(
    children.filter(
      (child) => !ENDED_BADLY.includes(child.status) && (!requestId || child.requestId === requestId),
    ),
  );
  // Compared without outer spaces, so `Done. ` counts as `Done.`; a text said by an earlier child
  // doesn't count, only the latest.
  const isTold = said !== undefined && isSameAnswer(said.text, finalText);
  const selection = answer.data?.nativeToolSelection;
  // Drops the stage and all data of the running answer; of the data only the tool selection is put
  // back below.
  const { data: _, stageId: _stage, ...rest } = answer;
  // If the words already stand in a child, the answer keeps its place with an empty text.
  // Otherwise its time moves behind that child, even if `now` is earlier: 3 against 5 gives 6.
  const settled: AgentChatMessage = {
    ...rest,
    text: isTold ? '' : finalText,
    ...(requestId && { requestId }),
    kind: 'message',
    status: 'completed',
    error: false,
    ...(selection !== undefined && { data: { nativeToolSelection: selection } }),
    ...(said && !isTold && { createdAt: Math.max(now, said.createdAt + 1) }),
  };
  return messages.map((message) => {
    if (message === answer) return settled;
    if (message === said && isTold) return { ...message, text: finalText, status: 'completed' };
    // Other streamed children keep their words, and none is left running under a completed answer.
    return children.includes(message) && message.status === 'running'
      ? { ...message, status: 'completed' }
      : message;
  });
}

/** For conversations in which it was written down twice. */
export function collapseDuplicatedStreamedAnswers(
  messages: Messages,
  completedIds: ReadonlySet<string>,
): Messages {
  const children = Map.groupBy(messages.filter(isStreamed), ({ parentId }) => parentId);
  const isWhole = ({ kind = 'message', status, error }: AgentChatMessage) =>
    kind === 'message' && status === 'completed' && !error;
  const told = new Map<AgentChatMessage, string>();
  for (const message of messages) {
    const { requestId, text, id, role } = message;
    const isAnswer = role === 'assistant' && isWhole(message) && !isStreamed(message) && text.trim() !== '';
    // The latest child of any status is taken and must then be whole, so a newer one that failed
    // or still runs prevents the merge.
    const child = latest(children.get(id) ?? []);
    const isDouble =
      isAnswer &&
      requestId !== undefined &&
      completedIds.has(requestId) &&
      child?.requestId === requestId &&
      isWhole(child) &&
      isSameAnswer(child.text, text);
    // Empties the answer and gives the child the answer's exact text, spacing included. Nothing is
    // written before all messages have been seen.
    if (isDouble) told.set(message, '').set(child, text);
  }
  if (told.size === 0) return messages;
  return messages.map((message) => {
    const text = told.get(message);
    return text === undefined || text === message.text ? message : { ...message, text };
  });
}
