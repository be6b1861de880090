// Which conversations a project has, and had: none of them may be written over. What the list held last is seen at once; the project
// then says what there is.
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import {
  isFiniteNumber,
  isText,
  listOf,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { recall, remember } from '../../backend/stored-text.ts';

export interface ThreadEntry {
  id: string;
  title: string;
  createdAt: number;
  /** When it was last used. */
  updatedAt: number;
  canvasId: string;
}

/** Providers take plain ids of this length at most. */
const MAX_ID = 120;
const MAX_LISTED = 100;

/** What one has worked with last stands first. */
export const newestFirst = (entries: readonly ThreadEntry[]): ThreadEntry[] =>
  entries.toSorted((one, other) => other.updatedAt - one.updatedAt || other.createdAt - one.createdAt);

/** Nothing was said in it yet. */
export const emptyConversation = (projectId: string, entry: ThreadEntry): AgentConversation => ({
  ...entry,
  projectId,
  providerSessions: {},
  status: 'open',
  messages: [],
});

export function createConversationIndex(projectId: string, backend: () => LocalBackend) {
  const key = `quillion.agent-threads.v1:${projectId}`;
  const taken = new Set<unknown>();
  let stored: ReadonlySet<string> = new Set();
  let usual = `chat_default_${projectId}`;
  let canvasOfUsual = projectId;

  return Object.freeze({
    remembered: (): ThreadEntry[] =>
      listOf(parsedJson(recall(key) ?? ''))
        .map(objectOf)
        .flatMap(({ id, title, createdAt, updatedAt, canvasId }) =>
          isText(id) && isText(title) && isFiniteNumber(createdAt) && isText(canvasId)
            ? {
                id,
                title,
                createdAt,
                updatedAt: isFiniteNumber(updatedAt) ? updatedAt : createdAt,
                canvasId,
              }
            : [],
        ),
    remember: (entries: readonly ThreadEntry[]) =>
      remember(key, JSON.stringify(entries.slice(0, MAX_LISTED))),

    /** Those that are open. */
    async read(): Promise<ThreadEntry[]> {
      const index = objectOf(await backend().projectAgentSessionIndex({ projectId }));
      const all = listOf(index.conversations).map(objectOf);
      for (const id of [...all.map((entry) => entry.id), ...listOf(index.deleted)]) taken.add(id);
      stored = new Set(all.map((entry) => String(entry.id)));
      usual = textOf(index.defaultSessionId) || usual;
      canvasOfUsual = textOf(all.find(({ id }) => id === usual)?.canvasId) || projectId;
      const open = all
        .filter((entry) => entry.status === 'open')
        .map((entry) => ({
          id: String(entry.id),
          title: textOf(entry.title),
          createdAt: Number(entry.createdAt),
          updatedAt: Number(entry.updatedAt) || Number(entry.createdAt),
          canvasId: textOf(entry.canvasId) || projectId,
        }));
      return newestFirst(open);
    },
    /** Those in which something was under way, and has no end yet. */
    async unsettled(): Promise<readonly unknown[]> {
      return listOf(objectOf(await backend().projectAgentSessionIndex({ projectId })).activeThreadIds);
    },
    isStored: (id: string) => stored.has(id),
    take: (id: string) => void taken.add(id),
    leave: (id: string) => void taken.delete(id),
    newId: (now: number): string => `chat_${now}_${Math.random().toString(36).slice(2, 7)}`,
    /** Of the conversation that a canvas begins with: every window gives it the same one. Nobody has had it before. */
    defaultId(canvasId: string): string | undefined {
      const isUsual = canvasId === projectId && canvasOfUsual === canvasId;
      const base = isUsual ? usual : `chat_canvas_${projectId}_${canvasId}`;
      let id = base;
      for (let number = 1; taken.has(id); number += 1) id = `${base}_${number}`;
      return id.length <= MAX_ID ? id : undefined;
    },
  });
}
