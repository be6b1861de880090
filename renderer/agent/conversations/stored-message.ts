// A message in the form in which it is kept: however much a tool has answered, a conversation stays readable at once.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { composerReferencesOf } from '../../../config/contracts/agents/composer-references.ts';
import { reboundTokens } from '../../../config/contracts/agents/composer-tokens.ts';
import { responseAnnotations } from '../../../config/contracts/agents/response-annotation.ts';
import {
  equalJson,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';

export const MESSAGE_SCHEMA = 'agent-message-protocol.v1';
const MAX_PREVIEW = 4000;
const MAX_DEPTH = 5;
const MAX_ITEMS = 24;
const MAX_MEMBERS = 80;
const CUT = '\n[预览已截取；完整记录保存在项目中]';
const RESULT_FIELDS = ['callId', 'actionId', 'method', 'status', 'target', 'error'];

/**
 * Calls itself for what a list or object holds, one level deeper each time. A list or object at
 * depth 5 becomes a marker, while text and numbers there are still given back. The limits hold for
 * one text, list or object, not for their sum.
 */
export function boundedPreviewValue(value: unknown, depth = 0): unknown {
  // A cut text has 4019 characters, and a second pass gives the same again: its first 4000 and the
  // note.
  if (typeof value === 'string')
    return value.length > MAX_PREVIEW ? value.slice(0, MAX_PREVIEW) + CUT : value;
  if (typeof value !== 'object' || value === null) return value;
  const isList = Array.isArray(value);
  if (depth >= MAX_DEPTH) return { previewOnly: true, kind: isList ? 'array' : 'object' };
  if (!isList) {
    // Members after the first 80 are left out without a marker.
    const members = Object.entries(value).slice(0, MAX_MEMBERS);
    return Object.fromEntries(
      members.map(([name, member]) => [name, boundedPreviewValue(member, depth + 1)]),
    );
  }
  const items = value.slice(0, MAX_ITEMS).map((item) => boundedPreviewValue(item, depth + 1));
  // Of 30 items 24 stay, followed by a marker with remainingCount 6; a list of 24 or fewer gets
  // none.
  const remainingCount = value.length - MAX_ITEMS;
  return remainingCount > 0 ? [...items, { previewOnly: true, remainingCount }] : items;
}

export function projectAgentMessageData(data: JsonObject): JsonObject {
  if (data.schema !== MESSAGE_SCHEMA) return data;
  // The flag keeps a call that was cut before as it is: another pass over the 25 entries left of
  // 30 would turn remainingCount 6 into 1.
  const call = (given: unknown) => {
    const known = objectOf(given);
    return known.resultDataProjected === true
      ? known
      : { ...known, resultData: boundedPreviewValue(known.resultData), resultDataProjected: true };
  };
  // A field is written only if the data has it, so nothing is added to a message that lacks it.
  return {
    ...data,
    ...(Array.isArray(data.toolResults) && {
      toolResults: data.toolResults.map((result) => pick(objectOf(result), RESULT_FIELDS)),
    }),
    ...(Array.isArray(data.toolCalls) && { toolCalls: data.toolCalls.map(call) }),
    ...(data.finalEvent !== undefined && { finalEvent: boundedPreviewValue(data.finalEvent) }),
    ...(data.plan !== undefined && { plan: boundedPreviewValue(data.plan) }),
  };
}

function normalized(message: AgentChatMessage, projectId: string): AgentChatMessage {
  const { data, references, promptTokens, annotations } = message;
  // Comes before the tokens, which are bound to the references kept here, or to an empty list if
  // there are none.
  const kept = references === undefined ? undefined : composerReferencesOf(references, projectId);
  const next: AgentChatMessage = {
    ...message,
    ...(isObject(data) && { data: projectAgentMessageData(data) }),
    ...(kept && { references: kept }),
    ...(promptTokens !== undefined && { promptTokens: reboundTokens(promptTokens, kept ?? []) }),
    ...(annotations !== undefined && { annotations: responseAnnotations(listOf(annotations)) }),
  };
  // An unchanged message comes back as the very object that was given.
  return equalJson(next, message) ? message : next;
}

/** As far as it can be read: one damaged message hides none of the others. */
export const readableMessages = (stored: unknown): AgentChatMessage[] =>
  listOf(stored)
    .filter(isObject)
    .map((message, at) => {
      const { id, text, createdAt } = message;
      const isSound = isText(id) && isText(text) && isFiniteNumber(createdAt);
      // The place in a made-up id is counted after everything that is no object has been dropped,
      // so the first message left would be damaged-0. A missing createdAt becomes 0.
      const mended = {
        id: textOf(id) || `damaged-${at}`,
        text: textOf(text),
        createdAt: Number(createdAt) || 0,
      };
      return (isSound ? message : { ...message, ...mended }) as AgentChatMessage;
    });

/** The same message gives the same object. */
export function createMessageNormalizer(projectId: string): (message: AgentChatMessage) => AgentChatMessage {
  // Weak keys let a message go once nothing else holds it. A message has to be replaced, not
  // changed in place, or its earlier form is given back.
  const known = new WeakMap<AgentChatMessage, AgentChatMessage>();
  return (message) => {
    const before = known.get(message);
    if (before) return before;
    const kept = normalized(message, projectId);
    known.set(message, kept);
    // The result stands for itself too, so handing it in again starts no second pass.
    known.set(kept, kept);
    return kept;
  };
}
