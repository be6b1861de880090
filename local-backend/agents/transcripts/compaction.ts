// Keeps a transcript within what its model can read: older messages give way to one that tells them as history. What the model
// works on now stays as it is.

import { controllerMessageSource } from '../../../config/contracts/agents/controller-context.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';
import { type ContextLimits, contextBudgets, estimateTokens } from './context-budgets.ts';
import { protectControllerContext } from './controller-messages.ts';
import {
  checkpointContent,
  isCheckpoint,
  isFlatHistoricalCheckpoint,
  messageText,
} from './history-checkpoint.ts';

export interface CompactionResult {
  readonly messages: readonly ChatMessage[];
  /** Whether anything was put together. */
  readonly compacted: boolean;
  /**
   * Estimated after the messages were put in order, but before old checkpoints are rewritten or
   * anything is folded.
   */
  readonly beforeTokens: number;
  readonly afterTokens: number;
  /** The most that a request may carry, and from where on older messages give way. */
  readonly budget: number;
  readonly softBudget: number;
  /**
   * The two flags are there only when true, and both can be set at once. They describe the list
   * that is returned.
   */
  readonly overSoftBudget?: true;
  readonly overBudget?: true;
  readonly legacyCheckpointProjected?: true;
}

export const PROVENANCE_MARKER = '[FABRIO_TOOL_SLOT_PROVENANCE]';
export const MEDIA_CONTEXT_NAME = 'fabrio_media_context';

/**
 * The number of latest messages that stay out of the first fold; a forced run leaves fewer. They
 * can still be folded later if the list remains too large.
 */
const TAIL = 20;
const FORCED_TAIL = 8;
const LEAST_CHECKPOINT = 512;
const MIN_CHECKPOINT_CHARS = 12_000;
const MAX_CHECKPOINT_CHARS = 60_000;
const CHECKPOINT_SHARE = 0.12;

const isSystem = ({ role }: ChatMessage) => role === 'system';
const isAssistant = ({ role }: ChatMessage) => role === 'assistant';
const callsTools = ({ tool_calls: calls }: ChatMessage) => Array.isArray(calls) && calls.length > 0;
/**
 * A checkpoint has the system role too and must not pass for instructions, or it would be moved to
 * the front and kept from folding.
 */
const isInstructions = (message: ChatMessage) => isSystem(message) && !isCheckpoint(message);
export const isProvenanceNote = ({ role, content }: ChatMessage) =>
  role === 'system' && textOf(content).startsWith(PROVENANCE_MARKER);
const isMediaContext = ({ role, name }: ChatMessage) => role === 'user' && name === MEDIA_CONTEXT_NAME;
/** Belongs to the call before it. */
const isSettlement = (message: ChatMessage) => message.role === 'tool' || isMediaContext(message);

/** The instructions come first, and no result without its call. */
function normalized(messages: readonly ChatMessage[]): ChatMessage[] {
  // The first instructions move to the front and the others keep their order. After that, tool
  // messages at the very head are dropped; a list of nothing else becomes empty.
  const at = messages.findIndex(isInstructions);
  const ordered = at > 0 ? [messages[at]!, ...messages.toSpliced(at, 1)] : [...messages];
  const begin = ordered.findIndex(({ role }) => role !== 'tool');
  return begin < 0 ? [] : ordered.slice(begin);
}

/** What belongs to the request that is at work. */
function currentRequestMessages(conversation: readonly ChatMessage[]): Set<ChatMessage> {
  // The last assistant message with text and no tool calls closes the previous request. Without
  // one the index is -1, and the slice below takes the whole conversation.
  const boundary = conversation.findLastIndex(
    (message) => isAssistant(message) && !callsTools(message) && messageText(message).trim() !== '',
  );
  const current = conversation.slice(boundary + 1);
  // The set holds the message objects themselves. Copying a message after this point would lose
  // its protection, since compactMessages asks with `kept.has`.
  const kept = new Set(
    current.filter(
      (message) =>
        message.role === 'user' &&
        !isMediaContext(message) &&
        controllerMessageSource(message)?.kind !== 'context',
    ),
  );
  // Both this search and the one for the latest instructions go through the whole conversation, so
  // they can find a message from before the boundary.
  const latestUser = conversation.findLast((message) => message.role === 'user' && !isMediaContext(message));
  protectControllerContext(conversation, kept, latestUser);
  const update = conversation.findLast((message) => isInstructions(message) && !isProvenanceNote(message));
  if (update) kept.add(update);
  // Pictures stand right before the words that speak of them.
  for (const [index, message] of current.entries()) {
    if (!kept.has(message)) continue;
    // Walks back over the unbroken run of media messages and stops at the first other one.
    for (let at = index - 1; at >= 0 && isMediaContext(current[at]!); at -= 1) kept.add(current[at]!);
  }
  const lastAnswer = conversation.findLastIndex(isAssistant);
  // If the last assistant message calls tools, the model has yet to work with the results, so the
  // call and all that follows it stay.
  if (lastAnswer >= 0 && callsTools(conversation[lastAnswer]!)) {
    for (const message of conversation.slice(lastAnswer)) kept.add(message);
  }
  return kept;
}

