// The conversations that this window has open: they are saved before it closes, and read again when another one has written.
import type { ConversationPort } from '../../persistence/conversation-port.ts';

/** Those of one canvas. */
export interface OpenConversations {
  readonly projectId: string;
  readonly canvasId: string;
  flush(): Promise<unknown>;
  refresh(): Promise<void>;
  select(conversationId: string): Promise<void>;
}

const canvases = new Set<OpenConversations>();

/** For as long as the window lives. */
export const followConversations = (own: OpenConversations): void => void canvases.add(own);

const openConversations: ConversationPort = Object.freeze({
  async flushAllAgentConversationPersistence() {
    await Promise.all([...canvases].map((own) => own.flush()));
  },
  async flushAgentUserMemoryPersistence() {},
  flushAgentConversationBrowserCache() {},
  async refreshRemoteConversations(projectId: string) {
    await Promise.all([...canvases].filter((own) => own.projectId === projectId).map((own) => own.refresh()));
  },
  releaseProjectBodies: () => true,
  async resumeProjectBodies() {},
});

export const loadConversations = async (): Promise<ConversationPort> => openConversations;

/** Where a window has the canvas open. */
export async function showConversation(projectId: string, canvasId: string, id: string): Promise<void> {
  const own = [...canvases].findLast((each) => each.projectId === projectId && each.canvasId === canvasId);
  await own?.select(id);
}
