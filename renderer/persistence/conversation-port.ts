// What saving, project events and memory ask of the agent conversations. The module behind it is loaded when it is
// first needed.

export interface ConversationPort {
  /** Settles when every queued write of every conversation has. */
  flushAllAgentConversationPersistence(): Promise<void>;
  flushAgentUserMemoryPersistence(): Promise<void>;
  /** Writes the index of conversations to local storage at once. */
  flushAgentConversationBrowserCache(): void;
  refreshRemoteConversations(projectId: string): Promise<void>;
  /** False while something of the project is still pending. */
  releaseProjectBodies(projectId: string): boolean;
  resumeProjectBodies(projectId: string): Promise<void>;
}

export type LoadConversations = () => Promise<ConversationPort>;

const NONE: ConversationPort = Object.freeze({
  async flushAllAgentConversationPersistence() {},
  async flushAgentUserMemoryPersistence() {},
  flushAgentConversationBrowserCache() {},
  async refreshRemoteConversations() {},
  releaseProjectBodies: () => true,
  async resumeProjectBodies() {},
});

/** A window without conversations has nothing of them to save or to let go. */
export const withoutConversations: LoadConversations = async () => NONE;
