// What a request to an endpoint says, in order: all that was said before, an answer for every call, changed rules, pictures, and
// what is new. What a request has heard stays as it is while it is at work, since the endpoint has read it.

import { AGENT_TOOLS } from '../../../config/contracts/agents/agent-tools.ts';
import type { SeedRow } from '../../../config/contracts/agents/conversation-seed.ts';
import {
  type AgentMediaContentItem,
  validateAgentMediaContentItems,
} from '../../../config/contracts/agents/media-content.ts';
import { boundedProviderToolContent } from '../../../config/contracts/agents/provider-feedback.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { newSystemText } from '../../../config/contracts/agents/system-text.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  equalJson,
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';
import { providerToolName } from '../drivers/native-tools.ts';
import { isProvenanceNote, MEDIA_CONTEXT_NAME, PROVENANCE_MARKER } from './compaction.ts';
import {
  type AdmittedContext,
  isAtWork,
  projectControllerContext,
  withBeginning,
} from './controller-messages.ts';
import { withoutEarlierContext } from './earlier-requests.ts';
import { isCheckpoint } from './history-checkpoint.ts';

export interface TurnInput {
  prompt: string;
  systemPrompt?: string;
  toolResults?: readonly ProviderToolResult[];
  /** What was said before, for an endpoint that has no transcript yet. */
  seedMessages?: readonly SeedRow[];
  /** What was said since, and has found no place in the transcript. */
  unanswered?: readonly SeedRow[];
  /** What the request at work says through the workspace. */
  controllerContext?: AdmittedContext;
}

const CONTEXT_ID = /^[A-Za-z0-9._:-]{1,160}$/;
const MAX_LISTED_SLOTS = 64;
const OMITTED =
  '[Media pixels omitted from stored transcript. Re-inspect the project asset for further pixel findings.]';
const TOO_LARGE =
  '[The pictures are left out here: they are more than you can read at once, and would be each time. Go by the receipts, and say where it matters that you have not seen them.]';
const MISSING =
  'This placeholder closes a missing tool slot from the previous persisted provider exchange. It does not report an invocation or failure in the new provider request. Follow the latest user request and use its actual execution receipts. Fresh authorized reads are new calls, not retries of these historical slots. Do not repeat a mutating call with an unknown outcome; inspect current state before deciding whether any retry is safe.';
const SLOTS =
  'These historical placeholders closed missing tool slots in preceding persisted provider exchanges; they are not execution receipts for the new provider request. Follow the latest user request. Fresh authorized reads are new calls, not retries of these historical slots. Do not repeat a mutating call with an unknown outcome; inspect current state before deciding whether any retry is safe.';
/** What closed a call before placeholders told where they come from. */
const LEGACY_PLACEHOLDER = {
  ok: false,
  error: 'HOST_TOOL_RESULT_MISSING',
  outcome: 'unknown',
  instruction:
    'Do not repeat a mutating call. Inspect current state before deciding whether any retry is safe.',
};

/** `stored` is the transcript so far, at this revision. */
export function turnMessages(
  stored: readonly ChatMessage[],
  revision: number,
  input: TurnInput,
): ChatMessage[] {
  const { prompt, systemPrompt = '', toolResults = [], controllerContext } = input;
  const known = previousMessages(stored, input).filter((message) => !isProvenanceNote(message));
  const isAnswered = callsOf(known.at(-1)).length > 0 && toolResults.length > 0;
  const begun = isAnswered && controllerContext ? withBeginning(known, controllerContext) : known;
  const previous = beginsRequest(begun, input)
    ? withoutEarlierContext([...begun, ...unheard(stored, input)])
    : begun;
  const told = instructionsFor(previous, systemPrompt.trim());
  const settled = settlements(previous, toolResults, revision);
  const said = prompt.trim();
  return [
    ...told.messages,
    ...settled.answers,
    ...told.update,
    ...provenanceNote(previous),
    ...settled.media,
    ...(controllerContext
      ? projectControllerContext(previous, controllerContext, settled.answers.length > 0)
      : said
        ? [{ role: 'user', content: said }]
        : []),
  ];
}

