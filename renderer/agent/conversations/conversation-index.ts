// Which conversations a project has, and had: none of them may be written over. What the list held last is seen at once; the project
// then says what there is.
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
  canvasId: string;
}

/** Providers take plain ids of this length at most. */
const MAX_ID = 120;
const MAX_LISTED = 100;

export function createConversationIndex(projectId: string, backend: () => LocalBackend | undefined) {
  const key = `quillion.agent-threads.v1:${projectId}`;
  const taken = new Set<unknown>();
  let stored: ReadonlySet<string> = new Set();

  return Object.freeze({
    remembered: (): ThreadEntry[] =>
      listOf(parsedJson(recall(key) ?? ''))
        .map(objectOf)
        .flatMap(({ id, title, createdAt, canvasId }) =>
          isText(id) && isText(title) && isFiniteNumber(createdAt) && isText(canvasId)
            ? { id, title, createdAt, canvasId }
            : [],
        ),
    remember: (entries: readonly ThreadEntry[]) =>
      remember(key, JSON.stringify(entries.slice(0, MAX_LISTED))),

    /** Those that are open. */
    async read(): Promise<ThreadEntry[]> {
      const index = objectOf(await backend()?.projectAgentSessionIndex?.({ projectId }));
      const all = listOf(index.conversations).map(objectOf);
      for (const id of [...all.map((entry) => entry.id), ...listOf(index.deleted)]) taken.add(id);
      stored = new Set(all.map((entry) => String(entry.id)));
      return all
        .filter((entry) => entry.status === 'open')
        .map((entry) => ({
          id: String(entry.id),
          title: textOf(entry.title),
          createdAt: Number(entry.createdAt),
          canvasId: textOf(entry.canvasId) || projectId,
        }));
    },
    isStored: (id: string) => stored.has(id),
    take: (id: string) => void taken.add(id),
    leave: (id: string) => void taken.delete(id),
    /** The usual one, while nobody has had it. */
    freeId(usual: string, now: number): string {
      const isFree = usual !== '' && usual.length <= MAX_ID && !taken.has(usual);
      return isFree ? usual : `chat_${now}_${Math.random().toString(36).slice(2, 7)}`;
    },
  });
}
