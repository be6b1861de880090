// An endpoint keeps no conversation, so each request brings all that was said. What it has seen once stays the same to the
// letter, until it no longer fits.

import { hash, randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import type { AgentContextUsage, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { type PayloadFileReference, PayloadFiles } from '../../repositories/database/payload-files.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';
import { type CompactionResult, compactMessages } from './compaction.ts';
import {
  assertContextFits,
  type ContextLimits,
  inheritedLimits,
  transcriptUsage,
} from './context-budgets.ts';
import { createTranscriptFile, type StoredTranscript } from './transcript-file.ts';
import {
  callsOf,
  type TurnInput,
  turnMessages,
  withoutLargePictures,
  withoutPixels,
} from './turn-messages.ts';

export interface TurnOpening extends TurnInput, ContextLimits {
  /** Whose conversation it is: no provider gets to read that of another. */
  namespace: string;
  /**
   * Left out or empty, it makes begin invent an id. A caller that wants to go on has to keep the
   * id it gets back.
   */
  conversationId?: string;
  /** The request that holds the conversation until its turn is over. */
  owner?: string;
}

/**
 * Stands between begin and commit. The transcript itself isn't written until commit, so a turn
 * that is given up leaves the stored conversation at its old revision.
 */
export interface HttpProviderTurn extends ContextLimits {
  readonly conversationId: string;
  readonly namespace: string;
  /** Of the transcript that this turn was built on. */
  readonly revision: number;
  readonly owner?: string;
  /**
   * What the endpoint is to read. Pictures may still be in here, while commit stores texts only.
   */
  readonly messages: readonly ChatMessage[];
  /**
   * The archive that begin wrote when it compacted, or else the one the stored transcript already
   * named. Commit hands it on, so that the chain of archives stays unbroken.
   */
  readonly historyArchive?: PayloadFileReference;
  /**
   * Only there when begin had to compact. Commit counts it as one compaction.
   */
  readonly compaction?: CompactionResult;
}

export interface AssistantOutput {
  text: string;
  toolCalls?: readonly Pick<ProviderToolCall, 'callId' | 'givenId' | 'providerName' | 'argsDelta'>[];
  reasoningContent?: string;
  usage?: JsonObject;
}

export interface CommittedTurn {
  conversationId: string;
  revision: number;
  contextUsage: AgentContextUsage;
}

export type ManualCompaction = CompactionResult & { conversationId: string; compactionCount: number };

export interface HttpConversationStore {
  begin(opening: TurnOpening): HttpProviderTurn;
  commit(turn: HttpProviderTurn, output: AssistantOutput): CommittedTurn;
  /** Not while a turn is at work. */
  compact(conversationId: string, limits?: ContextLimits): ManualCompaction;
  usage(conversationId: string | undefined, limits?: ContextLimits): AgentContextUsage;
  /** The calls that still wait for a result. */
  pendingCalls(namespace: string, conversationId?: string): string[];
  release(conversationId: string | undefined, owner?: string): void;
  /** With all that was set aside of it. */
  remove(conversationId: string): void;
}

/**
 * Hashing gives each id a folder name of plain characters, whatever the id contains. The same id
 * leads to the same folder again, which is how remove finds the archives.
 */
const historyFolder = (conversationId: string): string =>
  `sessions/provider-history/h-${hash('sha256', conversationId)}`;

export function createHttpConversationStore(file: string): HttpConversationStore {
  const transcripts = createTranscriptFile(file);
  const payloads = new PayloadFiles(dirname(file), { namespaces: ['sessions'] });
  /** In memory only: a server that starts anew finds no turn at work. */
  const owners = new Map<string, string>();

  /** Before anything is put together, the whole of it is set aside. */
  function archived(conversationId: string, history: object): PayloadFileReference {
    // The reference is handed out only after the flush, so the transcript that names an archive is
    // written later than the archive itself.
    const reference = payloads.put(history, historyFolder(conversationId));
    payloads.flush();
    return JSON.parse(reference);
  }

  return Object.freeze({
    begin(opening: TurnOpening): HttpProviderTurn {
      const { namespace, owner } = opening;
      const conversationId = opening.conversationId || `http_${randomUUID()}`;
      const record = transcripts.read(conversationId);
      // A conversation of another namespace is refused before anything of it is put together or
      // archived.
      requireScope(record, namespace);
      const revision = record?.revision ?? 0;
      const whole = turnMessages(record?.messages ?? [], revision, opening);
      const limits = inheritedLimits(record, opening);
      // Pictures get a first try as they are. Only when that is over the budget is every message
      // with a list as content replaced by a note, and the whole compacted again.
      const seeing = compactMessages(whole, limits);
      const compaction = seeing.overBudget
        ? compactMessages(whole.map(withoutLargePictures), limits)
        : seeing;
      // Stands before the archive and the hold, so a turn that can't fit leaves neither behind.
      assertContextFits(compaction);
      const previous = record?.historyArchive && { historyArchive: record.historyArchive };
      // The archive takes the messages as they were before compaction, the new ones of this turn
      // included, and names the archive before it.
      const historyArchive = compaction.compacted
        ? archived(conversationId, {
            namespace,
            conversationId,
            revision,
            messages: whole.map(withoutPixels),
            ...previous,
          })
        : record?.historyArchive;
      // The same owner may begin again while it holds the conversation. Nothing is awaited between
      // the look and the entry, so no other request can slip in between.
      if (owner) {
        const holder = owners.get(conversationId);
        if (holder && holder !== owner) throw failure('AGENT_PROVIDER_CONVERSATION_BUSY');
        owners.set(conversationId, owner);
      }
      return {
        conversationId,
        namespace,
        revision,
        ...(owner && { owner }),
        messages: compaction.messages,
        ...limits,
        ...(historyArchive && { historyArchive }),
        ...(compaction.compacted && { compaction }),
      };
    },
    commit(turn: HttpProviderTurn, output: AssistantOutput): CommittedTurn {
      const { conversationId, namespace, owner, revision } = turn;
      const known = transcripts.read(conversationId);
      // Two turns opened at revision 1 can't both be stored: the first makes it 2, and the second
      // then finds 2 where it expects 1. A transcript that is gone is no conflict, since the turn
      // brings all its messages along.
      if (known && (known.namespace !== namespace || known.revision !== revision)) {
        throw failure('AGENT_PROVIDER_CONVERSATION_CONFLICT');
      }
      // The answer can push a conversation over its budget that fitted before, so it is compacted
      // once more with the answer in it.
      const whole = [...turn.messages, answerMessage(output)];
      const { messages, compacted } = compactMessages(whole, turn);
      const previous = turn.historyArchive && { historyArchive: turn.historyArchive };
      // A function, so that the copy without pictures is made only when there is something to
      // archive.
      const history = () => ({
        namespace,
        conversationId,
        revision,
        messages: whole.map(withoutPixels),
        ...previous,
      });
      // One turn can add two to the count: with 2 stored, a compaction in begin and another here
      // make 2 + 1 + 1 = 4, one for each archive written.
      const record: StoredTranscript = {
        namespace,
        revision: revision + 1,
        messages: messages.map(withoutPixels),
        ...(compacted ? { historyArchive: archived(conversationId, history()) } : previous),
        compactionCount: (known?.compactionCount ?? 0) + Number(Boolean(turn.compaction)) + Number(compacted),
        ...inheritedLimits(undefined, turn),
        ...(output.usage && { usage: output.usage }),
        updatedAt: Date.now(),
      };
      transcripts.write(conversationId, record, true);
      // Reached only once the transcript is written. If the write fails, the hold stays until
      // release lifts it.
      if (owner && owners.get(conversationId) === owner) owners.delete(conversationId);
      return { conversationId, revision: record.revision, contextUsage: transcriptUsage(record, turn) };
    },
    compact(conversationId: string, limits: ContextLimits = {}): ManualCompaction {
      if (owners.has(conversationId)) throw failure('AGENT_PROVIDER_CONVERSATION_BUSY');
      const record = transcripts.read(conversationId);
      if (!record) throw failure('AGENT_PROVIDER_CONVERSATION_NOT_FOUND');
      const compaction = compactMessages(record.messages, inheritedLimits(record, limits), true);
      assertContextFits(compaction);
      const compactionCount = (record.compactionCount || 0) + 1;
      // The raised revision makes a turn that was opened before this compaction fail in commit,
      // instead of bringing the old messages back. The archived record still holds its own archive
      // reference, so the chain goes on.
      const changed: StoredTranscript = {
        ...record,
        revision: record.revision + 1,
        messages: compaction.messages,
        historyArchive: archived(conversationId, record),
        compactionCount,
        updatedAt: Date.now(),
      };
      // Without trimming: this entry only takes the place of its older self, and no other
      // conversation has to go for it.
      transcripts.write(conversationId, changed, false);
      return { conversationId, ...compaction, compactionCount };
    },
    usage(conversationId: string | undefined, limits: ContextLimits = {}) {
      const record = transcripts.read(conversationId);
      return transcriptUsage(record ?? {}, inheritedLimits(record, limits));
    },
    pendingCalls(namespace: string, conversationId?: string) {
      const record = transcripts.read(conversationId);
      requireScope(record, namespace);
      // Only the last message counts. Once results or anything else stand behind the calls, the
      // list is empty.
      return callsOf(record?.messages.at(-1)).map(({ id }) => id);
    },
    remove(conversationId: string) {
      transcripts.remove(conversationId);
      // With force, a conversation that was never compacted and so has no folder is no error.
      rmSync(payloads.folder(historyFolder(conversationId)), { recursive: true, force: true });
    },
    release(conversationId: string | undefined, owner?: string) {
      if (!conversationId) return;
      // Without an owner the hold is lifted whoever has it. With one, a late release can't end the
      // turn of somebody else.
      if (owner === undefined || owners.get(conversationId) === owner) owners.delete(conversationId);
    },
  });
}

function requireScope(record: StoredTranscript | undefined, namespace: string): void {
  if (record && record.namespace !== namespace) throw failure('AGENT_PROVIDER_CONVERSATION_SCOPE_MISMATCH');
}

function answerMessage({ text, toolCalls = [], reasoningContent }: AssistantOutput): ChatMessage {
  const calls = toolCalls.map(({ callId, givenId, providerName, argsDelta }) => {
    // A later result finds its call by this id, so a call without one could never be answered.
    if (!callId || !providerName) throw failure('AGENT_PROVIDER_TOOL_CALL_INVALID');
    const named = givenId && { given_id: givenId };
    return {
      id: callId,
      ...named,
      type: 'function',
      function: { name: providerName, arguments: argsDelta || '{}' },
    };
  });
  // An empty reasoning text is kept and only an undefined one is left out. The list of calls is
  // left out when it would be empty.
  return {
    role: 'assistant',
    content: text,
    ...(reasoningContent !== undefined && { reasoning_content: reasoningContent }),
    ...(calls.length > 0 && { tool_calls: calls }),
  };
}
