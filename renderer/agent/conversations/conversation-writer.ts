// The way of one conversation into the project and out of it again. What was written is read back: nobody is told that his words
// are safe before they are.
import {
  type AgentConversation,
  misshapenMembers,
  VIEW_KEYS,
} from '../../../config/contracts/agents/chat-message.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  equalJson,
  isObject,
  isText,
  objectOf,
  parsedJson,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { recoverToolAuditOnRead } from './runs/tool-audit-recovery.ts';
import { readableMessages } from './stored-message.ts';

export interface StoredConversation {
  readonly conversation: AgentConversation;
  readonly bodyHash: string;
}

export interface ConversationWriter {
  /** Nothing where the project has none. Fails where it has one that can't be read. */
  read(): Promise<StoredConversation | undefined>;
  /** What changes while one reads and types goes without the words that were said. False where they must go along. */
  writeView(conversation: AgentConversation, bodyHash: string | undefined): Promise<boolean>;
  /** Answers the hash of what is stored now; nothing where others have written since. */
  write(conversation: AgentConversation, bodyHash: string | undefined): Promise<string | undefined>;
  /** Whether the project has exactly this. */
  isStored(conversation: AgentConversation, bodyHash: string): Promise<boolean>;
}

/** With the hash of what is missing. */
export const BODY_MISSING = 'AGENT_CONVERSATION_BODY_MISSING';

/** A draft as long as a book, or a conversation of an earlier version: the project takes them only as a whole. */
const TOGETHER = ['project_conversation_view_invalid', 'project_conversation_view_format_unsupported'];

/** As it comes back from the project. */
const asStored = (value: object): unknown => parsedJson(JSON.stringify(value));

export function createConversationWriter(
  backend: () => LocalBackend,
  projectId: string,
  conversationId: string,
): ConversationWriter {
  const readStored = async () =>
    objectOf(await backend().projectAgentConversation({ projectId, conversationId, includeMetadata: true }));

  /** Its words may be away for a moment. Whoever took that for an empty conversation would write over them. */
  async function requireGone(): Promise<void> {
    const index = objectOf(await backend().projectAgentSessionIndex({ projectId }));
    const conversations = Array.isArray(index.conversations) ? index.conversations : [];
    const entry = conversations.map(objectOf).find(({ id }) => id === conversationId);
    if (entry) throw failure(BODY_MISSING, { bodyHash: textOf(entry.bodyHash) });
  }

  return Object.freeze<ConversationWriter>({
    async read() {
      const { conversation, bodyHash } = await readStored();
      if (!isObject(conversation) || !isText(bodyHash)) {
        await requireGone();
        return undefined;
      }
      const messages = readableMessages(conversation.messages);
      const misshapen = misshapenMembers(conversation);
      const sound = Object.entries(conversation).filter(([name]) => !misshapen.includes(name));
      const stored = {
        ...(misshapen.includes('title') && { title: '' }),
        ...Object.fromEntries(sound),
        messages,
      } as unknown as AgentConversation;
      return { conversation: await recoverToolAuditOnRead(stored, backend().projectAgentRuns), bodyHash };
    },

    async writeView(conversation, bodyHash) {
      const view = pick(conversation, VIEW_KEYS);
      try {
        const answer = objectOf(
          await backend().projectUpdateAgentConversationView({ projectId, conversationId, view, bodyHash }),
        );
        return answer.ok === true && equalJson(answer.view, asStored(view));
      } catch (error) {
        if (TOGETHER.includes(failureOf(error).code)) return false;
        throw error;
      }
    },

    async write(conversation, bodyHash) {
      // Of none: another window may have begun one under the same name since.
      const answer = objectOf(
        await backend().projectUpsertAgentConversation({
          projectId,
          conversation,
          baseBodyHash: bodyHash ?? '',
        }),
      );
      if (answer.ok === true) return String(answer.bodyHash);
      if (answer.error === 'conversation_body_conflict') return undefined;
      throw failure('AGENT_CONVERSATION_UPSERT_FAILED', { reason: String(answer.error ?? 'unknown') });
    },

    async isStored(conversation, bodyHash) {
      const stored = await readStored();
      // Whoever has written on top of it had it before him.
      const isOthers = isText(stored.bodyHash) && stored.bodyHash !== bodyHash;
      return isOthers || equalJson(stored.conversation, asStored(conversation));
    },
  });
}
