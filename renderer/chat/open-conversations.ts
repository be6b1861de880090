// The conversations that this window has open: they are saved before it closes, read again when another one has written, and let
// go when nobody has looked at their project for a while.
import type { ConversationPort } from '../persistence/conversation-port.ts';

/** Those of one canvas. */
export interface OpenConversations {
  readonly projectId: string;
  readonly canvasId: string;
  flush(): Promise<unknown>;
  /** What is in no project yet is kept for the next window. */
  keepCopies(): void;
  refresh(): Promise<void>;
  /** Another window has written to it. */
  refreshOne(conversationId: string): Promise<void>;
  /** Another window has kept what is being written in it. */
  expectNews(conversationId: string): void;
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

interface Refresh {
  /** Something has changed since it began. */
  isOld: boolean;
  done: Promise<void>;
}

const refreshes = new Map<string, Refresh>();

/** However many changes are told of meanwhile, they are read once more. */
async function refreshAll(projectId: string, refresh: Refresh): Promise<void> {
  do {
    refresh.isOld = false;
    await Promise.all(ofProject(projectId).map((own) => own.refresh()));
  } while (refresh.isOld);
}

/** A window that is hidden may be closed without another word. */
export function keepCopiesWhenHidden(page: Window): void {
  const keep = openConversations.flushAgentConversationBrowserCache;
  page.addEventListener('pagehide', keep);
  page.document.addEventListener('visibilitychange', () => page.document.hidden && keep());
}

const openConversations: ConversationPort = Object.freeze({
  async flushAllAgentConversationPersistence() {
    await Promise.all([...canvases].map((own) => own.flush()));
  },
  async flushAgentUserMemoryPersistence() {},
  flushAgentConversationBrowserCache() {
    for (const own of canvases) own.keepCopies();
  },
  refreshRemoteConversations(projectId: string) {
    const running = refreshes.get(projectId);
    if (running) {
      running.isOld = true;
      return running.done;
    }
    const refresh = { isOld: false, done: Promise.resolve() };
    refreshes.set(projectId, refresh);
    refresh.done = refreshAll(projectId, refresh).finally(() => refreshes.delete(projectId));
    return refresh.done;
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
): (projectId: string, conversationId: string, isView?: boolean) => void {
  channel.onmessage = ({ data: { projectId, conversationId, isView } }) => {
    for (const own of ofProject(projectId)) {
      if (isView) own.expectNews(conversationId);
      else own.refreshOne(conversationId).catch(() => {});
    }
  };
  return (projectId, conversationId, isView) => channel.postMessage({ projectId, conversationId, isView });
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
