// The conversations that this window has open: they are saved before it closes, and read again when another one has written.
import type { ConversationPort } from '../../persistence/conversation-port.ts';
import type { ConversationStore } from './conversation-store.ts';

const projects = new Map<ConversationStore, string>();

/** For as long as the window lives. */
export function followConversation(projectId: string, conversation: ConversationStore): void {
  projects.set(conversation, projectId);
}

const openConversations: ConversationPort = Object.freeze({
  async flushAllAgentConversationPersistence() {
    await Promise.all([...projects.keys()].map((conversation) => conversation.flush()));
  },
  async flushAgentUserMemoryPersistence() {},
  flushAgentConversationBrowserCache() {},
  async refreshRemoteConversations(projectId: string) {
    const own = [...projects].filter(([, project]) => project === projectId);
    await Promise.all(own.map(([conversation]) => conversation.refresh()));
  },
  releaseProjectBodies: () => true,
  async resumeProjectBodies() {},
});

export const loadConversations = async (): Promise<ConversationPort> => openConversations;