/** No call waits for its result, and nothing was said for it so far. */
function beginsRequest(known: readonly ChatMessage[], { prompt, controllerContext }: TurnInput): boolean {
  if (callsOf(known.at(-1)).length > 0) return false;
  return controllerContext ? !isAtWork(known, controllerContext) : prompt.trim() !== '';
}

/** A stored transcript holds more than any seed: its reasoning, and its calls with their results. */
function previousMessages(
  stored: readonly ChatMessage[],
  { toolResults, seedMessages }: TurnInput,
): readonly ChatMessage[] {
  if (stored.length > 0 || toolResults?.length) return stored;
  return (seedMessages ?? []).filter(({ content }) => isNonBlank(content)).map((row) => ({ ...row }));
}

/**
 * What a request was told that was stopped or has failed before its first answer. Of an answer that came just before the
 * application ended, the conversation may know nothing: what it answers was heard all the same.
 */
function unheard(stored: readonly ChatMessage[], { unanswered = [] }: TurnInput): readonly ChatMessage[] {
  if (stored.length === 0) return [];
  const isAnswer = (each: ChatMessage) => each.role === 'assistant' && callsOf(each).length === 0;
  const before = stored.slice(0, Math.max(0, stored.findLastIndex(isAnswer))).findLastIndex(isAnswer);
  const heard = new Set(stored.slice(before + 1).map(({ content }) => content));
  const last = unanswered.findLastIndex(({ role, content }) => role === 'user' && heard.has(content));
  const next = unanswered.findIndex(({ role }, index) => index > last && role === 'user');
  return next < 0 ? [] : unanswered.slice(next).map((row) => ({ ...row }));
}

/** Changed rules come as a new message: the provider has seen the old ones where they stand. */
function instructionsFor(previous: readonly ChatMessage[], systemPrompt: string) {
  const told = previous
    .filter((message) => message.role === 'system' && !isCheckpoint(message))
    .map(({ content }) => textOf(content));
  const content = newSystemText(told, systemPrompt);
  if (content === undefined) return { messages: previous, update: [] };
  const message: ChatMessage = { role: 'system', content };
  return told.length > 0
    ? { messages: previous, update: [message] }
    : { messages: [message, ...previous], update: [] };
}

interface StoredCall {
  id: string;
  name: string;
  given: string;
}

export const callsOf = (message: ChatMessage | undefined): StoredCall[] =>
  listOf(message?.tool_calls)
    .map(objectOf)
    .map(({ id, function: called }) => {
      const { name, arguments: given } = objectOf(called);
      return { id: String(id ?? ''), name: textOf(name), given: textOf(given) };
    })
    .filter(({ id }) => id !== '');

/** How much may come back is decided by the call as it is stored. */
function boundedAnswer(content: unknown, { name, given }: StoredCall): string {
  const method = AGENT_TOOLS.find((tool) => providerToolName(tool.method) === name)?.method;
  const params = parsedJson(given);
  return boundedProviderToolContent(content, {
    ...(method && { method }),
    ...(isObject(params) && { params }),
  });
}

