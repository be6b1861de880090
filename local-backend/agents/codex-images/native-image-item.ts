// A picture as the Codex tool reports it.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isCount,
  isNonEmptyText,
  isText,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';

/**
 * Holds only members that nativeImageItem has checked or shortened; other members of the tool's
 * item are dropped.
 */
export interface CodexNativeImageItem {
  readonly id: string;
  readonly status: string;
  /** In Base64; may be empty. */
  readonly result: string;
  readonly savedPath?: string;
  readonly revisedPrompt?: string;
  readonly failure?: UsageLimit;
}

export interface UsageLimit {
  readonly type: 'usageLimitExceeded';
  readonly limitId: string;
  readonly resetsAt?: number;
}

const IMAGE_ITEM = 'imageGeneration';
/**
 * A list of what is allowed, not of what is forbidden: a kind of item that is new to this code is
 * denied until it is added here.
 */
const HARMLESS_ITEMS: readonly unknown[] = [IMAGE_ITEM, 'agentMessage', 'userMessage', 'reasoning', 'plan'];
const LIMIT_ID = /^[A-Za-z0-9._:-]{1,200}$/;
const MAX_PROMPT = 4000;

const invalid = () => failure('CODEX_IMAGE_NATIVE_ITEM_INVALID');

const isOfTurn = ({ params }: JsonObject, threadId: string, turnId: string): boolean =>
  objectOf(params).threadId === threadId && objectOf(params).turnId === turnId;

/** Throws when the tool does anything else than think, speak and draw. */
export function denyOtherTools(message: JsonObject, threadId: string, turnId: string): void {
  const { method, params } = message;
  // Items show up in these two messages; checking the start as well stops another tool before it
  // has finished.
  if (method !== 'item/started' && method !== 'item/completed') return;
  const { type } = objectOf(objectOf(params).item);
  // Items of other threads or turns are passed over. An item of this turn without a type is
  // denied, since undefined isn't on the list.
  if (isOfTurn(message, threadId, turnId) && !HARMLESS_ITEMS.includes(type)) {
    throw failure('CODEX_IMAGE_NON_IMAGE_TOOL_DENIED');
  }
}

/** Nothing for any other message. */
export function nativeImageItem(
  message: JsonObject,
  threadId: string,
  turnId: string,
): CodexNativeImageItem | undefined {
  const item = objectOf(objectOf(message.params).item);
  // A picture that has only been started is no result yet and yields undefined.
  const isImage = message.method === 'item/completed' && item.type === IMAGE_ITEM;
  if (!isImage || !isOfTurn(message, threadId, turnId)) return undefined;
  // One that was only left in a file comes without a result.
  const { id, status, result = '', savedPath, revisedPrompt } = item;
  // Throws instead of skipping the item, so that a malformed picture fails the turn and doesn't
  // pass for a missing one.
  if (!isNonEmptyText(id) || !isText(status) || !isText(result)) throw invalid();
  // A failure of another type leaves no trace in the item, and refusedImage then falls back to its
  // general code.
  const limit = usageLimitOf(objectOf(item.failure));
  return {
    id,
    status,
    result,
    ...(isText(savedPath) && { savedPath }),
    ...(isText(revisedPrompt) && { revisedPrompt: revisedPrompt.slice(0, MAX_PROMPT) }),
    ...(limit && { failure: limit }),
  };
}

function usageLimitOf({ type, limitId, resetsAt }: JsonObject): UsageLimit | undefined {
  if (type !== 'usageLimitExceeded') return undefined;
  if (!isText(limitId) || !LIMIT_ID.test(limitId)) throw invalid();
  // The time of the reset is optional, and null counts as missing; any other value has to be a
  // count, or the whole item is invalid.
  if (resetsAt === undefined || resetsAt === null) return { type, limitId };
  if (!isCount(resetsAt)) throw invalid();
  return { type, limitId, resetsAt };
}
