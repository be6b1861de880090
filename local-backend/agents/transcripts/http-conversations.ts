// An endpoint keeps no conversation, so each request brings all that was said. What it has seen once stays the same to the
// letter; news is added behind it.
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { boundedProviderToolContent } from '../../../config/contracts/agents/provider-feedback.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { AgentContextUsage, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { keepDamaged, replacePrivateFileSync } from '../../files/atomic-file.ts';
import { readSettingsFile } from '../../files/settings-file.ts';
import type { ChatMessage } from '../drivers/chat-completions-driver.ts';
import {
  assertContextFits,
  type ContextLimits,
  contextBudgets,
  estimateTokens,
  inheritedLimits,
  transcriptUsage,
} from './context-budgets.ts';

export interface TurnOpening extends ContextLimits {
  /** Whose conversation it is: no provider gets to read that of another. */
  namespace: string;
  conversationId?: string;
  /** The request that holds the conversation until its turn is over. */
  owner?: string;
  prompt: string;
  systemPrompt?: string;
  toolResults?: readonly ProviderToolResult[];
  /** What was said before, for an endpoint that has no transcript yet. */
  seedMessages?: readonly JsonObject[];
}

export interface HttpProviderTurn extends ContextLimits {
  readonly conversationId: string;
  readonly namespace: string;
  /** Of the transcript that this turn was built on. */
  readonly revision: number;
  readonly owner?: string;
  readonly messages: readonly ChatMessage[];
  readonly compaction?: { beforeTokens: number; afterTokens: number; budget: number };
}

export interface AssistantOutput {
  text: string;
  toolCalls?: readonly Pick<ProviderToolCall, 'callId' | 'providerName' | 'argsDelta'>[];
  reasoningContent?: string;
  usage?: JsonObject;
}

export interface CommittedTurn {
  conversationId: string;
  revision: number;
  contextUsage: AgentContextUsage;
}

export interface HttpConversationStore {
  begin(opening: TurnOpening): HttpProviderTurn;
  commit(turn: HttpProviderTurn, output: AssistantOutput): CommittedTurn;
  usage(conversationId: string | undefined, limits?: ContextLimits): AgentContextUsage;
  /** The calls that still wait for a result. */
  pendingCalls(namespace: string, conversationId?: string): string[];
  release(conversationId: string | undefined, owner?: string): void;
}

interface StoredTranscript extends ContextLimits {
  namespace: string;
  revision: number;
  messages: ChatMessage[];
  compactionCount: number;
  usage?: JsonObject;
  updatedAt: number;
}

type Transcripts = Record<string, StoredTranscript>;

const MAX_CONVERSATIONS = 200;
const OMITTED =
  '[Media pixels omitted from stored transcript. Re-inspect the project asset for further pixel findings.]';
const MISSING =
  'This placeholder closes a missing tool slot from the previous persisted provider exchange. It does not report an invocation or failure in the new provider request. Follow the latest user request and use its actual execution receipts. Fresh authorized reads are new calls, not retries of these historical slots. Do not repeat a mutating call with an unknown outcome; inspect current state before deciding whether any retry is safe.';

export function createHttpConversationStore(file: string): HttpConversationStore {
  /** In memory only: a server that starts anew finds no turn at work. */
  const owners = new Map<string, string>();

  const read = (): Transcripts => (readSettingsFile(file) ?? {}) as Transcripts;

  /** Of a damaged file something may be left. */
  function readToChange(): Transcripts {
    const known = readSettingsFile(file);
    if (!known) keepDamaged(file);
    return (known ?? {}) as Transcripts;
  }

  const recordOf = (transcripts: Transcripts, id: string): StoredTranscript | undefined =>
    Object.hasOwn(transcripts, id) ? transcripts[id] : undefined;

  function write(transcripts: Transcripts): void {
    const newest = Object.entries(transcripts).sort(
      ([, one], [, other]) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0),
    );
    mkdirSync(dirname(file), { recursive: true });
    replacePrivateFileSync(file, JSON.stringify(Object.fromEntries(newest.slice(0, MAX_CONVERSATIONS))));
  }

  return Object.freeze({
    begin(opening: TurnOpening): HttpProviderTurn {
      const { namespace, owner, prompt } = opening;
      const conversationId = opening.conversationId || `http_${randomUUID()}`;
      const record = recordOf(read(), conversationId);
      requireScope(record, namespace);
      const revision = record?.revision ?? 0;
      const previous = previousMessages(record, opening);
      const told = instructionsFor(previous, textOf(opening.systemPrompt).trim());
      const said = prompt.trim();
      const messages: ChatMessage[] = [
        ...told.messages,
        ...closedCalls(previous, opening.toolResults ?? [], revision),
        ...told.update,
        ...(said ? [{ role: 'user', content: said }] : []),
      ];
      const limits = inheritedLimits(record, opening);
      assertContextFits(estimateTokens(messages), contextBudgets(limits));
      if (owner) {
        const holder = owners.get(conversationId);
        if (holder && holder !== owner) throw failure('AGENT_PROVIDER_CONVERSATION_BUSY');
        owners.set(conversationId, owner);
      }
      return { conversationId, namespace, revision, ...(owner && { owner }), messages, ...limits };
    },
    commit(turn: HttpProviderTurn, output: AssistantOutput): CommittedTurn {
      const { conversationId, namespace, owner } = turn;
      const transcripts = readToChange();
      const known = recordOf(transcripts, conversationId);
      if (known && (known.namespace !== namespace || known.revision !== turn.revision)) {
        throw failure('AGENT_PROVIDER_CONVERSATION_CONFLICT');
      }
      const record: StoredTranscript = {
        namespace,
        revision: turn.revision + 1,
        messages: [...turn.messages, answerMessage(output)].map(withoutPixels),
        compactionCount: known?.compactionCount ?? 0,
        ...inheritedLimits(undefined, turn),
        ...(output.usage && { usage: output.usage }),
        updatedAt: Date.now(),
      };
      write({ ...transcripts, [conversationId]: record });
      if (owner && owners.get(conversationId) === owner) owners.delete(conversationId);
      return { conversationId, revision: record.revision, contextUsage: transcriptUsage(record, turn) };
    },
    usage(conversationId: string | undefined, limits: ContextLimits = {}) {
      const record = conversationId ? recordOf(read(), conversationId) : undefined;
      return transcriptUsage(record ?? {}, inheritedLimits(record, limits));
    },
    pendingCalls(namespace: string, conversationId?: string) {
      const record = conversationId ? recordOf(read(), conversationId) : undefined;
      requireScope(record, namespace);
      return callsOf(record?.messages.at(-1)).map(({ id }) => id);
    },
    release(conversationId: string | undefined, owner?: string) {
      if (!conversationId) return;
      if (owner === undefined || owners.get(conversationId) === owner) owners.delete(conversationId);
    },
  });
}

