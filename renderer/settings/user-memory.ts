// The entries about the user, which every project shares: others may learn something while they are edited here.
import { renamed, thrown } from '../../config/contracts/failure.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { onNewest } from '../../config/contracts/on-newest.ts';
import { type MemoryEntry, memoryEntriesIn, mergeMemory } from './memory-entry.ts';

export function createUserMemory(backend: () => LocalBackend) {
  /** As it was last read or written. */
  let stored: { revision: number; entries: MemoryEntry[] } | null = null;
  // Every answer passes through here, so stored holds the revision together with its entries. A
  // missing or unreadable revision becomes 0.
  const take = (answer: unknown) => {
    const { revision, entries } = objectOf(answer);
    stored = { revision: Number(revision) || 0, entries: memoryEntriesIn(entries) };
    return stored;
  };

  return Object.freeze({
    isLoaded: () => stored !== null,
    async load(): Promise<readonly MemoryEntry[] | undefined> {
      const { offers, agentUserMemoryGet } = backend();
      // Undefined when the host doesn't offer it; stored then stays null, and write refuses.
      return offers('agentUserMemoryGet') ? take(await agentUserMemoryGet()).entries : undefined;
    },
    /** Answers what is stored now, with what others have added meanwhile. */
    async write(entries: readonly MemoryEntry[]): Promise<readonly MemoryEntry[]> {
      const { agentUserMemoryGet: read, agentUserMemorySave: save } = backend();
      if (!stored) throw new Error('agent_memory_unavailable');
      // Kept apart because take replaces stored during the read below, while the merge needs the
      // state the edit began from.
      const basis = stored;
      const answer = await onNewest(
        async () => take(await read()),
        async (newest) => {
          // If revision 4 was loaded and 5 is found, the edit is merged against both and saved
          // expecting 5. At an unchanged 4 the entries go as they are.
          const isSame = newest.revision === basis.revision;
          const next = isSame ? entries : mergeMemory(basis.entries, entries, newest.entries);
          return objectOf(await save({ expectedRevision: newest.revision, entries: [...next] }));
        },
      );
      // A conflict that is still there at the end is reported as busy.
      if (answer.ok !== true) throw thrown(renamed(answer, { revision_conflict: 'agent_memory_busy' }));
      return take(answer).entries;
    },
  });
}
