// The conversations that this window has open: they are saved before it closes, read again when another one has written, and let
// go when nobody has looked at their project for a while.
import type { ConversationPort } from '../../persistence/conversation-port.ts';

/** Those of one canvas. */
export interface OpenConversations {
  readonly projectId: string;
  readonly canvasId: string;
  flush(): Promise<unknown>;
  refresh(): Promise<void>;
  /** Another window has written to it. */
  refreshOne(conversationId: string): Promise<void>;
  select(conversationId: string): Promise<void>;
  /** Nothing waits, runs or is unsaved. */
  isIdle(): boolean;
  unload(): void;
  reload(): Promise<void>;
}

const canvases = new Set<OpenConversations>();
/** Which one a canvas is to show once it is open. */
const wishes = new Map<string, string>();

const keyOf = (projectId: string, canvasId: string) => JSON.stringify([projectId, canvasId]);
const ofProject = (projectId: string) => [...canvases].filter((own) => own.projectId === projectId);

/** For as long as the window lives. */
export const followConversations = (own: OpenConversations): void => void canvases.add(own);

const openConversations: ConversationPort = Object.freeze({
  async flushAllAgentConversationPersistence() {
    await Promise.all([...canvases].map((own) => own.flush()));
  },
  async flushAgentUserMemoryPersistence() {},
  flushAgentConversationBrowserCache() {},
  async refreshRemoteConversations(projectId: string) {
    await Promise.all(ofProject(projectId).map((own) => own.refresh()));
  },
  releaseProjectBodies(projectId: string) {
    const own = ofProject(projectId);
    if (!own.every((each) => each.isIdle())) return false;
    for (const each of own) each.unload();
    return true;
  },
  async resumeProjectBodies(projectId: string) {
    await Promise.all(ofProject(projectId).map((own) => own.reload()));
  },
});

export const loadConversations = async (): Promise<ConversationPort> => openConversations;

/** Windows tell each other what they have written; answers how this one does. */
export function shareConversations(
  channel: BroadcastChannel,
): (projectId: string, conversationId: string) => void {
  channel.onmessage = ({ data: { projectId, conversationId } }) => {
    for (const own of ofProject(projectId)) own.refreshOne(conversationId).catch(() => {});
  };
  return (projectId, conversationId) => channel.postMessage({ projectId, conversationId });
}

/** At once where a window has the canvas open, otherwise as soon as it has. */
export async function showConversation(projectId: string, canvasId: string, id: string): Promise<void> {
  const own = ofProject(projectId).findLast((each) => each.canvasId === canvasId);
  if (own) await own.select(id);
  else wishes.set(keyOf(projectId, canvasId), id);
}

export function takeWantedConversation(projectId: string, canvasId: string): string | undefined {
  const key = keyOf(projectId, canvasId);
  const id = wishes.get(key);
  wishes.delete(key);
  return id;
}