/** Two turns as large as the largest one so far, or a small model would give up something at nearly every turn. */
function roomForTurns(conversation: readonly ChatMessage[], softBudget: number): number {
  let [largest, turn] = [0, 0];
  for (const message of conversation) {
    // An assistant message starts a new turn, and what follows adds to it: a call of 100 tokens, a
    // result of 300 and an answer of 50 make turns of 400 and 50, so the largest is 400.
    turn = (isAssistant(message) ? 0 : turn) + estimateTokens(message);
    largest = Math.max(largest, turn);
  }
  return Math.min(2 * largest, Math.floor(softBudget / 2));
}

export function compactMessages(
  messages: readonly ChatMessage[],
  limits: ContextLimits,
  force = false,
): CompactionResult {
  const { hardBudget: budget, softBudget } = contextBudgets(limits);
  const given = normalized(messages);
  const beforeTokens = estimateTokens(given);
  // The share of the token budget is used as a count of characters: a soft budget of 200,000 gives
  // 24,000, one of 50,000 is raised from 6,000 to 12,000, and one of 600,000 is held at 60,000.
  const share = Math.floor(softBudget * CHECKPOINT_SHARE);
  const maxChars = Math.max(MIN_CHECKPOINT_CHARS, Math.min(MAX_CHECKPOINT_CHARS, share));
  const result = (list: readonly ChatMessage[], compacted: boolean): CompactionResult => {
    const afterTokens = estimateTokens(list);
    return {
      messages: list,
      compacted,
      beforeTokens,
      afterTokens,
      budget,
      softBudget,
      ...(afterTokens > softBudget && { overSoftBudget: true }),
      ...(afterTokens > budget && { overBudget: true }),
    };
  };

  const isLegacy = (message: ChatMessage) =>
    isCheckpoint(message) && !isFlatHistoricalCheckpoint(message.content);
  // Other messages pass through as the same objects; only checkpoints in the older form are copied
  // and rewritten.
  const flat = given.map((message) =>
    isLegacy(message) ? { ...message, content: checkpointContent([message], maxChars) } : message,
  );
  const tokens = estimateTokens(flat);
  // Below the soft budget the messages stay as they are, and `compacted` is true only if an older
  // checkpoint was rewritten.
  if (!force && tokens <= softBudget) {
    const isProjected = given.some(isLegacy);
    return { ...result(flat, isProjected), ...(isProjected && { legacyCheckpointProjected: true }) };
  }

  const instructions = flat.slice(0, flat[0] && isInstructions(flat[0]) ? 1 : 0);
  const conversation = flat.slice(instructions.length);
  const kept = currentRequestMessages(conversation);
  const isCrowded = tokens > softBudget;
  // Of 50 messages the first 30 are up for folding, or 42 when forced.
  let begin = Math.max(0, conversation.length - (force ? FORCED_TAIL : TAIL));
  // A short conversation can be too large as well; this puts at least its first message up for
  // folding.
  if (isCrowded && conversation.length > 1) begin = Math.max(begin, 1);
  // The tail must not start with a result whose call was folded, so the cut moves back to the
  // call.
  while (begin > 0 && begin < conversation.length && isSettlement(conversation[begin]!)) begin -= 1;
  const earlier = conversation.slice(0, begin);
  // The earlier checkpoint is told first and left out of `rest`, even if it stands in the tail, so
  // its history goes into the new one.
  const prior = conversation.find(isCheckpoint);
  const told = [
    ...(prior ? [prior] : []),
    ...earlier.filter((message) => message !== prior && !kept.has(message)),
  ];
  // Protected messages from before the cut come right after the checkpoint, in their old order.
  const rest = [
    ...earlier.filter((message) => message !== prior && kept.has(message)),
    ...conversation.slice(begin).filter((message) => message !== prior),
  ];
  // Reads `told` and `rest` anew at each call, and the loop below relies on that as it moves
  // messages from one to the other.
  const compactedTo = (chars: number): ChatMessage[] => [
    ...instructions,
    { role: 'system', content: checkpointContent(told, chars) },
    ...rest,
  ];
  // With a soft budget of 100,000 and a largest turn of 10,000 the goal is 80,000; with a turn of
  // 40,000 the room is capped at half, and the goal is 50,000.
  const goal = isCrowded ? softBudget - roomForTurns(conversation, softBudget) : softBudget;
  let list = compactedTo(maxChars);
  while (estimateTokens(list) > goal) {
    // The oldest unprotected message goes next, a call together with its results. Each round
    // shortens `rest`, so the loop ends at the latest when only protected messages are left.
    const first = rest.findIndex((message) => !kept.has(message));
    if (first < 0) break;
    let end = first + 1;
    if (callsTools(rest[first]!)) while (end < rest.length && isSettlement(rest[end]!)) end += 1;
    told.push(...rest.splice(first, end - first));
    list = compactedTo(maxChars);
  }
  // What is said now counts for more than history.
  for (let chars = maxChars / 2; estimateTokens(list) > goal && chars >= LEAST_CHECKPOINT; chars /= 2) {
    // From 12,000 characters this tries 6,000, 3,000, 1,500 and 750, then stops, as 375 is below
    // the least. The list may still be too large, which the flags in the result then show.
    list = compactedTo(chars);
  }
  return result(list, true);
}
