// The entries about the user, which every project shares: others may learn something while they are edited here.
import { thrown } from '../../config/contracts/failure.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { type MemoryEntry, memoryEntriesIn, mergeMemory } from './memory-entry.ts';

const ATTEMPTS = 4;

export function createUserMemory(backend: () => LocalBackend | undefined) {
  /** As it was last read or written. */
  let stored: { revision: number; entries: MemoryEntry[] } | null = null;
  const take = (answer: unknown) => {
    const { revision, entries } = objectOf(answer);
    stored = { revision: Number(revision) || 0, entries: memoryEntriesIn(entries) };
    return stored;
  };

  return Object.freeze({
    isLoaded: () => stored !== null,
    async load(): Promise<readonly MemoryEntry[] | undefined> {
      const read = backend()?.agentUserMemoryGet;
      return read && take(await read()).entries;
    },
    /** Answers what is stored now, with what others have added meanwhile. */
    async write(entries: readonly MemoryEntry[]): Promise<readonly MemoryEntry[]> {
      const save = backend()?.agentUserMemorySave;
      if (!stored || !save) throw new Error('agent_memory_unavailable');
      const basis = stored.entries;
      let next = [...entries];
      for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
        const answer = objectOf(await save({ expectedRevision: stored.revision, entries: next }));
        if (answer.ok === true) return take(answer).entries;
        if (answer.error !== 'revision_conflict') throw thrown(answer);
        next = mergeMemory(basis, entries, take(answer.current).entries);
      }
      throw new Error('agent_memory_busy');
    },
  });
}
