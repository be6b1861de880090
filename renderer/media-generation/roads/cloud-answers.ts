// How the answers of cloud providers are read: the medium in them, the end of a task, and what may be kept of them.

import type {
  CloudMediaTask,
  CloudTaskContext,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { providerWords } from '../../../config/contracts/cloud-media/provider-words.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { cloudMediaTaskTerminalError } from '../failures/generation-errors.ts';

export interface InlineMedia {
  base64: string;
  mimeType: string;
}

export type QueryMediaGeneration = LocalBackend['queryMediaGeneration'];

/**
 * Compared in lower case with a state, and also built into the pattern below, so a word added here
 * counts in both places. The digits are text because a numeric state goes through String() first.
 */
const ENDED = ['failed', 'failure', 'error', 'cancelled', 'canceled', 'expired', '7', '8'];
/**
 * The code must end the message and either start it or follow a colon and a space. "Call failed:
 * MEDIA_PROVIDER_TASK_EXPIRED" yields "expired"; with more text behind the code there is no match.
 */
const ENDED_MESSAGE = new RegExp(`(?:^|: )MEDIA_PROVIDER_TASK_(${ENDED.join('|')})$`, 'i');

/** How the provider itself says that a task has ended; whatever else fails, the task may still be at work. */
export const reportedEnd = (error: unknown): string | undefined =>
  ENDED_MESSAGE.exec(error instanceof Error ? error.message : '')?.[1]?.toLowerCase();

/**
 * Asks once and doesn't wait; repeating is up to the caller. An answer that is returned only means
 * that no end without a result was reported, not that the task is done.
 */
export async function pollCloudMediaTask(
  query: QueryMediaGeneration,
  providerId: string,
  modelId: string,
  taskId: string,
  context?: CloudTaskContext,
): Promise<JsonObject> {
  const ended = (terminal: string, said: string) =>
    cloudMediaTaskTerminalError({ providerId, modelId, taskId, terminal, ...(said && { said }) });
  let response: JsonObject;
  try {
    ({ response } = await query({ providerId, taskId, ...(context && { context }) }));
  } catch (error) {
    const terminal = reportedEnd(error);
    // An error that reports no end is passed on unchanged, so that a lost connection isn't taken
    // for a failed task.
    throw terminal ? ended(terminal, textOf(failureOf(error).values.said)) : error;
  }
  // An answer without a state gives an empty text, which is not among the ends, and is returned
  // like that of a running task.
  const state = String(objectOf(response._cloudTask).state ?? '').toLowerCase();
  if (ENDED.includes(state)) throw ended(state, providerWords(response));
  return response;
}

/** The task of an answer that isn't final; older protocols name it in a field of their own. */
export function cloudTaskOf(
  response: JsonObject,
  taskField: string | null,
  { providerId, modelId, kind }: Omit<CloudTaskContext, 'endpoint'>,
): (CloudMediaTask & { taskId: string }) | undefined {
  const told = response._cloudTask;
  if (isObject(told) && isNonEmptyText(told.taskId))
    return told as unknown as CloudMediaTask & { taskId: string };
  // Walks a dotted path: "data.task_id" reads response.data.task_id. A number is accepted as an id
  // as well and becomes text below.
  const found = taskField?.split('.').reduce<unknown>((value, name) => objectOf(value)[name], response);
  if (!isNonEmptyText(found) && typeof found !== 'number') return undefined;
  const context = { providerId, modelId, kind, endpoint: '' };
  return { taskId: String(found), context, state: 'submitted', complete: false };
}

const LEAST_MEDIA = 32;
/**
 * Only whole pairs of digits match, so fromHex never meets an odd length or a foreign character,
 * for which it would throw.
 */
const HEX = /^(?:[0-9a-f]{2})+$/i;

/**
 * Takes the first medium it finds: the fields of the value itself come before its members, which
 * are searched depth first. Nothing limits the depth, so the value must be free of cycles, as
 * parsed JSON is.
 */
export function inlineMediaOf(value: unknown): InlineMedia | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { inlineData, base64, audio, contentType, mimeType } = value as JsonObject;
  const inline = objectOf(inlineData);
  const data = textOf(inline.data);
  if (data.length > LEAST_MEDIA) return { base64: data, mimeType: textOf(inline.mimeType) || 'image/png' };
  if (typeof base64 === 'string' && base64.length > LEAST_MEDIA) {
    return { base64, mimeType: textOf(contentType) || textOf(mimeType) || 'application/octet-stream' };
  }
  // Hex is encoded anew because callers get base64 only: "4944" becomes "SUQ=". An audio field
  // that is an object falls through to the search below.
  if (typeof audio === 'string' && HEX.test(audio)) {
    return { base64: Uint8Array.fromHex(audio).toBase64(), mimeType: 'audio/mpeg' };
  }
  for (const member of Object.values(value)) {
    const found = inlineMediaOf(member);
    if (found) return found;
  }
  return undefined;
}

const DEEPEST = 5;
const LONGEST_TEXT = 2048;
const MOST_ELEMENTS = 16;
const MOST_ENTRIES = 64;
const STORED = '[media stored in project asset]';
const MEDIA_NAME = /^(?:_media|base64|b64_json|imagebase64|audiobase64)$/i;
/**
 * Text without a data prefix counts as a medium only if its first 8192 characters all belong to
 * the base64 alphabet; one space among them makes it ordinary text.
 */
const MEDIA_TEXT = /^(?:data:[^,]*;base64,|[a-z0-9+/=]{8192})/i;

/** What is kept beside a result says where it came from; the medium itself is stored already. */
export function boundedAnswer(value: unknown, depth = 0): unknown {
  // The outermost value has depth 0, so six levels are kept, and whatever lies at depth 6 is
  // replaced, even a number.
  if (depth > DEEPEST) return '[bounded]';
  // The test has to see the uncut text: after a cut to 2048 characters, the run of 8192 could
  // never match.
  if (typeof value === 'string') return MEDIA_TEXT.test(value) ? STORED : value.slice(0, LONGEST_TEXT);
  if (Array.isArray(value)) {
    return value.slice(0, MOST_ELEMENTS).map((element) => boundedAnswer(element, depth + 1));
  }
  if (!isObject(value)) return value;
  // The name is tested before the member is visited, so a member under a media name is replaced
  // whatever its type or length.
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, MOST_ENTRIES)
      .map(([name, member]) => [name, MEDIA_NAME.test(name) ? STORED : boundedAnswer(member, depth + 1)]),
  );
}
