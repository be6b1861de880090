// What the agent knows of its user, in every project: one list in one file, replaced whole.
import { mkdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isCount,
  isFiniteNumber,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { keepDamagedSettings, readSettingsFile } from '../../files/settings-file.ts';

export interface ApplicationMemoryEntry extends JsonObject {
  scope: 'user';
  id: string;
  name: string;
  description: string;
  body: string;
  updatedAt: number;
}

export interface ApplicationMemory {
  revision: number;
  entries: ApplicationMemoryEntry[];
}

const MOST_ENTRIES = 500;

function isEntry(value: unknown): value is ApplicationMemoryEntry {
  return (
    isObject(value) &&
    value.scope === 'user' &&
    isTextUpTo(value.id, 160) &&
    value.id !== '' &&
    isTextUpTo(value.name, 160) &&
    isTextUpTo(value.description, 1000) &&
    isTextUpTo(value.body, 8000) &&
    isFiniteNumber(value.updatedAt)
  );
}

/** The sound ones. Of too many the oldest go, and those first that an agent has learned. */
export function normalizeEntries(list: unknown): ApplicationMemoryEntry[] {
  const entries = listOf(list).filter(isEntry);
  const learned = entries.filter(({ source }) => source === 'agent');
  const forgotten = new Set(learned.slice(0, Math.max(0, entries.length - MOST_ENTRIES)));
  return entries
    .filter((entry) => !forgotten.has(entry))
    .slice(-MOST_ENTRIES)
    .map((entry) => ({ ...entry, scope: 'user' }));
}

const saidIn = ({ name, description, body }: ApplicationMemoryEntry) => [name, description, body];

export type ApplicationMemoryService = ReturnType<typeof createApplicationMemoryService>;

export function createApplicationMemoryService({ userDataPath }: { userDataPath: string }) {
  const file = join(resolve(userDataPath), 'agent', 'user-memory.v1.json');

  /** What came with somebody else's projects was never said by this user: agents would heed it in all his projects. */
  const ownEntries = openOwnValues('own-memories', file, () => stored().entries.map(saidIn));

  function read(): ApplicationMemory {
    try {
      return heeded(stored());
    } catch {
      return { revision: 0, entries: [] };
    }
  }

  function heeded({ revision, entries }: ApplicationMemory): ApplicationMemory {
    const isOwn = ownEntries.read();
    return { revision, entries: normalizeEntries(entries.filter((entry) => isOwn(saidIn(entry)))) };
  }

  /** However many of somebody else's there are, they push out none of his. */
  function stored(): ApplicationMemory {
    const { revision, entries } = objectOf(readSettingsFile(file));
    return { revision: isCount(revision) ? revision : 0, entries: listOf(entries).filter(isEntry) };
  }

  return Object.freeze({
    file,
    read,
    save({ expectedRevision, entries }: { expectedRevision?: unknown; entries?: unknown }) {
      const all = stored();
      const current = heeded(all);
      if (!isCount(expectedRevision)) throw failure('APPLICATION_MEMORY_REVISION_INVALID');
      if (expectedRevision !== current.revision) {
        return { ok: false as const, error: 'revision_conflict', current };
      }
      const memory = { revision: current.revision + 1, entries: normalizeEntries(entries) };
      for (const entry of memory.entries) ownEntries.add(saidIn(entry));
      // They may be his own, from another computer: if he says so later, they are still there.
      const isOwn = ownEntries.read();
      const unheeded = all.entries.filter((entry) => !isOwn(saidIn(entry)));
      const kept = { ...memory, entries: [...unheeded.slice(-MOST_ENTRIES), ...memory.entries] };
      mkdirSync(dirname(file), { recursive: true });
      keepDamagedSettings(file);
      replaceFileSync(file, `${JSON.stringify(kept, null, 2)}\n`);
      return { ok: true as const, ...memory };
    },
  });
}

export const createProjectApplicationMemoryService = (dataRoot: string): ApplicationMemoryService =>
  createApplicationMemoryService({ userDataPath: join(dataRoot, '.quillion') });
