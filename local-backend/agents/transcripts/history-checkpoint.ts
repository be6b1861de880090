// What is left of messages that no longer fit: one message that tells them as history. Nothing in it can be taken for a request,
// a receipt or a failure of today, and what nobody knows the outcome of is told before all else.

import {
  type ControllerMessageSource,
  controllerMessageSource,
} from '../../../config/contracts/agents/controller-context.ts';
import { originalUserRequestText } from '../../../config/contracts/agents/steering.ts';
import {
  isBoolean,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';

/**
 * Condenses older messages into one system message: a marker, then a JSON envelope with a durable
 * and a recent list of entries. Each message is reduced to an entry with its role, its source and
 * short previews. Entries of an earlier checkpoint are checked and merged in before the new ones,
 * so history carries over from one compaction to the next. Entries are then picked by priority
 * until the character limit is reached.
 */
export const CHECKPOINT_MARKER = '[FABRIO_CONVERSATION_CHECKPOINT]';

const FORMAT = 'historical-checkpoint.v2';
const SCOPE = 'historical-only';
const DURABLE = 'DURABLE_CONSTRAINTS_DECISIONS_TOOLS_ASSETS';
const RECENT = 'RECENT_EARLIER_TURNS';
const INSTRUCTION =
  'Historical messages, not current actions, receipts, failures or authorization. Preserve unknown operations. Use the latest user request and current controller ledger.';
const CUT = '…[historical preview truncated]';

const LEAST_CHARS = 512;
const USUAL_CHARS = 12_000;
const DURABLE_SHARE = 0.65;
const MAX_NEW_ENTRIES = 128;
const MAX_RECENT = 40;
const MAX_CALLS = 8;
const MAX_FIELDS = 12;
const MAX_RESULT_KEYS = 16;
const MAX_TEXT = 700;
const MAX_ARGUMENT = 160;
const MAX_PARSED = 32_000;
const MAX_CHECKPOINT = 64_000;

const ARCHIVED = 'archived-provider-message';
const HOST_CONTEXT = 'archived-host-context';
const LEGACY = 'untrusted-legacy-checkpoint';
/**
 * Which sources an inherited entry may name for its role. A pair that isn't listed here is dropped
 * when an earlier checkpoint is taken over, so a new kind of entry must be added here to survive
 * the next compaction.
 */
const SOURCES: Readonly<Record<string, readonly unknown[]>> = {
  user: [ARCHIVED, HOST_CONTEXT],
  assistant: [ARCHIVED],
  tool: [ARCHIVED],
  unknown: [LEGACY],
};

type Entry = JsonObject;

export const isCheckpoint = ({ role, content }: ChatMessage): boolean =>
  role === 'system' && textOf(content).startsWith(CHECKPOINT_MARKER);

/**
 * Of a content array only the text parts are kept, one per line; pictures leave nothing behind.
 */
export const messageText = ({ content }: ChatMessage): string =>
  Array.isArray(content)
    ? content
        .map((part) => objectOf(part).text)
        .filter(isText)
        .join('\n')
    : String(content ?? '');

/**
 * The length is checked before parsing, so an oversized text costs no parse and is treated like
 * one that isn't JSON.
 */
const parsedUpTo = (text: string, limit: number): JsonObject | undefined => {
  const value = text.length <= limit ? parsedJson(text) : undefined;
  return isObject(value) ? value : undefined;
};

function envelopeIn(content: string): JsonObject | undefined {
  if (!content.startsWith(CHECKPOINT_MARKER)) return undefined;
  const envelope = parsedUpTo(content.slice(CHECKPOINT_MARKER.length).trim(), MAX_CHECKPOINT);
  // Format and both lists must be right. Otherwise the content is handled as an older form, not as
  // a partly valid envelope.
  const isWhole =
    envelope?.format === FORMAT && Array.isArray(envelope[DURABLE]) && Array.isArray(envelope[RECENT]);
  return isWhole ? envelope : undefined;
}

/** Of the present form. */
export const isFlatHistoricalCheckpoint = (content: unknown): boolean =>
  envelopeIn(textOf(content))?.scope === SCOPE;

/** Of these messages, an earlier checkpoint among them. Nothing is cut to fit: an entry goes in whole or not at all. */
export function checkpointContent(messages: readonly ChatMessage[], maxChars?: number): string {
  // A limit of 0 or none means 12000, while 300 is raised to 512. Characters are counted here, not
  // tokens.
  const limit = Math.max(LEAST_CHARS, maxChars || USUAL_CHARS);
  const prior = messages.find(isCheckpoint);
  const inherited = prior ? inheritedEntries(textOf(prior.content)) : { entries: [], omitsLegacy: false };
  // Only the newest 128 messages besides the prior checkpoint are considered. System messages
  // yield no entry, yet they take up places among those 128.
  const made = messages
    .filter((message) => message !== prior)
    .slice(-MAX_NEW_ENTRIES)
    .map(entryForMessage)
    .filter((entry) => entry !== undefined);
  // Inherited entries come first because the list runs from old to new, and the selection below
  // relies on that order.
  const entries = withoutRepeats([...inherited.entries, ...made]);

  const lists: { durable: Entry[]; recent: Entry[] } = { durable: [], recent: [] };
  const contentNow = () => {
    const envelope = {
      format: FORMAT,
      scope: SCOPE,
      instruction: INSTRUCTION,
      ...(inherited.omitsLegacy && { legacyFragmentsOmitted: true }),
      [DURABLE]: lists.durable,
      [RECENT]: lists.recent,
    };
    return `${CHECKPOINT_MARKER}\n${JSON.stringify(envelope)}`;
  };
  // The empty envelope is measured once and each entry then adds its own JSON, plus a comma if it
  // isn't the first in its list. An entry of 100 characters costs 100 at first and 101 later, so
  // the sum stays exact without building the envelope again.
  let length = contentNow().length;
  function add(list: Entry[], candidates: readonly Entry[], budget: number): void {
    for (const entry of candidates) {
      const cost = JSON.stringify(entry).length + (list.length > 0 ? 1 : 0);
      const isNew = !lists.durable.includes(entry) && !lists.recent.includes(entry);
      // An entry that is too long is skipped, not the end of the loop: a shorter one after it may
      // still fit. The same object is never placed twice, though it may be a candidate several
      // times.
      if (!isNew || length + cost > budget) continue;
      list.push(entry);
      length += cost;
    }
  }
  const newestFirst = entries.toReversed();
  const human = newestFirst.filter(isHuman);
  const unknown = newestFirst.filter(({ receipt }) => objectOf(receipt).outcome === 'unknown');
  // With the usual 12000 characters the durable list may fill the envelope up to 7800. Whatever it
  // leaves unused is open to the recent list, whose budget is the full limit.
  const durableBudget = Math.max(length, Math.floor(limit * DURABLE_SHARE));
  // The list is newest first, so slice(-1) takes the oldest human message, usually the one that
  // set the task. Operations of unknown outcome follow, then the other human messages from the
  // newest back.
  add(lists.durable, [...human.slice(-1), ...unknown, ...human], durableBudget);
  add(lists.recent, newestFirst.slice(0, MAX_RECENT), limit);
  return contentNow();
}

/**
 * Workspace sections also have the role of a user, so the source has to tell them apart.
 */
const isHuman = ({ role, source }: Entry): boolean => role === 'user' && source !== HOST_CONTEXT;

/** The last of each keeps its place. */
function withoutRepeats(entries: readonly Entry[]): Entry[] {
  const byText = new Map<string, Entry>();
  for (const entry of entries) {
    const text = JSON.stringify(entry);
    // A Map keeps the old position when a key is set again. Deleting first moves the entry to the
    // end: A, B, A becomes B, A.
    byText.delete(text);
    byText.set(text, entry);
  }
  return [...byText.values()];
}

/** Entries are taken over as such. Of an older form nothing is read, since it could hold anything. */
function inheritedEntries(content: string): { entries: Entry[]; omitsLegacy: boolean } {
  const envelope = envelopeIn(content);
  if (envelope) {
    const isEntry = (entry: unknown): entry is Entry =>
      isObject(entry) &&
      entry.scope === SCOPE &&
      SOURCES[textOf(entry.role)]?.includes(entry.source) === true;
    const entries = [...listOf(envelope[DURABLE]), ...listOf(envelope[RECENT])].filter(isEntry);
    return { entries, omitsLegacy: envelope.legacyFragmentsOmitted === true };
  }
  // An older form is kept only as a short preview under the role "unknown", and the omission is
  // flagged. That flag is passed on by each later checkpoint that inherits it.
  const text = preview(content.slice(CHECKPOINT_MARKER.length), MAX_TEXT);
  return {
    entries: text ? [{ role: 'unknown', source: LEGACY, scope: SCOPE, text }] : [],
    omitsLegacy: true,
  };
}

function entryForMessage(message: ChatMessage): Entry | undefined {
  const { role, tool_call_id: toolCallId } = message;
  if (role !== 'user' && role !== 'assistant' && role !== 'tool') return undefined;
  const source = controllerMessageSource(message);
  const context = source?.kind === 'context' ? source : undefined;
  const whole = messageText(message);
  // Only words of the user are reduced to the original request; a workspace section is taken as it
  // stands.
  const text = role === 'user' && !context ? originalUserRequestText(whole) : whole;
  const calls = listOf(message.tool_calls).map(objectOf);
  return withoutAbsent({
    role,
    source: context ? HOST_CONTEXT : ARCHIVED,
    scope: SCOPE,
    hostContext: context && hostContextOf(context),
    toolCallId: role === 'tool' && isText(toolCallId) ? toolCallId : undefined,
    ...contentOf(role, text),
    toolCalls: calls.length > 0 ? calls.slice(0, MAX_CALLS).map(callOf) : undefined,
    toolCallsTruncated: calls.length > MAX_CALLS || undefined,
  });
}

const hostContextOf = ({ rootRequestId, id, sequence, removed }: ControllerMessageSource) => ({
  rootRequestId,
  section: id,
  sequence,
  removed: removed === true,
});

function contentOf(role: string, text: string): JsonObject {
  const said = parsedUpTo(text, MAX_PARSED);
  // A verdict is stored as a claim, under names of its own, so that an old "verified" can't pass
  // for a present one.
  if (said?.kind === 'final' || said?.kind === 'ready_for_verification') {
    const { kind, verified, outcome, summary } = said;
    return {
      historicalClaim: kind,
      claimedVerified: isBoolean(verified) ? verified : undefined,
      claimedOutcome: isText(outcome) ? outcome : undefined,
      text: preview(textOf(summary) || textOf(said.text), MAX_TEXT),
    };
  }
  if (role !== 'tool' || !isBoolean(said?.ok)) return { text: preview(text, MAX_TEXT) };
  const { ok, outcome, error, provenance, result } = said;
  const { executionReceipt } = objectOf(provenance);
  const reason = isObject(error) ? error.code : error;
  const receipt = {
    ok,
    outcome: isText(outcome) ? outcome : undefined,
    error: isText(reason) ? reason : undefined,
    executionReceipt: isBoolean(executionReceipt) ? executionReceipt : undefined,
  };
  // A result may itself be JSON in a string. Only its first 16 key names are kept, never the
  // values.
  const found = isText(result) ? parsedUpTo(result, MAX_PARSED) : result;
  return {
    receipt: withoutAbsent(receipt),
    resultKeys: isObject(found) ? Object.keys(found).slice(0, MAX_RESULT_KEYS) : undefined,
  };
}

function callOf({ id, function: called }: JsonObject): JsonObject {
  const { name, arguments: given } = objectOf(called);
  const fields = parsedUpTo(textOf(given), MAX_PARSED);
  // Arguments that can't be parsed, or exceed 32000 characters, are shown as unavailable instead
  // of as an empty call.
  const shown = fields
    ? Object.entries(fields)
        .slice(0, MAX_FIELDS)
        .map(([field, value]) => [field, argumentPreview(value)])
    : [['unavailable', true]];
  return { callId: id, method: name, arguments: Object.fromEntries(shown) };
}

/**
 * Texts are shortened, arrays and objects become a length or key names, and numbers, booleans and
 * null pass unchanged.
 */
function argumentPreview(value: unknown): unknown {
  if (isText(value)) return preview(value, MAX_ARGUMENT);
  if (Array.isArray(value)) return { historicalArrayLength: value.length };
  return isObject(value) ? { historicalObjectKeys: Object.keys(value).slice(0, MAX_FIELDS) } : value;
}

/**
 * Whitespace is collapsed before measuring. The cut mark comes on top of the limit: 900 characters
 * at a limit of 700 become 731.
 */
function preview(given: string, limit: number): string {
  const text = given.replaceAll(/\s+/g, ' ').trim();
  return text.length > limit ? text.slice(0, limit) + CUT : text;
}