/** Every call gets its answer, in the order of the calls: without one the endpoint refuses all that follows. */
function settlements(
  previous: readonly ChatMessage[],
  toolResults: readonly ProviderToolResult[],
  conversationRevision: number,
): { answers: ChatMessage[]; media: ChatMessage[] } {
  const pending = new Map(callsOf(previous.at(-1)).map((call) => [call.id, call]));
  const contents = new Map<string, string>();
  const receipts: string[] = [];
  const pictures = new Map<string, readonly unknown[]>();
  for (const { callId, content, contentItems, compatibilityContext } of toolResults) {
    const id = String(callId);
    if (compatibilityContext !== undefined) {
      const items = validateAgentMediaContentItems(contentItems);
      const isSound =
        compatibilityContext === true &&
        items.length > 0 &&
        CONTEXT_ID.test(id) &&
        !pending.has(id) &&
        !pictures.has(id);
      if (!isSound) throw failure('AGENT_MEDIA_CONTEXT_INVALID');
      receipts.push(`What ${id} has found: ${boundedProviderToolContent(content)}`);
      pictures.set(id, items);
      continue;
    }
    const call = pending.get(id);
    if (!call) throw failure('AGENT_PROVIDER_TOOL_RESULT_ORPHANED');
    if (contents.has(id)) throw failure('AGENT_PROVIDER_TOOL_RESULT_DUPLICATE');
    contents.set(id, boundedAnswer(content, call));
    if (contentItems !== undefined) pictures.set(id, listOf(contentItems));
  }
  return {
    answers: [...pending.values()].map(({ id, name }) => ({
      role: 'tool',
      tool_call_id: id,
      content: contents.get(id) ?? missingResult(id, name, conversationRevision),
    })),
    media: mediaContext(receipts, pictures),
  };
}

/** Results are texts: all that there is to see comes in one message behind them. */
function mediaContext(
  receipts: readonly string[],
  pictures: ReadonlyMap<string, readonly unknown[]>,
): ChatMessage[] {
  // The bounds hold for the whole turn.
  validateAgentMediaContentItems([...pictures.values()].flat());
  const shown = [...pictures].filter(([, items]) => items.length > 0);
  const parts = [
    ...receipts.map((text) => ({ type: 'text', text })),
    ...shown.flatMap(([callId, items]) => [
      {
        type: 'text',
        text: `Pictures of tool call ${callId}:`,
      },
      ...(items as readonly AgentMediaContentItem[]).map(({ imageUrl }) => ({
        type: 'image_url',
        image_url: { url: imageUrl, detail: 'high' },
      })),
    ]),
  ];
  return parts.length > 0 ? [{ role: 'user', name: MEDIA_CONTEXT_NAME, content: parts }] : [];
}

const missingResult = (callId: string, providerToolName: string, conversationRevision: number): string =>
  JSON.stringify({
    ok: false,
    error: 'HOST_TOOL_RESULT_MISSING',
    outcome: 'unknown',
    provenance: {
      source: 'host-protocol-repair',
      conversationRevision,
      callId,
      providerToolName,
      executionReceipt: false,
    },
    instruction: MISSING,
  });

/** Old placeholders read as if the call had failed just now: one note says what they are. */
function provenanceNote(previous: readonly ChatMessage[]): ChatMessage[] {
  let current: StoredCall[] = [];
  const slots: JsonObject[] = [];
  for (const message of previous) {
    if (message.role === 'assistant') current = callsOf(message);
    const call = current.find(({ id }) => message.role === 'tool' && id === message.tool_call_id);
    if (call && equalJson(parsedJson(textOf(message.content)), LEGACY_PLACEHOLDER)) {
      slots.push({ callId: call.id, providerToolName: call.name });
    }
  }
  if (slots.length === 0) return [];
  const calls = slots.slice(-MAX_LISTED_SLOTS);
  const note = JSON.stringify({ source: 'host-protocol-repair', executionReceipt: false, calls });
  return [{ role: 'system', content: `${PROVENANCE_MARKER}\n${note}\n${SLOTS}` }];
}

/** A picture is looked at once. What is kept says that there was one. */
export function withoutPixels(message: ChatMessage): ChatMessage {
  if (!Array.isArray(message.content)) return message;
  const texts = message.content.map((part) => objectOf(part).text).filter(isText);
  return { ...message, content: [...texts, OMITTED].join('\n') };
}

/** For a model that can't read them beside all else. What only tells how to look at them goes with them. */
export const withoutLargePictures = (message: ChatMessage): ChatMessage =>
  Array.isArray(message.content) ? { ...message, content: TOO_LARGE } : message;