function requireScope(record: StoredTranscript | undefined, namespace: string): void {
  if (record && record.namespace !== namespace) throw failure('AGENT_PROVIDER_CONVERSATION_SCOPE_MISMATCH');
}

/** A stored transcript holds more than any seed: its reasoning, and its calls with their results. */
function previousMessages(record: StoredTranscript | undefined, opening: TurnOpening): ChatMessage[] {
  if (record?.messages.length || opening.toolResults?.length) return record?.messages ?? [];
  return (opening.seedMessages ?? []).flatMap(({ role, content }) =>
    (role === 'user' || role === 'assistant') && isNonBlank(content) ? [{ role, content }] : [],
  );
}

/** Changed rules come as a new message: the provider has seen the old ones where they stand. */
function instructionsFor(previous: ChatMessage[], systemPrompt: string) {
  const latest = previous.findLast(({ role }) => role === 'system');
  if (systemPrompt === '' || systemPrompt === latest?.content) return { messages: previous, update: [] };
  const message: ChatMessage = { role: 'system', content: systemPrompt };
  return latest
    ? { messages: previous, update: [message] }
    : { messages: [message, ...previous], update: [] };
}

interface StoredCall {
  id: string;
  name: string;
}

const callsOf = (message: ChatMessage | undefined): StoredCall[] =>
  listOf(message?.tool_calls)
    .map(objectOf)
    .map(({ id, function: called }) => ({ id: String(id ?? ''), name: textOf(objectOf(called).name) }))
    .filter(({ id }) => id !== '');

/** Every call gets its answer, in the order of the calls: without one the endpoint refuses all that follows. */
function closedCalls(
  previous: readonly ChatMessage[],
  toolResults: readonly ProviderToolResult[],
  conversationRevision: number,
): ChatMessage[] {
  const pending = callsOf(previous.at(-1));
  const contents = new Map<string, string>();
  for (const { callId, content } of toolResults) {
    const id = String(callId);
    if (!pending.some((call) => call.id === id)) throw failure('AGENT_PROVIDER_TOOL_RESULT_ORPHANED');
    if (contents.has(id)) throw failure('AGENT_PROVIDER_TOOL_RESULT_DUPLICATE');
    contents.set(id, boundedProviderToolContent(content));
  }
  return pending.map(({ id, name }) => ({
    role: 'tool',
    tool_call_id: id,
    content: contents.get(id) ?? missingResult(id, name, conversationRevision),
  }));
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

function answerMessage({ text, toolCalls = [], reasoningContent }: AssistantOutput): ChatMessage {
  const calls = toolCalls.map(({ callId, providerName, argsDelta }) => {
    if (!callId || !providerName) throw failure('AGENT_PROVIDER_TOOL_CALL_INVALID');
    return { id: callId, type: 'function', function: { name: providerName, arguments: argsDelta || '{}' } };
  });
  return {
    role: 'assistant',
    content: text,
    ...(reasoningContent !== undefined && { reasoning_content: reasoningContent }),
    ...(calls.length > 0 && { tool_calls: calls }),
  };
}

function withoutPixels(message: ChatMessage): ChatMessage {
  if (!Array.isArray(message.content)) return message;
  const texts = message.content.map((part) => objectOf(part).text).filter(isText);
  return { ...message, content: [...texts, OMITTED].join('\n') };
}
