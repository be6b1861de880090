// What the workspace itself says in the turns of one request, as messages of a transcript: every word of the user once, every
// section when it has changed, and nothing where what was just said or answered speaks for itself. What the transcript holds
// already is all that they are compared with, so a restart loses nothing.

import {
  type ControllerContextSnapshot,
  type ControllerMessageSource,
  controllerContextSnapshot,
  controllerMessageSource,
  FORMAT,
  GO_ON,
  PRIVATE_MESSAGE_FIELD,
  SECTION_IDS,
} from '../../../config/contracts/agents/controller-context.ts';
import { isWholeNumber } from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';
import { isCheckpoint } from './history-checkpoint.ts';

/** As the project has confirmed it. */
export type AdmittedContext = ControllerContextSnapshot & { sequence: number };

const NAME = 'fabrio_controller_context';
const CONTINUE = 'Go on with the request of the user, by what is known of it now.';

const isSameRequest = (
  one: Pick<ControllerMessageSource, 'rootRequestId' | 'startedAt'>,
  other: Pick<ControllerMessageSource, 'rootRequestId' | 'startedAt'>,
) => one.rootRequestId === other.rootRequestId && one.startedAt === other.startedAt;

/** Whether anything was said for it before. */
export const isAtWork = (messages: readonly ChatMessage[], request: AdmittedContext): boolean =>
  latestOf(messages, request).size > 0;

/** The latest messages of one request, by what they stand for. */
function latestOf(
  messages: readonly ChatMessage[],
  request: Pick<ControllerMessageSource, 'rootRequestId' | 'startedAt'>,
): Map<string, { message: ChatMessage; source: ControllerMessageSource }> {
  const latest = new Map<string, { message: ChatMessage; source: ControllerMessageSource }>();
  for (const message of messages) {
    const source = controllerMessageSource(message);
    if (source && isSameRequest(source, request))
      latest.set(`${source.kind}:${source.id}`, { message, source });
  }
  return latest;
}

/**
 * A message becomes a request once its model calls for work. What began it is the first word of that: said again behind the
 * results, it would read like the wish to have all done once more.
 */
export function withBeginning(
  previous: readonly ChatMessage[],
  admitted: AdmittedContext,
): readonly ChatMessage[] {
  const { sequence, humanMessages, rootRequestId, startedAt } = admitted;
  const [{ id, text } = { id: '', text: '' }] = humanMessages;
  const at = previous.findLastIndex(({ role, name }) => role === 'user' && name === undefined);
  const begun = previous[at];
  const isPlain = begun && !controllerMessageSource(begun) && begun.content === text;
  if (!isPlain || isAtWork(previous, admitted)) return previous;
  const source = { format: FORMAT, rootRequestId, startedAt, kind: 'human', id, sequence };
  return previous.with(at, { ...begun, [PRIVATE_MESSAGE_FIELD]: source });
}

/** The messages to add. `isAnswered` when its model gets the results of its calls in the same turn. */
export function projectControllerContext(
  previous: readonly ChatMessage[],
  admitted: AdmittedContext,
  isAnswered = false,
): ChatMessage[] {
  const { sequence } = admitted;
  const snapshot = controllerContextSnapshot(admitted);
  if (!isWholeNumber(sequence) || sequence < 1) throw new Error('AGENT_CONTROLLER_CONTEXT_INVALID');
  const { rootRequestId, startedAt, humanMessages, sections } = snapshot;
  const known = latestOf(previous, snapshot);
  const messageFor = (
    kind: 'human' | 'context',
    id: string,
    content: string,
    removed?: true,
  ): ChatMessage => ({
    role: 'user',
    ...(kind === 'context' && { name: NAME }),
    content,
    [PRIVATE_MESSAGE_FIELD]: {
      format: FORMAT,
      rootRequestId,
      startedAt,
      kind,
      id,
      sequence,
      ...(removed && { removed }),
    },
  });

  const said = humanMessages.flatMap(({ id, text }) => {
    const there = known.get(`human:${id}`)?.message;
    if (there && there.content !== text) throw new Error('AGENT_CONTROLLER_HUMAN_CONTEXT_CONFLICT');
    return there ? [] : [messageFor('human', id, text)];
  });
  const speaksForItself = isAnswered || said.length > 0;
  // What it has done stands before its model, until that is put together.
  const isWhole = !previous.some(isCheckpoint);
  const changed = SECTION_IDS.flatMap((id) => {
    const text = id === 'evidence' && isWhole ? '' : sections[id];
    if (id === 'request') return [];
    if (id === 'continuation') {
      const isUsual = ['', sections.request, GO_ON].includes(text);
      if (isUsual && speaksForItself) return [];
      return [messageFor('context', id, `[Controller continuation]\n${isUsual ? CONTINUE : text}`)];
    }
    const there = known.get(`context:${id}`);
    const stands = there && !there.source.removed;
    if (text === '')
      return stands ? [messageFor('context', id, `[Host context section removed: ${id}]`, true)] : [];
    const content = id === 'execution' ? `[Host execution context]\n${text}` : text;
    return stands && there.message.content === content ? [] : [messageFor('context', id, content)];
  });
  return [...said, ...changed];
}

/** While such a request goes on, its words and its latest sections outlast every compaction. */
export function protectControllerContext(
  conversation: readonly ChatMessage[],
  protectedMessages: Set<ChatMessage>,
  currentUserMessage: ChatMessage | undefined,
): void {
  const current = currentUserMessage && controllerMessageSource(currentUserMessage);
  if (!current) return;
  for (const { message } of latestOf(conversation, current).values()) protectedMessages.add(message);
}
