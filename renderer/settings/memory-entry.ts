// What the agent remembers: of the project that is open, and of its user in every project.
import { isObject, listOf, textOf } from '../../config/contracts/json-values.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';

export interface MemoryEntry {
  id: string;
  scope: 'project' | 'user';
  kind?: string;
  source?: string;
  name: string;
  description: string;
  body: string;
  updatedAt: number;
  [member: string]: unknown;
}

export const createMemoryEntryDraft = (now = Date.now()): MemoryEntry => ({
  id: newId(now),
  scope: 'project',
  kind: 'preference',
  source: 'manual',
  name: '',
  description: '',
  body: '',
  updatedAt: now,
});

function newId(now: number): string {
  try {
    return randomUUID();
  } catch {
    return `memory-${now}`;
  }
}

/** Entries as they are stored, whoever wrote them; what is none is left out. */
export const memoryEntriesIn = (value: unknown): MemoryEntry[] =>
  listOf(value)
    .filter(isObject)
    .filter(({ id }) => textOf(id) !== '')
    .map((entry) => ({
      ...entry,
      id: textOf(entry.id),
      scope: entry.scope === 'user' ? 'user' : 'project',
      name: textOf(entry.name),
      description: textOf(entry.description),
      body: textOf(entry.body),
      updatedAt: Number(entry.updatedAt) || 0,
    }));

export const kindOf = ({ kind }: MemoryEntry): string => kind || 'preference';

export const isWrittenByUser = ({ source }: MemoryEntry): boolean => source !== 'agent';

export const ofScope = (entries: readonly MemoryEntry[], scope: MemoryEntry['scope']): MemoryEntry[] =>
  entries.filter((entry) => entry.scope === scope);

export interface MemoryFilter {
  memoryQuery: string;
  memoryScopeFilter: 'all' | MemoryEntry['scope'];
  memoryKindFilter: string;
}

export function filteredMemories(entries: readonly MemoryEntry[], filter: MemoryFilter): MemoryEntry[] {
  const { memoryQuery, memoryScopeFilter: scope, memoryKindFilter: kind } = filter;
  const query = memoryQuery.trim().toLowerCase();
  return entries.filter(
    (entry) =>
      (scope === 'all' || entry.scope === scope) &&
      (kind === 'all' || kindOf(entry) === kind) &&
      `${entry.name} ${entry.description} ${entry.body}`.toLowerCase().includes(query),
  );
}

const LONGEST_BODY = 8000;

/** What was noted several times under one name becomes one entry, with every line that differs. */
export function compactMemory(entries: readonly MemoryEntry[]): MemoryEntry[] {
  const byName = Map.groupBy(entries, (entry) =>
    [entry.scope, kindOf(entry), entry.name.trim().toLowerCase()].join('\n'),
  );
  return [...byName.values()].flatMap((same) => {
    if (same.length === 1) return same;
    const inTime = same.toSorted((one, other) => one.updatedAt - other.updatedAt);
    const newest = inTime.at(-1)!;
    const lines = inTime.flatMap(({ body }) => body.split('\n').map((line) => line.trimEnd()));
    const body = [...new Set(lines)].join('\n').trim();
    // Better two entries than one that has lost its end.
    if (body.length > LONGEST_BODY) return same;
    return [{ ...newest, ...(same.some(isWrittenByUser) && { source: 'manual' }), body }];
  });
}

/** What one list has made of the basis, laid over what others have made of it. */
export function mergeMemory(
  basis: readonly MemoryEntry[],
  own: readonly MemoryEntry[],
  others: readonly MemoryEntry[],
): MemoryEntry[] {
  const before = new Map(basis.map((entry) => [entry.id, entry]));
  const mine = new Map(own.map((entry) => [entry.id, entry]));
  const isOwnEdit = (entry: MemoryEntry) => before.get(entry.id) !== entry;
  const kept = others
    .filter(({ id }) => mine.has(id) || !before.has(id))
    .map((entry) => {
      const edited = mine.get(entry.id);
      return edited && isOwnEdit(edited) ? edited : entry;
    });
  const known = new Set(others.map(({ id }) => id));
  return [...kept, ...own.filter((entry) => !known.has(entry.id) && isOwnEdit(entry))];
}
